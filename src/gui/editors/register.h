#pragma once

namespace ktl {

// "signal-hotkey-edit", which opens the hotkey editor or raises the one that is open.
void register_editors();

} // namespace ktl
