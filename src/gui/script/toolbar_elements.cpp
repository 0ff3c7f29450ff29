/*
 * Builds the toolbar elements of a script: the bar, plain items, separators, push buttons and
 * toggle buttons. Each builder makes its GTK widget and attaches it to the parent, and gives up
 * with null if that fails. Buttons then get their texts, icon and signal from dress(), after which
 * their signal_control record handles clicks and updates. Attaching has to come first, since later
 * steps look at the parent or at item.widget.
 */
#include "gui/script/builder_helpers.h"
#include "gui/script/signal_control.h"
#include "gui/toolkit/widget.h"

using ktl::signal_control;

namespace {

// With an overflow arrow a toolbar asks for no length, so it vanishes where it gets only what it asks for.
bool gets_spare_length(GtkWidget *toolbar) {
    GtkWidget *box = gtk_widget_get_parent(toolbar);
    // Only a box that runs the same way as the bar divides up the length in question. A horizontal
    // bar in a vertical box gets the full width, so the answer is true.
    if (!GTK_IS_BOX(box)
        || gtk_orientable_get_orientation(GTK_ORIENTABLE(box))
               != gtk_orientable_get_orientation(GTK_ORIENTABLE(toolbar)))
        return true;
    gboolean expand = FALSE, fill = FALSE;
    gtk_container_child_get(GTK_CONTAINER(box), toolbar, "expand", &expand, "fill", &fill, nullptr);
    // Both are needed: with expand alone, the spare length becomes padding around the bar.
    return expand && fill;
}

GtkWidget *insert(ktl_script_item_t &item, GtkWidget *parent, GtkToolItem *tool, const char *name) {
    return ktl_script_attach(*item.script, item, parent, GTK_WIDGET(tool), name, KTL_SCRIPT_ADD_TOOLBAR);
}

// Call it after insert(), and for a toggle after make_toggle(), because it ends in set_signal().
void dress(const ktl_script_item_t &item, cstr signal) {
    auto *button = GTK_TOOL_BUTTON(item.widget);
    auto tooltip = ktl::shown_text(item, "tooltip");
    if (tooltip)
        gtk_tool_item_set_tooltip_text(GTK_TOOL_ITEM(button), tooltip->c_str());
    // The label names the button in the overflow menu, and stands in for a missing icon.
    if (auto label = ktl::shown_text(item, "label"); label || tooltip)
        gtk_tool_button_set_label(button, (label ? label : tooltip)->c_str());
    // Icons are looked up by signal, so a button without one shows its label. GTK does not show an
    // icon widget by itself, hence the explicit show.
    if (GtkWidget *icon = signal.empty() ? nullptr : ktl_script_get_icon_image(item, signal)) {
        gtk_widget_show(icon);
        gtk_tool_button_set_icon_widget(button, icon);
    } else if (GTK_IS_TOOLBAR(gtk_widget_get_parent(item.widget))) {
        gtk_tool_item_set_homogeneous(GTK_TOOL_ITEM(button), FALSE); // or all would be as wide as its text
    }
    signal_control::of(item.widget).set_signal(signal);
}

GtkWidget *tvk_toolbar_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *toolbar = gtk_toolbar_new();
    // A value other than 2 leaves GTK's default, horizontal. It has to be settled before
    // gets_spare_length() compares the bar with its box.
    if (ktl_script_get_int(item, "orientation") == 2)
        gtk_orientable_set_orientation(GTK_ORIENTABLE(toolbar), GTK_ORIENTATION_VERTICAL);
    if (!ktl_script_attach(script, item, parent, toolbar, "toolbar"))
        return nullptr;
    gtk_toolbar_set_style(GTK_TOOLBAR(toolbar), GTK_TOOLBAR_ICONS);
    // Depends on how the bar is packed, so it can be answered only once the bar is attached.
    gtk_toolbar_set_show_arrow(GTK_TOOLBAR(toolbar), gets_spare_length(toolbar));
    return toolbar;
}

GtkWidget *tvk_tool_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    GtkToolItem *tool = gtk_tool_item_new();
    gtk_tool_item_set_expand(tool, ktl_script_get_int(item, "expand", 0) != 0);
    gtk_tool_item_set_homogeneous(tool, ktl_script_get_int(item, "homogeneous", 0) != 0);
    return insert(item, parent, tool, "tool_item");
}

GtkWidget *tvk_separator_tool_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    GtkToolItem *line = gtk_separator_tool_item_new();
    // Drawn unless "draw" is 0, which leaves an empty gap in place of the line.
    gtk_separator_tool_item_set_draw(GTK_SEPARATOR_TOOL_ITEM(line), ktl_script_get_int(item, "draw", 1) != 0);
    return insert(item, parent, line, "separator_tool_item");
}

GtkWidget *tvk_tool_button_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *button = insert(item, parent, gtk_tool_button_new(nullptr, nullptr), "tool_button");
    if (!button)
        return nullptr;
    dress(item, ktl_script_get_str(item, "signal"));
    // The handler belongs to the button it captures, so the bare pointer cannot outlive it. "msg"
    // and "signal_prg" are not read here.
    ktl::connect(button, "clicked", button, [button] { signal_control::of(button).fire(); });
    return button;
}

GtkWidget *tvk_tool_toggle_button_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    auto signal = ktl_script_get_str(item, "signal");
    // Tested before a widget exists, so there is nothing to release on failure. A tooltip alone
    // does not suffice, although dress() would use it as the label.
    if (!ktl_script_get_attr(item, "label") && !ktl_script_get_attr(item, "image")
        && !ktl_script_get_icon(item, signal)) {
        ktl_script_printf_error(&script, "%s: ERROR icon or label must be defined -> exit\n", __func__);
        return nullptr;
    }
    GtkWidget *button = insert(item, parent, gtk_toggle_tool_button_new(), "toggle_tool_button");
    if (!button)
        return nullptr;
    // Before dress(): set_signal() subscribes to value updates only when this name is set. In the
    // other order the button would send "1" and "0" but not show a mode that is already on.
    signal_control::of(button).make_toggle("tvk_tool_toggle_button_update");
    dress(item, signal);
    return button;
}

} // namespace

void ktl::register_toolbar_elements() {
    ktl_script_register_element("toolbar", tvk_toolbar_script);
    ktl_script_register_element("tool_item", tvk_tool_item_script);
    // Scripts may use either name for the same element.
    for (const char *name : {"separator_tool_item", "tool_item_separator"})
        ktl_script_register_element(name, tvk_separator_tool_item_script, "tvk_separator_tool_item_script");
    ktl_script_register_element("tool_button", tvk_tool_button_script);
    ktl_script_register_element("tool_toggle_button", tvk_tool_toggle_button_script);
}
