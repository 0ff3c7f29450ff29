// Scaling: which source pixels each method takes, and that it stays inside both rectangles.
#include "image/tvk_stretch.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

using bytes = std::vector<std::uint8_t>;
using stretch = void (*)(const tvk_blt_t *src, const tvk_blt_t *dst);

// The whole source into a new image with nothing around it, so that a sanitizer sees every step outside.
bytes scaled(stretch scale, const bytes &from, int w, int h, int to_w, int to_h, unsigned bpp = 1) {
    bytes source = from, result(std::size_t{bpp} * to_w * to_h, 99);
    tvk_blt_t src{source.data(), w * bpp, source.size(), 0, 0, w, h, bpp};
    tvk_blt_t dst{result.data(), to_w * bpp, result.size(), 0, 0, to_w, to_h, bpp};
    scale(&src, &dst);
    return result;
}

bytes counted(std::size_t size) {
    bytes result(size);
    for (std::size_t i = 0; i < size; ++i)
        result[i] = static_cast<std::uint8_t>(i);
    return result;
}

} // namespace

TEST(Stretch, NearestRepeatsOrSkipsPixels) {
    EXPECT_EQ(scaled(tvk_stretch_blt_8, {1, 2, 3, 4}, 2, 2, 4, 4),
              (bytes{1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}));
    EXPECT_EQ(scaled(tvk_stretch_blt_8, counted(16), 4, 4, 2, 2), (bytes{0, 2, 8, 10}));
    EXPECT_EQ(scaled(tvk_stretch_blt_24, {1, 2, 3, 4, 5, 6}, 2, 1, 3, 1, 3),
              (bytes{1, 2, 3, 1, 2, 3, 4, 5, 6}));
    bytes wide(70000); // does not fit a 32-bit step
    wide[35000] = 1;
    EXPECT_EQ(scaled(tvk_stretch_blt_8, wide, 70000, 1, 2, 1), (bytes{0, 1}));
}

TEST(Stretch, BilinearMixesNeighbours) {
    EXPECT_EQ(scaled(tvk_stretch_blt_8_bi_lin, {0, 100, 100, 200}, 2, 2, 2, 2), (bytes{0, 50, 50, 100}));
    EXPECT_EQ(scaled(tvk_stretch_blt_24_bi_lin, {0, 10, 20, 100, 110, 120, 0, 10, 20, 100, 110, 120}, 2, 2, 2,
                     1, 3),
              (bytes{0, 10, 20, 50, 60, 70}));
    EXPECT_EQ(scaled(tvk_stretch_blt_8_bi_lin, {5, 5, 5}, 1, 3, 2, 2), (bytes{99, 99, 99, 99}));
}

TEST(Stretch, BoxFilterAveragesAroundEachPixel) {
    // By 3: the 3 x 3 pixels that become one.
    EXPECT_EQ(scaled(tvk_stretch_blt_8_convolut, counted(36), 6, 6, 2, 2), (bytes{7, 10, 25, 28}));
    // By 4: the 5 x 5 pixels around the third one, fewer at the far edges.
    EXPECT_EQ(scaled(tvk_stretch_blt_8_convolut, counted(64), 8, 8, 2, 2), (bytes{18, 21, 46, 49}));
    // Three channels that are the same page in different shades.
    bytes colour;
    for (std::uint8_t grey : counted(36))
        colour.insert(colour.end(), {grey, static_cast<std::uint8_t>(grey + 100), 7});
    EXPECT_EQ(scaled(tvk_stretch_blt_24_convolut, colour, 6, 6, 2, 2, 3),
              (bytes{7, 107, 7, 10, 110, 7, 25, 125, 7, 28, 128, 7}));
}

TEST(Stretch, DrawsEveryPixelFromInsideTheSource) {
    struct {
        stretch scale;
        unsigned bpp;
        int smallest; // source that is drawn
    } methods[] = {
        {tvk_stretch_blt_8, 1, 1},          {tvk_stretch_blt_24, 3, 1},
        {tvk_stretch_blt_8_bi_lin, 1, 2},   {tvk_stretch_blt_24_bi_lin, 3, 2},
        {tvk_stretch_blt_8_convolut, 1, 1}, {tvk_stretch_blt_24_convolut, 3, 1},
    };
    for (const auto &m : methods)
        for (int w = m.smallest; w < 14; ++w)
            for (int to_w = 1; to_w < 14; ++to_w) {
                int h = 15 - w, to_h = 14 - to_w;
                bytes result =
                    scaled(m.scale, bytes(std::size_t{m.bpp} * w * h, 200), w, h, to_w, to_h, m.bpp);
                EXPECT_EQ(std::ranges::count(result, 200), std::ssize(result))
                    << w << "x" << h << " to " << to_w << "x" << to_h;
            }
}

TEST(Stretch, KeepsToTheRectangles) {
    // A frame of 9 around the source must not be read, one of 1 around the destination not be written.
    bytes source(36, 9), expected(36, 1);
    for (int y = 1; y < 5; ++y)
        for (int x = 1; x < 5; ++x)
            source[y * 6 + x] = 50;
    for (stretch scale : {tvk_stretch_blt_8, tvk_stretch_blt_8_bi_lin, tvk_stretch_blt_8_convolut}) {
        bytes target(36, 1);
        tvk_blt_t src{source.data(), 6, 36, 1, 1, 4, 4, 1};
        tvk_blt_t dst{target.data(), 6, 36, 2, 0, 2, 2, 1};
        scale(&src, &dst);
        expected.assign(36, 1);
        expected[2] = expected[3] = expected[8] = expected[9] = 50;
        EXPECT_EQ(target, expected);
    }
}

TEST(Stretch, DrawsNothingWithoutImages) {
    bytes memory(4, 1);
    tvk_blt_t good{memory.data(), 2, 4, 0, 0, 2, 2, 1}, none, empty = good;
    empty.w = 0;
    for (stretch scale :
         {tvk_stretch_blt_8, tvk_stretch_blt_24, tvk_stretch_blt_8_bi_lin, tvk_stretch_blt_24_bi_lin,
          tvk_stretch_blt_8_convolut, tvk_stretch_blt_24_convolut}) {
        scale(nullptr, &good);
        scale(&good, nullptr);
        scale(&none, &good);
        scale(&good, &none);
        scale(&empty, &good);
        scale(&good, &empty);
    }
    EXPECT_EQ(memory, bytes(4, 1));
}
