// The list of the workstation's scanners, in which they are added, edited, removed and chosen. In a
// stand-alone program and in the maker's mode it also acts on the scanners themselves.
//
// A TvkDialog, filled when it is shown: its run gives TVK_DIALOG_OK after Select.
#pragma once

#include <gtk/gtk.h>
#include <optional>
#include <string>

GType tvk_device_finder_get_type();
GtkWidget *tvk_device_finder_new();
// Of the scanner chosen with Select.
std::optional<std::string> tvk_device_finder_get_id(GtkWidget *widget);
bool tvk_device_finder_if_changed(GtkWidget *widget);

// For the finders that are made from now on.
void tvk_device_finder_set_standalone(bool standalone);

// The finder as the whole of a program whose environment is read.
int main_device_finder(int argc, char **argv);

namespace ktl {

// Runs a finder over the window of `parent`, which may be null: the id of the scanner chosen, if any.
std::optional<std::string> choose_scanner(GtkWidget *parent);

} // namespace ktl
