/*
 * Sits between the tokenizer and the code that reads or writes text formats. The readers look at
 * the next token before they take it, so a caller can try something else after a mismatch; the
 * translation reader is the exception and consumes as it checks. The writers share one escape
 * function, which keeps the quoting rules the same for single characters, whole strings and split
 * strings.
 */
#include "base/text/lex_text.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lingo.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr std::size_t piece_length = 1024;

// Quotes, backslashes, tabs and line ends become two characters, and a zero byte is dropped. Other
// bytes pass unchanged, so UTF-8 text stays as it is.
std::string escape(std::string_view text) {
    std::string out;
    out.reserve(text.size() + text.size() / 8);
    for (char c : text) {
        switch (c) {
        case '\t':
            out += "\\t";
            break;
        case '\n':
            out += "\\n";
            break;
        case '\r':
            out += "\\r";
            break;
        case '"':
        case '\\':
            out += '\\';
            out += c;
            break;
        case '\0':
            break;
        default:
            out += c;
        }
    }
    return out;
}

// The result leaves out the closing quote.
int write_quoted(std::FILE *stream, std::string_view text) {
    // The blank in front belongs to the count: for the text ab five characters are written and 4
    // is returned.
    std::string quoted = " \"" + escape(text) + '"';
    std::fwrite(quoted.data(), 1, quoted.size(), stream);
    return int(quoted.size()) - 1;
}

} // namespace

std::optional<std::string> lex_get_str(tvk_lex_t &lex) {
    if (int id = tvk_token_look_ahead(lex).id; id != LEX_STRING) {
        dbg_printf("lex_get_str: ERROR: lex_get_str token id %d\n", id);
        return std::nullopt;
    }
    return tvk_next_token(lex).lexeme;
}

std::optional<std::string> lex_get_concat_str(tvk_lex_t &lex) {
    if (tvk_token_look_ahead(lex).id != LEX_STRING)
        return std::nullopt;
    std::string text = tvk_next_token(lex).lexeme;
    while (tvk_token_look_ahead(lex).id == LEX_STRING)
        text += tvk_next_token(lex).lexeme;
    return text;
}

std::optional<unsigned> lex_get_int(tvk_lex_t &lex) {
    const tvk_token_t &token = tvk_token_look_ahead(lex);
    std::string_view digits = token.lexeme;
    int base = 10;
    if (token.id == LEX_HEX) {
        base = 16;
        // std::from_chars accepts no "0x", so "0x1F" is read as "1F" to base 16, which is 31. The
        // leading 0 of an octal number does no harm: "017" gives 15.
        digits.remove_prefix(2);
    } else if (token.id == LEX_OCTAL) {
        base = 8;
    } else if (token.id != LEX_DECIMAL && token.id != LEX_NUMBER) {
        return std::nullopt;
    }
    unsigned value = 0;
    auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (result.ec == std::errc::result_out_of_range)
        return std::nullopt;
    // `digits` is a view of the token's lexeme, so the token is taken after the conversion. This
    // also leaves a number that overflows for the caller.
    tvk_next_token(lex);
    return value;
}

// Four kinds of token end the search, so the caller has to look at the id of the result to learn
// whether the wanted one was found.
const tvk_token_t &tvk_lex_read_until_token(tvk_lex_t &lex, int id) {
    for (;;) {
        const tvk_token_t &token = tvk_next_token(lex);
        if (token.id == id || token.id == LEX_LF || token.id == LEX_EOF || token.id == LEX_NONE)
            return token;
    }
}

std::optional<std::string> tvk_lex_lingo_get_string(tvk_lex_t &lex) {
    auto expected = [&](const char *what) {
        LogPrint(1, "lex_lingo_get: ERROR: %s expected %s\n",
                 tvk_lex_linemarker_info(lex, tvk_current_token(lex)).c_str(), what);
        return std::nullopt;
    };
    if (tvk_next_token(lex).id != '(')
        return expected("'('");
    std::string texts[3];
    int count = 0;
    for (;;) {
        const tvk_token_t &text = tvk_next_token(lex);
        if (text.id != LEX_STRING)
            return expected("string");
        // The last two strings are group and text, however many came before. After one string a
        // comma has to follow, after two a comma or ")", after three only ")".
        texts[count++] = text.lexeme;
        int id = tvk_next_token(lex).id;
        if (count > 1 && id == ')')
            break;
        if (count == 3 || id != ',')
            return expected(count == 1 ? "','" : "')'");
    }
    // For a missing translation the lookup returns the pointer it was given, into `texts`. The
    // conversion to the returned string copies the characters before that array goes away.
    return lingo_get_string(texts[count - 2].c_str(), texts[count - 1].c_str());
}

