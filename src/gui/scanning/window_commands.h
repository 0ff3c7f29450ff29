// The commands that main window, capture pad and scan tool have in common.
#pragma once

#include "gui/scanning/window_scanner.h"

namespace ktl {

// In the program of the symbol SYSTEM_PDF_VIEWER. The operator is told when that does not start or fails.
void show_pdf(GtkWidget *parent, cstr file);

// Asks for a name, and saves under it the log, the log of the run before and the dump of the last scan.
void save_log_files(GtkWidget *parent);

// Handles the signals that zoom and move a view and put it on the whole screen; their names begin with
// `prefix`, such as "signal-pad-". They give 1 while `active_view` gives null.
void add_view_signals(GtkWidget *owner, GtkWidget *status, const std::string &prefix,
                      std::function<GtkWidget *()> active_view);

// Handles two signals that keys send, whose names begin with `prefix`. "move-doc" has the message "eject" or
// "rewind"; what keys do next waits until the scanner has done it. "toggle-setting" takes the first of two
// settings, such as "duplex:on+duplex:off", or the second while the first is in force.
void add_key_signals(GtkWidget *owner, const std::string &prefix, const window_scanner &scanner,
                     GtkWidget *status, GtkWidget *settings);

} // namespace ktl
