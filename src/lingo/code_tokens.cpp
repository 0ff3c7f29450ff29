/*
 * Cuts program text into tokens in one pass. run() looks at the first characters of what is left
 * and picks a reader, which takes them off the front and appends a token. Characters leave only
 * through take(), which counts the line ends, so the line numbers hold across comments and raw
 * strings. The tokens own copies of their text and do not depend on the view passed in. A
 * tokenizer serves for one run, since run() moves its tokens out.
 */
#include "lingo/code_tokens.h"

#include "base/core/ascii.h"
#include "base/text/tvk_lex.h"

namespace ktl {

namespace {

bool is_word_char(char c) {
    return is_letter(c) || is_digit(c) || c == '_';
}

void append_utf8(std::string &text, unsigned code) {
    // The number of bytes after the lead byte. 0x20ac gives 2: the lead is 0xe0 | 2 = 0xe2, then
    // six bits at a time 0x82 and 0xac.
    const int following = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr unsigned lead[] = {0, 0xc0, 0xe0, 0xf0};
    text += char(lead[following] | code >> 6 * following);
    for (int i = following; i--;)
        text += char(0x80 | (code >> 6 * i & 0x3f));
}

class tokenizer {
public:
    explicit tokenizer(std::string_view code) : rest_(code) {}

    std::vector<code_token> run() {
        while (!rest_.empty()) {
            // The order of the tests matters: R before a quote has to come before the words, or it
            // would be read as a name. A character literal counts as a number and keeps its
            // quotes; 'a' closes at index 2, '\n' at index 3.
            const char c = rest_[0];
            start_line_ = line_;
            if (is_space(c))
                take(1);
            else if (c == '/' && peek(1) == '/')
                take_through("\n");
            else if (c == '/' && peek(1) == '*')
                take(2), take_through("*/");
            else if (c == '"')
                read_string();
            else if (c == 'R' && peek(1) == '"')
                read_raw_string();
            else if (is_word_char(c))
                read_word();
            else if (const std::size_t end = peek(1) == '\\' ? 3 : 2; c == '\'' && peek(end) == '\'')
                add(LEX_NUMBER, take(end + 1));
            else
                add(static_cast<unsigned char>(c), take(1));
        }
        tokens_.push_back({LEX_EOF, "", line_});
        return std::move(tokens_);
    }

private:
    char peek(std::size_t ahead) const { return ahead < rest_.size() ? rest_[ahead] : '\0'; }

    std::string_view take(std::size_t length) {
        // substr() cuts a length that is too large, so asking past the end, even with npos, takes
        // what is left.
        const std::string_view taken = rest_.substr(0, length);
        rest_.remove_prefix(taken.size());
        for (char c : taken)
            line_ += c == '\n';
        return taken;
    }

    // What stands before `end`.
    std::string_view take_through(std::string_view end) {
        // When `end` does not occur, find() gives npos and the whole rest is taken.
        const std::string_view taken = take(rest_.find(end));
        take(end.size());
        return taken;
    }

    void add(int id, std::string_view text) {
        // Adjacent strings become one token with the line and first_length of the first: "ab" "cd"
        // gives "abcd" with first_length 2. Comments between them add no token and so do not part
        // them.
        if (id == LEX_STRING && !tokens_.empty() && tokens_.back().id == LEX_STRING)
            tokens_.back().text += text;
        else
            tokens_.push_back({id, std::string(text), start_line_, text.size()});
    }

    void read_word() {
        const bool number = is_digit(rest_[0]);
        std::size_t length = 1;
        // 1'000 stays one token, so its separator cannot be mistaken for the start of a character
        // literal.
        while (is_word_char(peek(length)) || (number && peek(length) == '\''))
            length++;
        add(number ? LEX_NUMBER : LEX_NAME, take(length));
    }

    void read_raw_string() {
        take(2);
        // R"x(a)x" ends at )x", which is built from what stands between the quote and the
        // parenthesis.
        std::string end = ")";
        end.append(take_through("(")).append("\"");
        add(LEX_STRING, take_through(end));
    }

    // One that its line does not close is none.
    void read_string() {
        std::string text;
        for (take(1); !rest_.empty() && rest_[0] != '\n';) {
            const char c = take(1)[0];
            if (c == '"')
                return add(LEX_STRING, text);
            if (c == '\\' && !rest_.empty())
                read_escape(text);
            else
                text += c;
        }
        // The line end is still unread. The id is the quote character, so add() does not join this
        // text to a neighbouring string.
        add('"', text);
    }

    unsigned take_number(int base, int most_digits) {
        unsigned value = 0;
        // Stops early at a character that is no digit of the base: of 1012 in base 8 with three
        // digits, 101 is taken, which is 65, and the 2 stays.
        for (int digit; most_digits-- && (digit = hex_value(peek(0))) >= 0 && digit < base; take(1))
            value = value * unsigned(base) + unsigned(digit);
        return value;
    }

    void read_escape(std::string &text) {
        // Parallel lists: the letter at an index stands for the character at the same index.
        constexpr std::string_view letters = "abfnrtv", meanings = "\a\b\f\n\r\t\v";
        if (is_digit(rest_[0])) {
            text += char(take_number(8, 3));
            return;
        }
        const char c = take(1)[0];
        if (c == 'x' || c == 'X')
            text += char(take_number(16, 2));
        else if (c == 'u' || c == 'U')
            append_utf8(text, take_number(16, c == 'u' ? 4 : 8));
        else if (const std::size_t known = letters.find(c); known != letters.npos)
            text += meanings[known];
        else if (c != '\n')
            text += c;
    }

    std::string_view rest_;
    int line_ = 1, start_line_ = 1;
    std::vector<code_token> tokens_;
};

} // namespace

std::vector<code_token> code_tokens(std::string_view code) {
    return tokenizer(code).run();
}

} // namespace ktl
