/*
 * Decodes JPEG, PNM, PNG, TIFF and BMP files into images of 8-bit grey or 24-bit colour. A loader
 * reads the header, refuses what it cannot handle and hands read_rows() a function that delivers
 * one row; read_rows() checks the size, creates the image, calls that function from the top row
 * down and looks at the stop flag after each row. The functions read their streams in sequence, so
 * rows cannot be skipped or asked for twice. A failed or stopped load returns no image, not a
 * partial one. JPEG alone can be decoded at a reduced size.
 */
#include "image/load/decoders.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "image/png_reader.h"
#include "image/tiff_rows.h"
#include "image/tvk_bmp.h"
#include "image/tvk_img_check.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <functional>
#include <jpeglib.h>
#include <png.h>

#include <jerror.h> // needs the types of jpeglib.h

// Limits the area as well as the sides: 200,000 by 6,000 is just allowed, 40,000 by 40,000 is not.
// The sides are checked first and the numbers have 64 bits, so the product cannot overflow.
bool is_page_size(std::int64_t width, std::int64_t height) {
    constexpr std::int64_t longest_side = 200'000, most_pixels = 1'200'000'000;
    return width > 0 && height > 0 && width <= longest_side && height <= longest_side
           && width * height <= most_pixels;
}

namespace {

using byte = std::uint8_t;
using color = std::array<byte, 3>;
using row_reader = std::function<bool(byte *row, int y)>;

decoded_t failure(int error) {
    return {.error = error};
}

// A new image, filled from the top. A row that cannot be read gives `damaged`.
decoded_t read_rows(std::int64_t width, std::int64_t height, int typ, int align, const ktl::stop_flag &stop,
                    int damaged, const row_reader &read) {
    // A size out of range and a lack of memory end in the same error, as nothing is allocated in
    // either case.
    auto image = is_page_size(width, height)
                     ? tvk_img_new(int(width), int(height), typ == IMG_TYP_GREY ? 8 : 24, align, typ)
                     : nullptr;
    if (!image)
        return failure(TVK_IMG_LOAD_ERR_MEMORY);
    for (int y = 0; y < height; y++) {
        if (!read(&image->imgMemory[y * image->imgBpl], y))
            return failure(damaged);
        // Asked once a row, so a load that is no longer wanted ends without decoding the rest.
        if (stop.is_set())
            return failure(TVK_IMG_LOAD_ERR_STOPPED);
    }
    return {image, TVK_IMG_LOAD_OK, int(width), int(height)};
}

// In place: the row begins with one index a pixel. Those beyond the palette take its last colour.
void expand_palette(byte *row, int width, const std::vector<color> &palette) {
    // Goes from right to left because pixel x is read from byte x but written to bytes 3x to 3x+2.
    // From the left, pixel 0 would overwrite the indexes of pixels 1 and 2. The palette must not
    // be empty, or size() - 1 would wrap around; with 16 colours, index 200 takes number 15.
    for (int x = width - 1; x >= 0; x--)
        std::ranges::copy(palette[std::min<std::size_t>(row[x], palette.size() - 1)], row + 3 * x);
}

// The plain mean, rounded down: 10, 20 and 40 give 23. The sum is an int, so it does not overflow.
byte grey_of(const color &rgb) {
    return byte((rgb[0] + rgb[1] + rgb[2]) / 3);
}

// libjpeg reports errors by jumping back to setjmp, past every destructor in between.
struct jpeg_decoder {
    // The struct hands libjpeg pointers to itself and to its members, so it must stay where it was
    // built and not be copied. It starts zeroed, which lets the destructor run even if creating
    // the decompressor failed.
    jpeg_decompress_struct info{};
    jpeg_error_mgr errors{};
    std::jmp_buf way_out;
    void (*warn)(j_common_ptr, int) = nullptr;
    bool ends_early = false;

    jpeg_decoder() {
        info.err = jpeg_std_error(&errors);
        // Set before jpeg_create_decompress(), which clears the struct but keeps the error manager
        // and this pointer. The handlers find their decoder through it.
        info.client_data = this;
        errors.output_message = [](j_common_ptr common) {
            LogPrint(1, "jpegDecomp: %s\n", message(common).c_str());
        };
        // libjpeg does not expect this handler to return. The text logged here is destroyed at the
        // end of its statement, before the jump, which would skip its destructor.
        errors.error_exit = [](j_common_ptr common) {
            LogPrint(1, "jpegDecomp: error_exit %s\n", message(common).c_str());
            std::longjmp(static_cast<jpeg_decoder *>(common->client_data)->way_out, 1);
        };
        // The library's own handler is kept and still called, so its counting and printing of
        // warnings go on as before.
        warn = errors.emit_message;
        errors.emit_message = [](j_common_ptr common, int level) {
            auto &decoder = *static_cast<jpeg_decoder *>(common->client_data);
            const int code = common->err->msg_code;
            // Negative levels are warnings. These two codes mean that the data stopped too soon;
            // libjpeg then fills up the rest and goes on, so the image is delivered and only
            // marked.
            decoder.ends_early |= level < 0 && (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER);
            decoder.warn(common, level);
        };
    }
    ~jpeg_decoder() { jpeg_destroy_decompress(&info); }

