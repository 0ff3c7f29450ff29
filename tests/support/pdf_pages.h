// PDF files as other programs see them: checked by qpdf, drawn by poppler.
#pragma once

#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace ktl::test {

inline testing::AssertionResult is_valid_pdf(const std::string &path) {
    tool_result result = run_tool({"/usr/bin/qpdf", "--check", path});
    if (result.status == 0)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << result.output;
}

struct pdf_page {
    int width = 0, height = 0;
    std::string pixels; // red, green, blue
    rgb at(int x, int y) const {
        const auto *pixel =
            reinterpret_cast<const unsigned char *>(&pixels[(std::size_t(y) * width + x) * 3]);
        return {pixel[0], pixel[1], pixel[2]};
    }
};

// All pages, drawn at this resolution. Poppler blends neighbours except where it enlarges an image by far, so
// it draws each pixel as a square, of which the middle counts.
inline std::vector<pdf_page> draw_pdf(const std::string &path, int dpi = 300) {
    constexpr int side = 5;
    std::string ppm;
    child_result child = run_child({"pdftoppm", "-r", std::to_string(dpi * side), path},
                                   [&](std::string_view bytes, child_stream from) {
                                       if (from == child_stream::output)
                                           ppm += bytes;
                                   });
    EXPECT_TRUE(child.ok()) << path;
    std::vector<pdf_page> pages;
    for (std::size_t at = 0; at < ppm.size();) {
        pdf_page drawn;
        int head = 0;
        if (std::sscanf(&ppm[at], "P6 %d %d 255%n", &drawn.width, &drawn.height, &head) != 2)
            break;
        std::size_t size = std::size_t(drawn.width) * drawn.height * 3;
        drawn.pixels = ppm.substr(at + head + 1, size);
        at += head + 1 + size;
        pdf_page page{.width = drawn.width / side, .height = drawn.height / side};
        for (int y = 0; y < page.height; y++)
            for (int x = 0; x < page.width; x++) {
                rgb pixel = drawn.at(x * side + side / 2, y * side + side / 2);
                page.pixels += {char(pixel.r), char(pixel.g), char(pixel.b)};
            }
        pages.push_back(std::move(page));
    }
    return pages;
}

// Whether the page shows the sample, pixel by pixel; JPEG changes them a little.
inline testing::AssertionResult shows(const pdf_page &page, const sample_image &image, int tolerance = 0) {
    if (page.width != image.width || page.height != image.height)
        return testing::AssertionFailure() << page.width << " x " << page.height << " pixels";
    for (int y = 0; y < image.height; y++)
        for (int x = 0; x < image.width; x++) {
            rgb is = page.at(x, y), should = sample_pixel(image, x, y);
            if (std::max({std::abs(is.r - should.r), std::abs(is.g - should.g), std::abs(is.b - should.b)})
                > tolerance)
                return testing::AssertionFailure()
                       << "at " << x << ", " << y << ": " << is.r << " " << is.g << " " << is.b
                       << " instead of " << should.r << " " << should.g << " " << should.b;
        }
    return testing::AssertionSuccess();
}

} // namespace ktl::test
