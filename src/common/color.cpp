#include "common/color.h"

#include "base/core/ascii.h"
#include "base/core/numbers.h"
#include "common/ui_port.h"

#include <string>

namespace ktl {

namespace {

const struct {
    const char *name;
    std::uint32_t rgb;
} names[] = {
    {"black", 0x000000},   {"blue", 0x0000ff},          {"brown", 0xa52a2a},  {"cyan", 0x00ffff},
    {"gray", 0xbebebe},    {"green", 0x00ff00},         {"grey", 0xbebebe},   {"lightblue", 0xadd8e6},
    {"magenta", 0xff00ff}, {"lightseagreen", 0x20b2aa}, {"orange", 0xffa500}, {"pink", 0xffc0cb},
    {"purple", 0xa020f0},  {"red", 0xff0000},           {"white", 0xffffff},  {"yellow", 0xffff00},
};

std::optional<rgb> parse_digits(std::string_view digits) {
    std::size_t length = digits.size() / 3;
    if (length < 1 || length > 4 || digits.size() % 3 != 0)
        return std::nullopt;
    unsigned largest = (1u << 4 * length) - 1;
    std::uint16_t parts[3];
    for (std::size_t i = 0; i < 3; i++) {
        std::optional<unsigned> part = parse_int<unsigned>(digits.substr(i * length, length), 16);
        if (!part)
            return std::nullopt;
        parts[i] = std::uint16_t(*part * 65535ull / largest);
    }
    return rgb{parts[0], parts[1], parts[2]};
}

} // namespace

std::optional<rgb> parse_color(cstr text) {
    std::string name = to_lower(text.view());
    if (name.starts_with('#'))
        return parse_digits(std::string_view(name).substr(1));
    if (auto known = ui_port.color_by_name(text))
        return known;
    std::erase(name, ' ');
    for (const auto &color : names)
        if (name == color.name) {
            auto part = [&](int shift) { return std::uint16_t((color.rgb >> shift & 0xff) * 0x101); };
            return rgb{part(16), part(8), part(0)};
        }
    return std::nullopt;
}

} // namespace ktl
