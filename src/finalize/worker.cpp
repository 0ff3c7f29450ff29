#include "finalize/worker.h"

#include "base/core/flags.h"
#include "base/core/log.h"
#include "base/process/aside.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "finalize/finalize_path.h"

#include <atomic>
#include <mutex>

class finalize_thread_t::work {
public:
    work(cstr jobid, std::function<void(const finalize_status_t &)> receiver)
        : jobid(jobid.str()), receiver_(std::move(receiver)) {}

    void run();
    void clear();
    void silence() {
        std::lock_guard guard(mutex_);
        receiver_ = {};
    }

    const std::string jobid;
    std::atomic<int> request = 0;
    ktl::stop_flag interrupt;
    ktl::busy_flag busy;

private:
    void finalize();
    void tell(const finalize_status_t &status);
    void report(const finalize_status_t &status);
    void report_success(int outcome);
    finalize_stop_test_t stop_test(int progress_code);

    std::mutex mutex_;
    std::function<void(const finalize_status_t &)> receiver_;
    bool paused_ = false; // as reported; the thread's own
};

finalize_thread_t::finalize_thread_t(cstr jobid, std::function<void(const finalize_status_t &)> report)
    : work_(std::make_shared<work>(jobid, std::move(report))) {}

bool finalize_thread_t::busy() const {
    return work_->busy.is_taken();
}

const std::string &finalize_thread_t::jobid() const {
    return work_->jobid;
}

bool finalize_thread_t::start() {
    if (!work_->busy.try_take()) {
        LogPrint(1, "finalize_thread_start: ERROR thread ist running\n");
        return false;
    }
    work_->clear();
    try {
        ktl::run_aside([work = work_] { work->run(); });
        return true;
    } catch (const std::system_error &) {
        LogPrint(1, "finalize_thread_new: create thread FAILED\n");
        work_->busy.release();
        return false;
    }
}

void finalize_thread_t::stop(int request) {
    work_->request = request ? request : FINALIZE_THREAD_STOP;
    if (busy())
        LogPrint(1, "finalize_thread_stop: %s %s\n", jobid().c_str(), finalize_status_str(work_->request));
    if (request != FINALIZE_THREAD_PAUSE)
        work_->interrupt.set();
    if (request == FINALIZE_THREAD_DESTROY && !work_->busy.wait_free(ktl::patience)) {
        LogPrint(1, "finalize_thread_stop: WARNING %s hangs\n", jobid().c_str());
        work_->silence();
    }
}

void finalize_thread_t::work::clear() {
    request = 0;
    paused_ = false;
    interrupt.clear();
}

void finalize_thread_t::work::run() {
    LogPrint(1, "_finalize_thread_main: start\n");
    try {
        finalize();
    } catch (const std::exception &error) { // costs this job, not the program in which somebody scans
        LogPrint(1, "finalize_thread: ERROR %s\n", error.what());
        report({.code = FINALIZE_REPORT_ERROR, .result = FINALIZE_ERR_MEMORY});
    }
    LogPrint(1, "_finalize_thread_main: exit\n");
    // A pause that came after the outcome was reported has come too late.
    if (const int asked = request; asked != FINALIZE_THREAD_DESTROY)
        tell({.code =
                  paused_ && asked == FINALIZE_THREAD_PAUSE ? FINALIZE_REPORT_PAUSE : FINALIZE_REPORT_CLEANUP,
              .last = true});
    busy.release();
}

void finalize_thread_t::work::finalize() {
    if (int outcome = finalize_finished_outcome(jobid)) {
        tell({FINALIZE_REPORT_EXEC}); // that phase has the log
        return report_success(outcome);
    }
    const auto missing = ktl::ask_aside([jobid = jobid] { return finalize_missing_path(jobid); });
    if (!missing || !missing->empty())
        return report({.code = FINALIZE_REPORT_NO_PATH, .path = missing.value_or("")});
    report({FINALIZE_REPORT_START});
    LogPrint(1, "finalize_thread: create job file\n");
    report({FINALIZE_REPORT_CREATE});
    if (int result =
            finalize_create_job_file(jobid, stop_test(FINALIZE_REPORT_CREATE_PROGRESS), &interrupt)) {
        LogPrint(1, "finalize_thread: ERROR create job file %d\n", result);
        return report({.code = FINALIZE_REPORT_ERROR, .result = result});
    }
    LogPrint(1, "finalize_thread: exec job file\n");
    report({FINALIZE_REPORT_EXEC});
    int outcome = 0;
    if (int result =
            finalize_exec_job_file(jobid, outcome, stop_test(FINALIZE_REPORT_EXEC_PROGRESS), &interrupt)) {
        LogPrint(1, "finalize_thread: ERROR exec job file %d\n", result);
        // Nobody asked for that end: the queue has gone to another machine, and the job with it.
        if (result != FINALIZE_DESTROYED)
            report({.code = FINALIZE_REPORT_ERROR, .result = result});
        return;
    }
    report_success(outcome);
}

// Whatever was asked for meanwhile comes too late: there is nothing left to resume.
void finalize_thread_t::work::report_success(int outcome) {
    tell({outcome == FINALIZE_READY     ? FINALIZE_REPORT_READY
          : outcome == FINALIZE_DELETED ? FINALIZE_REPORT_DELETED
                                        : FINALIZE_REPORT_FINALIZED_DELETED});
}

void finalize_thread_t::work::tell(const finalize_status_t &status) {
    std::lock_guard guard(mutex_);
    if (receiver_)
        receiver_(status);
}

void finalize_thread_t::work::report(const finalize_status_t &status) {
    switch (request) {
    case FINALIZE_THREAD_STOP:
        return tell({FINALIZE_REPORT_ABORTED});
    case FINALIZE_THREAD_PAUSE:
        paused_ = true;
        return tell({FINALIZE_REPORT_PAUSE});
    case FINALIZE_THREAD_DESTROY:
        return;
    }
    tell(status);
}

finalize_stop_test_t finalize_thread_t::work::stop_test(int progress_code) {
    return [this, progress_code](int total, int position) -> int {
        switch (request) {
        case FINALIZE_THREAD_STOP:
            return FINALIZE_STOPPED;
        case FINALIZE_THREAD_PAUSE:
            return FINALIZE_PAUSED;
        case FINALIZE_THREAD_DESTROY:
            return FINALIZE_DESTROYED;
        }
        tell({progress_code, total, position});
        return 0;
    };
}
