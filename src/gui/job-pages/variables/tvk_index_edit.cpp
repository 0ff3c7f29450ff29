/*
 * Runs the dialog in which one index variable is created or edited. The chosen element governs the
 * rest: set_element() adapts the fields to it and ends in check_name(), which also runs whenever
 * the name changes and decides whether OK can be pressed. On OK the fields are gathered into a
 * copy of the variable and handed to the caller's accept function. Only if that agrees does the
 * dialog close, so a refusal leaves the input in place. The callback is also the one way in which
 * the result reaches the caller.
 */
#include "gui/job-pages/variables/tvk_index_edit.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/key_entries.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/variables/tvk_index_combo_entry.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-name/index/index_check.h"

// Ties a spin button to the member it fills and to the kind of element for which it is shown.
struct number_field_t {
    index_settings settings;
    int index_variable_t::*value;
    dialog_row_t row;
};

struct TvkIndexEdit {
    TvkDialog parent;
    struct {
        int index_typ;
        bool is_new;
        index_variable_t variable; // as it came, but with the element and the choices of now
        std::shared_ptr<index_list_t> index_list;
        // Names of the stored job counters, offered as completions for that element. Empty if
        // there is no environment or the folder cannot be listed.
        std::vector<std::string> job_counters;
        index_edit_accept accept;

        GtkWidget *combo_element, *combo_data_typ, *combo_storage_class;
        GtkWidget *entry_group, *entry_label, *entry_variable, *entry_default, *entry_help, *check_editable;
        std::vector<number_field_t> numbers;
        GtkWidget *button_ok, *button_add, *status_line;
    } m;
};

namespace {

constexpr int longest_text = 1024;

// Minimum and maximum occur twice, once as lengths and once as values, and both pairs point to the
// same members. Whoever reads or shows these rows has to compare the settings first, or one pair
// would overwrite the other.
constexpr struct {
    index_settings settings;
    lingo_text label;
    int index_variable_t::*value;
    int lower, upper;
} number_rows[] = {
    {index_settings::lengths, lingo_text("index-edit", "Minimum length"), &index_variable_t::min, 0,
     longest_text},
    {index_settings::lengths, lingo_text("index-edit", "Maximum length"), &index_variable_t::max, 0,
     longest_text},
    {index_settings::values, lingo_text("index-edit", "Minimum value"), &index_variable_t::min, 0, G_MAXINT},
    {index_settings::values, lingo_text("index-edit", "Maximum value"), &index_variable_t::max, 0, G_MAXINT},
    {index_settings::counter, lingo_text("index-edit", "Start value"), &index_variable_t::start, -G_MAXINT,
     G_MAXINT},
    {index_settings::counter, lingo_text("index-edit", "Step width"), &index_variable_t::steps, -G_MAXINT,
     G_MAXINT}};

// One bit for each class, so that a set of classes fits into one filter mask; id 2, for example,
// gives 4. The id has to be from 0 to 31.
constexpr unsigned storage_bit(int storage_class) {
    return 1U << storage_class;
}

std::string text_of(GtkWidget *entry) {
    return gtk_entry_get_text(GTK_ENTRY(entry));
}

// The check would report an existing variable's own name as taken. If the name is unchanged, the
// result is therefore replaced by one that has the name and no error. The comparison uses the name
// that the check returns, which is also the one that gets stored.
index_name_check_t typed_name(TvkIndexEdit *self) {
    auto &m = self->m;
    index_name_check_t check =
        index_check_name(text_of(m.entry_variable), m.index_list.get(), m.job_counters);
    return !m.is_new && check.name == m.variable.var ? index_name_check_t{check.name} : check;
}

// Sets the OK button, the default field and the status line from the name and the element. Both
// can change independently, so it has to run after either does.
void check_name(TvkIndexEdit *self) {
    auto &m = self->m;
    const index_name_check_t check = typed_name(self);
    const int element = index_element(m.variable.element).id;
    // The name of an existing counter is an error for other elements. A job counter may share it,
    // so OK stays available and the status line only informs.
    const bool joins_counter = check.error == INDEX_NAME_JOB_COUNTER && element == INDEX_ELEMENT_JOB_COUNTER;
    // A job counter takes a default only while the variable is new and its name is not that of an
    // existing counter. Text and display elements depend on the name alone.
    const bool has_default = element == INDEX_ELEMENT_TEXT || element == INDEX_ELEMENT_DISPLAY
                             || (element == INDEX_ELEMENT_JOB_COUNTER && m.is_new);
    gtk_widget_set_sensitive(m.button_ok, !check.error || joins_counter);
    gtk_widget_set_sensitive(m.entry_default, has_default && check.error != INDEX_NAME_JOB_COUNTER);
    TvkStatusLine *status = TVK_STATUS_LINE(m.status_line);
    if (joins_counter)
        tvk_status_line_set_text(status, STATUS_LINE_INFO,
                                 lingo_get_string("function-name", "INFO: Counter exist"));
    else
        tvk_status_line_set_text(status, check.error ? STATUS_LINE_ERROR : STATUS_LINE_NONE, check.text());
}

// Replaces all suggestions, so an empty list takes away those of the element chosen before. The
// entry must already have its completion.
void complete_from(GtkWidget *entry, const std::vector<std::string> &names) {
    // The store comes with a reference of its own, which is adopted here and dropped at the end.
    // The completion holds another one and keeps the store alive.
    auto store = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(1, G_TYPE_STRING));
    for (const std::string &name : names)
        gtk_list_store_insert_with_values(store.get(), nullptr, G_MAXINT, 0, ktl::valid_utf8(name).c_str(),
                                          -1);
    gtk_entry_completion_set_model(gtk_entry_get_completion(GTK_ENTRY(entry)), GTK_TREE_MODEL(store.get()));
}

