/*
 * Reads a command line as a span that gets shorter from the front. The two lookups turn an option
 * word into its id and remember the word. A reader then takes the value that follows, and consumes
 * it only after it has been read, so a refused word is still at the front for the caller. Failures
 * pass through report, which prints them together with the remembered option once
 * argv_set_err_print has turned this on for the calling thread. The rest splits a text or a file
 * into words of the same kind.
 */
#include "base/process/argv.h"

#include "base/core/ascii.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"

#include <charconv>
#include <climits>
#include <cstdint>
#include <cstring>
#include <tuple>
#include <unistd.h>

namespace {

// Tools may run in a thread of a larger program, each with a command line of its own.
thread_local std::string arg_last;
thread_local int err_print = 0;
thread_local std::FILE *err_fp = nullptr;

int report(int code) {
    return err_print ? argv_print_error(code) : code;
}

void consume(argv_t &args) {
    args = args.subspan(1);
}

// The row's number, whose word is then consumed.
int match(argv_t &args, const char *word, std::span<const trans_str_id_t> table, int otherwise) {
    // The first row wins when a word stands in the table twice.
    for (const trans_str_id_t &row : table)
        if (std::strcmp(row.str, word) == 0) {
            consume(args);
            return row.id;
        }
    return otherwise;
}

// The first character has to be a digit, so "-1", ".5" and "inf" are refused. What follows the
// number is ignored: "1.5mm" gives 1.5. A number too large for the type is an error, and value
// then keeps what it had.
template <typename Number>
int get_float(argv_t &args, Number &value, int error) {
    if (args.empty() || !ktl::is_digit(*args.front()))
        return report(error);
    const char *text = args.front();
    if (std::from_chars(text, text + std::strlen(text), value).ec != std::errc())
        return report(error);
    consume(args);
    return ARGV_OK;
}

} // namespace

int check_argv_str_to_num(argv_t &args, std::span<const trans_str_id_t> table, int otherwise) {
    if (args.empty())
        return 0;
    // Remembered before the search, so that a later message can also name a word that the table
    // lacks.
    arg_last = args.front();
    return match(args, args.front(), table, otherwise);
}

int check_argv(argv_t &args, std::span<const trans_str_id_t> table, int otherwise) {
    if (args.empty())
        return 0;
    const char *word = args.front();
    // "--" needs at least one character after it. A shorter word, such as "-v", leaves the
    // remembered option as it was.
    if (std::strlen(word) < 3)
        return otherwise;
    arg_last = word;
    return std::strncmp(word, "--", 2) == 0 ? match(args, word + 2, table, otherwise) : otherwise;
}

int argv_get_str(argv_t &args, std::string &value) {
    value.clear();
    if (args.empty())
        return report(ARGV_NO_STRING);
    value = args.front();
    consume(args);
    return ARGV_OK;
}

// Reads into 64 bits first, so that a number too large for an int is noticed and not cut off.
// "010" gives 8, "0x1F" gives 31, and a lone "0" stays decimal. Letters after the number are
// ignored, as in "12abc", which gives 12.
int argv_get_int(argv_t &args, int &value) {
    if (args.empty())
        return report(ARGV_NO_INT);
    const char *text = args.front();
    int base = 10;
    if (text[0] == '0' && text[1]) {
        bool hexadecimal = (text[1] == 'x' || text[1] == 'X') && text[2];
        base = hexadecimal ? 16 : 8;
        text += hexadecimal ? 2 : 0;
    }
    std::uint64_t number = 0;
    auto [end, error] = std::from_chars(text, text + std::strlen(text), number, base);
    // A digit left over is one that the base does not have, as in 08.
    if (error != std::errc() || ktl::is_digit(*end) || number > (base == 10 ? unsigned(INT_MAX) : UINT_MAX))
        return report(ARGV_NO_INT);
    // Octal and hexadecimal words may use all 32 bits, as masks do: 0xffffffff becomes -1, while
    // decimal 4294967295 has been refused above.
    value = int(number);
    consume(args);
    return ARGV_OK;
}

int argv_get_float(argv_t &args, float &value) {
    return get_float(args, value, ARGV_NO_FLOAT);
}

