// Command lines of the tools: single-letter options, and words that come from a file.
#pragma once

#include "base/process/argv.h"

#include <string>
#include <vector>

namespace ktl {

struct short_option {
    char letter; // '?' for an unknown letter or a missing value, which has been reported on standard error
    std::string value;
};

// Reads them all, wherever they stand; `letters` as for getopt. The other words go to `operands`, in order.
// A scan that the caller has under way goes on undisturbed.
std::vector<short_option> scan_short_options(int argc, char **argv, const char *letters,
                                             std::vector<std::string> &operands);

// The words of a file that take the place of the rest of a command line, as long as this lives.
class argument_file {
public:
    // False when the file cannot be read, or files go on naming each other.
    [[nodiscard]] bool read(cstr path, argv_t &args);

private:
    std::vector<std::string> words_;
    std::vector<char *> argv_;
    int files_ = 0;
};

// Names on standard error the inputs that hold more pages than were taken. Nothing for none.
void tell_dropped_pages(const char *tool, const std::vector<std::string> &inputs);

// Calls a tool's main function with these words.
int call_main(int (*main)(int argc, char **argv), std::vector<std::string> words);

} // namespace ktl
