// Builds the command file of a job from its ticket, its pages and its numbering script.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "finalize/status.h"

// For the job whose marker says that it is in the queue. 0 or a result of status.h, with the reason in the
// job's "create.log".
//
// A complete command file that is there already stays, so that its run resumes. After a failure there is
// none. `stop_test` is asked after every page; any answer but 0 gives FINALIZE_STOPPED. So does
// `interrupt`, which also ends a function of the script that is running.
[[nodiscard]] int finalize_create_job_file(cstr jobid, const finalize_stop_test_t &stop_test = {},
                                           const ktl::stop_flag *interrupt = nullptr);
