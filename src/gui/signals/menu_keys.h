// The keys of a job in the menus: an entry shows the key that sends its command and nothing else, in place of
// its own, which works all the same. For the GTK thread.
#pragma once

#include "gui/signals/hotkey.h"

namespace ktl {

// Those of a table, in place of what this window's table held before.
void show_keys_in_menus(const hotkey_t &hotkey);
// What an entry for the signal shows, for a text that names the key.
std::string key_in_menus(cstr signal);
// For an entry that is built later.
void show_key_in_entry(GtkWidget *entry, cstr signal);

} // namespace ktl
