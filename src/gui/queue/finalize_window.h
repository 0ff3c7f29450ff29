// The one window of a program that holds the finalize queue. Closing it ends the program, after a question.
#pragma once

#include <gtk/gtk.h>

// Opens it, unless it is open. The result is the TvkFinalize in it. Beside the main window it starts as an
// icon.
GtkWidget *finalize_open_window(bool in_main_program = false);
// The same for the main program, with its switches. Null when they say that it has no queue of its own.
GtkWidget *finalize_init();
// Null while there is no window.
GtkWidget *finalize_get_widget();
