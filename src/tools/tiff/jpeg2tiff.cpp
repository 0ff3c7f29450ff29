#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "image/tvk_img_check.h"
#include "tools/readers/jpeg_header.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <vector>

namespace {

// The file as it is, as the image's only strip.
bool copy_data(std::FILE *in, TIFF *out, long &count) {
    std::vector<char> block(1 << 16);
    std::rewind(in);
    for (std::size_t size; (size = std::fread(block.data(), 1, block.size(), in)) > 0; count += size)
        if (TIFFWriteRawStrip(out, 0, block.data(), size) < 0)
            return false;
    return !std::ferror(in);
}

} // namespace

int main_jpeg2tiff(int argc, char **argv) {
    if (argc < 3) {
        std::printf("usage:\njpeg2tiff: infile outfile\n");
        return 1;
    }
    const char *infile = argv[1], *outfile = argv[2];
    ktl::unique_file in(tvk_fopen(infile, "rb"));
    if (!in) {
        std::printf("jpeg2tiff: ERROR %s >%s<\n",
                    tvk_access(infile, F_OK) != 0   ? "no exist"
                    : tvk_access(infile, R_OK) != 0 ? "no read access"
                                                    : "open",
                    infile);
        return 1;
    }
    jpeg_header_t header;
    if (!read_jpeg_header(in.get(), "jpeg2tiff", header))
        return 1;
    bool grey = header.decoded == JCS_GRAYSCALE;
    if (!grey && header.decoded != JCS_RGB && header.decoded != JCS_YCbCr) {
        std::printf("jpeg2tiff: ERROR wrong colorspace >%s<\n", infile);
        return 1;
    }
    std::printf("jpeg2tiff: INFO %s\n", grey                        ? "JCS_GRAYSCALE"
                                        : header.decoded == JCS_RGB ? "JCS_RGB"
                                                                    : "JCS_YCbCr");
    tiff_ptr out(tvk_TIFFOpen(outfile, "w"));
    if (!out) {
        std::printf("jpeg2tiff: ERROR create tiff file >%s<\n", outfile);
        return 1;
    }
    int failed = 0;
    auto set = [&](std::uint32_t tag, auto... value) { failed += !TIFFSetField(out.get(), tag, value...); };
    set(TIFFTAG_IMAGEWIDTH, header.width);
    set(TIFFTAG_IMAGELENGTH, header.height);
    set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    set(TIFFTAG_ROWSPERSTRIP, header.height);
    set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    set(TIFFTAG_BITSPERSAMPLE, 8);
    set(TIFFTAG_SAMPLESPERPIXEL, grey ? 1 : 3);
    set(TIFFTAG_COMPRESSION, COMPRESSION_JPEG);
    set(TIFFTAG_JPEGQUALITY, 90);
    set(TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    set(TIFFTAG_PHOTOMETRIC, grey                      ? PHOTOMETRIC_MINISBLACK
                             : header.coded == JCS_RGB ? PHOTOMETRIC_RGB // stored without conversion
                                                       : PHOTOMETRIC_YCBCR);
    set(TIFFTAG_YCBCRSUBSAMPLING, grey ? 2 : header.horizontal, grey ? 2 : header.vertical);
    static constexpr float ycbcr_range[] = {0, 255, 128, 255, 128, 255}; // not the one that TIFF assumes
    if (!grey && header.coded != JCS_RGB)
        set(TIFFTAG_REFERENCEBLACKWHITE, ycbcr_range);
    if (header.density_unit)
        set_to_tiff_resolution(out.get(), header.x_density, header.y_density,
                               header.density_unit == 1 ? RESUNIT_INCH : RESUNIT_CENTIMETER);
    if (argc > 3)
        failed += !tiff_set_xmp(out.get(), argv[3]);
    long count = 0;
    if (!has_jpeg_end(::fileno(in.get()), header.data_start) || !copy_data(in.get(), out.get(), count)
        || !TIFFWriteDirectory(out.get())) {
        std::printf("jpeg2tiff: ERROR copy %s->%s\n", infile, outfile);
        return 1;
    }
    std::printf("jpeg2tiff: INFO(%d) write %ld bytes %s->%s\n", failed, count, infile, outfile);
    return 0;
}
