// The commands that open the job window, the job browser and the dialog of a new template.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/last_job.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/jobs/job_browser.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_window.h"
#include "gui/jobs/new_template.h"
#include "gui/queue/request.h"
#include "job/job_files.h"

using namespace ktl::main_window;

namespace {

using job_file_t = std::optional<std::string>;

constexpr std::uint32_t select_policy = TVK_JOB_BROWSER_ALL_BUTTONS | TVK_JOB_BROWSER_CLICK_SELECT;
// TVK_JOB_BROWSER_MULTIPLE also steers select_job: with it no job is opened from the browser, and
// the previous one comes back.
constexpr std::uint32_t delete_policy = TVK_JOB_BROWSER_BUTTON_CANCEL | TVK_JOB_BROWSER_BUTTON_DELETE
                                        | TVK_JOB_BROWSER_CLICK_SELECT | TVK_JOB_BROWSER_MULTIPLE;

constexpr trans_str_id_t policy_words[] = {{"cancel", TVK_JOB_BROWSER_BUTTON_CANCEL},
                                           {"open", TVK_JOB_BROWSER_BUTTON_OPEN},
                                           {"edit", TVK_JOB_BROWSER_BUTTON_EDIT},
                                           {"finalize", TVK_JOB_BROWSER_BUTTON_FINALIZE},
                                           {"finalize_delete", TVK_JOB_BROWSER_BUTTON_FINALIZE_DELETE},
                                           {"delete", TVK_JOB_BROWSER_BUTTON_DELETE},
                                           {"convert_500", TVK_JOB_BROWSER_BUTTON_CONVERT_500},
                                           {"search_capture", TVK_JOB_BROWSER_BUTTON_SEARCH_CAPTURE},
                                           {"click_select", TVK_JOB_BROWSER_CLICK_SELECT}};

// No fields give the full browser. Otherwise the bits of the known words are joined, so "open" and
// "edit" give these two buttons, and an unknown word adds 0. If only unknown words came, the
// result would be 0, and Cancel is used so that the browser has a button to leave by.
std::uint32_t policy_of(cstr msg) {
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    if (fields.empty())
        return select_policy;
    std::uint32_t policy = 0;
    for (const min_lex_field_t &field : fields)
        policy |= trans_str_id(policy_words, field.id, 0);
    return policy ? policy : TVK_JOB_BROWSER_BUTTON_CANCEL;
}

// After a dialog. Meanwhile the job may have gone to the queue, or for good, also by a colleague's doing: the
// status line then says so.
void open_again(TvkKtl *ktl, const std::string &job_file) {
    if (ktl->m.destroyed)
        return;
    // Only deletion is told here; a job that went to the queue is refused, with its own hint, by
    // tvk_ktl_open_job.
    if (finalize_get_status(ktl_job_split_job_id(job_file)) == FINALIZE_DELETED || !tvk_exists(job_file))
        show_hint(ktl, lingo_get_string("ktl", "The job has been deleted"));
    else
        tvk_ktl_open_job(ktl, job_file, KTL_MODE_SCAN);
}

// Closes the open job for `command`, and opens it again when that gives false.
int instead_of_open_job(TvkKtl *ktl, const std::function<bool()> &command) {
    // Copied before leave_job, which empties m.job_file; without the copy there would be nothing
    // to return to.
    const job_file_t previous = ktl->m.job_file;
    if (leave_job(ktl) != 0)
        return 1;
    // `command` gives true when it has dealt with the window's job itself. On false the previous
    // job, if there was one, is opened again. The result is 0 in both cases, so a cancelled dialog
    // is no error to the caller.
    if (!command() && previous)
        open_again(ktl, *previous);
    return 0;
}

// The response; `job_file` becomes the job that the window then holds.
int run_job_window(TvkKtl *ktl, job_file_t &job_file, int page) {
    ktl::scoped_dialog window(tvk_job_new());
    TvkJob *job = TVK_JOB(window.get());
    tvk_dialog_set_transient_parent(TVK_DIALOG(job), GTK_WIDGET(ktl), true);
    gtk_widget_show(window.get());
    // The load also gives false when there is no job to load, which is how the form of a new job
    // comes up: then only the page has to be shown. If the file exists, the load was refused, and
    // the cancel makes edit_job give up.
    if (!tvk_job_load_job(window.get(), job_file, page)) {
        // A colleague has it, as was said. This would now be the form of a new job.
        if (job_file && tvk_exists(job_file))
            return JOB_EXIT_CANCEL;
        tvk_job_show_page(job, page);
    }
    tvk_job_set_job_page_focus(job);
    // The main window may have been destroyed during the load; the dialog is then not run, and the
    // answer counts as a cancel.
    int response = ktl->m.destroyed ? int(JOB_EXIT_CANCEL) : tvk_dialog_run(TVK_DIALOG(job));
    // Read after the dialog has run, because a new job has no file before that.
    job_file = tvk_job_get_job_file(job);
    return response;
}

// True when a job was opened or handed to the queue.
bool edit_job(TvkKtl *ktl, job_file_t job_file, int page) {
    GtkWidget *parent = GTK_WIDGET(ktl);
    // The first pass shows the page asked for. The loop comes round only when a request answers
    // that the job must be edited first, and from then on it shows the image names.
    for (;; page = JOB_PAGE_IMAGE_NAMES) {
        const int response = run_job_window(ktl, job_file, page);
        if (!job_file || response == JOB_EXIT_CANCEL || ktl->m.destroyed)
            return false;
        if (response == JOB_EXIT_VIEWER || response == JOB_EXIT_SELECT || response == JOB_EXIT_CREATE) {
            tvk_ktl_open_job(ktl, job_file, response == JOB_EXIT_VIEWER ? KTL_MODE_VIEWER : KTL_MODE_SCAN);
            return true;
        }
        // The viewer, select, create and cancel responses are dealt with above, and whatever is
        // neither of the two finalize responses ends in tvk_delete_job. A new response code
        // therefore needs its own branch before this point.
        const int result = response == JOB_EXIT_FINALIZE ? tvk_finalize_job(parent, job_file, 0, false)
                           : response == JOB_EXIT_FINALIZE_DELETE
                               ? tvk_finalize_delete_job(parent, job_file, 0)
                               : tvk_delete_job(parent, job_file);
        // The job now belongs to the queue or is deleted, so the entry is emptied; load_last_job
        // then says that there is no last job instead of trying this one.
        if (result == FINALIZE_REQUEST_OK)
            ktl::set_last_job(ktl::last_opened, "");
        if (result != FINALIZE_REQUEST_EDIT || ktl->m.destroyed)
            return result == FINALIZE_REQUEST_OK;
    }
}

int open_job_window(TvkKtl *ktl, job_file_t job_file, cstr page) {
    // Asked before instead_of_open_job, so that a refusal does not close the job that is open now.
    if (job_file && finalize_active(ktl_job_split_job_id(job_file))) {
        show_hint(ktl, lingo_get_string("ktl", "The job is being finalized"));
        return 1;
    }
    return instead_of_open_job(ktl, [&] { return edit_job(ktl, job_file, tvk_job_page_str_to_id(page)); });
}

int select_job(TvkKtl *ktl, std::uint32_t policy) {
    return instead_of_open_job(ktl, [&] {
        const ktl::job_choice choice = ktl::choose_job(GTK_WIDGET(ktl), policy, JOB_PAGE_JOB);
        // False brings the previous job back. That holds for a cancelled browser and for the one
        // with multiple choice, where the previous job may itself have been deleted; open_again
        // then says so.
        if (!choice.job_file || ktl->m.destroyed || policy & TVK_JOB_BROWSER_MULTIPLE)
            return false;
        // A choice counts as done whatever follows: if the job window is cancelled or the job does
        // not open, the previous job is not fetched back.
        if (choice.response == TVK_JOB_BROWSER_BUTTON_EDIT)
            edit_job(ktl, choice.job_file, choice.page);
        else
            tvk_ktl_open_job(ktl, choice.job_file, KTL_MODE_SCAN);
        return true;
    });
}

void create_template(TvkKtl *ktl, std::uint32_t flags) {
    // A template is made from the open job's files, so it needs both scan mode and the folder of
    // these files; the log names the one that is lacking, the mode first.
    if (ktl->m.mode != KTL_MODE_SCAN || !ktl->m.job_files_path) {
        LogPrint(1, "ktl_job_create_template_cb: no %s\n",
                 ktl->m.mode != KTL_MODE_SCAN ? "KTL_MODE_SCAN" : "job_files_path");
        return;
    }
    // Taken before is_busy can ask, so it holds the state of the template folders at the time of
    // the command.
    auto seen = ktl::folder_states_in(KTL_ENV->path_job_templates);
    // The function passed last gives true only if the window still exists and its settings were
    // written, so that the job's files are up to date before they are copied.
    if (!is_busy(ktl, flags))
        ktl::save_as_template(GTK_WIDGET(ktl), ktl->m.job_files_path,
                              tvk_split_file_part(ktl->m.job_files_path), nullptr, nullptr, seen,
                              [ktl] { return !ktl->m.destroyed && tvk_ktl_save_settings(ktl, true) == 0; });
}

} // namespace

