// Colours as plain values.
#pragma once

#include "base/core/cstr.h"

#include <cstdint>
#include <optional>

namespace ktl {

struct rgb { // each part from 0 to 65535
    std::uint16_t red = 0, green = 0, blue = 0;
    bool operator==(const rgb &) const = default;
};

// "#" and one to four hexadecimal digits for each part, or a common name such as "light sea green", whatever
// its case and blanks. None for anything else.
std::optional<rgb> parse_color(cstr text);

} // namespace ktl
