/*
 * Shows the script fields of an index form as table rows, lets the operator change them and writes
 * them back. Results of the editor, the browser of predefined entries and the Remove action go
 * through change(), which asks the job's script, and for a replaced row also the pages, before it
 * touches the rows or the list of taken names. Reading a form fills the rows and remembers the
 * folder that change() checks against. The index type governs how fields are converted, so it has
 * to be set before a form is read.
 */
#include "gui/job-pages/variables/tvk_index.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_home.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/strings/tvk_index_list.h"
#include "gui/job-pages/variables/tvk_index_edit.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "img-list/img_list.h"
#include "img-list/page_index.h"
#include "img-name/index/index_builtin.h"
#include "job/job_definition.h"

// The field is shared and const, so an edit puts a new field into the row instead of altering the
// old one. The used mark is not part of the field and has to be carried along separately.
struct variable_row_t {
    std::shared_ptr<const ktl_script_item_t> field;
    bool used = false;
};

// The parent has to stay the first member, since GObject casts between the instance and its base
// struct.
struct TvkIndex {
    GtkVBox parent;
    struct {
        ktl::record_list<variable_row_t> rows;
        GtkWidget *button_add, *button_edit, *button_remove;
        int index_typ = INDEX_TYP_JOB;
        std::shared_ptr<index_list_t> index_list;
        std::string dir;         // of the definition that was read
        std::string capture;     // of the job, if it has pages
        bool unreadable = false; // its form; the rows must not take its place
        bool changed = false;
    } m;
};

namespace {

using row_t = ktl::list_view::row;

// The order has to match the cells that cells_of returns, because columns are numbered by their
// position here.
constexpr lingo_text titles[] = {lingo_text("index", "Element"),     lingo_text("index", "Label"),
                                 lingo_text("index", "Data type"),   lingo_text("index", "Storage class"),
                                 lingo_text("index", "Variable"),    lingo_text("index", "Default"),
                                 lingo_text("index", "Min. length"), lingo_text("index", "Max. length"),
                                 lingo_text("index", "Editable"),    lingo_text("index", "In use")};
constexpr lingo_text data_types[] = {lingo_text("index", "None"), lingo_text("index", "Integer"),
                                     lingo_text("index", "String"), lingo_text("index", "Integer function"),
                                     lingo_text("index", "String function")};
constexpr lingo_text storage_classes[] = {lingo_text("index", "None"), lingo_text("index", "Persistent"),
                                          lingo_text("index", "Local"), lingo_text("index", "Evolving")};

TvkIndex *page_of(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_index_get_type(), TvkIndex);
}

std::string name_of(const variable_row_t &row) {
    return ktl_script_get_str(*row.field, "var", "");
}

// Settings that a field lacks are shown with defaults: integer for the data type, 1 for editable
// and 0 for the other numbers.
std::vector<std::string> cells_of(const variable_row_t &row) {
    auto number = [&](cstr id, int otherwise = 0) { return ktl_script_get_int(*row.field, id, otherwise); };
    const index_element_t &element = index_element(number("element"));
    // The lookup can yield an element with another id than the one asked for. The cell then stays
    // empty, so that no wrong element name is shown.
    return {element.id == number("element") ? element.name.str() : "",
            ktl_script_get_str(*row.field, "label", ""),
            ktl::text_of_row(data_types, number("data_typ", INDEX_DATA_INT)),
            ktl::text_of_row(storage_classes, number("storage_class")),
            name_of(row),
            ktl_script_get_str(*row.field, "default_value", ""),
            std::to_string(number("min")),
            std::to_string(number("max")),
            std::to_string(number("editable", 1)),
            std::to_string(row.used)};
}

// Keeps the order of the rows. change() calls it twice, for the rows as they are and as they would
// become, so that both sides of the comparison are converted alike.
index_variables_t variables_of(TvkIndex *self, const std::vector<variable_row_t> &rows) {
    index_variables_t variables;
    for (const variable_row_t &row : rows)
        variables.push_back(index_entry_of_field(*row.field, self->m.index_typ));
    return variables;
}

