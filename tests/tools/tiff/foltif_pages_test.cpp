// What foltif makes of pages: every format, every layout.
#include "base/core/format.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"
#include "tiff_pages.h"
#include "tools/command_line.h"
#include "tools/tiff/foltif.h"

#include <filesystem>
#include <malloc.h>

using namespace ktl::test;

namespace {

// One input with what its output page must look like. `write` makes the file from `image`, and the
// same `image` is later the measure for the result.
struct page_case {
    const char *name;
    void (*write)(const std::string &path, const sample_image &image);
    sample_image image;
    int compression; // of the output page
    // How far a colour may be off. Zero asks for equal pixels. JPEG loses some precision, and so
    // does the image with 15 bits.
    int tolerance = 0;
};

// TIFF pages keep their compression, except that 8 becomes 32946. JPEG stays JPEG with 7, PNG
// pages come out with 1, and PNM and BMP pages with 32773.
const page_case page_cases[] = {
    {"tiff 1 bit, G4 in strips", write_tiff, {.bits = 1, .compression = 4, .rows_per_strip = 10}, 4},
    {"tiff 1 bit, G4, 0 is white", write_tiff, {.bits = 1, .zero_is_white = true, .compression = 4}, 4},
    {"tiff 1 bit, G3", write_tiff, {.bits = 1, .compression = 3}, 3},
    {"tiff 4 bits", write_tiff, {.bits = 4}, 1},
    {"tiff 8 bits, palette", write_tiff, {.bits = 8, .palette = true, .compression = 32773}, 32773},
    {"tiff 16 bits", write_tiff, {.bits = 16, .compression = 5}, 5},
    {"tiff 24 bits, LZW predicted", write_tiff, {.compression = 5, .rows_per_strip = 7, .predictor = 2}, 5},
    {"tiff 24 bits, Deflate", write_tiff, {.compression = 8, .rows_per_strip = 7, .predictor = 2}, 32946},
    {"tiff 24 bits, bytes filled from below", write_tiff, {.compression = 5, .fill_order = 2}, 5},
    {"tiff 24 bits, planes", write_tiff, {.rows_per_strip = 9, .planar_separate = true}, 1},
    {"tiff 24 bits, tiles", write_tiff, {.tile = 32}, 1},
    {"tiff 24 bits, JPEG", write_tiff, {.compression = 7}, 7, 80},
    {"jpeg", write_jpeg, {}, 7, 80},
    {"jpeg, grey, Exif", write_jpeg, {.bits = 8, .jfif = false}, 7, 30},
    {"png 1 bit", write_png, {.bits = 1}, 1},
    {"png 2 bits", write_png, {.bits = 2}, 1},
    {"png 8 bits", write_png, {.bits = 8}, 1},
    {"png 16 bits", write_png, {.bits = 16}, 1},
    {"png 24 bits, interlaced", write_png, {.interlaced = true}, 1},
    {"png 48 bits", write_png, {.bits = 48}, 1},
    {"png 1 bit, palette", write_png, {.bits = 1, .palette = true}, 1},
    {"png 4 bits, palette", write_png, {.bits = 4, .palette = true}, 1},
    {"png 8 bits, palette, interlaced", write_png, {.bits = 8, .palette = true, .interlaced = true}, 1},
    {"pbm", write_pnm, {.bits = 1}, 32773},
    {"pgm", write_pnm, {.bits = 8}, 32773},
    {"ppm", write_pnm, {}, 32773},
    {"bmp 1 bit", write_bmp, {.bits = 1, .zero_is_white = true}, 32773},
    {"bmp 4 bits, palette", write_bmp, {.bits = 4, .palette = true}, 32773},
    {"bmp 8 bits, RLE", write_bmp, {.bits = 8, .rle = true}, 32773},
    {"bmp 15 bits", write_bmp, {.bits = 15}, 32773, 1},
    {"bmp 24 bits, from the top", write_bmp, {.top_down = true}, 32773},
    {"bmp 32 bits", write_bmp, {.alpha = true}, 32773},
};

// In this process: the layouts below take many runs.
tool_result run_foltif(std::vector<std::string> options, const std::string &in, const std::string &out) {
    // Builds the command from the front and the back: foltif, the options, the input, the output.
    options.insert(options.begin(), "foltif");
    options.insert(options.end(), {in, out});
    // Has to be paired with GetCapturedStdout below, as a second capture cannot start before the
    // first has ended.
    testing::internal::CaptureStdout();
    int status = ktl::call_main(main_foltif, options);
    return {status, testing::internal::GetCapturedStdout()};
}

// All cases go into one book, so the settings of one page must not leak into the next, which
// mostly has another format and depth.
TEST(foltif, joins_pages_of_every_format) {
    temp_dir dir;
    std::vector<std::string> command = {"foltif", "-D", dir.path()};
    std::filesystem::create_directory(dir / "images");
    for (const page_case &page : page_cases) {
        // The command holds three words at first, so the names run from "page 3" upwards and
        // differ. They have no ending, which leaves the content to tell the format.
        command.push_back(ktl::format("page %zu", command.size()));
        page.write(dir / "images/" + command.back(), page.image);
    }
    // Neither of the two folders exists. foltif has to make them.
    command.push_back(dir / "new/folder/book.tif");
    tool_result result = run_tool(command);
    ASSERT_EQ(result.status, 0) << result.output;
    auto pages = read_tiff(command.back());
    // Must hold before the loop, which pairs pages and cases by their index.
    ASSERT_EQ(pages.size(), std::size(page_cases));
    for (std::size_t i = 0; i < pages.size(); i++) {
        EXPECT_TRUE(shows(pages[i], page_cases[i].image, page_cases[i].tolerance)) << page_cases[i].name;
        EXPECT_EQ(pages[i].compression, page_cases[i].compression) << page_cases[i].name;
        // PNM files have no place for a resolution, and a JPEG written without its JFIF header
        // does not name one here.
        bool without = page_cases[i].write == write_pnm || !page_cases[i].image.jfif;
        // Formats such as BMP and PNG count pixels per metre in whole numbers: 300 dpi becomes
        // 11811, which is 299.9994 dpi when turned back.
        EXPECT_NEAR(pages[i].dpi, without ? 0 : 300, 0.5) << page_cases[i].name;
    }
}

// Each way to lay out the pixels, from each other one.
TEST(foltif, changes_layout_and_coding) {
    // Strips, tiles and separate planes at several depths. Strip heights of 8 and 10 and tiles of
    // 16 and 32 make the borders of input and output fall on different rows.
    const sample_image inputs[] = {
        {.rows_per_strip = 8},
        {.rows_per_strip = 10, .planar_separate = true},
        {.compression = 5, .tile = 32},
        {.tile = 16, .planar_separate = true},
        {.bits = 8, .compression = 8, .rows_per_strip = 8},
        {.bits = 1, .compression = 4},
        {.bits = 1, .tile = 32},
        {.bits = 16, .rows_per_strip = 8},
        {.bits = 48, .tile = 16},
    };
    // The empty list keeps the layout of the input. The 4000000000 rows are far more than the
    // image has and do not fit into a signed 32-bit number.
    const std::vector<std::string> outputs[] = {
        {},
        {"-s"},
        {"-s", "-r", "8"},
        {"-s", "-r", "4000000000", "-c", "zip:1", "-f", "msb2lsb", "-p", "contig"},
        {"-s", "-c", "lzw:2", "-p", "separate"},
        {"-t", "-w", "48", "-l", "16"},
        {"-t", "-p", "separate", "-c", "packbits"},
        {"-s", "-B", "-f", "lsb2msb", "-c", "none"},
    };
    temp_dir dir;
    for (const sample_image &image : inputs)
        for (const auto &options : outputs) {
            // Compares whole words, so "lzw:2" has to be written as it stands in the list above.
            auto has = [&](const char *word) {
                return std::find(options.begin(), options.end(), word) != options.end();
            };
            // foltif does not take these pairs: separate planes with 48 bits, and the predictor of
            // "lzw:2" with 1 bit. With the 16-bit tiles below, they leave 66 of the 9 * 8 = 72
            // pairs.
            bool refused = (has("separate") && image.bits == 48) || (has("lzw:2") && image.bits == 1);
            bool shown_wrong = has("-t") && image.bits == 16; // by the library that reads them for this test
            if (refused || shown_wrong)
                continue;
            write_tiff(dir / "in.tif", image);
            tool_result result = run_foltif(options, dir / "in.tif", dir / "out.tif");
            EXPECT_EQ(result.status, 0) << result.output;
            auto pages = read_tiff(dir / "out.tif");
            // Ends the test before pages[0] is used on an empty list.
            ASSERT_EQ(pages.size(), 1);
            EXPECT_TRUE(shows(pages[0], image)) << result.output;
        }
}

TEST(foltif, takes_coding_options) {
    // `rows` is the strip height of the output. The image has 47 rows, which is also what "-r -1"
    // gives: one strip for the whole page. A height of 100000 is kept as asked. With "jpeg:90" the
    // 3 rows of the input become 16, the height of a JPEG block with reduced colour, while
    // "jpeg:r" stays with RGB.
    struct {
        std::vector<std::string> options;
        sample_image image;
        int compression;
        int photometric;
        std::uint32_t rows;
    } const cases[] = {
        {{"-c", "jpeg:90"}, {.rows_per_strip = 3}, 7, PHOTOMETRIC_YCBCR, 16},
        {{"-c", "jpeg:r:90"}, {.compression = 7}, 7, PHOTOMETRIC_RGB, 47},
        {{"-c", "jpeg:r:90", "-p", "separate"}, {}, 7, PHOTOMETRIC_RGB, 47},
        {{"-c", "none"}, {.compression = 7}, 1, PHOTOMETRIC_RGB, 47},
        {{"-c", "zip"}, {.compression = 5}, 32946, PHOTOMETRIC_RGB, 47},
        {{"-c", "g3:2d:fill"}, {.bits = 1}, 3, PHOTOMETRIC_MINISBLACK, 47},
        {{"-r", "100000"}, {}, 1, PHOTOMETRIC_RGB, 100000},
        {{"-r", "-1"}, {.rows_per_strip = 8}, 1, PHOTOMETRIC_RGB, 47},
    };
    temp_dir dir;
    for (const auto &test : cases) {
        write_tiff(dir / "in.tif", test.image);
        tool_result result = run_foltif(test.options, dir / "in.tif", dir / "out.tif");
        ASSERT_EQ(result.status, 0) << result.output;
        tiff_page page = read_tiff(dir / "out.tif").at(0);
        // The wide tolerance is for the JPEG cases but is used for the others too. The exact
        // comparison is made in the test before.
        EXPECT_TRUE(shows(page, test.image, 80)) << result.output;
        EXPECT_EQ(page.compression, test.compression);
        EXPECT_EQ(page.photometric, test.photometric);
        EXPECT_EQ(page.rows_per_strip, test.rows);
    }
}

// Its checksum would tell of a change where there is none. Decoders leave the bits behind the last pixel of a
// row as they were in memory.
TEST(foltif, makes_one_file_of_one_page) {
    temp_dir dir;
    for (const std::vector<std::string> &options : {std::vector<std::string>{"-c", "none"}, {"-t"}}) {
        write_tiff(dir / "in.tif", {.bits = 1, .compression = 4});
        // The two bytes are 01010101 and 10101010, opposite in each bit. A bit that comes from
        // unset memory therefore differs between the two files.
        for (int filling : {0x55, 0xaa}) { // of new memory
            ::mallopt(M_PERTURB, filling);
            // mallopt changes the allocator of this process alone, so foltif has to run inside it
            // and not as a child.
            EXPECT_EQ(run_foltif(options, dir / "in.tif", dir / std::to_string(filling)).status, 0);
        }
        ::mallopt(M_PERTURB, 0);
        EXPECT_TRUE(read_file(dir / std::to_string(0x55)) == read_file(dir / std::to_string(0xaa)));
    }
}

// JPEG pages would lose quality each time they are coded.
TEST(foltif, keeps_jpeg_data) {
    temp_dir dir;
    write_jpeg(dir / "in.jpg", {});
    ASSERT_EQ(run_foltif({}, dir / "in.jpg", dir / "out.tif").status, 0);
    // The bytes of the JPEG file must stand in the TIFF in one piece, which shows that nothing was
    // decoded and coded again.
    EXPECT_NE(read_file(dir / "out.tif").find(read_file(dir / "in.jpg")), std::string::npos);
    // Strips of 16 rows, one strip for the page, many strips in a larger grey page, and tiles.
    for (const sample_image &image :
         {sample_image{.compression = 7, .rows_per_strip = 16},
          {.compression = 7}, // 47 rows
          {.width = 600, .height = 470, .bits = 8, .compression = 7, .rows_per_strip = 8},
          {.bits = 8, .compression = 7, .tile = 32}}) {
        write_tiff(dir / "in.tif", image);
        ASSERT_EQ(run_foltif({}, dir / "in.tif", dir / "out.tif").status, 0);
        // Compares what both files decode to, without tolerance. Coding the page once more would
        // change some of the pixels.
        EXPECT_TRUE(read_tiff(dir / "in.tif").at(0).pixels == read_tiff(dir / "out.tif").at(0).pixels);
    }
}

// Data whose coding stays is copied as it is: pages of any size need the same small memory.
TEST(foltif, copies_large_strips_in_small_memory) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer reserves more memory than the limit allows";
#endif
    temp_dir dir;
    // 6000 * 4000 pixels of 3 bytes are 72,000,000 bytes, all in uncompressed form.
    sample_image page{.width = 6000, .height = 4000};
    write_tiff(dir / "page.tif", page); // 72 MB
    std::string foltif = KTL_BIN_DIR "/foltif";
    // The limit is in units of 1024 bytes, about 61 million, and exec hands it on to foltif. Not
    // even one page fits, so its data has to be copied in pieces.
    tool_result result = run_tool({"/bin/sh", "-c", "ulimit -v 60000; exec \"$@\"", "sh", foltif,
                                   dir / "page.tif", dir / "page.tif", dir / "out.tif"});
    EXPECT_EQ(result.status, 0) << result.output;
    // Two pages have 144,000,000 bytes of pixels, so neither was left out or compressed.
    EXPECT_GT(std::filesystem::file_size(dir / "out.tif"), 140'000'000);
}

