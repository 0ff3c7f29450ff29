/*
 * Shows the used items of a source as sortable, filterable rows and keeps the texts of the
 * selected one beside them. Data passes from rows into the store, then through the filter model
 * and the sort model to the view; COL_POS leads from a line in any of these models back to its
 * row. A change of selection runs show_selection, which hands the item to the text widget, and
 * that widget first writes the edits of the item before. Refiltering therefore drops the selection
 * first, so that those edits are in the source when the filter reads it.
 */
#include "lingo/editor/tvk_tab_edit.h"

#include "base/core/format.h"
#include "base/core/tvk_time.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"
#include "lingo/editor/tvk_text.h"
#include "lingo/texts.h"

#include <gdk/gdkkeysyms.h>

namespace {

// The order must match the types given to gtk_list_store_new. The two language columns have to be
// neighbours, since they are reached as COL_LANGUAGE1 + i.
enum { COL_POS, COL_TIME, COL_DATE, COL_READY, COL_GROUP, COL_ITEM, COL_LANGUAGE1, COL_LANGUAGE2, COLUMNS };

// Both pointers lead into the source, so its groups and items must stay where they are while the
// table exists. GtkListStore's iterators stay valid as long as their row does, so stored can be
// kept.
struct row_t {
    const edit_t *group;
    item_t *item;
    GtkTreeIter stored;
    bool shown = true; // as of the last filtering: a row does not vanish while it is being translated
};

} // namespace

struct TvkTabEdit {
    GtkHBox parent;
    struct {
        lingo_source_t *source;
        tab_edit_owner owner;
        std::vector<row_t> rows; // a row's position is its index plus 1
        ktl::ref<GtkListStore> store;
        ktl::ref<GtkTreeModel> filtered, sorted;
        GtkTreeView *view;
        GtkTreeViewColumn *language_columns[2]; // not for a translator
        GtkWidget *filter_entry, *text, *ready_button;
        // Points into rows, which must not grow once a row can be selected. Null while nothing is
        // selected.
        row_t *selected;
        // Not reset when the selection goes, so coming back to the same group does not call
        // new_group again.
        const edit_t *last_group;
        // filtering is set while the view has its model taken away, and keeps show_selection from
        // acting then.
        bool only_untranslated, filtering;
    } m;
};
struct TvkTabEditClass {
    GtkHBoxClass parent;
};
G_DEFINE_TYPE(TvkTabEdit, tvk_tab_edit, GTK_TYPE_HBOX)

static void tvk_tab_edit_class_init(TvkTabEditClass *klass) {
    ktl::class_state<TvkTabEdit>(klass);
}

static void tvk_tab_edit_init(TvkTabEdit *self) {
    ktl::init_state(self);
}

namespace {

TvkTabEdit *table_of(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_tab_edit_get_type(), TvkTabEdit);
}

// Works with the store, the filter model and the sort model alike, because the latter two pass the
// columns through; the iterator must belong to the model given. The third used item has position 3
// and is rows[2], wherever sorting has put it.
row_t &row_at(TvkTabEdit *self, GtkTreeModel *model, GtkTreeIter *at) {
    int position = 0;
    gtk_tree_model_get(model, at, COL_POS, &position, -1);
    return self->m.rows[std::size_t(position - 1)];
}

// Both the mark in the table and the button below the texts end here. Setting the button emits
// "toggled", whose handler calls this again; by then the item already has the new value, so the
// inner call returns at once and edited runs a single time.
void set_ready(TvkTabEdit *self, row_t &row, bool ready) {
    auto &m = self->m;
    if (ready == bool(row.item->ready))
        return;
    row.item->ready = ready;
    gtk_list_store_set(m.store.get(), &row.stored, COL_READY, gboolean(ready), -1);
    if (&row == m.selected)
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.ready_button), ready);
    m.owner.edited();
}

void show_selection(TvkTabEdit *self) {
    auto &m = self->m;
    if (m.filtering)
        return;
    GtkTreeIter at;
    const bool any = gtk_tree_selection_get_selected(gtk_tree_view_get_selection(m.view), nullptr, &at);
    // Must be set before the button is. Its "toggled" handler works on m.selected, and would
    // otherwise give the new item's mark to the item selected before.
    m.selected = any ? &row_at(self, m.sorted.get(), &at) : nullptr;
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.ready_button), any && m.selected->item->ready);
    gtk_widget_set_sensitive(m.ready_button, any);
    if (!any)
        return tvk_text_clear(m.text);
    const row_t &row = *m.selected;
    // This also saves the edits of the item shown until now. The position comes from the row's
    // place in the vector: the row at index 4 is number 5.
    tvk_text_set(m.text, *m.source, *row.item, row.group->name, int(&row - m.rows.data()) + 1);
    if (std::exchange(m.last_group, row.group) != row.group)
        m.owner.new_group(row.group->name);
}

