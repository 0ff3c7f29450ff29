// A window with a button for every signal of the table, and a choice of the program's state.
#pragma once

#include <gtk/gtk.h>

// A TvkDialog that is only shown, so closing destroys it.
GType tvk_script_signal_test_get_type();
GtkWidget *tvk_script_signal_test_new();
