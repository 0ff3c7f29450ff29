#include "finalize/exec.h"

#include "base/core/host.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/child.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "finalize/queue_owner.h"
#include "finalize/run.h"
#include "finalize/selection.h"
#include "finalize/ticket.h"
#include "job/job_files.h"

#include <fstream>
#include <iterator>
#include <thread>

finalize_prop_t finalize_prop;

namespace ktl::finalize {

namespace {

// Whether the files that an earlier program has read and made are still the same when this one starts.
bool keeps_files(const statement_t &statement) {
    return statement.id == key("position") || statement.id == key("single") || statement.id == key("multi")
           || (statement.id == key("call") && statement.call.withext.empty());
}

} // namespace

run::run(cstr jobid, const finalize_ticket_t &ticket, const finalize_stop_test_t &stop_test,
         const stop_flag *interrupt)
    : jobid_(jobid.str()),
      ticket_(ticket),
      capture_path_(ticket.capture_path),
      run_folder_(finalize_run_folder(jobid, ticket)),
      left_running_file_(gen_path({capture_path_, "log", "left-running"})),
      owns_captures_(job_extent_of(jobid, capture_path_) != job_extent::file),
      stop_test_(stop_test),
      interrupt_(interrupt),
      collect_errors_(finalize_prop.error_collection_mode),
      progress_(jobid_, ticket_, run_folder_, log_),
      delivery_(ticket_, head_, progress_, log_) {}

int run::execute(int &outcome) {
    log_.open(run_folder_, "exec.log", TVK_LOG_TIME | TVK_LOG_HEADER);
    int result = attempt([&] {
        lock_ = lock_job(capture_path_, log_);
        run_statements();
        fail_for_collected_errors();
        progress_.sync();
        check_queue();
        progress_.try_to_note({{FINALIZE_KEY_OUTCOME, outcome_}});
        finish_job_files();
        for (const char *passing : {"mpage", "plain", "recover", "special"}) // as large as the pages
            del_dir(gen_path({job_tmp_path(), passing}));
        for (const char *page : {"bmp.tmp", "compr.tmp", "jpeg.tmp", "tif.tmp"}) // the last that became PDF
            tvk_unlink(gen_path({job_tmp_path(), page}));
        log_.line("Ready");
        outcome = outcome_;
    });
    if (result != FINALIZE_OK && !finalize_queue_is_own())
        result = FINALIZE_DESTROYED; // the job is another workstation's now, which may be writing already
    else if (result != FINALIZE_OK)
        attempt([&] { break_off(result); });
    list_.reset();
    lock_.reset();
    lent_.clear();
    if (result == FINALIZE_DESTROYED || result == FINALIZE_PAUSED // the next run needs the folder as it is
        || result == FINALIZE_ERR_NO_DESTINATION)                 // where it would be moved to
        return result;
    if (move_log_files_)
        move_capture_to("image", gen_path({head_.image_path, "log"}));
    if (move_log_files_tmp_)
        move_capture_to("tmp", job_tmp_path());
    return result;
}

// 0, or the result of the failure that ended it.
int run::attempt(const std::function<void()> &work) {
    try {
        work();
        return FINALIZE_OK;
    } catch (const failure &failed) {
        // The text of 1 is about something else.
        const int code =
            failed.code == FINALIZE_ERR_PROGRAM_FAILED ? FINALIZE_ERR_OUTSIDE_PROGRAM : failed.code;
        log_.line("ERROR(%d) %s", failed.code, finalize_err_str(code));
        return failed.code;
    }
}

void run::break_off(int result) {
    delivery_.restore_all();
    if (result != FINALIZE_PAUSED && result != FINALIZE_DESTROYED)
        finalize_restore_old_files(capture_path_); // also what an earlier run was killed at
    delivery_.note(false);
    if (result == FINALIZE_STOPPED)
        finish_job_files();
    else
        progress_.end_in_order(cur_pos_);
}

void run::run_statements() {
    command_reader reader(command_file_path(run_folder_), log_);
    head_ = reader.read_head();
    progress_.read();
    if (progress_.done() >= 0)
        find_taken_files();
    read_left_running();
    if (*head_.image_path == capture_path_)
        begin_deletion();
    else
        delivery_.open();
    for (const auto &folder : {head_.tmp_dir, head_.ktl_tmp_dir})
        if (folder && cre_dir(nullptr, folder) != 0)
            log_.line("WARNING: create dir >%s<", folder->c_str());
    for (;;) {
        statement_t statement = reader.next();
        cur_pos_ = statement.position;
        test_stop();
        if (statement.id == key("eof"))
            return;
        if (keeps_captures_ && statement.id != key("finish"))
            continue;
        delivery_.check_folder();
        if (!keeps_files(statement))
            last_conversion_ = {};
        run_statement(statement);
    }
}

void run::run_statement(const statement_t &statement) {
    const std::vector<std::string> &texts = statement.texts;
    switch (statement.id) {
    case key("start"):
        return start(texts[0]);
    case key("abort_lock"):
        return abort_lock();
    case key("finish"):
        return finish();
    case key("copy_dir"):
        return copy_folder(texts[0], texts[1]);
    case key("create_dir"):
        return create_dir(texts[0]);
    case key("text_file"):
        return text_file(texts[0], texts[1]);
    case key("echo"):
        return echo(texts[0], texts[1], statement.append);
    case key("call"):
    case key("callpf"):
    case key("callext"):
        return call(statement.call);
    case key("finalize_batch"):
    case key("finalize_batch_cmd"):
        return batch(statement);
    case key("info"):
        log_.line("finalize_exec_info >%s<", texts[0].c_str());
        return save_pos();
    case key("position"):
        if (statement.number >= 0)
            image_pos_ = statement.number;
        return;
    case key("srcid"):
        return set_page(texts[0] == "null" ? "" : texts[0]);
    case key("move_log_files"):
        move_log_files_ = true;
        return;
    case key("move_log_files_tmp"):
        return move_logs_to_tmp();
    case key("deleted"):
        outcome_ = FINALIZE_DELETED;
        return;
    case key("finalized_deleted"):
        outcome_ = FINALIZE_FINALIZED_DELETED;
        return;
    default: // those that the tables of exec_files.cpp name
        if (!transfer(statement))
            remove(statement);
    }
}

// Steps on the way, which later statements have moved or deleted: those need not be made again.
void run::find_taken_files() {
    const job_log no_log;
    command_reader reader(command_file_path(run_folder_), no_log);
    reader.read_head();
    for (statement_t done; (done = reader.next()).id != key("eof") && done.position <= progress_.done();)
        for (int takes : {key("move"), key("move_file"), key("move_file_dst"), key("delete_file")})
            if (done.id == takes)
                taken_[source_of(done)] = done.position;
}

// After each statement that is done. Where one has failed before it, the next run tries that and all behind
// it.
void run::save_pos() {
    if (recovered() || (!in_step() && errors_ == 0)) {
        delivery_.check_folder(); // an outside program may have made it anew
        progress_.save(cur_pos_);
    }
    if (!in_step())
        delivery_.end_step(scripts_run());
}

// True when an earlier run completed the statement and what it did `is_done` still.
bool run::skip_recovered(const char *operation, bool is_done) {
    if (!recovered() || !is_done)
        return false;
    log_.line("RECOVERY finalize_exec_%s o=%d:n%d", operation, progress_.done(), cur_pos_);
    if (!in_step())
        delivery_.end_step(scripts_run());
    return true;
}

// The same for one that makes a file. If that has gone, the positions step back until it is made again: after
// a kill half of it must not be taken for the whole.
bool run::skip_output(const char *operation, const std::string &file) {
    // A batch script may have carried it off.
    const bool is_made = tvk_exists(file) || (!cstr(head_.batch_file).empty() && delivery_.contains(file))
                         || (taken_.contains(file) && taken_[file] > cur_pos_);
    if (recovered() && !is_made)
        progress_.step_back(cur_pos_);
    return skip_recovered(operation, is_made);
}

void run::test_stop() {
    const int request = stop_test_ ? stop_test_(head_.images, image_pos_) : 0;
    if (request && !(deletes_ && request == FINALIZE_STOPPED)) // half a job would be of no use to anybody
        log_.fail(request, "INFO: Stop pressed at pos %d", cur_pos_);
}

// Work that was broken off has not failed: the run ends for the reason of the break.
void run::end_if_interrupted() {
    if (!interrupt_ || !interrupt_->is_set() || deletes_)
        return;
    test_stop();
    throw failure{FINALIZE_DESTROYED};
}

void run::fail_for_collected_errors() {
    if (errors_ > 0)
        log_.fail(FINALIZE_ERR_COLLECTED, "finalize_exec: %d calls failed", errors_);
}

void run::finish_job_files() {
    std::string file = command_file_path(run_folder_);
    log_.line("move finalize job file to log");
    if (tvk_rename(file, command_file_path(gen_path({run_folder_, "log"}))) != 0)
        tvk_unlink(file);
    log_.line("unlink finalize job pos file");
    remove_position_files(run_folder_);
}

std::string run::job_tmp_path() const {
    return gen_path({cstr(head_.ktl_tmp_dir).not_empty().value_or(KTL_ENV->path_tmp), jobid_});
}

// The logs outlive the job that the next statements delete.
void run::move_logs_to_tmp() {
    move_log_files_tmp_ = true;
    std::string from = gen_path({run_folder_, "log"}), to = gen_path({job_tmp_path(), "log"});
    if (from == to)
        return;
    if (!tvk_exists(from) || !progress_.make_folder(to) || copy_dir(from, to, 0) != 0)
        return log_.line("finalize_exec_move_log_files_tmp: WARNING copy >%s<->%s<", from.c_str(),
                         to.c_str());
    log_.continue_in(to);
    if (owns_captures_)
        del_dir(from);
}

void run::move_capture_to(const char *name, const std::string &folder) {
    log_.line("move log files to %s dir", name);
    if (!tvk_exists(capture_path_) || !owns_captures_)
        return;
    try {
        if (!progress_.make_folder(folder) || copy_dir(capture_path_, folder, COPY_SHARED, interrupt_) != 0)
            log_.fail(FINALIZE_ERR_COPY, "ERROR: copy >%s<->%s<", capture_path_.c_str(), folder.c_str());
        progress_.sync();
        log_.close();
        del_dir(capture_path_);
    } catch (const failure &) {
        log_.line("The capture folder stays");
    }
}

// Fails as told when the head cannot be read.
void run::change_list_flags(std::uint32_t set, std::uint32_t clear, int error, const char *text) {
    std::optional<img_list_head_t> head = list_ ? img_list_get_head(*list_) : std::nullopt;
    if (!head)
        log_.fail(error, "%s", text);
    head->flags = (head->flags | set) & ~clear;
    file_list_begin(*list_);
    if (!img_list_set_head(*list_, *head) || file_list_commit(*list_) != 0)
        log_.fail(FINALIZE_ERR_WRITE, "ERROR: write file list head >%s<", list_->list.c_str());
}

void run::start(cstr list) {
    log_.line("finalize_exec_start >%s<", list.c_str());
    skip_recovered("start"); // only noted: the statements after it need the list
    std::string path = gen_path({capture_path_, list});
    list_ = img_list_open(path);
    if (!list_)
        log_.fail(FINALIZE_ERR_OPEN_LIST, "ERROR(120): open file list >%s<", path.c_str());
    for (const img_list_page_t &page : img_list_get_pages(*list_).value_or(std::vector<img_list_page_t>()))
        if (page.entry.flag & IMG_FLAG_IMAGE)
            last_page_ = page.slot;
    change_list_flags(IMG_HEAD_FINALIZING, 0, FINALIZE_ERR_READ_LIST,
                      "finalize_exec_start: ERROR(121) read file list head");
    save_pos();
}

// Where a batch script makes a page and its output one step, that ends here.
void run::set_page(const std::string &id) {
    srcid_.clear();
    lent_.clear();
    if (!cstr(head_.batch_file).empty())
        save_pos();
    srcid_ = id;
}

void run::abort_lock() {
    log_.line("finalize_exec_abort_lock");
    skip_recovered("abort_lock");
    fail_for_collected_errors();
    // While the job was paused, or its program down, another workstation may have scanned on.
    if (list_ && !covers_job(*list_, capture_path_))
        log_.fail(FINALIZE_ERR_LIST_CHANGED, "ERROR: The job has pages that were not finalized");
    if (const char *doubt = last_doubt(true)) {
        log_.line("INFO: %s, so the job is not deleted", doubt);
        keeps_captures_ = true;
        return;
    }
    change_list_flags(IMG_HEAD_ABORT_LOCK, 0, FINALIZE_ERR_READ_LIST_HEAD, "ERROR(128): read src head");
    begin_deletion();
    save_pos();
}

bool run::scripts_run() {
    if (std::erase_if(left_running_, [](int session) { return !is_left_running(session); })
        && left_running_.empty())
        tvk_unlink(left_running_file_);
    return !left_running_.empty();
}

// The next run of the job has to wait for it too, whether it resumes this one or begins anew.
void run::note_left_running(int session) {
    left_running_.push_back(session);
    if (!scripts_run())
        return;
    std::string sessions = boot_id();
    for (int left : left_running_)
        sessions += ' ' + std::to_string(left);
    if (tvk_copy_mem_to_file(sessions, left_running_file_, COPY_LAZY) != 0
        || !progress_.make_folder(gen_path({capture_path_, "log"}))) // on disk before the page counts as safe
        log_.line("WARNING: write >%s<", left_running_file_.c_str());
}

// Those of another computer, or of another start of this one, may have been cut in the midst of an upload,
// whose page counts as done. A run from the beginning uploads it again.
void run::read_left_running() {
    std::ifstream noted(left_running_file_);
    std::string boot;
    noted >> boot;
    if (boot == boot_id())
        return left_running_.assign(std::istream_iterator<int>(noted), {});
    if (!boot.empty() && delivery_.resumes() && !ticket_.takes_marked_pages()) {
        ticket_.uploads = 1;
        progress_.note({{FINALIZE_KEY_UPLOADS, 1}});
    }
    tvk_unlink(left_running_file_);
}

// Looks at the outputs for the last time. Why one may yet fail, or has gone, which the ticket tells by
// itself; null when all are safe.
const char *run::last_doubt(bool captures_go) {
    // What a script has left running may yet cut an output, or upload it.
    const auto end = std::chrono::steady_clock::now()
                     + (captures_go ? finalize_prop.script_patience : std::chrono::seconds(2));
    while (scripts_run() && std::chrono::steady_clock::now() < end) {
        test_stop();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    progress_.sync();
    const bool has_all = delivery_.check(captures_go, errors_ > 0);
    if (!has_all) // also of a part of the book, whose pages may have replaced others
        progress_.try_to_note({{FINALIZE_KEY_GONE, 1}});
    return !left_running_.empty()      ? "A script still runs"
           : ticket_.uploads           ? "A script may have been cut in its work"
           : !has_all && captures_go   ? "A file has gone"
           : delivery_.uploads_later() ? "The destination uploads later"
                                       : nullptr;
}

// The point of no return: after it the job goes, with its command file, so the ticket has to remember this.
void run::begin_deletion() {
    check_queue();
    if (!ticket_.output_complete)
        progress_.note({{FINALIZE_KEY_OUTPUT_COMPLETE, 1}});
    deletes_ = true;
}

// Another workstation that has taken the queue over runs this job from its beginning. It may even have
// finished: a machine that was asleep goes on where it was, and would then delete the only copy.
void run::check_queue() const {
    if (!finalize_queue_is_own())
        log_.fail(FINALIZE_DESTROYED, "INFO: Another workstation runs the queue now");
}

void run::finish() {
    log_.line("finalize_exec_finish");
    if (skip_recovered("finish"))
        return;
    const bool may_yet_fail = keeps_captures_ || (!deletes_ && last_doubt(false));
    // Whoever deletes the job himself has to know it. A part of the book is no reason to delete it.
    if (may_yet_fail && !ticket_.takes_marked_pages())
        progress_.try_to_note({{FINALIZE_KEY_UPLOADS, 1}});
    change_list_flags(0, IMG_HEAD_FINALIZING | IMG_HEAD_ABORT_LOCK, FINALIZE_ERR_READ_LIST_HEAD,
                      "ERROR(127): read src head");
    list_.reset();
    save_pos();
}

std::string run::image_in_slot(int slot, int error) {
    std::optional<img_list_entry_t> entry = list_ ? img_list_get_entry(*list_, slot) : std::nullopt;
    if (!entry || entry->image.str().empty())
        log_.fail(FINALIZE_ERR_READ_ENTRY, "ERROR(%d): read src list", error);
    return entry->image.str();
}

} // namespace ktl::finalize

int finalize_exec_job_file(cstr jobid, int &outcome, const finalize_stop_test_t &stop_test,
                           const ktl::stop_flag *interrupt) {
    outcome = FINALIZE_ERROR;
    if (jobid.empty()) {
        LogPrint(1, "finalize_exec_job_file: ERROR(1): jobid null ptr\n");
        return FINALIZE_ERR_NO_JOBID;
    }
    std::optional<finalize_ticket_t> ticket = finalize_read_ticket(jobid, finalize_marker::job);
    if (!ticket)
        return FINALIZE_ERR_OPEN_TICKET;
    if (ticket->capture_path.empty())
        return FINALIZE_ERR_NO_CAPTURE_PATH;
    if (!tvk_exists(finalize_run_folder(jobid, *ticket)))
        return FINALIZE_ERR_NO_CAPTURES;
    return ktl::finalize::run(jobid, *ticket, stop_test, interrupt).execute(outcome);
}

int finalize_finished_outcome(cstr jobid) {
    std::optional<finalize_ticket_t> ticket = finalize_read_ticket(jobid, finalize_marker::job);
    // The outcome first: the server of the captures may not answer.
    return ticket && ticket->outcome && !tvk_exists(ktl::finalize::command_file_path(ticket->capture_path))
               ? ticket->outcome
               : 0;
}
