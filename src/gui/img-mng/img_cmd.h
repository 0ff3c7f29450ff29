// The page index form: the fields of a job's page index variables, built from its "page-index-script".
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <functional>
#include <gtk/gtk.h>

GType tvk_img_cmd_get_type();
GtkWidget *tvk_img_cmd_new();

// These count for the next script that is set.
void tvk_img_cmd_set_parent(GtkWidget *form, GtkWidget *parent); // of the dialogs that fields open
void tvk_img_cmd_set_orientation(GtkWidget *form, int orientation);
// Whose values it shows: those of a page, or those with which a job's pages start, where counters store their
// number too.
enum : int { IMG_CMD_PAGE = 0, IMG_CMD_NEW_JOB = 1, IMG_CMD_JOB = 2 };
void tvk_img_cmd_set_init(GtkWidget *form, int init);
void tvk_img_cmd_set_label_entry_x(GtkWidget *form, int label_x, int entry_x);

// Builds the form anew; its fields keep their values below `group`. 1; 0, and the form is empty, without a
// script or when it cannot be built.
int tvk_img_cmd_set_script(GtkWidget *form, cstr script, cstr group);
void tvk_img_cmd_clr_script(GtkWidget *form);

// 1 with a script, else 0.
// The fields store into `cfg`, and write its file if it has one: in a page's form those that were typed since
// they were loaded or stored last.
int tvk_img_cmd_set_cfg(GtkWidget *form, ktl_cfg_t *cfg);
int tvk_img_cmd_get_cfg(GtkWidget *form, ktl_cfg_t *cfg); // the fields take their values from `cfg`

// Called when the operator changed a field.
void tvk_img_cmd_on_changed(GtkWidget *form, std::function<void()> func);
