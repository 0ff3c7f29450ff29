// Reads PNG images row by row, in the forms that TIFF and PDF carry.
//
// Samples have 8 bits, whatever the file holds; only a palette of pure black and white keeps one bit a pixel,
// and grey when that is asked for.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

class png_reader {
public:
    // Reads the header. `stream` has to outlive the reader.
    explicit png_reader(std::FILE *stream, bool keep_grey_bit = false);
    ~png_reader();
    png_reader(const png_reader &) = delete;
    png_reader &operator=(const png_reader &) = delete;

    bool ok() const; // false after a header that cannot be read

    std::uint32_t width = 0;
    std::uint32_t height = 0;
    int color_type = 0;          // libpng's: PNG_COLOR_TYPE_GRAY, _RGB, _PALETTE or one with alpha
    bool is_transparent = false; // somewhere, or it may be
    int channels = 0;
    int file_bits = 0;                                // a sample in the file
    int bits = 8;                                     // a sample of the rows
    bool zero_is_white = false;                       // of a palette with one bit
    double dpi_x = 0, dpi_y = 0;                      // 0: the file does not say
    std::vector<std::array<std::uint8_t, 3>> palette; // red, green, blue; on white paper
    std::string icc_profile;                          // empty when there is none
    std::size_t row_size = 0;

    // The next row from the top. False when the file is damaged or cut.
    [[nodiscard]] bool read_row(void *row);

private:
    struct decoder;
    std::unique_ptr<decoder> decoder_;
    std::unique_ptr<std::uint8_t[]> image_; // of an interlaced file, which comes whole
    std::uint32_t next_ = 0;
};
