// Files that are cut short, empty or without a page, against odd ones that are all there.
#include "image/whole_file.h"

#include "image/tvk_img_check.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using namespace std::string_literals;
using namespace ktl::test;

namespace {

// Each test gets a fixture of its own and with it an empty directory. The bytes under test go to
// "file" and the samples to "image", so checking one never disturbs the other.
class WholeFile : public testing::Test {
protected:
    bool is_whole(const std::string &bytes) {
        // The file stays after the check, and a test may ask another function about the same
        // bytes.
        write_file(dir / "file", bytes);
        return is_whole_file(dir / "file");
    }
    std::string written(void (*write)(const std::string &, const sample_image &), const sample_image &image) {
        // An image written before is still there, which lets a sample with append add a page to
        // it.
        write(dir / "image", image);
        return read_file(dir / "image");
    }

    temp_dir dir;
};

// A classic one, as most programs write it.
std::string pdf(const std::string &kids, const std::string &count = "0") {
    std::string file = "%PDF-1.5\n", table = "xref\n0 3\n0000000000 65535 f \n";
    for (const std::string &object :
         {"1 0 obj\n<<\n  /Type /Catalog\n  /Pages 2 0 R\n>>\nendobj\n"s,
          "2 0 obj\n<<\n  /Type /Pages\n  /Kids [" + kids + "]\n  /Count " + count + "\n>>\nendobj\n"}) {
        // The offset has to be taken before the object is added. The table wants it in ten digits,
        // so the first object, behind the 9 bytes of the header, gets 0000000009.
        std::string offset = std::to_string(file.size());
        table += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
        file += object;
    }
    // The table follows the objects directly, so the size of the file so far is also the place
    // that startxref must name.
    return file + table + "trailer\n<<\n  /Size 3\n  /Root 1 0 R\n>>\nstartxref\n"
           + std::to_string(file.size()) + "\n%%EOF\n";
}

TEST_F(WholeFile, KnowsEveryKindOfImageAndMissesWhatIsCut) {
    const sample_image large{.width = 700, .height = 500};
    const struct {
        const char *name;
        void (*write)(const std::string &, const sample_image &);
        sample_image image;
    } cases[] = {
        {"JPEG", write_jpeg, large},
        {"JPEG with Exif", write_jpeg, {.width = 700, .height = 500, .jfif = false}},
        {"PNG", write_png, large},
        {"interlaced PNG", write_png, {.width = 700, .height = 500, .interlaced = true}},
        {"TIFF", write_tiff, large},
        {"G4", write_tiff, {.width = 700, .height = 500, .bits = 1, .compression = 4}},
        {"strips", write_tiff, {.width = 700, .height = 500, .compression = 5, .rows_per_strip = 7}},
        {"JPEG in a TIFF", write_tiff, {.width = 700, .height = 500, .compression = 7}},
        {"tiles", write_tiff, {.width = 700, .height = 500, .tile = 64}},
        {"planes", write_tiff, {.width = 700, .height = 500, .planar_separate = true}},
        {"BMP", write_bmp, large},
        {"BMP of 1 bit", write_bmp, {.width = 700, .height = 500, .bits = 1}},
        {"BMP from the top down", write_bmp, {.width = 700, .height = 500, .top_down = true}},
        {"packed BMP", write_bmp, {.width = 700, .height = 500, .bits = 8, .rle = true}},
        {"PBM", write_pnm, {.width = 700, .height = 500, .bits = 1}},
        {"PGM", write_pnm, {.width = 700, .height = 500, .bits = 8}},
        {"PPM", write_pnm, large},
        {"plain PPM", write_pnm, {.width = 700, .height = 500, .plain = true}},
    };
    for (const auto &c : cases) {
        const std::string bytes = written(c.write, c.image);
        EXPECT_TRUE(is_whole(bytes)) << c.name;
        // Bytes behind the image do no harm, so a file cannot be judged by its last bytes alone.
        EXPECT_TRUE(is_whole(bytes + std::string(200'000, '\0'))) << c.name;
        EXPECT_FALSE(is_whole(bytes.substr(0, bytes.size() / 2))) << c.name;
        EXPECT_FALSE(is_whole(bytes.substr(0, 20))) << c.name;
        // Zeros in the full length stand for a file whose space was reserved but whose content
        // never came.
        EXPECT_FALSE(is_whole(std::string(bytes.size(), '\0'))) << c.name;
        // In the binary formats a loss of two bytes must show, while the plain PPM still passes
        // with so little missing.
        EXPECT_EQ(is_whole(bytes.substr(0, bytes.size() - 2)), c.image.plain) << c.name; // which is a text
    }
    EXPECT_FALSE(is_whole(""));
    EXPECT_FALSE(is_whole("an ordinary text, which is longer than any magic"));
    // A missing file and a directory are both answered with false.
    EXPECT_FALSE(is_whole_file(dir / "missing"));
    EXPECT_FALSE(is_whole_file(dir.path()));
}

TEST_F(WholeFile, TakesNoEndInsideAJpegForThatOfTheImage) {
    const std::string jpeg = written(write_jpeg, {.width = 700, .height = 500});
    // An application segment as Exif uses it. Its length of 8 counts the two length bytes and the
    // six behind them, among which is ff d9, the marker that ends a JPEG.
    const std::string small_picture = "\xff\xe1\x00\x08\xff\xd8\xff\xff\xd9\x00"s;
    const std::string with_picture = jpeg.substr(0, 2) + small_picture + jpeg.substr(2);
    EXPECT_TRUE(is_whole(with_picture));
    // Without its last two bytes the image has lost its own end marker, and the one inside the
    // segment must not be taken for it.
    EXPECT_FALSE(is_whole(with_picture.substr(0, with_picture.size() - 2)));
    // The start marker and a plain JFIF segment take 2 + 18 = 20 bytes, so the stray text and the
    // long run of fill bytes lie between two segments, where a reader has to skip to the next
    // marker.
    EXPECT_TRUE(is_whole(jpeg.substr(0, 20) + "stray" + std::string(5000, '\xff') + jpeg.substr(20)));
    // The end lies across the blocks in which it is looked for.
    for (std::size_t behind : {65534, 65535, 65536})
        EXPECT_TRUE(is_whole(jpeg + std::string(behind, 'x'))) << behind;
}

TEST_F(WholeFile, LooksAtEveryPageOfATiff) {
    written(write_tiff, {});
    // This adds a second page to the file that the line before has written.
    const std::string pages = written(write_tiff, {.width = 300, .height = 300, .append = true});
    EXPECT_TRUE(is_whole(pages));
    // The cut takes the end of the appended page, so a look at the first page alone would find
    // nothing amiss.
    EXPECT_FALSE(is_whole(pages.substr(0, pages.size() - 100)));
}

// In both byte orders, and with offsets of 32 and 64 bits. One write that fails leaves a strip without data.
TEST_F(WholeFile, NeedsEveryStripOfATiff) {
    for (const char *mode : {"wl", "wb", "wl8", "wb8"})
        for (unsigned rows : {1, 2}) {
            // In the mode, l and b choose the byte order and 8 asks for the format with 64-bit
            // offsets.
            tiff_ptr tiff(tvk_TIFFOpen(dir / "strips", mode));
            // One row per strip and two rows make two strips of 100 bytes each. With rows at 1 the
            // second is announced by the height but never written.
            for (auto [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, 100},
                                      {TIFFTAG_IMAGELENGTH, 2},
                                      {TIFFTAG_BITSPERSAMPLE, 8},
                                      {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK},
                                      {TIFFTAG_ROWSPERSTRIP, 1}})
                TIFFSetField(tiff.get(), tag, value);
            std::string line(100, 'x');
            for (unsigned row = 0; row < rows; row++)
                TIFFWriteScanline(tiff.get(), line.data(), row);
            // Closing writes the directory, so the file has to be closed before it is checked.
            tiff.reset();
            EXPECT_EQ(is_whole_file(dir / "strips"), rows == 2) << mode;
        }
}

// Each such file shows its page in every program.
TEST_F(WholeFile, ForgivesCarelessHeaders) {
    const sample_image large{.width = 700, .height = 500};
    const std::string tiff = written(write_tiff, large);
    // Reads the lower byte first, so the helpers here fit only a sample in little-endian order.
    const auto u16 = [&](std::size_t at) { return std::uint8_t(tiff[at]) | std::uint8_t(tiff[at + 1]) << 8; };
    // Bytes 4 to 7 of the header hold the place of the first directory, which begins with the
    // number of its entries.
    const std::size_t directory = u16(4) | std::size_t(u16(6)) << 16, entries = u16(directory);
    const auto with = [&](std::size_t at, std::string_view bytes) {
        // Replaces as many bytes as it puts in, on a copy, so all offsets in the file stay right.
        return std::string(tiff).replace(at, bytes.size(), bytes);
    };
    // Behind the count of 2 bytes and the entries of 12 bytes each stands the place of the next
    // directory. The new value is 0x0eeeeeee, about 250 million and far behind the end of this
    // file. The strict check refuses that.
    EXPECT_FALSE(is_whole(with(directory + 2 + 12 * entries, "\xee\xee\xee\x0e")));
    // Looks at the file that the line above has left behind, and the check for scans accepts it.
    EXPECT_TRUE(is_whole_scan(dir / "file")) << "the place of a next page";
    for (std::size_t entry = 0; entry < entries; entry++) {
        const std::size_t at = directory + 2 + 12 * entry;
        // A resolution is a fraction of 8 bytes, too long for its entry. The last 4 bytes of the
        // entry, from byte 8 on, therefore say where it lies.
        if (u16(at) == TIFFTAG_XRESOLUTION || u16(at) == TIFFTAG_YRESOLUTION) {
            EXPECT_TRUE(is_whole(with(at + 8, "\xee\xee\xee\x0e"))) << "the place of a resolution";
        }
    }
    std::string bmp = written(write_bmp, {.width = 700, .height = 500, .bits = 8, .rle = true});
    // The size of the pixel data stands 20 bytes into the second header, behind the 14 bytes of
    // the first, and is set to 0 here.
    EXPECT_TRUE(is_whole(bmp.replace(34, 4, 4, '\0'))) << "the size of packed pixels";
}

TEST_F(WholeFile, KnowsTheOldestKindOfBmp) {
    // 9 x 4 grey pixels, with its colours left out.
    const std::string bmp =
        "BM\0\0\0\0\0\0\0\0\x1a\0\0\0\x0c\0\0\0\x09\0\x04\0\x01\0\x08\0"s + std::string(48, 'x');
    // The pixels start at 0x1a = 26, after headers of 14 and 12 bytes. A line of 9 bytes is padded
    // to 12, and four of them make the 48 that follow. The file size in the header is 0 and cannot
    // help.
    EXPECT_TRUE(is_whole(bmp));
    // With 47 bytes of pixels the last line is incomplete, if only in its padding.
    EXPECT_FALSE(is_whole(bmp.substr(0, bmp.size() - 1)));
}

TEST_F(WholeFile, NeedsAPageInAPdf) {
    // The list of kids names an object 3 that is not in the file, and the count is 0. A reference
    // in the list is enough for the check, while an empty list or one of blanks is not.
    const std::string whole = pdf("3 0 R");
    const struct {
        std::string bytes;
        bool is_whole;
    } cases[] = {
        {whole, true},
        {whole + "\n\n" + std::string(3000, '\0'), true},
        {pdf(" "), false},
        {pdf(""), false},
        {whole.substr(0, whole.size() - 6), false},
        {whole.substr(0, 100), false},
        {whole + "9 0 obj\n<< /Leng", false}, // an addition that was cut short
        {"%PDF-1.4\n%%EOF\n", false},
        {"%PDF-1.4\nstartxref\n%%EOF\n", true}, // does not tell where the table is
        {"%PDF-1.5\n7 0 obj\n<< /Type /XRef /Root 1 0 R >>\nstream\nx\nendstream\nendobj\nstartxref\n9\n%%EOF\n",
         true},
        {"%PDF-1.4 by hand" + whole.substr(9), true}, // all objects lie elsewhere: readers search for them
    };
    for (const auto &c : cases)
        EXPECT_EQ(is_whole(c.bytes), c.is_whole) << c.bytes;
}

// A page is missed only where a number is told: the number of a whole book must never be too small.
TEST_F(WholeFile, CountsThePagesOfAPdfWhateverWroteIt) {
    const std::string two = pdf("<< /Type /Page >> << /Type /Page >>", "2");
    const std::string file = dir / "pages.pdf", rewritten = dir / "rewritten.pdf";
    write_file(file, two);
    const struct {
        std::vector<std::string> options; // of the program that writes it anew
        // Empty where the number cannot be told, which is different from 0 pages.
        std::optional<int> pages;
    } writers[] = {
        {{"--object-streams=disable"}, 2},
        {{"--object-streams=generate"}, 2},
        {{"--object-streams=generate", "--linearize"}, 2},
        {{"--object-streams=generate", "--encrypt", "", "owner", "256", "--"}, 2},
        {{"--object-streams=generate", "--encrypt", "reader", "owner", "256", "--"}, {}},
    };
    // The object streams hide the page tree in compressed data, so a search of the plain text
    // would miss it. An empty user password lets the file be read without asking, but "reader" has
    // to be known, and then no number is given.
    for (const auto &[options, pages] : writers) {
        // Needs qpdf at this path. Its option makes mere warnings end with status 0, which the
        // check below relies on.
        std::vector<std::string> args = {"/usr/bin/qpdf", "--warning-exit-0", file, rewritten};
        args.insert(args.end(), options.begin(), options.end());
        ASSERT_EQ(run_tool(args).status, 0);
        EXPECT_EQ(pages_of_pdf(rewritten), pages) << options.back();
    }

    // An addition with a second page, which only its compressed table knows. Old readers see the first page.
    std::string hybrid = pdf("<< /Type /Page >>", "1");
    // Both places are taken before anything is added: the old table is named again as the previous
    // one, and the new version of object 2 begins where the old file ends.
    const std::size_t first_table = hybrid.find("xref\n0"), addition = hybrid.size();
    hybrid += "2 0 obj\n<< /Type /Pages /Kids [<< /Type /Page >> << /Type /Page >>] /Count 2 >>\nendobj\n";
    const std::size_t compressed = hybrid.size();
    // The widths 1, 2 and 1 make an entry of 4 bytes: type 1 for an object that lies openly in the
    // file, its offset with the higher byte first, and generation 0. Two bytes are enough for the
    // offset only while the file stays below 65536 bytes. The index says that this one entry is
    // for object 2.
    hybrid += "3 0 obj\n<< /Type /XRef /Size 3 /Index [2 1] /W [1 2 1] /Length 4 >>\nstream\n\1"s
              + char(addition >> 8) + char(addition) + "\0\nendstream\nendobj\n"s;
    const std::size_t table = hybrid.size();
    // The new table has no entries of its own. A reader that follows only /Prev comes to the old
    // object 2 with one page, and one that also follows /XRefStm finds the new one with two.
    hybrid += "xref\n0 0\ntrailer\n<< /Size 3 /Root 1 0 R /Prev " + std::to_string(first_table) + " /XRefStm "
              + std::to_string(compressed) + " >>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
    // An empty list counts as 0 pages, although the check for whole files refuses it. A count
    // given as a reference leads to the catalog here, which is no number, and a file without its
    // end mark gets no number even though its pages could be found.
    const struct {
        std::string bytes;
        std::optional<int> pages;
    } cases[] = {
        {two, 2},
        {hybrid, 2},
        {pdf(""), 0},
        {pdf("3 0 R", "1 0 R"), {}}, // an object that holds the number, and here does not
        {two.substr(0, two.size() - 6), {}},
        {"no PDF", {}},
    };
    for (const auto &[bytes, pages] : cases) {
        write_file(file, bytes);
        EXPECT_EQ(pages_of_pdf(file), pages) << bytes;
    }
}

} // namespace
