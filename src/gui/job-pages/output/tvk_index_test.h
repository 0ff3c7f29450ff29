// The dialog that shows, before anything is scanned, the names and texts that a job's script gives.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_index_test_get_type();
GtkWidget *tvk_index_test_new(); // a TvkDialog
// Runs the "num-script" of that folder. Names that come twice are reported once the dialog is on the screen.
void tvk_index_test_set_path(GtkWidget *dialog, cstr path);

// All of it, modal over the window of `parent`.
void tvk_index_test_run(GtkWidget *parent, cstr path);
