// The finalize queue: takes tickets in, runs one job at a time in the order of their ranks, and keeps the
// markers and the job list in step with what its worker reports.
//
// It belongs to one thread. Of several programs only one runs the queue; the others take over when it ends.
#pragma once

#include "base/core/file_io.h"
#include "base/text/lingo.h"
#include "finalize/job_list.h"
#include "finalize/ticket.h"
#include "finalize/worker.h"

#include <future>
#include <memory>
#include <mutex>
#include <set>

// Whoever shows the queue.
class finalize_observer {
public:
    // From the worker's thread: call apply_reports() soon, on the queue's own.
    virtual void reports_waiting() = 0;

    virtual void row_changed(const finalize_row_t &) {} // or added
    virtual void row_removed(const std::string & /*jobid*/) {}
    virtual void job_failed(const finalize_row_t &, int /*result*/) {}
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

    // Takes in new tickets and notes edited jobs. The first look loads the queue as it was left. The
    // temporary files of removed jobs are deleted from here on, by a thread of their own.
    void check_new_jobs();
    // Starts the job of rank 1 if it waits, unless the start is by hand or a job has just been paused.
    void start_jobs();
    void apply_reports();

    // What an operator asks for a job. Each does nothing where it does not apply.
    void start_job(cstr jobid); // a paused one takes the last rank
    void pause_job(cstr jobid);
    void abort_job(cstr jobid);
    bool remove_job(cstr jobid); // false while it runs
    void clear_list();           // removes all that have ended

    // False while another program runs the queue.
    bool is_loaded() const { return loaded_; }
    bool is_running() const { return worker_ != nullptr; }
    const std::vector<finalize_row_t> &rows() const { return rows_; }
    // Valid until the queue is next changed.
    const finalize_row_t *find(cstr jobid) const;

private:
    finalize_row_t *row_of(cstr jobid);
    bool runs(cstr jobid) const { return worker_ && jobid == worker_->jobid(); }
    bool take_ownership();
    void load();
    void pick_up(const std::string &jobid);
    void add_row(const std::string &jobid, finalize_marker marker, int status);
    void erase_row(const std::string &jobid);
    void discard(const std::string &jobid);
    void empty_trash();
    void set_status(finalize_row_t &row, int status);
    void start(finalize_row_t &row);
    void post(const finalize_status_t &report);
    void apply(finalize_row_t &row, const finalize_status_t &report);
    void end_job(finalize_row_t &row, int status, finalize_marker marker);
    void worker_ended();
    void close_ranks();
    void save();
    void tell_once(const std::string &subject, lingo_text text, bool is_error);

    finalize_observer &observer_;
    ktl::unique_fd ownership_;
    bool loaded_ = false;
    std::vector<finalize_row_t> rows_;
    std::string held_by_; // the job whose pause holds the others up
    std::set<std::string> told_;
    bool has_trash_ = true; // an earlier program may have left some
    std::future<void> emptying_;

    std::mutex reports_mutex_;
    std::vector<finalize_status_t> reports_;
    std::unique_ptr<finalize_thread_t> worker_; // until its last report is applied
};
