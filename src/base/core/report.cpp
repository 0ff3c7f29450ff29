#include "base/core/report.h"

#include "base/core/format.h"
#include "base/core/log.h"

#include <cstdarg>
#include <cstdio>

void ktl::report(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string line = vformat(format, args);
    va_end(args);
    l_print(line);
    std::fputs(line.c_str(), stdout);
}
