// Messages of key=value fields, as signals carry them, and readers of words on one line.
#pragma once

#include "base/core/cstr.h"
#include "base/text/trans.h"

#include <cstdio>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct min_lex_field_t {
    std::string id;
    std::optional<std::string> val; // none for a field without "="
};

// The fields in the order of the text; lookups find the first of a name.
using min_lex_msg_t = std::vector<min_lex_field_t>;

// Values are decoded: "%" and two hexadecimal digits are one byte.
min_lex_msg_t min_lex_split_msg(cstr text, char sep = '&', char eq = '=');
bool min_lex_split_msg_get_id(const min_lex_msg_t &msg, cstr id);
int min_lex_split_msg_get_int(const min_lex_msg_t &msg, cstr id, int otherwise);
// The default also for a field without value.
std::string min_lex_split_msg_get_str(const min_lex_msg_t &msg, cstr id, cstr otherwise = nullptr);
// Takes the field out of the message.
std::optional<min_lex_field_t> min_lex_split_msg_take(min_lex_msg_t &msg, cstr id);
void min_lex_split_msg_print(std::FILE *stream, const min_lex_msg_t &msg);

// The pieces between separators, empty ones included.
std::vector<std::string> min_lex_split_str_by_sep(cstr text, char sep);
std::string min_lex_convert_percent_to_chars(cstr text);

namespace ktl {

// A value with everything escaped that divides a message: "%" and the separators.
std::string escape_value(cstr value, std::string_view separators = "&=");

// The message that min_lex_split_msg takes apart; a none value makes a field without "=". Every sender builds
// its text with this. An empty value at the very end reads as no field.
std::string build_message(std::initializer_list<std::pair<cstr, cstr>> fields, char sep = '&', char eq = '=');

} // namespace ktl

// Readers of a text that move the cursor past what they read. Results are their codes.
enum : int {
    MIN_LEX_READ = 4,
    MIN_LEX_END = 2,
    MIN_LEX_EMPTY = -1,
    MIN_LEX_NOT_FOUND = -4,
    MIN_LEX_FOUND = 256
};

// A word, or a string in double quotes in which a backslash takes the next character: MIN_LEX_READ, _END at
// the end of the text, _EMPTY.
int tvk_min_lex_get_str(std::string_view &cursor, std::string &word);
// A word looked up in a table: its id, MIN_LEX_NOT_FOUND, or 0 when there was no word.
int tvk_min_lex_get_id(std::string_view &cursor, std::span<const trans_str_id_t> table);
int tvk_min_lex_get_id_delimiter(std::string_view &cursor, std::span<const trans_str_id_t> table, char delim);
// Everything up to the delimiter, which stays: MIN_LEX_READ, 1 at the end of the text, _EMPTY without one.
int tvk_min_lex_get_str_until(std::string_view &cursor, std::string &word, char delim);
// As above, but white space and the end of the text end the word too, and the delimiter is consumed.
int tvk_min_lex_get_str_until2(std::string_view &cursor, std::string &word, char delim);
std::optional<int> tvk_min_lex_get_int(std::string_view &cursor);
// Past the next such character: MIN_LEX_FOUND; else _END with the cursor at the end, or for the two match
// functions _NOT_FOUND with the cursor unmoved.
int tvk_min_lex_find_char(std::string_view &cursor, char c);
int tvk_min_lex_match_char(std::string_view &cursor, char c);
int tvk_min_lex_match_str(std::string_view &cursor, cstr text);
