// The dialog for the main program's own settings.
//
// A TvkDialog: its run gives TVK_DIALOG_OK once they are stored and announced.
#pragma once

#include <gtk/gtk.h>

GType tvk_ktl_prop_get_type();
GtkWidget *tvk_ktl_prop_new();
