#include "base/text/min_lex.h"

#include "base/core/ascii.h"
#include "base/core/numbers.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <climits>

namespace {

// Decodes up to the end, or to a "%" with fewer than two characters after it; that rest stays in `text`.
std::string decode(std::string_view &text) {
    std::string out;
    while (!text.empty()) {
        std::size_t used = 1;
        char c = text[0];
        if (c == '%') {
            if (text.size() < 3)
                break;
            int high = ktl::hex_value(text[1]), low = ktl::hex_value(text[2]);
            if (high >= 0 && low >= 0) {
                c = char(high * 16 + low);
                used = 3;
            }
        }
        out += c;
        text.remove_prefix(used);
    }
    return out;
}

auto find_field(auto &msg, cstr id) {
    return std::find_if(msg.begin(), msg.end(), [&](const min_lex_field_t &field) { return id == field.id; });
}

void skip_space(std::string_view &cursor) {
    while (!cursor.empty() && ktl::is_space(cursor[0]))
        cursor.remove_prefix(1);
}

std::string_view take(std::string_view &cursor, std::size_t length) {
    std::string_view piece = cursor.substr(0, length);
    cursor.remove_prefix(piece.size());
    return piece;
}

int id_of(std::span<const trans_str_id_t> table, int result, const std::string &word) {
    return result == MIN_LEX_READ ? trans_str_id(table, word, MIN_LEX_NOT_FOUND) : 0;
}

} // namespace

min_lex_msg_t min_lex_split_msg(cstr text, char sep, char eq) {
    min_lex_msg_t msg;
    if (text.empty())
        return msg;
    for (std::string_view rest = text.view();;) {
        std::string_view id = rest.substr(0, rest.find(sep));
        bool last = id.size() == rest.size();
        rest.remove_prefix(last ? rest.size() : id.size() + 1);
        std::size_t at = id.find(eq);
        if (at == id.npos) {
            msg.push_back({std::string(id), std::nullopt});
        } else if (std::string_view value = id.substr(at + 1); !last || !value.empty()) {
            std::string decoded = decode(value);
            // A digit alone at the end is the first of two.
            if (last && value.size() == 2 && ktl::hex_value(value[1]) >= 0)
                decoded += char(ktl::hex_value(value[1]) * 16);
            else
                decoded += value;
            msg.push_back({std::string(id.substr(0, at)), std::move(decoded)});
        }
        if (last)
            return msg;
    }
}

bool min_lex_split_msg_get_id(const min_lex_msg_t &msg, cstr id) {
    return find_field(msg, id) != msg.end();
}

int min_lex_split_msg_get_int(const min_lex_msg_t &msg, cstr id, int otherwise) {
    auto field = find_field(msg, id);
    if (field == msg.end() || cstr(field->val).empty())
        return otherwise;
    return ktl::read_c_int(field->val, 10).value_or(0);
}

std::string min_lex_split_msg_get_str(const min_lex_msg_t &msg, cstr id, cstr otherwise) {
    auto field = find_field(msg, id);
    return field == msg.end() || !field->val ? otherwise.str() : *field->val;
}

std::optional<min_lex_field_t> min_lex_split_msg_take(min_lex_msg_t &msg, cstr id) {
    auto field = find_field(msg, id);
    if (field == msg.end())
        return std::nullopt;
    min_lex_field_t taken = std::move(*field);
    msg.erase(field);
    return taken;
}

void min_lex_split_msg_print(std::FILE *stream, const min_lex_msg_t &msg) {
    static const char rule[] = "---------------------\n";
    std::fprintf(stream, " min_lex_split_msg_print\n%s", rule);
    for (const min_lex_field_t &field : msg) {
        std::fprintf(stream, "ID:  %s\n", field.id.c_str());
        if (field.val)
            std::fprintf(stream, "VAL: %s\n", field.val->c_str());
        std::fputs(rule, stream);
    }
}

std::vector<std::string> min_lex_split_str_by_sep(cstr text, char sep) {
    std::vector<std::string> pieces;
    if (text.none())
        return pieces;
    std::string_view rest = text.view();
    for (std::size_t at; (at = rest.find(sep)) != rest.npos; rest.remove_prefix(at + 1))
        pieces.emplace_back(rest.substr(0, at));
    pieces.emplace_back(rest);
    return pieces;
}

std::string min_lex_convert_percent_to_chars(cstr text) {
    std::string_view rest = text.view();
    return decode(rest);
}

