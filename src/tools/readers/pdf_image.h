// Takes the page image out of a PDF file, through the program ktl-pdfimages.
#pragma once

#include "base/core/cstr.h"

#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <string_view>

// What stands before the image's data: the page in points, the image in pixels, and its form.
struct pdf_image_t {
    unsigned pwidth = 0;
    unsigned pheight = 0;
    double user_unit = 1;
    unsigned width = 0;
    unsigned height = 0;
    int colormode = 0; // 0 grey, 1 RGB, 2 and 8 one bit a pixel with black as 1
    // 0: samples as they are; else CCITT Group 4 for one bit a pixel, JPEG for the others.
    int compression = 0;
    std::optional<std::array<double, 6>> place; // the matrix that places the image; none: it fills the page

    // Of the image on paper, in points.
    double image_width() const { return place ? std::hypot((*place)[0], (*place)[1]) : pwidth; }
    double image_height() const { return place ? std::hypot((*place)[2], (*place)[3]) : pheight; }
};

// Calls `on_info` once and then `on_data` for each piece of the image. False, with a message, when the
// program cannot be run, its answer makes no sense or it fails; what came before is then worth nothing.
[[nodiscard]] bool image_via_pdfimages(cstr pdf, const std::function<void(const pdf_image_t &)> &on_info,
                                       const std::function<void(std::string_view)> &on_data);
