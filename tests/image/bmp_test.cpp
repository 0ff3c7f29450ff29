// BMP files by the line: every depth and both orders, headers patched in place, and headers that lie.
#include "image/tvk_bmp.h"

#include "test-images/images.h"
#include "test-support/temp_dir.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

// Gives the colour of pixel x in a line as it lies in the file. Above 8 bits the bytes are blue,
// green, red; below that the pixel is an index into the colour table.
rgb pixel_of(const tvk_bmp_file_t &bmp, const std::vector<std::uint8_t> &line, int x) {
    int bits = bmp.bmih.biBitCount;
    if (bits > 8) {
        const std::uint8_t *p = &line[x * bits / 8];
        return {p[2], p[1], p[0]};
    }
    int first = x * bits;
    // The leftmost pixel sits in the highest bits. With 4 bits and x = 2, first is 8, so byte 1 is
    // shifted right by 8 - 4 - 0 = 4 and masked with 15.
    int index = line[first / 8] >> (8 - bits - first % 8) & ((1 << bits) - 1);
    // An index without an entry throws here instead of reading past the table.
    const auto &entry = bmp.coltab.at(index);
    return {entry.rgbRed, entry.rgbGreen, entry.rgbBlue};
}

// Compares every pixel with the sample, with y = 0 as the top line whichever order the file uses.
// The height must come out positive even where the file stores a negative one for top-down lines.
void expect_page(const std::string &path, const sample_image &image) {
    auto bmp = tvk_bmp_open_file(path, BMP_READ);
    ASSERT_TRUE(bmp);
    ASSERT_EQ(bmp->bmih.biWidth, image.width);
    ASSERT_EQ(bmp->bmih.biHeight, image.height);
    std::vector<std::uint8_t> line(bmp->linesize);
    for (int y = 0; y < image.height; ++y) {
        ASSERT_EQ(tvk_bmp_read_line(*bmp, line.data(), y), 1);
        for (int x = 0; x < image.width; ++x)
            ASSERT_EQ(pixel_of(*bmp, line, x), sample_pixel(image, x, y))
                << image.bits << " bits at " << x << " " << y;
    }
}

// A copy of a sample whose 32-bit number at `offset` is another one.
std::string patched(const std::string &bytes, std::size_t offset, std::uint32_t value) {
    std::string result = bytes;
    // Copies the bytes in the order of the host, which matches the file's little-endian numbers
    // only on a little-endian machine; the offset need not be aligned.
    std::memcpy(&result[offset], &value, sizeof value);
    return result;
}

// Offsets from the start of the file: the file header takes 14 bytes, so the width is at 14 + 4
// and the number of colours at 14 + 32.
constexpr std::size_t at_pixels = 10, at_width = 18, at_height = 22, at_colours = 46;

} // namespace

TEST(Bmp, ReadsEveryDepthFromTheTop) {
    temp_dir dir;
    for (int bits : {1, 4, 8, 24})
        for (bool top_down : {false, true})
            for (bool colours : {false, true}) {
                sample_image image{.bits = bits, .palette = colours && bits <= 8, .top_down = top_down};
                // With 24 bits there is no palette to vary, so the third loop switches the alpha
                // channel instead.
                image.alpha = colours && bits == 24;
                write_bmp(dir / "bmp", image);
                expect_page(dir / "bmp", image);
            }
    sample_image wide{.width = 30000, .height = 2}; // lines of more than 65535 bytes
    write_bmp(dir / "bmp", wide);
    expect_page(dir / "bmp", wide);
}