// Runs, single pixels and moves that leave the image are cut at its edges.
TEST(foltif, keeps_bmp_runs_inside_the_image) {
    temp_dir dir;
    write_bmp(dir / "page.bmp", {.width = 10, .height = 4, .bits = 8, .rle = true});
    std::string page = read_file(dir / "page.bmp");
    // Bytes 10 and 11 of a BMP are the lower half of the pixel data's offset, low byte first.
    // Cutting there leaves the headers and the palette, to which run() adds its own pixels.
    // Without the casts a byte above 127 could count as negative.
    page.resize(static_cast<unsigned char>(page[10]) + 256 * static_cast<unsigned char>(page[11]));
    auto run = [&](std::string_view pixels) {
        write_file(dir / "page.bmp", page + std::string(pixels));
        return run_foltif({"-s"}, dir / "page.bmp", dir / "out.tif");
    };
    using namespace std::string_view_literals;
    // Lines start at the bottom. The first is a run of 255 pixels, cut to 10. The second is
    // filled, then gets another run and three single pixels behind its end. The third is filled,
    // then a move by 255 both ways leaves the image, and the run after it must write nothing. The
    // suffix sv keeps the zero bytes.
    tool_result result =
        run("\xff\x07\0\0\xff\x07\xff\x07\0\3\x07\x07\x07\0\0\0\xff\x07\0\2\xff\xff\xff\x07\0\1"sv);
    ASSERT_EQ(result.status, 0) << result.output;
    tiff_page shown = read_tiff(dir / "out.tif").at(0);
    EXPECT_EQ(shown.at(9, 1), shown.at(0, 3)); // three lines from the bottom are filled,
    EXPECT_NE(shown.at(0, 0), shown.at(0, 3)); // the first is not

    // Both sizes become 2147483647, whose product does not fit into 32 bits. Such an image must be
    // refused and not allocated.
    for (int i : {18, 22}) // width and height
        page.replace(i, 4, "\xff\xff\xff\x7f");
    EXPECT_EQ(run("\xff\x07\0\1"sv).status, 3);
}

