// The flags of the service.
#pragma once

#include "state.h"

#include <span>

namespace srv {

// Stores the values of all flags. A flag is its name behind one or two dashes; its value follows as the next
// argument or behind "=". One that switches something on needs none and takes only the second form. The
// first argument that is no flag ends the reading.
//
// False after a mistake, or when asked for help: the message and a list of all flags are on the error output.
[[nodiscard]] bool parse_command_line(std::span<char *const> args, service_state &state);

} // namespace srv
