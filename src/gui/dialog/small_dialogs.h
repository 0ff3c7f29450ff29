// Ready-made windows for the operator and for service.
#pragma once

#include <gtk/gtk.h>

// Who made the program; returns when the box is closed.
void tvk_about(GtkWidget *parent);

// Every icon, built in and from the active icon folder. A TvkDialog to run; Close gives 2.
GType tvk_icon_view_get_type();
GtkWidget *tvk_icon_view_new();

// Edits the paths of the outside programs. A TvkDialog to run.
GType tvk_global_symbols_get_type();
GtkWidget *tvk_global_symbols_new();

// Test switches and the debug script. The main window offers it while this bit of global_prop.tvk_mode is
// set.
constexpr int MODE_SIGNAL_TEST = 0x10;
GType tvk_ktl_debug_get_type();
GtkWidget *tvk_ktl_debug_new();
void ktl_debug_dialog(GtkWidget *parent); // shows one, unless one is open
void ktl_signal_entry_load();             // asks the debug commands to load a signal script
