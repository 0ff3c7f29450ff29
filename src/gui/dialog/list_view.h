// The list of a browser: rows of texts under sortable headings, with check boxes and a context menu.
#pragma once

#include "base/core/cstr.h"
#include "gui/toolkit/widget.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace ktl {

// A member of its dialog's state. Cells keep any bytes as they are, and are shown as far as they are UTF-8. A
// row stays valid until it is removed, also through sorting; the rows can be read after the widgets are gone.
class list_view {
public:
    using row = GtkTreeIter;

    struct menu_item {
        std::string label; // empty for a separator
        GtkWidget *button; // it is sensitive when this is, never with null
        std::function<void()> action;
        std::function<bool()> offered; // asked whenever the menu opens; empty for always
    };

    // The list in its scrolled window. Handlers end with `owner`. The tree view has the name "list".
    GtkWidget *create(gpointer owner, int columns);
    void add_text_column(cstr title, int column, bool sortable = true);
    void add_number_column(cstr title, int column); // sorted by value
    void sort_by(int column);
    // A click inverts the flag, then calls `toggled`.
    void add_flag_column(cstr title, int column, std::function<void(row)> toggled);
    void set_menu(std::vector<menu_item> items);
    void on_selection(std::function<void()> changed);
    void on_activation(std::function<void()> activated);
    void allow_several();

    row append(std::initializer_list<std::pair<int, cstr>> cells);
    void remove(row at);
    void clear();
    // Clears it, then lets `fill` append; for thousands of rows, which the view takes in one go.
    void refill(const std::function<void()> &fill);
    std::string text(row at, int column) const;
    void set(row at, int column, cstr text);
    bool flag(row at, int column) const { return !text(at, column).empty(); }
    void set_flag(row at, int column, bool on) { set(at, column, on ? "1" : ""); }

    // In the order shown.
    std::vector<row> rows() const;
    std::vector<row> selected() const;
    std::optional<row> first_selected() const;
    std::optional<row> find(int column, cstr text) const;
    void select(row at); // and scrolls to it
    void grab_focus() { gtk_widget_grab_focus(GTK_WIDGET(view_.get())); }

private:
    GtkTreeModel *model() const { return GTK_TREE_MODEL(store_.get()); }
    GtkTreeSelection *selection() const { return gtk_tree_view_get_selection(view_.get()); }
    void add_column(cstr title, int column, bool sortable, GtkCellRenderer *cell, GtkTreeCellDataFunc fill);

    gpointer owner_ = nullptr;
    ref<GtkListStore> store_;
    weak<GtkTreeView> view_;
};

} // namespace ktl
