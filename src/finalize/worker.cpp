#include "finalize/worker.h"

#include "base/core/log.h"
#include "finalize/create.h"
#include "finalize/exec.h"

finalize_thread_t::finalize_thread_t(cstr jobid, std::function<void(const finalize_status_t &)> report)
    : jobid_(jobid.str()), report_(std::move(report)) {}

bool finalize_thread_t::start() {
    if (!busy_.try_take()) {
        LogPrint(1, "finalize_thread_start: ERROR thread ist running\n");
        return false;
    }
    thread_ = {};
    request_ = 0;
    paused_ = false;
    interrupt_.clear();
    try {
        thread_ = std::jthread([this] { work(); });
        return true;
    } catch (const std::system_error &) {
        LogPrint(1, "finalize_thread_new: create thread FAILED\n");
        busy_.release();
        return false;
    }
}

void finalize_thread_t::stop(int request) {
    request_ = request ? request : FINALIZE_THREAD_STOP;
    if (busy())
        LogPrint(1, "finalize_thread_stop: %s %s\n", jobid_.c_str(), finalize_status_str(request_));
    if (request != FINALIZE_THREAD_PAUSE)
        interrupt_.set();
    if (request == FINALIZE_THREAD_DESTROY)
        thread_ = {};
}

void finalize_thread_t::work() {
    LogPrint(1, "_finalize_thread_main: start\n");
    try {
        finalize();
    } catch (const std::exception &error) { // costs this job, not the program in which somebody scans
        LogPrint(1, "finalize_thread: ERROR %s\n", error.what());
        report({.code = FINALIZE_REPORT_ERROR, .result = FINALIZE_ERR_MEMORY});
    }
    LogPrint(1, "_finalize_thread_main: exit\n");
    // A pause that came after the outcome was reported has come too late.
    int request = request_;
    if (request != FINALIZE_THREAD_DESTROY)
        report_({.code = paused_ && request == FINALIZE_THREAD_PAUSE ? FINALIZE_REPORT_PAUSE
                                                                     : FINALIZE_REPORT_CLEANUP,
                 .last = true});
    busy_.release();
}

void finalize_thread_t::finalize() {
    if (int outcome = finalize_finished_outcome(jobid_)) {
        report_({FINALIZE_REPORT_EXEC}); // that phase has the log
        return report_success(outcome);
    }
    report({FINALIZE_REPORT_START});
    LogPrint(1, "finalize_thread: create job file\n");
    report({FINALIZE_REPORT_CREATE});
    if (int result =
            finalize_create_job_file(jobid_, stop_test(FINALIZE_REPORT_CREATE_PROGRESS), &interrupt_)) {
        LogPrint(1, "finalize_thread: ERROR create job file %d\n", result);
        return report({.code = FINALIZE_REPORT_ERROR, .result = result});
    }
    LogPrint(1, "finalize_thread: exec job file\n");
    report({FINALIZE_REPORT_EXEC});
    int outcome = 0;
    if (int result =
            finalize_exec_job_file(jobid_, outcome, stop_test(FINALIZE_REPORT_EXEC_PROGRESS), &interrupt_)) {
        LogPrint(1, "finalize_thread: ERROR exec job file %d\n", result);
        return report({.code = FINALIZE_REPORT_ERROR, .result = result});
    }
    report_success(outcome);
}

// Whatever was asked for meanwhile comes too late: there is nothing left to resume.
void finalize_thread_t::report_success(int outcome) {
    report_({outcome == FINALIZE_READY     ? FINALIZE_REPORT_READY
             : outcome == FINALIZE_DELETED ? FINALIZE_REPORT_DELETED
                                           : FINALIZE_REPORT_FINALIZED_DELETED});
}

void finalize_thread_t::report(finalize_status_t status) {
    switch (request_) {
    case FINALIZE_THREAD_STOP:
        return report_({FINALIZE_REPORT_ABORTED});
    case FINALIZE_THREAD_PAUSE:
        paused_ = true;
        return report_({FINALIZE_REPORT_PAUSE});
    case FINALIZE_THREAD_DESTROY:
        return;
    }
    report_(status);
}

finalize_stop_test_t finalize_thread_t::stop_test(int progress_code) {
    return [this, progress_code](int total, int position) -> int {
        switch (request_) {
        case FINALIZE_THREAD_STOP:
            return FINALIZE_STOPPED;
        case FINALIZE_THREAD_PAUSE:
            return FINALIZE_PAUSED;
        case FINALIZE_THREAD_DESTROY:
            return FINALIZE_DESTROYED;
        }
        report_({progress_code, total, position});
        return 0;
    };
}
