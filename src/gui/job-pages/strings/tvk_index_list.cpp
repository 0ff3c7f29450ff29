/*
 * Shows index entries in a tree with a help text and lets the operator pick one, either within a
 * page or in a browser dialog. Setting a list filters it into a vector of copies and a tree store
 * whose rows refer to that vector by number. Selecting a row updates the help; menu items and row
 * activation are passed on as signals, after which the owner asks for the entry. That call uses up
 * the chosen escape mode or the typed text. In the browser, `wise` has to be set before the list,
 * because the filter runs while the list is being set.
 */
#include "gui/job-pages/strings/tvk_index_list.h"

#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tree_view.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/variables/index_form.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

struct TvkIndexList {
    GtkVBox parent;
    struct {
        // INDEX_LIST_ bits. Columns, menu and literal field are built from them once, in
        // tvk_index_list_new, so a later change would reach only the function filter.
        unsigned policy;
        GtkTreeView *view;
        ktl::ref<GtkTreeStore> store;
        GtkTextBuffer *help;
        GtkWidget *string_entry; // null without a field for literal text
        // Copies of the entries shown, in the order they were added. Sorting the view doesn't
        // matter, since each row carries its own number; the vector and the store must be emptied
        // together.
        std::vector<index_list_entry_t> entries;
    } m;
};

struct TvkIndexBrowser {
    TvkDialog parent;
    struct {
        TvkIndexList *index_list;
        // Used twice: to filter the next list, and to choose the index type of the resulting
        // script item.
        index_wise_t wise = INDEX_WISE_DEFAULT;
        int declare = 0;
    } m;
};

