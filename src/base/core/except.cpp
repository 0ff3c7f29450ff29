#include "base/core/except.h"

#include "base/core/format.h"

#include <cassert>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <new>
#include <syslog.h>
#include <unistd.h>

except_t::except_t(unsigned long group, unsigned long code, cstr message)
    : std::runtime_error(message.str()), group_(group), code_(code) {
    assert(group != 0 && code != 0);
}

void except_throw(unsigned long group, unsigned long code, cstr message) {
    throw except_t(group, code, message);
}

void except_throwf(unsigned long group, unsigned long code, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string message = ktl::vformat(format, args);
    va_end(args);
    throw except_t(group, code, message.substr(0, 1023)); // as much as a report shows
}

namespace ktl {

namespace {

[[noreturn]] void end_unhandled(const char *message, unsigned long group, unsigned long code) {
    std::fprintf(stderr, "Unhandled exception:\n    %s\n    group=%lu, code=%lu\n", message, group, code);
    ::syslog(LOG_ERR, "Unhandled exception: %s, group=%lu, code=%lu", message, group, code);
    std::abort();
}

// Whoever starts a tool may have closed its standard streams. The next file would get such a number, and with
// it everything that is printed.
void fill_standard_streams() {
    int fd;
    do
        fd = ::open("/dev/null", O_RDWR);
    while (fd >= 0 && fd <= 2);
    ::close(fd);
}

} // namespace

int run_tool(const std::function<int()> &tool) {
    fill_standard_streams();
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // whoever reads the pipe sees each line at once
    try {
        return tool();
    } catch (const except_t &error) {
        end_unhandled(error.what(), error.group(), error.code());
    } catch (const std::bad_alloc &) {
        end_unhandled("out of memory", 1, 1);
    } catch (const std::exception &error) {
        end_unhandled(error.what(), 0, 0);
    }
}

} // namespace ktl