    // `calls` must hold plain data only.
    template <class F>
    bool guarded(F calls) {
        // Returns 0 when the place is set and 1 after a jump from error_exit. The place is valid
        // only until this function returns, so each group of libjpeg calls that can fail needs its
        // own guarded().
        if (setjmp(way_out))
            return false;
        calls();
        return true;
    }

    static std::string message(j_common_ptr common) {
        char text[JMSG_LENGTH_MAX];
        common->err->format_message(common, text);
        return text;
    }
};

decoded_t read_plain_bitmap(std::FILE *stream, unsigned width, unsigned height, const ktl::stop_flag &stop) {
    return read_rows(width, height, IMG_TYP_GREY, 4, stop, 0, [&](byte *row, int) {
        std::fill_n(row, width, 255); // what a short file lacks
        int c = 0;
        // Digits may be separated or not, as whatever is neither 0 nor 1 is passed over: "1 0 1"
        // and "101" both give black, white, black. After the end of the file the remaining pixels
        // and rows stay white, so this reader does not fail.
        for (unsigned x = 0; x < width && (c = ::getc_unlocked(stream)) != EOF;)
            if (c == '0' || c == '1')
                row[x++] = c == '1' ? 0 : 255;
        return true;
    });
}

decoded_t read_raw_pnm(std::FILE *stream, unsigned width, unsigned height, int typ,
                       const ktl::stop_flag &stop) {
    unsigned max = 0;
    // The largest value becomes a divisor below, so 0 must not pass. Beyond 65535 a sample would
    // not fit into two bytes.
    if (!tvk_pnm_get_gray(stream, max) || max == 0 || max > 65535)
        return {};
    std::size_t samples = std::size_t(width) * (typ == IMG_TYP_GREY ? 1 : 3);
    std::vector<byte> wide;
    return read_rows(width, height, typ, typ == IMG_TYP_GREY ? 4 : 3, stop, 0, [&](byte *row, int) {
        // Samples that already run to 255 go straight into the image.
        if (max == 255)
            return std::fread(row, samples, 1, stream) == 1;
        wide.resize(max > 255 ? 2 * samples : samples);
        if (std::fread(wide.data(), wide.size(), 1, stream) != 1)
            return false;
        // Two-byte samples have the high byte first. With a maximum of 1023 the bytes 2 and 0 make
        // 512, which becomes 512 * 255 / 1023 = 127. Samples above the maximum are cut to it, or
        // they would wrap around in a byte.
        for (std::size_t i = 0; i < samples; i++)
            row[i] = byte(std::min<unsigned>(max > 255 ? wide[2 * i] << 8 | wide[2 * i + 1] : wide[i], max)
                          * 255 / max);
        return true;
    });
}

// Of one or two bits a pixel; the higher bit decides between black and white.
decoded_t read_bilevel_tiff(TIFF *tiff, const tiff_rows &size, int bits, const ktl::stop_flag &stop) {
    // Without the tag, and for anything but MINISBLACK, a set bit is black.
    const auto photometric = tiff_value<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    const byte set = photometric == PHOTOMETRIC_MINISBLACK ? 255 : 0, clear = 255 - set;
    // The second size covers the loop for two bits, should the library name a shorter line: 10
    // pixels need bytes 0 to 2, and 10 / 4 + 1 is 3.
    std::vector<byte> line(std::max<std::size_t>(TIFFScanlineSize(tiff), size.width / 4 + 1));
    return read_rows(size.width, size.height, IMG_TYP_GREY, 4, stop, TVK_IMG_LOAD_ERR_CORRUPT_TIFF,
                     [&](byte *row, int y) {
                         if (TIFFReadScanline(tiff, line.data(), y) < 0)
                             return false;
                         // For two bits the mask picks the upper bit of each pair. Pixel 5 lies in
                         // byte 1 under 0x80 >> 2 = 0x20, so the values 2 and 3 count as set, 0
                         // and 1 as clear.
                         if (bits == 1)
                             tvk_img_bit_to_gray(line.data(), row, set, clear, int(size.width));
                         else
                             for (std::uint32_t x = 0; x < size.width; x++)
                                 row[x] = line[x / 4] & 0x80 >> x % 4 * 2 ? set : clear;
                         return true;
                     });
}

// Of JPEG data that ends early the library tells in words only.
int log_tiff_message(TIFF *, void *ends_early, const char *module, const char *format, va_list arguments) {
    const std::string text = ktl::vformat(format, arguments);
    LogPrint(1, "loadTiff: %s: %s\n", module ? module : "", text.c_str());
    // The pointer is null when the handler serves errors, so only a warning can set the mark.
    if (ends_early && ::strcasestr(text.c_str(), "premature end"))
        *static_cast<bool *>(ends_early) = true;
    return 1; // handled
}

decoded_t read_tiff(TIFF *tiff, const ktl::stop_flag &stop) {
    const auto bits = tiff_value<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE),
               samples = tiff_value<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL);
    // These tables belong to the open TIFF and are not freed here. They must be used before the
    // file is closed.
    std::uint16_t *red = nullptr, *green = nullptr, *blue = nullptr;
    const int bpp = bits * samples;
    const bool has_palette =
        (bpp <= 2 || bpp == 8) && TIFFGetField(tiff, TIFFTAG_COLORMAP, &red, &green, &blue);
    const int typ = has_palette ? IMG_TYP_FROM_PALETTE : samples > 2 ? IMG_TYP_RGB : IMG_TYP_GREY;
    tiff_rows rows(tiff, typ == IMG_TYP_GREY ? 1 : 3);
    LogPrint(1, "loadTiff: bpp=%d bps=%d spp=%d w=%u h=%u\n", bpp, bits, samples, rows.width, rows.height);
    if (!is_page_size(rows.width, rows.height))
        return failure(TVK_IMG_LOAD_ERR_MEMORY);
    // Such images are read by scanline, which libtiff refuses for tiled files.
    if (bpp == 1 && TIFFIsTiled(tiff))
        return failure(TVK_IMG_LOAD_ERR_LOAD);
    // A palette keeps even one-bit images away from here, since their two colours need not be
    // black and white.
    if (samples == 1 && bits <= 2 && !has_palette)
        return read_bilevel_tiff(tiff, rows, bits, stop);
    if (bits != 8 && bits != 16 && !has_palette) {
        LogPrint(1, "loadTiff: ERROR unknown bpp %d\n", bpp);
        return {};
    }
    decoded_t result =
        read_rows(rows.width, rows.height, typ, typ == IMG_TYP_GREY ? 4 : 3, stop,
                  TVK_IMG_LOAD_ERR_CORRUPT_TIFF, [&](byte *row, int) { return rows.next(row); });
    // The pixels are expanded already; the palette is passed on beside them as 0xRRGGBB. TIFF
    // stores 16 bits a colour, and dividing by 257 takes 65535 to 255 exactly.
    if (result.image && has_palette)
        for (int i = 0; i < 1 << bpp; i++)
            result.image->rgb.push_back(red[i] / 257 << 16 | green[i] / 257 << 8 | blue[i] / 257);
    return result;
}

} // namespace

