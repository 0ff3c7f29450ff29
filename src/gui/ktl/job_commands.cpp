// The commands that load a job, create one without the job window, finalize or delete it, and end the
// program.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/last_job.h"
#include "finalize/ticket.h"
#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/img-mng/img_mng.h"
#include "gui/jobs/quick_create.h"
#include "gui/queue/request.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/tvk_status.h"
#include "gui/templates/job_templ_browser.h"
#include "job/job_files.h"

#include <unistd.h>

using namespace ktl::main_window;

namespace {

using call_t = const script_signal_call_t &;

// Values of "KtlProperties.AfterFinalizeDialog".
enum : int { after_finalize_create = 4, after_finalize_select = 5 };

// Opens the last job of `kind`, or the job browser when there is none or the load fails.
// tvk_load_job_common also gives 0 for an empty name and for a job in finalization, without
// opening anything, so the two branches after it tell the operator about just these cases.
void load_last_job(TvkKtl *ktl, cstr kind, std::uint32_t flags) {
    const auto last = ktl::last_job(kind);
    if (!last || tvk_load_job_common(ktl, last) != 0)
        ktl_script_signal_send("signal-ktl-job-select", nullptr, {.flags = flags});
    else if (last->empty())
        show_hint(ktl, lingo_get_string("ktl", "There is no last job"));
    else if (finalize_active(ktl_job_split_job_id(last)))
        show_hint(ktl, lingo_get_string("ktl", "The job is being finalized"));
}

// Gives 1 for an unknown template, but 0 when the hotkey editors stay open or the job is not
// created: then nothing is loaded and the open job stays as it was. After a success the new job's
// file is read back from the last_made_quickly entry.
int create_quickly(TvkKtl *ktl, const std::string &templ_id, int debug) {
    if (!ktl::is_template_id(templ_id)) {
        LogPrint(1, "ktl_job_create_quick_cb: ERROR no template >%s<\n", templ_id.c_str());
        return 1;
    }
    if (!ktl::close_hotkey_editors() || tvk_job_create_job_quick(GTK_WIDGET(ktl), templ_id, debug) != 0)
        return 0;
    return tvk_load_job_common(ktl, ktl::last_job(ktl::last_made_quickly));
}

// The whole message is handed over as the fallback for the "template" field, so a bare template id
// is meant to work as well as a message with named fields.
int create_with_template(TvkKtl *ktl, cstr msg) {
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    return create_quickly(ktl, min_lex_split_msg_get_str(fields, "template", msg),
                          min_lex_split_msg_get_int(fields, "debug", 0));
}

// One row for each signal that gives the open job away. hand_to_queue does the shared work and the
// row says where the requests differ, so a new request needs a row here and no handler of its own.
struct request_t {
    const char *signal;
    int (*make)(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
    bool is_done_with_job;           // what the operator chose then follows
    const char *edit_page = nullptr; // of the job window, when the job has to be edited first
    bool has_debug_form = false;
    bool needs_mark = false;
};

// The commands keep references to these rows, which works because the table has static storage and
// outlives the loop that registers them.
constexpr request_t requests[] = {
    {"signal-ktl-finalize", tvk_finalize_job, true, "image_names", true},
    {"signal-ktl-finalize-merge", tvk_finalize_job_merge, true, "image_names", true},
    {"signal-ktl-finalize-and-delete",
     [](GtkWidget *parent, cstr job, int flags, bool) { return tvk_finalize_delete_job(parent, job, flags); },
     true},
    {"signal-ktl-finalize-marked", tvk_finalize_marked_images, false, nullptr, false, true},
    {"signal-ktl-finalize-marked-normal", tvk_finalize_marked_images_normal, false, nullptr, false, true},
    {"signal-ktl-finalize-without-placeholder", tvk_finalize_without_placeholder, false},
    {"signal-ktl-job-delete",
     [](GtkWidget *parent, cstr job, int, bool) { return tvk_delete_job(parent, job); }, true}};

// Without a finalize window the place is empty, and the text then names no host.
void tell_that_it_is_queued(TvkKtl *ktl) {
    const auto &m = ktl->m;
    const std::string place = m.finalizeWin ? tvk_finalize_other_place(m.finalizeWin.get()) : "";
    tvk_status_put(m.status,
                   place.empty()
                       ? lingo_get_string("ktl", "The job is in the finalize queue")
                       : lingo_sym_get_str({{"HOST", place}}, "ktl", "The job waits for the queue on %HOST%"),
                   TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
}

// The order matters: the busy question, the job and the mark are checked while the job is still
// open, so a refusal there leaves it untouched. Only then is the job closed and handed over. What
// `make` answers decides whether it is edited, opened again or left.
int hand_to_queue(TvkKtl *ktl, const request_t &request, call_t call) {
    auto &m = ktl->m;
    // Only rows with a debug form take the message "debug". Such a request skips the busy question
    // and, further down, leaves finalize_flags alone and does nothing more after `make`.
    const bool debug = request.has_debug_form && cstr(call.msg) == "debug";
    if (!debug && is_busy(ktl, call.flags))
        return 0;
    // A copy, because leave_job empties m.job_file while the name is still needed for the request
    // and for opening the job again.
    const std::optional<std::string> job = m.job_file;
    if (!job) {
        show_info(ktl, lingo_get_string("prune_sel_job", "Error open job file"));
        return 1;
    }
    if (request.needs_mark && !tvk_img_mng_has_marked_image(m.img_mng)) {
        show_info(ktl, lingo_get_string("img_mng", "No marked image present"));
        return 1;
    }
    // leave_job has a job_command of its own, which ends with it. This outer one keeps the count
    // above zero, so steps put off until the commands are done do not start between the close and
    // the request.
    std::optional<job_command> at_work(ktl); // who logs out now has still asked for it
    if (leave_job(ktl) != 0)
        return 1;
    const int result = request.make(GTK_WIDGET(ktl), job, m.finalize_flags, debug);
    at_work.reset();
    if (debug || m.destroyed || m.exit_pending)
        return 0;
    // Cleared only after `make` has used them, so the flags count for one request.
    m.finalize_flags = 0;
    if (result == FINALIZE_REQUEST_OK) // the window is empty now, and the queue's may lie behind it
        tell_that_it_is_queued(ktl);
    // An edit request opens the job window if the modes allow editing or creating. When they do
    // not, or for any other answer but OK, the job is opened again for scanning. After OK the
    // window stays empty, and only rows with is_done_with_job go on to the operator's chosen next
    // step.
    if (result == FINALIZE_REQUEST_EDIT
        && (modes_may_send("signal-ktl-job-edit") || modes_may_send("signal-ktl-job-create")))
        change_closed_job(ktl, *job, request.edit_page);
    else if (result != FINALIZE_REQUEST_OK)
        tvk_ktl_open_job(ktl, job, KTL_MODE_SCAN);
    else if (request.is_done_with_job)
        ktl_finalize_delete_job_select_next(ktl, call.flags);
    return 0;
}

} // namespace

// Zero does not mean that a job is open: no name, an empty name and a job in finalization also
// give 0. Apart from the result of tvk_ktl_open_job, only a missing file gives 1, which makes
// load_last_job offer the browser.
int tvk_load_job_common(TvkKtl *ktl, cstr job_file) {
    if (job_file.none())
        return 0;
    if (job_file.empty()) {
        LogPrint(1, "tvk_load_job_common: ERROR: load last job >%s<\n", job_file.c_str());
        return 0;
    }
    if (finalize_active(ktl_job_split_job_id(job_file))) {
        LogPrint(1, "tvk_load_job_common: INFO: load last job >%s< finalize active\n", job_file.c_str());
        return 0;
    }
    if (!tvk_exists(job_file)) {
        LogPrint(1, "tvk_load_job_common: ERROR: load last job >%s< no access\n", job_file.c_str());
        return 1;
    }
    return tvk_ktl_open_job(ktl, job_file, KTL_MODE_SCAN);
}

// Acts only on the settings 4 (create) and 5 (select); with the default 0 the window just stays
// empty.
void ktl_finalize_delete_job_select_next(TvkKtl *ktl, std::uint32_t flags) {
    const int choice = ktl_env_cfg_get_int(nullptr, "KtlProperties.AfterFinalizeDialog", 0);
    if (choice != after_finalize_create && choice != after_finalize_select)
        return;
    // Time for the queue to take the job, so that the browser shows its state.
    gtk_widget_set_sensitive(GTK_WIDGET(ktl), FALSE);
    // The window takes no input until this runs, but a signal may still have opened a job in
    // between, so job_aktive is tested before the next dialog is asked for.
    ktl->m.after_finalize.start(2000, [ktl, choice, flags] {
        gtk_widget_set_sensitive(GTK_WIDGET(ktl), TRUE);
        if (!ktl->m.job_aktive)
            ktl_script_signal_send(choice == after_finalize_create ? "signal-ktl-job-create"
                                                                   : "signal-ktl-job-select",
                                   nullptr, {.flags = flags});
        return false;
    });
}

// With ktl_exit_quick set, is_busy is not called at all, so nothing can hold up the exit. The
// reference keeps the object valid while a question is on the screen.
void ktl_exit_cb(TvkKtl *ktl, std::uint32_t flags) {
    const ktl::ref alive(ktl);
    // The question comes before the close, so that a no costs neither the deleted page nor a new connection.
    if (global_prop.ktl_exit_quick || !is_busy(ktl, flags))
        tvk_ktl_exit(ktl);
}

void ktl::main_window::add_job_commands(TvkKtl *ktl) {
    add_command(ktl, "signal-ktl-job-load", [ktl](cstr msg) {
        if (msg.none())
            return LogPrint(1, "ktl_script_signal_job_load: null ptr\n");
        return tvk_ktl_open_job(ktl, msg, KTL_MODE_SCAN);
    });
    // `kind = kind` copies the pointer into the command, which runs long after the loop variable
    // is gone.
    for (auto [signal, kind] : {std::pair{"signal-ktl-job-load-last", ktl::last_opened},
                                {"signal-ktl-job-load-last-quick", ktl::last_made_quickly}})
        add_guarded_command(ktl, signal,
                            [ktl, kind = kind](call_t call) { load_last_job(ktl, kind, call.flags); });
    // Only has_template is asked about the stored id here; create_quickly then tests its form.
    // Without a stored id, "default" is tried.
    add_guarded_command(ktl, "signal-ktl-job-create-quick", [ktl] {
        const std::string chosen = ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default");
        return has_template(GTK_WIDGET(ktl), chosen) ? create_quickly(ktl, chosen, 0) : 1;
    });
    add_guarded_command(ktl, "signal-ktl-job-create-with-template",
                        [ktl](cstr msg) { return create_with_template(ktl, msg); });
    for (const request_t &request : requests)
        add_command(ktl, request.signal,
                    [ktl, &request](call_t call) { return hand_to_queue(ktl, request, call); });

    // The flag is assigned on every exit signal, not just set, so a plain exit after a quick one
    // that did not end the program asks again.
    add_command(ktl, "signal-ktl-exit", [ktl](call_t call) {
        global_prop.ktl_exit_quick = cstr(call.msg) == "now" || cstr(call.msg) == "quick";
        ktl_exit_cb(ktl, call.flags);
    });
    add_command(ktl, "signal-exit", [ktl](call_t call) {
        global_prop.ktl_exit_quick = 1;
        ktl_exit_cb(ktl, call.flags);
    });
}