void refilter(TvkTabEdit *self) {
    auto &m = self->m;
    // Clears the texts through show_selection, which takes pending edits back into the source, so
    // the filter judges what the translator has just typed. No row is selected when refilter ends.
    gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(m.view));
    const ktl::lingo_filter filter(misc_select_edit_lingo(*m.source),
                                   gtk_entry_get_text(GTK_ENTRY(m.filter_entry)), m.only_untranslated);
    // The filter model reads only these flags, so an edit that would no longer match does not hide
    // its row before the next refilter.
    for (row_t &row : m.rows)
        row.shown = filter.shows(*row.item);
    // Detached, the view need not follow each row that comes or goes. The sort order is kept,
    // since it belongs to m.sorted and not to the view.
    m.filtering = true;
    gtk_tree_view_set_model(m.view, nullptr);
    gtk_tree_model_filter_refilter(GTK_TREE_MODEL_FILTER(m.filtered.get()));
    gtk_tree_view_set_model(m.view, m.sorted.get());
    m.filtering = false;
}

// The first 32 characters of the first line.
std::string beginning(const lingo_entry_t *entry, int position, const char *what) {
    std::string line = entry && !entry->lines.empty() ? entry->lines[0] : "";
    // Without a newline find gives npos, and substr takes the whole text. The check comes before
    // the g_utf8 functions because they need valid UTF-8.
    line = lingo_check_utf8("tvk_tab_edit_set", position, what, line.substr(0, line.find('\n')));
    // The limit counts characters but resize counts bytes: 40 letters of two bytes each are 80
    // bytes, and are cut after 64.
    if (g_utf8_strlen(line.c_str(), -1) > 32)
        line.resize(std::size_t(g_utf8_offset_to_pointer(line.c_str(), 32) - line.c_str()));
    return line.empty() ? " " : line;
}

// Runs over the columns that view_new has added; at admin level 0 these are null and the loop ends
// at once. The store's texts change in place, so rows and iterators stay valid.
void fill_language_columns(TvkTabEdit *self) {
    auto &m = self->m;
    const lingo_pair languages = misc_select_edit_lingo(*m.source);
    for (std::size_t i = 0; i < languages.size() && m.language_columns[i]; i++) {
        if (!languages[i].empty())
            gtk_tree_view_column_set_title(m.language_columns[i], ktl::valid_utf8(languages[i]).c_str());
        for (int position = 1; row_t & row : m.rows) {
            const std::string text = beginning(misc_select_lingo_entry(*row.item, languages[i]), position++,
                                               i ? "lingo2" : "lingo1");
            gtk_list_store_set(m.store.get(), &row.stored, COL_LANGUAGE1 + int(i), text.c_str(), -1);
        }
    }
}

// The store is full before anything watches it.
void make_models(TvkTabEdit *self) {
    auto &m = self->m;
    m.store = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(COLUMNS, G_TYPE_INT, G_TYPE_UINT,
                                                               G_TYPE_STRING, G_TYPE_BOOLEAN, G_TYPE_STRING,
                                                               G_TYPE_STRING, G_TYPE_STRING, G_TYPE_STRING));
    for (edit_t &group : m.source->groups)
        for (item_t &item : group.items) {
            if (!item.used)
                continue;
            item.changed = 0;
            row_t &row = m.rows.emplace_back(&group, &item);
            // Positions start at 1, so the insert position lies one past the end (1 for an empty
            // store), and GTK appends the row.
            const int position = int(m.rows.size());
            const std::string date = item.ctime ? sprintf_date("%Y-%m-%d %H:%M:%S", item.ctime) : "";
            gtk_list_store_insert_with_values(
                m.store.get(), &row.stored, position, COL_POS, position, COL_TIME, unsigned(item.ctime),
                COL_DATE, date.c_str(), COL_READY, gboolean(item.ready != 0), COL_GROUP,
                lingo_check_utf8("tvk_tab_edit_set", position, "group_name", group.name).c_str(), COL_ITEM,
                lingo_check_utf8("tvk_tab_edit_set", position, "item_name", item.id).c_str(), -1);
        }
    fill_language_columns(self);
    // The sort model lies above the filter, so it orders just the rows that are shown. is_shown
    // gets the store and its iterator, not the filter's.
    m.filtered =
        ktl::ref<GtkTreeModel>::adopt(gtk_tree_model_filter_new(GTK_TREE_MODEL(m.store.get()), nullptr));
    auto is_shown = +[](GtkTreeModel *store, GtkTreeIter *at, gpointer table) -> gboolean {
        return row_at(static_cast<TvkTabEdit *>(table), store, at).shown;
    };
    gtk_tree_model_filter_set_visible_func(GTK_TREE_MODEL_FILTER(m.filtered.get()), is_shown, self, nullptr);
    m.sorted = ktl::ref<GtkTreeModel>::adopt(gtk_tree_model_sort_new_with_model(m.filtered.get()));
}

