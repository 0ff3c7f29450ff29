// The exceptions of code that reports misuse and exhaustion by throwing, and their one handler.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <stdexcept>

// Group and code tell what happened; neither is 0.
class except_t : public std::runtime_error {
public:
    except_t(unsigned long group, unsigned long code, cstr message);
    unsigned long group() const { return group_; }
    unsigned long code() const { return code_; }

private:
    unsigned long group_;
    unsigned long code_;
};

[[noreturn]] void except_throw(unsigned long group, unsigned long code, cstr message);
[[noreturn, gnu::format(printf, 3, 4)]] void except_throwf(unsigned long group, unsigned long code,
                                                           const char *format, ...);

namespace ktl {

// Runs a tool's main function; standard output goes out line by line, and closed standard streams lead to
// /dev/null. An exception that leaves the function has unwound everything; it is reported on standard error
// and in the system log, and the process aborts.
int run_tool(const std::function<int()> &tool);

} // namespace ktl
