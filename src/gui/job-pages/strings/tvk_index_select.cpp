/*
 * Runs a modal dialog that edits the text of an index entry in two forms at once: as a string in a
 * text field and as a table of its parts. Typing raises the field's "changed" signal, whose
 * handler checks the string and rebuilds the rows. Changing the rows generates the string anew and
 * writes it into the field, while a lock flag stops that handler from rebuilding the rows in turn.
 * A chooser at the side supplies the parts to place. List, place and flags must be stored before
 * the widgets are built, and the caller's entry gets the text only after the dialog ends with OK.
 */
#include "gui/job-pages/strings/tvk_index_select.h"

#include "base/core/numbers.h"
#include "base/files/path.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/page_parts.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-name/index/index_string.h"

// GObject needs the parent instance as first member, so the state of the editor follows it in `m`.
struct TvkIndexSelect {
    TvkDialog parent;
    struct {
        ktl::record_list<index_list_entry_t> parts;
        TvkIndexList *chooser;
        GtkWidget *index_entry, *select_button, *status;
        // Shared ownership keeps the list alive while the chooser and the splitter work with the
        // raw pointer from get().
        std::shared_ptr<index_list_t> index_list;
        index_wise_t wise = 0;
        // Copied from the row of `places` that matches `wise`; it stays 0 for a place without a
        // row, and then no path handling applies.
        unsigned flags = 0;
        bool lock = false; // while the table writes the text
    } m;
};

