// A window with the text of a file, such as a log, as it was when the window opened.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

enum : unsigned { TVK_SHOW_FILE_LOG = 2 }; // starts at the end and offers to save the text

GType tvk_show_file_get_type();
// Opens one and gives it; null without a file. A file that cannot be read is told in place of its text.
GtkWidget *tvk_show_file(cstr file, cstr title, unsigned flags);
