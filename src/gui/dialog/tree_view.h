// What all lists and trees share: their texts, and their context menu.
#pragma once

#include <functional>
#include <gtk/gtk.h>
#include <string>
#include <vector>

namespace ktl {

// A cell of any tree model.
std::string text_at(gpointer model, GtkTreeIter row, int column);
// A cell data function for the column in `column`. Files may hold any bytes, and they are stored again as
// they came; this shows them as far as they are UTF-8.
void fill_text(GtkTreeViewColumn *, GtkCellRenderer *cell, GtkTreeModel *model, GtkTreeIter *row,
               gpointer column);

struct menu_entry {
    std::string label;
    std::function<void()> action; // empty for a separator
    bool sensitive = true;
};
// The menu of the right button and the menu key, made anew each time, after the row under the pointer is
// selected. It is attached to the view; its actions end with `owner`.
void set_context_menu(GtkWidget *view, gpointer owner, std::function<std::vector<menu_entry>()> entries);

} // namespace ktl
