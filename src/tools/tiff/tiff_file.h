// How the tools write the data of TIFF files.
#pragma once

#include "base/core/cstr.h"
#include "image/tvk_img_check.h"

#include <cstdint>
#include <optional>
#include <tiffio.h>

// What a "-c" option says. Without a value the input's or the codec's own holds.
struct tiff_compression_t {
    std::optional<std::uint16_t> scheme;
    std::optional<std::uint16_t> predictor;
    std::optional<std::uint32_t> g3opts;
    int quality = 75;
    int jpegcolormode = JPEGCOLORMODE_RGB;
};

// Of JPEG data that is coded anew though nobody asked for it.
inline constexpr int fine_quality = 92;

// Reads words such as "jpeg:90:r", "g3:2d:fill" or "lzw:2". False for any other; a later word adds to an
// earlier one.
bool parse_compression(cstr word, tiff_compression_t &compression);

// The text of an XMP file as the packet of the current directory. False when the file cannot be read.
[[nodiscard]] bool tiff_set_xmp(TIFF *tiff, cstr xmp_file);
