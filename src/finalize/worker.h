// The thread that finalizes one job: it builds the command file, runs it, and reports as it goes.
#pragma once

#include "base/core/cstr.h"
#include "finalize/status.h"

#include <functional>
#include <memory>
#include <string>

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

class finalize_thread_t {
public:
    // `report` is called on the worker's thread.
    finalize_thread_t(cstr jobid, std::function<void(const finalize_status_t &)> report);
    ~finalize_thread_t() { stop(FINALIZE_THREAD_DESTROY); }
    finalize_thread_t(const finalize_thread_t &) = delete;

    // Also again after an end. False while it runs, and when there is no thread to be had.
    [[nodiscard]] bool start();
    // A pause lets the statement at hand finish; the other two end an outside program or a script too. From
    // then on the worker reports the stop or the pause in place of its steps. Only a success is still
    // reported as such. FINALIZE_THREAD_DESTROY silences it and waits for its end, but no longer than
    // `patience` for one that hangs.
    void stop(int request);
    bool busy() const;
    const std::string &jobid() const;

private:
    class work;
    const std::shared_ptr<work> work_; // its thread may outlive this object
};
