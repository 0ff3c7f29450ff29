/*
 * Takes a request to finalize or delete a job from the first question to its ticket in the queue.
 * The public functions obtain the right and hold the job's lock, then request() takes the job off
 * the list, submits the ticket at once, or has check_job() question the operator first. Answers
 * are stored in the ticket; a result other than zero ends the chain of checks. Lookups on disks
 * that may be slow run aside, and the lock is kept over the questions until the job is queued.
 */
#include "gui/queue/request.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/answers.h"
#include "finalize/finalize_path.h"
#include "finalize/job_script.h"
#include "finalize/removal_list.h"
#include "finalize/status.h"
#include "gui/queue/finalize_window.h"
#include "gui/queue/signing_dialog.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/slow_work.h"
#include "gui/toolkit/widget.h"
#include "img-list/img_list.h"
#include "job/job_files.h"
#include "job/job_list.h"

#include <algorithm>
#include <sys/resource.h>

namespace {

enum answer : int { DELETE = 1, OVERWRITE, MERGE, EDIT, CANCEL, CREATE, HAS_GONE, GO_ON };

// The window that asked may go while a question is open.
using parent_t = ktl::weak<>;

// Logs, shows and returns in one step, so that callers can write `return refuse(...)`. Unless told
// otherwise the request counts as cancelled.
int refuse(const parent_t &parent, cstr text, int result = FINALIZE_REQUEST_CANCELLED) {
    LogPrint(1, "_tvk_finalize_job: ERROR %s\n", text.c_str());
    tvk_status_msg(parent.get(), icon_get("dlg_error"), text);
    return result;
}

// `translated` has one "%s".
std::string with_path(const std::string &translated, cstr path) {
    return ktl::format(translated.c_str(), path.c_str());
}

job_summary_t summary_of(cstr ktl_job) {
    return job_summary_read(ktl_job, ktl::job_capture_path(ktl_job), JOB_VERSION_CURRENT);
}

// A job that no other program can open as long as this lives.
struct held_job {
    // The lock needs the capture path, so `about` has to stay declared before `lock`: members are
    // initialized in the order of their declaration, not in that of this list.
    explicit held_job(cstr ktl_job) : about(summary_of(ktl_job)), lock(img_list_lock(about.capture_path)) {
        extent = ktl::job_extent_of(about.job_id, about.capture_path);
    }
    // A locked job whose status is FINALIZE_RUNNING does not count as open elsewhere, because then
    // the lock is put down to the run itself.
    bool is_open_elsewhere() const {
        return lock->error == LOCK_ERR_LOCKED && finalize_get_status(about.job_id) != FINALIZE_RUNNING;
    }

    // In a copied home the jobs still name the pages of the original.
    bool lies_elsewhere() const {
        // Asked just for jobs whose folder would go with them; for the others the place of the
        // pages does not matter here.
        return extent == ktl::job_extent::folder && !tvk_lies_in(about.capture_path, KTL_ENV->home);
    }

    std::string name() const { return about.name.empty() ? about.job_id : about.name; }