namespace {

// The title serves when the caller gives no label. INDEX_SPLIT_PATH decides three things together:
// the flags the string is checked with, the policy of the text field, and whether a placed part
// goes through tvk_path_to_unix.
constexpr struct {
    index_wise_t wise;
    lingo_text title;
    unsigned flags;
} places[] = {{INDEX_FOR_IMAGE_PATH, lingo_text("job", "Image path"), INDEX_SPLIT_PATH},
              {INDEX_FOR_IMAGE_NAME, lingo_text("job", "Image file name"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TRACE_PATH, lingo_text("job", "Trace log path"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TRACE_FILE, lingo_text("job", "Trace log file name"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TRACE_ENTRY, lingo_text("job", "Trace log entry"), 0},
              {INDEX_FOR_TRACE_PREFIX, lingo_text("job", "Trace log prefix"), 0},
              {INDEX_FOR_TRACE_POSTFIX, lingo_text("job", "Trace log postfix"), 0},
              {INDEX_FOR_FINALIZE_BATCH, lingo_text("job", "Finalize batch cmd"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TEXT_PATH, lingo_text("job", "Text file path"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TEXT_FILE, lingo_text("job", "Text file name"), 0},
              {INDEX_FOR_TEXT_ENTRY, lingo_text("job", "Text entry"), 0},
              {INDEX_FOR_MPAGE_NAME, lingo_text("job", "Multi page file name"), INDEX_SPLIT_PATH},
              {INDEX_FOR_TRACE_ENTRY_PREFIX, lingo_text("job", "Trace log entry prefix"), 0},
              {INDEX_FOR_TRACE_ENTRY_POSTFIX, lingo_text("job", "Trace log entry postfix"), 0}};

// The order is shared by `titles`, by the strings from cells_of() and by the loop in
// parts_table(), so a new column needs its place in all of them. COLUMNS stays last because it is
// the count.
enum {
    COL_TYP,
    COL_PROMPT,
    COL_VAR,
    COL_DATA_TYP,
    COL_STORAGE_CLASS,
    COL_LEN,
    COL_NULL,
    COL_MIN,
    COL_MAX,
    COLUMNS
};

constexpr lingo_text titles[] = {lingo_text("index-build", "Typ"),
                                 lingo_text("index-build", "Label"),
                                 lingo_text("index-build", "Variable/String"),
                                 lingo_text("index-build", "Data typ"),
                                 lingo_text("index-build", "Storage class"),
                                 lingo_text("index-build", "Length"),
                                 lingo_text("index-build", "Null"),
                                 lingo_text("index-build", "Min."),
                                 lingo_text("index-build", "Max.")};
// The numbers stored in a part select the text in this and the next two arrays, so their order is
// tied to those numbers and not free to be sorted.
constexpr lingo_text kinds[] = {lingo_text("index-build", "None"), lingo_text("index-build", "System"),
                                lingo_text("index-build", "User"), lingo_text("index-build", "Built-in"),
                                lingo_text("index-build", "Job"),  lingo_text("index-build", "Page")};
constexpr lingo_text data_types[] = {lingo_text("index-build", "None"), lingo_text("index-build", "Integer"),
                                     lingo_text("index-build", "String"),
                                     lingo_text("index-build", "int function"),
                                     lingo_text("index-build", "String function")};
constexpr lingo_text storage_classes[] = {
    lingo_text("index-build", "None"), lingo_text("index-build", "Persistent"),
    lingo_text("index-build", "Local"), lingo_text("index-build", "Evolving")};

enum class placing { prepend, insert, append, replace };
// Each row ties a button to the signal by which the chooser asks for the same action; both end in
// place().
constexpr struct {
    placing how;
    lingo_text label;
    const char *signal;
} actions[] = {{placing::prepend, lingo_text("index-select", "Prepend"), "index-list-prepend"},
               {placing::insert, lingo_text("index-select", "Insert"), "index-list-insert"},
               {placing::append, lingo_text("index-select", "Append"), "index-list-append"},
               {placing::replace, lingo_text("index-select", "Replace"), "index-list-replace"}};

constexpr int longest_part = 124;

// One string per column in the order of the COL_ values. A null flag of 0 becomes an empty cell
// rather than "0".
std::vector<std::string> cells_of(const index_list_entry_t &part) {
    return {ktl::text_of_row(kinds, part.typ),
            part.prompt,
            part.var,
            ktl::text_of_row(data_types, part.data_typ),
            ktl::text_of_row(storage_classes, part.storage_class),
            std::to_string(part.len),
            part.null ? "1" : "",
            std::to_string(part.min),
            std::to_string(part.max)};
}

std::string shown_text(TvkIndexSelect *self) {
    return gtk_entry_get_text(GTK_ENTRY(self->m.index_entry));
}

// Joins the generated strings of all rows without a separator. It has to run after every change to
// the rows, since the text field is what the dialog returns.
void table_to_text(TvkIndexSelect *self) {
    std::string text;
    for (const index_list_entry_t &part : self->m.parts.all())
        text += tvk_index_gen_string(part);
    // Setting the text raises "changed" at once. Without the lock text_changed() would clear and
    // refill the rows just edited, and the selection would go with them.
    self->m.lock = true;
    tvk_index_entry_set_text(TVK_INDEX_ENTRY(self->m.index_entry), text);
    self->m.lock = false;
}

// Runs for typed text and for text written by table_to_text(). The lambda reads the field afresh,
// so both splits see the same string.
void text_changed(TvkIndexSelect *self) {
    auto &m = self->m;
    auto split = [&](unsigned flags) {
        return tvk_index_string_split(m.index_list.get(), shown_text(self), m.wise, flags);
    };
    // The check uses the flags of the place, and it comes before the lock test so that a string
    // made from the rows is checked too. Any error disables Select.
    std::string error = index_select_first_error(split(m.flags));
    gtk_widget_set_sensitive(m.select_button, error.empty());
    tvk_status_line_set_text(TVK_STATUS_LINE(m.status), error.empty() ? STATUS_LINE_NONE : STATUS_LINE_ERROR,
                             error);
    if (m.lock)
        return;
    m.parts.clear();
    for (index_list_entry_t &part : split(0).parts) // a text that is no path has parts all the same
        m.parts.insert(std::move(part));
}

// With rows A and B and B selected, prepend inserts at A, insert at B, append without a position,
// and replace overwrites B. Insert without a selection passes no position either and so equals
// append.
void place(TvkIndexSelect *self, placing how) {
    auto &parts = self->m.parts;
    std::optional<ktl::list_view::row> at = parts.view.first_selected();
    if (how == placing::replace && !at)
        return;
    // The chooser may have no entry to give; then rows and text stay as they are.
    std::optional<index_list_entry_t> part = tvk_index_list_get_entry(self->m.chooser);
    if (!part)
        return;
    if (self->m.flags & INDEX_SPLIT_PATH)
        part->var = tvk_path_to_unix(part->var);
    // Prepend overrides the selection with the first row. In an empty table there is no such row,
    // and the part is inserted without a position.
    if (std::vector rows = parts.view.rows(); how == placing::prepend && !rows.empty())
        at = rows.front();
    if (how == placing::replace)
        parts.set(*at, *part);
    else
        parts.insert(*part, how == placing::append ? std::nullopt : at);
    table_to_text(self);
}

void remove_part(TvkIndexSelect *self) {
    if (auto at = self->m.parts.view.first_selected()) {
        self->m.parts.remove(*at);
        table_to_text(self);
    }
}

// The member pointer lets the length and null columns share this path: copy the part, change one
// field, store it back, generate the text.
void set_number(TvkIndexSelect *self, ktl::list_view::row at, int index_list_entry_t::*field, int value) {
    index_list_entry_t part = self->m.parts.get(at);
    part.*field = value;
    self->m.parts.set(at, part);
    table_to_text(self);
}

void add_length_column(TvkIndexSelect *self) {
    GtkTreeView *tree = self->m.parts.tree;
    GtkCellRenderer *cell = gtk_cell_renderer_spin_new();
    g_object_set(cell, "editable", TRUE, "adjustment", gtk_adjustment_new(0, 0, longest_part, 1, 2, 0),
                 nullptr);
    gtk_tree_view_insert_column_with_attributes(tree, -1, titles[COL_LEN].str(), cell, "text", COL_LEN,
                                                nullptr);
    // A cell renderer only reports the edit, so the value must be stored here. Typed text can
    // bypass the spin limits: 200 becomes 124, -5 becomes 0, and text that gives no number becomes
    // 0.
    ktl::connect(cell, "edited", self, [self, tree](const char *path, const char *text) {
        if (GtkTreeIter at; gtk_tree_model_get_iter_from_string(gtk_tree_view_get_model(tree), &at, path))
            set_number(self, at, &index_list_entry_t::len,
                       std::clamp(ktl::read_c_int(text, 10).value_or(0), 0, longest_part));
    });
}

GtkWidget *parts_table(TvkIndexSelect *self) {
    auto &parts = self->m.parts;
    GtkWidget *table = parts.create(self, COLUMNS, cells_of, [self] { table_to_text(self); });
    // Columns are appended one after another, so the loop must follow the COL_ order for titles
    // and cells to match.
    for (int column = 0; column < COLUMNS; column++)
        if (column == COL_LEN)
            add_length_column(self);
        else if (column == COL_NULL)
            parts.add_flag_column(titles[column].str(), column, [self, &parts](ktl::list_view::row at) {
                set_number(self, at, &index_list_entry_t::null, parts.view.flag(at, COL_NULL));
            });
        else
            parts.view.add_text_column(titles[column].str(), column, false);
    parts.view.set_menu({{lingo_get_string("index-build", "Remove"), table, [self] { remove_part(self); }}});
    return table;
}

GtkWidget *action_buttons(TvkIndexSelect *self) {
    GtkWidget *buttons = ktl::column({}, 2);
    for (const auto &action : actions) {
        // `action` refers to an element of the static array, not to a loop copy, so the reference
        // stays valid when the button or signal fires later.
        auto act = [self, &action] { place(self, action.how); };
        tvk_box_add_button(buttons, action.label.str(), nullptr, act);
        ktl::connect(self->m.chooser, action.signal, self, act);
    }
    // Picking an entry in the chooser counts as an append.
    ktl::connect(self->m.chooser, "index-list-select", self, [self] { place(self, placing::append); });
    tvk_box_add_button(buttons, lingo_get_string("index-select", "Remove"), nullptr,
                       [self] { remove_part(self); });
    return buttons;
}

void build(TvkIndexSelect *self, cstr title, unsigned policy) {
    auto &m = self->m;
    TvkDialog *dialog = TVK_DIALOG(self);
    GtkWidget *chooser = tvk_index_list_new(policy | INDEX_LIST_INSERT | INDEX_LIST_APPEND
                                            | INDEX_LIST_PREPEND | INDEX_LIST_REPLACE);
    // Must be set before action_buttons() runs, which connects to the chooser's signals.
    m.chooser = TVK_INDEX_LIST(chooser);
    tvk_index_list_set_list(m.chooser, m.index_list.get(), m.wise);
    m.index_entry = tvk_index_entry_new();
    gtk_widget_set_name(m.index_entry, "index-string");
    if (m.flags & INDEX_SPLIT_PATH)
        tvk_index_entry_set_policy(TVK_INDEX_ENTRY(m.index_entry), TVK_INDEX_ENTRY_PATH);
    // The handler uses the status line and the Select button, which are created further down, so
    // no text may be set in the field before build() is done.
    ktl::connect(m.index_entry, "changed", self, [self] { text_changed(self); });
    m.status = tvk_status_line_new();

    GtkWidget *table = parts_table(self);
    gtk_widget_set_size_request(table, 700, -1); // up to the columns that can be edited
    gtk_widget_set_size_request(chooser, 400, -1);
    ktl::pack(
        ktl::prepare_large_dialog(dialog, title, -1, 560),
        {ktl::grow(ktl::row({ktl::grow(ktl::section(lingo_get_string("index-select", "Index build"), table)),
                             ktl::section(lingo_get_string("index-select", "Action"), action_buttons(self)),
                             ktl::grow(chooser)})),
         ktl::row({ktl::label(lingo_get_string("index-select", "Index string")), ktl::grow(m.index_entry)}),
         m.status});
    // Since text_changed() disables this button on an error, OK cannot be reached through it with
    // a faulty string.
    m.select_button = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-select", "_Select"),
                                            lingo_get_string("index-select", "Select index string"),
                                            [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-select", "_Cancel"),
                          lingo_get_string("index-select", "Close dialog box"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    // Not a default button: Return in the field of the literal would close the editor without that text.
    ktl::connect(m.index_entry, "activate", self, [&m] {
        if (gtk_widget_get_sensitive(m.select_button))
            gtk_button_clicked(GTK_BUTTON(m.select_button));
    });
    gtk_widget_grab_focus(m.index_entry);
}

} // namespace

GType tvk_index_select_get_type() {
    return ktl::widget_type<TvkIndexSelect>(TVK_TYPE_DIALOG, "TvkIndexSelect");
}

void tvk_index_select_edit(GtkWidget *widget, TvkIndexEntry *entry, std::shared_ptr<index_list_t> index_list,
                           unsigned policy, index_wise_t wise, cstr label) {
    ktl::ref editor(static_cast<TvkIndexSelect *>(g_object_new(tvk_index_select_get_type(), nullptr)));
    auto &m = editor->m;
    m.index_list = std::move(index_list);
    m.wise = wise;
    std::string title = label.str();
    // An unknown place keeps flags 0. With an empty label and INDEX_FOR_IMAGE_PATH the title
    // becomes "Index String Editor: Image path"; with neither label nor row it is a single blank.
    for (const auto &known : places)
        if (known.wise == wise) {
            m.flags = known.flags;
            if (title.empty())
                title = known.title.str();
        }
    build(editor.get(),
          title.empty() ? " " : lingo_get_string("index-select", "Index String Editor") + (": " + title),
          policy);
    gtk_widget_set_name(GTK_WIDGET(editor.get()),
                        ktl_cfg_build_name_with_toplevel(widget, {"TvkIndexListEdit"}).c_str());

    // Comes after build() and without the lock, so the "changed" handler checks the text and fills
    // the table from it.
    tvk_index_entry_set_text(TVK_INDEX_ENTRY(m.index_entry), tvk_index_entry_get_text(entry));
    if (gtk_widget_get_sensitive(m.select_button)) // of a faulty text the table has only the beginning
        table_to_text(editor.get());
    gtk_editable_set_position(GTK_EDITABLE(m.index_entry), -1);

    // The dialog runs its own main loop, in which the entry may be destroyed. The weak reference
    // is taken beforehand, and the result is dropped if the entry is gone.
    ktl::weak target(entry);
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(editor.get()), widget, false) == TVK_DIALOG_OK && target)
        tvk_index_entry_set_text(entry, shown_text(editor.get()));
    // The text is read above, before this destroys the field that holds it; `editor` keeps the
    // object itself until the function returns.
    gtk_widget_destroy(GTK_WIDGET(editor.get()));
}