GtkWidget *view_new(TvkTabEdit *self) {
    auto &m = self->m;
    m.view = GTK_TREE_VIEW(gtk_tree_view_new());
    gtk_widget_set_name(GTK_WIDGET(m.view), "items");
    // Without sorted_by the id is -1, and the column cannot be sorted by its header. The date is
    // shown as text but sorted by COL_TIME, the number behind it.
    auto add = [&](const char *title, int shown, int sorted_by = -1, GtkCellRenderer *toggle = nullptr) {
        GtkCellRenderer *cell = toggle ? toggle : gtk_cell_renderer_text_new();
        if (!toggle)
            g_object_set(cell, "single-paragraph-mode", TRUE, nullptr);
        GtkTreeViewColumn *column =
            gtk_tree_view_column_new_with_attributes(title, cell, toggle ? "radio" : "text", shown, nullptr);
        gtk_tree_view_column_set_sort_column_id(column, sorted_by);
        gtk_tree_view_column_set_resizable(column, TRUE);
        gtk_tree_view_append_column(m.view, column);
        return column;
    };
    GtkCellRenderer *ready = gtk_cell_renderer_toggle_new();
    ktl::connect(ready, "toggled", self, [self](const char *path) {
        // The path counts lines as the view shows them, so it is looked up in m.sorted. The
        // clicked row need not be the selected one.
        if (GtkTreeIter at; gtk_tree_model_get_iter_from_string(self->m.sorted.get(), &at, path)) {
            row_t &row = row_at(self, self->m.sorted.get(), &at);
            set_ready(self, row, !row.item->ready);
        }
    });
    add(lingo_get_string("tab-edit", "Pos"), COL_POS, COL_POS);
    add(lingo_get_string("tab-edit", "Date"), COL_DATE, COL_TIME);
    add(lingo_get_string("tab-edit", "Ready"), COL_READY, COL_READY, ready);
    add(lingo_get_string("tab-edit", "Group"), COL_GROUP);
    gtk_tree_view_column_set_max_width(add(lingo_get_string("tab-edit", "Item"), COL_ITEM), 400);
    if (lingo_global.admin_level > 0) {
        m.language_columns[0] = add(lingo_get_string("tab-edit", "Language 1"), COL_LANGUAGE1);
        m.language_columns[1] = add(lingo_get_string("tab-edit", "Language 2"), COL_LANGUAGE2);
    }
    ktl::connect(gtk_tree_view_get_selection(m.view), "changed", self, [self] { show_selection(self); });
    GtkWidget *scrolled = ktl::scrolled(GTK_WIDGET(m.view));
    gtk_widget_set_size_request(scrolled, 160, -1);
    return scrolled;
}

GtkWidget *filter_bar_new(TvkTabEdit *self) {
    auto &m = self->m;
    m.filter_entry = gtk_entry_new();
    gtk_widget_set_name(m.filter_entry, "filter");
    GtkWidget *find =
        ktl::stock_button(GTK_STOCK_FIND, lingo_get_string("common", "Find (Ctrl+F)"), GTK_ICON_SIZE_BUTTON);
    GtkWidget *clear = ktl::stock_button(GTK_STOCK_CANCEL, lingo_get_string("common", "Clear search string"),
                                         GTK_ICON_SIZE_MENU);
    gtk_widget_add_accelerator(find, "clicked", m.owner.accelerators, GDK_f, GDK_CONTROL_MASK,
                               GtkAccelFlags(0));
    ktl::connect(m.filter_entry, "changed", self, [self] { refilter(self); });
    ktl::connect(find, "clicked", self, [&m] { gtk_widget_grab_focus(m.filter_entry); });
    // Emptying the entry emits "changed", and that refilters; nothing more is needed to bring the
    // rows back.
    ktl::connect(clear, "clicked", self, [&m] {
        gtk_entry_set_text(GTK_ENTRY(m.filter_entry), "");
        gtk_widget_grab_focus(m.filter_entry);
    });
    return ktl::row({find, ktl::grow(m.filter_entry), clear});
}

