// What holds for all windows of a program, whoever makes them.
#pragma once

#include <gtk/gtk.h>

namespace ktl {

// After gtk_init, once. From then on
// - a toggle that is on shows it under the pointer too;
// - a question comes to the front when another window is used, and only keys typed into it answer it;
// - the keyboard goes back to the window that a dialog was over, also when several close at once.
void set_window_habits();

// Puts a window over that of `parent`. Without one it must not get lost behind the others: it comes over the
// window that has to be answered first, else the one that had the keyboard last, else the program's oldest.
void put_over(GtkWidget *window, GtkWidget *parent);

// Brings a window to whoever asks for it, also from another workspace.
void bring_here(GtkWindow *window);

} // namespace ktl
