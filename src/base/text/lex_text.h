// What parsers and writers of the text formats share: strings, numbers, positions, quoting.
#pragma once

#include "base/text/tvk_lex.h"

#include <cstdio>
#include <optional>
#include <string>

// Reading. None: the next token is of another kind, or a number that does not fit, and stays.
std::optional<std::string> lex_get_str(tvk_lex_t &lex);
// Adjacent strings are one.
std::optional<std::string> lex_get_concat_str(tvk_lex_t &lex);
std::optional<unsigned> lex_get_int(tvk_lex_t &lex);
// Consumes up to and including the token, the line's end or the end of input.
const tvk_token_t &tvk_lex_read_until_token(tvk_lex_t &lex, int id);
// "(group, text)" or "(x, group, text)" after a keyword that stands for a translatable text: its translation.
// None, with a log line, for anything else.
std::optional<std::string> tvk_lex_lingo_get_string(tvk_lex_t &lex);

// "file:line:col" or "line:col" for error lines.
std::string tvk_lex_linemarker_info(const tvk_lex_t &lex, const tvk_token_t &token);
// The name of the input for error lines.
std::string tvk_lex_get_file(const tvk_lex_t *lex);

// Writing texts that the tokenizer reads back unchanged.
std::string lex_esc_str(cstr text); // escapes, without quotes
// A name as it is read back as one name: in quotes when it is no plain word or a keyword.
std::string lex_name(cstr name, const tvk_keytab_t &keywords);
int lex_write_char(std::FILE *stream, char c);
// A blank, and the first `len` characters in quotes; all of them for a length below 1.
int lex_write_str(std::FILE *stream, cstr text, int len = 0);
// Quoted pieces, one a line, that lex_get_concat_str joins. A piece ends after `sep` or 1024 characters. The
// first has no indent when something is `placed` before it.
int lex_write_split_str_by_sep(std::FILE *stream, int indent, cstr text, char sep, bool placed);

// 1 when the character may stand in a name; `later` is 0 for the first one.
int lex_id_char_valid(int c, int later);