TEST(Bmp, ReadsTheOldestKindOfHeader) {
    temp_dir dir;
    for (int bits : {1, 8, 24}) {
        sample_image image{.bits = bits, .palette = bits <= 8};
        write_bmp(dir / "bmp", image);
        const std::string usual = read_file(dir / "bmp");
        const int colours = bits <= 8 ? 1 << bits : 0;
        // Builds the 12-byte info header by hand: its size, then width and height cut to their low
        // 16 bits, then planes and depth taken over as they are. That makes 18 + 2 + 2 + 4 = 26
        // bytes.
        std::string old = patched(usual.substr(0, 18), 14, 12) + usual.substr(at_width, 2)
                          + usual.substr(at_height, 2) + usual.substr(at_height + 4, 4);
        // Colours take three bytes here instead of four, so the fourth byte of each entry is
        // dropped.
        for (int i = 0; i < colours; i++)
            old += usual.substr(54 + 4 * i, 3);
        // The pixels move up behind the shorter header and table. With 8 bits they start at 26 + 3
        // * 256 = 794 instead of 54 + 4 * 256 = 1078.
        write_file(dir / "bmp", patched(old, at_pixels, old.size()) + usual.substr(54 + 4 * colours));
        // Writing a header of the usual layout would run over the table and pixels, so it must be
        // refused; the page is compared afterwards.
        EXPECT_EQ(tvk_bmp_write_header(*tvk_bmp_open_file(dir / "bmp", BMP_READ_WRITE)), 0);
        expect_page(dir / "bmp", image);
    }
}

TEST(Bmp, RewritesHeadersWithoutTouchingThePage) {
    temp_dir dir;
    for (int bits : {1, 8, 24})
        for (bool top_down : {false, true}) {
            write_bmp(dir / "bmp", {.bits = bits, .palette = bits <= 8, .top_down = top_down});
            std::string before = read_file(dir / "bmp");
            auto bmp = tvk_bmp_open_file(dir / "bmp", BMP_READ_WRITE);
            ASSERT_TRUE(bmp);
            // An arbitrary number that is easy to find again; the file size field lies at offset
            // 2.
            bmp->bmfh.bfSize = 4711;
            ASSERT_EQ(tvk_bmp_write_header(*bmp), 1);
            std::string after = patched(before, 2, 4711);
            if (bits <= 8)
                after = patched(after, at_colours, 1u << bits); // the table that was read is now counted
            // The file is read while bmp is still open, so the header must have left any buffer by
            // now. For top-down files the negative height has to be written back as well.
            EXPECT_EQ(read_file(dir / "bmp"), after) << bits << " bits";
        }
}

TEST(Bmp, KeepsWhatLiesBehindAShortColourTable) {
    temp_dir dir;
    // A newer, longer info header with 4 colours, and pixels right behind them.
    write_bmp(dir / "bmp", {.bits = 8});
    std::string bytes = read_file(dir / "bmp");
    // 54 + 84 = 138 is the 14-byte file header plus an info header of 124 bytes. Four colours of 4
    // bytes follow, so the pixels start at 154.
    bytes = bytes.substr(0, 54) + std::string(84, 'v') + bytes.substr(54, 16) + bytes.substr(54 + 1024);
    bytes = patched(patched(bytes, 14, 124), at_pixels, 14 + 124 + 16);
    // A count of 0 normally stands for all 256 colours, but here too there is room for only four
    // before the pixels.
    for (std::uint32_t colours : {4u, 0u}) {
        write_file(dir / "bmp", patched(bytes, at_colours, colours));
        auto bmp = tvk_bmp_open_file(dir / "bmp", BMP_READ_WRITE);
        ASSERT_TRUE(bmp);
        EXPECT_EQ(bmp->coltab.size(), 256u); // any pixel has an entry
        // Shows that the table was read from behind the long header; at offset 54 there are only
        // filler bytes.
        EXPECT_EQ(bmp->coltab[3].rgbRed, 3);
        ASSERT_EQ(tvk_bmp_write_header(*bmp), 1);
        // Writing all 256 entries would run 252 * 4 = 1008 bytes into the pixels. Only the first
        // 54 bytes may change.
        EXPECT_EQ(read_file(dir / "bmp").substr(54), bytes.substr(54));
    }
}

