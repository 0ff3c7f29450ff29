// The jobs of this workstation, as the job browser lists them. Nothing is locked or created for that, and the
// operator is not told of a job that cannot be read: its summary says so.
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <vector>

enum : int {
    JOB_CHECK_OK = 0,
    JOB_CHECK_NO_CAPTURE_DIR = 0x4020001,
    JOB_CHECK_CAPTURE_DIR_DENIED = 0x4020002,
    JOB_CHECK_NO_JOB_DIR = 0x4020003,
    JOB_CHECK_JOB_DIR_DENIED = 0x4020004,
    JOB_CHECK_NO_PATH = 0x4020005,
    JOB_CHECK_NO_DIR_INFO = 0x4020006,
    JOB_CHECK_DIR_INFO_DENIED = 0x4020007
};

// Whether a capture folder, its "job" and the "job-dir-info" in that can be read and written. The first that
// cannot is printed and logged.
int ktl_check_job_files(cstr capture_path);

enum : int {
    JOB_STATUS_USABLE = 0,
    JOB_STATUS_NEEDS_CONVERT = 1,
    JOB_STATUS_UNKNOWN = 2,
    JOB_STATUS_DENIED = 3,
    JOB_STATUS_NO_JOB_DIR = 4,
    JOB_STATUS_CAPTURE_DENIED = 5,
    JOB_STATUS_NOT_FOUND = 6, // its capture folder, or the job file names none
    JOB_STATUS_NEWER = 7,
    JOB_STATUS_OLDER = 8
};

inline constexpr int JOB_VERSION_CURRENT = 600;

struct job_summary_t {
    std::string job_id; // by the job file's name, whatever its definition says
    std::string job_file, capture_path;
    int status = JOB_STATUS_USABLE;
    bool listed = true; // else it is shown only among all jobs

    // For the operator. Any of the first three may tell what is wrong instead.
    std::string shown_id, name, info;
    std::string created, modified, templ_id, user, ktl_user, version;
    int images = 0;
};

// `version` counts where the job names none.
job_summary_t job_summary_read(cstr job_file, cstr capture_path, int version);
// Job files of the old format that are not converted yet, then those of the older and the current jobs
// folders.
std::vector<job_summary_t> job_list_read();

// Points a job file to the folder that its job was moved to, and reads the job anew. None when the file
// cannot be changed.
std::optional<job_summary_t> job_relocate(cstr job_file, cstr capture_path);
