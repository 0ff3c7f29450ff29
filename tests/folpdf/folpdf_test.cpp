/*
 * Drives the PDF writer through start, new page, data, page end and finish, and judges the bytes
 * it hands to its output callback. Small documents are gathered in memory, then saved and read
 * back by separate PDF tools; the one of several gigabytes goes straight to a file descriptor. The
 * remaining tests reach the limits of the writer, which it reports by throwing except_t: the
 * number of objects, the width of an offset and the order of calls.
 */
#include "folpdf/folpdf.h"

#include "base/core/except.h"
#include "base/core/file_io.h"
#include "base/core/format.h"
#include "folpdf/srgb_profile.h"
#include "test-support/pdf_pages.h"

#include <fcntl.h>
#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

// The callback keeps a pointer to this object, so a document has to stay where it was constructed.
// The constructor has already started the PDF; the test calls folpdf_finish() itself when it needs
// a complete file.
struct document {
    std::unique_ptr<folpdf_t> pdf = folpdf_new();
    std::string bytes;

    explicit document(std::string profile = "") {
        auto output = [this](const void *data, std::size_t count) {
            bytes.append(static_cast<const char *>(data), count);
            return 0;
        };
        folpdf_start(pdf.get(), output, std::move(profile));
    }
    void add(const folpdf_page_t &page, std::string_view data) {
        folpdf_new_page(pdf.get(), page);
        folpdf_write_data(pdf.get(), data);
        folpdf_page_end(pdf.get());
    }
    bool has(std::string_view part) const { return bytes.find(part) != bytes.npos; }
};

// A single pixel is stretched over the page, so a point well inside, such as 5,5, shows its
// colour. The data "RGB" is exactly its three bytes: 82, 71 and 66.
constexpr folpdf_page_t one_pixel{.pw = 72, .ph = 36, .w = 1, .h = 1, .colormode = FOLPDF_RGB};

TEST(folpdf_writer, makes_valid_documents) {
    temp_dir dir;
    // A document without pages must be valid as well.
    for (int pages : {0, 2}) {
        document doc;
        for (int i = 0; i < pages; i++)
            doc.add(one_pixel, "RGB");
        folpdf_finish(doc.pdf.get());
        write_file(dir / "x.pdf", doc.bytes);
        EXPECT_TRUE(is_valid_pdf(dir / "x.pdf"));
        EXPECT_TRUE(doc.has(ktl::format("/Count %d\r\n", pages)));
        EXPECT_EQ(doc.has("0000000000 00000 f\r\n"), pages > 0); // the numbers of missing metadata
    }
}

TEST(folpdf_writer, uses_the_profile_for_colour) {
    temp_dir dir;
    document doc{std::string(sRGBcolorspace())};
    doc.add(one_pixel, "RGB");
    folpdf_finish(doc.pdf.get());
    // The profile becomes the colour space of the image and no output intent is written. As it
    // describes sRGB, the drawn colour has to equal the bytes put in.
    EXPECT_TRUE(doc.has("[/ICCBased 9 0 R]"));
    EXPECT_FALSE(doc.has("/OutputIntents"));
    write_file(dir / "x.pdf", doc.bytes);
    EXPECT_TRUE(is_valid_pdf(dir / "x.pdf"));
    auto pages = draw_pdf(dir / "x.pdf", 72);
    ASSERT_EQ(pages.size(), 1);
    EXPECT_EQ(pages[0].at(5, 5), (rgb{'R', 'G', 'B'}));
}

TEST(folpdf_writer, has_a_palette_of_its_own) {
    temp_dir dir;
    document doc;
    folpdf_page_t page = one_pixel;
    page.colormode = FOLPDF_INDEXED;
    // Without a palette the index counts in a cube of six steps per colour, 0x33 apart: 36 * 5 + 6
    // * 2 + 1 = 193 stands for red 5, green 2 and blue 1, drawn as ff, 66, 33.
    doc.add(page, std::string(1, char(36 * 5 + 6 * 2 + 1)));
    // The entries store blue first. Index 1 must come out as red 1, green 2, blue 3, and the first
    // page must keep its own colours.
    const tvk_bmp_rgb_quad_t palette[] = {{}, {.rgbBlue = 3, .rgbGreen = 2, .rgbRed = 1}};
    page.palette = palette;
    doc.add(page, "\x01");
    folpdf_finish(doc.pdf.get());
    write_file(dir / "x.pdf", doc.bytes);
    auto pages = draw_pdf(dir / "x.pdf", 72);
    ASSERT_EQ(pages.size(), 2);
    EXPECT_EQ(pages[0].at(5, 5), (rgb{0xff, 0x66, 0x33}));
    EXPECT_EQ(pages[1].at(5, 5), (rgb{1, 2, 3}));
}

