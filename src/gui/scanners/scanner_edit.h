// The dialog in which one scanner's definition file is made or changed.
//
// A TvkDialog: its run gives TVK_DIALOG_OK once the file is written.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

enum : int {
    SCANNER_EDIT_NEW = 0, // saves under a new id
    SCANNER_EDIT_FILE = 1 // saves to the file that was set, which need not exist yet
};

GType tvk_scanner_edit_get_type();
// A stand-alone program and the maker's mode have a field for the MAC address.
GtkWidget *tvk_scanner_edit_new(bool standalone = false);
void tvk_scanner_edit_set_mode(GtkWidget *widget, int mode);
// Fills the fields from it.
void tvk_scanner_edit_set_file(GtkWidget *widget, cstr file);
void tvk_scanner_edit_set_name(GtkWidget *widget, cstr name);
