// What the editors of this folder are put together from: tables, menus, a search line, prompts.
#pragma once

#include "base/core/cstr.h"
#include "gui/dialog/tree_view.h"
#include "gui/signals/key_press.h"
#include "gui/toolkit/widget.h"

#include <vector>

namespace ktl::editors {

using ktl::menu_entry, ktl::set_context_menu, ktl::text_at;

// A cell of any tree model.
template <class T = int>
T value_at(gpointer model, GtkTreeIter row, int column) {
    T value{};
    gtk_tree_model_get(GTK_TREE_MODEL(model), &row, column, &value, -1);
    return value;
}
// Those of the top level, or the children of a row; none for no model.
std::vector<GtkTreeIter> rows_of(gpointer model, GtkTreeIter *parent = nullptr);
ref<GtkListStore> list_store(std::initializer_list<GType> columns);

// A tree view with grid lines.
GtkWidget *table(cstr name, gpointer model = nullptr);
std::optional<GtkTreeIter> selected_row(GtkWidget *view);
void select_row(GtkWidget *view, GtkTreeIter row);
void on_selection(GtkWidget *view, gpointer owner, std::function<void()> changed);

enum class shown_as { text, check, picture };
// The result is the column's renderer.
GtkCellRenderer *add_column(GtkWidget *view, cstr title, int column, bool sorts = false,
                            shown_as kind = shown_as::text);
// Lets the operator type into the cells of a renderer.
void on_edit(GtkWidget *view, GtkCellRenderer *cell, std::function<void(GtkTreeIter row, cstr text)> edited);

// A row of a list store that is to be written after a dialog, which it may not outlast.
class kept_row {
public:
    kept_row(gpointer store, GtkTreeIter row);
    std::optional<GtkTreeIter> get() const;
    GtkListStore *store() const { return GTK_LIST_STORE(gtk_tree_row_reference_get_model(place_.get())); }

private:
    std::unique_ptr<GtkTreeRowReference, void (*)(GtkTreeRowReference *)> place_;
};

// A list store as seen through a search line and sortable headings. A member of its widget's state.
class searched_table {
public:
    // `visible` is asked for each row of the store.
    void create(gpointer owner, cstr label, std::initializer_list<GType> columns,
                std::function<bool(GtkTreeIter)> visible);
    // Whether the text holds what is searched for, in any case.
    bool matches(cstr text) const;
    void refilter();
    void clear_search();
    GtkTreeIter in_store(GtkTreeIter shown_row) const;
    template <class T>
    void set(GtkTreeIter shown_row, int column, T value) {
        GtkTreeIter row = in_store(shown_row);
        gtk_list_store_set(store.get(), &row, column, value, -1);
    }

    ref<GtkListStore> store;
    GtkWidget *search_line = nullptr, *view = nullptr;

private:
    ref<GtkTreeModel> filtered_, sorted_;
    GtkWidget *entry_ = nullptr;
    std::string search_;
    std::function<bool(GtkTreeIter)> visible_;
};

// Hardly wider than its label, for rows of many. "_" marks the mnemonic.
GtkWidget *button(gpointer owner, cstr label, cstr tooltip, std::function<void()> clicked);

// Keys that are pressed in the entry, but Tab and the arrows, go to `pressed`; it then shows `text()`.
void capture_keys(GtkWidget *entry, std::function<void(key_press)> pressed,
                  std::function<std::string()> text);

// A small modal dialog around `content`. `accepted` is called after Ok, while the content still exists. With
// a title it opens at the pointer and has Cancel too.
void run_prompt(GtkWidget *parent, cstr title, GtkWidget *content, const std::function<void()> &accepted);
GtkWidget *prompt_entry(cstr text, int width);
GtkWidget *prompt_spin(int value, int max);
std::string entry_text(GtkWidget *entry);

// Whether the operator agrees to lose his edits.
bool confirm_discard(GtkWidget *parent);
// The window that the editor is put into closes only when `may_close` says so.
void ask_before_closing(GtkWidget *editor, std::function<bool()> may_close);

// Error boxes over the window of `parent`; they wait.
void tell_not_read(GtkWidget *parent, cstr file);
void tell_not_written(GtkWidget *parent, cstr file);

} // namespace ktl::editors
