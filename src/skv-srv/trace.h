// The service's trace lines on standard output, and its fatal error.
#pragma once

namespace srv {

// Writes one line, at once; the line feed is added. Never waits for long: when the reader of the output
// has stopped reading, lines are dropped until it goes on, and their number is told then.
[[gnu::format(printf, 1, 2)]] void trace(const char *format, ...);

// One line with date and time on the error output.
[[gnu::format(printf, 1, 2)]] void trace_error(const char *format, ...);

} // namespace srv
