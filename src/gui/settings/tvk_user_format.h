// The window in which the operator draws a document size of his own, on a scan of the whole bed.
#pragma once

#include "skv-client/parameters/skv_par.h"

#include <gtk/gtk.h>

GType tvk_user_format_get_type();
GtkWidget *tvk_user_format_new();
// Scans the whole bed with the set's scanner, unless a scan still runs. What is drawn goes into the set,
// which otherwise gets its document size back when the window closes: `size_before`, or without it the
// present one.
void tvk_user_format_set_skv_par(GtkWidget *window, std::shared_ptr<skv_par_t> par,
                                 cstr size_before = nullptr);

// A settings bar has one such window, which gets every set that the bar gets and ends with it.
void tvk_user_format_open(GtkWidget *settings, std::shared_ptr<skv_par_t> par, cstr size_before = nullptr);
void tvk_user_format_close(GtkWidget *settings);
