// Whole jobs on their way between workstations.
//
// A call gives none, or false, after it has told the operator or he has cancelled. No new folder is left
// then. A job that another program has open is refused. Where pages are missing or damaged, the operator
// learns which, and decides.
#pragma once

#include "base/core/flags.h"
#include "job/job_files.h"

namespace ktl {

// Runs work that may take hours and gives its result. It raises the flag to cut the work short.
using copy_runner = std::function<bool(const std::function<bool()> &copy, stop_flag &stop)>;

// Copies the capture folder to folder/WORKSTATION_ID/job_id. An earlier export there is replaced as a whole
// when the new one is complete; anything else that lies there stays. The caller holds the job's lock.
[[nodiscard]] bool export_job(cstr capture_path, cstr job_id, cstr folder, const copy_runner &run);

// Whether a folder is the capture folder of a job that can be read.
[[nodiscard]] bool holds_job(cstr folder);
// Makes a copy of the job in `source`, below `destination`, a job of this workstation. It keeps its id unless
// that is taken. A job that lies there already is not copied.
std::optional<job_place> import_job(cstr source, cstr destination, const copy_runner &run);

} // namespace ktl
