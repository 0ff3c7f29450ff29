/*
 * Exports the loaded job to a folder and imports a job from one, each started from the job window.
 * Both public functions go through with_status(), which shows the activity in the status line and
 * hands it a runner for the copying. That runner works on a second thread while the main loop
 * keeps a progress box alive, and it returns only when the copy has ended. An import then loads
 * the new job into the window.
 */
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "common/ktl_env.h"
#include "finalize/ticket.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/tvk_status_line.h"
#include "job/job_transfer.h"

#include <future>

using namespace std::chrono_literals;

namespace ktl::job_window {

namespace {

// Copies on another thread, behind a box that shows that the work goes on and can end it.
copy_runner behind_progress(TvkJob *job, const char *title) {
    return [job, title](const std::function<bool()> &copy, stop_flag &stop) {
        // The copy is passed by reference, which holds because each path out of this function
        // waits for the thread with get(). An exception thrown by the copy comes out of get() as
        // well.
        std::future<bool> work = std::async(std::launch::async, std::cref(copy));
        // A copy that is done within a quarter of a second never shows a box; the window does not
        // react during that wait.
        if (work.wait_for(250ms) == std::future_status::ready)
            return work.get();

        GtkWidget *popup = tvk_popup_new(), *bar = gtk_progress_bar_new();
        GtkWidget *cancel = gtk_button_new_with_label(lingo_get_string("common", "Cancel"));
        tvk_popup_set_text(popup, title);
        gtk_widget_set_size_request(bar, 300, -1);
        pack(TVK_POPUP(popup)->m.user_area, {bar});
        pack(TVK_POPUP(popup)->m.button_area, {cancel});
        // The box stays until the half copy is removed.
        connect(cancel, "clicked", popup, [&stop, cancel] {
            stop.set();
            gtk_widget_set_sensitive(cancel, FALSE);
        });
        timer pulse;
        // Destroys the box when the work is done. The weak reference is then empty, which also
        // covers a box closed in another way: the bar is not touched any more and the false result
        // ends the timer.
        pulse.start(100, [&work, bar, box = weak(popup)] {
            if (box && work.wait_for(0ms) == std::future_status::ready)
                gtk_widget_destroy(box.get());
            if (box)
                gtk_progress_bar_pulse(GTK_PROGRESS_BAR(bar));
            return bool(box);
        });
        tvk_popup_run(popup, GTK_WIDGET(job));
        // The box can go away before the copy is done. The copy is then told to stop, and get()
        // waits until it has.
        if (work.wait_for(0ms) != std::future_status::ready)
            stop.set();
        return work.get();
    };
}

// Names the activity in the status line while it lasts.
void with_status(TvkJob *job, const char *title, void (*activity)(TvkJob *job, const copy_runner &run)) {
    tvk_status_line_set_text(TVK_STATUS_LINE(job->m.job_status), STATUS_LINE_WORK, title);
    activity(job, behind_progress(job, title));
    check_index_strings(job);
}

void export_to_chosen_folder(TvkJob *job, const copy_runner &run) {
    // A copy taken before the folder dialog, so path and id stay a matching pair whatever happens
    // to the window meanwhile. It is empty without a loaded job, and then nothing is exported.
    std::optional<job_place> place = job->m.place;
    std::optional<std::string> folder =
        dir_sel(GTK_WIDGET(job), lingo_get_string("job", "Browse Export Path"), nullptr);
    if (!folder || !place || !export_job(place->capture_path, place->job_id, folder, run))
        LogPrint(1, "tvk_job_export_cb: No export\n");
}

// It was chosen on another workstation.
void tell_missing_finalize_path(TvkJob *job) {
    std::optional<std::string> path = tvk_path_combo_get_path(job->m.entry_finalize_path);
    if (path && !tvk_exists(path))
        tvk_status_msg(GTK_WIDGET(job), icon_get("dlg_info"),
                       lingo_sym_get_str({{"PATH", *path}}, "job",
                                         "The job's finalize path %PATH% does not exist here."));
}

void import_from_chosen_folder(TvkJob *job, const copy_runner &run) {
    constexpr char source_key[] = "TvkJob.ImportSrcPath";
    GtkWidget *window = GTK_WIDGET(job);
    std::optional<std::string> source = dir_sel(window, lingo_get_string("job", "Browse Import Source Path"),
                                                ktl_env_cfg_get_str(nullptr, source_key, ""));
    if (!source || !holds_job(source))
        return;
    // Stored once the folder is known to hold a job, so it is offered next time even if the
    // destination is cancelled.
    ktl_env_cfg_set_str(nullptr, source_key, source);
    std::optional<std::string> destination = dir_sel(
        window, lingo_get_string("job", "Browse Import Destination Path"), ktl_env_get_global_capture_path());
    std::optional<job_place> place = destination ? import_job(source, destination, run) : std::nullopt;
    if (!place)
        return;
    // What was left of the same job, when it was here before, is not about these pages.
    finalize_marker_remove(place->job_id, {finalize_marker::deleted, finalize_marker::deleted2});
    finalize_mark_modified(place->job_id);
    if (tvk_job_load_job(window, place->job_file, JOB_PAGE_JOB))
        tell_missing_finalize_path(job);
}

} // namespace

void export_loaded_job(TvkJob *job) {
    with_status(job, lingo_get_string("job", "Export job"), export_to_chosen_folder);
}

// Asks before anything else, since a successful import replaces the job in the window.
void import_chosen_job(TvkJob *job) {
    if (may_discard(job))
        with_status(job, lingo_get_string("job", "Import job"), import_from_chosen_folder);
}

} // namespace ktl::job_window
