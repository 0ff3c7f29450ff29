// Paths are plain texts with "/" between their parts; a backslash is accepted wherever a separator is read.
#pragma once

#include "base/core/cstr.h"

#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace ktl {

inline constexpr const char *path_separators = "/\\";
constexpr bool is_path_separator(char c) {
    return c == '/' || c == '\\';
}

} // namespace ktl

// Joins parts with exactly one "/" between them. The first none or empty part ends the list, so a missing
// name yields the folder above it: test names before anything is deleted.
std::string gen_path(std::initializer_list<cstr> parts);

// The folder part: the text before the last separator; none without a separator.
std::optional<std::string> tvk_split_path(cstr path);
// The file part: the text after the last separator, or the whole path; none when that is empty.
std::optional<std::string> tvk_split_file_part(cstr path);
// As above, but none, with a log line, when the path names an existing folder.
std::optional<std::string> tvk_split_file(cstr path);

// Without its extension; a "." that begins the name starts none.
[[nodiscard]] std::string tvk_del_file_ext(cstr path);
// The same, but only when the extension is `ext`.
[[nodiscard]] std::string tvk_del_cmp_file_ext(cstr path, cstr ext);
// Ending in exactly one ".ext".
[[nodiscard]] std::string tvk_add_file_ext(cstr path, cstr ext);
// 1 when the name's extension, with its dot, is in the list; 1 without a list or name.
int tvk_if_ext(std::span<const std::string> list, cstr name);
// "X:" or "//server"; nothing, mostly with a log line, for paths of other forms.
std::optional<std::string> tvk_path_get_drive(cstr path);

[[nodiscard]] std::string tvk_path_to_unix(cstr path); // every backslash becomes "/"
[[nodiscard]] std::string tvk_path_to_dos(cstr path);  // every "/" becomes a backslash

// 0 readable, 1 missing, 2 not readable.
int check_file_exist_read(cstr path);

// The most specific file `name` for a scanner, from the newest version folder below base/sub that is not
// newer than the scanner's firmware. Nothing, with a log line, when there is none.
std::optional<std::string> gen_check_cfg_file_name(cstr base, cstr sub, int major, int minor, int dev1,
                                                   int dev2, int dev3, cstr name);
