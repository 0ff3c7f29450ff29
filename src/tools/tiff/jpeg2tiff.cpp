/*
 * Wraps one JPEG file into a one-page TIFF. main_jpeg2tiff reads the header, sets the tags from it
 * and then picks one of two ways: copy_data puts the compressed file unchanged into the only
 * strip, and write_pixels decodes it for Deflate when TIFF cannot describe its coding. The tags
 * must agree with the way chosen, so fits_into_tiff is asked before they are set. The directory is
 * written last.
 */
#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "image/load/decoders.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "tools/readers/jpeg_header.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <vector>

namespace {

// The file as it is, as the image's only strip.
bool copy_data(std::FILE *in, TIFF *out, long &count) {
    // Successive raw writes to strip 0 append to it, so the file may be longer than this block.
    std::vector<char> block(1 << 16);
    std::rewind(in);
    for (std::size_t size; (size = std::fread(block.data(), 1, block.size(), in)) > 0; count += size)
        if (TIFFWriteRawStrip(out, 0, block.data(), size) < 0)
            return false;
    // fread returns 0 at the end of the file and on an error alike; only ferror tells them apart.
    return !std::ferror(in);
}

// TIFF has words only for the sampling of a YCbCr image's first component.
bool fits_into_tiff(const jpeg_header_t &header) {
    // A YCbCr image sampled 2x2 passes and one with a factor of 3 does not, as TIFF allows 1, 2
    // and 4. Any other colour must have 1x1, because the subsampling tag applies to YCbCr alone.
    return header.others_are_1x1 && !header.is_arithmetic
           && (header.coded == JCS_YCbCr ? header.horizontal != 3 && header.vertical != 3
                                         : header.horizontal * header.vertical == 1);
}

bool write_pixels(std::FILE *in, TIFF *out, long &count) {
    std::rewind(in);
    auto image = jpegDecomp(in, ktl::stop_flag()).image;
    // When decoding gave no image, the loop is skipped and the result is false.
    for (int y = 0; image && y < image->imgHeight; y++, count += image->imgBpl)
        if (TIFFWriteScanline(out, &image->imgMemory[y * image->imgBpl], y) < 0)
            return false;
    return image != nullptr;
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
                    !tvk_exists(infile)             ? "no exist"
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
    // A refused tag is only counted. The count appears in the last message and does not change the
    // exit status.
    auto set = [&](std::uint32_t tag, auto... value) { failed += !TIFFSetField(out.get(), tag, value...); };
    set(TIFFTAG_IMAGEWIDTH, header.width);
    set(TIFFTAG_IMAGELENGTH, header.height);
    set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    set(TIFFTAG_ROWSPERSTRIP, header.height);
    set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    set(TIFFTAG_BITSPERSAMPLE, 8);
    set(TIFFTAG_SAMPLESPERPIXEL, grey ? 1 : 3);
    const bool as_it_is = fits_into_tiff(header), is_ycbcr = as_it_is && header.coded == JCS_YCbCr;
    set(TIFFTAG_COMPRESSION, as_it_is ? COMPRESSION_JPEG : COMPRESSION_ADOBE_DEFLATE);
    set(TIFFTAG_PHOTOMETRIC, grey ? PHOTOMETRIC_MINISBLACK : is_ycbcr ? PHOTOMETRIC_YCBCR : PHOTOMETRIC_RGB);
    // Quality and colour mode are tags of the JPEG codec, which the library accepts only after
    // COMPRESSION_JPEG has been set. Grey has no chroma to sample and gets 2x2, the default of
    // TIFF.
    if (as_it_is) {
        set(TIFFTAG_JPEGQUALITY, 90);
        set(TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
        set(TIFFTAG_YCBCRSUBSAMPLING, grey ? 2 : header.horizontal, grey ? 2 : header.vertical);
    }
    static constexpr float ycbcr_range[] = {0, 255, 128, 255, 128, 255}; // not the one that TIFF assumes
    if (is_ycbcr)
        set(TIFFTAG_REFERENCEBLACKWHITE, ycbcr_range);
    // With unit 0 the JFIF densities give only the shape of a pixel, so no resolution is set.
    if (header.density_unit)
        set_to_tiff_resolution(out.get(), header.x_density, header.y_density,
                               header.density_unit == 1 ? RESUNIT_INCH : RESUNIT_CENTIMETER);
    set_to_tiff_profile(out.get(), header.icc_profile);
    // openSrcImage passes the XMP file as this third argument when the run has one.
    if (argc > 3)
        failed += !tiff_set_xmp(out.get(), argv[3]);
    long count = 0;
    // The order counts: a file that fails is_whole_file gets no image data written, and the
    // directory follows only complete data.
    if (!is_whole_file(infile) || !(as_it_is ? copy_data : write_pixels)(in.get(), out.get(), count)
        || !TIFFWriteDirectory(out.get())) {
        std::printf("jpeg2tiff: ERROR copy %s->%s\n", infile, outfile);
        return 1;
    }
    std::printf("jpeg2tiff: INFO(%d) write %ld bytes %s->%s\n", failed, count, infile, outfile);
    return 0;
}
