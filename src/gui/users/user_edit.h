// The dialog in which one user is made, edited or given a new password.
#pragma once

#include "gui/users/user_file.h"

#include <gtk/gtk.h>

enum : unsigned { TVK_USER_EDIT_NEW = 1, TVK_USER_EDIT_USER = 2, TVK_USER_EDIT_PASSWD = 4 };

// Whoever is no supervisor has to know the user's password, and can change nothing but that. `problem` tells
// why the result cannot be taken, or null. None when it was cancelled.
std::optional<user_t> tvk_user_edit_run(GtkWidget *parent, unsigned policy, const user_t &user,
                                        bool by_supervisor,
                                        const std::function<const char *(const user_t &)> &problem);

// "Supervisor", "Officer" or "Operator", translated.
const char *user_group_text(mask_t mode);
GtkWidget *password_entry_new(const char *name);