std::string ktl::escape_value(cstr value, std::string_view separators) {
    static const char digits[] = "0123456789ABCDEF";
    std::string out;
    for (char c : value.view()) {
        if (c == '%' || separators.find(c) != separators.npos) {
            auto byte = static_cast<unsigned char>(c);
            out += {'%', digits[byte / 16], digits[byte % 16]};
        } else {
            out += c;
        }
    }
    return out;
}

std::string ktl::build_message(std::initializer_list<std::pair<cstr, cstr>> fields, char sep, char eq) {
    const char separators[] = {sep, eq};
    std::string text;
    for (const auto &[id, value] : fields) {
        if (!text.empty())
            text += sep;
        text += id.view();
        if (!value.none())
            text += eq + escape_value(value, {separators, 2});
    }
    return text;
}

int tvk_min_lex_get_str(std::string_view &cursor, std::string &word) {
    word.clear();
    if (cursor.empty())
        return MIN_LEX_END;
    skip_space(cursor);
    if (cursor.starts_with('"')) {
        std::size_t i = 1;
        for (; i < cursor.size() && cursor[i] != '"'; i++) {
            if (cursor[i] == '\\' && i + 1 < cursor.size())
                i++;
            word += cursor[i];
        }
        take(cursor, i + 1);
        word = tvk_str_trim(word);
    } else {
        word = take(cursor,
                    std::size_t(std::find_if(cursor.begin(), cursor.end(), ktl::is_space) - cursor.begin()));
    }
    return word.empty() ? MIN_LEX_EMPTY : MIN_LEX_READ;
}

int tvk_min_lex_get_id(std::string_view &cursor, std::span<const trans_str_id_t> table) {
    std::string word;
    int result = tvk_min_lex_get_str(cursor, word);
    return id_of(table, result, word);
}

int tvk_min_lex_get_id_delimiter(std::string_view &cursor, std::span<const trans_str_id_t> table,
                                 char delim) {
    std::string word;
    int result = tvk_min_lex_get_str_until2(cursor, word, delim);
    return id_of(table, result, word);
}

int tvk_min_lex_get_str_until(std::string_view &cursor, std::string &word, char delim) {
    word.clear();
    if (cursor.empty())
        return 1;
    std::string_view start = cursor;
    skip_space(cursor);
    std::size_t at = cursor.find(delim, 1); // the first character belongs to the word whatever it is
    if (at == cursor.npos) {
        cursor = start;
        return MIN_LEX_EMPTY;
    }
    word = tvk_str_trim(std::string(take(cursor, at)));
    return MIN_LEX_READ;
}

int tvk_min_lex_get_str_until2(std::string_view &cursor, std::string &word, char delim) {
    word.clear();
    if (cursor.empty())
        return 1;
    skip_space(cursor);
    if (cursor.empty())
        return MIN_LEX_EMPTY;
    std::size_t length = 1; // as above
    while (length < cursor.size() && cursor[length] != delim && !ktl::is_space(cursor[length]))
        length++;
    word = take(cursor, length);
    if (cursor.starts_with(delim))
        cursor.remove_prefix(1);
    return MIN_LEX_READ;
}

std::optional<int> tvk_min_lex_get_int(std::string_view &cursor) {
    skip_space(cursor);
    if (cursor.empty() || !ktl::is_digit(cursor[0]))
        return std::nullopt;
    std::int64_t value = 0;
    for (; !cursor.empty() && ktl::is_digit(cursor[0]); cursor.remove_prefix(1))
        value = std::min<std::int64_t>(value * 10 + (cursor[0] - '0'), INT_MAX);
    return int(value);
}

int tvk_min_lex_find_char(std::string_view &cursor, char c) {
    std::size_t at = cursor.find(c);
    take(cursor, at == cursor.npos ? at : at + 1);
    return at == cursor.npos ? MIN_LEX_END : MIN_LEX_FOUND;
}

int tvk_min_lex_match_char(std::string_view &cursor, char c) {
    return tvk_min_lex_match_str(cursor, std::string(1, c));
}

int tvk_min_lex_match_str(std::string_view &cursor, cstr text) {
    std::size_t at = cursor.find(text.view());
    if (at == cursor.npos)
        return MIN_LEX_NOT_FOUND;
    cursor.remove_prefix(at + text.size());
    return MIN_LEX_FOUND;
}
