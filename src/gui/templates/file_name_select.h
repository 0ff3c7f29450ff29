// The dialog that asks for the name of a new job template, a comment and the values of its index variables.
//
// A TvkDialog: its run gives TVK_DIALOG_OK with a name that is safe as that of a folder. Read it before it is
// destroyed.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"
#include "gui/templates/folder_browser.h"

#include <gtk/gtk.h>

GType tvk_file_name_select_get_type();
GtkWidget *tvk_file_name_select_new();

// The folder in which the name may be taken already.
void tvk_file_name_select_set_path(GtkWidget *widget, cstr path);
// What is in it as the operator knows it. The question before a save over something newer says so.
void tvk_file_name_select_set_seen(GtkWidget *widget, const ktl::folder_states &seen);
void tvk_file_name_select_set_title(GtkWidget *widget, cstr title);
void tvk_file_name_select_set_name(GtkWidget *widget, cstr name);
void tvk_file_name_select_set_short_comment(GtkWidget *widget, cstr comment);
// None when empty. The name is trimmed.
std::optional<std::string> tvk_file_name_select_get_name(GtkWidget *widget);
std::optional<std::string> tvk_file_name_select_get_short_comment(GtkWidget *widget);

// The form of the variables, as in job_usr_var.h: set_cfg stores it INTO `cfg`, get_cfg fills it.
void tvk_file_name_select_set_script(GtkWidget *widget, cstr script);
bool tvk_file_name_select_set_cfg(GtkWidget *widget, ktl_cfg_t *cfg);
void tvk_file_name_select_get_cfg(GtkWidget *widget, ktl_cfg_t *cfg);

// Makes the file "job" in `path` that of this template. The maker's check button goes before `def_templ`. 0,
// or 1 after a message.
[[nodiscard]] int tvk_file_name_select_save_job_file(GtkWidget *widget, cstr path, cstr name, cstr id,
                                                     int def_templ);
