#include "img-name/name_escape.h"

#include "base/text/lex_text.h"

#include <utility>

namespace {

// Null for a character that stays.
const char *replacement(name_escape mode, char c) {
    using enum name_escape;
    const bool tags = mode == xml || mode == excelxml, entities = tags || mode == htmlstr;
    switch (c) {
    case '"':
        return entities ? "&quot;" : mode == str ? "\\\"" : nullptr;
    case '&':
        return entities ? "&amp;" : nullptr;
    case '\'':
        return entities ? "&apos;" : nullptr;
    case '<':
        return tags ? "&lt;" : nullptr;
    case '>':
        return tags ? "&gt;" : nullptr;
    case '\n':
        return mode == excelxml ? "&#10;" : mode == line ? " " : nullptr;
    case '\r':
        return mode == line ? "" : nullptr;
    case '\\':
        return mode == unixpath ? "/" : nullptr;
    case '/':
        return mode == dospath ? "\\" : nullptr;
    default:
        return nullptr;
    }
}

} // namespace

std::optional<name_escape> name_escape_mode(std::string_view name) {
    using enum name_escape;
    static constexpr std::pair<std::string_view, name_escape> modes[] = {
        {"none", none},       {"str", str},       {"xml", xml},           {"excelxml", excelxml},
        {"htmlstr", htmlstr}, {"path", unixpath}, {"unixpath", unixpath}, {"dospath", dospath},
        {"lex", lex},         {"line", line}};
    for (auto [its_name, mode] : modes) {
        if (its_name == name)
            return mode;
    }
    return std::nullopt;
}

std::string name_escaped(name_escape mode, std::string_view text) {
    if (mode == name_escape::lex)
        return lex_esc_str(std::string(text));
    std::string escaped;
    escaped.reserve(text.size());
    for (char c : text) {
        if (const char *other = replacement(mode, c))
            escaped += other;
        else
            escaped += c;
    }
    return escaped;
}
