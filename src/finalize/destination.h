// What is known of a delivery's folder before anything is written there. None of the folders need exist.
#pragma once

#include "finalize/ticket.h"

// Whether a job may deliver into a folder of this name: 0, or FINALIZE_ERR_INVALID_PATH with a log line. What
// somebody has chosen, such as a share that the desktop has mounted, may be called as it likes.
int finalize_check_finalize_path(cstr capture_path, cstr path);

// The finalize path of a job, or that of the set-up: the folder under which the books of all jobs go. It is
// the one of them in which the destination lies. A job that names a folder of its own has the folder above
// it.
std::string finalize_path_above(cstr capture_path, cstr destination);
// Whether a folder is such a finalize path or lies above one: whoever empties it takes the books of other
// jobs.
bool finalize_holds_all_books(cstr capture_path, cstr folder);

// The other jobs that wait, run or are paused, and deliver into this folder or one below it. Their tickets
// name the destination as `image_path`.
std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid);

// When a file or folder has come or was last changed, by the clock of its disk in nanoseconds; 0 for none.
std::int64_t finalize_change_time(cstr path);
// The time in a folder now, by the same clock. 1 without the folder: all that is there later has come since.
// 0 where no file can be made.
std::int64_t finalize_moment(cstr folder);

struct finalize_contents_t {
    int files = 0;                    // at any depth
    std::int64_t newest = 0;          // finalize_change_time() of the last that has come or was changed
    std::string newest_file;          // its path
    std::vector<std::string> folders; // the names of those that lie directly in it
};
finalize_contents_t finalize_contents(cstr folder);
