/*
 * Wraps a JPEG file in a TIFF file without decoding its pixels. libjpeg first reads the header,
 * whose size, colour coding and density become the TIFF tags; then the JPEG file goes byte for
 * byte into one strip. read_header has to come before copy_data, because it finds the offset from
 * which copy_data looks for the end marker. A tag that libtiff refuses is counted and shown in the
 * last message, while a failed copy gives the result 1.
 */
#include "base/file_io.h"
#include "base/misc_io.h"
#include "image/tvk_img_check.h"
#include "tools/to_tiff.h"
#include "tools/to_tiff_options.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <jpeglib.h>

namespace {

struct jpeg_header {
    std::uint32_t width = 0;
    std::uint32_t length = 0;
    J_COLOR_SPACE coded = JCS_UNKNOWN;
    J_COLOR_SPACE decoded = JCS_UNKNOWN;
    int horizontal = 1; // samples of the first component
    int vertical = 1;
    // With 0 the two densities give no more than the shape of a pixel, so no resolution is
    // written.
    int density_unit = 0; // 1 inch, 2 centimetre
    int x_density = 0;
    int y_density = 0;
    long end = 0; // where the first scan's data starts
};

struct jpeg_errors {
    jpeg_error_mgr manager; // first, so that the library's pointer to it leads here
    std::jmp_buf give_up;
};

// libjpeg requires that this handler does not return. The cast from the manager to jpeg_errors
// holds as long as manager stays the first member.
void error_exit(j_common_ptr decoder) {
    auto *errors = reinterpret_cast<jpeg_errors *>(decoder->err);
    std::printf("jpeg2tiff: ERROR %d error_exit\n", errors->manager.msg_code);
    std::longjmp(errors->give_up, 1);
}

// The library jumps out of here: nothing in this function may need a destructor.
bool read_header(std::FILE *in, jpeg_header &header) {
    jpeg_decompress_struct decoder;
    jpeg_errors errors;
    decoder.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = error_exit;
    // setjmp gives 0 when it is called and 1 after error_exit has jumped back. It has to stand
    // before the first library call that can fail, or the jump would have no valid target.
    if (setjmp(errors.give_up)) {
        std::printf("jpeg2tiff: ERROR %d:%d jpeg_read_header\n", 1, 0);
        jpeg_destroy_decompress(&decoder);
        return false;
    }
    jpeg_create_decompress(&decoder);
    jpeg_stdio_src(&decoder, in);
    // TRUE makes a file with tables but no image an error, which ends in the branch above.
    jpeg_read_header(&decoder, TRUE);
    header.width = decoder.image_width;
    header.length = decoder.image_height;
    header.coded = decoder.jpeg_color_space;
    // This is the library's default output space: RGB for an image coded as YCbCr, CMYK for one
    // coded as CMYK or YCCK. main_jpeg2tiff refuses the latter by this value.
    header.decoded = decoder.out_color_space;
    header.horizontal = decoder.comp_info[0].h_samp_factor;
    header.vertical = decoder.comp_info[0].v_samp_factor;
    header.density_unit = decoder.saw_JFIF_marker ? decoder.density_unit : 0;
    header.x_density = decoder.X_density;
    header.y_density = decoder.Y_density;
    // The library reads ahead, so the file position lies behind the point it has parsed to. With
    // 4096 bytes read and 3500 still in the buffer, the scan's data starts at 596.
    header.end = std::ftell(in) - static_cast<long>(decoder.src->bytes_in_buffer);
    jpeg_destroy_decompress(&decoder);
    return true;
}

// Copies the file into the image's only strip. False when it cannot be read or written, or lacks the marker
// that ends a JPEG image: decoders fill a cut page with grey and go on.
bool copy_data(std::FILE *in, TIFF *out, long scan, long &count) {
    std::vector<char> block(1 << 16);
    char last = 0; // byte of the block before
    bool ended = false;
    std::rewind(in);
    // fread gives 0 at the end of the file and on an error alike, which is why ferror is asked
    // after the loop. Until the loop's step, count is the file offset of the current block.
    for (std::size_t size; (size = std::fread(block.data(), 1, block.size(), in)) > 0; count += size) {
        if (TIFFWriteRawStrip(out, 0, block.data(), size) < 0)
            return false;
        std::string_view data(block.data(), size);
        // The search starts at the scan's data, since a thumbnail within the header can have an
        // end marker of its own.
        if (count + static_cast<long>(size) > scan) {
            // With scan at 600, the first block loses 600 bytes and the next, at count 65536,
            // loses none. The condition above guarantees that at least one byte is left for
            // data[0] and back().
            data.remove_prefix(std::max(scan - count, 0L));
            // The marker's two bytes may fall into different blocks: last then holds the ff and
            // data[0] the d9.
            ended = ended || (last == '\xff' && data[0] == '\xd9') || data.find("\xff\xd9") != data.npos;
            last = data.back();
        }
    }
    return ended && !std::ferror(in);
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
    jpeg_header header;
    if (!read_header(in.get(), header))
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
    // Each value is passed by value, so an array arrives as the pointer that libtiff expects. The
    // order of the calls matters: libtiff knows JPEGQUALITY and JPEGCOLORMODE only after
    // COMPRESSION has chosen the JPEG codec.
    auto set = [&](std::uint32_t tag, auto... value) { failed += !TIFFSetField(out.get(), tag, value...); };
    set(TIFFTAG_IMAGEWIDTH, header.width);
    set(TIFFTAG_IMAGELENGTH, header.length);
    set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    set(TIFFTAG_ROWSPERSTRIP, header.length);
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
    // Pairs of black and white for Y, Cb and Cr: brightness uses the full 0 to 255, and both
    // colour differences have their zero at 128.
    static constexpr float ycbcr_range[] = {0, 255, 128, 255, 128, 255}; // not the one that TIFF assumes
    if (!grey && header.coded != JCS_RGB)
        set(TIFFTAG_REFERENCEBLACKWHITE, ycbcr_range);
    if (header.density_unit)
        set_to_tiff_resolution(out.get(), header.x_density, header.y_density,
                               header.density_unit == 1 ? RESUNIT_INCH : RESUNIT_CENTIMETER);
    if (argc > 3)
        failed += !tiff_set_xmp(out.get(), argv[3]);
    long count = 0;
    if (!copy_data(in.get(), out.get(), header.end, count) || !TIFFWriteDirectory(out.get())) {
        std::printf("jpeg2tiff: ERROR copy %s->%s\n", infile, outfile);
        return 1;
    }
    std::printf("jpeg2tiff: INFO(%d) write %ld bytes %s->%s\n", failed, count, infile, outfile);
    return 0;
}
