#include "base/core/numbers.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdlib>

namespace ktl {

std::optional<int> read_c_int(cstr text, int base) {
    char *end;
    long value = std::strtol(text.c_str(), &end, base);
    if (end == text.c_str())
        return std::nullopt;
    return int(std::clamp<long>(value, INT_MIN, INT_MAX));
}

std::optional<double> parse_double(std::string_view text) {
    double value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(value))
        return std::nullopt;
    return value;
}

std::string format_double(double value, int decimals) {
    if (!std::isfinite(value))
        return "0";
    std::array<char, 512> buffer; // the largest double has 309 digits before the point
    auto [end, error] = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value,
                                      std::chars_format::fixed, decimals < 150 ? decimals : 150);
    return error == std::errc() ? std::string(buffer.data(), end) : "0";
}

} // namespace ktl
