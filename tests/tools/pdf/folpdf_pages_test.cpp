// What folpdf makes of pages: every format and layout, whole, cut short and missing.
#include "folpdf_job.h"

using namespace ktl::test;

namespace {

// One page to test: the name for messages, or for the file itself in some tests, the function that
// writes it and the image it should show.
struct page_case {
    const char *name;
    void (*write)(const std::string &path, const sample_image &image);
    sample_image image;
    // Handed to shows() when the drawn page is compared. Formats that keep pixels exactly leave it
    // at 0, while JPEG compression changes them and needs a wide margin.
    int tolerance = 0;
};

// The order matters: page i of the finished book is compared with row i. An empty {} takes the
// defaults of sample_image, and a row names only what differs from them.
const page_case page_cases[] = {
    {"tiff 1 bit, G4", write_tiff, {.bits = 1, .compression = 4}},
    {"tiff 1 bit, G4, 0 is white", write_tiff, {.bits = 1, .zero_is_white = true, .compression = 4}},
    {"tiff 1 bit, G4 in strips", write_tiff, {.bits = 1, .compression = 4, .rows_per_strip = 10}},
    {"tiff 1 bit, G3", write_tiff, {.bits = 1, .compression = 3}},
    {"tiff 1 bit, PackBits", write_tiff, {.bits = 1, .zero_is_white = true, .compression = 32773}},
    {"tiff 1 bit, LZW", write_tiff, {.bits = 1, .zero_is_white = true, .compression = 5}},
    {"tiff 1 bit, filled from below", write_tiff, {.bits = 1, .fill_order = 2}},
    {"tiff 4 bits", write_tiff, {.bits = 4}},
    {"tiff 4 bits, palette", write_tiff, {.bits = 4, .palette = true}},
    {"tiff 8 bits, LZW", write_tiff, {.bits = 8, .compression = 5}},
    {"tiff 8 bits, 0 is white", write_tiff, {.bits = 8, .zero_is_white = true}},
    {"tiff 8 bits, palette", write_tiff, {.bits = 8, .palette = true}},
    {"tiff 8 bits, palette, PackBits", write_tiff, {.bits = 8, .palette = true, .compression = 32773}},
    {"tiff 16 bits", write_tiff, {.bits = 16, .compression = 5, .rows_per_strip = 9}},
    {"tiff 24 bits", write_tiff, {}},
    {"tiff 24 bits, in strips", write_tiff, {.rows_per_strip = 7}},
    {"tiff 24 bits, Deflate", write_tiff, {.compression = 8}},
    {"tiff 24 bits, LZW in strips", write_tiff, {.compression = 5, .rows_per_strip = 7}},
    {"tiff 24 bits, LZW predicted", write_tiff, {.compression = 5, .predictor = 2}},
    {"tiff 24 bits, planes", write_tiff, {.rows_per_strip = 9, .planar_separate = true}},
    {"tiff 24 bits, tiles", write_tiff, {.tile = 32}},
    {"tiff 24 bits, JPEG", write_tiff, {.compression = 7}, 60},
    {"tiff 8 bits, JPEG", write_tiff, {.bits = 8, .compression = 7}, 60},
    {"tiff 32 bits, alpha", write_tiff, {.alpha = true}},
    {"tiff 32 bits, alpha, JPEG", write_tiff, {.alpha = true, .compression = 7}, 60},
    {"tiff 48 bits, tiles", write_tiff, {.bits = 48, .tile = 16}},
    {"jpeg", write_jpeg, {}, 60},
    {"jpeg, grey, Exif", write_jpeg, {.bits = 8, .jfif = false}, 60},
    {"png 1 bit", write_png, {.bits = 1}},
    {"png 1 bit, interlaced", write_png, {.bits = 1, .interlaced = true}},
    {"png 2 bits", write_png, {.bits = 2}},
    {"png 8 bits", write_png, {.bits = 8}},
    {"png 16 bits, alpha", write_png, {.bits = 16, .alpha = true}},
    {"png 24 bits, interlaced", write_png, {.interlaced = true}},
    {"png 48 bits", write_png, {.bits = 48}},
    {"png 24 bits, alpha", write_png, {.alpha = true}},
    {"png 1 bit, palette", write_png, {.bits = 1, .palette = true}},
    {"png 4 bits, palette", write_png, {.bits = 4, .palette = true}},
    {"png 8 bits, palette", write_png, {.bits = 8, .palette = true}},
    {"pbm", write_pnm, {.bits = 1}},
    {"pgm", write_pnm, {.bits = 8}},
    {"ppm", write_pnm, {}},
    {"pbm, text", write_pnm, {.bits = 1, .plain = true}},
    {"pgm, text", write_pnm, {.bits = 8, .plain = true}},
    {"ppm, text", write_pnm, {.plain = true}},
    {"bmp 1 bit", write_bmp, {.bits = 1}},
    {"bmp 1 bit, 0 is white", write_bmp, {.bits = 1, .zero_is_white = true}},
    {"bmp 1 bit, palette", write_bmp, {.bits = 1, .palette = true}},
    {"bmp 4 bits, palette", write_bmp, {.bits = 4, .palette = true}},
    {"bmp 8 bits, palette", write_bmp, {.bits = 8, .palette = true}},
    {"bmp 8 bits, RLE", write_bmp, {.bits = 8, .rle = true}},
    {"bmp 15 bits", write_bmp, {.bits = 15}, 1},
    {"bmp 24 bits, from the top", write_bmp, {.top_down = true}},
    {"bmp 32 bits", write_bmp, {.alpha = true}},
};

// In sizes that are whole points at 300 dots per inch, so that a page can be drawn pixel by pixel.
sample_image sized(sample_image image) {
    // At 300 dots per inch, 100 by 75 pixels make 100 * 72 / 300 = 24 by 18 points. The parameter
    // is a copy, so the tables keep their own values.
    image.width = 100;
    image.height = 75;
    return image;
}

TEST(folpdf, joins_pages_of_every_format) {
    folpdf_job job;
    std::vector<std::string> names;
    // The files are called "page 0", "page 1" and so on, without an extension, so the name gives
    // folpdf no hint of the format. The number is taken before push_back lengthens the list.
    for (const page_case &page : page_cases)
        names.push_back(job.add(ktl::format("page %zu", names.size()), page.write, sized(page.image)));
    tool_result result = job.run(names);
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_TRUE(is_valid_pdf(job.output));
    auto pages = draw_pdf(job.output);
    // Must stop the test on a mismatch, since the loop below uses the page number as an index into
    // page_cases.
    ASSERT_EQ(pages.size(), std::size(page_cases));
    for (std::size_t i = 0; i < pages.size(); i++)
        EXPECT_TRUE(shows(pages[i], sized(page_cases[i].image), page_cases[i].tolerance))
            << page_cases[i].name;
}

// Works in two passes: each image first becomes a PDF of one page, then these PDFs are the pages
// of a book. The drawn book must still match the images the first pass started from.
TEST(folpdf, takes_the_image_out_of_pdf_pages) {
    const page_case cases[] = {
        {"jpeg", write_jpeg, {}, 60},
        {"jpeg, grey", write_jpeg, {.bits = 8}, 60},
        {"24 bits", write_png, {}},
        {"8 bits", write_png, {.bits = 8}},
        {"G4", write_tiff, {.bits = 1, .compression = 4}},
        {"1 bit", write_png, {.bits = 1}},
    };
    folpdf_job job;
    std::vector<std::string> names;
    for (const page_case &page : cases) {
        // Writes the PDF into the images folder, because that is where the second pass looks up
        // its page names.
        job.output = job / ktl::format("images/page %zu.pdf", names.size());
        names.push_back(std::filesystem::path(job.output).filename());
        tool_result result = job.run({job.add(page.name, page.write, sized(page.image))});
        ASSERT_EQ(result.status, 0) << result.output;
    }
    // Without a new output path the book would go to "page 5.pdf", which is also its last source.
    job.output = job / "book.pdf";
    tool_result result = job.run(names);
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_TRUE(is_valid_pdf(job.output));
    auto pages = draw_pdf(job.output);
    ASSERT_EQ(pages.size(), std::size(cases));
    for (std::size_t i = 0; i < pages.size(); i++)
        EXPECT_TRUE(shows(pages[i], sized(cases[i].image), cases[i].tolerance)) << cases[i].name;

    // Of a document with several pages none is taken: the others would be lost.
    std::filesystem::copy(job.output, job / "images/book");
    // The book made above has six pages, so as a single page it must be refused with an error.
    result = job.run({"book"});
    EXPECT_EQ(result.status, 1);
    EXPECT_TRUE(result.says("not a single page")) << result.output;
}

// Pages of any size need the same small memory.
TEST(folpdf, copies_large_pages_in_small_memory) {
#ifdef __SANITIZE_ADDRESS__
    // Leaves the test at this point, so nothing below runs in such a build.
    GTEST_SKIP() << "the sanitizer reserves more memory than the limit allows";
#endif
    temp_dir dir;
    write_tiff(dir / "page.tif", {.width = 6000, .height = 4000}); // 72 MB
    write_tiff(dir / "jpeg.tif", {.width = 6000, .height = 4000, .compression = 7});
    std::string folpdf = KTL_BIN_DIR "/folpdf";
    // The limit is in kilobytes, about 61 MB of address space, so not even one uncompressed page
    // of 72 MB fits. The word "sh" after the script becomes $0 and the rest "$@". With exec,
    // folpdf takes the place of the shell, keeps its limit and returns its own status.
    tool_result result =
        run_tool({"/bin/sh", "-c", "ulimit -v 60000; exec \"$@\"", "sh", folpdf, "-outfile", dir / "out.pdf",
                  "-tmp-path", dir.path(), dir / "page.tif", dir / "jpeg.tif", dir / "page.tif"});
    EXPECT_EQ(result.status, 0) << result.output;
    // The uncompressed page is given twice and takes 6000 * 4000 * 3 = 72,000,000 bytes each time.
    // Both together exceed the bound, so it must have been written out in full twice.
    EXPECT_GT(std::filesystem::file_size(dir / "out.pdf"), 140'000'000);
}

// A page in the middle of a book that cannot be read: no book, and what was there before stays.
TEST(folpdf, makes_no_book_without_all_its_pages) {
    // CUT shortens the file, OVERWRITTEN keeps its length and spoils bytes inside. The second kind
    // is used for compressed strips, where the damage has to be noticed while decoding.
    enum damage { CUT, OVERWRITTEN };
    struct {
        page_case page;
        // Rows that name no kind are cut.
        damage kind = CUT;
    } const cases[] = {
        {{"tiff", write_tiff, {}}},
        {{"tiff, LZW in strips", write_tiff, {.compression = 5, .rows_per_strip = 7}}, OVERWRITTEN},
        {{"tiff, 16 bits, Deflate", write_tiff, {.bits = 16, .compression = 8}}, OVERWRITTEN},
        {{"jpeg", write_jpeg, {}}},
        {{"png", write_png, {}}},
        {{"png, interlaced", write_png, {.interlaced = true}}},
        {{"ppm", write_pnm, {}}},
        {{"ppm, text", write_pnm, {.plain = true}}},
        {{"bmp", write_bmp, {}}},
        {{"bmp, RLE", write_bmp, {.bits = 8, .rle = true}}},
    };
    folpdf_job job;
    std::string good = job.add("good", write_jpeg);
    // Needed before any run, since the old book has to be in place first.
    std::filesystem::create_directory(job / "out");
    write_file(job.output, "last year's book");
    for (const auto &[page, kind] : cases) {
        std::string path = job / "images/" + job.add(page.name, page.write, sized(page.image));
        // Of 900 bytes, CUT keeps the first 600, while OVERWRITTEN sets bytes 225 to 449 to 0xff.
        // The front of the file stays intact in both cases, and the info file still gives the full
        // size.
        std::string bytes = read_file(path);
        if (kind == CUT)
            bytes.resize(bytes.size() * 2 / 3);
        else
            bytes.replace(bytes.size() / 4, bytes.size() / 4, bytes.size() / 4, '\xff');
        write_file(path, bytes);
        for (const char *dpi : {"orginal", "200"}) { // nor may the resampling make a whole page of it
            // The damaged page stands between two good ones, so the program has already met a
            // usable page when it fails, and a good page after it must not hide the error.
            tool_result result = job.run({"-resample", dpi, good, page.name, good});
            EXPECT_EQ(result.status, 1) << page.name << " at " << dpi << "\n" << result.output;
            EXPECT_TRUE(result.says("ERROR")) << page.name;
        }
    }
    // An empty file and one that does not exist must lead to the same message.
    write_file(job / "images/empty", "");
    for (const char *name : {"missing", "empty"}) {
        tool_result result = job.run({good, name, good});
        EXPECT_EQ(result.status, 1);
        EXPECT_TRUE(result.says("folpdf: ERROR image type none")) << result.output;
    }
    EXPECT_EQ(read_file(job.output), "last year's book");
    // The old book must be the only entry in the folder, so a failed run may not leave a partial
    // file beside it.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(job / "out"), {}), 1);
}

} // namespace
