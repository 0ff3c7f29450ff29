// The dialogs in which a supervisor manages the users and the rights of their groups. Nothing reaches the
// files before Save; only the switch of the user management acts at once, until the dialog is closed.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// Users and rights, in the environment's files, with what is new in the shipped ones.
void tvk_user_list_dialog_run(GtkWidget *parent);
// The rights of one file alone. TVK_DIALOG_OK when they were saved.
int tvk_modes_dialog_run(GtkWidget *parent, cstr file);
