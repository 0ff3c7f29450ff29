// The start and the end that all windowed programs share.
//
//     int main(int argc, char **argv) {
//         ktl::windowed_program program(argc, argv, {.log_id = "SETUP_LOG_FILE", .cfg_id = "KTL_CFG_FILE"});
//         ... read the program's own words, open its window ...
//         program.run();
//     }
#pragma once

#include "common/ktl_env.h"
#include "end_guard.h"
#include "gui/toolkit/main_thread.h"

#include <functional>

namespace ktl {

inline constexpr const char *PROGRAM_VERSION = "6.00 Beta 110";

struct program_start {
    const char *log_id;               // the symbols that name its log
    const char *cfg_id;               // and its main configuration
    const char *user_agent = nullptr; // for a program that talks to scanners
    bool check_first = false;         // lead a new user through the set-up
    bool log_stdout = false;
    std::string theme; // a gtkrc file in place of the user's theme
    // Adds the program's own script elements, handlers and entries of the UI port to those of toolkit,
    // signals, script, dialog and fields. GTK is started by then; the environment is not yet read.
    std::function<void()> registrations;
};

class windowed_program {
public:
    // Starts GTK, which takes its own words off the command line, reads the environment, and opens the log
    // and the main configuration.
    windowed_program(int &argc, char **&argv, const program_start &start);
    // Destroys the windows that are left, so that their threads end while all that they use is still there.
    // Then writes the configuration and closes the log. Threads that hang do not keep the program.
    ~windowed_program();
    windowed_program(const windowed_program &) = delete;

    // The main loop, unless the program has been told to end already. `leave` has to end it without a
    // question when the session ends.
    void run(std::function<void()> leave = end_main_loops);

    // What main returns. It counts also when a thread hangs at the end.
    int end_with(int status) { return status_ = status; }

private:
    std::function<void()> leave_ = end_main_loops;
    std::unique_ptr<ktl_env_t> env_;
    std::optional<end_guard> guard_;
    int status_ = 0;
};

} // namespace ktl
