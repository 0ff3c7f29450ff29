// A scanner's settings, prepared for the widgets, and a cache of them. For the main thread.
//
// While a scanner is slow a box over the window of `status` says so and lets the operator give up. The main
// loop runs meanwhile, so anything may be destroyed when a call returns.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <gtk/gtk.h>

// Reads the settings and adjusts signals, model switches and optVirtualRescan to the scanner's model. Null
// when the operator gave up, or after he was told why not: in `status` if that is a status widget or null,
// else in a box over its window. A given session is used in place of host and proxy, and stays open.
std::shared_ptr<skv_par_t> skv_get_par(GtkWidget *status, cstr host, cstr proxy, tvk_skv_t *skv = nullptr);

// The same from the cache; a scanner that is not in it is connected first, and woken if need be. The set
// outlasts its users, so an observer has to remove itself. `new_mac` gets the scanner's MAC address, empty
// when it is not known.
std::shared_ptr<skv_par_t> ktl_connect_get_skv_par(GtkWidget *status, cstr host, cstr proxy, cstr mac,
                                                   std::string &new_mac, tvk_skv_t *skv = nullptr);
void ktl_connect_clear_cache();

namespace ktl {

// For a look at a scanner that the program does not work with: skv_get_par without adjusting anything.
std::shared_ptr<skv_par_t> read_scanner_settings(GtkWidget *status, cstr host, cstr proxy);

} // namespace ktl