GtkWidget *texts_new(TvkTabEdit *self) {
    auto &m = self->m;
    m.text = tvk_text_new(m.owner.edited);
    m.ready_button = gtk_check_button_new_with_label(lingo_get_string("tab-edit", "Ready"));
    gtk_widget_set_tooltip_text(m.ready_button, lingo_get_string("common", "Toggle ready (ALT+M)"));
    gtk_widget_add_accelerator(m.ready_button, "clicked", m.owner.accelerators, GDK_m, GDK_MOD1_MASK,
                               GtkAccelFlags(0));
    ktl::connect(m.ready_button, "toggled", self, [self, &m] {
        // With nothing selected, show_selection still resets the button, and there is no item to
        // mark then.
        if (m.selected)
            set_ready(self, *m.selected, gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.ready_button)));
    });
    return ktl::padded(ktl::column({ktl::grow(m.text), m.ready_button}), 6, 0);
}

} // namespace

GtkWidget *tvk_tab_edit_new(lingo_source_t &source, tab_edit_owner owner) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_tab_edit_get_type(), nullptr));
    TvkTabEdit *self = table_of(widget);
    auto &m = self->m;
    // Source and owner come first, since the functions below read the accelerators and edited from
    // owner.
    m.source = &source;
    m.owner = std::move(owner);
    GtkWidget *paned = gtk_hpaned_new();
    gtk_paned_pack1(GTK_PANED(paned), view_new(self), TRUE, FALSE);
    gtk_paned_pack2(GTK_PANED(paned), texts_new(self), TRUE, FALSE);
    gtk_paned_set_position(GTK_PANED(paned), 640); // with less the items themselves are out of sight
    // Needs the columns from view_new: fill_language_columns would find none before that and leave
    // their texts empty. The model goes to the view last, when the text widget and the button that
    // show_selection uses exist.
    make_models(self);
    gtk_tree_view_set_model(m.view, m.sorted.get());
    gtk_tree_view_set_enable_search(m.view, FALSE);
    GtkWidget *count =
        ktl::label(ktl::format("%zu %s", m.rows.size(), lingo_get_string("tab-edit", "Items")), "dim");
    ktl::pack(widget, {ktl::grow(ktl::column({filter_bar_new(self), ktl::grow(paned), count}))});
    gtk_widget_show_all(widget);
    tvk_tab_edit_move(widget, tab_edit_move::first);
    return widget;
}

void tvk_tab_edit_update(GtkWidget *widget) {
    tvk_text_update(table_of(widget)->m.text);
}

void tvk_tab_edit_move(GtkWidget *widget, tab_edit_move move) {
    auto &m = table_of(widget)->m;
    const int count = gtk_tree_model_iter_n_children(m.sorted.get(), nullptr);
    // An empty table gives -1 for last and 0 for first, and both fail the range test below. So
    // does a step past either end: with 5 rows, next from index 4 gives 5 and the selection stays.
    int index = move == tab_edit_move::last ? count - 1 : 0;
    if (move == tab_edit_move::previous || move == tab_edit_move::next) {
        GtkTreeIter at;
        if (!gtk_tree_selection_get_selected(gtk_tree_view_get_selection(m.view), nullptr, &at))
            return;
        GtkTreePath *path = gtk_tree_model_get_path(m.sorted.get(), &at);
        index = gtk_tree_path_get_indices(path)[0] + (move == tab_edit_move::next ? 1 : -1);
        gtk_tree_path_free(path);
    }
    if (index < 0 || index >= count)
        return;
    GtkTreePath *path = gtk_tree_path_new_from_indices(index, -1);
    // Setting the cursor also selects the row, so show_selection runs and fills the texts.
    gtk_tree_view_set_cursor(m.view, path, nullptr, FALSE);
    gtk_tree_path_free(path);
}

void tvk_tab_edit_refresh(GtkWidget *widget) {
    TvkTabEdit *self = table_of(widget);
    // Goes first, so that pending edits are in the source before the columns are filled. As it
    // leaves nothing selected, moving to the first row is a change even if that row was selected
    // before, and its texts are read again.
    refilter(self);
    fill_language_columns(self);
    tvk_tab_edit_move(widget, tab_edit_move::first);
}

void tvk_tab_edit_list_focus(GtkWidget *widget) {
    gtk_widget_grab_focus(GTK_WIDGET(table_of(widget)->m.view));
}

void tvk_tab_edit_empty(GtkWidget *widget, bool only_untranslated) {
    table_of(widget)->m.only_untranslated = only_untranslated;
    refilter(table_of(widget));
}

GtkWidget *ktl::stock_button(const char *stock, cstr tooltip, GtkIconSize size, bool toggles) {
    GtkWidget *button = toggles ? gtk_toggle_button_new() : gtk_button_new();
    gtk_container_add(GTK_CONTAINER(button), gtk_image_new_from_stock(stock, size));
    gtk_button_set_relief(GTK_BUTTON(button), GTK_RELIEF_NONE);
    // A click leaves the keyboard focus where it was, for instance in a text being translated.
    gtk_button_set_focus_on_click(GTK_BUTTON(button), FALSE);
    gtk_widget_set_tooltip_text(button, tooltip.c_str());
    return button;
}
