// The dialog that asks for the name and the index values of a new job, and where it is to be kept.
//
// A TvkDialog: its run gives JOB_NAME_EXIT_OK only while the job index form holds a valid entry.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <gtk/gtk.h>
#include <string>

enum : int { JOB_NAME_EXIT_OK = 0, JOB_NAME_EXIT_CANCEL = 1 };

GType tvk_job_name_get_type();
GtkWidget *tvk_job_name_new();

void tvk_job_name_set_title(GtkWidget *widget, cstr title);
void tvk_job_name_set_job_index_script(GtkWidget *widget, cstr script);
void tvk_job_name_set_page_index_script(GtkWidget *widget, cstr script, cstr group);

// Fill the dialog FROM `cfg`. Job counters draw their next number, unless `cfg` is `numbered` already.
void tvk_job_name_get_job_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg, bool numbered = false);
void tvk_job_name_get_page_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg);
// Store it INTO `cfg`, the first with numbering start and finalize path. It gives false when the file could
// not be written; the operator has been told.
bool tvk_job_name_set_job_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg);
void tvk_job_name_set_page_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg);

// The name that was last valid.
std::string tvk_job_name_get_job_name(GtkWidget *widget);
// A job was made with these values: its counters go on.
void tvk_job_name_confirm(GtkWidget *widget);

namespace ktl {

// With the forms of the definition in `dir`, filled from the two.
GtkWidget *job_name_dialog(cstr title, cstr dir, cstr templ_id, ktl_cfg_t &job_index, ktl_cfg_t &page_index,
                           bool numbered = false);

} // namespace ktl
