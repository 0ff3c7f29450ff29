// Command lines: reading options word by word, and splitting texts into words.
#pragma once

#include "base/core/cstr.h"
#include "base/text/trans.h"

#include <cstdio>
#include <span>
#include <string>
#include <vector>

// The words not read yet. Reading a value takes its word off the front.
using argv_t = std::span<char *const>;

// Results of the value readers.
enum : int {
    ARGV_OK = 0,
    ARGV_NO_STRING = 2,
    ARGV_NO_INT = 3,
    ARGV_NO_FLOAT = 4,
    ARGV_NO_DOUBLE = 5,
    ARGV_NO_SIZE = 6,
    ARGV_NO_FLAG = 7
};

// The id of the current word, which is then consumed; `otherwise` for a word that is not in the table, which
// stays; 0 when no word is left.
int check_argv_str_to_num(argv_t &args, std::span<const trans_str_id_t> table, int otherwise);
// The same for words written with "--", which the table leaves out.
int check_argv(argv_t &args, std::span<const trans_str_id_t> table, int otherwise);

// Each takes one word as a value of its kind: 0, or the code above and the word stays.
int argv_get_str(argv_t &args, std::string &value);
int argv_get_int(argv_t &args, int &value); // decimal, 0 octal, 0x hexadecimal; no sign
int argv_get_float(argv_t &args, float &value);
int argv_get_double(argv_t &args, double &value);
int argv_get_width_height(argv_t &args, int &width, int &height); // 640x480
// ORs the numbers of all following words of the table; 0 when there was at least one, else 1 or 7.
int argv_get_flags_by_str(argv_t &args, std::span<const trans_str_id_t> table, int &flags);

// Whether the value readers print their failures, and where (standard error for null). Off at start.
void argv_set_err_print(int on, std::FILE *stream);
// Prints the failure with the last option word looked up. Gives the code back.
int argv_print_error(int code);
const char *argv_get_err_str(int code);
int print_argv(std::FILE *stream, argv_t args);

// The words of a text. Double quotes keep blanks together; a backslash before a quote stays and keeps the
// quote from ending the word.
std::vector<std::string> gen_argv(cstr text);
// Appends the words of a file, in which "#" at the start of a line begins a comment. 0, 1 when it does not
// exist, 2 when it cannot be read.
int gen_argv_from_file(cstr path, std::vector<std::string> &words);
