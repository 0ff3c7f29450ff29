/*
 * Keeps the pages of the job window in step with one another and with the files in the work
 * folder. job_definition_t is the common form: definition_shown gathers it from the widgets, and
 * show_definition puts its texts back into them. From a definition comes one index list of
 * variable names, which the pages share and against which the index strings are checked.
 * write_lists and switch_page pass edits on one page to the others, by way of the files. All such
 * filling runs inside quietly, whose flag m.filling holds back checks and page changes until it is
 * done.
 */
#include "base/files/path.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/job-pages/output/tvk_image_files.h"
#include "gui/job-pages/output/tvk_index_test.h"
#include "gui/job-pages/output/tvk_trace_log.h"
#include "gui/job-pages/strings/tvk_index_select.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/templates/job_usr_var.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-name/index/index_string.h"

namespace ktl::job_window {

namespace {

// In the order of index_string.
constexpr struct {
    // The widget name. The rows are picked by the enum value, so a new index_string needs its row
    // at the same place.
    const char *name;
    // `label` stands beside the field and `checked_as` is handed to the check; the two differ for
    // the text entry.
    lingo_text label, checked_as, tooltip;
    index_wise_t wise;
    // Makes the field a path entry and has its text split as a path in the check. Of the four
    // strings only the text file entry is not a path.
    bool is_path;
    // Flags for the edit dialog, which offers directories for the two folder paths but not for the
    // file name or the entry.
    unsigned editor;
} index_strings[] = {{"image-path", lingo_text("job", "Image path"), lingo_text("job", "Image path"),
                      lingo_text("job", "Edit image path"), INDEX_FOR_IMAGE_PATH, true,
                      INDEX_LIST_CHARS | INDEX_LIST_DIRECTORY},
                     {"text-path",
                      lingo_text("job", "Text file path"),
                      lingo_text("job", "Text file path"),
                      {},
                      INDEX_FOR_TEXT_PATH,
                      true,
                      INDEX_LIST_CHARS | INDEX_LIST_DIRECTORY},
                     {"text-file",
                      lingo_text("job", "Text file name"),
                      lingo_text("job", "Text file name"),
                      {},
                      INDEX_FOR_TEXT_FILE,
                      true,
                      INDEX_LIST_CHARS},
                     {"text-entry",
                      lingo_text("job", "Text file entry"),
                      lingo_text("job", "Text entry"),
                      {},
                      INDEX_FOR_TEXT_ENTRY,
                      false,
                      INDEX_LIST_CHARS}};

TvkIndexEntry *entry_of(TvkJob *job, index_string which) {
    return TVK_INDEX_ENTRY(job->m.index_entries[which]);
}

// Gives one error at most: as soon as one is found, the later checks are skipped. The formats come
// first, then the trace log, the text file strings and the image path.
std::optional<std::string> first_error(TvkJob *job) {
    auto &m = job->m;
    std::optional<std::string> error = tvk_image_files_check_error(TVK_IMAGE_FILES(m.box_image_files));
    if (!error)
        error = tvk_trace_log_check_error(TVK_TRACE_LOG(m.box_trace_log));
    for (index_string which : {TEXT_PATH, TEXT_FILE, TEXT_ENTRY, IMAGE_PATH})
        if (const auto &kind = index_strings[which]; !error)
            error =
                tvk_index_entry_changed(entry_of(job, which), m.index_list.get(), kind.wise,
                                        kind.checked_as.str(), kind.is_path ? unsigned(INDEX_SPLIT_PATH) : 0);
    return error;
}

void share_index_list(TvkJob *job, const job_definition_t &definition) {
    auto &m = job->m;
    // A new list is made each time instead of changing the old one, and the five widgets below
    // must all be given it, or they would go on offering names that no longer exist.
    m.index_list = std::make_shared<index_list_t>(tvk_job_get_index_list(definition));
    tvk_index_set_index_list(m.win_index_job, m.index_list);
    tvk_index_set_index_list(m.win_index_page, m.index_list);
    tvk_function_set_index_list(m.win_function_list, m.index_list);
    tvk_image_files_set_index_list(TVK_IMAGE_FILES(m.box_image_files), m.index_list);
    tvk_trace_log_set_index_list(TVK_TRACE_LOG(m.box_trace_log), m.index_list);

    // The orders on offer depend on the variables, so the combo is refilled. Clearing it loses the
    // choice, which is why `definition` must have been read before this call; its order is
    // selected again at the end.
    tvk_dialog_combo_clr(m.combo_numbering_order);
    for (const numbering_order_t &order : tvk_job_numbering_orders(*m.index_list))
        tvk_dialog_combo_add_entry(m.combo_numbering_order, order.name, order.id, order.help, 0);
    tvk_dialog_combo_set_entry_by_string(m.combo_numbering_order, definition.numbering_order);
}

// What `fill` changes does not count as an edit, and is checked once, afterwards.
bool quietly(TvkJob *job, const std::function<bool()> &fill) {
    // The old state of both flags is kept, not just reset. In a nested call m.filling thus stays
    // true until the outermost one ends, and an edit made earlier still counts as a change.
    bool changed = job->parent.m.changed, was_filling = std::exchange(job->m.filling, true);
    bool done = fill() && !is_gone(job);
    job->m.filling = was_filling;
    job->parent.m.changed = changed;
    // Does nothing while an outer call is still filling, so the check runs when that one is
    // through.
    check_index_strings(job);
    return done;
}

bool write_variables(TvkJob *job, GtkWidget *list, cstr file) {
    return !is_gone(job) && tvk_index_write_templ_file(list, job->m.work.path(), file);
}

// A form takes the focus when it is filled, also on a hidden page, where keys would change it unseen.
void keep_focus_in_sight(TvkJob *job) {
    // If nothing has the focus, or the job page is in view, all stays as it is. Otherwise the
    // notebook takes it, which is visible on every page.
    GtkWidget *focus = gtk_window_get_focus(GTK_WINDOW(job));
    if (focus && job->m.page_shown != JOB_PAGE_JOB
        && gtk_widget_is_ancestor(focus, job->m.pages[JOB_PAGE_JOB]))
        gtk_widget_grab_focus(job->m.notebook);
}

// Forms that are built anew keep what was typed into them.
bool rebuild_forms(TvkJob *job) {
    auto &m = job->m;
    index_values values;
    // The typed values go into the cfgs first, then each form is built from its new script and
    // filled from the same cfg. They are only carried over in memory here; write_values does the
    // writing.
    if (!values.open(GTK_WIDGET(job), m.work.path())
        || !tvk_job_usr_var_set_cfg(m.job_indexe, values.job.get()))
        return false;
    tvk_img_cmd_set_cfg(m.page_indexe, values.page.get());
    for (auto [build, cfg] : {std::pair(&build_job_form, values.job), {&build_page_form, values.page}})
        if (!is_gone(job))
            build(job, *cfg);
    return true;
}

// With the marks of the variables that the script now uses.
void enter_variables(TvkJob *job, GtkWidget *list, cstr file) {
    quietly(job, [&] {
        // The script is built before the file is read, so the marks are up to date. A list with
        // edits of its own is not read again, as that would overwrite them.
        if (build_name_script(job) && !tvk_index_is_changed(list))
            tvk_index_read_templ_file(list, job->m.work.path(), file);
        return true;
    });
}

} // namespace

// Adds one row for an index string and enters its field in index_entries, where entry_of finds it
// for checks, reading and filling.
void add_index_string(TvkJob *job, GtkWidget *box, index_string which) {
    const auto &kind = index_strings[which];
    dialog_row_t row = tvk_dialog_add_index_entry(&job->parent, box, kind.label.str(),
                                                  kind.is_path ? unsigned(TVK_INDEX_ENTRY_PATH) : 0);
    job->m.index_entries[which] = row.field;
    gtk_widget_set_name(row.field, kind.name);
    gtk_box_set_child_packing(GTK_BOX(row.row), row.field, TRUE, TRUE, 2, GTK_PACK_START);
    connect(row.field, "changed", job, [job] { check_index_strings(job); });
    // `kind` can be held by reference because the table is constant and lives as long as the
    // program.
    tvk_box_add_button(row.row, lingo_get_string("job", "_Edit"), kind.tooltip.str(), [job, which, &kind] {
        // The names are gathered at the click from what the pages show, so variables added since
        // the shared list was made are on offer too.
        auto names = std::make_shared<index_list_t>(tvk_job_get_index_list(definition_shown(job)));
        tvk_index_select_edit(GTK_WIDGET(job), entry_of(job, which), names, kind.editor, kind.wise);
    });
}

// The result goes to two places: the status line for the operator and m.index_error, which stops
// saving, creating and making a template. During a filling it returns at once, since half the
// widgets may still hold old content.
void check_index_strings(TvkJob *job) {
    auto &m = job->m;
    if (m.filling || is_gone(job))
        return;
    std::optional<std::string> error = first_error(job);
    m.index_error = error.has_value();
    tvk_status_line_set_text(TVK_STATUS_LINE(m.job_status), error ? STATUS_LINE_ERROR : STATUS_LINE_NONE,
                             error);
    update_buttons(job);
}

// Reads the widgets, not the files, so edits that are not yet written are included. An empty
// string field gives "", and a combo without a choice gives NUMBERING_ORDER_NORMAL.
job_definition_t definition_shown(TvkJob *job) {
    auto &m = job->m;
    auto text = [job](index_string which) {
        return tvk_index_entry_get_text(entry_of(job, which)).value_or("");
    };
    return {.job_index = tvk_index_get_variables(m.win_index_job),
            .page_index = tvk_index_get_variables(m.win_index_page),
            .functions = tvk_function_get_functions(m.win_function_list),
            .formats = tvk_image_files_get_formats(TVK_IMAGE_FILES(m.box_image_files)),
            .image_path = text(IMAGE_PATH),
            .numbering_order =
                tvk_dialog_combo_get_string(m.combo_numbering_order).value_or(NUMBERING_ORDER_NORMAL),
            .trace_log = tvk_trace_log_get(TVK_TRACE_LOG(m.box_trace_log)),
            .text_files = {gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.check_enable_text_file)) != 0,
                           text(TEXT_PATH), text(TEXT_FILE), text(TEXT_ENTRY)},
            .finalize_batch = text_of(m.entry_finalize_batch)};
}

