// Hotkeys without the keyboard: as buttons on the scanner's touch panel, and as a row of buttons in a window.
#pragma once

#include "gui/signals/hotkey.h"

// Writes the panel script, with a button for every binding that has a remote-control id. 0; 1 when it failed.
int hotkey_gen_edip_script(const hotkey_t &hotkey, cstr file);
// Writes it, starts the program's remote control at the port and uploads it to the scanner. 1 without a file
// or a host; else 0, also when the log says that nothing could be sent. The main loop runs meanwhile.
// What is sent stands in `upload_file`, by default the capture pad's in the temporary folder.
int hotkey_gen_send_edip_user_script(const hotkey_t &hotkey, cstr edip_script, int remote_port, cstr host,
                                     cstr proxy, cstr upload_file = nullptr);

GType tvk_hotkey_box_get_type();
GtkWidget *tvk_hotkey_box_new();
// Packs a row with a button for every named binding into `box`, in place of `hotkey_box`, which may be null.
// The caller shows it. A click stops what is running, waits for its end and starts the binding.
GtkWidget *init_hotkey_box(GtkWidget *box, GtkWidget *hotkey_box, hotkey_t &hotkey);
