// Configured paths that name symbols as $(NAME).
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <optional>
#include <string>

// The value of a symbol, or none.
using tvk_path_lookup = std::function<std::optional<std::string>(const std::string &name)>;

// Expands a pattern, and the values of its symbols in turn; unknown names, and names nested deeper than 32,
// stay as written, like a "$" that begins no $(NAME). Backslashes become "/". None for an empty pattern.
std::optional<std::string> tvk_path_comp(const tvk_path_lookup &lookup, cstr pattern);
