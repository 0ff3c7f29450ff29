// The names of this machine and of the account that the program runs under.
#pragma once

#include <string>

namespace ktl {

// Both empty when the system does not tell.
std::string host_name();
std::string user_name();

} // namespace ktl

const char *get_os_string();