namespace {

// COL_ENTRY counts from 1; the rows of an entry's limits have 0.
enum {
    // These numbers are at once store columns and positions in `titles`. COL_ENTRY must stay last:
    // the columns before it are created as strings and shown, while it is an integer and stays
    // hidden.
    COL_TYP,
    COL_LABEL,
    COL_VAR,
    COL_ESCAPE_STRING,
    COL_DATA_TYP,
    COL_STORAGE_CLASS,
    COL_ATTR,
    COL_VALUE,
    COL_ENTRY
};

constexpr lingo_text titles[] = {
    lingo_text("index-list", "Typ"),      lingo_text("index-list", "Label"),
    lingo_text("index-list", "Variable"), lingo_text("index-list", "Escape String"),
    lingo_text("index-list", "Data typ"), lingo_text("index-list", "Storage class"),
    lingo_text("index-list", "Details"),  lingo_text()};
// The tables from here to `storage_classes` are indexed by the numeric value of the entry's field,
// so their order must follow those constants. A value past the end shows as blank.
constexpr lingo_text kinds[] = {lingo_text("index-list", "None"), lingo_text("index-list", "System"),
                                lingo_text("index-list", "User"), lingo_text("index-list", "Built-in"),
                                lingo_text("index-list", "Job"),  lingo_text("index-list", "Page")};
constexpr lingo_text data_types[] = {
    lingo_text("index-list", "None"), lingo_text("index-list", "Integer"), lingo_text("index-list", "String"),
    lingo_text("index-list", "Integer function"), lingo_text("index-list", "String function")};
constexpr lingo_text storage_classes[] = {
    lingo_text("index-list", "None"), lingo_text("index-list", "Persistent"),
    lingo_text("index-list", "Local"), lingo_text("index-list", "Evolving")};
// Indexed by the two literal policy bits less one: 1 gives "Chars", 2 "Directory", and both
// together, 3, "Chars/Directory".
constexpr lingo_text literal_labels[] = {lingo_text("index-list", "Chars"),
                                         lingo_text("index-list", "Directory"),
                                         lingo_text("index-list", "Chars/Directory")};

constexpr struct {
    // The policy bit that puts the action into the context menu. The signal is registered whether
    // or not the bit is set.
    unsigned bit;
    lingo_text label;
    const char *signal;
} actions[] = {{INDEX_LIST_PREPEND, lingo_text("index-select", "Prepend"), "index-list-prepend"},
               {INDEX_LIST_INSERT, lingo_text("index-select", "Insert"), "index-list-insert"},
               {INDEX_LIST_APPEND, lingo_text("index-select", "Append"), "index-list-append"},
               {INDEX_LIST_REPLACE, lingo_text("index-select", "Replace"), "index-list-replace"},
               {INDEX_LIST_SELECT, lingo_text("common", "Select"), "index-list-select"},
               {INDEX_LIST_CANCEL, lingo_text("common", "Cancel"), "index-list-cancel"}};

GtkTreeModel *model_of(TvkIndexList *self) {
    return GTK_TREE_MODEL(self->m.store.get());
}

const index_list_entry_t *entry_at(TvkIndexList *self, GtkTreeIter &row) {
    int number = 0;
    gtk_tree_model_get(model_of(self), &row, COL_ENTRY, &number, -1);
    // Number 3 means entries[2], and 0 means a limit row without an entry. The pointer is good
    // only until the entries are replaced or added to.
    return number ? &self->m.entries[number - 1] : nullptr;
}

bool get_selected(TvkIndexList *self, GtkTreeIter &row) {
    return gtk_tree_selection_get_selected(gtk_tree_view_get_selection(self->m.view), nullptr, &row);
}

void show_help(TvkIndexList *self) {
    GtkTreeIter row;
    // Selecting a limit row clears the help just as selecting nothing does.
    const index_list_entry_t *entry = get_selected(self, row) ? entry_at(self, row) : nullptr;
    gtk_text_buffer_set_text(self->m.help, entry ? ktl::valid_utf8(entry->help).c_str() : "", -1);
}

GtkCellRenderer *escape_cell(TvkIndexList *self) {
    auto modes = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(1, G_TYPE_STRING));
    // The empty first mode lets the operator take back a choice.
    for (const char *mode : {"", "xml", "htmlstr", "str", "path", "unixpath", "dospath", "excelxml"})
        gtk_list_store_insert_with_values(modes.get(), nullptr, G_MAXINT, 0, mode, -1);
    GtkCellRenderer *cell = gtk_cell_renderer_combo_new();
    // Without an entry field the operator can only pick a listed mode. The cell takes its own
    // reference to the model, so the local one may go.
    g_object_set(cell, "model", modes.get(), "text-column", 0, "has-entry", FALSE, "editable", TRUE, nullptr);
    ktl::connect(cell, "edited", self, [self](const char *path, const char *mode) {
        GtkTreeIter row;
        if (!gtk_tree_model_get_iter_from_string(model_of(self), &row, path))
            return;
        const index_list_entry_t *entry = entry_at(self, row);
        // An escape mode is accepted for strings and string functions alone. Limit rows have no
        // entry and are left out too.
        if (entry && (entry->data_typ == INDEX_DATA_STRING || entry->data_typ == INDEX_DATA_STRING_FUNC))
            gtk_tree_store_set(self->m.store.get(), &row, COL_ESCAPE_STRING, mode, -1);
    });
    return cell;
}

void add_columns(TvkIndexList *self) {
    for (int id = COL_TYP; id < COL_ENTRY; id++) {
        if (id == COL_ESCAPE_STRING && !(self->m.policy & INDEX_LIST_ESCAPE))
            continue;
        // The cell is bound to the store column `id`, not to its place in the view, so leaving out
        // the escape column doesn't shift the others.
        GtkTreeViewColumn *column = gtk_tree_view_column_new_with_attributes(
            cstr(titles[id].str()).c_str(),
            id == COL_ESCAPE_STRING ? escape_cell(self) : gtk_cell_renderer_text_new(), "text", id, nullptr);
        gtk_tree_view_column_set_resizable(column, TRUE);
        gtk_tree_view_append_column(self->m.view, column);
        // Limits are child rows that have text only under details and value, so the expander
        // belongs here. These two columns and the escape column can't be sorted by.
        if (id == COL_ATTR)
            gtk_tree_view_set_expander_column(self->m.view, column);
        else if (id < COL_ATTR && id != COL_ESCAPE_STRING)
            gtk_tree_view_column_set_sort_column_id(column, id);
    }
}

