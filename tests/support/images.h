// Sample pages as image files of every kind that the programs read.
//
// All show the same page: it darkens from the top left to the bottom right, and the left half of its top
// quarter is black. Mirrored, turned, inverted and cut copies differ from it, and so do swapped colours.
#pragma once

#include <cstdint>
#include <string>

namespace ktl::test {

struct sample_image {
    int width = 61; // lines that end inside a byte
    int height = 47;
    int bits = 24; // a pixel, without alpha: 1, 2, 4, 8 or 16 are grey; 24, 48 and, in a BMP, 15 are colour
    bool palette = false;       // up to 8 bits through a colour table, in colour
    bool alpha = false;         // one channel more, opaque
    bool zero_is_white = false; // grey TIFF, and BMP up to 8 bits through its colour table
    int dpi = 300;              // 0 leaves it out

    // TIFF
    int compression = 1;    // as in tiff.h: 1 none, 3 G3, 4 G4, 5 LZW, 7 JPEG, 8 Deflate, 32773 PackBits
    int rows_per_strip = 0; // 0 is a single strip
    int tile = 0;           // the side of a tile, a multiple of 16; 0 makes strips
    int predictor = 1;
    int fill_order = 1;
    bool planar_separate = false;
    bool append = false; // one more page at the end of an existing file

    bool jfif = true;        // JPEG: without it an Exif marker comes first
    bool interlaced = false; // PNG
    bool plain = false;      // PNM with its pixels as text
    bool top_down = false;   // BMP
    bool rle = false;        // BMP of 8 bits
};

struct rgb {
    int r, g, b;
    bool operator==(const rgb &) const = default;
};

// What a reader shows at a place, as far as the image's bits can hold it; JPEG and 15 bits differ a little.
rgb sample_pixel(const sample_image &image, int x, int y);

// Each throws std::runtime_error when the file cannot be made or its kind has no such image.
void write_tiff(const std::string &path, const sample_image &image = {});
void write_jpeg(const std::string &path, const sample_image &image = {}); // 8 and 24 bits
void write_png(const std::string &path, const sample_image &image = {});
void write_pnm(const std::string &path, const sample_image &image = {}); // 1, 8 and 24 bits
void write_bmp(const std::string &path, const sample_image &image = {});

} // namespace ktl::test
