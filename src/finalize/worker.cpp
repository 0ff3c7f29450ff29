/*
 * Runs one job on a thread of its own and queues what happens for the owner to collect. finalize()
 * goes through the phases and sends each step through report(), which puts a pending stop or pause
 * in its place, while tell() queues a status as it is. stop() only stores the request and may set
 * the interrupt flag; the phases learn of it through the function from stop_test(). The queue and
 * the callback are shared under the mutex, the request is atomic.
 */
#include "finalize/worker.h"

#include "base/core/log.h"
#include "base/process/aside.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "finalize/finalize_path.h"

bool finalize_thread_t::start() {
    try {
        // The exchange moves the reference into a temporary that lasts just as long as run(). Left
        // in the lambda, it could keep the object alive for as long as the lambda is kept, and
        // end_ belongs to that same object.
        end_ = ktl::run_aside([self = shared_from_this()]() mutable { std::exchange(self, {})->run(); });
        return true;
    } catch (const std::system_error &) {
        LogPrint(1, "finalize_thread_new: create thread FAILED\n");
        return false;
    }
}

void finalize_thread_t::stop(int request) {
    // Stored before the interrupt is set, so that whoever is interrupted finds the reason. It is
    // kept even when no thread runs yet.
    request_ = request ? request : FINALIZE_THREAD_STOP;
    if (!busy())
        return;
    LogPrint(1, "finalize_thread_stop: %s %s\n", jobid.c_str(), finalize_status_str(request_));
    if (request != FINALIZE_THREAD_PAUSE)
        interrupt_.set();
    if (request == FINALIZE_THREAD_DESTROY && !ktl::is_done(end_, ktl::patience)) {
        LogPrint(1, "finalize_thread_stop: WARNING %s hangs\n", jobid.c_str());
        // tell() calls on_report_ under this same mutex, so once the lock is held no callback is
        // under way, and later ones do nothing.
        std::lock_guard guard(mutex_);
        on_report_ = [] {};
    }
}

bool finalize_thread_t::busy() const {
    return end_.valid() && !ktl::is_done(end_);
}

std::vector<finalize_status_t> finalize_thread_t::take_reports() {
    std::lock_guard guard(mutex_);
    // Emptying the queue is what makes the next tell() call on_report_ again.
    return std::exchange(reports_, {});
}

void finalize_thread_t::run() {
    LogPrint(1, "_finalize_thread_main: start\n");
    try {
        finalize();
    } catch (const std::exception &error) { // costs this job, not the program in which somebody scans
        LogPrint(1, "finalize_thread: ERROR %s\n", error.what());
        report({.code = FINALIZE_REPORT_ERROR, .result = FINALIZE_ERR_MEMORY});
    }
    LogPrint(1, "_finalize_thread_main: exit\n");
    // A pause that came after the outcome was reported has come too late.
    if (const int asked = request_; asked != FINALIZE_THREAD_DESTROY)
        tell({.code =
                  paused_ && asked == FINALIZE_THREAD_PAUSE ? FINALIZE_REPORT_PAUSE : FINALIZE_REPORT_CLEANUP,
              .last = true});
}

void finalize_thread_t::finalize() {
    if (int outcome = finalize_finished_outcome(jobid)) {
        // Uses tell(), as report() would replace this with a pending stop or pause although the
        // job is already finished.
        tell({FINALIZE_REPORT_EXEC}); // that phase has the log
        return report_success(outcome);
    }
    auto lacks_path = [this] {
        // The lambda takes a copy of jobid, so it does not depend on this object if the answer is
        // slow. No answer counts as a missing path.
        const auto missing = ktl::ask_aside([jobid = jobid] { return finalize_missing_path(jobid); });
        if (!missing || !missing->empty())
            report({.code = FINALIZE_REPORT_NO_PATH, .path = missing.value_or("")});
        return !missing || !missing->empty();
    };
    if (lacks_path())
        return;
    report({FINALIZE_REPORT_START});
    LogPrint(1, "finalize_thread: create job file\n");
    report({FINALIZE_REPORT_CREATE});
    if (int result =
            finalize_create_job_file(jobid, stop_test(FINALIZE_REPORT_CREATE_PROGRESS), &interrupt_)) {
        LogPrint(1, "finalize_thread: ERROR create job file %d\n", result);
        // A phase that was stopped or paused also returns non-zero and comes here; report() then
        // turns the error into the aborted or pause status.
        return report({.code = FINALIZE_REPORT_ERROR, .result = result});
    }
    if (lacks_path()) // now that all names are known
        return;
    LogPrint(1, "finalize_thread: exec job file\n");
    report({FINALIZE_REPORT_EXEC});
    int outcome = 0;
    if (int result =
            finalize_exec_job_file(jobid, outcome, stop_test(FINALIZE_REPORT_EXEC_PROGRESS), &interrupt_)) {
        LogPrint(1, "finalize_thread: ERROR exec job file %d\n", result);
        // Nobody asked for that end: the queue has gone to another machine, and the job with it.
        if (result != FINALIZE_DESTROYED)
            report({.code = FINALIZE_REPORT_ERROR, .result = result});
        return;
    }
    report_success(outcome);
}

// Whatever was asked for meanwhile comes too late: there is nothing left to resume.
void finalize_thread_t::report_success(int outcome) {
    tell({outcome == FINALIZE_READY     ? FINALIZE_REPORT_READY
          : outcome == FINALIZE_DELETED ? FINALIZE_REPORT_DELETED
                                        : FINALIZE_REPORT_FINALIZED_DELETED});
}

void finalize_thread_t::tell(const finalize_status_t &status) {
    std::lock_guard guard(mutex_);
    // Taken before the pop, so replacing the only unread entry does not call on_report_ a second
    // time. Unread progress 3 of 10 is replaced by 4 of 10, but only when it is the newest entry.
    const bool was_empty = reports_.empty();
    if (!was_empty && status.ges && reports_.back().code == status.code)
        reports_.pop_back();
    reports_.push_back(status);
    if (was_empty)
        on_report_();
}

void finalize_thread_t::report(const finalize_status_t &status) {
    // Read once, so that paused_ and the status sent agree even if stop() is called in between.
    const int asked = request_;
    paused_ |= asked == FINALIZE_THREAD_PAUSE;
    if (asked != FINALIZE_THREAD_DESTROY)
        tell(asked == FINALIZE_THREAD_STOP    ? finalize_status_t{FINALIZE_REPORT_ABORTED}
             : asked == FINALIZE_THREAD_PAUSE ? finalize_status_t{FINALIZE_REPORT_PAUSE}
                                              : status);
}

finalize_stop_test_t finalize_thread_t::stop_test(int progress_code) {
    return [this, progress_code](int total, int position) {
        // Indexed by the request itself, so the order must follow the values of the request
        // constants, with 0 for none. A new request needs an entry here.
        constexpr int results[] = {FINALIZE_OK, FINALIZE_STOPPED, FINALIZE_PAUSED, FINALIZE_DESTROYED};
        const int asked = request_;
        if (!asked)
            tell({progress_code, total, position});
        return results[asked];
    };
}