void add_menu(TvkIndexList *self) {
    std::vector<ktl::menu_entry> items;
    for (const auto &action : actions)
        if (self->m.policy & action.bit)
            items.push_back(
                {action.label.str(), [self, &action] { g_signal_emit_by_name(self, action.signal, self); }});
    if (!items.empty())
        ktl::set_context_menu(GTK_WIDGET(self->m.view), self, [items] { return items; });
}

GtkWidget *literal_row(TvkIndexList *self) {
    auto &m = self->m;
    const unsigned kind = m.policy & (INDEX_LIST_CHARS | INDEX_LIST_DIRECTORY);
    // `string_entry` then stays null, which tvk_index_list_get_entry tests before it reads the
    // field.
    if (!kind)
        return nullptr;
    m.string_entry = gtk_entry_new();
    gtk_widget_set_name(m.string_entry, "literal");
    // The next action is to take the text.
    auto unselect = [&m] { gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(m.view)); };
    // A selected row takes precedence over typed text in tvk_index_list_get_entry, so a leftover
    // selection would hide the literal. Focus alone isn't enough: the browse button sets the text
    // without focusing the field, and that is caught by "changed".
    ktl::connect(m.string_entry, "grab-focus", self, unselect);
    ktl::connect(m.string_entry, "changed", self, unselect);
    GtkWidget *row = ktl::row({ktl::label(literal_labels[kind - 1].str()), ktl::grow(m.string_entry)});
    if (kind & INDEX_LIST_DIRECTORY)
        tvk_box_add_button(row, lingo_get_string("index-list", "Browse"), nullptr, [&m] {
            // The field may be destroyed while the directory dialog is open, hence the weak
            // pointer and the test after it.
            ktl::weak entry(m.string_entry);
            auto folder = dir_sel(entry.get(), lingo_get_string("index-list", "Select directory"), nullptr);
            if (entry)
                gtk_entry_set_text(GTK_ENTRY(entry.get()), ktl::valid_utf8(folder.value_or("")).c_str());
        });
    return row;
}

void add_row(TvkIndexList *self, const index_list_entry_t &entry) {
    GtkTreeStore *store = self->m.store.get();
    // Stored before the row is inserted, so that the new size is already the entry's number
    // counted from 1.
    self->m.entries.push_back(entry);
    GtkTreeIter row;
    gtk_tree_store_insert_with_values(
        store, &row, nullptr, G_MAXINT, COL_TYP, ktl::text_of_row(kinds, entry.typ).c_str(), COL_LABEL,
        ktl::valid_utf8(entry.prompt).c_str(), COL_VAR, ktl::valid_utf8(entry.var).c_str(), COL_DATA_TYP,
        ktl::text_of_row(data_types, entry.data_typ).c_str(), COL_STORAGE_CLASS,
        ktl::text_of_row(storage_classes, entry.storage_class).c_str(), COL_ENTRY,
        int(self->m.entries.size()), -1);
    auto add_limit = [&](const char *name, int value) {
        // COL_ENTRY isn't set here and so remains 0, by which entry_at recognizes a limit row.
        gtk_tree_store_insert_with_values(store, nullptr, &row, G_MAXINT, COL_ATTR, name, COL_VALUE,
                                          std::to_string(value).c_str(), -1);
    };
    // The same two fields are a range of values for integers and a range of lengths for strings:
    // with min 0 and max 20 a string gets the children "0" and "20" under its length labels.
    // Functions and entries without a type get no children.
    if (entry.data_typ == INDEX_DATA_INT) {
        add_limit(lingo_get_string("index-list", "Minimun value"), entry.min);
        add_limit(lingo_get_string("index-list", "Maximum value"), entry.max);
    } else if (entry.data_typ == INDEX_DATA_STRING) {
        add_limit(lingo_get_string("index-list", "Minimum length"), entry.min);
        add_limit(lingo_get_string("index-list", "Maximum length"), entry.max);
    }
}

auto &browser_state(GtkWidget *browser) {
    // Returned by reference; a caller must bind it with `auto &`, or it would change a copy.
    return G_TYPE_CHECK_INSTANCE_CAST(browser, tvk_index_browser_get_type(), TvkIndexBrowser)->m;
}

} // namespace

