/*
 * Writes small sample images to a temporary directory, loads them and compares single pixels with
 * what the sample should show there. Simple cases go through tvk_load_image, which gives the image
 * at once. Those that need the error, a smaller decode or the callbacks use a loader object, which
 * is set up, started, waited for and read, in that order. Damaged and impossible files check that
 * a failure is reported, and the last test draws from a pyramid built on a loaded page.
 */
#include "image/load/tvk_img_load.h"
#include "image/pyramid.h"
#include "image/tvk_img_check.h"
#include "test-images/images.h"
#include "test-support/temp_dir.h"

#include <future>
#include <gtest/gtest.h>
#include <random>

using namespace ktl::test;
using namespace std::chrono_literals;

namespace {

struct sample_file {
    const char *name;
    void (*write)(const std::string &, const sample_image &);
    sample_image image;
    // Room for rounding, in steps of a colour channel. The JPEG samples need 12, as their
    // compression loses detail.
    int tolerance = 1;
};

// Fields that are not named keep the defaults of sample_image. The named ones have to follow the
// order in which it declares them, or the list does not compile.
const sample_file samples[] = {
    {"jpeg", write_jpeg, {}, 12},
    {"grey jpeg", write_jpeg, {.bits = 8}, 12},
    {"tiff", write_tiff, {}},
    {"fax tiff", write_tiff, {.bits = 1, .zero_is_white = true, .compression = 4}},
    {"bitonal tiff", write_tiff, {.bits = 1}},
    {"inverted grey tiff", write_tiff, {.bits = 8, .zero_is_white = true}},
    {"16-bit tiff", write_tiff, {.bits = 16}},
    {"two-colour tiff", write_tiff, {.bits = 1, .palette = true}},
    {"palette tiff", write_tiff, {.bits = 8, .palette = true, .tile = 16}},
    {"tiff in planes", write_tiff, {.rows_per_strip = 5, .planar_separate = true}},
    {"tiff with alpha", write_tiff, {.alpha = true}},
    {"jpeg in tiff", write_tiff, {.compression = 7, .rows_per_strip = 16}, 12},
    {"png", write_png, {}},
    {"16-bit png", write_png, {.bits = 48}},
    {"bitonal png", write_png, {.bits = 1}},
    {"interlaced palette png", write_png, {.bits = 8, .palette = true, .interlaced = true}},
    {"two-colour png", write_png, {.bits = 1, .palette = true}},
    {"ppm", write_pnm, {}},
    {"pgm", write_pnm, {.bits = 8}},
    {"pbm", write_pnm, {.bits = 1}},
    {"plain pbm", write_pnm, {.bits = 1, .plain = true}},
    {"bmp", write_bmp, {}},
    {"palette bmp", write_bmp, {.bits = 8, .palette = true, .top_down = true}},
    {"bitonal bmp", write_bmp, {.bits = 1}},
    {"inverted bmp", write_bmp, {.bits = 1, .zero_is_white = true}},
};

decoded_t load_on_thread(const std::string &file, int least_width = 0) {
    auto load = tvk_img_load_new(file);
    load->least_width = least_width;
    EXPECT_EQ(tvk_img_load_start(*load, false), 0);
    // The result belongs to the run until the loader is free, so it is read only after this wait.
    EXPECT_TRUE(load->active.wait_free(60s));
    return load->result;
}

} // namespace

TEST(Load, EveryFormatGivesThePage) {
    temp_dir dir;
    for (const sample_file &sample : samples) {
        SCOPED_TRACE(sample.name);
        // The name has no extension, so the format has to be told from the content. The same file
        // is written anew for each sample.
        sample.write(dir / "page", sample.image);
        auto image = tvk_load_image(dir / "page");
        ASSERT_TRUE(image);
        // This is 1 for grey, where the first and the last channel are the same byte and red and
        // blue are both compared with it. An image of less than 8 bits would give 0 and make the
        // index below negative.
        const int channels = image->imgBpp / 8;
        for (auto [x, y] : {std::pair{3, 2}, {55, 3}, {8, 40}, {60, 46}}) {
            const std::uint8_t *pixel = &image->imgMemory[y * image->imgBpl + x * channels];
            rgb wanted = sample_pixel(sample.image, x, y);
            EXPECT_NEAR(pixel[0], wanted.r, sample.tolerance) << x << "," << y;
            EXPECT_NEAR(pixel[channels - 1], wanted.b, sample.tolerance) << x << "," << y;
        }
    }
}

TEST(Load, DamagedFilesGiveAWholeImageOrNone) {
    temp_dir dir;
    TIFFSetErrorHandler(nullptr);
    TIFFSetWarningHandler(nullptr);
    // The fixed seed gives the same damage on every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const sample_file &sample : samples) {
        sample.write(dir / "page", sample.image);
        const std::string whole = read_file(dir / "page");
        for (int round = 0; round < 25; round++) {
            std::string bytes = whole;
            std::size_t near_an_end = random() % std::min<std::size_t>(whole.size(), 200);
            // Of 25 rounds, five cut the file at a random length. The other twenty flip one bit,
            // ten within the first 200 bytes and ten within the last 200, where headers and
            // directories tend to lie.
            if (round % 5 == 0)
                bytes.resize(random() % whole.size());
            else
                bytes[round % 2 ? near_an_end : whole.size() - 1 - near_an_end] ^= char(1 << random() % 8);
            write_file(dir / "page", bytes);
            int stat = 0;
            auto image = tvk_load_image(dir / "page", &stat);
            // The pixels may well be wrong after such damage. What must hold is that an image
            // comes exactly when the status is TVK_LOAD_OK.
            EXPECT_EQ(bool(image), stat == TVK_LOAD_OK) << sample.name;
        }
    }
}

