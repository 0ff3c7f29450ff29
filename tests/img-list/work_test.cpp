/*
 * Writes sample images to disk, turns them into prepared pages by import, rescan or duplication,
 * puts those into an image store and reads the stored files back. Preparing and storing are
 * separate steps: the prepare functions return pages together with an error text and leave the
 * store as it was, and only add() changes it. Several tests use that gap, to prepare many variants
 * of one stored page or to edit the page in between. Failures are checked by the error text, and
 * some tests also look for files left in the work folder.
 */
#include "base/core/host.h"
#include "folpdf/srgb_profile.h"
#include "image/load/tvk_img_load.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "img-list/page_work.h"
#include "img-list/picture.h"
#include "img-name/image_info.h"
#include "test-images/images.h"
#include "test-pages/capture_folder.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

using namespace ktl::test;

namespace {

// Grey is widened to three equal values, so a grey image can be compared with a colour one. The
// offset is counted in bits before the division: x = 5 at 24 bits gives 120 / 8 = 15 bytes.
std::vector<int> pixel_of(const tvk_img_t &image, int x, int y) {
    const std::uint8_t *pixel = &image.imgMemory[y * image.imgBpl + x * image.imgBpp / 8];
    return image.imgBpp == 8 ? std::vector<int>(3, *pixel) : std::vector<int>(pixel, pixel + 3);
}

// The start value 0 is no compression of TIFF (COMPRESSION_NONE is 1), so a field that could not
// be fetched does not pass for uncompressed.
int compression_of(const std::string &file) {
    tiff_ptr tiff(tvk_TIFFOpen(file, "r"));
    std::uint16_t compression = 0;
    TIFFGetField(tiff.get(), TIFFTAG_COMPRESSION, &compression);
    return compression;
}

// Googletest builds a new fixture for each test, so places start at 1 again and nothing is carried
// over from one test to the next.
class PageWork : public testing::Test {
protected:
    // Returns the place of the last page stored: two halves put in at place 1 give 2. A
    // preparation error is only recorded here and the pages are handed on all the same, so callers
    // check the returned place too.
    int add(const prepared_pages &prepared, int mode = IMG_MODE_APPEND, int place = 0) {
        EXPECT_EQ(prepared.error, "");
        return store->add(mode, place, prepared.pages, img_store::origin::import);
    }
    // Takes the size from the stored file itself and not from the info file, so the two can be
    // checked against each other.
    std::pair<int, int> size_of(int place, int typ) {
        int width = 0, height = 0;
        EXPECT_NE(tvk_img_check_get_wh(store->file(place, typ), width, height), 0);
        return {width, height};
    }
    // The fallback is -1 because 0 is a real value here, for example pdf_colormode of a grey page.
    int info(int place, const char *key) {
        return ktl_cfg_id_get_int(&ktl_cfg_open_read(store->file(place, IMG_DATA_INFO))->item, key, -1);
    }
    // Of an uncompressed colour TIFF.
    rgb pixel(int place, int x, int y) {
        // The row is read without the rows before it. In compressed data libtiff may refuse such a
        // jump into the middle of a strip.
        tiff_ptr tiff(tvk_TIFFOpen(store->file(place, IMG_DATA_IMAGE), "r"));
        std::vector<unsigned char> row(std::size_t(TIFFScanlineSize(tiff.get())));
        EXPECT_EQ(TIFFReadScanline(tiff.get(), row.data(), unsigned(y)), 1);
        return {row.at(3 * x), row.at(3 * x + 1), row.at(3 * x + 2)};
    }
    // Prepared files must be gone by now, so call it when no prepared_pages is alive any more. The
    // folder itself has to exist, as is_empty throws otherwise.
    bool left_nothing() const { return std::filesystem::is_empty(job.capture + "/tmp/work"); }

