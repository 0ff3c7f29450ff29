// The list of the job templates, in which one is chosen, removed, or marked for the quick selection.
//
// A TvkDialog, filled when it is shown: its run gives TVK_DIALOG_OK after a choice. The marks are stored when
// it is destroyed, whatever the result.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

// The last two are for scanner settings, and leave out the default template.
enum : int { JOB_TEMPL_BROWSER_CHOOSE = 0, JOB_TEMPL_BROWSER_LOAD = 1, JOB_TEMPL_BROWSER_SAVE = 2 };

GType tvk_job_templ_browser_get_type();
GtkWidget *tvk_job_templ_browser_new();

// Both before it is shown.
void tvk_job_templ_browser_set_mode(GtkWidget *widget, int mode);
void tvk_job_templ_browser_set_templ_id(GtkWidget *widget, cstr templ_id); // selected at first

namespace ktl {

// False after telling that it is gone, since a colleague may have removed it. The next jobs are then made
// with the default template.
bool has_template(GtkWidget *parent, cstr templ_id);

} // namespace ktl

// Of the template chosen; without a choice the id is the one that was set.
std::optional<std::string> tvk_job_templ_browser_get_templ_path(GtkWidget *widget);
std::optional<std::string> tvk_job_templ_browser_get_templ_name(GtkWidget *widget);
std::optional<std::string> tvk_job_templ_browser_get_templ_id(GtkWidget *widget);
