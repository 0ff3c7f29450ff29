/*
 * Turns a binary PNM image into a TIFF file, one row at a time. read_header fills a format from
 * the PNM header and set_to_tiff_fields puts it, with the options, on the output. Rows follow only
 * then, since the size of a TIFF row depends on those fields. PackBits is the scheme that the
 * options start with.
 */
#include "image/tvk_img_check.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <algorithm>

namespace {

// False when the file is no binary PNM with samples of at most 8 bits.
bool read_header(std::FILE *in, to_tiff_format_t &format) {
    tvk_pnm_header_t header;
    // The first byte is looked at and put back, so that tvk_pnm_get_header sees the file from its
    // start. An empty file fails here too.
    if (std::fgetc(in) != 'P' || std::ungetc('P', in) == EOF || tvk_pnm_get_header(in, header) != 0)
        return false;
    format.width = header.width;
    format.length = header.height;
    switch (header.format) {
    case IMG_TYPE_PBM:
        format.bits = 1;
        format.photometric = PHOTOMETRIC_MINISWHITE;
        format.single_strip = true;
        return true;
    case IMG_TYPE_PPM:
        format.spp = 3;
        format.photometric = PHOTOMETRIC_RGB;
        return header.max == 255;
    case IMG_TYPE_PGM:
        return header.max == 255;
    }
    return false;
}

} // namespace

int main_ppm2tiff(int argc, char **argv) {
    to_tiff_t options{.compression = {.scheme = COMPRESSION_PACKBITS}};
    ktl::unique_file in = open_to_tiff_input(argc, argv, "ppm", "Wrong parameter  count.", options);
    if (!in)
        return 1;
    const std::string &infile = options.files[0], &outfile = options.files[1];
    to_tiff_format_t format;
    if (!read_header(in.get(), format)) {
        std::fprintf(stderr, "%s: Not a PPM file.\n", infile.c_str());
        return 2;
    }
    tiff_ptr out(tvk_TIFFOpen(outfile, "w"));
    if (!out) {
        std::fprintf(stderr, "%s: Can not open.\n", outfile.c_str());
        return -4;
    }
    if (!set_to_tiff_fields(out.get(), options, format))
        return 1;
    // Bytes of one PNM row, rounded up: 10 pixels of one bit take (10 + 7) / 8 = 2. The buffer may
    // be larger, since the library takes a whole TIFF scanline from it.
    std::size_t size = (std::uint64_t{format.width} * format.spp * format.bits + 7) / 8;
    std::vector<char> row(std::max<std::size_t>(size, TIFFScanlineSize(out.get())));
    for (std::uint32_t y = 0; y < format.length; y++) {
        if (std::fread(row.data(), 1, size, in.get()) != size) {
            std::fprintf(stderr, "%s: scanline %lu: Read error.\n", infile.c_str(),
                         static_cast<unsigned long>(y));
            return 1;
        }
        if (TIFFWriteScanline(out.get(), row.data(), y) < 0)
            return 1;
    }
    return TIFFWriteDirectory(out.get()) ? 0 : 1;
}