void show_definition(TvkJob *job, const job_definition_t &definition) {
    auto &m = job->m;
    // The list goes first, so that the widgets know the variable names when the strings that use
    // them arrive. The variables, functions and formats themselves are not filled in here.
    share_index_list(job, definition);
    tvk_trace_log_set(TVK_TRACE_LOG(m.box_trace_log), definition.trace_log);
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.check_enable_text_file), definition.text_files.on);
    tvk_index_entry_set_text(entry_of(job, IMAGE_PATH), definition.image_path);
    tvk_index_entry_set_text(entry_of(job, TEXT_PATH), definition.text_files.path);
    tvk_index_entry_set_text(entry_of(job, TEXT_FILE), definition.text_files.file);
    tvk_index_entry_set_text(entry_of(job, TEXT_ENTRY), definition.text_files.entry);
    set_text(m.entry_finalize_batch, definition.finalize_batch);
}

void build_job_form(TvkJob *job, ktl_cfg_t &values) {
    auto &m = job->m;
    m.name_ok = true; // until the form says otherwise
    // The form must know its fields before it can take values, so the cfg is applied only if the
    // script could be set. A loaded job opens the form for editing, any other state for creating.
    if (tvk_job_usr_var_set_script(m.job_indexe, gen_path({m.work.path(), "job-index-script"}),
                                   m.job_state == job_state_t::loaded ? JOB_USR_VAR_EDIT : JOB_USR_VAR_CREATE)
        && !is_gone(job))
        tvk_job_usr_var_get_cfg(m.job_indexe, &values);
    keep_focus_in_sight(job);
}

