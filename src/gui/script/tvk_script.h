// TvkScript: a box that holds a script and the widgets built from it. The script ends after them.
#pragma once

#include "gui/script/script.h"

#include <gtk/gtk.h>

GType tvk_script_get_type();
#define TVK_IS_SCRIPT(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_script_get_type())

GtkWidget *tvk_script_new();
// Builds the item `root`. A script that does not load gives a box with an error label; no file or text gives
// null. The accelerator group may be null.
GtkWidget *tvk_script_from_file(cstr file, cstr root, GtkAccelGroup *accel_group);
GtkWidget *tvk_script_from_mem(cstr text, cstr root, GtkAccelGroup *accel_group);

// Whether all of the item was built.
bool tvk_script_is_whole(GtkWidget *widget);
// Null when it did not load, and once the box is destroyed.
ktl_script_t *tvk_script_get_script(GtkWidget *widget);
// ktl_script_change_state for the box's script; the box may be null.
int tvk_script_change_state(GtkWidget *widget, cstr state);
// ktl_script_var_set for the box's script.
int tvk_script_var_set(GtkWidget *widget, cstr type, cstr id, void *value);
