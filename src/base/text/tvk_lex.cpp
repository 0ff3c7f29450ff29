#include "base/text/tvk_lex.h"

#include "base/core/ascii.h"
#include "base/core/log.h"

#include <algorithm>

namespace {

constexpr tvk_lex_buf_t::char_set make_set(bool (*belongs)(int)) {
    tvk_lex_buf_t::char_set set{};
    for (int c = 0; c < 256; c++)
        set[std::size_t(c)] = belongs(c);
    return set;
}

constexpr auto name_chars =
    make_set([](int c) { return ktl::is_letter(c) || ktl::is_digit(c) || c == '_' || c >= 128; });
// What needs no second look inside a string.
constexpr auto string_chars =
    make_set([](int c) { return c != '"' && c != '\\' && c != '\n' && c != '\r' && c != '\0'; });

int compare_ignoring_case(std::string_view a, std::string_view b) {
    for (std::size_t i = 0; i < a.size() && i < b.size(); i++) {
        if (int difference = ktl::to_lower(a[i]) - ktl::to_lower(b[i]))
            return difference;
    }
    return a.size() < b.size() ? -1 : a.size() > b.size();
}

// A NUL byte ends the text, as it would for everyone who takes the lexeme as a C text.
void end_at_nul(std::string &text) {
    if (std::size_t nul = text.find('\0'); nul != std::string::npos)
        text.resize(nul);
}

int skip_to(tvk_lex_buf_t &in, int wanted) {
    int c;
    do
        c = in.next_char();
    while (c != wanted && c != LEX_EOF);
    return c;
}

// After "/*". False when the input ends inside.
bool skip_block_comment(tvk_lex_buf_t &in) {
    while (skip_to(in, '*') != LEX_EOF) {
        if (in.look_ahead() == '/') {
            in.next_char();
            return true;
        }
    }
    return false;
}

// Takes the digits off the front of the text. A number beyond a billion is one billion, so that lines can go
// on counting from it.
int take_number(std::string_view &text) {
    std::int64_t number = 0;
    for (; !text.empty() && ktl::is_digit(text[0]); text.remove_prefix(1))
        number = std::min<std::int64_t>(number * 10 + (text[0] - '0'), 1'000'000'000);
    return int(number);
}

// Takes the rest of the line after a "#". It is a comment unless it is a marker as the C preprocessor writes
// it: number "file" flag. Flag 1 enters a file, 2 returns to the one that included it.
void read_line_marker(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    std::string text;
    for (int c; (c = in.next_char()) != '\n'; text += char(c))
        if (c == LEX_EOF)
            return;
    std::string_view rest = text;
    auto skip_blanks = [&] { rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size())); };

    skip_blanks();
    if (rest.starts_with("line"))
        rest.remove_prefix(4);
    skip_blanks();
    if (rest.empty() || !ktl::is_digit(rest[0]))
        return;
    int line = take_number(rest);
    skip_blanks();
    std::size_t quote = rest.find('"', 1);
    if (!rest.starts_with('"') || quote == rest.npos)
        return;
    std::string file(rest.substr(1, quote - 1));
    rest.remove_prefix(quote + 1);
    skip_blanks();
    int flag = take_number(rest);

    in.lm_line = line;
    if (flag < 2) {
        if (std::size_t(lex.lm_pos) == lex.lm.size())
            lex.lm.emplace_back();
        lex.lm[std::size_t(lex.lm_pos)] = std::move(file);
        in.lm_pos = lex.lm_pos++;
    } else if (flag == 2) {
        // There can be more returns than entries.
        lex.lm_pos = std::max(lex.lm_pos - 1, 0);
        in.lm_pos = lex.lm_pos - 1; // -1 is the text that began without a marker
    }
}

// After the backslash. 0, or the token that ends the string.
int read_escape(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    std::string &text = lex.pre.lexeme;
    int c = in.next_char();
    switch (c) {
    case LEX_EOF:
        return LEX_EOF;
    case 'a':
    case 'b':
        text += char(c - 'a' + '\a');
        return 0;
    case 't':
        text += '\t';
        return 0;
    case 'n':
        text += '\n';
        return 0;
    case 'r':
        text += '\r';
        return 0;
    case '0':
        text += '\0';
        return 0;
    case '"':
    case '\\':
        text += char(c);
        return 0;
    case '\n':
        if (in.look_ahead() == '\\')
            in.next_char();
        return 0;
    case 'x':
    case 'X':
        if (in.look_ahead() == LEX_EOF)
            return LEX_EOF;
        if (int high = ktl::hex_value(in.look_ahead()); high >= 0) {
            in.next_char();
            int second = in.next_char();
            if (second == LEX_EOF)
                return LEX_EOF;
            int low = ktl::hex_value(second);
            text += char(low >= 0 ? high * 16 + low : high);
            return 0;
        }
        break;
    }
    if (!(lex.flag & LEX_KEEP_ESCAPES))
        return LEX_BAD_ESCAPE;
    LogPrint(1, "tvk_get_token: WARNING unknown escape %c\n", c);
    text += '\\';
    text += char(c);
    return 0;
}