void build_page_form(TvkJob *job, ktl_cfg_t &values) {
    auto &m = job->m;
    tvk_img_cmd_set_init(m.page_indexe, m.job_state == job_state_t::loaded ? IMG_CMD_JOB : IMG_CMD_NEW_JOB);
    // As with the job form, the values are applied only when the script has been accepted.
    if (tvk_img_cmd_set_script(m.page_indexe, gen_path({m.work.path(), "page-index-script"}), m.job_templ_id))
        tvk_img_cmd_get_cfg(m.page_indexe, &values);
    keep_focus_in_sight(job);
}

// Writes the edited lists to the work folder. With nothing changed it gives true at once, so it
// costs little to call on each page change and each save.
bool write_lists(TvkJob *job) {
    auto &m = job->m;
    bool variables = tvk_index_is_changed(m.win_index_job) || tvk_index_is_changed(m.win_index_page);
    bool functions = tvk_function_is_changed(m.win_function_list);
    if (!variables && !functions)
        return true;
    // Set before quietly, which puts the flag back to the value it finds on entry.
    if (functions)
        tvk_dialog_set_changed(&job->parent, true);
    return quietly(job, [&] {
        share_index_list(job, definition_shown(job));
        // The steps run in this order and stop at the first failure. Both variable files are
        // written even if only one list changed, and the forms are rebuilt last, since they are
        // made from those files.
        return (!functions || tvk_function_write_file(m.win_function_list, m.work.path()))
               && (!variables
                   || (write_variables(job, m.win_index_job, "job-index-script")
                       && write_variables(job, m.win_index_page, "page-index-script") && rebuild_forms(job)));
    });
}