// A book of the usual size. Nothing is stored for the holes in the file.
TEST(folpdf_writer, counts_beyond_4_gigabytes) {
    temp_dir dir;
    ktl::unique_fd file(::open((dir / "x.pdf").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    auto pdf = folpdf_new();
    auto output = [&](const void *data, std::size_t count) {
        return ktl::write_all(file.get(), {static_cast<const char *>(data), count}) ? 0 : 1;
    };
    folpdf_start(pdf.get(), output, "");
    folpdf_page_t huge{.pw = 1000, .ph = 1000, .w = 50000, .h = 50000, .colormode = FOLPDF_RGB};
    constexpr off_t size = 50000LL * 50000 * 3;
    folpdf_new_page(pdf.get(), huge);
    // The seek leaves a hole of 7,500,000,000 bytes in place of the pixels. The writer sees none
    // of them, so it is told their number next; otherwise the offsets of all later objects would
    // be too small. The result exceeds the size because the start of the document was written
    // before.
    ASSERT_GT(::lseek(file.get(), size, SEEK_CUR), size);
    folpdf_count_data(pdf.get(), size);
    folpdf_page_end(pdf.get());
    folpdf_new_page(pdf.get(), one_pixel);
    folpdf_write_data(pdf.get(), "RGB");
    folpdf_page_end(pdf.get());
    folpdf_finish(pdf.get());

    tool_result result = run_tool({"/usr/bin/qpdf", "--show-npages", dir / "x.pdf"});
    EXPECT_EQ(result.status, 0) << result.output; // a repaired document gives a warning
    EXPECT_EQ(result.output, "2\n");
    // Object 17 holds the length of the first page's data. A count cut to 32 bits would give
    // another number here.
    EXPECT_EQ(run_tool({"/usr/bin/qpdf", "--show-object=17", dir / "x.pdf"}).output, "7500000000\n");
    EXPECT_EQ(run_tool({"/usr/bin/qpdf", "--show-object=22", "--raw-stream-data", dir / "x.pdf"}).output,
              "RGB");

    // More does not fit into the table of objects.
    folpdf_start(pdf.get(), output, "");
    folpdf_new_page(pdf.get(), huge);
    folpdf_count_data(pdf.get(), 10'000'000'000);
    EXPECT_THROW(folpdf_page_end(pdf.get()), except_t);
}

TEST(folpdf_writer, takes_17000_pages) {
    document doc;
    int pages = 0;
    // The loop ends only by the exception, and the count rises only after a complete page. Twelve
    // numbers are taken besides the pages and six by each page: 102388 / 6 gives 17064 whole
    // pages.
    try {
        for (;; pages++)
            doc.add(one_pixel, "RGB");
    } catch (const except_t &error) {
        EXPECT_STREQ(error.what(), "FOLPDF: object index too high");
    }
    EXPECT_EQ(pages, (102400 - 12) / 6);
}

TEST(folpdf_writer, insists_on_the_order_of_calls) {
    auto pdf = folpdf_new();
    folpdf_t *p = pdf.get();
    // Gives the text of the exception, or an empty string when the call went through.
    auto message = [](auto call) -> std::string {
        try {
            call();
        } catch (const except_t &error) {
            EXPECT_EQ(error.code(), 1000);
            return error.what();
        }
        return "";
    };
    auto output = [](const void *, std::size_t) { return 0; };
    EXPECT_EQ(message([&] { folpdf_new_page(p, one_pixel); }),
              "folpdf_new_page(): folpdf_start() must be called before this one");
    EXPECT_EQ(message([&] { folpdf_finish(p); }), "folpdf_finish(): Something went terribly wrong here");
    folpdf_start(p, output, "");
    EXPECT_EQ(message([&] { folpdf_start(p, output, ""); }), "folpdf_start() already called");
    EXPECT_EQ(message([&] { folpdf_write_data(p, "x"); }),
              "folpdf_write_data(): call folpdf_new_page() before this one");
    EXPECT_EQ(message([&] { folpdf_page_end(p); }),
              "folpdf_page_end(): call folpdf_new_page() before this one");
    // No filter of PDF reads PackBits or Group 3 under the names of others.
    for (unsigned compression : {2, 3, 32773})
        EXPECT_NE(message([&] {
                      folpdf_new_page(p, {.format = FOLPDF_TIFF, .colormode = 2, .compression = compression});
                  }),
                  "");
    // This call is not wrapped: it succeeds only if the refused compressions above left no page in
    // progress.
    folpdf_new_page(p, one_pixel);
    EXPECT_EQ(message([&] { folpdf_new_page(p, one_pixel); }), "folpdf_new_page(): page already in progress");
    EXPECT_EQ(message([&] { folpdf_finish(p); }), "folpdf_finish(): call folpdf_page_end() before this one");
}

} // namespace