void offer_storage_classes(TvkIndexEdit *self, const index_element_t &element, int wanted) {
    GtkWidget *combo = self->m.combo_storage_class;
    // Counters can only be evolving, display elements have all three classes, and other elements
    // are persistent or local. The bits are compared with those given to the entries in
    // add_combos().
    const unsigned entered = storage_bit(INDEX_STORAGE_PERSISTENT) | storage_bit(INDEX_STORAGE_LOCAL);
    const unsigned computed = storage_bit(INDEX_STORAGE_EVOLVING);
    const bool counts = element.settings == index_settings::counter;
    tvk_dialog_combo_box_refilter(combo, counts                                ? computed
                                         : element.id == INDEX_ELEMENT_DISPLAY ? entered | computed
                                                                               : entered);
    tvk_dialog_combo_set_entry_by_id(combo, wanted);
    // A counter has just one class on offer, so there is nothing to choose.
    gtk_widget_set_sensitive(combo, !counts);
}

// Used for the first layout as well as for each later choice of an element, so it has to set every
// state that depends on the element, in both directions.
void set_element(TvkIndexEdit *self, int id, int storage_class) {
    auto &m = self->m;
    m.variable.element = id;
    const index_element_t &element = index_element(id);
    const bool is_job_counter = id == INDEX_ELEMENT_JOB_COUNTER;
    // A nonzero data type is prescribed by the element: it is selected and the combo is locked.
    // With 0 the operator decides, unless the variable is in use.
    if (element.data_typ)
        tvk_dialog_combo_set_entry_by_id(m.combo_data_typ, element.data_typ);
    gtk_widget_set_sensitive(m.combo_data_typ, !element.data_typ && !m.variable.used);
    offer_storage_classes(self, element, storage_class);
    complete_from(m.entry_variable, is_job_counter ? m.job_counters : std::vector<std::string>());
    // The default of a job counter accepts digits only; for other elements the restriction is
    // lifted again.
    TVK_INT_STR_ENTRY(m.entry_default)->policy = is_job_counter ? unsigned(TVK_INT_STR_ENTRY_DIGITS) : 0;
    for (const number_field_t &number : m.numbers)
        ktl::set_shown(number.row.row, number.settings == element.settings);
    ktl::set_shown(m.button_add, element.settings == index_settings::choices);
    // Comes last, since the new element decides whether the present name is acceptable and whether
    // a default can be entered.
    check_name(self);
}

