// Image buffers and copies between them.
#include "image/tvk_img.h"

#include <climits>
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

using bytes = std::vector<std::uint8_t>;

// The arguments are width, height, bits, alignment and flags. 101 grey pixels take 101 bytes,
// rounded up to 104 by the alignment of 4, and ten such lines make 1040. The colour line of 3 x
// 101 = 303 bytes is already a multiple of 3.
TEST(Img, HasRoomForItsLines) {
    auto grey = tvk_img_new(101, 10, 8, 4, 3);
    ASSERT_TRUE(grey);
    EXPECT_EQ(grey->imgBpl, 104u);
    EXPECT_EQ(grey->imgMemSize, 1040u);
    auto colour = tvk_img_new(101, 10, 24, 3, 1);
    ASSERT_TRUE(colour);
    EXPECT_EQ(colour->imgBpl, 303u);
    auto large = tvk_img_new(50000, 50000, 8, 1, 3); // beyond 31 bits
    ASSERT_TRUE(large);
    EXPECT_EQ(large->imgMemSize, 2'500'000'000u);
    // A write to the last byte shows that the memory really reaches as far as imgMemSize says.
    large->imgMemory[large->imgMemSize - 1] = 1;
}

// What the kernel has noted for the mapping that holds `address`.
static std::string mapping_flags(const void *address) {
    const auto wanted = reinterpret_cast<std::uintptr_t>(address);
    std::ifstream mappings("/proc/self/smaps");
    bool is_wanted = false;
    // A mapping starts with a line of its address range, and the lines of details below it do not
    // scan as two numbers. So is_wanted keeps its value until the next range. The blank added to
    // the result lets a search for " hg " find a flag that stands last.
    for (std::string line; std::getline(mappings, line);) {
        std::uintptr_t begin = 0, end = 0;
        if (std::sscanf(line.c_str(), "%lx-%lx ", &begin, &end) == 2)
            is_wanted = begin <= wanted && wanted < end;
        else if (is_wanted && line.starts_with("VmFlags:"))
            return line + ' ';
    }
    return "";
}

TEST(Img, AsksForHugePagesWhenItIsLarge) {
    if (::access("/sys/kernel/mm/transparent_hugepage", F_OK) != 0)
        GTEST_SKIP() << "this kernel has none";
    // 3000 x 1000 is 3 MB and must stay without the advice, 3000 x 4000 is 12 MB and must have it.
    for (const auto &[height, expected] : {std::pair(1000, false), std::pair(4000, true)}) {
        auto img = tvk_img_new(3000, height, 8, 4, 3);
        ASSERT_TRUE(img);
        const std::string flags = mapping_flags(&img->imgMemory[img->imgMemSize / 2]);
        EXPECT_EQ(flags.find(" hg ") != std::string::npos, expected) << height << flags;
    }
}

TEST(Img, RefusesImpossibleSizes) {
    EXPECT_FALSE(tvk_img_new(-1, 10, 8, 4, 3));
    EXPECT_FALSE(tvk_img_new(10, -1, 8, 4, 3));
    EXPECT_FALSE(tvk_img_new(10, 10, 12, 4, 3));
    // Four times INT_MAX squared is just below 2^64, so the product still fits an unsigned 64-bit
    // size and does not give itself away by wrapping to a small one.
    EXPECT_FALSE(tvk_img_new(INT_MAX, INT_MAX, 32, 4, 3));
}

// Bit 0 of the flags rounds up to the alignment instead of down, bit 1 packs pixels of 1 bit. Nine
// unpacked ones take 9 bytes, which become 12 with flags 1 and 8 with flags 0. A depth of 12 bits
// gives 0.
TEST(Img, CalculatesLineSizes) {
    struct {
        std::size_t width;
        int bits, align, flags;
        std::size_t size;
    } cases[] = {
        {10, 1, 4, 3, 4}, {10, 1, 4, 2, 0},  {10, 1, 1, 3, 2},  {9, 2, 1, 3, 3},
        {9, 4, 1, 3, 5},  {9, 16, 2, 3, 18}, {9, 24, 8, 3, 32}, {9, 32, 3, 3, 36},
        {9, 12, 1, 3, 0}, {9, 1, 4, 1, 12},  {9, 1, 4, 0, 8},
    };
    for (const auto &c : cases)
        EXPECT_EQ(tvk_img_calc_line_size(c.width, c.bits, c.align, c.flags), c.size)
            << c.width << " " << c.bits << " " << c.align << " " << c.flags;
}

TEST(Bitblt, MovesBitsAcrossByteBorders) {
    bytes from = {0b00010110, 0b11100000, 0b11111111, 0b00011111}, to = {0, 0, 0xFF, 0xFF};
    // Nine bits from bit 3 on are 10110 1110 in the first line. The seven bits behind them in the
    // target must stay as they were, 0 in the first line and 1 in the second.
    tvk_bitblt_01({from.data(), 2, 4, 3, 0, 9, 2}, {to.data(), 2, 4, 0, 0, 9, 2});
    EXPECT_EQ(to, (bytes{0b10110111, 0, 0b11111000, 0b11111111}));
}

TEST(Bitblt, CopiesOnlyTheRectangle) {
    bytes from = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, to(12, 99);
    // The size comes from the source rectangle, as the target's is 0 x 0 here.
    tvk_bitblt_08({from.data(), 4, 12, 1, 1, 2, 2}, {to.data(), 4, 12, 2, 0, 0, 0});
    EXPECT_EQ(to, (bytes{99, 99, 5, 6, 99, 99, 9, 10, 99, 99, 99, 99}));

    to.assign(12, 99);
    tvk_bitblt_24({from.data(), 6, 12, 1, 0, 1, 2, 3}, {to.data(), 6, 12, 0, 0, 1, 2, 3});
    EXPECT_EQ(to, (bytes{3, 4, 5, 99, 99, 99, 9, 10, 11, 99, 99, 99}));

    std::vector<std::uint32_t> table(256);
    table[6] = 0x112233;
    table[10] = 0x445566;
    to.assign(12, 99);
    tvk_bitblt_indexed_08_24({from.data(), 4, 12, 2, 1, 1, 2, 1}, {to.data(), 6, 12, 1, 0, 0, 0, 3},
                             table.data());
    EXPECT_EQ(to, (bytes{99, 99, 99, 0x11, 0x22, 0x33, 99, 99, 99, 0x44, 0x55, 0x66}));
}

TEST(ImgLine, ConvertsPixels) {
    bytes bits = {0b10100000, 0b01000000}, out(11, 99);
    tvk_img_bit_to_gray(bits.data(), out.data(), 0, 255, 10);
    EXPECT_EQ(out, (bytes{0, 255, 0, 255, 255, 255, 255, 255, 255, 0, 99}));
    bytes again(3, 99);
    tvk_img_gray_to_bit(out.data(), again.data(), 0, 10);
    // The 99 behind each result guards against writing too far, and the unused six bits of the
    // last byte come out as 0.
    EXPECT_EQ(again, (bytes{0b10100000, 0b01000000, 99}));
    tvk_img_gray_to_bit(out.data(), again.data(), 255, 10);
    EXPECT_EQ(again, (bytes{0b01011111, 0b10000000, 99}));
    bytes line = {1, 2, 3, 4, 5, 6, 7};
    tvk_img_bgr_to_rgb(line.data(), 2);
    EXPECT_EQ(line, (bytes{3, 2, 1, 6, 5, 4, 7}));
}

TEST(ImgLine, MirrorsInPlace) {
    bytes line = {1, 2, 3, 4};
    MiscMirrorLine(line.data(), 3, 8);
    EXPECT_EQ(line, (bytes{3, 2, 1, 4}));
    MiscMirrorLine(line.data(), 1, 8);
    // Lines of 24 bits are left alone: four such pixels would be 12 bytes, and the line has 4.
    MiscMirrorLine(line.data(), 4, 24);
    EXPECT_EQ(line, (bytes{3, 2, 1, 4}));
    bytes bits = {0b11010000, 0b01011111};
    // Only the first 11 bits turn round, the five behind them stay 1.
    MiscMirrorLine(bits.data(), 11, 1);
    EXPECT_EQ(bits, (bytes{0b01000001, 0b01111111}));
    bytes wide(10000); // 80000 pixels
    wide[0] = 0x80;
    MiscMirrorLine(wide.data(), 80000, 1);
    EXPECT_EQ(wide.front(), 0);
    EXPECT_EQ(wide.back(), 1);
}