    job_summary_t about;
    std::unique_ptr<tvk_lock_t> lock;
    ktl::job_extent extent; // what the operator is told holds, though the disk may come back meanwhile
};

// What `look` finds out about `path`. Its server may have to wake up first, so only the operator ends the
// wait, and then there is no result. `look` has to own all that it uses.
template <class F>
std::optional<std::invoke_result_t<F>> ask_server(const parent_t &parent, const std::string &path, F look) {
    auto answer = ktl::run_aside(std::move(look));
    auto is_done = [&] { return ktl::is_done(answer); };
    // Waits in three stages: 20 ms without the main loop, up to a second with it, then behind a
    // box the operator can leave. A local disk that answers in 5 ms shows nothing; a server that
    // takes 3 seconds brings up the box after about one.
    if (ktl::is_done(answer, std::chrono::milliseconds(20))
        || ktl::wait_beside_main_loop(is_done, std::chrono::seconds(1))
        || ktl::wait_with_box(
            parent.get(),
            lingo_sym_get_str({{"PATH", path}}, "finalize",
                              "Waiting for the server of %PATH%, which does not answer yet."),
            is_done))
        return answer.get();
    // The look may still be running at this point, which is why it must not refer to anything of
    // the caller.
    return std::nullopt;
}

struct page_count {
    int all = 0, marked = 0;
};

// For whoever holds the job.
page_count count_pages(const job_summary_t &job) {
    // The number from the summary stands when there is no file list or its pages cannot be read;
    // `marked` is then 0.
    page_count count{.all = job.images};
    const std::string file = gen_path({job.capture_path, "file-list"});
    std::unique_ptr<file_list_t> list = tvk_exists(file) ? img_list_open(file) : nullptr;
    if (auto pages = list ? img_list_get_pages(*list) : std::nullopt) {
        count.all = int(pages->size());
        for (const img_list_page_t &page : *pages)
            count.marked += (page.entry.uflags & IMG_UFLAG_MARKED) != 0;
    }
    return count;
}

constexpr std::size_t most_listed = 10;

// The first few of many.
std::string listed(const std::vector<std::string> &names, cstr separator) {
    std::string list;
    // Goes one step past the limit to add the dots. Ten names are listed in full; eleven or more
    // give the first ten and "...".
    for (std::size_t i = 0; i < names.size() && i <= most_listed; i++)
        list.append(i ? separator.c_str() : "").append(i < most_listed ? names[i] : "...");
    return list;
}

// `shown` is the state of the file that the operator gives away; empty without one.
int check_trace_file(const parent_t &parent, const std::string &file, std::string &shown,
                     finalize_ticket_t &ticket) {
    if (file.empty())
        return FINALIZE_REQUEST_OK;
    // Copies the string although `file` is a reference, so the look owns it. The moment is taken
    // before the stamp: a change between the two then counts as later than the moment.
    const auto found = ask_server(parent, file, [=] {
        // A bare file name has no folder part and is looked up in the current one.
        const std::int64_t moment = finalize_moment(tvk_split_path(file).value_or("."));
        return std::pair(moment, ktl::finalize::file_stamp(file));
    });
    if (!found)
        return FINALIZE_REQUEST_CANCELLED;
    std::tie(ticket.shown.trace_moment, shown) = *found;
    // An empty stamp means that there is no such file, and nothing is asked.
    if (shown.empty())
        return FINALIZE_REQUEST_OK;
    std::string question =
        with_path(lingo_get_string_fmt("message;formater=%s;", "finalize", "Trace log file %s exist."), file);
    int choice = tvk_status_ask(parent.get(), icon_get("dlg_ask"), question,
                                {{lingo_get_string("finalize", "Delete"), DELETE},
                                 {lingo_get_string("finalize", "Edit"), EDIT},
                                 {lingo_get_string("finalize", "Cancel"), CANCEL}},
                                CANCEL);
    // Delete is no more than consent here. The file goes at the end of check_job(), so a later
    // Cancel leaves it untouched.
    return choice == DELETE ? FINALIZE_REQUEST_OK
           : choice == EDIT ? FINALIZE_REQUEST_EDIT
                            : FINALIZE_REQUEST_CANCELLED;
}

// Not one that somebody has written since.
int delete_trace_file(const parent_t &parent, const std::string &file, const std::string &shown) {
    // Compares the stamp again right before deleting. If the file has changed or gone since the
    // question, it is not deleted and the operator gets the error.
    const auto is_deleted = ask_server(
        parent, file, [=] { return ktl::finalize::file_stamp(file) == shown && tvk_unlink(file) == 0; });
    return !is_deleted   ? FINALIZE_REQUEST_CANCELLED
           : *is_deleted ? FINALIZE_REQUEST_OK
                         : refuse(parent, with_path(lingo_get_string_fmt("message;formater=%s;", "finalize",
                                                                         "Error delete %s."),
                                                    file));
}

// Without an answer of the server the operator knows already.
int make_folder(const parent_t &parent, const std::string &path, const std::string &error) {
    const auto result = ask_server(parent, path, [=] { return ktl::make_shared_folder(path); });
    // Three outcomes: no answer cancels without another message, a failed creation shows `error`,
    // and success lets the checks go on.
    return !result ? FINALIZE_REQUEST_CANCELLED : *result != 0 ? refuse(parent, error) : FINALIZE_REQUEST_OK;
}

int make_image_folder(const parent_t &parent, const std::string &path) {
    return make_folder(
        parent, path,
        lingo_sym_get_str({{"IMAGE_PATH", path}}, "finalize", "Error create image path %IMAGE_PATH%"));
}

// Whether the place of the last of these folders is there. Without its disk or share the books would go into
// a folder of the same name on this computer.
int check_place(const parent_t &parent, const std::string &capture_path,
                const std::vector<std::string> &folders) {
    // The lambda copies the path and the whole list, because it may outlast this call.
    const auto found = ask_server(parent, folders.back(), [=] {
        return std::pair(finalize_missing_mount(folders.back(), folders.size() == 1),
                         finalize_missing_folder(capture_path, folders));
    });
    if (!found)
        return FINALIZE_REQUEST_CANCELLED;
    const auto &[mount, missing] = *found;
    if (!mount.empty()) {
        const std::string question =
            lingo_sym_get_str({{"PATH", mount}}, "finalize",
                              "Nothing is mounted at %PATH% now. Is its disk or network share connected?");
        std::vector<ktl::ui_answer> answers = {
            {lingo_get_string("finalize", "Edit"), EDIT},
            {lingo_get_string("finalize", "It has gone for good"), HAS_GONE},
            {lingo_get_string("finalize", "Cancel"), CANCEL}};
        if (missing.empty()) // it lies inside: only a job with files for it waits, in the queue
            answers.insert(answers.begin(), {lingo_get_string("finalize", "Finalize"), GO_ON});
        const int choice = tvk_status_ask(parent.get(), icon_get("dlg_warning"), question, answers, CANCEL);
        if (choice == GO_ON)
            return FINALIZE_REQUEST_OK;
        if (choice != HAS_GONE)
            return choice == EDIT ? FINALIZE_REQUEST_EDIT : FINALIZE_REQUEST_CANCELLED;
        // Forgetting the mount does not make the folder exist. The second look may find it missing
        // and then offers to create it, or find another mount to ask about.
        finalize_forget_mount(mount); // for all jobs
        return check_place(parent, capture_path, folders);
    }
    if (missing.empty())
        return FINALIZE_REQUEST_OK;
    std::string question =
        lingo_sym_get_str({{"PATH", missing}}, "finalize",
                          "The finalize path %PATH% is missing. Is its disk or network share connected?");
    switch (tvk_status_ask(parent.get(), icon_get("dlg_warning"), question,
                           {{lingo_get_string("finalize", "Create it"), CREATE},
                            {lingo_get_string("finalize", "Edit"), EDIT},
                            {lingo_get_string("finalize", "Cancel"), CANCEL}},
                           CANCEL)) {
    case CREATE:
        // Creates the folder that was reported missing, which need not be the output folder
        // itself.
        return make_image_folder(parent, missing);
    case EDIT:
        return FINALIZE_REQUEST_EDIT;
    }
    return FINALIZE_REQUEST_CANCELLED;
}

int check_places(const parent_t &parent, const finalize_ticket_t &ticket) {
    std::vector<std::string> asked;
    for (const std::string &folder : finalize_output_folders(ticket)) {
        // The list grows by one folder a round, and check_place() judges the last: for A and B it
        // gets {A}, then {A, B}. The first problem that is not settled ends the loop.
        asked.push_back(folder);
        if (int result = check_place(parent, ticket.capture_path, asked))
            return result;
    }
    return FINALIZE_REQUEST_OK;
}

std::string names_of(const std::vector<finalize_ticket_t> &jobs) {
    std::vector<std::string> names;
    for (const finalize_ticket_t &job : jobs)
        names.push_back(summary_of(job.ktl_job_file).name);
    return listed(names, ", ");
}

// check_folder() takes this apart by position. A field that is added, removed or moved here has to
// be changed in its structured binding too.
struct folder_state {
    int error;           // of its name
    std::int64_t moment; // first, so that what comes during the look counts as later
    std::vector<finalize_ticket_t> other_jobs;
    finalize_contents_t contents; // when they may be deleted
    bool has_files = false, may_delete = false;
};

folder_state look_at_folder(const std::string &path, bool holds_images, const finalize_ticket_t &ticket) {
    // The initializers run from top to bottom, so the moment is fixed before the other jobs and
    // the files are looked at.
    folder_state found{.error = finalize_check_finalize_path(ticket.capture_path, path),
                       .moment = finalize_moment(path),
                       .other_jobs = finalize_other_jobs_in(path, ticket.jobid),
                       .has_files = if_files_in_dir(tvk_real_folder(path)) != 0};
    // Delete is offered for images alone, and not while another queued job writes to the folder or
    // finalize_holds_all_books() is true for it.
    found.may_delete =
        holds_images && found.other_jobs.empty() && !finalize_holds_all_books(ticket.capture_path, path);
    // Counting is left out when Delete is not offered; `contents` then lists no files or folders.
    if (found.may_delete)
        found.contents = finalize_contents(path);
    return found;
}

// `holds_images` is false for a folder of texts, in which Delete would delete nothing.
int check_folder(const parent_t &parent, cstr path, bool holds_images, finalize_ticket_t &ticket) {
    // The path and the ticket are copied into the look, which may go on after the operator has
    // stopped waiting.
    const std::optional<folder_state> state = ask_server(parent, path.str(), [=, folder = path.str()] {
        return look_at_folder(folder, holds_images, ticket);
    });
    if (!state)
        return FINALIZE_REQUEST_CANCELLED;
    const auto &[error, moment, other_jobs, contents, has_files, may_delete] = *state;
    // A name that cannot be used sends the operator back to editing instead of just cancelling.
    if (error)
        return refuse(parent, ktl::format("%s %s", finalize_err_str(error), path.c_str()),
                      FINALIZE_REQUEST_EDIT);
    // Notes in the ticket which folder was looked at and when, before any answer is known. Images
    // and texts have separate fields, so the second check does not overwrite the first.
    finalize_shown_t &shown = ticket.shown;
    (holds_images ? shown.images : shown.texts) = path.str();
    (holds_images ? shown.images_moment : shown.texts_moment) = moment;
    if (holds_images)
        shown.files = contents.files;
    if (other_jobs.empty() && !has_files) {
        ticket.merge = FINALIZE_MERGE_ALL; // a job that is queued later may be the first to write there
        return FINALIZE_REQUEST_OK;
    }

    std::string question = with_path(
        lingo_get_string_fmt("message;single_line;formater=%s;", "finalize", "Directory %s exist."), path);
    if (!other_jobs.empty())
        question += '\n'
                    + lingo_sym_get_str({{"JOBS", names_of(other_jobs)}}, "finalize",
                                        "Other jobs in the queue write there too: %JOBS%");
    if (may_delete)
        question += '\n'
                    + lingo_sym_get_str({{"FILES", std::to_string(contents.files)}}, "finalize",
                                        "Delete removes all files in it: %FILES%");
    // Filled just when Delete is possible, so this warning cannot appear without that choice.
    if (!contents.folders.empty())
        question += '\n'
                    + lingo_sym_get_str({{"FOLDERS", listed(contents.folders, ", ")}}, "finalize",
                                        "Also those in its folders: %FOLDERS%");
    // With a selection of pages, overwriting replaces a whole book by a part of it, so the
    // question gives both numbers.
    if (holds_images && ticket.takes_marked_pages()) {
        const page_count pages = count_pages(summary_of(ticket.ktl_job_file));
        question +=
            '\n'
            + lingo_sym_get_str(
                {{"MARKED", std::to_string(pages.marked)}, {"PAGES", std::to_string(pages.all)}}, "finalize",
                "Only %MARKED% of %PAGES% pages are written, also into files that held the whole book.");
    }

    std::vector<ktl::ui_answer> answers;
    // Put in front when allowed. Without it the DELETE case below cannot be reached.
    if (may_delete)
        answers.push_back({lingo_get_string("finalize", "Delete"), DELETE});
    answers.insert(answers.end(), {{lingo_get_string("finalize", "Overwrite"), OVERWRITE},
                                   {lingo_get_string("finalize", "Merge"), MERGE},
                                   {lingo_get_string("finalize", "Edit"), EDIT},
                                   {lingo_get_string("finalize", "Cancel"), CANCEL}});
    // Overwrite changes nothing in the ticket: `merge` and `del_dst_dir` keep the values they came
    // with. Anything that is not listed cancels.
    switch (tvk_status_ask(parent.get(), icon_get("dlg_ask"), question, answers, CANCEL)) {
    case DELETE:
        ticket.del_dst_dir = 1;
        return FINALIZE_REQUEST_OK;
    case MERGE:
        ticket.merge = FINALIZE_MERGE_ALL;
        return FINALIZE_REQUEST_OK;
    case OVERWRITE:
        return FINALIZE_REQUEST_OK;
    case EDIT:
        return FINALIZE_REQUEST_EDIT;
    }
    return FINALIZE_REQUEST_CANCELLED;
}

int check_text_folder(const parent_t &parent, const std::string &texts, const std::string &images,
                      finalize_ticket_t &ticket) {
    // Compares the files on the disk and not the spelling, since two different paths may lead to
    // one folder. That can need the server too.
    const auto place = ask_server(
        parent, texts, [=] { return std::pair(tvk_same_file(texts, images), tvk_lies_in(texts, images)); });
    if (!place)
        return FINALIZE_REQUEST_CANCELLED;
    // If the images are in /a and the texts in /a/txt, Delete for /a covers both, and no second
    // question comes. With Overwrite or Merge the folder of the texts is still asked about.
    if (const auto [is_same, lies_in] = *place; is_same || (ticket.del_dst_dir && lies_in))
        return FINALIZE_REQUEST_OK; // it goes with the images
    // An answer about the texts must not empty or open the folder of the images.
    finalize_ticket_t for_texts = ticket;
    for_texts.merge = 0;
    if (int result = check_folder(parent, texts, false, for_texts))
        return result;
    // The two answers are handed over separately. Overwrite for the images and Merge for the texts
    // give 0 and FINALIZE_MERGE_ALL, so the images are not merged by the answer about the texts.
    ticket.merge_only(ticket.merge, for_texts.merge);
    // The copy began with what was noted about the images, so taking it over keeps that and adds
    // the texts.
    ticket.shown = for_texts.shown;
    return FINALIZE_REQUEST_OK;
}

int check_folders(const parent_t &parent, const finalize_outputs_t &outputs, finalize_ticket_t &ticket) {
    const std::string &images = *outputs.image_path, &trace = outputs.trace_path, &texts = outputs.text_path;
    // The order matters: first that the disks are there, then what may happen to existing files,
    // and just then the folder is made. Made earlier, it could land below an unmounted place, or
    // remain after a Cancel.
    if (int result = check_places(parent, ticket))
        return result;
    if (int result = finalize_check_helper(parent.get(), images, ticket))
        return result;
    if (int result = make_image_folder(parent, images))
        return result;
    if (int result = trace.empty() ? FINALIZE_REQUEST_OK
                                   : make_folder(parent, trace,
                                                 lingo_sym_get_str({{"INDEX_PATH", trace}}, "finalize",
                                                                   "Error create index path %INDEX_PATH%")))
        return result;
    // Equal strings need no look at the disk. Different spellings of the same folder are caught in
    // check_text_folder().
    if (texts.empty() || texts == images)
        return FINALIZE_REQUEST_OK;
    if (int result = check_text_folder(parent, texts, images, ticket))
        return result;
    return make_folder(
        parent, texts,
        lingo_sym_get_str({{"TEXT_PATH", texts}}, "finalize", "Error create text path %TEXT_PATH%"));
}

bool has_batch_script(cstr job_files) {
    std::shared_ptr<ktl_cfg_t> settings = ktl_cfg_open_read(gen_path({job_files, "ktl-finalize"}));
    return settings && !ktl_cfg_id_get_str(&settings->item, "Finalize.FinalizeBatch", "").empty();
}

int check_job(const parent_t &parent, finalize_ticket_t &ticket) {
    LogPrint(1, "_tvk_finalize_job: check existenz\n");
    LogPrint(1, "finalize_check: entry\n");
    std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(ticket.capture_path);
    std::optional<finalize_outputs_t> outputs = finalize_get_outputs(ticket.capture_path);
    if (!outputs)
        return refuse(parent, lingo_get_string("finalize", "Error init name script"));
    // Texts alone are not enough here: a job that is deleted afterwards must have an output
    // format, or its pages would be lost.
    if (!outputs->has_formats && ticket.delete_job == FINALIZE_THEN_DELETE)
        return refuse(
            parent, lingo_get_string("finalize", "No output format is switched on. The job is not deleted."),
            FINALIZE_REQUEST_EDIT);
    // A batch script counts as output, so a job without formats and texts may still run if it has
    // one.
    if (!outputs->has_formats && !outputs->has_texts && !has_batch_script(*job_files))
        return refuse(
            parent,
            lingo_get_string("finalize", "No output format is switched on. No file would be written."),
            FINALIZE_REQUEST_EDIT);
    if ((outputs->needs_ocr && check_tesseract(parent.get(), false))
        || (outputs->needs_mpage_ocr && check_tesseract(parent.get(), true))) {
        LogPrint(1, "finalize_check: INFO option missed\n");
        return FINALIZE_REQUEST_CANCELLED;
    }
    if (!outputs->image_path)
        return refuse(parent, lingo_get_string("finalize", "Error init name script: No image path function"));
    if (outputs->image_path->empty())
        return refuse(parent, lingo_get_string("finalize", "Error init name script: No image path"));
    // Stays empty when there is no trace file, and tells the last step whether there is one to
    // delete.
    std::string trace_log;
    if (int result = check_trace_file(parent, outputs->trace_file, trace_log, ticket))
        return result;
    if (int result = check_folders(parent, *outputs, ticket))
        return result;
    if (!finalize_confirm_signing(parent.get(), *job_files))
        return FINALIZE_REQUEST_CANCELLED;
    // The one file that is deleted already during the checks, so it comes last: every question
    // before it can still end the request without a loss.
    return trace_log.empty() ? FINALIZE_REQUEST_OK
                             : delete_trace_file(parent, outputs->trace_file, trace_log);
}

// A server that does not answer is no reason to refuse the job, which then waits in the queue.
// Without a question only for a job that is kept: its pages are not lost in a folder that a disk or share
// hides once it is connected. A run does not make the path.
void make_finalize_paths(const finalize_ticket_t &ticket) {
    const auto are_made =
        ktl::ask_beside_main_loop([capture = ticket.capture_path, folders = finalize_output_folders(ticket)] {
            // A folder whose mount is missing counts as done, so nothing is made there and the
            // next one is still tried. The first real failure ends the round.
            return std::ranges::all_of(folders, [&](const std::string &folder) {
                return !finalize_missing_mount(folder).empty()
                       || ktl::make_shared_folder(finalize_path_above(capture, folder)) == 0;
            });
        });
    // No answer and a failed creation are treated alike: they are logged, and the job is submitted
    // all the same.
    if (!are_made.value_or(false))
        LogPrint(1, "_tvk_finalize_job: ERROR create the finalize path\n");
}

// `lock` is that of the job, which nobody can then have opened or renamed since the operator agreed.
int submit(const parent_t &parent, const finalize_ticket_t &ticket, std::unique_ptr<tvk_lock_t> lock) {
    switch (finalize_submit(ticket)) {
    // Not an error: the operator is told, and the result is FINALIZE_REQUEST_OK.
    case finalize_submitted::already_queued:
        tvk_status_msg(parent.get(), icon_get("dlg_info"),
                       lingo_get_string("finalize", "INFO: finalize job exist"));
        break;
    case finalize_submitted::not_written:
        return refuse(parent, lingo_get_string("finalize", "ERROR: open finalize tmp file"));
    case finalize_submitted::not_renamed:
        return refuse(parent, lingo_get_string("finalize", "ERROR: open finalize file"),
                      FINALIZE_REQUEST_REFUSED);
    case finalize_submitted::queued:
        lock.reset(); // the worker needs it
        // If this program has no queue window, the ticket is written and nothing is started from
        // here.
        if (GtkWidget *queue = finalize_get_widget()) {
            tvk_finalize_add_own_job(queue, ticket.jobid);
            tvk_finalize_check_new_jobs(queue);
            tvk_finalize_start_jobs(queue);
        }
    }
    return FINALIZE_REQUEST_OK;
}

// `names` are those of the jobs where there are several to choose from.
int refuse_open_elsewhere(const parent_t &parent, const std::string &names = "") {
    const std::string text = lingo_get_string("img_mng", "ERROR: This job is open in another program");
    return refuse(parent, names.empty() ? text : text + '\n' + names);
}

// Takes a job off the list whose pages are not there, or lie in a folder that stays.
int unlist(const parent_t &parent, const held_job &job) {
    const std::string &file = job.about.job_file;
    // The pages have turned up in another folder since the job was read, so its entry is needed
    // after all and stays.
    if (ktl::was_found_elsewhere(file, job.about.capture_path))
        return refuse(parent, lingo_sym_get_str(
                                  {{"JOB", job.name()}, {"FOLDER", ktl::job_capture_path(file).value_or("")}},
                                  "finalize", "%JOB% stays: its pages have been found in %FOLDER%"));
    // Removes the job file alone; the pages, wherever they are, are not touched.
    return tvk_unlink(file) == 0
               ? FINALIZE_REQUEST_OK
               : refuse(parent, with_path(lingo_get_string_fmt("message;formater=%s;", "finalize",
                                                               "Error delete %s."),
                                          file));
}

// The job is closed in this program.
int request(const parent_t &parent, held_job job, finalize_ticket_t ticket, bool debug) {
    // Refers to the field in this function's own ticket, so it stays valid when `job` gives up its
    // lock.
    const std::string &ktl_job = ticket.ktl_job_file = job.about.job_file;
    if (tvk_access(ktl_job, R_OK) != 0 || ktl_sym_open(ktl_job, 255)->error)
        return refuse(parent, lingo_get_string("finalize", "Error open job file"));
    ticket.jobid = job.about.job_id;
    if (ticket.jobid.empty())
        return refuse(parent, lingo_get_string("finalize", "Error get job id"));
    ticket.capture_path = job.about.capture_path;
    // The questions about a job that is being finalized would be about the files it is just making.
    bool is_queued = finalize_get_status(ticket.jobid) == FINALIZE_RUNNING;
    // Has to come before the test for an empty capture path, since a job without one must still be
    // removable from the list.
    if (!is_queued && ticket.delete_job == FINALIZE_ONLY_DELETE && job.extent != ktl::job_extent::folder)
        return unlist(parent, job);
    if (ticket.capture_path.empty())
        return refuse(parent, lingo_get_string("finalize", "Error get JOB_PATH"));

    // A debug run is not asked and starts with the deletion switched on. For the others it starts
    // switched off, and the answer Delete in check_folder() turns it on.
    ticket.del_dst_dir = debug;
    if (job.is_open_elsewhere())
        return refuse_open_elsewhere(parent);
    // A running job and a mere deletion need no questions about output, so they go straight to the
    // queue.
    if (is_queued || ticket.delete_job == FINALIZE_ONLY_DELETE)
        return submit(parent, ticket, std::move(job.lock));
    // These three ways skip check_job() and all its questions. The paths are then made just for a
    // job that is kept; with FINALIZE_THEN_DELETE a missing folder is left missing.
    if (debug || ticket.merge || global_prop.no_ask) {
        if (ticket.delete_job == FINALIZE_KEEP_JOB)
            make_finalize_paths(ticket);
    } else if (int result = check_job(parent, ticket)) {
        return result;
    }
    return submit(parent, ticket, std::move(job.lock));
}

// What becomes of a job that is deleted, in the line of the question about it.
std::string fate_of(const held_job &job) {
    const job_summary_t &about = job.about;
    // Of one that is open elsewhere, what its last close has noted.
    const int pages = job.lock->error == LOCK_ERR_LOCKED ? about.images : count_pages(about).all;
    const lingo_sym_t facts = {
        {"JOB", job.name()}, {"PAGES", std::to_string(pages)}, {"FOLDER", about.capture_path}};
    // Tells what deletion takes away: a folder goes with its pages, a file leaves its folder
    // behind, and `away` leaves the switch for the text about pages that were not found.
    switch (job.extent) {
    case ktl::job_extent::folder:
        return job.lies_elsewhere()
                   ? lingo_sym_get_str(facts, "finalize", "%JOB%, pages: %PAGES% in %FOLDER%")
                   : lingo_sym_get_str(facts, "finalize", "%JOB%, pages: %PAGES%");
    case ktl::job_extent::file:
        return about.capture_path.empty()
                   ? about.job_id
                   : lingo_sym_get_str(facts, "finalize",
                                       "%JOB%, without the folder %FOLDER%, which may hold other files");
    case ktl::job_extent::away:
        break;
    }
    return lingo_sym_get_str(
        facts, "finalize",
        "%JOB%, pages not found. If they lie on a disk or share that is off, they stay there.");
}

// Names the jobs below the question.
bool confirms(const parent_t &parent, cstr question, const std::vector<held_job> &jobs, int preset) {
    std::vector<std::string> fates;
    // Jobs beyond the limit get an empty text instead of having their pages counted. Of 300 jobs
    // ten are read, and listed() sees from the length of the list that it has to add the dots.
    for (const held_job &job : jobs)
        fates.push_back(fates.size() < most_listed ? fate_of(job) : "");
    // One job with pages outside this home is enough to make No the preset, even if the caller
    // wanted Yes.
    if (std::ranges::any_of(jobs, &held_job::lies_elsewhere))
        preset = TVK_ANSWER_NO;
    return tvk_status_yes_no(parent.get(), icon_get("dlg_ask"), question.str() + '\n' + listed(fates, "\n"),
                             TVK_ANSWER_NO, preset)
           == TVK_ANSWER_YES;
}

// The right to finalize, and to delete if the request does, for the length of one request: somebody else may
// log in to lend them. The request stays that of the operator, whose name the files show on the screen.
class finalize_right {
public:
    finalize_right(GtkWidget *parent, bool offer_login, bool deletes) : parent_(parent) {
        // The right to delete is checked after the login, so it is that of the mode which the
        // login may have lent.
        granted_ = (offer_login ? modes_check_login(parent, "EnableFinalize") : modes_check("EnableFinalize"))
                   && (!deletes || modes_check("DeleteJob"));
        // Remembered so that the destructor can tell the lent mode from one that was set later.
        lent_mode_ = modes_get_mode();
        // A login changes the user as well. The operator's name is put back at once, while the
        // mode stays for the length of the request.
        if (modes_get_user() != user_)
            modes_set_user(user_);
        if (!granted_)
            refuse(parent_, lingo_get_string("finalize", "Finalize and Delete job is disabled"));
    }
    // Puts the old mode back if the login had changed it and both mode and user are still as the
    // constructor left them.
    ~finalize_right() {
        // Unless somebody has logged in meanwhile.
        if (lent_mode_ != mode_ && modes_get_mode() == lent_mode_ && modes_get_user() == user_)
            modes_set_mode(mode_);
    }
    explicit operator bool() const { return granted_; }
    const parent_t &parent() const { return parent_; }

private:
    // These two are initialized before the body of the constructor runs, so they hold the state
    // from before any login.
    const mask_t mode_ = modes_get_mode();
    const std::string user_ = modes_get_user();
    mask_t lent_mode_;
    parent_t parent_;
    bool granted_;
};

int request_with_login(GtkWidget *parent, cstr ktl_job, const finalize_ticket_t &ticket, bool debug) {
    // A named object, so the lent mode lasts until request() has returned. The job is opened and
    // locked just when the right has been granted.
    finalize_right right(parent, true, ticket.delete_job == FINALIZE_ONLY_DELETE);
    return right ? request(right.parent(), held_job(ktl_job), ticket, debug) : FINALIZE_REQUEST_REFUSED;
}

// For as long as it lives: a held job is an open file, and hundreds may be deleted at once.
class many_files {
public:
    many_files() {
        ::getrlimit(RLIMIT_NOFILE, &usual_);
        // Raises the soft limit to the hard one, which a process may do without special rights.
        const rlimit most{usual_.rlim_max, usual_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &most);
    }
    ~many_files() { ::setrlimit(RLIMIT_NOFILE, &usual_); }

private:
    rlimit usual_{};
};

// What the operator agrees to is what goes: nobody can add a page to a job while he is asked about it.
int delete_after_question(const parent_t &parent, cstr question, const std::vector<std::string> &ktl_jobs) {
    // Declared before `jobs` and so destroyed after them: the usual limit returns once the held
    // jobs are closed.
    const many_files limit;
    std::vector<held_job> jobs;
    std::vector<std::string> open_elsewhere;
    // Stays true while each held job has the status FINALIZE_READY. A single one that has not
    // makes No the preset of the question.
    bool finalized = true;
    for (const std::string &ktl_job : ktl_jobs) {
        held_job job(ktl_job);
        // Such jobs are named in one message and left out; the rest can still be deleted.
        if (job.is_open_elsewhere()) {
            open_elsewhere.push_back(job.name());
            continue;
        }
        finalized = finalized && finalize_get_status(job.about.job_id) == FINALIZE_READY;
        jobs.push_back(std::move(job));
    }
    // Jobs that were left out set an error that remains, even if all the others are deleted.
    int result = FINALIZE_REQUEST_OK;
    if (!open_elsewhere.empty())
        result = refuse_open_elsewhere(parent, listed(open_elsewhere, "\n"));
    if (jobs.empty())
        return result;
    if (!confirms(parent, question, jobs, finalized ? TVK_ANSWER_YES : TVK_ANSWER_NO))
        return FINALIZE_REQUEST_REFUSED;
    // A failure does not stop the loop, and the last error is returned. Each job is moved into its
    // request, which then releases its lock.
    for (held_job &job : jobs)
        if (int error = request(parent, std::move(job), {.delete_job = FINALIZE_ONLY_DELETE}, false))
            result = error;
    return result;
}

} // namespace

