// The commands of the windows.
#pragma once

#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/tvk_status.h"

namespace ktl {

// Handles a signal for as long as the widget `owner` lives, whose record outlasts the call, and only for
// users who have the right that guards it. The others are told through `say`, as a rule in the status line.
void add_command(gpointer owner, status_func_t say, cstr signal, script_signal_func_t func);
// That handler, for whoever has something to do after it, also when it refuses.
script_signal_func_t behind_right(gpointer owner, status_func_t say, cstr signal, script_signal_func_t func);

} // namespace ktl
