// Editors that only the test harness opens. They store nothing.
#pragma once

#include "img-name/index/index_list.h"

#include <gtk/gtk.h>

// A check box for each place in which an entry may be used, and their mask as a number.
GType tvk_wise_edit_get_type();
GtkWidget *tvk_wise_edit_new();
void tvk_wise_edit_add(GtkWidget *editor, cstr wise, index_wise_t mask);

// TvkDialogs: for a date function, and for an outside program.
GType tvk_date_edit_get_type();
GtkWidget *tvk_date_edit_new();
GType tvk_external_edit_get_type();
GtkWidget *tvk_external_edit_new();
