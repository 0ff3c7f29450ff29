// The simulated scanner as a child of the main program, for the older virtual rescan.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"

#include <atomic>
#include <thread>

namespace ktl {

// Every line that it prints goes to the log.
class rescan_service {
public:
    ~rescan_service() { stop(); }

    // 0, also without `global_prop.old_vr` and when it runs already; 1 when there is no such program.
    int start(cstr exe, int port, cstr magick_exe);
    // Asks it to shut down, and ends one that does not.
    void stop();
    bool is_running() const { return running_.is_taken(); }

private:
    int port_ = 0;
    busy_flag running_;
    stop_flag stop_;
    std::jthread watcher_;
};

} // namespace ktl