// After the opening quote.
int read_string(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    std::string &text = lex.pre.lexeme;
    int id = 0;
    while (!id) {
        in.take_run(string_chars, text);
        int c = in.next_char();
        if (c == '"')
            id = LEX_STRING;
        else if (c == '\n')
            id = LEX_BROKEN_STRING;
        else if (c == LEX_EOF)
            id = LEX_EOF;
        else if (c == '\\' && (lex.flag & LEX_ESCAPES))
            id = read_escape(lex);
        else
            text += char(c);
    }
    if (id == LEX_EOF) {
        text.clear();
        lex.cut_short = true;
    }
    end_at_nul(text);
    return id;
}

// After the opening quote. The lexeme is the character's code.
int read_char_literal(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    int c = in.next_char();
    if (c == '\\') {
        static constexpr std::string_view escapes = "abfnrtv'\"0", values("\a\b\f\n\r\t\v'\"\0", 10);
        std::size_t i = escapes.find(char(in.next_char()));
        if (i != escapes.npos)
            c = values[i];
    }
    if (c == LEX_EOF)
        return LEX_EOF;
    lex.pre.lexeme = std::to_string(c);
    return in.next_char() == '\'' ? LEX_CHAR : LEX_NUMBER;
}

int read_name(tvk_lex_t &lex, int first) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    std::string &name = lex.pre.lexeme;
    for (int c = first;; c = in.next_char()) {
        name += char(c);
        in.take_run(name_chars, name);
        if (int ahead = in.look_ahead(); ahead == LEX_EOF || !name_chars[std::size_t(ahead)])
            break;
    }
    end_at_nul(name);
    return keyws(lex, name);
}

int read_token(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    auto pair = [&](int second, int both, int alone) {
        if (in.look_ahead() != second)
            return alone;
        in.next_char();
        return both;
    };
    for (;;) {
        tvk_lex_start(lex);
        int c = in.next_char();
        switch (c) {
        case LEX_EOF:
            return LEX_EOF;
        case '\t':
        case ' ':
            continue;
        case '\n':
            if (lex.flag & LEX_SKIP_LF)
                continue;
            return LEX_LF;
        case '!':
            return pair('=', LEX_NE, c);
        case '=':
            return pair('=', LEX_EQ, c);
        case '<':
            return pair('=', LEX_LE, c);
        case '>':
            return pair('=', LEX_GE, c);
        case '&':
            return pair('&', LEX_AND, c);
        case '|':
            return pair('|', LEX_OR, c);
        case '+':
            return pair('+', LEX_INC, c);
        case '-':
            return pair('-', LEX_DEC, c);
        case '/':
            if (lex.flag & LEX_NO_COMMENTS)
                return c;
            if (in.look_ahead() == '*') {
                in.next_char();
                if (skip_block_comment(in))
                    continue;
                lex.cut_short = true;
                return LEX_EOF;
            }
            if (in.look_ahead() == '/') {
                if (skip_to(in, '\n') == LEX_EOF)
                    return LEX_EOF;
                continue;
            }
            return c;
        case '#':
            if (!(lex.flag & LEX_LINE_MARKERS))
                return c;
            read_line_marker(lex);
            continue;
        case '"':
            return read_string(lex);
        case '\'':
            return lex.flag & LEX_ESCAPES ? read_char_literal(lex) : c;
        case '$':
        case '%':
        case '(':
        case ')':
        case '*':
        case ',':
        case '.':
        case ':':
        case ';':
        case '?':
        case '[':
        case '\\':
        case ']':
        case '{':
        case '}':
        case '~':
            return c;
        default:
            if (int id = lex_do_numeric(lex, c))
                return lex.flag & LEX_ONE_NUMBER ? LEX_NUMBER : id;
            return read_name(lex, c);
        }
    }
}

} // namespace

