// The look that all windows share.
#pragma once

#include "base/core/cstr.h"

namespace ktl {

// After gtk_init and before the first widget. Without a file it is the active theme of the environment, and
// before there is one the installed default. What this machine lacks of it is only logged.
void load_theme(cstr gtkrc = nullptr);

} // namespace ktl
