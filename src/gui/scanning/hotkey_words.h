// What the key tables of all scanning windows have: the words "signal", "wait" and "move_doc", and their
// hooks.
#pragma once

#include "gui/scanning/window_scanner.h"

namespace ktl {

// Gives the scanner this table, and the table the program's remote control, these words, a print hook that
// logs, a message hook for `status` and an Escape that stops the scan.
void bind_hotkeys(window_scanner &scanner, std::shared_ptr<hotkey_t> hotkey, GtkWidget *status);

// "setting", "setting_file" and "setting_ctrl", for a settings bar.
void add_settings_words(hotkey_t &hotkey, GtkWidget *settings);

// Reads and echoes the words of a command up to its ";". A word that `take` does not know brings the error
// line with `usage`. 0; 1 when `take` gave up.
enum class word_result { taken, unknown, give_up };
int read_hotkey_words(hotkey_t &hotkey, const char *usage,
                      const std::function<word_result(const std::string &)> &take);

} // namespace ktl
