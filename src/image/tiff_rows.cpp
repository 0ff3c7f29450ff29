/*
 * Delivers an image row by row in one of two ways, chosen once in the constructor. If the stored
 * rows already have the wanted form, next passes them on; otherwise read_band converts a strip or
 * a row of tiles to RGBA, and next blends its rows with white. Both depend on next_ counting up by
 * one a call.
 */
#include "image/tiff_rows.h"

#include <algorithm>

tiff_rows::tiff_rows(TIFF *tiff, int channels) : tiff_(tiff), channels_(channels) {
    width = tiff_value<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH);
    height = tiff_value<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH);
    auto photometric = tiff_value<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    bool tiled = TIFFIsTiled(tiff);
    if (photometric == PHOTOMETRIC_YCBCR
        && tiff_value<std::uint16_t>(tiff, TIFFTAG_COMPRESSION) == COMPRESSION_JPEG) {
        // The library now converts to RGB while decoding, so such a file can still qualify for the
        // direct way.
        TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
        photometric = PHOTOMETRIC_RGB;
    }
    // The scanline size is compared too, since TIFFReadScanline fills the caller's row, which has
    // room for just width x channels bytes.
    direct_ = !tiled && tiff_value<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE) == 8
              && tiff_value<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL) == channels
              && tiff_value<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG
              && photometric == (channels == 1 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB)
              && static_cast<std::uint64_t>(TIFFScanlineSize(tiff)) == std::uint64_t{width} * channels;
    if (direct_)
        return;
    band_height_ = tiff_value<std::uint32_t>(tiff, tiled ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP);
    if (band_height_ == 0)
        band_height_ = height;
    // Without a tag, the library's default for rows per strip is a huge number, which means one
    // strip for the whole image.
    band_height_ = std::min(band_height_, height);
}

bool tiff_rows::next(std::uint8_t *row) {
    std::uint32_t y = next_++;
    if (direct_) {
        if (TIFFReadScanline(tiff_, row, y) >= 0)
            return true;
        std::fill_n(row, std::size_t{width} * channels_, 0);
        return false;
    }
    if (y % band_height_ == 0)
        band_read_ = read_band();
    const std::uint32_t *pixel = &band_[std::size_t{y % band_height_} * width];
    for (std::uint32_t x = 0; x < width; x++, pixel++) {
        // The library's samples are multiplied by their alpha. What was not read stays black.
        unsigned paper = band_read_ ? 255 - TIFFGetA(*pixel) : 0;
        // Red is in the lowest byte. A red of 100 at alpha 128 gets 127 of white and becomes 227.
        for (int channel = 0; channel < channels_; channel++)
            *row++ = std::min((*pixel >> 8 * channel & 0xff) + paper, 255U);
    }
    return band_read_;
}

bool tiff_rows::read_band() {
    // next has already counted this row.
    std::uint32_t start = next_ - 1;
    auto read = [&](bool whole) {
        band_.assign(std::size_t{width} * band_height_, 0);
        TIFFRGBAImage image{};
        char why[1024];
        if (!TIFFRGBAImageBegin(&image, tiff_, whole, why))
            return false;
        // With both orientations equal the library has nothing to flip.
        image.orientation = image.req_orientation = ORIENTATION_TOPLEFT;
        image.row_offset = static_cast<int>(start);
        bool done = TIFFRGBAImageGet(&image, band_.data(), width, std::min(band_height_, height - start));
        TIFFRGBAImageEnd(&image);
        return done;
    };
    if (read(true))
        return true;
    // The first attempt stops at an error; this one clears the band and carries on past errors,
    // but the band still counts as failed.
    read(false); // as much of it as there is
    return false;
}
