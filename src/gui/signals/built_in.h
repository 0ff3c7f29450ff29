// The handlers that the registry has from its start; for this folder.
#pragma once

namespace ktl {

// Unless that has happened, calls the next function.
void create_signal_registry();
void add_built_in_signals();
void add_record_signals();
// To the debug output.
void print_added_signals();

} // namespace ktl
