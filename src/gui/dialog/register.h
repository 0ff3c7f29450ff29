#pragma once

namespace ktl {

// The script elements "dialog", "assistant" and "assistant_page", the pause dialog of hotkey programs, and
// the box under which a scanner's rules wait for it.
void register_dialog();

} // namespace ktl
