// Runs another program and waits for its end.
#pragma once

#include "base/core/flags.h"

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace ktl {

enum class child_stream { output, error };

struct child_result {
    int error = 0;        // errno of a program that could not be started, else 0
    int status = -1;      // exit status, or 128 plus the signal that ended it
    bool stopped = false; // ended because the stop flag was raised

    bool ok() const { return error == 0 && !stopped && status == 0; }
};

// Runs args[0], looked up in PATH unless it holds a "/", with exactly these arguments: no shell reads them.
//
// Everything that it prints goes to `on_output` in the caller's thread, as it arrives; without a function it
// is read and dropped, so a talkative program never blocks. Its input is empty, no other descriptor is passed
// on, and it starts with default signals. When `stop` is raised the program and what it started get SIGTERM,
// and SIGKILL if it still runs two seconds later. It has always been waited for when the call returns.
// `variables` ("NAME=value") take the place of those of their names in its environment.
child_result run_child(const std::vector<std::string> &args,
                       const std::function<void(std::string_view bytes, child_stream from)> &on_output = {},
                       const stop_flag *stop = nullptr, const std::vector<std::string> &variables = {});

} // namespace ktl
