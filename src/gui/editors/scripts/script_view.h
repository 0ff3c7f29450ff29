// The editor of GUI scripts: the tree of items, the attributes of the selected one, the elements from which
// new ones are made, and a trial run.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_script_view_get_type();
GtkWidget *tvk_script_view_new();

// Describes the elements and their attributes, from the next load on. None is the installed file.
void tvk_script_view_set_prototype_file(GtkWidget *view, cstr file);
// A file that does not exist, and none, begin as one window. 0; 1, after an error box, when it cannot be read
// or has a fault: what was edited then stays, under its own name.
int tvk_script_view_set_file(GtkWidget *view, cstr file);
// 0; 1, after a box, when there is nothing to write or it failed, and the old file stays.
[[nodiscard]] int script_view_write_script(GtkWidget *view, cstr file);
