/*
 * Builds an ICC profile of version 2.1 in memory: a header of 128 bytes, a table of tags and the
 * data of the tags. Small helpers make the binary pieces as strings, and make_profile joins them
 * and works out the offsets. The result is made on first use and kept.
 */
#include "folpdf/srgb_profile.h"

#include <cmath>
#include <cstdint>
#include <string>

namespace {

constexpr std::size_t profile_size = 3024;

// Big-endian, as ICC wants it: number(1024, 4) gives the bytes 00 00 04 00.
std::string number(std::uint64_t value, int bytes) {
    std::string result;
    while (bytes-- > 0)
        result += static_cast<char>(value >> 8 * bytes);
    return result;
}

std::string xyz(double x, double y, double z) {
    std::string result;
    // Fixed point with 16 bits behind the point: 0.96420 becomes 63190, the bytes 00 00 F6 D6.
    for (double value : {x, y, z})
        result += number(static_cast<std::uint64_t>(std::lround(value * 65536)), 4);
    return result;
}

std::string xyz_tag(double x, double y, double z) {
    return "XYZ " + number(0, 4) + xyz(x, y, z);
}

std::string description(std::string_view text) {
    // The length counts the closing zero. The zeros are that one, then the empty Unicode (8) and
    // Macintosh (3 + 67) versions, which the type requires.
    return "desc" + number(0, 4) + number(text.size() + 1, 4) + std::string(text)
           + std::string(1 + 8 + 3 + 67, '\0');
}

// IEC 61966-2-1: a short line, then a power.
std::string curve() {
    constexpr int entries = 1024;
    std::string result = "curv" + number(0, 4) + number(entries, 4);
    for (int i = 0; i < entries; i++) {
        // Divided by 1023, so that the last entry is exactly 1 and becomes 65535.
        double value = i / (entries - 1.0);
        double linear = value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
        result += number(static_cast<std::uint64_t>(std::lround(linear * 65535)), 2);
    }
    return result;
}

std::string make_profile() {
    struct {
        const char *signature;
        std::string data; // empty: that of the tag before
    } const tags[] = {
        {"desc", description("sRGB IEC61966-2.1")},
        {"cprt", "text" + number(0, 4) + "No copyright, use freely" + '\0'},
        {"wtpt", xyz_tag(0.96420, 1, 0.82491)},
        {"bkpt", xyz_tag(0, 0, 0)},
        // The primaries as they look under the connection space's light, D50.
        {"rXYZ", xyz_tag(0.43607, 0.22249, 0.01392)},
        {"gXYZ", xyz_tag(0.38515, 0.71687, 0.09708)},
        {"bXYZ", xyz_tag(0.14307, 0.06061, 0.71410)},
        {"rTRC", curve()},
        {"gTRC", ""},
        {"bTRC", ""},
    };
    // The final size stands in the header before the rest exists; the resize at the end makes it
    // true.
    std::string profile = number(profile_size, 4) + number(0, 4) + number(0x02100000, 4) + "mntrRGB XYZ "
                          + number(2024, 2) + number(1, 2) + number(1, 2) + number(0, 6) + "acsp"
                          + number(0, 8) + number(0, 8) + number(0, 8) + number(0, 4)
                          + xyz(0.96420, 1, 0.82491);
    profile.resize(128);

    std::size_t table_size = 4 + 12 * std::size(tags), offset = 0, size = 0;
    std::string table = number(std::size(tags), 4), data;
    for (const auto &tag : tags) {
        if (!tag.data.empty()) {
            // Offsets count from the start of the profile: with ten tags the first is 128 + 124 =
            // 252. Tags without data repeat the last offset and size, so all three curves share
            // one and have to stay next to each other.
            offset = profile.size() + table_size + data.size();
            size = tag.data.size();
            data += tag.data;
            data.resize((data.size() + 3) / 4 * 4);
        }
        table += tag.signature + number(offset, 4) + number(size, 4);
    }
    profile += table + data;
    // The contents come to 2556 bytes and zeros fill the rest. Data beyond 3024 bytes would be cut
    // off here.
    profile.resize(profile_size);
    return profile;
}

} // namespace

std::string_view sRGBcolorspace() {
    static const std::string profile = make_profile();
    return profile;
}
