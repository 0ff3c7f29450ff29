// TvkFinalize: shows the finalize queue and lets the operator steer it.
//
// It loads the queue when it is realized, looks for new tickets every second, and ends the worker when it is
// destroyed. It handles the signals "signal-finalize-...".
#pragma once

#include "base/core/cstr.h"
#include "finalize/job_list.h"

#include <functional>
#include <gtk/gtk.h>

GType tvk_finalize_get_type();
#define TVK_IS_FINALIZE(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_finalize_get_type())

GtkWidget *tvk_finalize_new();
// From the item "finalize-menu" of a file in the scripts folder, in place of the last one.
void tvk_finalize_set_menu(GtkWidget *finalize, cstr menu_file);
void tvk_finalize_set_start_auto(GtkWidget *finalize, bool on);
void tvk_finalize_set_shutdown(GtkWidget *finalize, int mode); // FINALIZE_AFTER_ of after_queue.h
GtkWidget *tvk_finalize_get_status(GtkWidget *finalize);       // its status bar
// Told of each job whose files are written, and of each that fails, cannot start or is aborted elsewhere.
void tvk_finalize_on_news(GtkWidget *finalize, std::function<void(const finalize_row_t &job)> told);
// All that have failed or cannot start; the last one is the newest.
std::vector<finalize_row_t> tvk_finalize_troubled(GtkWidget *finalize);
// Those that this program has handed to the queue. It works on them as long as one runs here or is to run.
// When all others lack their path it tries them once more, and then tells on_message of them.
void tvk_finalize_add_own_job(GtkWidget *finalize, cstr jobid);
bool tvk_finalize_works_on_own_jobs(GtkWidget *finalize);
// The computer and account that run the queue, as "desk-a (anna)"; empty when it runs here.
std::string tvk_finalize_other_place(GtkWidget *finalize);

// What the next second would do, now. The first also shows the jobs that were edited since they were ready.
void tvk_finalize_check_new_jobs(GtkWidget *finalize);
void tvk_finalize_start_jobs(GtkWidget *finalize);
