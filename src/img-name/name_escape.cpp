#include "img-name/name_escape.h"

#include "base/text/lex_text.h"
#include "base/text/meta_data.h"

#include <utility>

namespace {

// Null for a character that stays.
const char *replacement(name_escape mode, char c) {
    using enum name_escape;
    switch (c) {
    case '"':
        return mode == htmlstr ? "&quot;" : mode == str ? "\\\"" : nullptr;
    case '&':
        return mode == htmlstr ? "&amp;" : nullptr;
    case '\'':
        return mode == htmlstr ? "&apos;" : nullptr;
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
    using enum name_escape;
    const std::string plain(text);
    if (mode == lex)
        return lex_esc_str(plain);
    std::string escaped;
    escaped.reserve(plain.size());
    for (char c : mode == xml || mode == excelxml ? meta_data_xml_escape(plain) : plain) {
        if (const char *other = replacement(mode, c))
            escaped += other;
        else
            escaped += c;
    }
    return escaped;
}