GType tvk_index_list_get_type() {
    return ktl::widget_type<TvkIndexList>(GTK_TYPE_VBOX, "TvkIndexList", [](gpointer klass) {
        // The signals take one widget as argument, which is why each emission passes the list a
        // second time.
        for (const auto &action : actions)
            ktl::add_signals(klass, {action.signal}, GTK_TYPE_WIDGET);
    });
}

GtkWidget *tvk_index_list_new(unsigned policy) {
    TvkIndexList *self = TVK_INDEX_LIST(g_object_new(tvk_index_list_get_type(), "spacing", 6, nullptr));
    auto &m = self->m;
    m.policy = policy;
    // COL_ENTRY is 8, so this makes eight string columns, 0 to 7, and the integer appended next
    // becomes column 8.
    std::vector<GType> types(COL_ENTRY, G_TYPE_STRING);
    types.push_back(G_TYPE_INT);
    m.store = ktl::ref<GtkTreeStore>::adopt(gtk_tree_store_newv(types.size(), types.data()));
    GtkWidget *view = gtk_tree_view_new_with_model(model_of(self));
    m.view = GTK_TREE_VIEW(view);
    gtk_widget_set_name(view, "variables");
    gtk_tree_view_set_enable_tree_lines(m.view, TRUE);
    gtk_tree_view_set_search_column(m.view, COL_VAR);
    // Needs the policy and the view, and add_menu does as well, so both are stored above.
    add_columns(self);
    add_menu(self);
    // The handler writes to `m.help`, which is set only further down; that works because the store
    // is still empty and no row can be selected yet.
    ktl::connect(gtk_tree_view_get_selection(m.view), "changed", self, [self] { show_help(self); });
    // Sent even without INDEX_LIST_SELECT in the policy, and for limit rows too, so a receiver
    // must expect tvk_index_list_get_entry to give nothing.
    ktl::connect(view, "row-activated", self,
                 [self] { g_signal_emit_by_name(self, "index-list-select", self); });

    GtkTextView *help = GTK_TEXT_VIEW(gtk_text_view_new());
    m.help = gtk_text_view_get_buffer(help);
    g_object_set(help, "editable", FALSE, "accepts-tab", FALSE, "cursor-visible", FALSE, "wrap-mode",
                 GTK_WRAP_WORD, "left-margin", 6, nullptr);
    GtkWidget *help_frame = ktl::scrolled(GTK_WIDGET(help));
    gtk_widget_set_size_request(help_frame, -1, 90);
    ktl::pack(GTK_WIDGET(self),
              {ktl::section(lingo_get_string("index-list", "Help"), help_frame),
               ktl::grow(ktl::section(lingo_get_string("index-list", "Index list"), ktl::scrolled(view))),
               literal_row(self)});
    return GTK_WIDGET(self);
}

void tvk_index_list_set_list(TvkIndexList *self, const index_list_t *list, index_wise_t wise,
                             cstr ignore_id) {
    // The store goes first: removing a selected row can run show_help, which looks up row numbers
    // in the entries. A null list leaves the view empty.
    gtk_tree_store_clear(self->m.store.get());
    self->m.entries.clear();
    if (!list)
        return;
    for (const index_list_entry_t &entry : list->list) {
        bool is_function = entry.data_typ == INDEX_DATA_INT_FUNC || entry.data_typ == INDEX_DATA_STRING_FUNC;
        // One common bit is enough: an entry with bits 0110 appears for 0010 and for 1100, but not
        // for 1000.
        if (entry.wise & wise && ignore_id != entry.id
            && !(is_function && self->m.policy & INDEX_LIST_NO_FUNCTIONS))
            add_row(self, entry);
    }
}