// The formats are saved first, then the script is built from what the window shows. The window is
// tested before and after, so that a caller can go on using its widgets when this gives true.
bool build_name_script(TvkJob *job) {
    auto &m = job->m;
    return !is_gone(job) && tvk_image_files_save(TVK_IMAGE_FILES(m.box_image_files), m.work.path()) == 0
           && tvk_job_build_name_script(definition_shown(job), m.work.path()) == 0 && !is_gone(job);
}

// The test works on the files in the work folder, so everything shown is written there first, and
// a failure cancels the test.
void run_index_test(TvkJob *job) {
    if (write_definition(job))
        tvk_index_test_run(GTK_WIDGET(job), job->m.work.path());
}

void switch_page(TvkJob *job, int page) {
    auto &m = job->m;
    // Noted before any return, so that page_shown is right even when the rest is skipped, as
    // during a filling or without a job.
    int left = std::exchange(m.page_shown, page);
    if (m.filling || is_gone(job) || m.job_state == job_state_t::no_job || !write_lists(job))
        return;
    if (left == JOB_PAGE_IMAGE_NAMES) // the formats that are on bring variables
        quietly(job, [job] { return share_index_list(job, definition_shown(job)), true; });
    // The page that comes up is read afresh from its file, after write_lists has stored the edits
    // of the page that was left.
    if (page == JOB_PAGE_JOB_INDEX)
        enter_variables(job, m.win_index_job, "job-index-script");
    else if (page == JOB_PAGE_PAGE_INDEX)
        enter_variables(job, m.win_index_page, "page-index-script");
    else if (page == JOB_PAGE_FUNCTION_LIST)
        quietly(job, [&] {
            // Unlike the variables, the functions are read without asking for edits: write_lists
            // has already written any that were pending, so none are lost.
            return build_name_script(job) && tvk_function_read_file(m.win_function_list, m.work.path());
        });
}

} // namespace ktl::job_window
