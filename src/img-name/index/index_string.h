// Index strings: how an operator describes a file name or a text, such as
// "%04d(page_number)_%:xml:s(job_name).tif". They are split into parts to be checked and edited, and compiled
// into statements of the numbering script.
//
// A reference is "%", an escape mode between colons, "0" and a width, all three optional, one of "dxXRs", and
// "(variable)" or "(function())". "%%" is a percent sign.
#pragma once

#include "img-name/index/index_list.h"

#include <optional>

enum : int {
    INDEX_OK = 0,
    INDEX_ERR_FMT = 1,
    INDEX_ERR_VAR = 2,
    INDEX_ERR_FMT_LEN = 3,
    INDEX_ERR_OPEN_MISSING = 4,
    INDEX_ERR_UNKNOWN_VAR = 5,
    INDEX_ERR_WRONG_FORMAT_STRING_TYP_INT = 6,
    INDEX_ERR_WRONG_FORMAT_STRING_TYP_STR = 7,
    INDEX_ERR_WRONG_FORMAT_STRING_TYP_FUNC_INT = 8,
    INDEX_ERR_WRONG_FORMAT_STRING_TYP_FUNC_STR = 9,
    INDEX_ERR_LENGTH = 10,
    INDEX_ERR_FUNC = 11,
    INDEX_ERR_CR = 12,
    INDEX_ERR_ILLEGAL_PATH = 13,
    INDEX_ERR_ESCAPE = 14
};

enum : unsigned {
    INDEX_SPLIT_PATH = 1,    // refuse characters that a path cannot have
    INDEX_SPLIT_REQUIRED = 2 // no text (none, not "") is an error
};

struct index_split_t {
    std::vector<index_list_entry_t> parts; // as far as the text was read
    int error = INDEX_OK;                  // of the syntax; a wrong name is only the error of its part
    int line = 0, offs = 0;                // where reading stopped
};

// Names are looked up among the entries of `list` that have a bit of `mask`; without a list they are not
// checked. An entry that is named rightly is marked `used` and, unless it is `intern`, `declare`; the part
// takes its `id`, `prompt` and `typ`.
index_split_t tvk_index_string_split(index_list_t *list, cstr text, index_wise_t mask, unsigned flags);

// The translated text of an error; empty for INDEX_OK.
std::string tvk_index_error_string(int line, int offs, int error);
// That of the syntax error, else of the first faulty part; empty when all is well.
std::string index_select_first_error(const index_split_t &split);

// The text of a part, or a reference to a variable or function. The parts of a string, joined, mean what the
// string meant.
std::string tvk_index_gen_string(const index_list_entry_t &entry);

// The statement that hands the string's text to `var` in the way of `call_typ`; empty for the call types that
// take script code. None for an empty string and for a syntax error. Unknown names are left to the script's
// compiler, which knows more variables than any list. The parts are appended to `used`, when given.
std::optional<std::string> tvk_index_parse(index_list_t *list, std::vector<index_list_entry_t> *used,
                                           cstr var, cstr text, index_wise_t mask, unsigned flags,
                                           int call_typ);
const char *tvk_index_call_typ_str(int call_typ);

namespace ktl {

// Whether tvk_index_parse makes a statement of it.
bool index_string_compiles(cstr text);

} // namespace ktl