    // Must stay the first member: store and source are initialised from it, and it is destroyed
    // after them.
    capture_folder job;
    std::unique_ptr<img_store> store = img_store::open(job.capture);
    // The name has no extension and is reused for every format, so the format can only be found
    // from the bytes.
    const std::string source = job.folder / "@scan[1]%d:x"; // all of it means something to the library
    // No test here sets it; it is there because preparing an import or a rescan takes one.
    ktl::stop_flag stop;
};

// An import keeps the bytes of the file. What is derived from them goes into the entry, the info
// file and the preview.
TEST_F(PageWork, ImportsFilesAsTheyAre) {
    // The dpi beside the image is the expected one. It differs from the written one where the file
    // tells none: 0 in the JPEG and nothing in the PNM both become 300. The format text only
    // labels a failing case.
    const struct {
        void (*write)(const std::string &, const sample_image &);
        sample_image image;
        const char *format;
        int dpi, colormode;
    } cases[] = {{write_jpeg, {.width = 2400, .height = 2100, .dpi = 400}, "jpg", 400, 1},
                 {write_jpeg, {.bits = 8, .dpi = 0}, "jpg", 300, 0},
                 {write_tiff, {.bits = 1, .dpi = 600, .compression = 4}, "tif", 600, 2},
                 {write_png, {.bits = 8, .palette = true, .dpi = 200}, "png", 200, 6},
                 {write_bmp, {.dpi = 150}, "bmp", 150, 1},
                 {write_pnm, {.bits = 8}, "pgm", 300, 0}};
    for (const auto &c : cases) {
        c.write(source, c.image);
        const int place = add(prepare_import(job.capture, source, stop));
        ASSERT_GT(place, 0) << c.format;
        // Compared inside EXPECT_TRUE, since EXPECT_EQ would print both images in full when they
        // differ.
        EXPECT_TRUE(read_file(store->file(place, IMG_DATA_IMAGE)) == read_file(source));
        EXPECT_EQ(store->entry(place).format, tvk_read_img_format(source));
        EXPECT_EQ(page_info_get(store->file(place, IMG_DATA_INFO), "format"),
                  tvk_get_img_ext(store->entry(place).format));
        EXPECT_EQ(info(place, "image_width"), c.image.width);
        EXPECT_EQ(info(place, "image_ppi"), c.dpi) << c.format;
        EXPECT_EQ(info(place, "pdf_colormode"), c.colormode) << c.format;
        // The preview is at most 1000 wide and is never enlarged: the 2400 wide JPEG gives 1000,
        // narrower images keep their width.
        EXPECT_EQ(size_of(place, IMG_DATA_PREVIEW).first, std::min(c.image.width, 1000));
    }
    // One for each row of the table above.
    EXPECT_EQ(store->head().counters[CNT_IMAGE_IMPORTED], 6);
    EXPECT_TRUE(left_nothing());
}

TEST_F(PageWork, ReportsWhatCannotBeImported) {
    // Nothing at all, a format that is no image, and a header that promises about 10^16 pixels
    // with three bytes behind it.
    std::vector<std::string> files = {"", "%PDF-1.4\n", "P6\n99999999 99999999\n255\nabc"};
    for (auto write : {write_jpeg, write_tiff, write_png, write_bmp, write_pnm}) {
        write(source, {.width = 300, .height = 300});
        // Two thirds keep the header whole, so the loss shows only when the pixels are read.
        files.push_back(read_file(source).substr(0, std::filesystem::file_size(source) * 2 / 3));
    }
    for (const std::string &bytes : files) {
        write_file(source, bytes);
        // Just some error is asked for, because the wording depends on where reading breaks off.
        EXPECT_NE(prepare_import(job.capture, source, stop).error, "")
            << testing::PrintToString(bytes.substr(0, 4));
    }
    // 40000 * 40000 is 1.6 billion pixels. This size has a message of its own, so the user does
    // not take the file for a damaged one.
    write_file(source, "P5\n40000 40000\n255\nabc");
    EXPECT_EQ(prepare_import(job.capture, source, stop).error, "The image is too large");
    EXPECT_TRUE(left_nothing());
}

// Where the next program finds and removes them after a kill.
TEST_F(PageWork, TemporaryFilesOfTheLibraryLieInAFolderOfThisProgram) {
    write_jpeg(source, {.width = 300, .height = 300});
    ASSERT_EQ(prepare_import(job.capture, source, stop).error, ""); // starts the library
    // Kept in order to be put back below, because the limit holds for the whole process and would
    // slow or change the tests that follow.
    const MagickSizeType usual = MagickGetResourceLimit(AreaResource);
    // With an area of 1 the library keeps the pixels of any real image in a file instead of in
    // memory.
    MagickSetResourceLimit(AreaResource, 1);
    // Has to live until the maps are read below; its pixel file would vanish from them together
    // with the picture.
    const ktl::pages::picture page(source, IMG_TYPE_JFIF, ktl::pages::picture::whole, stop);
    std::string error;
    try {
        // Declared before the second picture, so it is in force while that one is built. It ends
        // with the try block, before anything else needs the disk.
        const full_disk disk(10'000);
        const ktl::pages::picture again(source, IMG_TYPE_JFIF, ktl::pages::picture::whole, stop);
    } catch (const ktl::pages::failure &failure) {
        error = failure.what();
    }
    EXPECT_EQ(error, "The image cannot be written. Is the disk full?"); // nothing is wrong with the image
    MagickSetResourceLimit(AreaResource, usual);
    std::stringstream mapped;
    // Linux lists here each file mapped into this process with its path, which shows where the
    // library put its pixels.
    mapped << std::ifstream("/proc/self/maps").rdbuf();
    const std::string place =
        std::filesystem::temp_directory_path() / (ktl::host_name() + '-' + ktl::user_name());
    // The slash demands a file inside the folder; another folder whose name only begins the same
    // would not match.
    EXPECT_NE(mapped.str().find(place + '/'), std::string::npos) << mapped.str();
}

// The pages pile up in one file. A second page 30 wide beside one of 300 is passed over as a
// thumbnail, while a third of 290 is refused, because importing only the first page would lose it
// silently.
TEST_F(PageWork, DoesNotPassOverTheFurtherPagesOfATiff) {
    write_tiff(source, {.width = 300});
    write_tiff(source, {.width = 30, .append = true}); // a thumbnail
    EXPECT_EQ(prepare_import(job.capture, source, stop).error, "");
    write_tiff(source, {.width = 290, .append = true});
    EXPECT_EQ(prepare_import(job.capture, source, stop).error, "The file holds more than one page");
}

TEST_F(PageWork, SplitsAndTurnsWithoutLoss) {
    const sample_image image{.width = 120, .height = 80, .dpi = 400};
    write_png(source, image);
    ASSERT_EQ(add(prepare_import(job.capture, source, stop)), 1);
    // The second area is wider than the page on purpose: from x = 50 only 70 of its 500 columns
    // exist, so it becomes 70 by 40 and, once turned, 40 by 70.
    const std::vector<tool_area_t> halves = {{.w = 50, .h = 80},
                                             {.x = 50, .y = 10, .w = 500, .h = 40, .name = "\"right\""}};
    // One page is replaced by two, so the last of them lies at place 2.
    ASSERT_EQ(add(prepare_rescan(job.capture, store->entry(1), halves, 90, stop), IMG_MODE_VIRTUAL_RESCAN, 1),
              2);

    EXPECT_EQ(size_of(1, IMG_DATA_IMAGE), std::pair(80, 50));
    EXPECT_EQ(size_of(2, IMG_DATA_PREVIEW), std::pair(40, 70));
    // A quarter turn moves (x, y) of an area of height h to (h - 1 - y, x). The area's first
    // pixel, (50, 10) of the page, lands at (39, 0); its last, (119, 49), is (69, 39) within the
    // area and lands at (0, 69).
    EXPECT_EQ(pixel(2, 39, 0), sample_pixel(image, 50, 10));
    EXPECT_EQ(pixel(2, 0, 69), sample_pixel(image, 119, 49));
    EXPECT_EQ(info(2, "image_height"), 70);
    EXPECT_EQ(info(2, "image_dpi"), 400);
    // The quotes belong to the name and must survive being written to the info file and read back.
    EXPECT_EQ(image_info_read(store->file(2, IMG_DATA_INFO))->masking_name, "\"right\"");
    for (int place : {1, 2}) { // finalize writes both as the original was
        EXPECT_TRUE(store->entry(place).flag & IMG_FLAG_VIRTUAL_RESCAN);
        // The halves are stored as TIFF, so the format of the original can only be learned from
        // the info file kept under -00.
        EXPECT_EQ(page_info_get(store->file(place, IMG_DATA_INFO) + "-00", "format"), "png");
    }
    // Undoing at the first half brings back the original file byte for byte, not an image put
    // together from the halves.
    ASSERT_TRUE(store->undo_rescan(1, false));
    EXPECT_TRUE(read_file(store->file(1, IMG_DATA_IMAGE)) == read_file(source));
    EXPECT_EQ(store->entry(1).format, IMG_TYPE_PNG);
}

// The same pixels in another place, whatever the file was and however its parts lie.
TEST_F(PageWork, RightAnglesAndAreasMoveEveryPixel) {
    // Bilevel pages are stored again as CCITT G4 and all others uncompressed, so even what came
    // from a JPEG suffers no second loss.
    const struct {
        void (*write)(const std::string &, const sample_image &);
        sample_image image;
        int stored; // the compression
    } files[] = {{write_jpeg, {}, COMPRESSION_NONE},
                 {write_jpeg, {.bits = 8}, COMPRESSION_NONE},
                 {write_tiff, {.bits = 1, .compression = COMPRESSION_CCITTFAX4}, COMPRESSION_CCITTFAX4},
                 {write_tiff, {.bits = 1, .zero_is_white = true}, COMPRESSION_CCITTFAX4},
                 {write_tiff, {.bits = 2, .zero_is_white = true}, COMPRESSION_NONE},
                 {write_tiff, {.compression = COMPRESSION_LZW, .predictor = 2}, COMPRESSION_NONE},
                 {write_tiff, {.bits = 8, .compression = COMPRESSION_ADOBE_DEFLATE}, COMPRESSION_NONE},
                 {write_tiff, {.compression = COMPRESSION_JPEG}, COMPRESSION_NONE},
                 {write_png, {.width = 1500, .height = 9}, COMPRESSION_NONE},
                 {write_png, {.bits = 8, .palette = true}, COMPRESSION_NONE},
                 {write_pnm, {.bits = 1}, COMPRESSION_CCITTFAX4}};
    for (const auto &file : files) {
        SCOPED_TRACE(testing::Message() << "file " << &file - files);
        file.write(source, file.image);
        const int place = add(prepare_import(job.capture, source, stop));
        // Decoded once from the source and used as the reference for all turns below; the source
        // must not be rewritten before the next file.
        const auto before = tvk_load_image(source);
        const int width = before->imgWidth, height = before->imgHeight;
        // The first area starts at x = 3, which is inside a byte for bilevel rows. The second
        // reaches past the right edge. For the 1500 by 9 PNG they are 750 by 5 and, after
        // clipping, 750 by 9.
        const std::vector<tool_area_t> parts = {{.x = 3, .y = 1, .w = width / 2, .h = height - 4},
                                                {.x = width / 2, .w = width, .h = height}};
        for (const auto &[areas, degrees] : {std::pair(std::vector<tool_area_t>(), 90.0),
                                             {{}, 180.0},
                                             {{}, -90.0},
                                             {parts, 0.0},
                                             {parts, 270.0}}) {
            SCOPED_TRACE(testing::Message() << areas.size() << " areas, " << degrees);
            // The result is never added to the store, so each turn starts from the same imported
            // page. Its files are read while it is alive.
            const prepared_pages changed =
                prepare_rescan(job.capture, store->entry(place), areas, degrees, stop);
            ASSERT_EQ(changed.error, "");
            // No areas means the whole page, which still gives one page.
            ASSERT_EQ(changed.pages.size(), std::max<std::size_t>(areas.size(), 1));
            for (std::size_t i = 0; i < changed.pages.size(); i++) {
                const tool_area_t area = areas.empty() ? tool_area_t{.w = width, .h = height} : areas[i];
                // Only the width needs clipping here, since both areas stay within the height.
                const int w = std::min(area.w, width - area.x), h = area.h;
                const std::string image = *changed.pages[i][1].file;
                EXPECT_EQ(compression_of(image), file.stored);
                const auto after = tvk_load_image(image);
                ASSERT_EQ(std::pair(after->imgWidth, after->imgHeight),
                          degrees == 0 || degrees == 180 ? std::pair(w, h) : std::pair(h, w));
                // Counted rather than checked one by one, so a wrong turn gives one failure and
                // not one for each pixel.
                int wrong = 0;
                for (int y = 0; y < h; y++)
                    for (int x = 0; x < w; x++) {
                        // For an area 4 wide and 3 high, the pixel (0, 0) goes to (2, 0) at 90
                        // degrees, (3, 2) at 180 and (0, 3) at 270. The last branch serves -90 as
                        // well.
                        const auto [to_x, to_y] = degrees == 0     ? std::pair(x, y)
                                                  : degrees == 90  ? std::pair(h - 1 - y, x)
                                                  : degrees == 180 ? std::pair(w - 1 - x, h - 1 - y)
                                                                   : std::pair(y, w - 1 - x);
                        wrong += pixel_of(*after, to_x, to_y) != pixel_of(*before, area.x + x, area.y + y);
                    }
                EXPECT_EQ(wrong, 0);
            }
        }
    }
}

TEST_F(PageWork, AChangedPageKeepsWhatItsFileTells) {
    write_tiff(source, {.dpi = 0, .compression = COMPRESSION_LZW});
    const std::string profile(sRGBcolorspace());
    {
        // Opened for update, so only the tags change. The block closes the file before the import
        // reads it.
        tiff_ptr tiff(tvk_TIFFOpen(source, "r+"));
        TIFFSetField(tiff.get(), TIFFTAG_RESOLUTIONUNIT, RESUNIT_CENTIMETER);
        // 100 and 50 per centimetre are 254 and 127 per inch. They differ so that a turn which
        // forgets to swap them is noticed.
        TIFFSetField(tiff.get(), TIFFTAG_XRESOLUTION, 100.0);
        TIFFSetField(tiff.get(), TIFFTAG_YRESOLUTION, 50.0);
        TIFFSetField(tiff.get(), TIFFTAG_IMAGEDESCRIPTION, "Map of 1790");
        TIFFSetField(tiff.get(), TIFFTAG_ICCPROFILE, std::uint32_t(profile.size()), profile.data());
        ASSERT_TRUE(TIFFRewriteDirectory(tiff.get()));
    }
    ASSERT_EQ(add(prepare_import(job.capture, source, stop)), 1);
    for (const double degrees : {90.0, 180.0}) {
        const prepared_pages turned = prepare_rescan(job.capture, store->entry(1), {}, degrees, stop);
        tiff_ptr tiff(tvk_TIFFOpen(*turned.pages.at(0).at(1).file, "r"));
        float across = 0, down = 0;
        // Both will point into memory of the open TIFF and are valid only as long as it is.
        const char *description = nullptr, *icc = nullptr;
        std::uint32_t size = 0;
        TIFFGetField(tiff.get(), TIFFTAG_XRESOLUTION, &across);
        TIFFGetField(tiff.get(), TIFFTAG_YRESOLUTION, &down);
        // A quarter turn swaps the two resolutions along with the sides; a half turn leaves them.
        EXPECT_EQ(std::pair(across, down), degrees == 90 ? std::pair(127.F, 254.F) : std::pair(254.F, 127.F));
        ASSERT_TRUE(TIFFGetField(tiff.get(), TIFFTAG_IMAGEDESCRIPTION, &description));
        EXPECT_STREQ(description, "Map of 1790");
        ASSERT_TRUE(TIFFGetField(tiff.get(), TIFFTAG_ICCPROFILE, &size, &icc));
        // Compared by length, as a profile is binary and contains zero bytes.
        EXPECT_TRUE(std::string(icc, size) == profile);
    }
}

// The scanner's connection broke, or its disk was full. A grey rest must not pass for the page.
TEST_F(PageWork, AJpegThatEndsEarlyIsNotChanged) {
    write_jpeg(source, {.width = 300, .height = 300});
    const std::string jpeg = read_file(source), cut = jpeg.substr(0, jpeg.size() / 2);
    // The second case hides the damage one level deeper: the strip is read raw and half of it
    // written back, so the TIFF can still be opened and only decoding the JPEG inside shows the
    // loss.
    write_tiff(source, {.width = 300, .height = 300, .compression = COMPRESSION_JPEG});
    {
        tiff_ptr whole(tvk_TIFFOpen(source, "r"));
        std::vector<char> strip(TIFFRawStripSize(whole.get(), 0));
        ASSERT_EQ(TIFFReadRawStrip(whole.get(), 0, strip.data(), tmsize_t(strip.size())), strip.size());
        whole.reset(tvk_TIFFOpen(source, "r+"));
        ASSERT_EQ(TIFFWriteRawStrip(whole.get(), 0, strip.data(), tmsize_t(strip.size() / 2)),
                  strip.size() / 2);
        ASSERT_TRUE(TIFFRewriteDirectory(whole.get()));
    }
    for (const std::string &file : {cut, read_file(source)}) {
        img_page_data_t page = job.page("");
        // Placed directly in the store, since an import would refuse the file, as the end of the
        // loop checks.
        page[1].file = job.file(file);
        const int place = store_page(*store, page);
        // No turn, a right angle and a slight turn: none of them may deliver the part that could
        // still be decoded.
        for (const double degrees : {0.0, 90.0, 3.0})
            EXPECT_EQ(prepare_rescan(job.capture, store->entry(place), {}, degrees, stop).error,
                      "The image cannot be read")
                << degrees << file.substr(0, 2);
        write_file(source, file);
        EXPECT_EQ(prepare_import(job.capture, source, stop).error, "The image cannot be read");
    }
}

TEST_F(PageWork, ASlightTurnGivesWhiteCorners) {
    write_png(source, {.width = 120, .height = 80});
    ASSERT_EQ(add(prepare_import(job.capture, source, stop)), 1);
    ASSERT_EQ(add(prepare_rescan(job.capture, store->entry(1), {}, 10, stop), IMG_MODE_VIRTUAL_RESCAN, 1), 1);
    // Turned by 10 degrees the page needs 120 * sin 10 + 80 * cos 10, about 99.6 rows, so it has
    // grown and was not cropped to 80.
    EXPECT_GT(size_of(1, IMG_DATA_IMAGE).second, 95);
    EXPECT_EQ(pixel(1, 1, 1), (rgb{255, 255, 255}));
}

TEST_F(PageWork, WhatIsTypedWhileThePageIsTurnedStays) {
    write_jpeg(source, {});
    const auto text = [&](const char *key) { return page_info_get(store->file(1, IMG_DATA_INFO), key); };
    ASSERT_TRUE(add(prepare_import(job.capture, source, stop)) && store->set_text(1, "masking_name", "old")
                && store->set_text(1, "user_text", "old"));
    // Prepared while the texts are still the old ones, which makes these pages out of date by the
    // time they are stored.
    const prepared_pages turned = prepare_rescan(job.capture, store->entry(1), {}, 90, stop);
    ASSERT_TRUE(store->set_text(1, "user_name", "Map") && store->set_text(1, "masking_name", "new")
                && store->set_text(1, "user_text", ""));
    // Stored without add(), because the origin is a copy here and not an import.
    ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, 1, turned.pages, img_store::origin::copy), 1);
    EXPECT_EQ(text("user_name"), "Map");
    EXPECT_EQ(text("masking_name"), "new");
    // A text that was emptied counts as typed too; the old one must not come back.
    EXPECT_EQ(text("user_text"), "");
    // The entry held by the store has to follow as well, not only the info file.
    EXPECT_EQ(store->entry(1).dst.str(), "Map");
}

