// File choosers of the hotkey editors, which remember the last file of each kind.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>
#include <utility>

enum : int { HOTKEY_FILE_SIGNAL = 1, HOTKEY_FILE_SOURCE = 2 }; // "*.ktl-signal", "*.hotkey-src"

// Nothing when cancelled. The name to write gets the extension of its kind.
std::optional<std::string> hotkey_get_write_file_name(GtkWidget *parent, int typ, cstr title);
std::optional<std::string> hotkey_get_read_file_name(GtkWidget *parent, int typ, cstr title);

void hotkey_set_path_name(int typ, cstr path);
// Folder and file name; empty when there was none yet.
std::pair<std::string, std::string> hotkey_get_path_name(int typ);