std::string tvk_lex_linemarker_info(const tvk_lex_t &lex, const tvk_token_t &token) {
    // The cast turns a negative position into a huge one, so a single comparison covers both ends
    // of the range. Without a named marker the token's own line is given.
    if (std::size_t(token.lm_pos) < lex.lm.size() && !lex.lm[std::size_t(token.lm_pos)].empty())
        return ktl::format("%s:%d:%d", lex.lm[std::size_t(token.lm_pos)].c_str(), token.lm_line, token.col);
    return ktl::format("%d:%d", token.line, token.col);
}

std::string tvk_lex_get_file(const tvk_lex_t *lex) {
    if (!lex)
        return "Lex null ptr";
    if (!lex->lex_buf)
        return "Lexbuf null ptr";
    switch (lex->lex_buf->typ) {
    case tvk_lex_buf_t::kind::memory:
        return "Memory";
    case tvk_lex_buf_t::kind::file:
        return lex->lex_buf->file.empty() ? "No file name" : lex->lex_buf->file;
    default:
        return "ERROR";
    }
}

std::string lex_esc_str(cstr text) {
    return escape(text.view());
}

std::string lex_name(cstr name, const tvk_keytab_t &keywords) {
    std::string_view word = name.view();
    // Bytes from 128 on count as letters, so a UTF-8 name needs no quotes, while "9a", "a-b" and
    // the empty name get them.
    bool plain = !word.empty() && !ktl::is_digit(word[0]) && std::ranges::all_of(word, [](unsigned char c) {
        return ktl::is_letter(c) || ktl::is_digit(c) || c == '_' || c >= 128;
    });
    return plain && keywords.find(word, false) == LEX_NAME ? name.str() : '"' + lex_esc_str(name) + '"';
}

int lex_write_char(std::FILE *stream, char c) {
    // One character may become two, and a zero byte becomes none, so the result is 0, 1 or 2 when
    // the write succeeds.
    std::string escaped = escape({&c, 1});
    return int(std::fwrite(escaped.data(), 1, escaped.size(), stream));
}

int lex_write_str(std::FILE *stream, cstr text, int len) {
    int written = write_quoted(stream, len < 1 ? text.view() : text.view().substr(0, std::size_t(len)));
    return text.none() ? 0 : written;
}

// The result adds up the counts of write_quoted, without indents, closing quotes and line ends.
// Splitting "a;b" at ";" writes the pieces "a;" and "b" and returns 4 + 3 = 7.
int lex_write_split_str_by_sep(std::FILE *stream, int indent, cstr text, char sep, bool placed) {
    if (text.empty()) {
        std::fputs("\"\"\n", stream);
        return 1;
    }
    int written = 0;
    for (std::string_view rest = text.view(); !rest.empty();) {
        std::size_t length = std::min(rest.size(), piece_length);
        // The text is cut before it is escaped, so an escape sequence is not divided between two
        // pieces. A zero `sep` splits by length alone.
        if (std::size_t at = rest.substr(0, length).find(sep); sep && at != rest.npos)
            length = at + 1;
        if (indent > 0 && !placed)
            std::fprintf(stream, "%*s", indent, "");
        placed = false;
        written += write_quoted(stream, rest.substr(0, length));
        std::fputc('\n', stream);
        rest.remove_prefix(length);
    }
    return written;
}

int lex_id_char_valid(int c, int later) {
    if (ktl::is_space(c) || (ktl::is_digit(c) && !later))
        return 0;
    return std::string_view("\"!$%&()-/=?\\|").find(char(c)) == std::string_view::npos;
}
