// How every other program is started.
#pragma once

#include <array>
#include <string>
#include <sys/types.h>
#include <vector>

namespace ktl {

// Starts args[0], looked up in PATH unless it holds a "/", and returns its id, or minus the errno of what
// went wrong. It has a session of its own, so it cannot ask anything on the terminal that this program was
// started from; default signals; and no descriptors but `streams`, its input, output and error output.
// `variables` ("NAME=value") take the place of those of their names in its environment.
pid_t spawn_program(const std::vector<std::string> &args, std::array<int, 3> streams = {0, 1, 2},
                    const std::vector<std::string> &variables = {});

} // namespace ktl
