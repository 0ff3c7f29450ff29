// The dialog in which an operator says who he is, and proves it.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

enum : unsigned { TVK_LOGIN_WITH_EXIT = 1, TVK_LOGIN_WITH_CANCEL = 2 };
enum : int { TVK_LOGIN_OK = 0, TVK_LOGIN_CANCEL = 1, TVK_LOGIN_EXIT = 3 };

// With TVK_LOGIN_OK a user of the file has become the current one. No switch of the program spares the
// password.
int tvk_login_run(GtkWidget *parent, cstr file, unsigned policy);
