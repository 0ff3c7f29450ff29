// The dialog in which the choices of a combo box or radio box are edited.
#pragma once

#include "gui/job-pages/variables/index_form.h"

#include <gtk/gtk.h>

GType tvk_index_combo_entry_get_type();

// Modal over the window of `parent`; none when it is cancelled. With `path_browser` the values are folders
// that can only be chosen.
std::optional<std::vector<index_combo_entry_t>>
tvk_index_combo_entry_run(GtkWidget *parent, const std::vector<index_combo_entry_t> &choices, int data_typ,
                          bool path_browser);
