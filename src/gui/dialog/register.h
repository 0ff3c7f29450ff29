#pragma once

namespace ktl {

// The script elements "dialog", "assistant" and "assistant_page", and the pause dialog of hotkey programs.
void register_dialog();

} // namespace ktl
