#include "finalize/queue.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/aside.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "common/work_folder.h"
#include "finalize/exec.h"
#include "finalize/finalize_path.h"

#include <algorithm>
#include <climits>

using enum finalize_marker;

namespace {

constexpr int last_rank = INT_MAX;               // until the ranks are closed
constexpr std::chrono::seconds between_looks{5}; // for folders that are missing
constexpr std::chrono::seconds between_looks_at_all{10};

// The state that a marker stands for when no worker runs.
using marker_state = std::pair<finalize_marker, int>;
constexpr marker_state marker_states[] = {
    {job, FINALIZE_WAIT},         {paused, FINALIZE_PAUSE},
    {deleted, FINALIZE_DELETED},  {deleted2, FINALIZE_FINALIZED_DELETED},
    {error, FINALIZE_ERROR},      {ready, FINALIZE_READY},
    {modified, FINALIZE_MODIFIED}};

void remove_old_markers(cstr jobid) {
    finalize_marker_remove(jobid, {paused, ready, modified, error, deleted, deleted2});
}

// Of jobs that are given up: their last run may have been killed. The server may not answer.
void give_up(std::vector<std::string> captures) {
    if (captures.empty())
        return;
    ktl::run_aside([captures = std::move(captures)] {
        for (const std::string &capture : captures)
            finalize_restore_old_files(capture);
    });
}

bool deletion_has_begun(cstr jobid) {
    const auto request = finalize_read_ticket(jobid, finalize_marker_exists(jobid, job) ? job : paused);
    return request && request->output_complete;
}

// What the job has found out on its way.
void read_marker(finalize_row_t &row, finalize_marker marker) {
    if (std::optional<finalize_ticket_t> request = finalize_read_ticket(row.jobid, marker)) {
        row.capture_path = request->capture_path;
        row.image_path = tvk_path_to_unix(request->image_path);
        row.leftovers = request->leftovers;
        row.uploads = request->uploads;
        row.gone = request->gone;
    }
}

} // namespace

finalize_queue::~finalize_queue() {
    if (worker_) {
        worker_->stop(FINALIZE_THREAD_DESTROY);
        // A job that has just ended, or was aborted, must not run again.
        finalize_row_t &row = *row_of(worker_->jobid);
        for (const finalize_status_t &report : worker_->take_reports())
            apply(row, report);
        if (row.status == FINALIZE_ABORTED)
            finalize_marker_remove(row.jobid, {job});
    }
    if (loaded_ && owner_.holds() && !finalize_write_job_list(rows_))
        LogPrint(1, "tvk_finalize_write_jobs: ERROR write job list\n");
    if (emptying_.valid())
        emptying_.wait_for(ktl::patience); // the next start deletes the rest
}

const finalize_row_t *finalize_queue::find(cstr jobid) const {
    auto row = std::ranges::find(rows_, jobid.view(), &finalize_row_t::jobid);
    return row == rows_.end() ? nullptr : &*row;
}

finalize_row_t *finalize_queue::row_of(cstr jobid) {
    return const_cast<finalize_row_t *>(find(jobid));
}

// Whether another program may have changed anything. Not every file system tells that by the time of a
// folder.
bool finalize_queue::has_news() {
    const auto now = std::chrono::steady_clock::now();
    if (!folder_.changed(KTL_ENV->path_finalize_jobs) && now < next_look_at_all_)
        return false;
    next_look_at_all_ = now + between_looks_at_all;
    return true;
}

// Another program runs it.
void finalize_queue::watch() {
    if (!has_news())
        return;
    std::unordered_map<std::string, finalize_row_t> known;
    for (finalize_row_t &row : rows_)
        known.emplace(row.jobid, std::move(row));
    rows_ = finalize_watch_job_list();
    for (const finalize_row_t &row : rows_)
        if (const auto old = known.extract(row.jobid); !old || old.mapped() != row)
            observer_.row_changed(row);
    for (const auto &[jobid, row] : known)
        observer_.row_removed(jobid);
}

// Another machine has taken it over. The job that runs here goes on there, so its markers stay.
void finalize_queue::let_go() {
    LogPrint(1, "finalize queue: it has gone to another machine\n");
    if (worker_)
        worker_->stop(FINALIZE_THREAD_DESTROY);
    worker_.reset();
    loaded_ = false;
    folder_ = {};
    owner_.release();
}

void finalize_queue::take_over() {
    if (!loaded_ && owner_.take_over())
        load();
}

