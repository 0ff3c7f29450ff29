// Small text tools, whole-file reading and writing.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <utility>

namespace ktl {
// Where to cut a text instead, so that no letter is cut in half: a cut that falls into one moves to its end.
std::size_t letter_end(std::string_view text, std::size_t cut);
} // namespace ktl

// `length` characters from position `start`, counted from 1; a length below 1 takes the rest. Nothing when
// the start lies outside the text.
std::optional<std::string> tvk_substr(cstr text, int start, int length);
// Without the blanks and tabs at both ends; other white space stays.
[[nodiscard]] std::string tvk_str_trim(cstr text);
// Without one double quote at the start, if there is one, and then one at the end.
[[nodiscard]] std::string tvk_str_trim_hk(cstr text);
// The next field of a text between separators; nothing at its end. The cursor moves along.
std::optional<std::string> tvk_get_sub_str(std::string_view &cursor, char sep);
// -1, 0 or 1 as the number in the text is smaller than, equal to or greater than the value.
int tvk_str_float_cmp(cstr text, float value);
// The characters of `b` that differ from `a` at the same place, then the tail of the longer one; the result
// tells which is longer: 1 `a`, -1 `b`, 0 none.
int tvk_str_diff(std::string &out, cstr a, cstr b);
// "800x600" as 800 and 600.
std::optional<std::pair<int, int>> tvk_str_get_width_height(cstr text);

// An unsigned decimal number with "." as its point in every locale; reads as far as the number goes.
double tvk_atof(cstr text);
// Truncates toward zero; outside the range errno is ERANGE and the result the nearest int.
int float2int(float value);

// Whether a character may stand in a file name that an operator types (Latin-1 codes).
bool tvk_ctype_file_name(unsigned char c);

// The whole file; nothing, with a log line, when it cannot be read.
std::optional<std::string> tvk_read_file_to_mem(cstr path);
// The number of bytes written, or -1 with a log line. `open_flags` and `mode` are those of open(2).
[[nodiscard]] ssize_t tvk_write_mem_to_file(cstr path, std::string_view data, int open_flags, unsigned mode);

// The next line without its line feed and any carriage returns; nothing at the end of the file.
std::optional<std::string> tvk_get_line(std::FILE *stream);