decoded_t jpegDecomp(std::FILE *stream, const ktl::stop_flag &stop, int least_width) {
    jpeg_decoder jpeg;
    jpeg_decompress_struct &info = jpeg.info;
    // Creating the decompressor belongs inside the guard too, as it can already report an error.
    // The lambda holds references only, so a jump skips no destructor.
    if (!jpeg.guarded([&] {
            jpeg_create_decompress(&info);
            jpeg_stdio_src(&info, stream);
            jpeg_read_header(&info, TRUE);
        }))
        return failure(TVK_IMG_LOAD_ERR_CORRUPT_JPEG);
    // libjpeg proposes the output format from the header. What it leaves in another space, such as
    // CMYK, is refused.
    if (info.out_color_space != JCS_GRAYSCALE && info.out_color_space != JCS_RGB) {
        LogPrint(1, "JpegDecomp: unknown colorspace %d\n", info.jpeg_color_space);
        LogPrint(1, "JpegDecomp: out_colorspace %d\n", info.out_color_space);
        return {};
    }
    if (!is_page_size(info.image_width, info.image_height))
        return failure(TVK_IMG_LOAD_ERR_MEMORY);
    info.scale_num = info.scale_denom = 1;
    // Halves the size as long as the result is still wide enough, down to an eighth. For a width
    // of 5000 and a least width of 1000 it takes 2500 and 1250 but not 625, so the scale is 1/4. A
    // least width of 0 keeps the full size.
    while (least_width > 0 && info.scale_denom < 8
           && int(info.image_width / info.scale_denom / 2) >= least_width)
        info.scale_denom *= 2;
    if (!jpeg.guarded([&] { jpeg_start_decompress(&info); }))
        return failure(TVK_IMG_LOAD_ERR_CORRUPT_JPEG);
    decoded_t result = read_rows(
        info.output_width, info.output_height, info.out_color_space == JCS_RGB ? IMG_TYP_RGB : IMG_TYP_GREY,
        4, stop, TVK_IMG_LOAD_ERR_CORRUPT_JPEG,
        [&](byte *row, int) { return jpeg.guarded([&] { jpeg_read_scanlines(&info, &row, 1); }); });
    if (result.image) {
        result.image->imgXDpi = info.X_density;
        result.image->imgYDpi = info.Y_density;
        // read_rows() reported the reduced size. Callers need that of the whole image, to which
        // the zoom and the resolution refer.
        result.width = int(info.image_width);
        result.height = int(info.image_height);
        // Read after the last row, as the warnings arrive while rows are decoded.
        result.ends_early = jpeg.ends_early;
    }
    return result;
}

