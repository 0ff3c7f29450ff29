// The scanner's names of settings and values as the operator reads them. For the main thread.
#pragma once

#include "base/core/cstr.h"

#include <string>

// The label of a setting, of one of its values, or with no `set` of a lone value; the name itself when the
// table lacks it. `tip` gets a longer text, or null.
std::string settings_lingo_get_short(cstr set, cstr par, const char **tip = nullptr);
// For "setting" or "setting:value", in any case; null when the table lacks it.
const char *settings_lingo_get_short_search(cstr key, const char **tip = nullptr);
