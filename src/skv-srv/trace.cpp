#include "trace.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/tvk_time.h"

#include <climits>
#include <cstdarg>
#include <ctime>
#include <mutex>
#include <poll.h>
#include <string>
#include <string_view>

namespace srv {

namespace {

constexpr int reader_patience_ms = 200;

std::mutex output_mutex;
bool reader_stopped = false;
long dropped_lines = 0;

bool takes_output() {
    pollfd output{STDOUT_FILENO, POLLOUT, 0};
    return ::poll(&output, 1, reader_stopped ? 0 : reader_patience_ms) > 0;
}

// A pipe that is ready takes PIPE_BUF bytes without blocking, so no write is longer.
bool write_line(std::string_view line) {
    while (!line.empty()) {
        reader_stopped = !takes_output();
        if (reader_stopped)
            return false;
        std::string_view piece = line.substr(0, PIPE_BUF);
        if (!ktl::write_all(STDOUT_FILENO, piece))
            return true; // nobody will ever read it
        line.remove_prefix(piece.size());
    }
    return true;
}

} // namespace

void trace(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string line = ktl::vformat(format, args) + "\n";
    va_end(args);

    std::lock_guard lock(output_mutex);
    if (dropped_lines && write_line(ktl::format("%ld lines dropped, nobody read them\n", dropped_lines)))
        dropped_lines = 0;
    if (reader_stopped || !write_line(line))
        dropped_lines++;
}

void trace_error(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string line = ktl::vformat(format, args) + "\n";
    va_end(args);

    (void)ktl::write_all(STDERR_FILENO, sprintf_date("%Y-%m-%d %H:%M:%S ", std::time(nullptr)) + line);
}

} // namespace srv
