// Configured paths that name symbols as $(NAME).
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <optional>
#include <string>

enum : int { PATH_COMP_OK = 0, PATH_COMP_NO_CLOSE = 1, PATH_COMP_NO_OPEN = 2, PATH_COMP_NO_NAME = 3 };

// The value of a symbol, or none.
using tvk_path_lookup = std::function<std::optional<std::string>(const std::string &name)>;

// Expands a pattern, and the values of its symbols in turn; unknown names, and names nested deeper than 32,
// stay as written. Backslashes become "/". None for an empty pattern, and for a wrong one, whose code is in
// `err`.
std::optional<std::string> tvk_path_comp(const tvk_path_lookup &lookup, cstr pattern, int *err = nullptr);
