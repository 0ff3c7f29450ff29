// The thread that finalizes one job: it builds the command file, runs it, and reports as it goes.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "finalize/status.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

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
    FINALIZE_REPORT_PAUSE = 12,
    FINALIZE_REPORT_NO_PATH = 15 // nothing is done yet: a folder is missing
};

struct finalize_status_t {
    int code = FINALIZE_REPORT_START;
    int ges = 0, pos = 0; // of progress: pages in all, and the one at hand
    int result = 0;       // of an error
    bool last = false;    // the thread ends: a cleanup, or the second report of a pause
    std::string path;     // that is missing; empty when its server does not answer
};

// Its thread holds it too, and may outlive its owner.
class finalize_thread_t : public std::enable_shared_from_this<finalize_thread_t> {
public:
    // `on_report` is called on the worker's thread, when take_reports() has something again.
    finalize_thread_t(cstr jobid, std::function<void()> on_report)
        : jobid(jobid.str()), on_report_(std::move(on_report)) {}

    const std::string jobid;

    // Once. False when there is no thread to be had.
    [[nodiscard]] bool start();
    // A pause lets the statement at hand finish; the other two end an outside program or a script too. From
    // then on the worker reports the stop or the pause in place of its steps. Only a success is still
    // reported as such. FINALIZE_THREAD_DESTROY silences it and waits for its end, but no longer than
    // `patience` for one that hangs.
    void stop(int request);
    bool busy() const;
    // Those since the last call. Progress that nobody has read is overtaken by the next.
    std::vector<finalize_status_t> take_reports();

private:
    void run();
    void finalize();
    void tell(const finalize_status_t &status);
    void report(const finalize_status_t &status);
    void report_success(int outcome);
    finalize_stop_test_t stop_test(int progress_code);

    std::future<void> end_;
    std::atomic<int> request_ = 0;
    ktl::stop_flag interrupt_;
    bool paused_ = false; // as reported; the thread's own

    std::recursive_mutex mutex_;
    std::function<void()> on_report_;
    std::vector<finalize_status_t> reports_;
};
