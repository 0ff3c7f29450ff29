// The pages of a TIFF file as a reader shows them.
#pragma once

#include "test-images/images.h"

#include <gtest/gtest.h>
#include <optional>
#include <string>
#include <tiffio.h>
#include <vector>

// Reads every page of a TIFF file into plain structs so that tests can check tags and pixels after
// the file is closed. read_tiff opens the file once per page, copies the tags and decodes the
// pixels to packed RGBA with the top row first. shows then compares such a page with a sample
// image through at, which unpacks one pixel. Problems while reading are recorded as test failures,
// and the pages gathered so far are still returned.
struct tiff_page {
    std::uint32_t width = 0, height = 0;
    std::vector<std::uint32_t> pixels; // from the top
    bool tiled = false;
    std::uint32_t rows_per_strip = 0;
    std::uint16_t bits = 1, samples = 1, compression = 0, photometric = 0, planes = 1, orientation = 1,
                  fill_order = 1;
    std::optional<std::pair<int, int>> page_number;
    float dpi = 0;
    std::string make, model, xmp, date_time_original;

    ktl::test::rgb at(int x, int y) const {
        // Rows lie end to end without padding: with a width of 100, (5, 2) is element 205. The
        // caller keeps x and y in range, and alpha is dropped.
        std::uint32_t pixel = pixels[y * width + x];
        return {int(TIFFGetR(pixel)), int(TIFFGetG(pixel)), int(TIFFGetB(pixel))};
    }
};

inline std::vector<tiff_page> read_tiff(const std::string &path) {
    std::vector<tiff_page> pages;
    // The handler is global to the library, so it is put back after the loop, which the break also
    // reaches.
    TIFFErrorHandler old = TIFFSetWarningHandler(nullptr);
    for (bool more = true; more;) {
        // A handle of its own for each page: the library mixes up the buffers of pages with different
        // settings.
        TIFF *tiff = TIFFOpen(path.c_str(), "rc"); // strips as they are
        // The number of pages read so far is the zero-based index of the next one, so this must
        // come before emplace_back.
        if (!tiff || !TIFFSetDirectory(tiff, pages.size())) {
            ADD_FAILURE() << path << " has no page " << pages.size();
            break;
        }
        tiff_page &page = pages.emplace_back();
        // TIFFGetField leaves its target alone when a tag is absent, so the initial values in the
        // struct then stand.
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &page.width);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &page.height);
        TIFFGetField(tiff, TIFFTAG_ROWSPERSTRIP, &page.rows_per_strip);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &page.bits);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &page.samples);
        TIFFGetField(tiff, TIFFTAG_COMPRESSION, &page.compression);
        TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &page.photometric);
        TIFFGetField(tiff, TIFFTAG_PLANARCONFIG, &page.planes);
        TIFFGetField(tiff, TIFFTAG_ORIENTATION, &page.orientation);
        TIFFGetField(tiff, TIFFTAG_FILLORDER, &page.fill_order);
        TIFFGetField(tiff, TIFFTAG_XRESOLUTION, &page.dpi);
        page.tiled = TIFFIsTiled(tiff);
        std::uint16_t number, total;
        if (TIFFGetField(tiff, TIFFTAG_PAGENUMBER, &number, &total))
            page.page_number = {number, total};
        // The library owns the text it returns, so it is copied before TIFFClose.
        const char *text;
        if (TIFFGetField(tiff, TIFFTAG_MAKE, &text))
            page.make = text;
        if (TIFFGetField(tiff, TIFFTAG_MODEL, &text))
            page.model = text;
        std::uint32_t size;
        if (TIFFGetField(tiff, TIFFTAG_XMLPACKET, &size, &text))
            page.xmp.assign(text, size);
        if (TIFFGetField(tiff, EXIFTAG_DATETIMEORIGINAL, &size, &text)) // unknown here, so with its length
            page.date_time_original.assign(text, size);
        page.pixels.resize(std::size_t{page.width} * page.height);
        EXPECT_TRUE(TIFFReadRGBAImageOriented(tiff, page.width, page.height, page.pixels.data(),
                                              ORIENTATION_TOPLEFT, 1))
            << path << " page " << pages.size() - 1;
        // Asked while the handle is still open, as it concerns the current directory.
        more = !TIFFLastDirectory(tiff);
        TIFFClose(tiff);
    }
    TIFFSetWarningHandler(old);
    return pages;
}

// Whether the page shows the sample; JPEG changes its pixels a little.
inline testing::AssertionResult shows(const tiff_page &page, const ktl::test::sample_image &image,
                                      int tolerance = 0) {
    // Equal sizes also keep the lookups below within the pixels.
    if (int(page.width) != image.width || int(page.height) != image.height)
        return testing::AssertionFailure() << page.width << " x " << page.height << " pixels";
    for (int y = 0; y < image.height; y++)
        for (int x = 0; x < image.width; x++) {
            ktl::test::rgb is = page.at(x, y), should = sample_pixel(image, x, y);
            // The largest channel difference counts, not the sum: differences of 3, 0 and 5 give
            // 5, which passes with a tolerance of 5.
            int difference =
                std::max({std::abs(is.r - should.r), std::abs(is.g - should.g), std::abs(is.b - should.b)});
            if (difference > tolerance)
                return testing::AssertionFailure()
                       << "at " << x << ", " << y << ": " << is.r << " " << is.g << " " << is.b
                       << " instead of " << should.r << " " << should.g << " " << should.b;
        }
    return testing::AssertionSuccess();
}
