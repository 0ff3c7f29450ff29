/*
 * Shows a list store of text columns in a tree view, with sorting, check boxes and a context menu.
 * The store is owned here and the view only held weakly, so rows stay readable after the widgets
 * are destroyed. Call create first, as the other methods work on the store and view it makes.
 * Signal handlers are tied to the owner given there. Cells hold raw bytes; drawing and sorting use
 * a valid UTF-8 form, whereas text, flag and find work on the bytes.
 */
#include "gui/dialog/list_view.h"

#include "base/core/numbers.h"
#include "gui/dialog/tree_view.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

namespace ktl {

namespace {

std::string shown_at(GtkTreeModel *model, GtkTreeIter *row, gpointer column) {
    return valid_utf8(text_at(model, *row, GPOINTER_TO_INT(column)));
}

// g_utf8_collate follows the order of the user's locale and needs valid UTF-8, hence the detour
// through shown_at.
int collate(GtkTreeModel *model, GtkTreeIter *a, GtkTreeIter *b, gpointer column) {
    return g_utf8_collate(shown_at(model, a, column).c_str(), shown_at(model, b, column).c_str());
}

// A flag is a text like the other cells: empty means off, anything else on.
void fill_flag(GtkTreeViewColumn *, GtkCellRenderer *cell, GtkTreeModel *model, GtkTreeIter *row,
               gpointer column) {
    gtk_cell_renderer_toggle_set_active(GTK_CELL_RENDERER_TOGGLE(cell),
                                        !shown_at(model, row, column).empty());
}

} // namespace

GtkWidget *list_view::create(gpointer owner, int columns) {
    owner_ = owner;
    std::vector<GType> types(columns, G_TYPE_STRING);
    store_ = ref<GtkListStore>::adopt(gtk_list_store_newv(columns, types.data()));
    GtkWidget *view = gtk_tree_view_new_with_model(model());
    view_ = GTK_TREE_VIEW(view);
    gtk_widget_set_name(view, "list");
    gtk_tree_view_set_grid_lines(view_.get(), GTK_TREE_VIEW_GRID_LINES_BOTH);
    return scrolled(view);
}

void list_view::add_column(cstr title, int column, bool sortable, GtkCellRenderer *cell,
                           GtkTreeCellDataFunc fill) {
    // The call returns the number of columns after the insertion, so the new one has the index
    // count - 1. That index may differ from `column`, which counts in the store.
    int count = gtk_tree_view_insert_column_with_data_func(view_.get(), -1, title.c_str(), cell, fill,
                                                           GINT_TO_POINTER(column), nullptr);
    GtkTreeViewColumn *heading = gtk_tree_view_get_column(view_.get(), count - 1);
    gtk_tree_view_column_set_resizable(heading, TRUE);
    if (sortable) {
        gtk_tree_sortable_set_sort_func(GTK_TREE_SORTABLE(model()), column, collate, GINT_TO_POINTER(column),
                                        nullptr);
        // The store's column number serves as the sort id, so sort_by takes the same number. This
        // also makes the heading clickable.
        gtk_tree_view_column_set_sort_column_id(heading, column);
    }
}

void list_view::add_text_column(cstr title, int column, bool sortable) {
    GtkCellRenderer *cell = gtk_cell_renderer_text_new();
    g_object_set(cell, "single-paragraph-mode", TRUE, "xpad", 6, nullptr);
    add_column(title, column, sortable, cell, fill_text);
}

void list_view::add_number_column(cstr title, int column) {
    add_text_column(title, column);
    // Replaces the text comparison that add_text_column has just set, under which "10" would come
    // before "9". For 9 and 10 the result is 0 - 1 = -1. Comparing instead of subtracting the
    // values cannot overflow.
    auto compare = [](GtkTreeModel *model, GtkTreeIter *a, GtkTreeIter *b, gpointer number) {
        auto value = [&](GtkTreeIter *at) { return read_c_int(shown_at(model, at, number), 10); };
        return (value(a) > value(b)) - (value(a) < value(b));
    };
    gtk_tree_sortable_set_sort_func(GTK_TREE_SORTABLE(model()), column, compare, GINT_TO_POINTER(column),
                                    nullptr);
}

void list_view::sort_by(int column) {
    gtk_tree_sortable_set_sort_column_id(GTK_TREE_SORTABLE(model()), column, GTK_SORT_ASCENDING);
}

void list_view::add_flag_column(cstr title, int column, std::function<void(row)> toggled) {
    GtkCellRenderer *cell = gtk_cell_renderer_toggle_new();
    g_object_set(cell, "xalign", 0.0, "xpad", 6, nullptr);
    add_column(title, column, true, cell, fill_flag);
    connect(cell, "toggled", owner_, [this, column, toggled = std::move(toggled)](const char *path) {
        // The renderer only reports the click, so the cell is changed here, before the callback,
        // which thus reads the new state. If the list is sorted by this column the row may move,
        // but `at` still points to it.
        if (row at; gtk_tree_model_get_iter_from_string(model(), &at, path)) {
            set_flag(at, column, !flag(at, column));
            toggled(at);
        }
    });
}

void list_view::set_menu(std::vector<menu_item> items) {
    // The entries are built from the items anew at each call, so they follow the buttons' present
    // state. The buttons are kept as plain pointers and must live as long as the menu can open.
    set_context_menu(GTK_WIDGET(view_.get()), owner_, [items = std::move(items)] {
        std::vector<menu_entry> entries;
        for (const menu_item &item : items)
            if (!item.offered || item.offered())
                entries.push_back(
                    {item.label, item.action, item.button && gtk_widget_get_sensitive(item.button)});
        return entries;
    });
}

void list_view::on_selection(std::function<void()> changed) {
    connect(selection(), "changed", owner_, std::move(changed));
}

void list_view::on_activation(std::function<void()> activated) {
    connect(view_.get(), "row-activated", owner_, std::move(activated));
}

void list_view::allow_several() {
    gtk_tree_selection_set_mode(selection(), GTK_SELECTION_MULTIPLE);
}

// Columns that are not named stay null in the store. In a sorted list a row can move while its
// cells are set; the iterator follows it.
list_view::row list_view::append(std::initializer_list<std::pair<int, cstr>> cells) {
    row at;
    gtk_list_store_append(store_.get(), &at);
    for (const auto &[column, text] : cells)
        set(at, column, text);
    return at;
}

// GTK moves the iterator it is given on to the next row. As `at` is a copy, the caller's row does
// not change, but it is no longer valid.
void list_view::remove(row at) {
    gtk_list_store_remove(store_.get(), &at);
}

void list_view::clear() {
    gtk_list_store_clear(store_.get());
}

void list_view::refill(const std::function<void()> &fill) {
    GtkTreeSortable *sortable = GTK_TREE_SORTABLE(model());
    int column;
    GtkSortType order;
    // Remembers the order for the end; an unsorted list comes back unsorted.
    gtk_tree_sortable_get_sort_column_id(sortable, &column, &order);
    // Without its model the view does not follow each single insertion, and with sorting off no
    // row is moved as its cells are set. The list is sorted once, when the old order is restored.
    // The selection is lost on the way.
    gtk_tree_view_set_model(view_.get(), nullptr);
    gtk_tree_sortable_set_sort_column_id(sortable, GTK_TREE_SORTABLE_UNSORTED_SORT_COLUMN_ID, order);
    clear();
    fill();
    gtk_tree_view_set_model(view_.get(), model());
    gtk_tree_sortable_set_sort_column_id(sortable, column, order);
}

std::string list_view::text(row at, int column) const {
    return text_at(model(), at, column);
}

void list_view::set(row at, int column, cstr text) {
    gtk_list_store_set(store_.get(), &at, column, text.c_str(), -1);
}

// The iterators of a list store persist, so a caller can collect the rows first and then remove
// some of them.
std::vector<list_view::row> list_view::rows() const {
    std::vector<row> all;
    row at;
    for (bool more = gtk_tree_model_get_iter_first(model(), &at); more;
         more = gtk_tree_model_iter_next(model(), &at))
        all.push_back(at);
    return all;
}

// Tests each row, which works in single and multiple mode alike; gtk_tree_selection_get_selected
// may not be used in the latter. A selection handler can run during a refill, when the view has no
// model to ask. Once the view is gone, no row counts as selected.
std::vector<list_view::row> list_view::selected() const {
    if (view_ && !gtk_tree_view_get_model(view_.get())) // while it is refilled
        return {};
    std::vector<row> chosen = rows();
    std::erase_if(
        chosen, [this](row at) { return !view_ || !gtk_tree_selection_iter_is_selected(selection(), &at); });
    return chosen;
}

std::optional<list_view::row> list_view::first_selected() const {
    std::vector<row> chosen = selected();
    return chosen.empty() ? std::nullopt : std::optional(chosen.front());
}

// Compares the whole cell byte for byte, and the first match in the order shown wins.
std::optional<list_view::row> list_view::find(int column, cstr wanted) const {
    for (row at : rows())
        if (text(at, column) == wanted.view())
            return at;
    return std::nullopt;
}

void list_view::select(row at) {
    GtkTreePath *path = gtk_tree_model_get_path(model(), &at);
    // Setting the cursor also selects the row and drops any other selection, so the selection
    // handlers can run before this returns.
    gtk_tree_view_set_cursor(view_.get(), path, nullptr, FALSE);
    gtk_tree_view_scroll_to_cell(view_.get(), path, nullptr, FALSE, 0, 0);
    // gtk_tree_model_get_path hands over a new path, which has to be freed here.
    gtk_tree_path_free(path);
}

} // namespace ktl
