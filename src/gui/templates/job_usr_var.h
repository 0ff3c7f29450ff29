// The form for the values of a job's index variables. The job's own GUI script builds it; without one it has
// the single field "Job name".
//
// Its signals "usr-var-length-ok", "usr-var-changed" and "usr-var-clear" have one int; that of the first
// tells whether every field has an acceptable length.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <gtk/gtk.h>

enum : int { JOB_USR_VAR_CREATE = 1, JOB_USR_VAR_EDIT = 2 }; // the second for a job that was loaded

GType tvk_job_usr_var_get_type();
GtkWidget *tvk_job_usr_var_new(); // empty

// For the next script. A width below 1 leaves that of the script.
void tvk_job_usr_var_set_orientation(GtkWidget *widget, int orientation);
void tvk_job_usr_var_set_label_entry_x(GtkWidget *widget, int label_x, int entry_x);

// Builds it anew, from the built-in script when the file `script` is none, missing or of no use. False, after
// a message, when that fails too.
bool tvk_job_usr_var_set_script(GtkWidget *widget, cstr script, int mode);
void tvk_job_usr_var_clr_script(GtkWidget *widget);
const char *tvk_get_default_job_index_script();
// The script asks for a job window without its Create button.
bool tvk_job_usr_var_is_disable_create_button(GtkWidget *widget);

// Stores the fields INTO `cfg` and writes it. False when that failed; the operator has been told.
bool tvk_job_usr_var_set_cfg(GtkWidget *widget, ktl_cfg_t *cfg);
// Fills the fields FROM `cfg`; null leaves their defaults. Neither call keeps the pointer.
void tvk_job_usr_var_get_cfg(GtkWidget *widget, ktl_cfg_t *cfg);
// The same for what another form of this job has stored: job counters keep their numbers, and draw none.
void tvk_job_usr_var_take_over(GtkWidget *widget, ktl_cfg_t &cfg);

void tvk_job_usr_var_set_focus(GtkWidget *widget);
void tvk_job_usr_var_confirm(GtkWidget *widget); // the values were used: counters go on
void tvk_job_usr_var_clear(GtkWidget *widget);

// None until the form has emitted one of its signals, and for an empty text. The first two are trimmed.
std::optional<std::string> tvk_job_usr_var_get_val(GtkWidget *widget); // of all fields in a row
std::optional<std::string> tvk_job_usr_var_get_var_val(GtkWidget *widget, cstr var);
std::optional<std::string> tvk_job_usr_var_get_data(GtkWidget *widget); // the fields' "data" in a row
