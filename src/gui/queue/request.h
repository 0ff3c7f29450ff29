// Hands a job to the finalize queue, after the checks and questions that have to come before.
//
// All of them wait for the operator in windows over `parent`, and tell what went wrong. `ktl_job` is the job
// file. `flags` are for the job's numbering script. With `debug` nothing is asked and the destination is
// emptied.
#pragma once

#include "base/core/cstr.h"
#include "finalize/ticket.h"

#include <gtk/gtk.h>

enum : int {
    FINALIZE_REQUEST_OK = 0, // also when the job is in the queue already
    FINALIZE_REQUEST_REFUSED = 1,
    FINALIZE_REQUEST_CANCELLED = 6, // by the operator, or by a check
    FINALIZE_REQUEST_EDIT = 9       // the caller opens the job for editing
};

int tvk_finalize_job(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
int tvk_finalize_marked_images(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
// The marked pages under the numbers that they have in the whole job.
int tvk_finalize_marked_images_normal(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
int tvk_finalize_without_placeholder(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
// Into a folder that may hold other files, but none of the job's names.
int tvk_finalize_job_merge(GtkWidget *parent, cstr ktl_job, int flags, bool debug);
int tvk_finalize_delete_job(GtkWidget *parent, cstr ktl_job, int flags);

// Only delete. A job whose pages are not there, or lie in a folder of another name, loses just its job file,
// at once. The first two ask before, naming each job with its number of pages, and start on No unless all are
// finalized; a no gives FINALIZE_REQUEST_REFUSED. The third is for callers that have asked.
int tvk_delete_job(GtkWidget *parent, cstr ktl_job);
int tvk_delete_jobs(GtkWidget *parent, const std::vector<std::string> &ktl_jobs);
int tvk_delete_job2(GtkWidget *parent, cstr ktl_job);

// Asks what is to become of the folder for a job's images when it holds files, or when another job writes
// there too. Notes the answer in the ticket.
int finalize_check_helper(GtkWidget *parent, cstr path, finalize_ticket_t &ticket);