index_variable_t entered_variable(TvkIndexEdit *self) {
    auto &m = self->m;
    // Starting from a copy keeps what has no field of its own here, such as the used mark, the
    // element and the edited choices.
    index_variable_t variable = m.variable;
    variable.data_typ = tvk_dialog_combo_get_id(m.combo_data_typ);
    variable.storage_class = tvk_dialog_combo_get_id(m.combo_storage_class);
    variable.editable = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.check_editable));
    variable.group = text_of(m.entry_group);
    variable.label = text_of(m.entry_label);
    variable.var = typed_name(self).name;
    variable.default_value = text_of(m.entry_default);
    variable.help = text_of(m.entry_help);
    // Rows of other settings are hidden and hold values that do not belong to this element.
    // Without the comparison, the hidden maximum value could overwrite a maximum length that was
    // typed.
    for (const number_field_t &number : m.numbers)
        if (number.settings == index_element(variable.element).settings)
            variable.*number.value = ktl::typed_number(number.row.field);
    return variable;
}

// The label is checked first, then the name, and accept is called only when both are there. In the
// other cases a message is shown and the dialog stays open.
void ok(TvkIndexEdit *self) {
    LogPrint(1, "tvk_index_edit_ok: exit = JOB_BROWSER_EXIT_OK\n");
    GtkWidget *dialog = GTK_WIDGET(self);
    const index_variable_t variable = entered_variable(self);
    if (variable.label.empty())
        tvk_status_msg(dialog, icon_get("dlg_info"), lingo_get_string("job", "INFO: no label name"));
    else if (variable.var.empty())
        tvk_status_msg(dialog, icon_get("dlg_info"), lingo_get_string("job", "INFO: no variable name"));
    else if (self->m.accept(dialog, variable))
        tvk_dialog_quit(TVK_DIALOG(self), TVK_DIALOG_OK);
}

// The choices are edited as numbers or texts according to the data type now selected, and as
// folders for a path combo box.
void edit_choices(TvkIndexEdit *self) {
    auto &m = self->m;
    auto edited = tvk_index_combo_entry_run(GTK_WIDGET(self), m.variable.choices,
                                            tvk_dialog_combo_get_id(m.combo_data_typ),
                                            m.variable.element == INDEX_ELEMENT_PATH_COMBO);
    // A cancelled dialog gives nothing, and equal choices do not mark this dialog as changed. New
    // choices wait in the copy until OK.
    if (edited && edited != m.variable.choices) {
        m.variable.choices = *edited;
        tvk_dialog_set_changed(TVK_DIALOG(self), true);
    }
}

GtkWidget *add_combo(TvkIndexEdit *self, const char *name, cstr label, bool shown = true) {
    dialog_row_t row = tvk_dialog_add_combo_box(TVK_DIALOG(self), nullptr, label);
    gtk_widget_set_name(row.field, name);
    ktl::set_min_width(row.field, dialog_get_entry_x_size());
    ktl::set_shown(row.row, shown);
    return row.field;
}

void add_combos(TvkIndexEdit *self) {
    auto &m = self->m;
    const bool of_pages = m.index_typ == INDEX_TYP_PAGE;
    m.combo_element = add_combo(self, "element", lingo_get_string("index-edit", "Element"));
    const int present = index_element(m.variable.element).id;
    // The present element is listed even if it is not offered for this kind of index or outside
    // maker mode. Otherwise the combo box could not show what the variable has.
    for (const index_element_t &element : index_elements()) {
        bool offered = (of_pages ? element.for_page : element.for_job)
                       && (element.id != INDEX_ELEMENT_DISPLAY || ktl::is_maker_mode());
        if (offered || element.id == present)
            tvk_dialog_combo_add_entry(m.combo_element, element.name.str(), nullptr, nullptr, element.id);
    }
    tvk_dialog_combo_set_entry_by_id(m.combo_element, present);
    // The element of a variable in use is fixed, as are its data type and its name.
    gtk_widget_set_sensitive(m.combo_element, !m.variable.used);

    m.combo_data_typ = add_combo(self, "data-type", lingo_get_string("index-edit", "Data type"));
    tvk_dialog_combo_add_entry(m.combo_data_typ, lingo_get_string("index-edit", "String"), "string", nullptr,
                               INDEX_DATA_STRING);
    tvk_dialog_combo_add_entry(m.combo_data_typ, lingo_get_string("index-edit", "Integer"), "integer",
                               nullptr, INDEX_DATA_INT);
    tvk_dialog_combo_set_entry_by_id(m.combo_data_typ, m.variable.data_typ);

    // Shown for a page index only. The hidden combo box still exists and keeps the class, because
    // entered_variable() reads it in both cases.
    m.combo_storage_class =
        add_combo(self, "storage-class", lingo_get_string("index-edit", "Storage class"), of_pages);
    // The bit passed last is what the filter in offer_storage_classes() tests.
    for (auto [label, id] :
         {std::pair<lingo_text, int>(lingo_text("index-edit", "Persistent"), INDEX_STORAGE_PERSISTENT),
          {lingo_text("index-edit", "Evolving"), INDEX_STORAGE_EVOLVING},
          {lingo_text("index-edit", "Local"), INDEX_STORAGE_LOCAL}})
        tvk_dialog_combo_add_entry(m.combo_storage_class, label.str(), nullptr, nullptr, id, storage_bit(id));
}

