// What the browsers of templates and of views share: both list folders that describe themselves in a file
// "job".
#pragma once

#include "cfg/ktl_cfg.h"
#include "gui/dialog/list_view.h"
#include "gui/dialog/tvk_dialog.h"

#include <map>

namespace ktl {

// Lets the list fill the dialog, and adds its Select button, which is insensitive at first.
GtkWidget *set_up_folder_browser(TvkDialog *dialog, list_view &list, int columns,
                                 const std::function<void()> &choose);
void add_browser_cancel_button(TvkDialog *dialog, const char *log_line);

// The names of the folders in `dir`, sorted.
std::vector<std::string> folders_in(cstr dir);
// A file of such a folder; null when it is missing or cannot be read.
std::shared_ptr<ktl_cfg_t> read_folder_file(cstr folder, cstr name);
// Changes whenever somebody saves one of its files; empty for a folder that is missing.
std::string folder_state(cstr folder);
// Those of the folders in `dir`, by their names.
using folder_states = std::map<std::string, std::string>;
folder_states folder_states_in(cstr dir);

} // namespace ktl
