// Turns the jobs and templates of the 4.xx generation, a symbol file each, into folders of definition files.
//
// The old files stay, and get a mark once everything else is written. Progress and errors go to standard
// output.
#pragma once

#include "base/core/cstr.h"

// Leaves a ".ktl-job" beside the ".skv-ktl-job". 0, also for a job that has the mark; or -1.
int convert_job(cstr job_file);
// All old templates, jobs and default settings; one that fails does not stop the rest. With
// `ignore_converted` marks are neither heeded nor set. 0; 1 when the template folders are not known.
int convert_all_jobs(int ignore_converted);
