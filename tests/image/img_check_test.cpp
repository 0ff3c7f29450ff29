// Telling image files apart, and their sizes, whatever their names say and however damaged they are.
#include "image/tvk_img_check.h"

#include "base/core/file_io.h"
#include "test-images/images.h"
#include "test-support/temp_dir.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>

using namespace std::string_literals;
using namespace std::string_view_literals;
using namespace ktl::test;

TEST(ImgCheck, TellsFormatsByTheirFirstBytes) {
    // Signatures containing a zero byte need the sv suffix, or they would end at that byte. The
    // Exif literal is split because the E would otherwise be read as another digit of \x10.
    // Several entries are one byte short of a signature and must not be recognised.
    struct {
        std::string_view bytes;
        int format;
        std::string extension;
    } cases[] = {
        {"PT 1 1 x", IMG_TYPE_TEST, "tvk"},
        {"P1", IMG_TYPE_PBM_PLAIN, "pbm"},
        {"P4", IMG_TYPE_PBM, "pbm"},
        {"P6", IMG_TYPE_PPM, "ppm"},
        {"II", IMG_TYPE_TIFF, "tif"},
        {"MM", IMG_TYPE_TIFF, "tif"},
        {"BM", IMG_TYPE_BMP, "bmp"},
        {"%PDF", IMG_TYPE_PDF, "pdf"},
        {"%PD", IMG_TYPE_NONE, "unknown"},
        {"\x89PNG\r\n\x1a\n", IMG_TYPE_PNG, "png"},
        {"\x89PNG\r\n\x1a", IMG_TYPE_NONE, "unknown"},
        {"\xff\xd8\xff\xe0\0\x10JFIF\0"sv, IMG_TYPE_JFIF, "jpg"},
        {"\xff\xd8\xff\xe0\0\x10JFXX\0"sv, IMG_TYPE_JFXX, "jpg"},
        {"\xff\xd8\xff\xe1\0\x10"
         "Exif\0"sv,
         IMG_TYPE_JPEG, "jpg"},
        {"\xff\xd8\xff\xe0\0\x10JFIF"sv, IMG_TYPE_NONE, "unknown"}, // too short to tell
        {"\0\0\0\x0cjP  \r\n\x87"sv, IMG_TYPE_JP2, "jp2"},
        {"an ordinary text", IMG_TYPE_NONE, "unknown"},
        {"", IMG_TYPE_NONE, "unknown"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(tvk_get_img_format(c.bytes), c.format) << c.bytes;
        EXPECT_EQ(tvk_get_img_ext(c.format), c.extension);
    }
    // The s suffix makes this a comparison of text, even if the function returns a plain pointer.
    // Numbers that belong to no format get the same answer as unknown bytes.
    EXPECT_EQ(tvk_get_img_ext(IMG_TYPE_PLACEHOLDER), "placeholder"s);
    EXPECT_EQ(tvk_get_img_ext(17), "unknown"s);
    EXPECT_EQ(tvk_get_img_ext(-1), "unknown"s);
}

TEST(ImgCheck, ShowsBytesThatItDoesNotKnow) {
    testing::internal::CaptureStdout();
    // Ten bytes are too few to be judged, so only their number is printed.
    tvk_get_img_format("short text");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "tvk_get_img_format: WARNING len=10\n");

    testing::internal::CaptureStdout();
    // 18 bytes fill one row of 16, with a dash after the eighth, and leave two for a second row,
    // which ends in a blank.
    tvk_get_img_format("eighteen bytes ...");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "tvk_get_img_format: WARNING IMG_TYPE_NONE Data dump start\n"
              "65 69 67 68 74 65 65 6E - 20 62 79 74 65 73 20 2E\n"
              "2E 2E \n"
              "tvk_get_img_format: WARNING IMG_TYPE_NONE Data dump end\n");
}

