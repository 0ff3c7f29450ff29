// What a windowed program calls at its start, before it reads its environment, and at its end.
#pragma once

namespace ktl {

// Adds the built-in signals and fills the entries `status`, `signal` and `init_modes` of the UI port.
void register_signals();

} // namespace ktl

// Ends what acts on its own or was started with the environment: Lua, the hotkey program, the remote control
// and the rights.
void ktl_env_deinit();
