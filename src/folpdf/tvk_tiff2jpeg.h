// Converts a TIFF image to a JPEG file: in colour when it has 24 bits a pixel, else in grey.
#pragma once

#include "base/core/cstr.h"

// 0, or 1 without a JPEG file. What cannot be read of the image is black.
[[nodiscard]] int tvk_tiff2jpeg(cstr src, cstr dst);

namespace ktl {

// The same for callers that need the whole image: without it there is no file and the result is false.
[[nodiscard]] bool tiff2jpeg_whole(cstr src, cstr dst);

} // namespace ktl
