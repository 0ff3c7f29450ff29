// What is known of a delivery's folder before anything is written there. None of the folders need exist.
#pragma once

#include "finalize/ticket.h"

// With links and ".." followed, and a final "/": one folder lies in another when it begins with it.
std::string finalize_real_folder(cstr path);
// Whether a folder is the other one or lies below it, also by another spelling on a disk that ignores case.
bool finalize_lies_in(cstr folder, cstr outer);

// Whether a job may deliver into a folder of this name: 0, or FINALIZE_ERR_INVALID_PATH with a log line. What
// somebody has chosen, such as a share that the desktop has mounted, may be called as it likes.
int finalize_check_finalize_path(cstr capture_path, cstr path);

// The finalize path of a job, or that of the set-up: the folder under which the books of all jobs go. It is
// the one of them in which the destination lies. A job that names a place of its own has the folder above it.
std::string finalize_path_above(cstr capture_path, cstr destination);
// Whether a folder is such a finalize path or lies above one: whoever empties it takes the books of other
// jobs.
bool finalize_holds_all_books(cstr capture_path, cstr folder);

// The other jobs that wait, run or are paused, and deliver into this folder or one below it. Their tickets
// name the destination as `image_path`.
std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid);
// The same for jobs that were queued before this one or are built already, and with those that are to empty a
// folder above.
std::vector<finalize_ticket_t> finalize_earlier_jobs(const finalize_ticket_t &ticket, cstr folder);

// The home keeps a list of the folders that jobs have begun to write to, for those who were asked about one
// before. The markers do not tell: they go when the operator clears the queue.
void finalize_note_delivery(cstr jobid, cstr folder);
// How long the list is now.
int finalize_deliveries();
// Another job that has come to it since, with a folder that lies in one of those shown. Empty for none.
std::string finalize_delivered_since(const finalize_shown_t &shown, cstr own_jobid);

struct finalize_contents_t {
    int files = 0;                    // at any depth
    int newest = 0;                   // when the last of them came or was changed, by the clock of its disk
    std::vector<std::string> folders; // the names of those that lie directly in it
};
finalize_contents_t finalize_contents(cstr folder);
