#include "gui/queue/request.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/destination.h"
#include "finalize/job_script.h"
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

namespace {

enum answer : int { DELETE = 1, OVERWRITE, MERGE, EDIT, CANCEL, CREATE };

// The window that asked may go while a question is open.
using parent_t = ktl::weak<>;

int refuse(const parent_t &parent, cstr text, int result = FINALIZE_REQUEST_CANCELLED) {
    LogPrint(1, "_tvk_finalize_job: ERROR %s\n", text.c_str());
    tvk_status_msg(parent.get(), icon_get("dlg_error"), text);
    return result;
}

// `translated` has one "%s".
std::string with_path(const std::string &translated, cstr path) {
    return ktl::format(translated.c_str(), path.c_str());
}

struct page_count {
    int all = 0, marked = 0;
};

// Of a job that no other program has open; else what its last close has noted.
page_count count_pages(const job_summary_t &job) {
    page_count count{.all = job.images};
    if (!tvk_exists(job.capture_path))
        return count;
    const std::unique_ptr<tvk_lock_t> lock = img_list_lock(job.capture_path);
    std::unique_ptr<file_list_t> list =
        lock->error == LOCK_ERR_LOCKED ? nullptr : img_list_open(gen_path({job.capture_path, "file-list"}));
    if (auto pages = list ? img_list_get_pages(*list) : std::nullopt) {
        count.all = int(pages->size());
        for (const img_list_page_t &page : *pages)
            count.marked += (page.entry.uflags & IMG_UFLAG_MARKED) != 0;
    }
    return count;
}

job_summary_t summary_of(cstr ktl_job) {
    return job_summary_read(ktl_job, ktl::job_capture_path(ktl_job), JOB_VERSION_CURRENT);
}

constexpr std::size_t most_listed = 10;

// The first few of many.
std::string listed(const std::vector<std::string> &names, cstr separator) {
    std::string list;
    for (std::size_t i = 0; i < names.size() && i <= most_listed; i++)
        list.append(i ? separator.c_str() : "").append(i < most_listed ? names[i] : "...");
    return list;
}

int check_trace_file(const parent_t &parent, const std::string &file) {
    if (file.empty() || !tvk_exists(file))
        return FINALIZE_REQUEST_OK;
    std::string question =
        with_path(lingo_get_string_fmt("message;formater=%s;", "finalize", "Trace log file %s exist."), file);
    int choice = tvk_status_ask(parent.get(), icon_get("dlg_ask"), question,
                                {{lingo_get_string("finalize", "Delete"), DELETE},
                                 {lingo_get_string("finalize", "Edit"), EDIT},
                                 {lingo_get_string("finalize", "Cancel"), CANCEL}},
                                CANCEL);
    if (choice != DELETE)
        return choice == EDIT ? FINALIZE_REQUEST_EDIT : FINALIZE_REQUEST_CANCELLED;
    if (tvk_unlink(file) != 0)
        return refuse(
            parent,
            with_path(lingo_get_string_fmt("message;formater=%s;", "finalize", "Error delete %s."), file));
    return FINALIZE_REQUEST_OK;
}

// Without its disk or share the books would go into a folder of the same name on this computer.
int check_finalize_path(const parent_t &parent, const std::string &path) {
    if (path.empty() || tvk_exists(path))
        return FINALIZE_REQUEST_OK;
    std::string question =
        lingo_sym_get_str({{"PATH", path}}, "finalize",
                          "The finalize path %PATH% is missing. Is its disk or network share connected?");
    switch (tvk_status_ask(parent.get(), icon_get("dlg_warning"), question,
                           {{lingo_get_string("finalize", "Create it"), CREATE},
                            {lingo_get_string("finalize", "Edit"), EDIT},
                            {lingo_get_string("finalize", "Cancel"), CANCEL}},
                           CANCEL)) {
    case CREATE:
        return FINALIZE_REQUEST_OK;
    case EDIT:
        return FINALIZE_REQUEST_EDIT;
    }
    return FINALIZE_REQUEST_CANCELLED;
}

std::string names_of(const std::vector<finalize_ticket_t> &jobs) {
    std::vector<std::string> names;
    for (const finalize_ticket_t &job : jobs)
        names.push_back(summary_of(job.ktl_job_file).name);
    return listed(names, ", ");
}

// `holds_images` is false for a folder of texts, in which Delete would delete nothing.
int check_folder(const parent_t &parent, cstr path, bool holds_images, finalize_ticket_t &ticket) {
    if (int error = finalize_check_finalize_path(path))
        return refuse(parent, ktl::format("%s %s", finalize_err_str(error), path.c_str()),
                      FINALIZE_REQUEST_EDIT);
    std::vector<finalize_ticket_t> other_jobs;
    finalize_contents_t contents;
    bool may_delete = false;
    ktl::run_beside_main_loop([&] {
        other_jobs = finalize_other_jobs_in(path, ticket.jobid);
        may_delete =
            holds_images && other_jobs.empty() && !finalize_holds_all_books(ticket.capture_path, path);
        if (may_delete)
            contents = finalize_contents(path);
    });
    if (other_jobs.empty() && !if_files_in_dir(finalize_real_folder(path))) {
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
    if (!contents.folders.empty())
        question += '\n'
                    + lingo_sym_get_str({{"FOLDERS", listed(contents.folders, ", ")}}, "finalize",
                                        "Also those in its folders: %FOLDERS%");
    if (holds_images
        && (ticket.selection == FINALIZE_MARKED_IMAGES
            || ticket.selection == FINALIZE_MARKED_IMAGES_NORMAL)) {
        const page_count pages = count_pages(summary_of(ticket.ktl_job_file));
        question +=
            '\n'
            + lingo_sym_get_str(
                {{"MARKED", std::to_string(pages.marked)}, {"PAGES", std::to_string(pages.all)}}, "finalize",
                "Only %MARKED% of %PAGES% pages are written, also into files that held the whole book.");
    }

    std::vector<ktl::ui_answer> answers;
    if (may_delete)
        answers.push_back({lingo_get_string("finalize", "Delete"), DELETE});
    if (other_jobs.empty())
        answers.push_back({lingo_get_string("finalize", "Overwrite"), OVERWRITE});
    answers.insert(answers.end(), {{lingo_get_string("finalize", "Merge"), MERGE},
                                   {lingo_get_string("finalize", "Edit"), EDIT},
                                   {lingo_get_string("finalize", "Cancel"), CANCEL}});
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
    if (ticket.del_dst_dir && finalize_lies_in(texts, images))
        return FINALIZE_REQUEST_OK; // it goes with the images
    // An answer about the texts must not empty or open the folder of the images.
    finalize_ticket_t for_texts = ticket;
    for_texts.merge = 0;
    if (int result = check_folder(parent, texts, false, for_texts))
        return result;
    if (ticket.merge != for_texts.merge)
        ticket.merge = ticket.merge ? FINALIZE_MERGE_IMAGES : FINALIZE_MERGE_TEXTS;
    return FINALIZE_REQUEST_OK;
}

int check_folders(const parent_t &parent, const finalize_outputs_t &outputs, finalize_ticket_t &ticket) {
    const std::string &images = *outputs.image_path, &trace = outputs.trace_path, &texts = outputs.text_path;
    if (int result = finalize_check_helper(parent.get(), images, ticket))
        return result;
    if (cre_dir(nullptr, images) != 0)
        return refuse(parent, lingo_sym_get_str({{"IMAGE_PATH", images}}, "finalize",
                                                "Error create image path %IMAGE_PATH%"));
    if (!trace.empty() && cre_dir(nullptr, trace) != 0)
        return refuse(parent, lingo_sym_get_str({{"INDEX_PATH", trace}}, "finalize",
                                                "Error create index path %INDEX_PATH%"));
    if (texts.empty() || ktl::equal_ignoring_case(texts, images))
        return FINALIZE_REQUEST_OK;
    if (int result = check_text_folder(parent, texts, images, ticket))
        return result;
    if (cre_dir(nullptr, texts) != 0)
        return refuse(parent, lingo_sym_get_str({{"TEXT_PATH", texts}}, "finalize",
                                                "Error create text path %TEXT_PATH%"));
    return FINALIZE_REQUEST_OK;
}

bool has_batch_script(cstr job_files) {
    std::shared_ptr<ktl_cfg_t> settings = ktl_cfg_open_read(gen_path({job_files, "ktl-finalize"}));
    return settings && !ktl_cfg_id_get_str(&settings->item, "Finalize.FinalizeBatch", "").empty();
}

int check_job(const parent_t &parent, finalize_ticket_t &ticket) {
    LogPrint(1, "_tvk_finalize_job: check existenz\n");
    LogPrint(1, "finalize_check: entry\n");
    std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(ticket.capture_path);
    std::optional<finalize_outputs_t> outputs =
        job_files ? finalize_get_outputs(ticket.capture_path, *job_files) : std::nullopt;
    if (!outputs)
        return refuse(parent, lingo_get_string("finalize", "Error init name script"));
    if (!outputs->has_formats && ticket.delete_job == FINALIZE_THEN_DELETE)
        return refuse(
            parent, lingo_get_string("finalize", "No output format is switched on. The job is not deleted."),
            FINALIZE_REQUEST_EDIT);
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
    if (int result = check_trace_file(parent, outputs->trace_file))
        return result;
    if (int result = check_folders(parent, *outputs, ticket))
        return result;
    return finalize_confirm_signing(parent.get(), *job_files) ? FINALIZE_REQUEST_OK
                                                              : FINALIZE_REQUEST_CANCELLED;
}

// Without a question only for a job that is kept: its pages are not lost in a folder that a disk or share
// hides once it is connected. A run does not make the path.
void make_finalize_path(const finalize_ticket_t &ticket) {
    std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(ticket.capture_path);
    std::optional<finalize_outputs_t> outputs =
        job_files ? finalize_get_outputs(ticket.capture_path, *job_files) : std::nullopt;
    std::string path = outputs ? finalize_path_above(ticket.capture_path, outputs->image_path) : "";
    if (!path.empty() && cre_dir(nullptr, path) != 0)
        LogPrint(1, "_tvk_finalize_job: ERROR create >%s<\n", path.c_str());
}

int submit(const parent_t &parent, const finalize_ticket_t &ticket) {
    switch (finalize_submit(ticket)) {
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
        if (GtkWidget *queue = finalize_get_widget()) {
            tvk_finalize_check_new_jobs(queue);
            tvk_finalize_start_jobs(queue);
        }
    }
    return FINALIZE_REQUEST_OK;
}

// The caller has closed it in this program.
bool is_open_elsewhere(cstr capture_path) {
    return tvk_exists(capture_path) && img_list_lock(capture_path)->error == LOCK_ERR_LOCKED;
}

int request(const parent_t &parent, cstr ktl_job, finalize_ticket_t ticket, bool debug) {
    ticket.ktl_job_file = ktl_job.str();
    if (tvk_access(ktl_job, R_OK) != 0 || ktl_sym_open(ktl_job, 255)->error)
        return refuse(parent, lingo_get_string("finalize", "Error open job file"));
    ticket.capture_path = ktl::job_capture_path(ktl_job).value_or("");
    if (ticket.capture_path.empty())
        return refuse(parent, lingo_get_string("finalize", "Error get JOB_PATH"));
    ticket.jobid = ktl_job_split_job_id(ktl_job).value_or("");
    if (ticket.jobid.empty())
        return refuse(parent, lingo_get_string("finalize", "Error get job id"));

    ticket.del_dst_dir = debug;
    // The questions about a job that is being finalized would be about the files it is just making.
    bool is_queued = finalize_get_status(ticket.jobid) == FINALIZE_RUNNING;
    if (!is_queued && is_open_elsewhere(ticket.capture_path))
        return refuse(parent, lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    if (is_queued || ticket.delete_job == FINALIZE_ONLY_DELETE)
        return submit(parent, ticket);
    if (debug || ticket.merge || global_prop.no_ask) {
        if (ticket.delete_job == FINALIZE_KEEP_JOB)
            make_finalize_path(ticket);
    } else if (int result = check_job(parent, ticket)) {
        return result;
    }
    return submit(parent, ticket);
}

// Names the jobs below the question.
bool confirms(const parent_t &parent, cstr question, const std::vector<std::string> &ktl_jobs, int preset) {
    std::vector<std::string> names;
    for (const std::string &ktl_job : ktl_jobs) {
        if (names.size() > most_listed)
            break;
        const job_summary_t job = summary_of(ktl_job);
        const lingo_sym_t about = {{"JOB", job.name.empty() ? job.job_id : job.name},
                                   {"PAGES", std::to_string(count_pages(job).all)}};
        names.push_back(
            tvk_exists(job.capture_path)
                ? lingo_sym_get_str(about, "finalize", "%JOB%, pages: %PAGES%")
                : lingo_sym_get_str(about, "finalize",
                                    "%JOB%, pages not found. Is their disk or network share connected?"));
    }
    return tvk_status_yes_no(parent.get(), icon_get("dlg_ask"), question.str() + '\n' + listed(names, "\n"),
                             TVK_ANSWER_NO, preset)
           == TVK_ANSWER_YES;
}

// The right to finalize, and to delete if the request does, for the length of one request: somebody else may
// log in to lend them.
class finalize_right {
public:
    finalize_right(GtkWidget *parent, bool offer_login, bool deletes) : parent_(parent) {
        granted_ = (offer_login ? modes_check_login(parent, "EnableFinalize") : modes_check("EnableFinalize"))
                   && (!deletes || modes_check("DeleteJob"));
        if (!granted_)
            refuse(parent_, lingo_get_string("finalize", "Finalize and Delete job is disabled"));
    }
    ~finalize_right() {
        if (modes_get_mode() != mode_)
            modes_set_mode(mode_);
        if (modes_get_user() != user_)
            modes_set_user(user_);
    }
    explicit operator bool() const { return granted_; }
    const parent_t &parent() const { return parent_; }

private:
    const mask_t mode_ = modes_get_mode();
    const std::string user_ = modes_get_user();
    parent_t parent_;
    bool granted_;
};

int request_with_login(GtkWidget *parent, cstr ktl_job, const finalize_ticket_t &ticket, bool debug) {
    finalize_right right(parent, true, ticket.delete_job == FINALIZE_ONLY_DELETE);
    return right ? request(right.parent(), ktl_job, ticket, debug) : FINALIZE_REQUEST_REFUSED;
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

int tvk_finalize_job_merge(GtkWidget *parent, cstr ktl_job, int flags, bool debug) {
    return request_with_login(parent, ktl_job, {.flags = flags, .merge = FINALIZE_MERGE_ALL}, debug);
}

int tvk_delete_job2(GtkWidget *parent, cstr ktl_job) {
    return request_with_login(parent, ktl_job, {.delete_job = FINALIZE_ONLY_DELETE}, false);
}

int tvk_finalize_delete_job(GtkWidget *parent, cstr ktl_job, int flags) {
    finalize_right right(parent, !global_prop.no_ask, true);
    if (!right)
        return FINALIZE_REQUEST_REFUSED;
    if (!global_prop.no_ask
        && !confirms(right.parent(), lingo_get_string("finalize", "Finalize and delete job? Y/N"),
                     {ktl_job.str()}, TVK_ANSWER_YES))
        return FINALIZE_REQUEST_CANCELLED;
    return request(right.parent(), ktl_job, {.flags = flags, .delete_job = FINALIZE_THEN_DELETE}, false);
}

bool tvk_confirm_delete(GtkWidget *parent, cstr question, const std::vector<std::string> &ktl_jobs) {
    bool finalized = std::ranges::all_of(ktl_jobs, [](const std::string &ktl_job) {
        return finalize_get_status(ktl_job_split_job_id(ktl_job)) == FINALIZE_READY;
    });
    return confirms(parent, question, ktl_jobs, finalized ? TVK_ANSWER_YES : TVK_ANSWER_NO);
}

int tvk_delete_job(GtkWidget *parent, cstr ktl_job) {
    finalize_right right(parent, false, true);
    if (!right
        || !tvk_confirm_delete(right.parent().get(), lingo_get_string("finalize", "Delete job? Y/N"),
                               {ktl_job.str()}))
        return FINALIZE_REQUEST_REFUSED;
    return request(right.parent(), ktl_job, {.delete_job = FINALIZE_ONLY_DELETE}, false);
}

int finalize_check_helper(GtkWidget *parent, cstr path, finalize_ticket_t &ticket) {
    const parent_t asking(parent);
    if (int result = check_finalize_path(asking, finalize_path_above(ticket.capture_path, path)))
        return result;
    return check_folder(asking, path, true, ticket);
}
