// A definition is never edited where it lies. It is copied into a working folder, and that folder takes its
// place as a whole.
//
// Every call that gives a code gives 0, or 1 after it has told the operator.
#pragma once

#include "base/core/flags.h"
#include "common/work_folder.h"
#include "job/job_files.h"

namespace ktl {

// Makes `dst` a copy of `src`, which `adapt` may change before anybody sees it. When anything fails, and when
// it is stopped or the program is killed, `dst` is as it was. False then, with errno set; the operator is not
// told.
[[nodiscard]] bool replace_folder(cstr src, cstr dst, const std::function<bool(cstr copy)> &adapt = {},
                                  const stop_flag *stop = nullptr);

// Makes the definition in `dir` the active one of a job, and its finalize path below that of the set-up. The
// capture folder has to be there: a new one in the place of a disk that is off would hide the job.
[[nodiscard]] int store_definition(cstr dir, cstr capture_path, cstr templ_id);

// Writes what belongs to this one job into its copy of the definition.
using job_identifier = std::function<int(cstr job_id, cstr definition)>;
// Makes a job of the definition in `dir`, which stays as it is, below `capture_root`. None, the
// operator is told, and nothing of the job is left, when a step fails.
std::optional<job_place> create_job(cstr dir, cstr templ_id, cstr capture_root,
                                    const job_identifier &identify);

} // namespace ktl
