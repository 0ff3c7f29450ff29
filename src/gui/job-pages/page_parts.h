// What the pages and dialogs of this folder have in common.
#pragma once

#include "base/text/lingo.h"
#include "gui/dialog/list_view.h"
#include "gui/dialog/tvk_dialog.h"
#include "img-name/index/index_list.h"

#include <map>
#include <span>

namespace ktl {

// Makes a dialog resizable from that size on, and gives the box for its contents.
GtkWidget *prepare_large_dialog(TvkDialog *dialog, cstr title, int width, int height);
// A heading above a widget, which takes the spare room.
GtkWidget *section(cstr title, GtkWidget *content);
// The translation of that row of a table; empty when there is none.
std::string text_of_row(std::span<const lingo_text> table, int row);

// In the makers' service mode, which offers more.
bool is_maker_mode();
// Tells the operator when the compiler has objections to a change; true when it has none.
bool script_takes_change(GtkWidget *parent, const std::string &objections);
// Whether the "used-var" in `dir` says that index strings name a variable or function.
std::function<bool(const std::string &name)> read_used_marks(GtkWidget *parent, cstr dir);
// Takes the entry of that name out of a list, which may be null.
void forget_entry(index_list_t *list, cstr id);

// What can be done with a list: a row of buttons, and the same as its context menu.
struct list_actions {
    explicit list_actions(gpointer page);
    // The page is held while the action runs.
    GtkWidget *add(const char *label, std::function<void()> action);

    gpointer owner;
    GtkWidget *buttons;
    std::vector<list_view::menu_item> menu;
};

// A list whose rows stand for records, in an order that the operator changes by dragging.
template <class Record>
class record_list {
public:
    using row = list_view::row;
    using cells = std::vector<std::string>;

    // `show` gives the texts of a record's columns. The caller adds the columns to `view`.
    GtkWidget *create(gpointer owner, int columns, std::function<cells(const Record &)> show,
                      std::function<void()> reordered) {
        key_column_ = columns;
        show_ = std::move(show);
        GtkWidget *scrolled = view.create(owner, columns + 1);
        tree = GTK_TREE_VIEW(gtk_bin_get_child(GTK_BIN(scrolled)));
        gtk_tree_view_set_reorderable(tree, TRUE);
        // A drag copies the row, then deletes the old one.
        connect(store(), "row-deleted", owner, [this, reordered] {
            if (!removing_)
                reordered();
        });
        return scrolled;
    }

    void add_flag_column(cstr title, int column, std::function<void(row)> toggled) {
        view.add_flag_column(title, column, std::move(toggled));
        g_autoptr(GList) columns = gtk_tree_view_get_columns(tree);
        gtk_tree_view_column_set_sort_column_id(GTK_TREE_VIEW_COLUMN(g_list_last(columns)->data), -1);
    }

    // Without `before` at the end.
    row insert(Record record, std::optional<row> before = {}) {
        row at;
        gtk_list_store_insert_before(store(), &at, before ? &*before : nullptr);
        view.set(at, key_column_, std::to_string(next_key_++));
        set(at, std::move(record));
        return at;
    }

    void set(row at, Record record) {
        int column = 0;
        for (const std::string &text : show_(record))
            view.set(at, column++, text);
        records_.insert_or_assign(key(at), std::move(record));
    }

    const Record &get(row at) const { return records_.at(key(at)); }

    std::vector<Record> all() const {
        std::vector<Record> records;
        for (row at : view.rows())
            records.push_back(get(at));
        return records;
    }

    // All of them as they would be with `record` in that row, or at the end; none takes the row out.
    std::vector<Record> with(std::optional<row> changed, const std::optional<Record> &record) const {
        std::vector<Record> records;
        for (row at : view.rows())
            if (!changed || key(at) != key(*changed))
                records.push_back(get(at));
            else if (record)
                records.push_back(*record);
        if (!changed && record)
            records.push_back(*record);
        return records;
    }

    void remove(row at) {
        std::string gone = key(at);
        removing_ = true;
        view.remove(at);
        removing_ = false;
        records_.erase(gone);
    }

    void clear() {
        gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(tree));
        removing_ = true;
        view.clear();
        removing_ = false;
        records_.clear();
    }

    list_view view;
    GtkTreeView *tree = nullptr;

private:
    GtkListStore *store() const { return GTK_LIST_STORE(gtk_tree_view_get_model(tree)); }
    std::string key(row at) const { return view.text(at, key_column_); }

    std::function<cells(const Record &)> show_;
    std::map<std::string, Record> records_;
    int key_column_ = 0, next_key_ = 0;
    bool removing_ = false;
};

} // namespace ktl