int tvk_finalize_job(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags}, debug);
}

int tvk_finalize_marked_images(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags, .selection = FINALIZE_MARKED_IMAGES}, debug);
}

int tvk_finalize_marked_images_normal(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags, .selection = FINALIZE_MARKED_IMAGES_NORMAL},
                              debug);
}

int tvk_finalize_without_placeholder(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags, .selection = FINALIZE_WITHOUT_PLACEHOLDER},
                              debug);
}

// Because `merge` is set, request() skips the questions about existing files.
int tvk_finalize_job_merge(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags, .merge = FINALIZE_MERGE_ALL}, debug);
}

// Deletes without a question of its own, apart from the login that may be offered;
// tvk_delete_job() is the one that asks.
int tvk_delete_job2(GtkWidget *parent, cstr ktl_job) {
    return request_with_login(parent, ktl_job, {.delete_job = FINALIZE_ONLY_DELETE}, false);
}

int tvk_finalize_delete_job(GtkWidget *parent, cstr ktl_job, int flags) {
    // With `no_ask` no login is offered, and the rights of the current mode have to suffice. Both
    // finalizing and deleting must be allowed.
    finalize_right right(parent, !global_prop.no_ask, true);
    if (!right)
        return FINALIZE_REQUEST_REFUSED;
    // A list of one, since confirms() takes a list. The job is held before the question, so what
    // the operator reads cannot change while he decides.
    std::vector<held_job> job;
    job.emplace_back(ktl_job);
    if (job[0].is_open_elsewhere())
        return refuse_open_elsewhere(right.parent());
    if (!global_prop.no_ask
        && !confirms(right.parent(), lingo_get_string("finalize", "Finalize and delete job? Y/N"), job,
                     TVK_ANSWER_YES))
        return FINALIZE_REQUEST_CANCELLED;
    return request(right.parent(), std::move(job[0]), {.flags = flags, .delete_job = FINALIZE_THEN_DELETE},
                   false);
}

int tvk_delete_job(GtkWidget *parent, cstr ktl_job) {
    // Offers no login, unlike tvk_delete_jobs(): without the rights of the current mode the
    // request is refused.
    finalize_right right(parent, false, true);
    return right ? delete_after_question(right.parent(), lingo_get_string("finalize", "Delete job? Y/N"),
                                         {ktl_job.str()})
                 : FINALIZE_REQUEST_REFUSED;
}

int tvk_delete_jobs(GtkWidget *parent, const std::vector<std::string> &ktl_jobs) {
    finalize_right right(parent, true, true);
    return right ? delete_after_question(
               right.parent(), lingo_get_string("job_browser", "Delete selected job/s? Y/N"), ktl_jobs)
                 : FINALIZE_REQUEST_REFUSED;
}

int finalize_check_helper(GtkWidget *parent, cstr path, finalize_ticket_t &ticket) {
    // Always treats the path as a folder of images, so Delete can be among the choices. The answer
    // ends up in the caller's ticket.
    return check_folder(parent_t(parent), path, true, ticket);
}
