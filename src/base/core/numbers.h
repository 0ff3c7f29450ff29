// Numbers to text and back, whatever the locale of the process.
#pragma once

#include "base/core/cstr.h"

#include <charconv>
#include <optional>
#include <string>
#include <string_view>

namespace ktl {

// The whole text as a number of the given base; nothing when anything else stands in it or it does not fit.
// A leading "-" is taken for signed types; "+", blanks and prefixes such as 0x are not.
template <typename Int>
std::optional<Int> parse_int(std::string_view text, int base = 10) {
    Int value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    return error == std::errc() && end == text.data() + text.size() ? std::optional<Int>(value)
                                                                    : std::nullopt;
}

// The number that a text begins with, whatever follows it. Without a base 0x begins a hexadecimal, 0 an octal
// one. What does not fit becomes the nearest int.
std::optional<int> read_c_int(cstr text, int base = 0);

// The whole text as a finite decimal number with "." as its point.
std::optional<double> parse_double(std::string_view text);

// As printf's "%.*f" in the C locale; nan and the infinities read "0".
std::string format_double(double value, int decimals = 6);

} // namespace ktl