TEST(ImgCheck, ReadsSizesOfEveryKindOfFile) {
    temp_dir dir;
    // The extension fits none of the formats, so only the contents can decide.
    std::string file = dir / "named.wrong";
    sample_image page{.width = 123, .height = 77}, grey = page, bitmap = page, exif = page, top_down = page;
    grey.bits = 8;
    bitmap.bits = 1;
    exif.jfif = false;
    top_down.top_down = true;
    // The writer for PNM picks the kind by depth: 1 bit gives PBM, 8 bits PGM and the default PPM.
    // The images are held by reference and must outlive the table.
    struct {
        void (*write)(const std::string &, const sample_image &);
        const sample_image &image;
        int format;
    } cases[] = {
        {write_pnm, bitmap, IMG_TYPE_PBM}, {write_pnm, grey, IMG_TYPE_PGM},
        {write_pnm, page, IMG_TYPE_PPM},   {write_jpeg, page, IMG_TYPE_JFIF},
        {write_jpeg, exif, IMG_TYPE_JPEG}, {write_tiff, page, IMG_TYPE_TIFF},
        {write_bmp, page, IMG_TYPE_BMP},   {write_bmp, top_down, IMG_TYPE_BMP},
        {write_png, page, IMG_TYPE_PNG},
    };
    for (const auto &c : cases) {
        c.write(file, c.image);
        // Starting at -1 shows that both values are really set. The top-down bitmap must give 77
        // too, not the negative height it stores.
        int width = -1, height = -1;
        EXPECT_EQ(tvk_img_check_get_wh(file, width, height), c.format);
        EXPECT_EQ(width, 123) << c.format;
        EXPECT_EQ(height, 77) << c.format;
    }
    // The header is followed by 5 * 6 = 30 bytes of filler.
    write_file(file, "PT 5 6 " + std::string(30, 'x'));
    int width, height;
    EXPECT_EQ(tvk_img_check_get_wh(file, width, height), IMG_TYPE_TEST);
    EXPECT_EQ(width, 5);
    EXPECT_EQ(height, 6);
}

TEST(ImgCheck, HasNoSizeForDamagedMissingAndOtherFiles) {
    temp_dir dir;
    // A failure has to set both sizes to 0, so a caller never goes on with what the variables held
    // before.
    auto expect_no_size = [](const std::string &path) {
        int width = -1, height = -1;
        EXPECT_EQ(tvk_img_check_get_wh(path, width, height), 0) << path;
        EXPECT_EQ(width, 0);
        EXPECT_EQ(height, 0);
    };
    write_jpeg(dir / "jpeg");
    write_png(dir / "png");
    write_tiff(dir / "tiff");
    for (std::string name : {"jpeg", "png", "tiff"}) {
        // The first bytes still name the format, but the size is incomplete: in a PNG the width
        // ends at byte 20 and the height would come next.
        write_file(dir / "cut", read_file(dir / name).substr(0, 20));
        expect_no_size(dir / "cut");
    }
    write_bmp(dir / "bmp");
    write_file(dir / "bmp", read_file(dir / "bmp").replace(18, 4, 4, '\xff')); // a width of -1
    expect_no_size(dir / "bmp");
    write_file(dir / "pnm", "P5\nwide 10\n255\n" + std::string(100, 'x'));
    expect_no_size(dir / "pnm");
    // The plain kind is recognised by its first bytes, yet no size is given for it.
    write_pnm(dir / "plain", {.plain = true});
    expect_no_size(dir / "plain");
    expect_no_size(dir / "missing");
    // These two tell a file that cannot be read, -1, from one that is merely unknown, while the
    // size query answers 0 for both.
    EXPECT_EQ(tvk_read_img_format(dir / "missing"), -1);
    EXPECT_EQ(tvk_img_check(dir / "missing"), -1);
    int width, height;
    EXPECT_EQ(tvk_img_check_get_wh(nullptr, width, height), 0);
}

