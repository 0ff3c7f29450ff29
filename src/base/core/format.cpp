#include "base/core/format.h"

#include <cstdio>

namespace ktl {

std::string format(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = vformat(format, args);
    va_end(args);
    return text;
}

std::string vformat(const char *format, va_list args) {
    char small[512];
    va_list again;
    va_copy(again, args);
    int length = std::vsnprintf(small, sizeof small, format, args);
    std::string text;
    if (length >= 0 && std::size_t(length) < sizeof small) {
        text.assign(small, std::size_t(length));
    } else if (length >= 0) {
        text.resize(std::size_t(length));
        std::vsnprintf(text.data(), text.size() + 1, format, again);
    }
    va_end(again);
    return text;
}

} // namespace ktl
