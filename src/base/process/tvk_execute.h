// Starts a program and does not wait for it. To wait, capture output or stop it, use ktl::run_child.
#pragma once

#include "base/core/cstr.h"

#include <array>
#include <functional>
#include <string>
#include <sys/types.h>
#include <vector>

// Detached, argv[0] looked up in PATH. 0 when it was started, else -1 with errno set. `failed` is called on a
// thread of its own when the program ends with another exit status than 0.
int tvk_execute(const std::vector<std::string> &argv, std::function<void()> failed = {},
                std::array<int, 3> streams = {0, 1, 2});
// A child of the caller, which has to wait for it, from the exact path argv[0]. Its process id, or -1 when it
// cannot be started.
pid_t tvk_execute_wait(const std::vector<std::string> &argv);

namespace ktl {

// The words of a configured command for a file, which takes the place of a word "%s" or "%%s", else comes
// last. Empty for an empty command.
std::vector<std::string> command_for_file(cstr command, cstr file);

} // namespace ktl
