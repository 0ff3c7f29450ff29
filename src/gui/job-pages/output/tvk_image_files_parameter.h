// The options of an output format: the fields of a small form, whose values are in "image-names-parameter".
#pragma once

#include "job/image_formats.h"

#include <gtk/gtk.h>

GType tvk_image_files_parameter_get_type();
// From the format's `par_scr`, else its `par_file`. One that cannot be built gives a field that stores
// nothing.
GtkWidget *tvk_image_files_parameter_new(const image_files_info_t &format);

void tvk_image_files_parameter_get_cfg(GtkWidget *parameter, ktl_cfg_t &cfg);
// Writes the file too. False, which the operator is told, when that failed.
[[nodiscard]] bool tvk_image_files_parameter_set_cfg(GtkWidget *parameter, ktl_cfg_t &cfg);
// Whether the configuration that was read or written last holds all of its values.
bool tvk_image_files_parameter_is_stored(GtkWidget *parameter);
// What the fields add to the job's script.
std::string tvk_image_files_parameter_get_code(GtkWidget *parameter);