// Goes by the variable's name in the shared list. Without a list, or with a name it does not have,
// the row counts as not built in.
bool is_builtin(TvkIndex *self, const variable_row_t &row) {
    const index_list_entry_t *known =
        self->m.index_list ? index_list_search_entry_by_id(*self->m.index_list, name_of(row), INDEX_WISE_ANY)
                           : nullptr;
    return known && known->typ == INDEX_TYP_BUILTIN;
}

// Runs on a new selection and also after a change, since an edit can alter what is allowed for a
// row that stays selected.
void update_buttons(TvkIndex *self) {
    auto &m = self->m;
    std::optional<row_t> at = m.rows.view.first_selected();
    const variable_row_t *row = at ? &m.rows.get(*at) : nullptr;
    gtk_widget_set_sensitive(m.button_edit, row && !is_builtin(self, *row));
    // A used variable can be removed only if its "declare" is 0, and a missing "declare" counts as
    // 1. So used without "declare" turns Remove off, while used with "declare" 0 leaves it on.
    gtk_widget_set_sensitive(m.button_remove,
                             row && !(row->used && ktl_script_get_int(*row->field, "declare", 1)));
}

// Whether the pages can keep what they have, or the operator lets it go.
bool pages_take_change(TvkIndex *self, GtkWidget *parent, const variable_row_t &before,
                       const variable_row_t &after) {
    auto &m = self->m;
    // The capture folder is remembered only for a job with pages, and the question concerns the
    // page index alone. In other cases there is nothing to ask.
    if (m.capture.empty() || m.index_typ != INDEX_TYP_PAGE)
        return true;
    // The search uses the old name, under which the pages hold their values, but the new data
    // type, which those values would have to fit.
    const std::vector<std::string> lost =
        page_index_lost(m.capture, ktl_cfg_get_active_template(m.capture).value_or("default"),
                        name_of(before), ktl_script_get_int(*after.field, "data_typ", INDEX_DATA_INT));
    if (lost.empty())
        return true;
    // Keeps the question short: of 15 pages the first 12 are named and "..." follows, while 3
    // pages are all named. The minimum is needed because a span must not be asked for more
    // elements than it has.
    constexpr std::size_t listed = 12;
    std::string pages;
    for (const std::string &each : std::span(lost).first(std::min(lost.size(), listed)))
        pages += each + '\n';
    const std::string question =
        lingo_sym_get_str({{"PAGES", pages + (lost.size() > listed ? "...\n" : "")}}, "index",
                          "These pages have something typed that is no number, and would lose it:\n%PAGES%\n"
                          "Change the variable all the same?");
    return tvk_status_yes_no(parent, icon_get("dlg_warning"), question, TVK_ANSWER_NO, TVK_ANSWER_NO)
           == TVK_ANSWER_YES;
}

// Puts a variable into that row or a new one, or takes the row out; unless that breaks the job's script.
bool change(TvkIndex *self, GtkWidget *parent, std::optional<row_t> at,
            const std::optional<variable_row_t> &row) {
    auto &m = self->m;
    auto part = m.index_typ == INDEX_TYP_PAGE ? &job_definition_t::page_index : &job_definition_t::job_index;
    // These are the rows as they would be afterwards; the shown ones stay untouched until the
    // checks have passed. A position with a row replaces, a position alone removes, and a row
    // alone adds.
    const index_variables_t variables = variables_of(self, m.rows.with(at, row));
    // The script is asked first, so the question about pages does not come up for a change that is
    // refused anyway. Pages are asked only when a row is replaced.
    if (!ktl::script_takes_change(
            parent, job_definition_check_change(m.dir, part, variables_of(self, m.rows.all()), variables))
        || (at && row && !pages_take_change(self, parent, m.rows.get(*at), *row)))
        return false;
    // Has to happen while the old row is still in place, because its name is read from there.
    // After the replacement below, a renamed variable's former name could no longer be found.
    if (at)
        ktl::forget_entry(m.index_list.get(), name_of(m.rows.get(*at)));
    if (m.index_list)
        tvk_index_get_var_list(variables, *m.index_list);
    // Without a row there must be a position, since it is dereferenced here. Callers must not
    // leave both empty.
    if (!row)
        m.rows.remove(*at);
    else if (at)
        m.rows.set(*at, *row);
    else
        m.rows.view.select(m.rows.insert(*row));
    m.changed = true;
    update_buttons(self);
    return true;
}