void finalize_queue::load() {
    loaded_ = true;
    folder_ = {};
    for (const finalize_row_t &row : std::exchange(rows_, {})) // that it has watched
        observer_.row_removed(row.jobid);
    if (std::optional<std::vector<finalize_row_t>> listed = finalize_read_job_list())
        rows_ = std::move(*listed);
    else
        observer_.notice(lingo_get_string("finalize", "ERROR: open finalize job list."), true);
    // The markers know better: they change first, and the program may have been killed before it wrote the
    // list.
    std::vector<std::string> given_up;
    for (finalize_row_t &row : rows_) {
        if (row.status == FINALIZE_ABORTED) { // and killed before its worker had ended
            if (auto left = finalize_read_ticket(row.jobid, job);
                left && left->create_time == row.create_time && !left->output_complete)
                finalize_marker_remove(row.jobid, {job});
            if (!finalize_active(row.jobid)) // the server may have been off until now
                given_up.push_back(row.capture_path);
        }
        auto state = std::ranges::find_if(marker_states, [&](auto candidate) {
            return finalize_marker_exists(row.jobid, candidate.first);
        });
        if (state != std::end(marker_states) && state->second != row.status) {
            read_marker(row, state->first);
            set_status(row, state->second);
        }
        if (row.status == FINALIZE_WAIT) {
            row.action = 0; // whoever watches would take it for running
            row.waits_for.clear();
        }
        observer_.row_changed(row);
    }
    give_up(std::move(given_up));
    for (auto [marker, status] : marker_states)
        if (marker != modified) // the operator is done with those
            for (const std::string &jobid : finalize_marked_jobs(marker))
                if (!find(jobid))
                    add_row(jobid, marker, status);
    close_ranks();
}

void finalize_queue::check_new_jobs() {
    if (loaded_ && !owner_.holds())
        let_go();
    if (!loaded_ && !owner_.take())
        return watch();
    if (!loaded_)
        load();
    if (has_news()) {
        for (const std::string &jobid : finalize_marked_jobs(ticket))
            pick_up(jobid);
        const std::unordered_map<std::string, int> states = finalize_all_statuses();
        for (finalize_row_t &row : rows_)
            if (row.status & FINALIZE_ENDED & ~FINALIZE_MODIFIED)
                if (const auto state = states.find(row.jobid);
                    state != states.end() && state->second == FINALIZE_MODIFIED)
                    set_status(row, FINALIZE_MODIFIED);
    }
    look_for_paths();
}

// A server that does not answer holds one thread, however often this is called.
void finalize_queue::look_for_paths() {
    if (missing_paths_.valid() && ktl::is_done(missing_paths_))
        for (const auto &[jobid, missing] : missing_paths_.get())
            if (finalize_row_t *row = row_of(jobid);
                row && row->status == FINALIZE_WAIT && row->waits_for != missing) {
                row->waits_for = missing;
                observer_.row_changed(*row);
            }
    const auto now = std::chrono::steady_clock::now();
    std::map<std::string, std::string> waiting;
    for (const finalize_row_t &row : rows_)
        if (!row.waits_for.empty())
            waiting.emplace(row.jobid, "");
    if (waiting.empty() || missing_paths_.valid() || now < next_look_)
        return;
    next_look_ = now + between_looks;
    missing_paths_ = ktl::run_aside([waiting]() mutable {
        for (auto &[jobid, missing] : waiting)
            missing = finalize_missing_path(jobid);
        return waiting;
    });
}

void finalize_queue::pick_up(const std::string &jobid) {
    if (runs(jobid) && !finalize_marker_exists(jobid, job))
        return; // its last run is just ending
    if (finalize_marker_exists(jobid, job))
        return tell_once(jobid, lingo_text("finalize", "INFO: finalize job exist."), false);
    if (!finalize_marker_move(jobid, ticket, job))
        return tell_once(jobid, lingo_text("finalize", "ERROR: create finalize job."), true);
    told_.erase(jobid);
    erase_row(jobid);
    add_row(jobid, job, FINALIZE_WAIT);
    remove_old_markers(jobid);
    save();
}

void finalize_queue::add_row(const std::string &jobid, finalize_marker marker, int status) {
    std::optional<finalize_ticket_t> request = finalize_read_ticket(jobid, marker);
    if (!request) {
        LogPrint(1, "tvk_finalize_add_job: ERROR open >%s<\n", finalize_marker_path(jobid, marker).c_str());
        if (tvk_access(finalize_marker_path(jobid, marker), R_OK | W_OK) == 0)
            finalize_marker_remove(jobid, {marker});
        return observer_.notice(lingo_get_string("finalize", "ERROR: open finalize job."), true);
    }
    rows_.push_back(finalize_row_of(jobid, *request));
    set_status(rows_.back(), status);
}

void finalize_queue::erase_row(const std::string &jobid) {
    if (std::erase_if(rows_, [&](const finalize_row_t &row) { return row.jobid == jobid; }))
        observer_.row_removed(jobid);
}

