// The GUI description language, as far as loader and writer share it. Private to this folder.
#pragma once

#include "base/text/tvk_lex.h"
#include "gui/script/script.h"

namespace ktl {

// Reserved words: a name that equals one must stand in quotes.
const tvk_keytab_t &script_keywords();
// Whether the word may stand as a value without quotes: a number, a plain name or a constant.
bool is_bare_script_value(const std::string &word);

} // namespace ktl

// Reads the whole input, which may be null, into the script's trees. 0; 1 after reporting the first fault.
int ktl_script_parse(ktl_script_t &script, std::shared_ptr<tvk_lex_buf_t> input);