tvk_keytab_t::tvk_keytab_t(std::initializer_list<tvk_keyword_t> rows) {
    for (const tvk_keyword_t &row : rows)
        rows_.push_back({row.keyword, row.id});
    std::stable_sort(rows_.begin(), rows_.end(), [](const row &a, const row &b) {
        return compare_ignoring_case(a.keyword, b.keyword) < 0;
    });
}

int tvk_keytab_t::find(std::string_view word, bool ignore_case) const {
    auto row = std::partition_point(rows_.begin(), rows_.end(), [&](const auto &row) {
        return compare_ignoring_case(row.keyword, word) < 0;
    });
    for (; row != rows_.end() && compare_ignoring_case(row->keyword, word) == 0; ++row) {
        if (ignore_case || word == row->keyword)
            return row->id;
    }
    return LEX_NAME;
}

std::unique_ptr<tvk_lex_t> tvk_lex_new(const tvk_keytab_t *keytab, unsigned flag) {
    auto lex = std::make_unique<tvk_lex_t>();
    lex->flag = flag;
    lex->igt = tvk_get_token;
    lex->keytab = keytab;
    return lex;
}

void tvk_lex_set_buf(tvk_lex_t &lex, std::shared_ptr<tvk_lex_buf_t> buf) {
    lex.lex_buf = std::move(buf);
    lex.saved.id = lex.next.id = LEX_NONE;
    lex.cut_short = false;
}

const tvk_token_t &tvk_next_token(tvk_lex_t &lex) {
    if (lex.next.id != LEX_NONE) {
        lex.saved = lex.next; // not moved: a caller may still look at what it saw ahead
        lex.next.id = LEX_NONE;
    } else {
        lex.igt(lex);
        std::swap(lex.saved, lex.pre);
    }
    return lex.saved;
}

const tvk_token_t &tvk_token_look_ahead(tvk_lex_t &lex) {
    if (lex.next.id == LEX_NONE) {
        lex.igt(lex);
        std::swap(lex.next, lex.pre);
    }
    return lex.next;
}

const tvk_token_t &tvk_current_token(const tvk_lex_t &lex) {
    return lex.saved;
}

std::int64_t tvk_lex_seek(tvk_lex_t &lex, std::int64_t pos) {
    return lex.lex_buf ? tvk_lex_buf_seek(*lex.lex_buf, pos) : pos;
}

void tvk_lex_set_get_token(tvk_lex_t &lex, tvk_lex_t::reader_func reader) {
    lex.igt = reader;
}

void tvk_lex_start(tvk_lex_t &lex) {
    if (!lex.lex_buf) {
        LogPrint(1, "tvk_lex_start: ERROR lex_buf null ptr\n");
        return;
    }
    const tvk_lex_buf_t &in = *lex.lex_buf;
    lex.pre.pos = in.pos;
    lex.pre.col = in.col;
    lex.pre.line = in.line;
    lex.pre.lm_pos = in.lm_pos;
    lex.pre.lm_line = in.lm_line;
}

int keyws(const tvk_lex_t &lex, std::string_view word) {
    return lex.keytab ? lex.keytab->find(word, lex.flag & LEX_IGNORE_CASE) : LEX_NAME;
}

int tvk_get_token(tvk_lex_t &lex) {
    lex.pre.id = LEX_NONE;
    lex.pre.lexeme.clear();
    if (lex.lex_buf)
        lex.pre.id = read_token(lex);
    return lex.pre.id;
}

int lex_do_numeric(tvk_lex_t &lex, int first_digit) {
    if (!ktl::is_digit(first_digit))
        return 0;
    tvk_lex_buf_t &in = *lex.lex_buf;
    std::string &text = lex.pre.lexeme;
    text += char(first_digit);
    if (first_digit == '0' && in.look_ahead() != '.') {
        if (in.look_ahead() == 'x' || in.look_ahead() == 'X') {
            in.next_char();
            text += 'x';
            while (ktl::hex_value(in.look_ahead()) >= 0)
                text += char(in.next_char());
            return LEX_HEX;
        }
        int id = LEX_DECIMAL;
        for (; in.look_ahead() >= '0' && in.look_ahead() <= '7'; id = LEX_OCTAL)
            text += char(in.next_char());
        return id;
    }
    int id = LEX_DECIMAL;
    for (; ktl::is_digit(in.look_ahead()) || in.look_ahead() == '.'; text += char(in.next_char())) {
        if (in.look_ahead() == '.')
            id = LEX_FLOAT;
    }
    return id;
}
