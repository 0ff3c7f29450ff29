// A signal file as one table, in which its keeper sets what is offered and recorded, and under which texts.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_signal_edit_get_type();
GtkWidget *tvk_signal_edit_new();

// The file is read now with `load`, and whenever the table is shown. One that could not be read is not saved;
// a save keeps the old file with ".bak" appended.
void tvk_signal_edit_set_list(GtkWidget *editor, cstr file, bool load);
