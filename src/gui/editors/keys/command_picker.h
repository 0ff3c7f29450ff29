// The two ways to edit the command of a key without typing it. Both take it from an entry and put it back
// there; `app` is a HOTKEY_APP_ code.
#pragma once

#include <gtk/gtk.h>

namespace ktl::editors {

// Shows a modal list of that program's commands, which goes with the entry, and returns it.
GtkWidget *show_command_picker(GtkWidget *entry, int app);
// Runs the dialog of a hotkey program.
void edit_as_program(GtkWidget *entry, int app);

} // namespace ktl::editors
