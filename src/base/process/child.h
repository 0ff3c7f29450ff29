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
    int left_running = 0; // the session in which a successful program has left something running, else 0

    bool ok() const { return error == 0 && !stopped && status == 0; }
};

// Runs args[0] as spawn_program does, with exactly these arguments: no shell reads them.
//
// Everything that it prints goes to `on_output` in the caller's thread, as it arrives; without a function it
// is read and dropped, so a talkative program never blocks. Its input is empty. When `stop` is raised the
// program and what it started get SIGTERM, and SIGKILL if it still runs two seconds later. The same ends what
// is left of a program that failed, or when this one is killed; what a successful one has left running goes
// on, and may print. The program has always been waited for when the call returns.
child_result run_child(const std::vector<std::string> &args,
                       const std::function<void(std::string_view bytes, child_stream from)> &on_output = {},
                       const stop_flag *stop = nullptr, const std::vector<std::string> &variables = {});

// Whether that session still has a program that runs. One with a session of its own, such as a daemon, is on
// its own.
bool is_left_running(int session);

// For `on_output`: adds to what a program has printed. Of very much, the last lines are kept.
void keep_last_lines(std::string &printed, std::string_view bytes);

} // namespace ktl
