// Tools for service, each reached by "signal-debug-cmd" with its word as the message.
#pragma once

// Adds the handler, unless it is there.
void common_debug_init();