TEST_F(PageWork, ARescanThatFailsSaysSo) {
    write_png(source, {.width = 120, .height = 80});
    ASSERT_EQ(add(prepare_import(job.capture, source, stop)), 1);
    // The last column is 119, so an area from 120 on has nothing left to cut out.
    EXPECT_NE(prepare_rescan(job.capture, store->entry(1), {{.x = 120, .w = 5, .h = 5}}, 0, stop).error, "");
    std::string error;
    {
        // The block frees the disk again before the checks; only the error text is carried out of
        // it.
        full_disk disk(10'000);
        error = prepare_rescan(job.capture, store->entry(1), {}, 180, stop).error;
    }
    EXPECT_NE(error, "");
    EXPECT_TRUE(left_nothing());
}

// Finalize delivers such a copy as it lies.
TEST_F(PageWork, ACopyOfATurnedLineartPageIsNotCompressed) {
    write_tiff(source, {.height = 48, .bits = 1, .compression = COMPRESSION_CCITTFAX4});
    ASSERT_EQ(add(prepare_import(job.capture, source, stop)), 1);
    // By now page 1 is stored as G4, so the copy below cannot simply take over its bytes.
    ASSERT_EQ(add(prepare_rescan(job.capture, store->entry(1), {}, 90, stop), IMG_MODE_VIRTUAL_RESCAN, 1), 1);
    ASSERT_EQ(add(prepare_duplicate(job.capture, store->entry(1))), 2);
    EXPECT_EQ(compression_of(store->file(2, IMG_DATA_IMAGE)), COMPRESSION_NONE);
    const auto turned = tvk_load_image(store->file(1, IMG_DATA_IMAGE)),
               copy = tvk_load_image(store->file(2, IMG_DATA_IMAGE));
    // The packing differs, yet the decoded pixels must be the same.
    EXPECT_EQ(std::memcmp(turned->imgMemory.get(), copy->imgMemory.get(), turned->imgMemSize), 0);
}

TEST_F(PageWork, DuplicatesPagesAndPlaceholders) {
    ASSERT_TRUE(store_page(*store, job.page("a")) && store_page(*store, {{.typ = IMG_DATA_PLACEHOLDER}}));
    // The later place goes first, so that the insertion does not shift the page still to be
    // copied. The order becomes a _ _ and then a a _ _.
    for (int place : {2, 1})
        ASSERT_EQ(add(prepare_duplicate(job.capture, store->entry(place)), IMG_MODE_INSERT, place + 1),
                  place + 1);
    // Removing the original proves that the copy has a preview file of its own.
    ASSERT_TRUE(store->remove(1));
    EXPECT_EQ(words_of(*store), "a _ _");
    EXPECT_EQ(read_file(store->file(1, IMG_DATA_PREVIEW)), "a");
}

} // namespace
