// The window in which a job is created from a template, or an existing one is edited and sent on its way.
//
// A TvkDialog that loads the default template whenever it is shown; its run gives a JOB_EXIT_ code. It emits
// "job_open" when it is shown and "job_close" when it is destroyed, and answers the script signals
// "signal-job-show-view-page" ("tab=NAME") and "signal-job-exit".
#pragma once

#include "gui/jobs/job_pages.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

// What the caller is to do with the window's job.
enum : int {
    JOB_EXIT_CANCEL = 1,
    JOB_EXIT_VIEWER = 2,
    JOB_EXIT_SELECT = 3,
    JOB_EXIT_CREATE = 4,
    JOB_EXIT_FINALIZE = 5,
    JOB_EXIT_FINALIZE_DELETE = 6,
    JOB_EXIT_DELETE = 7
};

struct TvkJob;
GType tvk_job_get_type();
#define TVK_JOB(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_job_get_type(), TvkJob)

GtkWidget *tvk_job_new();

// Into a window that is shown, at this page. 1; 0 for a job that is missing, and after a message for one that
// cannot be read or is in the finalize queue.
int tvk_job_load_job(GtkWidget *widget, cstr job_file, int page);
// Empties its forms and lists.
void tvk_job_close(TvkJob *job);

// Of the job that was loaded or created.
std::optional<std::string> tvk_job_get_job_file(TvkJob *job);
std::optional<std::string> tvk_job_get_job_capture_path(TvkJob *job);

void tvk_job_show_page(TvkJob *job, int page); // nothing for a page that it does not have
void tvk_job_set_job_page_focus(TvkJob *job);
