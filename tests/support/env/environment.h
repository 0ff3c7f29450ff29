// The surroundings of a started program, for tests that call its libraries.
#pragma once

#include "common/ktl_env.h"
#include "common/ui_port.h"
#include "test-support/temp_dir.h"

namespace ktl::test {

// KTL_ENV of a new user in a temporary home, with the build folder as the installation, the main
// configuration open and no log. Afterwards the switches and the port to the windows are as they were.
class environment {
public:
    environment();
    ~environment();

    temp_home home;

private:
    ui_port_t old_port_ = ui_port;
    std::unique_ptr<ktl_env_t> env_;
};

} // namespace ktl::test
