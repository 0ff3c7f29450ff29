// The words of the main program's command line.
#pragma once

#include "base/process/argv.h"

#include <optional>
#include <string>

namespace ktl {

// What counts for the start only; all other words set switches of global_prop.
struct start_choices {
    std::optional<std::string> job, test_script, signal_file;
    std::optional<std::string> usual_cfg_path; // when the settings were sent elsewhere
    std::string theme;
    bool log_stdout = false, maker_mode = false, random_test = false;
};

// In the order given; unknown words are skipped. None after a word that only prints something, which is then
// done. `version` is for those of them that read the environment.
std::optional<start_choices> read_command_line(argv_t words, cstr version);

} // namespace ktl