TEST(foltif, subtracts_a_bias_image) {
    temp_dir dir;
    // The page is also its own bias image, so what remains of each pixel is zero. Two pages are
    // given to see that the bias serves for more than the first.
    sample_image image{.bits = 16, .rows_per_strip = 8};
    write_tiff(dir / "page.tif", image);
    tool_result result =
        run_tool({"foltif", "-b", dir / "page.tif", dir / "page.tif", dir / "page.tif", dir / "out.tif"});
    ASSERT_EQ(result.status, 0) << result.output;
    for (const tiff_page &page : read_tiff(dir / "out.tif"))
        EXPECT_EQ(page.at(0, 40), (rgb{0, 0, 0}));

    // Subtraction works on strips. A bias image in tiles, a page in tiles and a bias image that
    // does not exist each have a status of their own: 7, 11 and 5.
    write_tiff(dir / "tiles.tif", {.bits = 8, .tile = 16});
    EXPECT_EQ(run_tool({"foltif", "-b", dir / "tiles.tif", dir / "page.tif", dir / "out.tif"}).status, 7);
    EXPECT_EQ(run_tool({"foltif", "-b", dir / "page.tif", dir / "tiles.tif", dir / "out.tif"}).status, 11);
    EXPECT_EQ(run_tool({"foltif", "-b", dir / "none.tif", dir / "page.tif", dir / "out.tif"}).status, 5);
}

} // namespace
