// Runs a program of this project as its users do.
#pragma once

#include "base/process/child.h"

#include <cstdlib>
#include <string>
#include <vector>

namespace ktl::test {

struct tool_result {
    int status = 0;     // exit status, or 128 plus a signal
    std::string output; // standard output and standard error
    bool says(std::string_view text) const { return output.find(text) != output.npos; }
};

// args[0] is the program's name in the build folder, or the path of any other program.
inline tool_result run_tool(std::vector<std::string> args) {
    if (args[0].find('/') == std::string::npos)
        args[0] = std::string(KTL_BIN_DIR "/") + args[0];
    tool_result result;
    child_result child =
        run_child(args, [&](std::string_view bytes, child_stream) { result.output += bytes; });
    result.status = child.error ? -child.error : child.status;
    return result;
}

// The same with files limited to `kilobytes`: a write beyond fails, as on a full disk.
inline tool_result run_tool_on_full_disk(int kilobytes, std::vector<std::string> args) {
    args[0] = std::string(KTL_BIN_DIR "/") + args[0];
    std::string limit = "trap '' XFSZ; ulimit -f " + std::to_string(kilobytes * 2) + "; exec \"$@\"";
    args.insert(args.begin(), {"/bin/sh", "-c", limit, "sh"});
    return run_tool(args);
}

} // namespace ktl::test
