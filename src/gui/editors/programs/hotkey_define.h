// A TvkDialog that takes one key with its modifiers. Its run gives TVK_DIALOG_OK after Ok.
#pragma once

#include <gtk/gtk.h>
#include <utility>

GType tvk_hotkey_define_get_type();
GtkWidget *tvk_hotkey_define_new();

void tvk_hotkey_define_set_state_key(GtkWidget *dialog, unsigned state, int key);
// What was pressed last, also after Cancel.
std::pair<unsigned, int> tvk_hotkey_define_get_state_key(GtkWidget *dialog);
