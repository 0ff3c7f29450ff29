// The tokenizer of every text format of the system.
//
// A format has a keyword table, made once, and a set of options. Attach an input, then pull tokens; one token
// of look-ahead. Errors inside the text are tokens too.
#pragma once

#include "base/text/tvk_lex_buf.h"

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

enum : unsigned {
    LEX_ONE_NUMBER = 0x01,   // every number is LEX_NUMBER
    LEX_IGNORE_CASE = 0x02,  // of keywords
    LEX_ESCAPES = 0x04,      // backslash escapes in strings, and character literals
    LEX_SKIP_LF = 0x10,      // line feeds are white space, not tokens
    LEX_LINE_MARKERS = 0x20, // "#" begins a line marker, or else a comment to the end of its line
    LEX_KEEP_ESCAPES = 0x40, // unknown escapes stay in the text
    LEX_NO_COMMENTS = 0x80
};

// Token ids. A single character is its own code, a line feed 10; keywords have the ids of their table.
enum : int {
    LEX_EOF = -1,
    LEX_BROKEN_STRING = -4, // a line break inside a string
    LEX_NONE = 0,           // no input attached
    LEX_BAD_ESCAPE = 1,
    LEX_LF = 10,
    LEX_NAME = 256,
    LEX_STRING = 257,
    LEX_DECIMAL = 258,
    LEX_OCTAL = 259,
    LEX_HEX = 260,
    LEX_FLOAT = 261,
    LEX_NUMBER = 262,
    LEX_CHAR = 263,
    LEX_EQ = 264,  // ==
    LEX_NE = 265,  // !=
    LEX_GE = 266,  // >=
    LEX_LE = 267,  // <=
    LEX_AND = 268, // &&
    LEX_OR = 269,  // ||
    LEX_INC = 270, // ++
    LEX_DEC = 271  // --
};

struct tvk_keyword_t {
    const char *keyword;
    int id; // from 20000
};

// A prepared keyword table. Make it once a format, as a constant; tokenizers share it and keep a pointer.
class tvk_keytab_t {
public:
    tvk_keytab_t() = default;
    tvk_keytab_t(std::initializer_list<tvk_keyword_t> rows);
    // The keyword's id, or LEX_NAME.
    int find(std::string_view word, bool ignore_case) const;

private:
    struct row {
        std::string_view keyword;
        int id;
    };
    std::vector<row> rows_; // sorted without regard to case
};

struct tvk_token_t {
    int id = LEX_NONE;
    std::string lexeme; // empty for operators and single characters
    int line = 0;
    int col = 0;
    std::int64_t pos = 0;
    int lm_pos = 0; // index of the file that a line marker named
    int lm_line = 0;
};

struct tvk_lex_t {
    // Fills `pre` and returns its id.
    using reader_func = int (*)(tvk_lex_t &lex);

    unsigned flag = 0;
    int state = 0; // free for a format's own reader
    reader_func igt = nullptr;
    const tvk_keytab_t *keytab = nullptr;
    std::shared_ptr<tvk_lex_buf_t> lex_buf;
    tvk_token_t pre;   // being read
    tvk_token_t saved; // handed out last
    tvk_token_t next;  // looked ahead; id 0 when none
    int lm_pos = 0;
    std::vector<std::string> lm; // files named by line markers
    bool cut_short = false;      // LEX_EOF came inside a string or a block comment
};

// `keytab` may be null; it must outlive the tokenizer.
std::unique_ptr<tvk_lex_t> tvk_lex_new(const tvk_keytab_t *keytab, unsigned flag);

// Attaches an input and forgets pending tokens.
void tvk_lex_set_buf(tvk_lex_t &lex, std::shared_ptr<tvk_lex_buf_t> buf);

// Consumes a token. The result is overwritten by the next call.
const tvk_token_t &tvk_next_token(tvk_lex_t &lex);
// The token that comes next, not consumed.
const tvk_token_t &tvk_token_look_ahead(tvk_lex_t &lex);
const tvk_token_t &tvk_current_token(const tvk_lex_t &lex);
std::int64_t tvk_lex_seek(tvk_lex_t &lex, std::int64_t pos);

// For formats with a token syntax of their own: they install a reader, which may use the rest.
void tvk_lex_set_get_token(tvk_lex_t &lex, tvk_lex_t::reader_func reader);
void tvk_lex_start(tvk_lex_t &lex); // `pre` begins here
int keyws(const tvk_lex_t &lex, std::string_view word);
int tvk_get_token(tvk_lex_t &lex);                   // the built-in reader
int lex_do_numeric(tvk_lex_t &lex, int first_digit); // appends to the lexeme of `pre`
