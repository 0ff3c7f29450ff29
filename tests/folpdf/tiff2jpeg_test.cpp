/*
 * Converts generated TIFF files to JPEG and decodes the results with libjpeg to compare size,
 * density and sample pixels. One test goes through the layouts a TIFF can have; the other covers
 * damaged data and paths that cannot be opened, where the plain conversion and the strict one
 * differ in what they accept.
 */
#include "folpdf/tvk_tiff2jpeg.h"

#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>
#include <jpeglib.h>
#include <tiffio.h>

using namespace ktl::test;

namespace {

struct decoded {
    int width = 0, height = 0, channels = 0, x_density = 0;
    std::vector<unsigned char> pixels;
};

// The file contents have to outlive the decoder, which reads them in place. With the standard
// error manager a file that is no JPEG ends the whole program instead of failing one test.
decoded read_jpeg(const std::string &path) {
    std::string bytes = read_file(path);
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, reinterpret_cast<unsigned char *>(bytes.data()), bytes.size());
    jpeg_read_header(&jpeg, TRUE);
    jpeg_start_decompress(&jpeg);
    decoded image{
        int(jpeg.output_width), int(jpeg.output_height), jpeg.output_components, jpeg.X_density, {}};
    image.pixels.resize(std::size_t(image.width) * image.height * image.channels);
    while (jpeg.output_scanline < jpeg.output_height) {
        // The decoder advances output_scanline with each row it delivers, so the target row
        // follows from it and the loop ends by itself.
        JSAMPROW row = &image.pixels[std::size_t(jpeg.output_scanline) * image.width * image.channels];
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_destroy_decompress(&jpeg);
    return image;
}

TEST(tiff2jpeg, converts_every_layout) {
    temp_dir dir;
    const sample_image images[] = {
        {},
        {.rows_per_strip = 7},
        {.compression = 5, .predictor = 2},
        {.compression = 7},
        {.tile = 16},
        {.planar_separate = true},
        {.bits = 8},
        {.bits = 8, .zero_is_white = true},
        {.bits = 1, .compression = 4},
        {.bits = 1, .rows_per_strip = 10},
    };
    for (const sample_image &image : images) {
        write_tiff(dir / "in.tif", image);
        ASSERT_EQ(tvk_tiff2jpeg(dir / "in.tif", dir / "out.jpg"), 0);
        decoded jpeg = read_jpeg(dir / "out.jpg");
        // Must stop the test on a difference, since the pixel offsets below rely on these sizes.
        ASSERT_EQ(jpeg.width, image.width);
        ASSERT_EQ(jpeg.height, image.height);
        EXPECT_EQ(jpeg.channels, image.bits == 24 ? 3 : 1);
        EXPECT_EQ(jpeg.x_density, 300);
        // Four points in different parts of the picture. The first and the last channel are
        // compared, so swapped red and blue would show; in grey both are the same byte. The
        // tolerance of 12 allows for the loss in JPEG.
        for (auto [x, y] : {std::pair{2, 2}, {50, 2}, {10, 40}, {55, 40}}) {
            auto *pixel = &jpeg.pixels[(y * jpeg.width + x) * jpeg.channels];
            EXPECT_NEAR(pixel[0], sample_pixel(image, x, y).r, 12) << x << " " << y;
            EXPECT_NEAR(pixel[jpeg.channels - 1],
                        jpeg.channels == 3 ? sample_pixel(image, x, y).b : sample_pixel(image, x, y).r, 12);
        }
    }
}

TEST(tiff2jpeg, shows_black_for_what_is_missing) {
    temp_dir dir;
    write_tiff(dir / "in.tif", {.compression = 5, .rows_per_strip = 47});
    std::string bytes = read_file(dir / "in.tif");
    // The 200 bytes behind the 8 of the header are replaced by as many others, so the file keeps
    // its length and its directory stays readable. Only the compressed pixels are ruined.
    bytes.replace(8, 200, 200, '\xff'); // the data comes first
    write_file(dir / "in.tif", bytes);
    TIFFErrorHandler old = TIFFSetErrorHandler(nullptr); // a line for each row
    EXPECT_EQ(tvk_tiff2jpeg(dir / "in.tif", dir / "out.jpg"), 0);
    decoded jpeg = read_jpeg(dir / "out.jpg");
    // Below 8 rather than 0, as JPEG does not keep black exactly.
    EXPECT_LT(*std::max_element(jpeg.pixels.begin(), jpeg.pixels.end()), 8);

    write_file(dir / "out.jpg", "older");
    // The strict conversion refuses the file that the plain one has just accepted. The old output
    // has to survive this and the two failures after it, which is checked at the end.
    EXPECT_FALSE(ktl::tiff2jpeg_whole(dir / "in.tif", dir / "out.jpg"));
    TIFFSetErrorHandler(old);
    EXPECT_EQ(tvk_tiff2jpeg(dir / "missing.tif", dir / "out.jpg"), 1);
    EXPECT_EQ(tvk_tiff2jpeg(dir / "in.tif", dir / "missing/out.jpg"), 1);
    EXPECT_EQ(read_file(dir / "out.jpg"), "older");
}

} // namespace
