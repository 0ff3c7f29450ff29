// The finalize queue: takes tickets in, runs one job at a time in the order of their ranks, and keeps the
// markers and the job list in step with what its worker reports.
//
// It belongs to one thread. Of several programs only one runs the queue; the others watch it, and take over
// when it ends.
#pragma once

#include "base/files/dir.h"
#include "base/text/lingo.h"
#include "finalize/job_list.h"
#include "finalize/queue_owner.h"
#include "finalize/ticket.h"
#include "finalize/worker.h"

#include <chrono>
#include <future>
#include <map>
#include <memory>
#include <set>

// Whoever shows the queue.
class finalize_observer {
public:
    // From the worker's thread: call apply_reports() soon, on the queue's own.
    virtual void reports_waiting() = 0;

    virtual void row_changed(const finalize_row_t &) {} // or added
    virtual void row_removed(const std::string & /*jobid*/) {}
    // A job has ended and no other has started.
    virtual void ran_dry() {}
    // Translated; told once, not at every look.
    virtual void notice(const char * /*text*/, bool /*is_error*/) {}

protected:
    ~finalize_observer() = default;
};

class finalize_queue {
public:
    explicit finalize_queue(finalize_observer &observer) : observer_(observer) {}
    // Ends the worker, whose job resumes at the next start.
    ~finalize_queue();

    bool start_auto = true;

    // Takes in new tickets and notes edited jobs. The first look loads the queue as it was left.
    void check_new_jobs();
    // Starts the first job that can go on, unless the start is by hand.
    void start_jobs();
    // The same with those that lack a path, in their order: a later one may replace the files of an earlier.
    void try_again();
    void apply_reports();

    // What an operator asks for a job. Each does nothing where it does not apply, and where another program
    // runs the queue.
    void start_job(cstr jobid); // a paused one takes the last rank, and waits for a job that runs
    void pause_job(cstr jobid);
    bool abort_job(cstr jobid);  // false when its deletion has begun: half a job would remain
    bool remove_job(cstr jobid); // the same, and while it runs
    void clear_list();           // removes all that have ended

    // False while another program runs the queue. The rows are then what that has noted.
    bool is_loaded() const { return loaded_; }
    // The machine of that program; empty for this one. The second is for the operator, as "desk-a (anna)".
    const std::string &other_host() const { return owner_.other_host(); }
    const std::string &other_place() const { return owner_.other_place(); }
    // For an operator who knows that it does not work there any more.
    void take_over();
    bool is_running() const { return worker_ != nullptr; }
    const std::vector<finalize_row_t> &rows() const { return rows_; }
    // Valid until the queue is next changed.
    const finalize_row_t *find(cstr jobid) const;

private:
    finalize_row_t *row_of(cstr jobid);
    bool runs(cstr jobid) const { return worker_ && jobid == worker_->jobid; }
    void load();
    void watch();
    void let_go();
    bool has_news();
    void look_for_paths();
    void pick_up(const std::string &jobid);
    void add_row(const std::string &jobid, finalize_marker marker, int status);
    void erase_row(const std::string &jobid);
    void discard(const std::vector<std::string> &jobids);
    void set_status(finalize_row_t &row, int status);
    void start(finalize_row_t &row);
    void apply(finalize_row_t &row, const finalize_status_t &report);
    void end_job(finalize_row_t &row, finalize_marker marker);
    void worker_ended();
    void close_ranks();
    void save();
    void tell_once(const std::string &subject, lingo_text text, bool is_error);

    finalize_observer &observer_;
    finalize_queue_owner owner_;
    bool loaded_ = false;
    std::vector<finalize_row_t> rows_;
    std::set<std::string> told_;
    ktl::folder_watch folder_; // of the markers and the list
    std::chrono::steady_clock::time_point next_look_at_all_;
    std::future<void> emptying_; // of the folders that removed jobs have left
    std::future<std::map<std::string, std::string>> missing_paths_; // by job; empty for those that are back
    std::chrono::steady_clock::time_point next_look_;
    std::shared_ptr<finalize_thread_t> worker_; // until its last report is applied
};
