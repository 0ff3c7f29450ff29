// A vertical box that binds the controls in it to one set and one resolution.
#pragma once

#include "skv-client/parameters/skv_par.h"

#include <gtk/gtk.h>

GType tvk_setbox_get_type();
GtkWidget *tvk_setbox_new();
// Binds a TvkSet from now on; the caller packs it.
void tvk_setbox_append_child(GtkWidget *setbox, GtkWidget *child);
// Null for none.
void tvk_setbox_set_skv_par(GtkWidget *setbox, std::shared_ptr<skv_par_t> par);
// It shows at the next update.
void tvk_setbox_set_dpi(GtkWidget *setbox, int dpi);
