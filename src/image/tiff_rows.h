// Reads a TIFF image of any layout and depth as rows of 8 bits a sample: in the order in which they
// are stored, whatever its orientation tag says, and with white behind what is transparent.
#pragma once

#include <cstdint>
#include <tiffio.h>
#include <vector>

// A value of the current image's directory: the library's default, or `otherwise`, when it is not there.
template <typename Value>
Value tiff_value(TIFF *tiff, std::uint32_t tag, Value otherwise = {}) {
    Value value = otherwise;
    return TIFFGetFieldDefaulted(tiff, tag, &value) ? value : otherwise;
}

class tiff_rows {
public:
    // For rows of red, green and blue; with 1 channel only the first of them. `tiff` has to outlive this.
    tiff_rows(TIFF *tiff, int channels);

    std::uint32_t width = 0;
    std::uint32_t height = 0;

    // The next row, of width x channels bytes. False when not all of it can be read; the rest is black.
    [[nodiscard]] bool next(std::uint8_t *row);

private:
    bool read_band();

    TIFF *tiff_;
    int channels_;
    bool direct_ = false;           // the library's rows are what is wanted
    std::uint32_t band_height_ = 0; // else it converts as many at once as it decodes together
    std::vector<std::uint32_t> band_;
    bool band_read_ = false;
    std::uint32_t next_ = 0;
};
