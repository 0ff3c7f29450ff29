// A dialog whose fields a GUI script binds to a configuration.
//
// With R for `root` ("dialog-root" for none), the script has the item "script-R", the "ktl-cfg-t" variable
// "cfg-R" and the signals "signal-R-get-cfg", "signal-R-set-cfg" and "signal-R-changed". Showing the dialog
// fills the fields; Ok stores them and, if that worked, ends the run.
#pragma once

#include "cfg/ktl_cfg.h"
#include "gui/dialog/tvk_dialog.h"

#include <memory>

GtkWidget *tvk_dialog_new_from_cfg_script_data(cstr text, cstr root);
GtkWidget *tvk_dialog_new_from_cfg_script_file(cstr file, cstr root);

// Bind the configuration of such a dialog. A file that cannot be read is reported, and none is bound.
void tvk_dialog_set_cfg_var(TvkDialog *dialog, std::shared_ptr<ktl_cfg_t> cfg);
void tvk_dialog_set_cfg_file(TvkDialog *dialog, cstr file);