// For a job that the caller has already closed, as hand_to_queue does, so there is no leave_job
// here. If the edit leads to nothing, the same job is opened again.
void ktl::main_window::change_closed_job(TvkKtl *ktl, const std::string &job_file, cstr page) {
    if (!edit_job(ktl, job_file, tvk_job_page_str_to_id(page)))
        open_again(ktl, job_file);
}

void ktl::main_window::add_job_window_commands(TvkKtl *ktl) {
    add_guarded_command(ktl, "signal-ktl-job-create",
                        [ktl](cstr page) { return open_job_window(ktl, std::nullopt, page); });
    // Takes the open job, else the last opened one, else an empty name. The empty name is not
    // std::nullopt, which is what the create command passes.
    add_guarded_command(ktl, "signal-ktl-job-edit", [ktl](cstr page) {
        return open_job_window(ktl, ktl->m.job_file.value_or(ktl::last_job(ktl::last_opened).value_or("")),
                               page);
    });
    add_guarded_command(ktl, "signal-ktl-job-select",
                        [ktl](cstr msg) { return select_job(ktl, policy_of(msg)); });
    add_guarded_command(ktl, "signal-ktl-job-browser-delete",
                        [ktl] { return select_job(ktl, delete_policy); });
    add_command(ktl, "signal-ktl-job-create-template",
                [ktl](const script_signal_call_t &call) { create_template(ktl, call.flags); });
}
