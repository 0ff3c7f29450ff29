/*
 * Carries a converter from its command line to the fields of its TIFF. open_to_tiff_input collects
 * options and file names in a to_tiff_t and opens the first file; set_to_tiff_fields then writes
 * those choices, together with the format of the image, to the output. The converter has to put
 * its default scheme into the struct beforehand, since both the usage text and the fields depend
 * on it. Resolution and profile have setters of their own for values that come from the source.
 */
#include "tools/tiff/to_tiff_options.h"

#include "base/files/misc_io.h"
#include "tools/command_line.h"

#include <cstdlib>
#include <unistd.h>

bool set_to_tiff_option(to_tiff_t &options, char letter, const std::string &value) {
    switch (letter) {
    case 'c':
        // The parser knows JBIG, but it is refused here, after the scheme has already been stored.
        if (!parse_compression(value, options.compression) || options.compression.scheme == COMPRESSION_JBIG)
            return false;
        // "zip" is parsed as the Adobe code. The switch in set_to_tiff_fields tests for
        // COMPRESSION_DEFLATE, so without this change a predictor such as that of "zip:2" would
        // not be written.
        if (options.compression.scheme == COMPRESSION_ADOBE_DEFLATE)
            options.compression.scheme = COMPRESSION_DEFLATE;
        return true;
    case 'r':
        // Text without a leading number gives 0, the same as no request.
        options.rowsperstrip = static_cast<std::uint32_t>(std::atoll(value.c_str()));
        return true;
    case 'R':
        options.dpi = std::atoi(value.c_str());
        return true;
    case 'X':
        options.xmp_file = value;
        return true;
    case 'o':
        options.outfile = value;
        return true;
    }
    return false;
}

ktl::unique_file open_to_tiff_input(int argc, char **argv, const char *kind, const char *missing,
                                    to_tiff_t &options) {
    // The scheme is copied before any option is read, so that "(the default)" names the
    // converter's default even after a "-c" has replaced it.
    auto usage = [&, scheme = options.compression.scheme](const char *why) {
        if (why)
            std::fprintf(stderr, "%s: %s\n", argv[0], why);
        std::fprintf(stderr, R"(%s

usage: %s2tiff [options] input.%s output.tif
where options are:
 -r #            rows in a strip
 -R #            resolution in dots per inch
 -X file         XMP packet
 -c jpeg[:opts]  compress with JPEG: a quality, r to keep RGB
 -c lzw[:#]      compress with LZW and a predictor
 -c zip[:#]      compress with Deflate and a predictor
 -c packbits     compress with PackBits%s
 -c g3[:opts]    compress with CCITT Group 3: 1d, 2d, fill
 -c g4           compress with CCITT Group 4
 -c none         write without compression%s
)",
                     TIFFGetVersion(), kind, kind, scheme == COMPRESSION_PACKBITS ? " (the default)" : "",
                     scheme == COMPRESSION_NONE ? " (the default)" : "");
        return nullptr;
    };
    if (argc < 2)
        return usage("Too few arguments");
    // "-o" is not in this list, because the output is the second file name here. A refused option
    // shows the usage without a reason.
    for (const auto &[letter, value] : ktl::scan_short_options(argc, argv, "c:r:R:X:", options.files))
        if (!set_to_tiff_option(options, letter, value))
            return usage(nullptr);
    if (options.files.size() > 2)
        return usage("Too many arguments");
    // One file name too few gets the converter's own message instead of the whole usage.
    if (options.files.size() < 2) {
        std::fprintf(stderr, "%s\n", missing);
        return nullptr;
    }
    // Only the input is opened; the output name stays in files[1] for the caller. A failed open
    // prints its reason and returns the null handle.
    ktl::unique_file in(tvk_fopen(options.files[0], "rb"));
    if (!in)
        print_open_error(options.files[0]);
    return in;
}

bool set_to_tiff_fields(TIFF *out, const to_tiff_t &options, const to_tiff_format_t &format) {
    const tiff_compression_t &compression = options.compression;
    int photometric = format.photometric;
    if (photometric == PHOTOMETRIC_RGB && compression.scheme == COMPRESSION_JPEG
        && compression.jpegcolormode == JPEGCOLORMODE_RGB)
        photometric = PHOTOMETRIC_YCBCR; // the library converts
    TIFFSetField(out, TIFFTAG_IMAGEWIDTH, format.width);
    TIFFSetField(out, TIFFTAG_IMAGELENGTH, format.length);
    TIFFSetField(out, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    TIFFSetField(out, TIFFTAG_SAMPLESPERPIXEL, format.spp);
    TIFFSetField(out, TIFFTAG_BITSPERSAMPLE, format.bits);
    TIFFSetField(out, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(out, TIFFTAG_PHOTOMETRIC, photometric);
    // Has to come before the switch: the library knows the fields of a codec, such as the JPEG
    // quality, only once that codec is chosen. The scheme must hold a value here.
    TIFFSetField(out, TIFFTAG_COMPRESSION, *compression.scheme);
    switch (*compression.scheme) {
    case COMPRESSION_CCITTFAX3:
        TIFFSetField(out, TIFFTAG_GROUP3OPTIONS, compression.g3opts.value_or(0));
        break;
    case COMPRESSION_LZW:
    case COMPRESSION_DEFLATE:
        // Without a predictor, or with 0, the codec keeps its own default.
        if (compression.predictor.value_or(0) != 0)
            TIFFSetField(out, TIFFTAG_PREDICTOR, *compression.predictor);
        break;
    case COMPRESSION_JPEG:
        TIFFSetField(out, TIFFTAG_JPEGQUALITY, compression.quality);
        TIFFSetField(out, TIFFTAG_JPEGCOLORMODE, compression.jpegcolormode);
        break;
    }
    // Comes after size, depth and compression, from which the library works out a default. An
    // image of 500 rows with single_strip gets one strip of 500; with "-r 16" the 16 is passed on
    // instead, and a 0 lets the library choose.
    TIFFSetField(out, TIFFTAG_ROWSPERSTRIP,
                 format.single_strip && options.rowsperstrip == 0
                     ? format.length
                     : TIFFDefaultStripSize(out, options.rowsperstrip));
    // Without "-R" the dpi is 0 and this sets nothing.
    set_to_tiff_resolution(out, options.dpi, options.dpi);
    return options.xmp_file.empty() || tiff_set_xmp(out, options.xmp_file);
}

void set_to_tiff_resolution(TIFF *out, double x, double y, int unit) {
    // Both values must be positive, or even the unit stays unset.
    if (x <= 0 || y <= 0)
        return;
    TIFFSetField(out, TIFFTAG_XRESOLUTION, x);
    TIFFSetField(out, TIFFTAG_YRESOLUTION, y);
    TIFFSetField(out, TIFFTAG_RESOLUTIONUNIT, unit);
}

void set_to_tiff_profile(TIFF *out, const std::string &icc_profile) {
    // The field takes a 32-bit count and then the bytes, hence the cast in a variadic call.
    if (!icc_profile.empty())
        TIFFSetField(out, TIFFTAG_ICCPROFILE, static_cast<std::uint32_t>(icc_profile.size()),
                     icc_profile.data());
}

void print_open_error(cstr path) {
    // Existence is tested first, since a missing file would fail the access test too.
    const char *why = !tvk_exists(path)             ? "Does not exist."
                      : tvk_access(path, R_OK) != 0 ? "No read access."
                                                    : "Can not open.";
    std::fprintf(stderr, "%s: %s\n", path.c_str(), why);
}
