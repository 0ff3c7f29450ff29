// Modal choosers for files and folders.
//
// Each opens over the window of `widget` (which may be null) and starts in `folder` when one is given. The
// result is none when the operator cancels, that window is destroyed, or the program ends.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>
#include <vector>

std::optional<std::string> dir_sel(GtkWidget *widget, cstr title, cstr folder);
// `name` is the file proposed. Lists all files, or those that match `patterns`, such as "*.tif:*.jpg".
std::optional<std::string> file_sel_read(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                         cstr patterns = nullptr);

enum class file_sel_replace { ask, caller_asks }; // when the chosen file exists
std::optional<std::string> file_sel_write(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                          file_sel_replace replace = file_sel_replace::ask);

// The result ends in `ext`, and that is the file that it asks about.
std::optional<std::string> file_sel_write_ext(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                              cstr ext);

// Several files, listed in the same way; empty when cancelled.
std::vector<std::string> file_sel_multiple_unix(GtkWidget *widget, cstr title, cstr folder, cstr patterns);

namespace ktl {

// True when there is no such file yet, or the operator agrees to replace it. For a caller that asks itself.
bool may_write_file(GtkWidget *parent, cstr path);
// False after a message, for a folder whose name the command file of a finalize cannot hold.
bool may_use_folder(GtkWidget *parent, cstr folder);

} // namespace ktl