// The default argument is evaluated on each call, so a call without an entry gets a new one. The
// default value passes a special entry whose policy can limit it to digits.
GtkWidget *add_entry(TvkIndexEdit *self, const char *name, cstr label, cstr text,
                     GtkWidget *entry = gtk_entry_new()) {
    gtk_widget_set_name(entry, name);
    gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(text.view()).c_str());
    tvk_dialog_watch(TVK_DIALOG(self), entry, "changed");
    return tvk_dialog_add_widget(TVK_DIALOG(self), nullptr, entry, label).field;
}

void add_entries(TvkIndexEdit *self, GtkWidget *area) {
    auto &m = self->m;
    const index_variable_t &variable = m.variable;
    m.entry_group =
        add_entry(self, "group", lingo_get_string("index-edit", "Language group"), variable.group);
    // Outside maker mode the row is hidden, but its text is still read back, so an existing group
    // is kept.
    ktl::set_shown(gtk_widget_get_parent(m.entry_group), ktl::is_maker_mode());
    m.entry_label = add_entry(self, "label", lingo_get_string("index-edit", "Label"), variable.label);
    m.entry_variable = add_entry(self, "variable", lingo_get_string("index-edit", "Variable"), variable.var);
    // Renaming would cut the link to whatever uses the variable or to the values stored in the
    // pages, so either of the two locks the name.
    gtk_widget_set_sensitive(m.entry_variable, !variable.used && !variable.has_values);
    if (variable.has_values)
        gtk_widget_set_tooltip_text(
            m.entry_variable,
            lingo_get_string("index-edit", "The pages of this job keep their values under this name."));
    auto completion = ktl::ref<GtkEntryCompletion>::adopt(gtk_entry_completion_new());
    gtk_entry_completion_set_text_column(completion.get(), 0);
    gtk_entry_set_completion(GTK_ENTRY(m.entry_variable), completion.get());
    // Since the completion listens for Return, the dialog takes the field for one that has a use for it.
    gtk_entry_set_activates_default(GTK_ENTRY(m.entry_variable), TRUE);
    m.entry_default = add_entry(self, "default", lingo_get_string("index-edit", "Default"),
                                variable.default_value, tvk_int_str_entry_new());
    m.entry_help = add_entry(self, "help", lingo_get_string("index-edit", "Help"), variable.help);
    m.check_editable = tvk_dialog_add_check_button(TVK_DIALOG(self), area,
                                                   lingo_get_string("index-edit", "Value editable"), nullptr)
                           .field;
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.check_editable), variable.editable);
}

// Creates the rows for all settings at once, as the element can still be changed later;
// set_element() then only shows and hides them.
void add_numbers(TvkIndexEdit *self, GtkWidget *area) {
    const index_variable_t &variable = self->m.variable;
    const bool is_chapter =
        variable.element == INDEX_ELEMENT_CHAPTER || variable.element == INDEX_ELEMENT_CHAPTER_CONT;
    for (const auto &number : number_rows) {
        const bool applies = number.settings == index_element(variable.element).settings;
        // Several rows share a member, so a row that does not apply must not show the variable's
        // number. It starts with the value of a fresh variable instead.
        const int value = applies ? variable.*number.value : index_variable_t().*number.value;
        // The limits are widened to take in the stored value, which the spin button would
        // otherwise clamp. A stored maximum length of 2000 raises the upper limit from 1024 to
        // 2000, and a stored -5 lowers a lower limit of 0 to -5.
        dialog_row_t row =
            tvk_dialog_add_spin_button(TVK_DIALOG(self), area, number.label.str(), value,
                                       std::min(value, number.lower), std::max(value, number.upper), 0);
        // For the two chapter elements the applicable numbers are shown but cannot be edited.
        g_object_set(row.field, "name", (std::string("spin:") + number.label.text).c_str(), "numeric", TRUE,
                     "update-policy", GTK_UPDATE_IF_VALID, "width-chars", 12, "sensitive",
                     !(applies && is_chapter), nullptr);
        self->m.numbers.push_back({number.settings, number.value, row});
    }
}

