/*
 * Converts a PNG file into a one-page TIFF. main_png2tiff opens the input through the shared
 * option reader, lets png_reader decode the header and maps the colour type to TIFF tags before it
 * creates the output. Rows then pass one at a time through a single buffer, from the top down, and
 * the directory is written last.
 */
#include "base/core/report.h"
#include "image/png_reader.h"
#include "image/tvk_img_check.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <algorithm>
#include <png.h>

namespace {

// TIFF wants all reds, then all greens, then all blues, in 16 bits. Multiplying by 257 spreads 8
// bits over the full range: 255 becomes 65535 and 128 becomes 32896. Entries beyond the palette
// stay 0. The library takes the map's length from the bits per sample, so those must be set first.
void set_color_map(TIFF *out, const png_reader &png) {
    std::vector<std::uint16_t> map(3 * 256);
    for (std::size_t i = 0; i < png.palette.size(); i++)
        for (int c = 0; c < 3; c++)
            map[c * 256 + i] = png.palette[i][c] * 257;
    TIFFSetField(out, TIFFTAG_COLORMAP, &map[0], &map[256], &map[512]);
}

} // namespace

int main_png2tiff(int argc, char **argv) {
    to_tiff_t options{.compression = {.scheme = COMPRESSION_NONE}};
    ktl::unique_file in = open_to_tiff_input(argc, argv, "png", "png2tiff: No infile.", options);
    if (!in)
        return 1;
    const std::string &infile = options.files[0], &outfile = options.files[1];
    png_reader png(in.get());
    if (!png.ok()) {
        ktl::report("folpdf: do_png_image: ERROR load >%s<\n", infile.c_str());
        return 1;
    }
    to_tiff_format_t format{.width = png.width,
                            .length = png.height,
                            .spp = static_cast<std::uint16_t>(png.channels),
                            .bits = static_cast<std::uint16_t>(png.bits),
                            .single_strip = png.bits == 1};
    switch (png.color_type) {
    case PNG_COLOR_TYPE_GRAY:
        break;
    case PNG_COLOR_TYPE_RGB:
        format.photometric = PHOTOMETRIC_RGB;
        break;
    // Only 8-bit indexes get a colour map. Other depths are written as grey, with zero_is_white
    // choosing which end is white.
    case PNG_COLOR_TYPE_PALETTE:
        format.photometric = png.bits == 8       ? PHOTOMETRIC_PALETTE
                             : png.zero_is_white ? PHOTOMETRIC_MINISWHITE
                                                 : PHOTOMETRIC_MINISBLACK;
        break;
    default:
        std::fprintf(stderr, "%s: PNG_COLOR_TYPE Unknown/Not supported %d.\n", infile.c_str(),
                     png.color_type);
        return 1;
    }
    // The output is created only after the colour type has been accepted, so a refused image
    // leaves no file.
    tiff_ptr out(tvk_TIFFOpen(outfile, "w"));
    if (!out) {
        std::fprintf(stderr, "%s: Can not open.\n", outfile.c_str());
        return -4;
    }
    if (!set_to_tiff_fields(out.get(), options, format))
        return 1;
    if (format.photometric == PHOTOMETRIC_PALETTE)
        set_color_map(out.get(), png);
    set_to_tiff_profile(out.get(), png.icc_profile);
    // A resolution given in the options wins over the one in the PNG.
    if (options.dpi <= 0)
        set_to_tiff_resolution(out.get(), png.dpi_x, png.dpi_y);
    // The reader fills row_size bytes and the library takes TIFFScanlineSize bytes, so the buffer
    // must hold the larger.
    std::vector<std::uint8_t> row(std::max<std::size_t>(png.row_size, TIFFScanlineSize(out.get())));
    for (std::uint32_t y = 0; y < png.height; y++)
        if (!png.read_row(row.data()) || TIFFWriteScanline(out.get(), row.data(), y) < 0)
            return 1;
    return TIFFWriteDirectory(out.get()) ? 0 : 1;
}
