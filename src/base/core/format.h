// printf into a std::string.
#pragma once

#include <cstdarg>
#include <string>

namespace ktl {

[[gnu::format(printf, 1, 2)]] std::string format(const char *format, ...);
[[gnu::format(printf, 1, 0)]] std::string vformat(const char *format, va_list args);

} // namespace ktl
