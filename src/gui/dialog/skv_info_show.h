// The report on a scanner, for a support request.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <gtk/gtk.h>

// Asks the scanner about itself, writes that and the settings, if any, to `file` and shows it. The operator
// can cut the wait for a slow scanner short. 0; 1 without file or host; 2
// when the file cannot be written.
int skv_info_show(GtkWidget *parent, std::shared_ptr<skv_par_t> skv_par, cstr file, cstr host, cstr proxy);