decoded_t loadPnm(std::FILE *stream, const ktl::stop_flag &stop) {
    std::optional<std::string> magic = tvk_pnm_get_word(stream);
    if (!magic) {
        LogPrint(1, "loadPnm exit error get image type\n");
        return failure(TVK_IMG_LOAD_ERR_PNM_HEAD);
    }
    unsigned width = 0, height = 0;
    if (!tvk_pnm_get_x_y(stream, width, height)) {
        LogPrint(1, "loadPnm exit error get image size\n");
        return failure(TVK_IMG_LOAD_ERR_PNM_SIZE);
    }
    std::vector<byte> bits;
    // The second character of the magic word selects the format; a word that is too short falls to
    // the default, as do the text formats 2 and 3.
    switch (magic->size() > 1 ? (*magic)[1] : 0) {
    case '1':
        return read_plain_bitmap(stream, width, height, stop);
    case '4':
        return read_rows(width, height, IMG_TYP_GREY, 4, stop, 0, [&](byte *row, int) {
            // Each row fills whole bytes, so 10 pixels take 2. A set bit is black.
            bits.resize((width + 7) / 8);
            if (std::fread(bits.data(), bits.size(), 1, stream) != 1)
                return false;
            tvk_img_bit_to_gray(bits.data(), row, 0, 255, int(width));
            return true;
        });
    case '5':
        return read_raw_pnm(stream, width, height, IMG_TYP_GREY, stop);
    case '6':
        return read_raw_pnm(stream, width, height, IMG_TYP_RGB, stop);
    case 'T':
        return read_rows(width, height, IMG_TYP_GREY, 1, stop, 0, [&](byte *row, int) {
            // fread() tells how many bytes came, and the rest of the row turns white. A file that
            // is too short therefore ends in white rows instead of an error.
            std::fill(row + std::fread(row, 1, width, stream), row + width, 255);
            return true;
        });
    default:
        return {};
    }
}

decoded_t loadPng(std::FILE *stream, const ktl::stop_flag &stop) {
    png_reader png(stream);
    if (!png.ok())
        return failure(TVK_IMG_LOAD_ERR_LOAD);
    const bool has_palette = png.color_type == PNG_COLOR_TYPE_PALETTE;
    // Images with an alpha channel are refused, and palettes of two or four bits.
    if (png.color_type & PNG_COLOR_MASK_ALPHA || (has_palette && png.file_bits != 1 && png.file_bits != 8)) {
        LogPrint(1, "loadPng: PNG_COLOR_TYPE Unknown/Not supported %d\n", png.color_type);
        return {};
    }
    // expand_palette() relies on at least one colour.
    if (has_palette && png.palette.empty())
        return failure(TVK_IMG_LOAD_ERR_MEMORY);
    const int width = int(png.width);
    std::vector<byte> bits(png.bits == 1 ? png.row_size : 0);
    // An image of one bit becomes grey even if its palette has colours; pure red turns into 85.
    const bool is_grey = png.color_type == PNG_COLOR_TYPE_GRAY || png.bits == 1;
    return read_rows(width, png.height, is_grey ? IMG_TYP_GREY : IMG_TYP_RGB, 4, stop, TVK_IMG_LOAD_ERR_LOAD,
                     [&](byte *row, int) {
                         // One-bit rows need a buffer of their own, as they are unpacked into the
                         // image. The others are read in place, palette indexes included, since a
                         // row of three bytes a pixel has room for them.
                         if (!png.read_row(png.bits == 1 ? bits.data() : row))
                             return false;
                         if (png.bits == 1)
                             tvk_img_bit_to_gray(bits.data(), row, grey_of(png.palette[1]),
                                                 grey_of(png.palette[0]), width);
                         else if (has_palette)
                             expand_palette(row, width, png.palette);
                         return true;
                     });
}

