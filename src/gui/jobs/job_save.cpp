/*
 * Turns what the window shows into files, first in the work folder m.work and from there into a
 * job or a template. save, create and save_as_templ all begin with write_definition, and go on
 * only if it succeeds. save then carries the work folder over to the job named by m.place, while
 * create has a new job made and sets m.place itself. finish and create end the dialog with a
 * response that tells the caller what to do next.
 */
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/ticket.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/editors/keys/hotkey_page.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/jobs/job_name.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/jobs/new_template.h"
#include "gui/templates/job_usr_var.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "job/job_info.h"
#include "job/job_list.h"

#include <ctime>

namespace ktl::job_window {

namespace {

// Without a path in the combo the default from the environment counts, here and in finalize_path,
// so both give a usable text to compare and store.
std::string capture_root(TvkJob *job) {
    return tvk_path_combo_get_path(job->m.entry_capture_path)
        .value_or(ktl_env_get(nullptr, "DEFAULT_IMAGE_PATH"));
}

std::string finalize_path(TvkJob *job) {
    return tvk_path_combo_get_path(job->m.entry_finalize_path)
        .value_or(ktl_env_get(nullptr, "DEFAULT_FINALIZED_IMAGES_PATH"));
}

// Compares the paths after the defaults are filled in, so two empty combos are judged by the
// folders that would really be used.
bool paths_differ(TvkJob *job) {
    return capture_root(job) != finalize_path(job)
           || fail(job, lingo_get_string("job", "ERROR: capture and finalize dir must be different"));
}

// Opened anew on each call, so a caller gets the properties as they are in the work folder at that
// time.
std::shared_ptr<ktl_cfg_t> open_properties(TvkJob *job) {
    return ktl_cfg_new(gen_path({job->m.work.path(), "job-properties"}), 0);
}

// Stores both index forms and the window's own fields in the work folder. It gives false if the
// window has gone, a file cannot be opened or written, or the job form refuses its values.
bool write_values(TvkJob *job) {
    auto &m = job->m;
    index_values values;
    if (is_gone(job) || !values.open(GTK_WIDGET(job), m.work.path())
        || !tvk_job_usr_var_set_cfg(m.job_indexe, values.job.get()))
        return false;
    // These are set after the form's own values, so under these ids the fields of the window have
    // the last word.
    ktl_cfg_handle_t job_index = &values.job->item;
    ktl_cfg_id_set_str(job_index, "job_name", m.str_job_name);
    ktl_cfg_id_set_str(job_index, "job_info_short", text_of(m.entry_job_info));
    ktl_cfg_id_set_str(job_index, "finalize_path", finalize_path(job));
    ktl_cfg_id_set_int(job_index, "numbering_offset", typed_number(m.spin_numbering_offset));
    tvk_img_cmd_set_cfg(m.page_indexe, values.page.get());
    return !is_gone(job) && values.write(GTK_WIDGET(job));
}

// A variable that was added just now may still lack its value, and an index string may have lost a name.
bool is_complete(TvkJob *job) {
    // A bad name brings up the job page, where it can be corrected. An index error needs no change
    // of page, since check_index_strings has put it in the status line.
    if (!job->m.name_ok)
        tvk_job_show_page(job, JOB_PAGE_JOB);
    return job->m.name_ok && !job->m.index_error;
}

bool save(TvkJob *job) {
    auto &m = job->m;
    if (!write_definition(job) || !is_complete(job))
        return false;
    // The tests come before anything is marked, listed or stored for the job, so a refusal here
    // leaves the job itself as it was.
    if (finalize_active(m.place->job_id))
        return fail(job, lingo_get_string("job-browser", "INFO: Finalize is running"));
    m.lock.reset(); // anew, since its disk may have been off and on again
    m.lock = img_list_lock(m.place->capture_path);
    if (m.lock->error == LOCK_ERR_LOCKED)
        return fail(job, lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    store_scanner_id(job);
    finalize_mark_modified(m.place->job_id);
    keep_job_listed(m.place->job_file, m.place->capture_path);
    // The job file is brought up to date in the work folder first, and only then is the folder
    // stored at the capture path. If the first step fails, the second is not tried.
    return tvk_job_update_job_file(m.work.path(), nullptr, m.str_job_name, text_of(m.entry_job_info)) == 0
           && store_definition(m.work.path(), m.place->capture_path, m.job_templ_id) == 0;
}

// The window takes over all that the operator has confirmed.
bool confirm_name(TvkJob *job) {
    auto &m = job->m;
    index_values values;
    if (!values.open(GTK_WIDGET(job), m.work.path()))
        return false;
    // The last argument says that the counters have drawn their numbers: the values come from the
    // form by way of write_definition. Drawing again would skip a number.
    scoped_dialog dialog(job_name_dialog(lingo_get_string("job-name", "Confirm Job Name"), m.work.path(),
                                         m.job_templ_id, *values.job, *values.page, true));
    if (dialog.run(GTK_WIDGET(job)) != JOB_NAME_EXIT_OK
        || !tvk_job_name_set_job_index_cfg(dialog.get(), *values.job))
        return false;
    tvk_job_name_set_page_index_cfg(dialog.get(), *values.page);
    if (is_gone(job))
        return false;
    // The forms take over the confirmed values before write_values runs, because that reads the
    // widgets and would otherwise write the old ones back.
    tvk_job_usr_var_take_over(m.job_indexe, *values.job);
    tvk_img_cmd_get_cfg(m.page_indexe, values.page.get());
    gtk_spin_button_set_value(GTK_SPIN_BUTTON(m.spin_numbering_offset),
                              ktl_cfg_id_get_int(&values.job->item, "numbering_offset", 1));
    tvk_path_combo_show_path(m.entry_finalize_path, nullptr);
    tvk_path_combo_show_path(m.entry_capture_path, nullptr);
    return write_values(job);
}

// create_job calls this with the new id and the definition file; job and info are bound beforehand
// by create. It follows the convention of 0 for success.
int identify(TvkJob *job, const std::string &info, cstr job_id, cstr definition) {
    auto &m = job->m;
    auto stamp = [&](ktl_cfg_handle_t root) {
        // One reading of the clock serves both stamps, so a new job has equal times for created
        // and modified.
        int now = int(std::time(nullptr));
        ktl_cfg_id_set_int(root, cfg_key::job_created, now);
        ktl_cfg_id_set_int(root, cfg_key::job_modified, now);
        ktl_cfg_id_set_int(root, cfg_key::job_version, JOB_VERSION_CURRENT);
        ktl_cfg_id_set_int(root, cfg_key::job_images, 0);
        ktl_cfg_id_set_str(root, cfg_key::job_id, job_id);
        ktl_cfg_id_set_str(root, cfg_key::job_name, m.str_job_name);
        set_job_info(root, info);
        ktl_cfg_id_set_str(root, cfg_key::job_template_id, m.job_templ_id);
        ktl_cfg_id_set_str(root, cfg_key::job_template_name, m.job_templ_name);
        ktl_cfg_id_set_str(root, "Job.CreateWithKtlVersion", KTL_ENV->version);
    };
    if (update_definition_file(definition, "job", lingo_get_string("job", "ERROR: create job file"), stamp)
        == 0)
        return 0;
    report("job_create_cb:ERROR write *.job\n");
    return 1;
}

} // namespace

// Each step stops the chain when it fails. write_lists comes first, as it may rebuild the forms
// that write_values reads. The index marks follow once the values are written, and the hotkey
// files come last. Without a job it gives false at once.
bool write_definition(TvkJob *job) {
    auto &m = job->m;
    auto note_indexes = [&m](ktl_cfg_handle_t root) {
        // The comparison makes the mark 1 or 0, whatever number the page returns.
        ktl_cfg_id_set_int(root, "Job.JobIndexePresent", tvk_index_get_if_index_present(m.win_index_job) > 0);
        ktl_cfg_id_set_int(root, "Job.PageIndexePresent",
                           tvk_index_get_if_index_present(m.win_index_page) > 0);
    };
    if (m.job_state == job_state_t::no_job || !write_lists(job) || !build_name_script(job)
        || !tell_properties(job, "signal-job-properties-set-cfg", *open_properties(job)) || !write_values(job)
        || update_definition_file(m.work.path(), "job", lingo_get_string("job", "ERROR: open job file"),
                                  note_indexes)
               != 0)
        return false;
    return tvk_hotkey_page_write_files(m.box_hotkeys, m.work.path()) == 0
           || fail(job, lingo_get_string("job", "ERROR: write hotkey files"));
}

void finish(TvkJob *job, int response) {
    if (!job->m.place || !paths_differ(job))
        return;
    // A job that cannot be saved, as on a full disk, can still be deleted.
    if (response != JOB_EXIT_VIEWER && !save(job) && response != JOB_EXIT_DELETE) {
        // Reached when saving failed, and the window then stays open with all input. The viewer
        // response never gets here, since it skips saving, and delete goes on in spite of the
        // failure.
        LogPrint(1, "tvk_job_open_cb: ERROR\n");
        return;
    }
    if (response == JOB_EXIT_SELECT)
        report("tvk_job_open_cb: exit = JOB_EXIT_SELECT\n");
    else if (response == JOB_EXIT_FINALIZE)
        LogPrint(1, "tvk_job_finalize_cb: exit = JOB_EXIT_FINALIZE\n");
    else if (response == JOB_EXIT_FINALIZE_DELETE)
        LogPrint(1, "tvk_job_finalize_delete_cb: exit = JOB_EXIT_FINALIZE_DELETE\n");
    else if (response == JOB_EXIT_DELETE)
        LogPrint(1, "tvk_job_delete_cb: exit = JOB_EXIT_DELETE\n");
    // The branches above only log; the response itself reaches the caller here.
    tvk_dialog_quit(&job->parent, response);
}

void create(TvkJob *job) {
    auto &m = job->m;
    if (m.job_state == job_state_t::loaded
        && tvk_status_yes_no(GTK_WIDGET(job), icon_get("dlg_ask"),
                             lingo_get_string("job", "Create a new empty job with loaded job?"))
               != TVK_ANSWER_YES)
        return;
    tvk_unlink(gen_path({m.work.path(), "num-script"})); // a new job is a new document, with its own xmp_uuid
    if (!write_definition(job) || !is_complete(job))
        return;
    // Read after write_definition, which has sent the properties form its signal to store what is
    // set, so a tick made just now already counts.
    if (ktl_cfg_id_get_int(&open_properties(job)->item, "JobProperties.ConfirmJobName", 0)
        && !confirm_name(job))
        return;
    // Tested after the confirm dialog, since that can still change the finalize path.
    if (!paths_differ(job) || !may_capture_in(GTK_WIDGET(job), capture_root(job)) || is_gone(job))
        return;
    store_scanner_id(job);
    std::optional<job_place> place = create_job(m.work.path(), m.job_templ_id, capture_root(job),
                                                std::bind_front(identify, job, text_of(m.entry_job_info)));
    if (!place)
        return;
    m.place = std::move(place);
    // The counters go on only when the job exists, so a failed or cancelled attempt uses up no
    // number.
    tvk_job_usr_var_confirm(m.job_indexe);
    report("job_create_cb: exit = JOB_EXIT_CREATE\n");
    tvk_dialog_quit(&job->parent, JOB_EXIT_CREATE);
}

void save_as_templ(TvkJob *job) {
    auto &m = job->m;
    // The job name need not be valid, so name_ok is not asked, but an index error stops it. With
    // MODE_EXPORT the template is offered under its own id, otherwise under the job name.
    if (!write_definition(job) || m.index_error
        || !save_as_template(GTK_WIDGET(job), m.work.path(), m.job_templ_id,
                             global_prop.tvk_mode & MODE_EXPORT ? m.job_templ_id : m.str_job_name,
                             text_of(m.entry_job_info), m.seen_templates)
        || is_gone(job) || m.job_state == job_state_t::loaded)
        return;
    // A loaded job has returned above and keeps its mark as changed, because a template does not
    // save the job.
    m.as_loaded = definition_shown(job); // what a new job would lose is in the template
    tvk_dialog_set_changed(&job->parent, false);
}

} // namespace ktl::job_window
