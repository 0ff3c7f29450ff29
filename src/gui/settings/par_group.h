// The button groups of the settings bar. Each stands for one setting and has a button for every value that
// the scanner offers; some buttons also open a window with the settings that belong to their value.
#pragma once

#include "skv-client/parameters/skv_par.h"

#include <gtk/gtk.h>

// All groups in their order, as tool items. `close_user_format` is for those whose choice spoils its picture.
std::vector<GtkWidget *> tvk_par_groups_new(const std::function<void()> &close_user_format);
// Closes its windows too. Null for none.
void tvk_par_group_set(GtkWidget *group, std::shared_ptr<skv_par_t> par);
