// A new job straight from a template, without the job window.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// Asks for the job's name and index values, over the window of `widget`, which may be null. With `debug`
// nothing is asked and the job is named after the template. 0, and last_job(last_made_quickly) is the new job
// file; or 1 when the operator cancels or has been told of a failure, and nothing of the job is left.
int tvk_job_create_job_quick(GtkWidget *widget, cstr templ_id, int debug);