int argv_get_double(argv_t &args, double &value) {
    return get_float(args, value, ARGV_NO_DOUBLE);
}

int argv_get_width_height(argv_t &args, int &width, int &height) {
    if (args.empty())
        return report(ARGV_NO_SIZE);
    // A copy, since the change to a small x must not reach the caller's argument.
    std::string word = args.front();
    if (std::size_t x = word.find('X'); x != std::string::npos)
        word[x] = 'x';
    auto size = tvk_str_get_width_height(word);
    if (!size)
        return report(ARGV_NO_SIZE);
    std::tie(width, height) = *size;
    consume(args);
    return ARGV_OK;
}

// With ids 1 and 4 for "a" and "b", the words "a b file" give flags 5 and leave "file" at the
// front. An id of 0 ends the run like an unknown word, so it cannot serve as a flag. Failures are
// returned without being printed.
int argv_get_flags_by_str(argv_t &args, std::span<const trans_str_id_t> table, int &flags) {
    flags = 0;
    if (args.empty() || !*args.front())
        return ARGV_NO_FLAG;
    std::size_t before = args.size();
    while (!args.empty()) {
        int flag = trans_str_id(table, args.front(), 0);
        if (!flag)
            break;
        flags |= flag;
        consume(args);
    }
    return args.size() < before ? 0 : 1;
}

void argv_set_err_print(int on, std::FILE *stream) {
    err_print = on;
    err_fp = stream;
}

// Prints whether or not printing is turned on, since that switch is tested in report. Code 0
// prints nothing.
int argv_print_error(int code) {
    std::FILE *stream = err_fp ? err_fp : stderr;
    if (code && arg_last.empty())
        std::fprintf(stream, ">%s<\n", argv_get_err_str(code));
    else if (code)
        std::fprintf(stream, ">%s< for argument >%s<\n", argv_get_err_str(code), arg_last.c_str());
    return code;
}

const char *argv_get_err_str(int code) {
    switch (code) {
    case ARGV_OK:
        return "No error";
    case ARGV_NO_STRING:
        return "ERROR missing string";
    case ARGV_NO_INT:
        return "ERROR missing integer";
    case ARGV_NO_FLOAT:
    case ARGV_NO_DOUBLE:
        return "ERROR missing double";
    case ARGV_NO_SIZE:
        return "ERROR missing width height";
    default:
        return "ERROR";
    }
}

int print_argv(std::FILE *stream, argv_t args) {
    for (const char *word : args)
        std::fprintf(stream ? stream : stdout, "print_argv >%s<\n", word);
    return 0;
}

std::vector<std::string> gen_argv(cstr text) {
    std::vector<std::string> words;
    const char *at = text.c_str();
    while (true) {
        while (ktl::is_space(*at))
            at++;
        if (!*at)
            return words;
        const char *start = at;
        // A quote counts only at the start of a word: a"b c" gives the two words a"b and c". An
        // empty pair of quotes gives an empty word, and a missing end quote lets the word run to
        // the end of the text.
        if (*at == '"') {
            start = ++at;
            while (*at && (*at != '"' || at[-1] == '\\'))
                at++;
            words.emplace_back(start, at);
            // Steps over the end quote, but not over the terminator of the text.
            at += *at ? 1 : 0;
        } else {
            while (*at && !ktl::is_space(*at))
                at++;
            words.emplace_back(start, at);
        }
    }
}

int gen_argv_from_file(cstr path, std::vector<std::string> &words) {
    if (!tvk_exists(path))
        return 1;
    std::optional<std::string> text = tvk_read_file_to_mem(path);
    if (!text)
        return 2;
    // Line ends and comments are overwritten with blanks in place, and gen_argv then splits what
    // is left: "a", "#b c" and "d" on three lines give a and d. A "#" further along a line is an
    // ordinary character. Since this comes before the quotes are looked at, a quoted word that
    // spans lines gets a blank for each line end.
    bool line_start = true, comment = false;
    for (char &c : *text) {
        bool line_end = c == '\n' || c == '\r';
        comment = !line_end && (comment || (line_start && c == '#'));
        line_start = line_end;
        if (line_end || comment)
            c = ' ';
    }
    for (std::string &word : gen_argv(*text))
        words.push_back(std::move(word));
    return 0;
}
