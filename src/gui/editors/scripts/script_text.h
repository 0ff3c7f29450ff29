// A script on its way into the editor and out of it: as text, and as a window on trial.
#pragma once

#include "gui/script/script.h"

#include <gtk/gtk.h>

namespace ktl::editors {

// With the prototypes in front, if they can be read. Null when the script cannot be read or has a fault.
std::unique_ptr<ktl_script_t> load_for_editing(cstr file, cstr prototype_file, ktl_script_print_func print);

// The variables of `script`, the attributes of `root` and all its children.
std::string script_text(const ktl_script_t &script, const ktl_script_item_t &root);

// Builds the item `root`, or the first one for an empty name, in a modal window over that of `parent`, and
// waits until that is closed.
void try_script(GtkWidget *parent, ktl_script_t &script, cstr root);

} // namespace ktl::editors
