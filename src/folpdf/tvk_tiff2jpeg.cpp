/*
 * Reads a TIFF image row by row and compresses each row into a JPEG file, holding one row at a
 * time. convert does the work for both public functions, which differ in whether an unreadable row
 * ends the conversion. The target is committed only after the last row and the end of the JPEG
 * stream are written, so every earlier return leaves it uncommitted.
 */
#include "folpdf/tvk_tiff2jpeg.h"

#include "base/files/atomic_file.h"
#include "image/tiff_rows.h"
#include "image/tvk_img_check.h"

#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>
#include <memory>

namespace {

// libjpeg reports errors by a call that must not return. Each of its calls therefore stands in a function of
// its own that holds only plain data, and jumps back there.
struct jpeg_writer {
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    std::jmp_buf failed;

    jpeg_writer() {
        jpeg.err = jpeg_std_error(&errors);
        // The error handler finds its way back through this pointer, which is why the writer must
        // not be copied. jpeg_create_compress clears the structure but keeps `err` and
        // `client_data`.
        jpeg.client_data = this;
        errors.error_exit = [](j_common_ptr common) {
            common->err->output_message(common);
            std::longjmp(static_cast<jpeg_writer *>(common->client_data)->failed, 1);
        };
    }
    // Also works when start never ran: the structure is zeroed, and libjpeg then finds nothing to
    // free.
    ~jpeg_writer() { jpeg_destroy_compress(&jpeg); }
    jpeg_writer(const jpeg_writer &) = delete;

    bool start(std::FILE *out, unsigned width, unsigned height, int channels, int x_density, int y_density,
               bool subsampled) {
        // Every method sets the jump target anew, because one set by a method that has returned
        // must not be used.
        if (setjmp(failed))
            return false;
        jpeg_create_compress(&jpeg);
        jpeg_stdio_dest(&jpeg, out);
        jpeg.image_width = width;
        jpeg.image_height = height;
        jpeg.input_components = channels;
        jpeg.in_color_space = channels == 3 ? JCS_RGB : JCS_GRAYSCALE;
        // Needs the input colour space, and sets quality and sampling itself; so it comes after
        // the former and before changes to the latter.
        jpeg_set_defaults(&jpeg);
        jpeg_set_quality(&jpeg, 95, TRUE);
        // By default colour is stored at half resolution in both directions. A factor of 1 for
        // brightness puts all components at full resolution.
        if (!subsampled)
            jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;
        // Unless both are known, libjpeg's default of 1 by 1 stays.
        if (x_density > 0 && y_density > 0) {
            jpeg.X_density = static_cast<UINT16>(x_density);
            jpeg.Y_density = static_cast<UINT16>(y_density);
        }
        jpeg_start_compress(&jpeg, TRUE);
        return true;
    }
    bool write(JSAMPROW row) {
        if (setjmp(failed))
            return false;
        return jpeg_write_scanlines(&jpeg, &row, 1) == 1;
    }
    bool finish() {
        if (setjmp(failed))
            return false;
        // libjpeg reports an error here when fewer rows came than the height announced.
        jpeg_finish_compress(&jpeg);
        return true;
    }
};

bool convert(cstr src, cstr dst, bool whole_only) {
    tiff_ptr tiff(tvk_TIFFOpen(src, "r"));
    if (!tiff) {
        std::fprintf(stderr, "file open error >%s<\n", src.c_str());
        return false;
    }
    auto density = [&](std::uint32_t tag) {
        return static_cast<int>(std::lround(tiff_value<float>(tiff.get(), tag)));
    };
    // Other images than YCbCr count as not subsampled, so their colour keeps full resolution.
    // Factors of 2 and 2 give 4, and the JPEG is subsampled too.
    std::uint16_t across = 1, down = 1;
    if (tiff_value<std::uint16_t>(tiff.get(), TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_YCBCR)
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_YCBCRSUBSAMPLING, &across, &down);
    int depth = tiff_value<std::uint16_t>(tiff.get(), TIFFTAG_BITSPERSAMPLE)
                * tiff_value<std::uint16_t>(tiff.get(), TIFFTAG_SAMPLESPERPIXEL);
    // Only a message: any depth other than 24 goes on as grey with one channel.
    if (depth != 24 && depth != 8)
        std::printf("tiff2jpeg: ERROR Colorspace  %d\n", depth);
    int channels = depth == 24 ? 3 : 1;

    atomic_file out(dst);
    if (!out.stream()) {
        std::fprintf(stderr, "cannot open %s\n", dst.c_str());
        return false;
    }
    tiff_rows rows(tiff.get(), channels);
    // Declared after the file, so it is destroyed first, while the stream is still open.
    jpeg_writer writer;
    if (!writer.start(out.stream(), rows.width, rows.height, channels, density(TIFFTAG_XRESOLUTION),
                      density(TIFFTAG_YRESOLUTION), across * down > 1))
        return false;
    auto row = std::make_unique<std::uint8_t[]>(std::size_t{rows.width} * channels);
    for (std::uint32_t y = 0; y < rows.height; y++) {
        bool read = rows.next(row.get());
        // When gaps are allowed, the row is written even if reading failed, because the number of
        // rows has to match the height.
        if ((!read && whole_only) || !writer.write(row.get()))
            return false;
    }
    return writer.finish() && !out.commit(false);
}

} // namespace

int tvk_tiff2jpeg(cstr src, cstr dst) {
    return convert(src, dst, false) ? 0 : 1;
}

bool ktl::tiff2jpeg_whole(cstr src, cstr dst) {
    return convert(src, dst, true);
}
