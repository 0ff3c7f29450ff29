// Runs the command file of a job, or goes on with it where an earlier run stopped.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "finalize/status.h"

#include <atomic>
#include <chrono>

// The settings of this program's queue.
struct finalize_prop_t {
    // A failed outside program becomes a message of its page, and the run fails only at its end.
    std::atomic<int> error_collection_mode = 0;
    int start_auto = 1;                       // 0: the command line wants every job started by hand
    std::chrono::seconds script_patience{60}; // for what still runs when the captures are to go
};
extern finalize_prop_t finalize_prop;

// Runs the command file of the job whose marker says that it is in the queue. 0 or a result of status.h, with
// the reason in the job's "exec.log". `outcome` is the job's new state: ready, error or one of the deleted.
//
// `stop_test` is asked before every statement, and its answer ends the run as its result. `interrupt` also
// ends an outside program or a long copy. After every end but success and FINALIZE_STOPPED the next run
// resumes, also after a kill, a power cut or on another machine. A deletion that has begun is no longer
// stopped. FINALIZE_DESTROYED that nobody asked for means that another workstation has taken the queue over.
// Whatever a run has made is on disk before it deletes a folder or succeeds. A job that was to be deleted
// ends as ready, with its captures, when an output has gone or may yet fail. Only the first run of a job
// makes its destination, and none the finalize path above it.
[[nodiscard]] int finalize_exec_job_file(cstr jobid, int &outcome, const finalize_stop_test_t &stop_test = {},
                                         const ktl::stop_flag *interrupt = nullptr);

// Gives the destination back the old files that a killed run was about to replace. For a job that is not
// resumed.
void finalize_restore_old_files(cstr capture_path);

// The outcome of a run that came to its end just before its program was killed: such a job is still in the
// queue, but has nothing left to resume and must not be built again. 0 for every other job.
int finalize_finished_outcome(cstr jobid);
