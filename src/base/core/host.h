// The names of this machine and of the account that the program runs under.
#pragma once

#include <string>

namespace ktl {

// Both empty when the system does not tell.
std::string host_name();
std::string user_name();
// Another one at each start of the machine: while it is the same, a program that was killed has lost nothing
// of what it wrote. Empty when the system does not tell.
std::string boot_id();

} // namespace ktl

const char *get_os_string();
