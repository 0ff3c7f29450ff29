// The operator's settings for the queue, of which there is one: whether waiting jobs start by themselves.
#pragma once

#include <gtk/gtk.h>

// TvkFinalizeProp, a TvkDialog. Ok writes the settings.
GType tvk_finalize_prop_get_type();
GtkWidget *tvk_finalize_prop_new();

// From the file into the queue, unless the command line wants every job started by hand. Nothing changes when
// it is damaged.
void finalize_read_properties(GtkWidget *finalize);
