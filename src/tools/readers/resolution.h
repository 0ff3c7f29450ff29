// How large a page is on paper.
#pragma once

#include "base/core/cstr.h"
#include "tools/readers/jpeg_header.h"

#include <tiffio.h>

struct resolution_t {
    int x = 0, y = 0;            // dots per inch; 0 when it is not known
    bool per_centimetre = false; // in the file

    resolution_t() = default;
    resolution_t(int dpi) : resolution_t(dpi, dpi) {}
    // Some programs write 1 for one that they do not know.
    resolution_t(double across, double down, bool in_centimetres = false);

    explicit operator bool() const { return x > 0; }
    resolution_t otherwise(const resolution_t &other) const { return *this ? *this : other; }
};
inline constexpr int usual_dpi = 300;

resolution_t resolution_of(const jpeg_header_t &header);
resolution_t resolution_of(TIFF *tiff);
// What a page's info file, if there is one, says under the first of these keys that has a value.
resolution_t resolution_of_info(cstr info, cstr key = "image_ppi", cstr otherwise = "image_dpi");