TEST(ImgCheck, RefusesTiffsThatTheirOffsetsCannotReach) {
    temp_dir dir;
    for (std::string magic : {"II", "BM"}) {
        write_file(dir / "large", magic);
        // Growing the file this way usually takes no disk space, because file systems commonly
        // leave the gap as a hole. 0xFFFFFFFF is the highest number a 32-bit offset can hold, so
        // this size still passes.
        std::filesystem::resize_file(dir / "large", 0xFFFFFFFF);
        EXPECT_EQ(tvk_img_check(dir / "large"), 0);
        std::filesystem::resize_file(dir / "large", 0x100000000);
        // One byte more is too much for a classic TIFF with its 32-bit offsets. The limit is not
        // applied to the file that starts as a BMP.
        EXPECT_EQ(tvk_img_check(dir / "large"), magic == "II" ? IMG_CHECK_TIFF_TOO_LARGE : 0);
    }
}

TEST(ImgCheck, OpensTiffsForThisProcessAlone) {
    temp_dir dir;
    EXPECT_EQ(tvk_TIFFOpen(dir / "new", "r"), nullptr);
    TIFF *tiff = tvk_TIFFOpen(dir / "new", "w");
    ASSERT_NE(tiff, nullptr);
    // With this flag the descriptor is closed when a child process starts another program, so the
    // child cannot keep the file open.
    EXPECT_TRUE(::fcntl(TIFFFileno(tiff), F_GETFD) & FD_CLOEXEC);
    TIFFClose(tiff);
}

TEST(PnmHeader, IsReadUpToTheFirstPixel) {
    // An X stands where the pixels begin. Kinds without a maximum leave it at 0, and an unknown
    // kind such as P7 is still parsed, but with format 0. A number too large for an int fails and
    // clears the format while keeping the width read before it. A maximum that ends with the file
    // fails as well, since nothing shows that its digits are complete.
    struct {
        std::string text;
        int result;
        tvk_pnm_header_t header;
    } cases[] = {
        {"P5\n# made by hand\n640 480\n255\nX", 0, {IMG_TYPE_PGM, 640, 480, 255}},
        {"P6 # one\n#two\n1\r\n\t2 65535 X", 0, {IMG_TYPE_PPM, 1, 2, 65535}},
        {"P4\n8 9\nX", 0, {IMG_TYPE_PBM, 8, 9, 0}},
        {"P1\n8 9\nX", 0, {IMG_TYPE_PBM_PLAIN, 8, 9, 0}},
        {"PT 8 9 X", 0, {IMG_TYPE_TEST, 8, 9, 0}},
        {"P7 8 9 X", 0, {0, 8, 9, 0}},
        {"P5\n# then an empty line\n\n640 480\n255\nX", 0, {IMG_TYPE_PGM, 640, 480, 255}},
        {"P5\r\n# c\r\n # d\r\n2 2\r\n255\nX", 0, {IMG_TYPE_PGM, 2, 2, 255}},
        {"P5\n640 " + std::string(70, '1') + "\n255\nX", 1, {0, 640, 0, 0}},
        {"P5\n640 4294967295\n255\nX", 1, {0, 640, 0, 0}},
        {"P5\n640 480\n255", 1, {IMG_TYPE_PGM, 640, 480, 0}},
        {"P5 # a comment without end", 1, {}},
        {"", 1, {}},
    };
    temp_dir dir;
    for (const auto &c : cases) {
        write_file(dir / "pnm", c.text);
        ktl::unique_file file(std::fopen((dir / "pnm").c_str(), "rb"));
        tvk_pnm_header_t header;
        // Fields that were not reached are compared too, so they have to be 0 even after a
        // failure.
        EXPECT_EQ(tvk_pnm_get_header(file.get(), header), c.result) << c.text;
        EXPECT_EQ(header.format, c.header.format) << c.text;
        EXPECT_EQ(header.width, c.header.width) << c.text;
        EXPECT_EQ(header.height, c.header.height) << c.text;
        EXPECT_EQ(header.max, c.header.max) << c.text;
        if (c.result == 0) {
            // Exactly one white-space character may be taken after the last number: pixel data can
            // itself begin with a byte that looks like a blank.
            EXPECT_EQ(std::fgetc(file.get()), 'X') << c.text;
        }
    }
}
