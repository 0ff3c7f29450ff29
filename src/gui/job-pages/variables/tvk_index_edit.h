// The dialog in which one variable of a job index or page index is made or changed.
#pragma once

#include "gui/job-pages/variables/index_form.h"

#include <gtk/gtk.h>

GType tvk_index_edit_get_type();

// Asked on "Ok", with the dialog as parent for what it has to tell; false keeps the dialog open.
using index_edit_accept = std::function<bool(GtkWidget *dialog, const index_variable_t &variable)>;

// Modal over the window of `parent`. Without `variable` a new one is made. Names in `index_list`, which may
// be null, are taken. Whether a variable was accepted.
bool tvk_index_edit_run(GtkWidget *parent, int index_typ, std::shared_ptr<index_list_t> index_list,
                        const std::optional<index_variable_t> &variable, index_edit_accept accept);
