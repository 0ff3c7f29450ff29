/*
 * Gives lists and trees their cell texts and a context menu. set_context_menu() answers the menu
 * key and the right button. Both ask the callback for fresh entries and pass them to pop_up(), the
 * button after select_for_menu() has settled the selection, so that the entries can depend on it.
 */
#include "gui/dialog/tree_view.h"

#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

namespace ktl {

namespace {

bool pop_up(GtkWidget *view, gpointer owner, std::vector<menu_entry> entries, guint pressed) {
    // A menu stays attached after it closes; it goes here, so a view has one at most.
    if (GList *last = gtk_menu_get_for_attach_widget(view))
        gtk_widget_destroy(GTK_WIDGET(last->data));
    GtkWidget *menu = gtk_menu_new();
    gtk_menu_attach_to_widget(GTK_MENU(menu), view, nullptr);
    // The menu is a window of its own and has to be taken down with its view.
    connect(view, "destroy", menu, [menu] { gtk_widget_destroy(menu); });
    for (menu_entry &entry : entries) {
        GtkWidget *item = entry.action ? gtk_menu_item_new_with_label(valid_utf8(entry.label).c_str())
                                       : gtk_separator_menu_item_new();
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
        gtk_widget_set_sensitive(item, entry.sensitive);
        if (entry.action)
            connect(item, "activate", owner, std::move(entry.action));
    }
    gtk_widget_show_all(menu);
    gtk_menu_popup(GTK_MENU(menu), nullptr, nullptr, nullptr, nullptr, pressed, gtk_get_current_event_time());
    return true;
}

// A press on one of several selected rows is meant for all of them.
void select_for_menu(GtkTreeView *view, const GdkEventButton &press) {
    // Stays null for a press below the last row, which leaves the selection alone; freeing null is
    // allowed.
    GtkTreePath *path = nullptr;
    if (gtk_tree_view_get_path_at_pos(view, int(press.x), int(press.y), &path, nullptr, nullptr, nullptr)
        && !gtk_tree_selection_path_is_selected(gtk_tree_view_get_selection(view), path))
        gtk_tree_view_set_cursor(view, path, nullptr, FALSE);
    gtk_tree_path_free(path);
    gtk_widget_grab_focus(GTK_WIDGET(view));
}

} // namespace

std::string text_at(gpointer model, GtkTreeIter row, int column) {
    g_autofree char *text = nullptr;
    // The model hands out a copy, which is freed here; the column must hold strings.
    gtk_tree_model_get(GTK_TREE_MODEL(model), &row, column, &text, -1);
    return cstr(text).str();
}

void fill_text(GtkTreeViewColumn *, GtkCellRenderer *cell, GtkTreeModel *model, GtkTreeIter *row,
               gpointer column) {
    g_object_set(cell, "text", valid_utf8(text_at(model, *row, GPOINTER_TO_INT(column))).c_str(), nullptr);
}

void set_context_menu(GtkWidget *view, gpointer owner, std::function<std::vector<menu_entry>()> entries) {
    connect(view, "popup-menu", owner, [=] { return pop_up(view, owner, entries(), 0); });
    connect(view, "button-press-event", owner, [=](GdkEventButton *press) {
        // Double and triple clicks arrive as other event types and open nothing more.
        if (press->type != GDK_BUTTON_PRESS || press->button != 3)
            return false;
        select_for_menu(GTK_TREE_VIEW(view), *press);
        // True keeps the press from the tree's own handler, which would reduce a multiple
        // selection to one row.
        return pop_up(view, owner, entries(), press->button);
    });
}

} // namespace ktl
