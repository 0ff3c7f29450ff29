// What the command words of the bars share when they read their statement.
#pragma once

#include "base/text/lingo.h"
#include "gui/signals/hotkey.h"

namespace ktl {

// A name, also one that is a keyword of hotkey files.
inline bool is_word(const tvk_token_t &token) {
    return token.id == LEX_NAME || token.id >= 20000;
}

inline void print_expected(hotkey_t &hotkey, const char *syntax) {
    hotkey_printf(hotkey, "%s: %s \"%s\"\n", lingo_get_string("hotkey-error", "ERROR"),
                  lingo_get_string("hotkey-error", "expected"), syntax);
}

} // namespace ktl