void build(TvkIndexEdit *self) {
    auto &m = self->m;
    TvkDialog *dialog = TVK_DIALOG(self);
    tvk_dialog_set_title(dialog, m.is_new ? lingo_get_string("index-edit", "New Index Variable")
                                          : lingo_get_string("index-edit", "Index Variable Edit"));
    GtkWidget *area = tvk_dialog_get_user_area(dialog);
    gtk_box_set_homogeneous(GTK_BOX(area), FALSE);
    add_combos(self);
    ktl::pack(area, {gtk_hseparator_new()});
    add_entries(self, area);
    ktl::pack(area, {gtk_hseparator_new()});
    add_numbers(self, area);
    m.status_line = tvk_status_line_new();
    ktl::pack(area, {m.status_line});

    m.button_ok = tvk_dialog_add_default_button(dialog, lingo_get_string("index-edit", "_Ok"),
                                                lingo_get_string("index-edit", "Ok"), [self] { ok(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-edit", "_Cancel"),
                          lingo_get_string("index-edit", "Close this window"), [dialog] {
                              LogPrint(1, "tvk_index_edit_cancel: exit = JOB_BROWSER_EXIT_CANCEL\n");
                              tvk_dialog_cancel(dialog);
                          });
    m.button_add = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-edit", "_Add/Edit entrys"),
                                         lingo_get_string("index-edit", "Add/Edit Combo/Radio Box entrys"),
                                         [self] { edit_choices(self); });

    // Needs the widgets made above, including the buttons and the status line. The signals are
    // connected only afterwards, so this first setting does not run the handlers.
    set_element(self, m.variable.element, m.variable.storage_class);
    // The storage class chosen so far is passed on, so that it is kept where the new element
    // allows it.
    ktl::connect(m.combo_element, "changed", self, [self, &m] {
        set_element(self, tvk_dialog_combo_get_id(m.combo_element),
                    tvk_dialog_combo_get_id(m.combo_storage_class));
        if (!gtk_widget_get_sensitive(m.entry_default)) // it could not be corrected any more
            gtk_entry_set_text(GTK_ENTRY(m.entry_default), "");
    });
    ktl::connect(m.entry_variable, "changed", self, [self] { check_name(self); });
    // Filling in the fields may have marked the dialog as changed. Only what the operator does
    // from here on should count.
    tvk_dialog_set_changed(dialog, false);
    gtk_widget_grab_focus(m.entry_label);
}

} // namespace

GType tvk_index_edit_get_type() {
    return ktl::widget_type<TvkIndexEdit>(TVK_TYPE_DIALOG, "TvkIndexEdit");
}

bool tvk_index_edit_run(GtkWidget *parent, int index_typ, std::shared_ptr<index_list_t> index_list,
                        const std::optional<index_variable_t> &variable, index_edit_accept accept) {
    auto *self = static_cast<TvkIndexEdit *>(g_object_new(tvk_index_edit_get_type(), nullptr));
    auto &m = self->m;
    m.index_typ = index_typ;
    // A call without a variable means a new one, which begins with the default group of its index
    // type.
    m.is_new = !variable;
    m.variable = variable.value_or(index_variable_t{.group = index_default_group(index_typ)});
    m.index_list = std::move(index_list);
    m.accept = std::move(accept);
    if (KTL_ENV)
        m.job_counters = dir_list_stored(KTL_ENV->path_cfg_job_counter).value_or(std::vector<std::string>());
    // The widgets are filled from the members set above, so these have to be complete by now.
    build(self);
    // The dialog is left with OK only after accept has agreed, so true also means that the caller
    // has taken the variable.
    return tvk_dialog_run_with_toplevel(TVK_DIALOG(self), parent, true) == TVK_DIALOG_OK;
}
