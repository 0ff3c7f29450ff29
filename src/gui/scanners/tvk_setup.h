// The dialog "Default Settings": language, first scanner, folders, image viewer and workstation id.
#pragma once

#include "common/ktl_env.h"

#include <gtk/gtk.h>

GType tvk_setup_get_type();
// A TvkDialog, to be run, that shows and saves the settings of `env`; null is the program's. At the `first`
// start it has no Cancel button.
GtkWidget *tvk_setup_new(ktl_env_t *env, bool first);

// Leads a new user through it, and returns when it is closed.
void dialog_setup(ktl_env_t *env);