void finalize_queue::set_status(finalize_row_t &row, int status) {
    row.status = status;
    row.waits_for.clear();
    if (status != FINALIZE_ERROR) {
        row.result = 0;
        row.failed_at.clear();
    }
    if (status & FINALIZE_ENDED)
        row.rank = 0;
    else if (row.rank <= 0)
        row.rank = last_rank;
    if (status & FINALIZE_ENDED_WELL)
        row.progress = 100;
    else if (status == FINALIZE_ABORTED)
        row.progress = 0;
    close_ranks();
    observer_.row_changed(row);
}

void finalize_queue::close_ranks() {
    std::vector<finalize_row_t *> queued;
    for (finalize_row_t &row : rows_)
        if (!(row.status & FINALIZE_ENDED))
            queued.push_back(&row);
    std::ranges::stable_sort(queued, {}, &finalize_row_t::rank);
    for (int rank = 1; finalize_row_t * row : queued)
        if (int old_rank = std::exchange(row->rank, rank++); old_rank != row->rank)
            observer_.row_changed(*row);
}

void finalize_queue::save() {
    if (!loaded_) // it has just gone to another machine, and so has the list
        return;
    close_ranks();
    if (finalize_write_job_list(rows_))
        told_.erase("/list");
    else
        tell_once("/list", lingo_text("finalize", "ERROR: open finalize job list."), true);
}

void finalize_queue::tell_once(const std::string &subject, lingo_text text, bool is_error) {
    if (!told_.insert(subject).second)
        return;
    LogPrint(1, "finalize queue: %s >%s<\n", text.text, subject.c_str());
    observer_.notice(text.str(), is_error);
}

void finalize_queue::start_jobs() {
    if (!start_auto || !loaded_ || worker_)
        return;
    finalize_row_t *first = nullptr;
    for (finalize_row_t &row : rows_)
        if (row.status == FINALIZE_WAIT && row.waits_for.empty() && (!first || row.rank < first->rank))
            first = &row;
    if (first)
        start(*first);
}

void finalize_queue::try_again() {
    for (finalize_row_t &row : rows_)
        row.waits_for.clear();
    start_jobs();
}

void finalize_queue::start_job(cstr jobid) {
    finalize_row_t *row = row_of(jobid);
    if (!row || !loaded_)
        return;
    if (row->status == FINALIZE_PAUSE) {
        finalize_marker_move(jobid, paused, job);
        row->rank = last_rank;
        row->action = 0;
        set_status(*row, FINALIZE_WAIT);
        save();
    }
    if (row->status == FINALIZE_WAIT && !worker_)
        start(*row);
}

void finalize_queue::start(finalize_row_t &row) {
    worker_ = std::make_shared<finalize_thread_t>(row.jobid, [this] { observer_.reports_waiting(); });
    if (worker_->start())
        return set_status(row, FINALIZE_RUNNING);
    worker_.reset();
    apply(row, {.code = FINALIZE_REPORT_ERROR, .result = FINALIZE_ERR_START_THREAD});
}

void finalize_queue::pause_job(cstr jobid) {
    if (runs(jobid) && find(jobid) && find(jobid)->status == FINALIZE_RUNNING)
        worker_->stop(FINALIZE_THREAD_PAUSE);
}

bool finalize_queue::abort_job(cstr jobid) {
    finalize_row_t *row = row_of(jobid);
    if (!row || !loaded_ || row->status & FINALIZE_ENDED)
        return true;
    if (deletion_has_begun(jobid))
        return false;
    // The markers keep everybody out of the job until its worker has left it.
    if (runs(jobid)) {
        worker_->stop(FINALIZE_THREAD_STOP);
    } else {
        finalize_marker_remove(jobid, {ticket, job});
        give_up({row->capture_path});
    }
    remove_old_markers(jobid);
    set_status(*row, FINALIZE_ABORTED);
    save();
    start_jobs();
    return true;
}

bool finalize_queue::remove_job(cstr jobid) {
    const finalize_row_t *row = find(jobid);
    if (!row || !loaded_)
        return true;
    if (runs(jobid) || row->status == FINALIZE_DELETE_JOB
        || (!(row->status & FINALIZE_ENDED) && deletion_has_begun(jobid)))
        return false;
    discard({jobid.str()});
    return true;
}

void finalize_queue::clear_list() {
    if (!loaded_)
        return;
    std::vector<std::string> ended;
    for (const finalize_row_t &row : rows_)
        if (row.status & FINALIZE_ENDED && !runs(row.jobid))
            ended.push_back(row.jobid);
    discard(ended);
}