// Opens the editor on the row at that position, or on a new variable if there is none.
void run_editor(TvkIndex *self, std::optional<row_t> at) {
    auto &m = self->m;
    std::optional<index_variable_t> present;
    if (at) {
        present = index_variable_of_field(*m.rows.get(*at).field, m.index_typ);
        present->used = m.rows.get(*at).used;
        // This holds for the job as a whole and not for the single variable: once the job has
        // pages, the editor locks the name of an existing variable.
        present->has_values = !m.capture.empty();
    }
    // The editor calls this while it is still open. When change() refuses, the editor stays and
    // the operator can correct the input; the questions appear over the editor's window, not over
    // this page.
    tvk_index_edit_run(GTK_WIDGET(self), m.index_typ, m.index_list, present,
                       [&](GtkWidget *dialog, const index_variable_t &variable) {
                           return change(
                               self, dialog, at,
                               variable_row_t{index_field_of_variable(variable, m.index_typ), variable.used});
                       });
}

void edit_selected(TvkIndex *self) {
    // Activating a row also leads here, past the button. Asking for the button's state keeps
    // built-in variables closed on that way too.
    if (gtk_widget_get_sensitive(self->m.button_edit))
        run_editor(self, self->m.rows.view.first_selected());
}

// Offers the predefined and built-in entries whose names have no row yet, and passes the chosen
// one to change() as a new row.
void add_predefined(TvkIndex *self) {
    auto &m = self->m;
    index_list_t offered;
    tvk_index_get_predefined_index_list(offered);
    tvk_index_get_builtin_list(offered);
    for (const variable_row_t &row : m.rows.all()) // two fields would fight over one value
        std::erase_if(offered.list,
                      [&](const index_list_entry_t &entry) { return entry.var == name_of(row); });

    ktl::ref browser(tvk_index_browser_new());
    tvk_index_browser_set_wise(browser.get(),
                               m.index_typ == INDEX_TYP_PAGE ? INDEX_FOR_PAGE_INDEX : INDEX_FOR_JOB_INDEX);
    tvk_index_browser_set_list(browser.get(), offered, 1);
    // Stays null unless the browser is left with OK, and then no change is made. The choice has to
    // be fetched before the browser is destroyed.
    std::shared_ptr<const ktl_script_item_t> field;
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), GTK_WIDGET(self), false) == TVK_DIALOG_OK)
        field = tvk_index_browser_get_script_item(browser.get());
    gtk_widget_destroy(browser.get());
    if (field)
        change(self, GTK_WIDGET(self), std::nullopt, variable_row_t{field});
}

void remove_selected(TvkIndex *self) {
    LogPrint(1, "tvk_index_remove: entry\n");
    // A position without a row means removal.
    change(self, GTK_WIDGET(self), self->m.rows.view.first_selected(), std::nullopt);
    LogPrint(1, "tvk_index_remove: exit\n");
}

} // namespace

// The buttons have to exist before update_buttons is first called, as it sets the state of Edit
// and Remove.
static void tvk_index_init(TvkIndex *self) {
    auto &m = self->m;
    GtkWidget *list = m.rows.create(self, std::size(titles), cells_of, [&m] { m.changed = true; });
    for (int column = 0; const lingo_text &title : titles)
        m.rows.view.add_text_column(title.str(), column++, false);

    ktl::list_actions actions(self);
    actions.add(lingo_get_string("index", "New"), [self] { run_editor(self, std::nullopt); });
    m.button_edit = actions.add(lingo_get_string("index", "Edit"), [self] { edit_selected(self); });
    m.button_add = actions.add(lingo_get_string("index", "Add"), [self] { add_predefined(self); });
    m.button_remove = actions.add(lingo_get_string("index", "Remove"), [self] { remove_selected(self); });
    m.rows.view.set_menu(actions.menu);
    m.rows.view.on_activation([self] { edit_selected(self); });
    m.rows.view.on_selection([self] { update_buttons(self); });
    update_buttons(self);
    ktl::pack(GTK_WIDGET(self), {ktl::grow(list), actions.buttons});
}

