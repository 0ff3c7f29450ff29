// The thread that finalizes one job: it builds the command file, runs it, and reports as it goes.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "finalize/status.h"

#include <atomic>
#include <string>
#include <thread>

enum : int {
    FINALIZE_REPORT_START = 0,
    FINALIZE_REPORT_CREATE = 1, // the two phases,
    FINALIZE_REPORT_EXEC = 2,
    FINALIZE_REPORT_CREATE_PROGRESS = 3, // and how far they are
    FINALIZE_REPORT_EXEC_PROGRESS = 4,
    FINALIZE_REPORT_READY = 5,
    FINALIZE_REPORT_ABORTED = 6,
    FINALIZE_REPORT_ERROR = 7,
    FINALIZE_REPORT_CLEANUP = 8,
    FINALIZE_REPORT_DELETED = 10,
    FINALIZE_REPORT_FINALIZED_DELETED = 11,
    FINALIZE_REPORT_PAUSE = 12
};

struct finalize_status_t {
    int code = FINALIZE_REPORT_START;
    int ges = 0, pos = 0; // of progress: pages in all, and the one at hand
    int result = 0;       // of an error
    bool last = false;    // the thread ends: a cleanup, or the second report of a pause
};

class finalize_thread_t {
public:
    // `report` is called on the worker's thread.
    finalize_thread_t(cstr jobid, std::function<void(const finalize_status_t &)> report);
    ~finalize_thread_t() { stop(FINALIZE_THREAD_DESTROY); }

    // Also again after an end. False while it runs, and when there is no thread to be had.
    [[nodiscard]] bool start();
    // A pause lets the statement at hand finish; the other two end an outside program or a script too. From
    // then on the worker reports the stop or the pause in place of its steps; FINALIZE_THREAD_DESTROY
    // silences it and waits for its end. Only a success is still reported as such.
    void stop(int request);
    bool busy() const { return busy_.is_taken(); }
    const std::string &jobid() const { return jobid_; }

private:
    void work();
    void finalize();
    void report(finalize_status_t status);
    void report_success(int outcome);
    finalize_stop_test_t stop_test(int progress_code);

    const std::string jobid_;
    const std::function<void(const finalize_status_t &)> report_;
    std::atomic<int> request_ = 0;
    bool paused_ = false; // as reported; the thread's own
    ktl::stop_flag interrupt_;
    ktl::busy_flag busy_;
    std::jthread thread_;
};
