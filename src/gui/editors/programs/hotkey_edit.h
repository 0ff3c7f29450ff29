// A TvkDialog that edits the program of one key. Its run gives TVK_DIALOG_OK after Select.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_hotkey_edit_get_type();
GtkWidget *tvk_hotkey_edit_new();

// Stops the program that runs. 0; 1 for a text that the compiler refuses, and nothing changes.
int tvk_hotkey_edit_set_hotkey_str(GtkWidget *dialog, cstr text);
std::string tvk_hotkey_edit_get_hotkey_str(GtkWidget *dialog);
