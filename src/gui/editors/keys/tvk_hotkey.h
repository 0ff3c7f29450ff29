// The editor of one hotkey file: a row for each key, with its command and the text of its button.
//
// It emits "hotkey_changed" after an edit of a key, command or text, "hotkey_save" for its save button, and
// "hotkey_close" as it is destroyed.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_hotkey_get_type();
GtkWidget *tvk_hotkey_new();

// A HOTKEY_APP_ code: whose commands are offered, and for whom the file is written.
void tvk_hotkey_set_app(GtkWidget *editor, int app);
enum : unsigned { TVK_HOTKEY_SAVE_BUTTON = 1 };
void tvk_hotkey_set_policy(GtkWidget *editor, unsigned policy);

// Shows an area for what running commands print; the other two do nothing without it.
void tvk_hotkey_set_debug_mode(GtkWidget *editor);
void tvk_hotkey_set_text(GtkWidget *editor, cstr text); // appends
void tvk_hotkey_clr_text(GtkWidget *editor);

// 0; 1 when it cannot be read, which leaves no rows.
int tvk_hotkey_load_file(GtkWidget *editor, cstr file);
// 0; 1 when it failed, and the old file stays. After a failed load nothing is written until there is a row.
[[nodiscard]] int tvk_hotkey_write_file(GtkWidget *editor, cstr file);

// Appends a row with this command, ready for its key.
void tvk_hotkey_set_hotkey_str(GtkWidget *editor, cstr str);
