#pragma once

#include <string>
#include <sys/types.h>

namespace ktl::test {

// One more screen, for a test that takes it away.
struct x_server {
    std::string display; // such as ":7"
    pid_t pid = -1;
};
x_server start_x_server();

} // namespace ktl::test