std::optional<index_list_entry_t> tvk_index_list_get_entry(TvkIndexList *self) {
    auto &m = self->m;
    // A selection decides the result alone. If it is a limit row, the answer is none, and any
    // typed text is neither used nor emptied.
    if (GtkTreeIter row; get_selected(self, row)) {
        const index_list_entry_t *source = entry_at(self, row);
        if (!source)
            return std::nullopt;
        g_autofree char *escape = nullptr;
        gtk_tree_model_get(model_of(self), &row, COL_ESCAPE_STRING, &escape, -1);
        // The mode holds for one use, so it is reset once read; a second call for the same row
        // gives no mode unless the operator picks one again.
        gtk_tree_store_set(m.store.get(), &row, COL_ESCAPE_STRING, nullptr, -1);
        // Built as a new reference rather than a copy of the source: the limits are left at their
        // defaults, and `wise` is the default instead of the source's bits.
        return index_list_entry_t{.esc = cstr(escape).str(),
                                  .wise = INDEX_WISE_DEFAULT,
                                  .typ = source->typ,
                                  .data_typ = source->data_typ,
                                  .storage_class = source->storage_class,
                                  .prompt = source->prompt,
                                  .var = source->var,
                                  .help = source->help};
    }
    std::string text = m.string_entry ? gtk_entry_get_text(GTK_ENTRY(m.string_entry)) : "";
    if (text.empty())
        return std::nullopt;
    // Taking the text empties the field, so a second call gives nothing. This also emits
    // "changed", whose unselect has no effect here since no row is selected.
    gtk_entry_set_text(GTK_ENTRY(m.string_entry), "");
    // A literal travels in `var`, with type, data type and storage class left at their defaults.
    return index_list_entry_t{.wise = INDEX_WISE_DEFAULT, .var = text};
}

void tvk_index_list_grab_focus(TvkIndexList *self) {
    gtk_widget_grab_focus(GTK_WIDGET(self->m.view));
}

static void tvk_index_browser_init(TvkIndexBrowser *self) {
    TvkDialog *dialog = TVK_DIALOG(self);
    // No literal bits are given, so in this dialog only a selected row can yield an entry.
    GtkWidget *list = tvk_index_list_new(INDEX_LIST_SELECT | INDEX_LIST_CANCEL);
    self->m.index_list = TVK_INDEX_LIST(list);
    ktl::pack(ktl::prepare_large_dialog(dialog, lingo_get_string("index-browser", "Index Variable Browser"),
                                        600, 420),
              {ktl::grow(list)});
    // Shared by the button, the context menu and the activation of a row, so each ends the dialog
    // in the same way. The selection isn't checked here; without one,
    // tvk_index_browser_get_script_item returns null.
    auto select = [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); };
    auto cancel = [dialog] { tvk_dialog_cancel(dialog); };
    ktl::connect(list, "index-list-select", self, select);
    ktl::connect(list, "index-list-cancel", self, cancel);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-browser", "_Select"),
                          lingo_get_string("index-browser", "Select index"), select);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-browser", "_Cancel"),
                          lingo_get_string("index-browser", "Close dialog box"), cancel);
}

GType tvk_index_browser_get_type() {
    return ktl::widget_type<TvkIndexBrowser, tvk_index_browser_init>(TVK_TYPE_DIALOG, "TvkIndexBrowser");
}

GtkWidget *tvk_index_browser_new() {
    return GTK_WIDGET(g_object_new(tvk_index_browser_get_type(), nullptr));
}

void tvk_index_browser_set_wise(GtkWidget *browser, index_wise_t wise) {
    // Only stores the value; a list already shown isn't filtered again.
    browser_state(browser).wise = wise;
}

void tvk_index_browser_set_list(GtkWidget *browser, const index_list_t &list, int declare) {
    auto &m = browser_state(browser);
    // Kept until the script item is made; it has no influence on which entries are shown.
    m.declare = declare;
    tvk_index_list_set_list(m.index_list, &list, m.wise);
    tvk_index_list_grab_focus(m.index_list);
}

std::unique_ptr<ktl_script_item_t> tvk_index_browser_get_script_item(GtkWidget *browser) {
    auto &m = browser_state(browser);
    // Reading the entry resets its escape mode, so call this once per choice and keep the result.
    std::optional<index_list_entry_t> entry = tvk_index_list_get_entry(m.index_list);
    // This compares the whole value and doesn't test a bit: a combination that merely includes
    // INDEX_FOR_PAGE_INDEX yields the job type.
    const int index_typ = m.wise == INDEX_FOR_PAGE_INDEX ? INDEX_TYP_PAGE : INDEX_TYP_JOB;
    return entry ? index_field_of_predefined(*entry, m.declare, index_typ) : nullptr;
}