// A book leaves tens of thousands of files, too many to wait for; and a new run of the job may want the name
// of their folder at once.
void finalize_queue::discard(const std::vector<std::string> &jobids) {
    auto trash = std::make_unique<ktl::work_folder>();
    std::vector<std::string> given_up; // again: the server may have been off when they ended
    for (const std::string &jobid : jobids) {
        if (const finalize_row_t &row = *find(jobid); !(row.status & FINALIZE_ENDED_WELL))
            given_up.push_back(row.capture_path);
        finalize_marker_remove(jobid, {job});
        remove_old_markers(jobid);
        if (std::string folder = gen_path({KTL_ENV->path_tmp, jobid});
            tvk_exists(folder) && tvk_rename(folder, *trash / jobid) != 0)
            del_dir(folder); // the disk is full, and the room is needed most
        erase_row(jobid);
    }
    give_up(std::move(given_up));
    emptying_ = ktl::run_aside([trash = std::move(trash)]() mutable { trash.reset(); });
    save();
}

void finalize_queue::apply_reports() {
    if (!worker_)
        return;
    for (const finalize_status_t &report : worker_->take_reports()) {
        apply(*row_of(worker_->jobid), report); // a row stays as long as its worker
        if (report.last)
            worker_ended();
    }
}

void finalize_queue::apply(finalize_row_t &row, const finalize_status_t &report) {
    // What was on its way when the operator aborted is void, unless the job has gone meanwhile.
    bool job_is_gone =
        report.code == FINALIZE_REPORT_DELETED || report.code == FINALIZE_REPORT_FINALIZED_DELETED;
    if (row.status == FINALIZE_ABORTED && !job_is_gone)
        return;
    switch (report.code) {
    case FINALIZE_REPORT_START:
        row.progress = 0;
        break;
    case FINALIZE_REPORT_CREATE:
    case FINALIZE_REPORT_EXEC:
        row.action = report.code;
        read_marker(row, job); // the build has found it out
        save();                // for those who watch
        break;
    case FINALIZE_REPORT_NO_PATH:
        set_status(row, FINALIZE_WAIT);
        row.action = 0; // whoever watches would take it for running
        row.waits_for = report.path.empty() ? FINALIZE_NO_ANSWER : report.path;
        break;
    case FINALIZE_REPORT_CREATE_PROGRESS:
    case FINALIZE_REPORT_EXEC_PROGRESS: {
        if (report.ges < 1)
            return;
        bool executes = report.code == FINALIZE_REPORT_EXEC_PROGRESS;
        std::string pages = std::to_string(executes ? report.pos + 1 : 0) + '/' + std::to_string(report.ges);
        if (std::exchange(row.image_total, pages) == pages)
            return;
        row.progress = executes ? int(std::min(100LL, report.pos * 100LL / report.ges)) : 0;
        break;
    }
    case FINALIZE_REPORT_READY: {
        // Who deletes finalized jobs must not be offered pages that no output holds.
        const auto request = finalize_read_ticket(row.jobid, job);
        return end_job(row, request && request->takes_marked_pages() ? modified : ready);
    }
    case FINALIZE_REPORT_DELETED:
        return end_job(row, deleted);
    case FINALIZE_REPORT_FINALIZED_DELETED:
        return end_job(row, deleted2);
    case FINALIZE_REPORT_ERROR:
        row.result = report.result;
        row.failed_at = finalize_queue_place();
        set_status(row, FINALIZE_ERROR);
        save(); // before the marker tells whoever watches
        return end_job(row, error);
    case FINALIZE_REPORT_PAUSE:
        if (!report.last) // the worker may still need its marker
            return;
        return end_job(row, paused);
    }
    observer_.row_changed(row);
}

void finalize_queue::end_job(finalize_row_t &row, finalize_marker marker) {
    const int status = std::ranges::find(marker_states, marker, &marker_state::first)->second;
    LogPrint(1, "finalize_status: %s %s\n", row.jobid.c_str(), finalize_get_status_str(status));
    finalize_marker_move(row.jobid, job, marker);
    read_marker(row, marker);
    set_status(row, status);
}

void finalize_queue::worker_ended() {
    finalize_row_t &ended = *row_of(worker_->jobid);
    worker_.reset();
    if (ended.status == FINALIZE_ABORTED)
        finalize_marker_remove(ended.jobid, {job});
    if (ended.status == FINALIZE_RUNNING) // it has found that the queue is not ours any more
        set_status(ended, FINALIZE_WAIT);
    const int status = ended.status;
    check_new_jobs(); // one that has just come keeps the machine awake
    start_jobs();
    save();
    if (!worker_ && status != FINALIZE_PAUSE)
        observer_.ran_dry();
}
