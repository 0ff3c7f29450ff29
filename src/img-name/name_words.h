// The words of the numbering language, and the checks of the names that operators give to variables.
#pragma once

#include "base/core/cstr.h"
#include "base/text/tvk_lex.h"

enum : int {
    NAME_LEX_FIRST = 20000,
    NAME_LEX_INT,
    NAME_LEX_PTR,
    NAME_LEX_STRING,
    NAME_LEX_CHAR,
    NAME_LEX_INPUT,
    NAME_LEX_INIT,
    NAME_LEX_EXEC,
    NAME_LEX_IF,
    NAME_LEX_ELSE,
    NAME_LEX_EXTERN,
    NAME_LEX_SWITCH,
    NAME_LEX_CASE,
    NAME_LEX_DEFAULT,
    NAME_LEX_BREAK,
    NAME_LEX_FUNCTION,
    NAME_LEX_RETURN,
    NAME_LEX_EVENT,
    NAME_LEX_EVENT_TEXT,
    NAME_LEX_EVENT_BARCODE,
    NAME_LEX_EVENT_TYP,
    NAME_LEX_NONE,
    NAME_LEX_PERSISTENT,
    NAME_LEX_LOCAL,
    NAME_LEX_EVOLVING,
    NAME_LEX_PREVIOUS,
    NAME_LEX_PROTOTYPE,
    NAME_LEX_LAST
};
const tvk_keytab_t &name_keywords();

// 1 for a keyword.
int name_check_reserved_word(cstr text);
// 1 for a name that the language or a generated script uses for itself.
int name_is_reserved_word(cstr text);
// A character of the text that no name may hold, or 0.
int name_check_illegal_char(cstr text);
// Whether every script has a variable of that name from its start.
bool name_is_predefined_variable(cstr text);
