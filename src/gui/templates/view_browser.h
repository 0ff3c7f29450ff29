// The list of the user's and the system's views.
//
// A TvkDialog, filled when it is shown: its run gives TVK_DIALOG_OK after Select.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

GType tvk_view_browser_get_type();
GtkWidget *tvk_view_browser_new();

// The one that is selected at first, by its folder or its name.
void tvk_view_browser_set_view_name(GtkWidget *widget, cstr view_name);
// Of the view chosen. One that does not describe itself has no path.
std::optional<std::string> tvk_view_browser_get_view_name(GtkWidget *widget);
std::optional<std::string> tvk_view_browser_get_view_path(GtkWidget *widget);
