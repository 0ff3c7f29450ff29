// Lines that operators of the command-line tools see as well as readers of the log.
#pragma once

namespace ktl {

// To the log, stamped, and to standard output. The caller writes the line feed.
[[gnu::format(printf, 1, 2)]] void report(const char *format, ...);

} // namespace ktl
