// The "Hotkey Editor": a TvkDialog, shown or run, in which a hotkey list is built, tried, and exported as the
// sidebar of the active view, as a page for remote control or as a hotkey file.
//
// It begins with the list of that sidebar, and follows it while the operator has not made the list his own.
#pragma once

#include <gtk/gtk.h>

GType tvk_signal_hotkey_get_type();
GtkWidget *tvk_signal_hotkey_new();