decoded_t loadTiff(cstr file, const ktl::stop_flag &stop) {
    // Declared before the options and the TIFF, so that it outlives both; the warning handler
    // writes to it through a pointer.
    bool ends_early = false;
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), log_tiff_message, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), log_tiff_message, &ends_early);
    auto open = [&](const char *mode) { return tiff_ptr(tvk_TIFFOpen(file, mode, options.get())); };
    tiff_ptr tiff = open("rm");          // not mapped: a file that shrinks would end the program
    if (tiff && TIFFIsTiled(tiff.get())) // but the library refuses small raw tiles unless it is
        tiff = open("r");
    if (!tiff) {
        LogPrint(1, "loadTiff: ERROR open ->%s<\n", file.c_str());
        return {};
    }
    decoded_t result = read_tiff(tiff.get(), stop);
    if (!result.image) {
        LogPrint(1, "loadTiff: ERROR read tiff %d\n", result.error);
        return result;
    }
    // The limits come before the conversion because a float beyond the range of int has no defined
    // result. A value that is not a number fails them too, and the image keeps the resolution it
    // had.
    for (auto [tag, dpi] : {std::pair{TIFFTAG_XRESOLUTION, &result.image->imgXDpi},
                            {TIFFTAG_YRESOLUTION, &result.image->imgYDpi}})
        if (float stored = 0; TIFFGetField(tiff.get(), tag, &stored) && stored >= 0 && stored < 1e6)
            *dpi = int(stored);
    // Copied only now, since the warnings come up while the rows are read.
    result.ends_early = ends_early;
    return result;
}

decoded_t loadBmp(cstr file, const ktl::stop_flag &stop) {
    auto bmp = tvk_bmp_open_file(file, BMP_READ);
    if (!bmp) {
        LogPrint(1, "loadBmp: ERROR open >%s<\n", file.c_str());
        return failure(TVK_IMG_LOAD_ERR_OPEN);
    }
    const tvk_bmp_info_header_t &header = bmp->bmih;
    const int bits = header.biBitCount, width = header.biWidth;
    if (header.biSize == 0)
        return failure(TVK_IMG_LOAD_ERR_LOAD);
    LogPrint(1, "loadBmp: biBitCount=%d compr=%u biClrUsed=%u >%s<\n", bits, header.biCompression,
             header.biClrUsed, file.c_str());
    if (header.biCompression != 0) {
        LogPrint(1, "loadBmp: ERROR comp. unsuported format\n");
        return failure(TVK_IMG_LOAD_ERR_FORMAT);
    }
    if (bits != 1 && bits != 8 && bits != 24) {
        LogPrint(1, "loadBmp: ERROR unknown bpp %d\n", bits);
        return {};
    }
    std::vector<color> palette;
    for (const tvk_bmp_rgb_quad_t &entry : bmp->coltab)
        palette.push_back({entry.rgbRed, entry.rgbGreen, entry.rgbBlue});
    const int typ = bits == 24                      ? IMG_TYP_RGB
                    : bits == 8 && !palette.empty() ? IMG_TYP_FROM_PALETTE
                                                    : IMG_TYP_GREY;
    // Serves one-bit images without colours: index 0 is white and 1 is black.
    if (palette.empty())
        palette = {{255, 255, 255}, {0, 0, 0}};
    std::vector<byte> line;
    return read_rows(
        width, header.biHeight, typ, 4, stop, TVK_IMG_LOAD_ERR_CORRUPT_BMP, [&](byte *row, int y) {
            line.resize(bmp->linesize);
            // Rows of 8 and 24 bits go straight into the image and are converted in place; only
            // one-bit rows pass through the buffer.
            if (!tvk_bmp_read_line(*bmp, bits == 1 ? line.data() : row, y))
                return false;
            if (bits == 1)
                tvk_img_bit_to_gray(line.data(), row, grey_of(palette[1]), grey_of(palette[0]), width);
            else if (bits == 24)
                tvk_img_bgr_to_rgb(row, width);
            else if (typ == IMG_TYP_FROM_PALETTE)
                expand_palette(row, width, palette);
            return true;
        });
}
