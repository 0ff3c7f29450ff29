/*
 * Fills the job window from a template or an existing job. The source folder is first copied to
 * the window's working folder, and the pages are then filled from that copy, so the source itself
 * is not edited here. load_job_files is the one path for both cases: it sets the job state, place
 * and lock that its helpers rely on, and resets them if a step fails. Jobs arrive through
 * tvk_job_load_job, which takes the lock first; templates arrive through load_templ, which falls
 * back to an empty definition.
 */
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "finalize/ticket.h"
#include "gui/editors/keys/hotkey_page.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/job-pages/output/tvk_image_files.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/jobs/job_browser.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/templates/job_templ_browser.h"
#include "gui/templates/job_usr_var.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"

namespace ktl::job_window {

namespace {

bool is_loaded(TvkJob *job) {
    return job->m.job_state == job_state_t::loaded;
}

bool empty_working_folder(TvkJob *job) {
    if (job->m.work.clear())
        return true;
    LogPrint(1, "load_job_files: ERROR delete dir >%s<\n", job->m.work.path().c_str());
    return fail(job, lingo_get_string("job", "ERROR: delete job tmp dir"));
}

bool copy_to_working_folder(TvkJob *job, const std::string &src) {
    const std::string &dir = job->m.work.path();
    // Checked before the working folder is emptied; a result of 1 means that the file is missing.
    if (std::string file = gen_path({src, "job"}); check_file_exist_read(file) == 1) {
        report("load_job_files: file >%s< not exist\n", file.c_str());
        // A missing job is reported to the user. A missing template just gives false without a
        // message, and load_templ goes on with an empty definition.
        return is_loaded(job) && fail(job, lingo_get_string("job", "ERROR: open job file"));
    }
    // Emptied first, so that files of the previous definition cannot mix with the copied ones.
    if (!empty_working_folder(job))
        return false;
    if (copy_dir(src, dir, 0) == 0)
        return true;
    LogPrint(1, "load_job_files: ERROR: copy templates >%s<>%s<\n", src.c_str(), dir.c_str());
    tvk_status_msg2(GTK_WIDGET(job), icon_get("dlg_error"),
                    is_loaded(job) ? lingo_get_string("job", "ERROR: Copy job to job tmp dir!")
                                   : lingo_get_string("job", "ERROR: Copy job template to job tmp dir!"),
                    true);
    return false;
}

// `folder_name` stands in for a template id that is missing, or could not name a folder. For a job it always
// holds: the values of its pages are filed under that name.
void show_identity(TvkJob *job, ktl_cfg_handle_t identity, cstr folder_name) {
    auto &m = job->m;
    m.job_templ_id = ktl_cfg_id_get_str(identity, cfg_key::job_template_id, "");
    // For a template, the stored id stands if it is usable. For a job the folder's name replaces
    // it even when the file holds a valid id.
    if (is_loaded(job) || !is_template_id(m.job_templ_id))
        m.job_templ_id = folder_name.str();
    // Falls back to the id settled just above, so this has to come after it.
    m.job_templ_name = ktl_cfg_id_get_str(identity, cfg_key::job_template_name, m.job_templ_id);
    m.str_job_name = ktl_cfg_id_get_str(identity, cfg_key::job_name, "");
    gtk_label_set_text(GTK_LABEL(m.label_job_templ), is_loaded(job)
                                                         ? lingo_get_string("job", "Origin job template")
                                                         : lingo_get_string("job", "Job template"));
    set_text(m.entry_job_templ, m.job_templ_id);
    set_text(m.entry_job_info, ktl_cfg_id_get_str(identity, cfg_key::job_info, ""));
    set_text(m.entry_job_id, m.place ? m.place->job_id : "");
    set_text(m.entry_real_capture_path, m.place ? m.place->capture_path : "");
}

void show_values(TvkJob *job, const index_values &values) {
    auto &m = job->m;
    ktl_cfg_handle_t job_index = &values.job->item;
    gtk_spin_button_set_value(GTK_SPIN_BUTTON(m.spin_numbering_offset),
                              ktl_cfg_id_get_int(job_index, "numbering_offset", 1));
    // A job keeps its destination, whatever was chosen for the jobs after it.
    tvk_path_combo_show_path(m.entry_finalize_path,
                             is_loaded(job) ? ktl_cfg_id_get_str(job_index, "finalize_path", "") : "");
    // The name is added to the values in memory before the form is built from them, so the form
    // already shows it.
    if (is_loaded(job) && !ktl_cfg_search_item(job_index, "job_name")) // as after a conversion
        ktl_cfg_id_set_str(job_index, "job_name", m.str_job_name);
    // The window can be gone once the first form is built, hence the check before the second.
    build_job_form(job, *values.job);
    if (!is_gone(job))
        build_page_form(job, *values.page);
}

// Nothing is shown of a definition with a damaged file: saving the rest would lose what that holds.
bool show_working_folder(TvkJob *job, cstr folder_name) {
    auto &m = job->m;
    const std::string &dir = m.work.path();
    // The files are read before the fields are filled, and each later read is skipped once an
    // earlier one has failed.
    auto properties = read_definition_file(dir, "job-properties",
                                           lingo_get_string("job", "ERROR: open job-properties file"));
    auto identity = properties
                        ? read_definition_file(dir, "job", lingo_get_string("job", "ERROR: open job file"))
                        : nullptr;
    std::optional<job_definition_t> definition = identity ? job_definition_read(dir) : std::nullopt;
    index_values values;
    // The order counts: `values` is opened only for a readable definition in a window that still
    // exists, and the image files come last because they load straight into their box. The window
    // is tested again after that.
    if (!definition || is_gone(job) || !values.open(GTK_WIDGET(job), dir)
        || tvk_image_files_load(TVK_IMAGE_FILES(m.box_image_files), dir) != 0 || is_gone(job))
        return false;
    show_identity(job, &identity->item, folder_name);
    tell_properties(job, "signal-job-properties-get-cfg", *properties);
    // An unsaved job has no place, so its variables get an empty capture path. This is set before
    // the scripts are read.
    for (GtkWidget *variables : {m.win_index_job, m.win_index_page})
        tvk_index_set_job(variables, m.place ? m.place->capture_path : "");
    tvk_index_read_templ_file(m.win_index_job, dir, "job-index-script");
    tvk_index_read_templ_file(m.win_index_page, dir, "page-index-script");
    tvk_function_read_file(m.win_function_list, dir);
    show_definition(job, *definition);
    tvk_hotkey_page_read_files(m.box_hotkeys, dir);
    if (!is_gone(job))
        show_values(job, values);
    return !is_gone(job);
}

// Without `src` an empty definition. After a failure the window holds nothing that could be saved. `lock` is
// that of the job at `place`.
bool load_job_files(TvkJob *job, std::optional<job_place> place, const std::optional<std::string> &src,
                    std::unique_ptr<tvk_lock_t> lock = {}) {
    auto &m = job->m;
    if (is_gone(job))
        return false;
    // Stays true until the fields are filled, so that code reacting to changes can tell loading
    // from typing.
    m.filling = true;
    // Set before anything is copied or shown, because is_loaded decides the messages, the identity
    // and the finalize path further down.
    m.job_state = place ? job_state_t::loaded : job_state_t::new_job;
    m.place = std::move(place);
    // Replacing the pointer also gives up the lock of the job shown before, if one was still held.
    m.lock = std::move(lock);
    m.seen_templates = folder_states_in(KTL_ENV->path_job_templates);
    tvk_job_close(job);
    // The last part of the source path serves as folder name: a source ending in "/invoice" gives
    // "invoice", and no source gives "default".
    bool loaded = (src ? copy_to_working_folder(job, *src) : empty_working_folder(job))
                  && show_working_folder(job, tvk_split_file_part(src).value_or("default"));
    // The lock is released together with the place, so a job that failed to load is not kept from
    // others.
    if (!loaded) {
        m.job_state = job_state_t::no_job;
        m.place.reset();
        m.lock.reset();
        if (!m.work.clear())
            LogPrint(1, "load_job_files: ERROR delete dir >%s<\n", m.work.path().c_str());
    }
    // The window may have closed during the load; its widgets must not be touched from here on.
    if (is_gone(job))
        return false;
    if (!loaded)
        for (GtkWidget *entry : {m.entry_job_id, m.entry_job_info, m.entry_real_capture_path})
            set_text(entry, "");
    apply_page_rights(job);
    m.filling = false;
    // Taken after filling, so that the snapshot holds what the fields really show. Later
    // comparisons start from here, and the changed mark is cleared for the same reason.
    m.as_loaded = definition_shown(job);
    m.finalize_path_as_loaded = tvk_path_combo_get_path(m.entry_finalize_path);
    tvk_dialog_set_changed(&job->parent, false);
    check_index_strings(job);
    set_title(job);
    tvk_job_set_job_page_focus(job);
    return loaded;
}

} // namespace

void load_templ(TvkJob *job, cstr templ_id) {
    // "default" is accepted without asking has_template. Any other id that is not found leads to
    // the default folder.
    const bool is_there = templ_id == "default" || has_template(GTK_WIDGET(job), templ_id);
    const std::optional<std::string> folder = job_template_path(is_there ? templ_id : "default");
    // The second call has no source, so it cannot fail on copying and starts from an emptied
    // working folder.
    if (!load_job_files(job, std::nullopt, folder))
        load_job_files(job, std::nullopt, std::nullopt);
}

void browse_jobs(TvkJob *job) {
    auto &m = job->m;
    if (!may_discard(job))
        return;
    m.lock.reset(); // the browser may finalize or delete it
    job_choice choice =
        choose_job(GTK_WIDGET(job), TVK_JOB_BROWSER_ALL_BUTTONS | TVK_JOB_BROWSER_CLICK_EDIT, m.page_shown);
    // The job that was loaded may have gone to the queue meanwhile.
    std::optional<std::string> job_file = choice.job_file ? choice.job_file : tvk_job_get_job_file(job);
    // If nothing was picked, the job shown before is loaded again, which also takes back the lock
    // released above. If no job can be loaded, the last used template is shown instead.
    if (!tvk_job_load_job(GTK_WIDGET(job), job_file, choice.page))
        load_templ(job, ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default"));
    else if (choice.response == TVK_JOB_BROWSER_BUTTON_OPEN)
        tvk_dialog_quit(&job->parent, JOB_EXIT_SELECT);
}

void change_template(TvkJob *job) {
    if (!may_discard(job))
        return;
    // Stays empty unless the browser ends with OK, and then the test below leaves the window as it
    // was.
    std::optional<std::string> templ_id;
    {
        scoped_dialog browser(tvk_job_templ_browser_new()); // it stores its own marks when it goes
        tvk_job_templ_browser_set_templ_id(browser.get(), job->m.job_templ_id);
        tvk_dialog_set_changed(TVK_DIALOG(browser.get()), false); // Cancel has nothing to discard
        if (browser.run(GTK_WIDGET(job)) == TVK_DIALOG_OK)
            templ_id = tvk_job_templ_browser_get_templ_id(browser.get());
    }
    if (!is_template_id(templ_id))
        return;
    load_templ(job, templ_id);
    // Remembered for browse_jobs, which returns to this template when no job loads. A failed write
    // is merely logged, as the template is already shown.
    ktl_env_cfg_set_str(nullptr, cfg_key::last_template_id, templ_id);
    if (ktl_env_cfg_write(nullptr) != 0)
        LogPrint(1, "change_template: WARNING write settings\n");
    if (const auto folder = job_template_path(templ_id);
        tvk_job_update_job_file_quick_select(folder, "job-local", 1) == 0) {
        // Updating the quick selection changed the folder, so its recorded state is renewed to
        // match.
        job->m.seen_templates[*templ_id] = folder_state(folder);
        ktl_script_signal_send("signal-script-templ-list-changed");
    }
}

} // namespace ktl::job_window

using namespace ktl::job_window;

void tvk_job_close(TvkJob *job) {
    auto &m = job->m;
    // Runs before each load so that no rows of the previous definition remain. The working folder,
    // the place and the lock are left alone.
    m.name_ok = false;
    tvk_job_usr_var_clr_script(m.job_indexe);
    tvk_img_cmd_clr_script(m.page_indexe);
    tvk_index_clr(m.win_index_job);
    tvk_index_clr(m.win_index_page);
    tvk_function_clr(m.win_function_list);
}

int tvk_job_load_job(GtkWidget *widget, cstr job_file, int page) {
    // Holds a reference for the whole call, because the messages and the load below can outlast
    // the window.
    ktl::ref job(TVK_JOB(widget));
    std::string job_id = ktl_job_split_job_id(job_file).value_or("");
    if (job_id.empty() || check_file_exist_read(job_file) == 1)
        return 0;
    std::optional<std::string> capture_path = ktl_sym_get_raw(ktl_sym_open(job_file, 255).get(), "JOB_PATH");
    // Held in a local until load_job_files takes it over, so each early return below releases it.
    std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture_path);
    // Only now: whoever hands a job to the queue holds its lock meanwhile.
    if (finalize_active(job_id)) {
        LogPrint(1, "tvk_job_load_job: INFO: finalize_active==TRUE >%s<\n", job_file.c_str());
        return fail(job.get(), lingo_get_string("job-browser", "INFO: Finalize is running"));
    }
    if (lock->error == LOCK_ERR_LOCKED)
        return fail(job.get(), lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    // Without a capture path there is no folder to look for, so both cases end in the same
    // message. Past this check capture_path is known to hold a value.
    std::optional<std::string> dir =
        cstr(capture_path).empty() ? std::nullopt : ktl_cfg_gen_job_files_path(capture_path);
    if (!dir) {
        ktl::report("load_job: ERROR gen job files path\n");
        return fail(job.get(), lingo_get_string("job", "ERROR: open job file"));
    }
    // Up to here a refusal leaves the pages as they were; from this call on, a failure leaves the
    // window without a job.
    if (!load_job_files(job.get(), ktl::job_place{job_id, job_file.str(), *capture_path}, dir,
                        std::move(lock)))
        return 0;
    // The requested page is used only if the edit mode is on; otherwise the job opens on
    // JOB_PAGE_JOB.
    tvk_job_show_page(job.get(), modes_check("signal-ktl-job-edit") ? page : int(JOB_PAGE_JOB));
    return 1;
}