TEST(Load, TellsWhyNot) {
    temp_dir dir;
    // Two sides of 2000000000 make 4 x 10^18 bytes, which fits 64 bits but no memory, and an empty
    // image gets the same error. Pixels that end early give no image although the error stays
    // TVK_IMG_LOAD_OK, so a caller has to look at the image too.
    const std::pair<std::string, int> cases[] = {
        {"%PDF-1.4\n", TVK_IMG_LOAD_ERR_PDF},
        {"hello", TVK_IMG_LOAD_ERR_FORMAT},
        {"P5\nwide high\n", TVK_IMG_LOAD_ERR_PNM_SIZE},
        {"P5\n2000000000 2000000000\n255\n", TVK_IMG_LOAD_ERR_MEMORY},
        {"P5\n0 5\n255\n", TVK_IMG_LOAD_ERR_MEMORY},
        {"P5\n5 5\n255\nshort", TVK_IMG_LOAD_OK},
    };
    for (const auto &[bytes, error] : cases) {
        write_file(dir / "page", bytes);
        decoded_t result = load_on_thread(dir / "page");
        EXPECT_FALSE(result.image) << bytes;
        EXPECT_EQ(result.error, error) << bytes;
    }
    EXPECT_EQ(load_on_thread(dir / "none").error, TVK_IMG_LOAD_ERR_OPEN);

    write_tiff(dir / ("logo." + std::string(tvk_get_img_ext(IMG_TYPE_TIFF))));
    int stat = 0;
    // The name is given without its extension, which the function has to find by trying.
    EXPECT_TRUE(misc_load_image_try_all(dir / "logo", stat));
}

TEST(Load, AJpegIsDecodedNoLargerThanNeeded) {
    temp_dir dir;
    write_jpeg(dir / "page", {.width = 800, .height = 600});
    decoded_t result = load_on_thread(dir / "page", 150);
    // JPEG decoding can shrink by 2, 4 or 8. 800 / 4 = 200 is still at least 150 and 800 / 8 = 100
    // is not. The result keeps the width of the file beside the smaller image.
    EXPECT_EQ(result.image->imgWidth, 200);
    EXPECT_EQ(result.width, 800);
}

TEST(Load, AStoppedRunIsSilentAndFreesTheLoader) {
    temp_dir dir;
    write_tiff(dir / "page");
    auto load = tvk_img_load_new(dir / "page");
    std::string calls;
    std::promise<void> started, stopped;
    for (int slot : {TVK_IMG_LOAD_ERROR, TVK_IMG_LOAD_STATUS, TVK_IMG_LOAD_END})
        tvk_img_load_set_callback(*load, slot, [&calls, slot](auto &) { calls += char('0' + slot); });
    // Holds the run inside its first callback, so that the second start and the stop surely meet a
    // loader that is busy.
    tvk_img_load_set_callback(*load, TVK_IMG_LOAD_START, [&](auto &) {
        started.set_value();
        stopped.get_future().wait();
    });
    ASSERT_EQ(tvk_img_load_start(*load, false), 0);
    started.get_future().wait();
    EXPECT_EQ(tvk_img_load_start(*load, false), 1);
    // The run is released only after this call, so a stop that waited for its end would hang here.
    tvk_img_load_stop(*load, 2);
    stopped.set_value();
    ASSERT_TRUE(load->active.wait_free(60s));
    EXPECT_EQ(calls, "");
    EXPECT_FALSE(tvk_img_load_get_image(*load));

    // The callback must go before the loader starts again: a promise can be fulfilled only once,
    // and a second set_value would throw.
    tvk_img_load_set_callback(*load, TVK_IMG_LOAD_START, nullptr);
    ASSERT_EQ(tvk_img_load_start(*load, false), 0);
    ASSERT_TRUE(load->active.wait_free(60s));
    EXPECT_EQ(calls, "223");
    EXPECT_TRUE(tvk_img_load_get_image(*load));
}

TEST(Pyramid, APartLooksAsItDoesInTheWhole) {
    temp_dir dir;
    write_pnm(dir / "page", {.width = 1101, .height = 1050});
    pyramid page(tvk_load_image(dir / "page"), true);
    for (double width : {3000.0, 700.0, 130.0}) {
        std::uint8_t whole[40][40][3], part[10][10][3];
        page.draw(width, width, {.m = **whole, .bpl = 120, .x = 50, .y = 20, .w = 40, .h = 40});
        page.draw(width, width, {.m = **part, .bpl = 30, .x = 73, .y = 31, .w = 10, .h = 10});
        // Both are the pixel at 78, 35 of the scaled page: 73 + 5 and 31 + 4 in the part, 50 + 28
        // and 20 + 15 in the whole. The source position below uses 78.5 and 35.5, the middle of
        // that pixel.
        EXPECT_EQ(part[4][5][0], whole[15][28][0]);
        EXPECT_NEAR(part[4][5][2],
                    sample_pixel({.width = 1101, .height = 1050}, 78.5 * 1101 / width, 35.5 * 1050 / width).b,
                    3);
    }
    page.shrink_to(400);
    // One halving of 1101 gives 550, and another would fall below 400.
    EXPECT_EQ(page.width(), 550);
}
