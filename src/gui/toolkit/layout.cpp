/*
 * Builds the containers, labels and buttons of windows from plain GTK widgets with fixed spacing.
 * The functions return the outermost widget, so calls can be nested: a form can go into padded,
 * and that into a column. Children are handed over to the container they are put in and must not
 * have a parent yet. Nothing is shown here except by set_shown, so the caller shows the finished
 * window.
 */
#include "gui/toolkit/layout.h"

#include "gui/toolkit/icon.h"
#include "gui/toolkit/widget.h"

namespace ktl {

namespace {

// Returns the container, not the child, so that making and filling it fit into one expression.
GtkWidget *holding(GtkWidget *container, GtkWidget *child) {
    gtk_container_add(GTK_CONTAINER(container), child);
    return container;
}

GtkWidget *as_tool(GtkWidget *button, cstr icon, cstr tooltip) {
    gtk_widget_set_name(button, "tool");
    gtk_button_set_relief(GTK_BUTTON(button), GTK_RELIEF_NONE);
    gtk_button_set_focus_on_click(GTK_BUTTON(button), FALSE);
    gtk_widget_set_tooltip_text(button, tooltip.c_str());
    GtkWidget *picture = icon_get(icon);
    // An unknown icon name gives null; the tooltip then serves as the button's text, so that it is
    // not blank.
    return holding(button, picture ? picture : gtk_label_new(tooltip.c_str()));
}

} // namespace

cell grow(GtkWidget *widget) {
    cell growing(widget);
    growing.expands = true;
    return growing;
}

void pack(GtkWidget *box, std::initializer_list<cell> cells) {
    // Fill is on for all, but without `expands` a child gets just the length it asks for along the
    // box.
    for (const cell &child : cells)
        if (child.widget)
            gtk_box_pack_start(GTK_BOX(box), child.widget, child.expands, TRUE, 0);
}

GtkWidget *row(std::initializer_list<cell> cells, int spacing) {
    GtkWidget *box = gtk_hbox_new(FALSE, spacing);
    pack(box, cells);
    return box;
}

GtkWidget *column(std::initializer_list<cell> cells, int spacing) {
    GtkWidget *box = gtk_vbox_new(FALSE, spacing);
    pack(box, cells);
    return box;
}

GtkWidget *label(cstr text, cstr role) {
    GtkWidget *widget = gtk_label_new(text.c_str());
    gtk_misc_set_alignment(GTK_MISC(widget), 0, 0.5);
    if (!role.empty())
        gtk_widget_set_name(widget, role.c_str());
    return widget;
}

GtkWidget *form(std::initializer_list<form_row> rows) {
    // Starts with one row; gtk_table_attach enlarges the table as lines are added.
    GtkTable *table = GTK_TABLE(gtk_table_new(1, 2, FALSE));
    gtk_table_set_row_spacings(table, 6);
    gtk_table_set_col_spacings(table, 12);
    guint line = 0;
    for (const form_row &entry : rows) {
        if (!entry.field)
            continue;
        GtkWidget *name = label("");
        // Set separately because gtk_label_new would show the underscore of a mnemonic as it is.
        // The mnemonic then moves the focus to the field.
        gtk_label_set_text_with_mnemonic(GTK_LABEL(name), entry.label.c_str());
        gtk_label_set_mnemonic_widget(GTK_LABEL(name), entry.field);
        gtk_table_attach(table, name, 0, 1, line, line + 1, GTK_FILL, GTK_FILL, 0, 0);
        gtk_table_attach(table, entry.field, 1, 2, line, line + 1, GtkAttachOptions(GTK_EXPAND | GTK_FILL),
                         GTK_FILL, 0, 0);
        line++;
    }
    return GTK_WIDGET(table);
}

GtkWidget *padded(GtkWidget *child, int x, int y) {
    GtkWidget *space = gtk_alignment_new(0, 0, 1, 1);
    // GTK takes top, bottom, left, right: x = 12 and y = 6 give 6 above and below, 12 at the
    // sides.
    gtk_alignment_set_padding(GTK_ALIGNMENT(space), y, y, x, x);
    return holding(space, child);
}

GtkWidget *own_height(GtkWidget *child) {
    // Full width, but a vertical scale of 0, so spare height is split above and below the child.
    return holding(gtk_alignment_new(0, 0.5, 1, 0), child);
}

void ignore_wheel(GtkWidget *control) {
    // Stopping the emission keeps the control's own handler from changing the value; returning
    // false lets the event travel on to the parent, which may scroll.
    connect(control, "scroll-event", control, [control] {
        g_signal_stop_emission_by_name(control, "scroll-event");
        return false;
    });
}

// The child must be able to scroll by itself, as a tree or text view does; other widgets need the
// viewport of scrolled_column.
GtkWidget *scrolled(GtkWidget *child) {
    GtkScrolledWindow *window = GTK_SCROLLED_WINDOW(gtk_scrolled_window_new(nullptr, nullptr));
    gtk_scrolled_window_set_policy(window, GTK_POLICY_AUTOMATIC, GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_set_shadow_type(window, GTK_SHADOW_IN);
    return holding(GTK_WIDGET(window), child);
}

GtkWidget *scrolled_column(GtkWidget *column) {
    GtkWidget *scroller = gtk_scrolled_window_new(nullptr, nullptr);
    GtkScrolledWindow *window = GTK_SCROLLED_WINDOW(scroller);
    gtk_scrolled_window_set_policy(window, GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_add_with_viewport(window, column);
    // GTK has put a viewport of its own between the two, so it can be had only after the column
    // was added.
    GtkWidget *viewport = gtk_widget_get_parent(column);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    // A notebook gets each press that nobody else takes, and then ignores all others until the release.
    gtk_widget_add_events(viewport, GDK_BUTTON_RELEASE_MASK);
    // Scrolls a field into view when the keyboard focus moves to it.
    gtk_container_set_focus_vadjustment(GTK_CONTAINER(column), gtk_scrolled_window_get_vadjustment(window));
    return scroller;
}

GtkWidget *tool_button(cstr icon, cstr tooltip) {
    return as_tool(gtk_button_new(), icon, tooltip);
}

GtkWidget *tool_toggle(cstr icon, cstr tooltip) {
    return as_tool(gtk_toggle_button_new(), icon, tooltip);
}

void set_shown(GtkWidget *widget, bool shown) {
    // Must come first: gtk_widget_show_all passes over a widget while this flag is set.
    gtk_widget_set_no_show_all(widget, !shown);
    if (shown)
        gtk_widget_show_all(widget);
    else
        gtk_widget_hide(widget);
}

void destroy_children(GtkWidget *container) {
    gtk_container_foreach(
        GTK_CONTAINER(container), [](GtkWidget *child, gpointer) { gtk_widget_destroy(child); }, nullptr);
}

} // namespace ktl
