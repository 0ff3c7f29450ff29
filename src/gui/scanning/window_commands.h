// The commands that main window, capture pad and scan tool have in common.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>

#include <string>

namespace ktl {

// In the program of the symbol SYSTEM_PDF_VIEWER. The operator is told when that does not start.
void show_pdf(GtkWidget *parent, cstr file);

// Asks for a name, and saves under it the log, the log of the run before and the dump of the last scan.
void save_log_files(GtkWidget *parent);

// Handles the signals that zoom and move a view and put it on the whole screen; their names begin with
// `prefix`, such as "signal-pad-". They give 1 while `active_view` gives null.
void add_view_signals(GtkWidget *owner, const std::string &prefix, std::function<GtkWidget *()> active_view);

} // namespace ktl