GType tvk_index_get_type() {
    return ktl::widget_type<TvkIndex, tvk_index_init>(GTK_TYPE_VBOX, "TvkIndex");
}

GtkWidget *tvk_index_new() {
    return GTK_WIDGET(g_object_new(tvk_index_get_type(), "spacing", 6, nullptr));
}

// Only sets the type and shows or hides the Add button, which a page index does not have. Rows
// that are already there are not converted.
void tvk_index_set_index_typ(GtkWidget *page, int index_typ) {
    page_of(page)->m.index_typ = index_typ;
    ktl::set_shown(page_of(page)->m.button_add, index_typ != INDEX_TYP_PAGE);
}

void tvk_index_set_index_list(GtkWidget *page, std::shared_ptr<index_list_t> index_list) {
    page_of(page)->m.index_list = std::move(index_list);
}

void tvk_index_set_job(GtkWidget *page, cstr capture) {
    // The folder is kept only if its page list opens and has at least one page. Otherwise the
    // empty text switches off both the question about lost values and the lock on names.
    const auto pages = capture.empty() ? nullptr : img_list_open(ktl_gen_file_list_path(capture));
    page_of(page)->m.capture = pages && file_list_used(*pages) > 0 ? capture.str() : "";
}

int tvk_index_read_templ_file(GtkWidget *page, cstr path, cstr name) {
    auto &m = page_of(page)->m;
    const std::string file = gen_path({path, name});
    const bool is_missing = check_file_exist_read(file) == 1;
    if (is_missing)
        LogPrint(1, "tvk_index_read_templ_file: WARNING file >%s<does not exist\n", file.c_str());
    // A missing file counts as an empty form and goes on to clear the rows, though the result is
    // still 0. A form that cannot be read yields nothing, and the rows stay.
    std::optional<index_fields_t> fields = is_missing ? index_fields_t() : index_form_read(file, m.index_typ);
    m.unreadable = !fields;
    if (!fields)
        return 0;

    // The page can be gone by the time the marks have been read. As m refers into the page, it
    // must not be touched before this check.
    ktl::weak alive(page);
    auto is_used = ktl::read_used_marks(page, path);
    if (!alive)
        return 0;
    m.dir = path.str();
    m.rows.clear();
    for (const auto &field : *fields)
        m.rows.insert({index_field_with_place(field, m.index_typ), is_used(name_of({field}))});
    // Comes after the rows are filled, so that filling them does not count as a change by the
    // operator.
    m.changed = false;
    return !is_missing;
}

int tvk_index_write_templ_file(GtkWidget *page, cstr path, cstr name) {
    auto &m = page_of(page)->m;
    LogPrint(1, "tvk_index_write_templ_file: entry\n");
    index_fields_t fields;
    for (const variable_row_t &row : m.rows.all())
        fields.push_back(row.field);
    const std::string file = gen_path({path, name});
    // The flag is tested first, so a form that could not be read is not overwritten with rows that
    // did not come from it. After a failure the page still counts as changed.
    if (m.unreadable || !index_form_write(fields, file, m.index_typ)) {
        tvk_status_msg(page, icon_get("dlg_error"),
                       lingo_get_string("index", "The index variables could not be saved.") + ('\n' + file));
        return 0;
    }
    m.changed = false;
    LogPrint(1, "tvk_index_write_templ_file: exit\n");
    return 1;
}

bool tvk_index_is_changed(GtkWidget *page) {
    return page_of(page)->m.changed;
}

// Also lifts the block on writing, so that after this a form that could not be read may be
// replaced.
void tvk_index_clr(GtkWidget *page) {
    page_of(page)->m.rows.clear();
    page_of(page)->m.unreadable = false;
}

index_variables_t tvk_index_get_variables(GtkWidget *page) {
    return variables_of(page_of(page), page_of(page)->m.rows.all());
}

int tvk_index_get_if_index_present(GtkWidget *page) {
    return page_of(page)->m.rows.view.rows().size();
}
