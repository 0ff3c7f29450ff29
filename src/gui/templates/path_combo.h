// A folder chooser in one line, which remembers the folders used before.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

struct tvk_path_combo_setup_t {
    std::string label, tooltip, browser_title;
    std::string
        file; // of the history, among the settings of all users; read when shown, written when destroyed
    std::string cfg_id; // the item of the main configuration that follows the active folder
    std::string env_id; // the symbol that stands in while that item is empty
    std::string def_id; // the symbol that "Default" applies
};

GType tvk_path_combo_get_type();
GtkWidget *tvk_path_combo_new(tvk_path_combo_setup_t setup);
GtkWidget *create_capture_path_combo();
GtkWidget *create_finalize_path_combo();

// To the history, unless it is there; when that is full the oldest folder makes room.
void tvk_path_combo_add_entry(GtkWidget *widget, cstr path, long time);
// Makes this folder the active one, but leaves the setting alone; for none, the folder of the setting.
void tvk_path_combo_show_path(GtkWidget *widget, cstr path);
// The active folder.
std::optional<std::string> tvk_path_combo_get_path(GtkWidget *widget);
