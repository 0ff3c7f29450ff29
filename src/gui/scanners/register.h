#pragma once

struct ktl_script_t;

namespace ktl {

// Makes the set-up dialog the `first_setup` of the UI port, and registers the fields that it needs.
void register_scanners();

} // namespace ktl

// For a window that is nothing but a script: "signal-ktl-setup-scanner" lets the operator choose a scanner,
// "signal-script-scanner-changed" connects it and publishes its settings in slot 0. The handlers stay for
// good, and are not added where the program has its own.
void ktl_script_init_module(ktl_script_t *script);
