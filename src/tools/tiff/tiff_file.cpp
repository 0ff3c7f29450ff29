/*
 * Turns the words of a "-c" option into compression settings and puts the text of an XMP file into
 * a TIFF. A word is cut at its colons: the first part picks the scheme, and for JPEG, Group 3, LZW
 * and Deflate the rest goes to a parser of its own. These write straight into the caller's struct,
 * so a refused word can leave it changed.
 */
#include "tools/tiff/tiff_file.h"

#include "base/core/numbers.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <vector>

namespace {

// "g3:1d:fill" as "g3", "1d" and "fill".
std::vector<std::string_view> split(std::string_view word) {
    std::vector<std::string_view> parts;
    // Each pass drops one part with its colon, and what is left is the last part, so there is at
    // least one even for an empty word. The parts are views into the caller's text.
    for (std::size_t colon; (colon = word.find(':')) != word.npos; word.remove_prefix(colon + 1))
        parts.push_back(word.substr(0, colon));
    parts.push_back(word);
    return parts;
}

bool parse_jpeg_option(std::string_view option, tiff_compression_t &compression) {
    if (option == "r") {
        compression.jpegcolormode = JPEGCOLORMODE_RAW;
        return true;
    }
    auto quality = ktl::parse_int<unsigned short>(option);
    // A text that is no number leaves the quality as it was.
    compression.quality = quality.value_or(compression.quality);
    return quality.has_value();
}

bool parse_g3_option(std::string_view option, tiff_compression_t &compression) {
    // Starts from the options set so far, so "g3:2d:fill" ends with both bits, while "1d" clears
    // only its own.
    std::uint32_t options = compression.g3opts.value_or(0);
    if (option == "1d")
        options &= ~GROUP3OPT_2DENCODING;
    else if (option == "2d")
        options |= GROUP3OPT_2DENCODING;
    else if (option == "fill")
        options |= GROUP3OPT_FILLBITS;
    else
        return false;
    compression.g3opts = options;
    return true;
}

} // namespace

bool parse_compression(cstr word, tiff_compression_t &compression) {
    auto parts = split(word.view());
    auto options_hold = [&](auto parse) {
        // The first part is the scheme. With nothing after it the condition holds, so plain "jpeg"
        // passes.
        return std::all_of(parts.begin() + 1, parts.end(),
                           [&](std::string_view option) { return parse(option, compression); });
    };
    auto predictor_holds = [&] {
        // "lzw:2" stores 2, "lzw:x" empties the predictor and fails, and plain "lzw" keeps an
        // earlier one.
        if (parts.size() > 1)
            compression.predictor = ktl::parse_int<std::uint16_t>(parts[1]);
        return parts.size() == 1 || compression.predictor;
    };
    auto choose = [&](std::uint16_t scheme) {
        compression.scheme = scheme;
        return true;
    };
    // Schemes without options are compared as whole words, so "g4:1d" matches nothing and is
    // refused.
    if (word == "none")
        return choose(COMPRESSION_NONE);
    if (word == "packbits")
        return choose(COMPRESSION_PACKBITS);
    if (word == "g4")
        return choose(COMPRESSION_CCITTFAX4);
    if (parts[0] == "jpeg")
        return choose(COMPRESSION_JPEG) && options_hold(parse_jpeg_option);
    if (parts[0] == "g3")
        return choose(COMPRESSION_CCITTFAX3) && options_hold(parse_g3_option);
    if (parts[0] == "lzw")
        return choose(COMPRESSION_LZW) && predictor_holds();
    if (parts[0] == "zip")
        return choose(COMPRESSION_ADOBE_DEFLATE) && predictor_holds();
    if (parts[0] == "jbig")
        return choose(COMPRESSION_JBIG);
    return false;
}

bool tiff_set_xmp(TIFF *tiff, cstr xmp_file) {
    auto packet = tvk_read_file_to_mem(xmp_file);
    if (!packet)
        return false;
    packet->resize(cstr(*packet).size()); // up to the first zero byte
    // An empty packet counts as success and sets no field. The count is cast because a variadic
    // call converts nothing to the 32 bits that the library reads.
    return packet->empty()
           || TIFFSetField(tiff, TIFFTAG_XMLPACKET, static_cast<std::uint32_t>(packet->size()),
                           packet->data());
}