TEST(Bmp, BelievesNoImpossibleHeader) {
    temp_dir dir;
    write_bmp(dir / "good", {.bits = 8});
    std::string good = read_file(dir / "good");
    std::vector<std::uint8_t> line(64);
    for (std::size_t field : {at_pixels, std::size_t{14}, at_width, at_height, at_colours})
        for (std::uint32_t value : {0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
            write_file(dir / "bad", patched(good, field, value));
            auto bmp = tvk_bmp_open_file(dir / "bad", BMP_READ);
            ASSERT_TRUE(bmp);
            EXPECT_EQ(bmp->coltab.size(), 256u);
            // 0x80000000 is the one negative height whose sign cannot simply be turned around in
            // 32 bits.
            EXPECT_GE(bmp->bmih.biHeight, 0);
            // Keeps the reads below inside the 64-byte buffer, so it must stop the test when it
            // fails.
            ASSERT_LE(bmp->linesize, 64) << field;
            int expected = field == at_colours || field == 14 || (field == at_height && value != 0x7FFFFFFF);
            EXPECT_EQ(tvk_bmp_read_line(*bmp, line.data(), 0), expected) << field << " " << value;
        }
    // 20 bytes end in the middle of the width: the file still opens, but has no line to give.
    write_file(dir / "bad", good.substr(0, 20));
    auto cut = tvk_bmp_open_file(dir / "bad", BMP_READ);
    ASSERT_TRUE(cut);
    EXPECT_EQ(tvk_bmp_read_line(*cut, line.data(), 0), 0);
}

TEST(Bmp, OpensOnlyBmpFilesForReading) {
    temp_dir dir;
    write_png(dir / "png");
    EXPECT_FALSE(tvk_bmp_open_file(dir / "png", BMP_READ));
    // Opening for writing does not look at the contents, yet it does not create a missing file
    // either.
    EXPECT_TRUE(tvk_bmp_open_file(dir / "png", BMP_READ_WRITE));
    EXPECT_FALSE(tvk_bmp_open_file(dir / "missing", BMP_READ));
    EXPECT_FALSE(tvk_bmp_open_file(dir / "missing", BMP_READ_WRITE));
}

TEST(Bmp, WritesAFileLineByLine) {
    temp_dir dir;
    sample_image image{.width = 3, .height = 5};
    write_bmp(dir / "sample", image);
    auto from = tvk_bmp_open_file(dir / "sample", BMP_READ);
    auto to = tvk_bmp_open_file(dir / "copy", BMP_APPEND);
    ASSERT_TRUE(from && to);
    EXPECT_EQ(from->linesize, 12);
    // The new file knows nothing about its layout until the headers and the line size are set, so
    // this comes before any writing.
    to->bmfh = from->bmfh;
    to->bmih = from->bmih;
    to->linesize = from->linesize;
    ASSERT_EQ(tvk_bmp_write_header(*to), 1);
    std::vector<std::uint8_t> line(from->linesize);
    // The sample is stored bottom-up, so counting down from the last line appends the lines in
    // file order. Each is 3 * 3 = 9 bytes, padded to 12.
    for (int y = image.height - 1; y >= 0; --y) {
        ASSERT_EQ(tvk_bmp_read_line(*from, line.data(), y), 1);
        ASSERT_EQ(tvk_bmp_write_line(*to, line.data(), y), 1);
    }
    EXPECT_EQ(read_file(dir / "copy"), read_file(dir / "sample"));
}

TEST(Bmp, ReplacesALineInEitherOrder) {
    temp_dir dir;
    for (bool top_down : {false, true}) {
        write_bmp(dir / "bmp", {.top_down = top_down});
        auto bmp = tvk_bmp_open_file(dir / "bmp", BMP_READ_WRITE);
        ASSERT_TRUE(bmp);
        // The padding bytes are 7 as well, so the whole stored line is compared, and the zeros in
        // read cannot pass for a result.
        std::vector<std::uint8_t> line(bmp->linesize, 7), read(bmp->linesize);
        ASSERT_EQ(tvk_bmp_write_line(*bmp, line.data(), 3), 1);
        ASSERT_EQ(tvk_bmp_read_line(*bmp, read.data(), 3), 1);
        EXPECT_EQ(read, line);
    }
}

TEST(Bmp, ReportsAFullDisk) {
    // On Linux this device opens normally, but every write to it fails for lack of space. A
    // buffered write can look successful until it is flushed, so the result has to take the flush
    // into account.
    auto bmp = tvk_bmp_open_file("/dev/full", BMP_APPEND);
    ASSERT_TRUE(bmp);
    bmp->linesize = 4;
    EXPECT_EQ(tvk_bmp_write_header(*bmp), 0);
    EXPECT_EQ(tvk_bmp_write_line(*bmp, "line", 0), 0);
}
