/*
 * Turns an input into an open TIFF. openSrcImage probes the format; for a PDF, extract_pdf_image
 * first puts the page's image into the first temporary file, which is probed in turn. A format
 * with a converter then goes through it into the second temporary file, and other formats are left
 * to the TIFF library. For a PDF, make_upright finally writes a turned copy, if one is needed,
 * into the temporary file that is not the source. All steps share these two files, so they run
 * under one folder lock and in this order.
 */
#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "image/load/decoders.h"
#include "image/tiff_rows.h"
#include "image/turned_lines.h"
#include "image/tvk_img_check.h"
#include "tools/command_line.h"
#include "tools/readers/pdf_image.h"
#include "tools/tiff/foltif_run.h"
#include "tools/tiff/tif_copy.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <fcntl.h>

namespace {

int probe(cstr path) {
    int format = tvk_read_img_format(path);
    std::printf("foltif: image format %d %s >%s<\n", format, tvk_get_img_ext(format), path.c_str());
    return format;
}

// Puts the image of a PDF page into the first temporary file: a JPEG file as it is, other data as a TIFF.
// `place` gets the matrix that lays it on the page.
bool extract_pdf_image(const foltif_t &run, cstr pdf, std::optional<std::array<double, 6>> &place) {
    ktl::unique_fd file;
    tiff_ptr tiff;
    int open_error = 0;
    bool written = true;
    std::int64_t missing = 0; // samples that are still to come, in bytes
    auto create = [&](const pdf_image_t &info) {
        place = info.place;
        bool bitonal = info.colormode == 2 || info.colormode == 8;
        // Such data is written byte for byte, and openSrcImage learns its format by probing the
        // file. The other data gets its width, depth and colours from the TIFF tags set below.
        if (info.compression && !bitonal) {
            file.reset(tvk_open(run.tmp_image1, O_WRONLY | O_CREAT | O_TRUNC, 0666));
            // errno is kept at once, as later calls may change it before the message is printed.
            open_error = file ? 0 : errno;
            return;
        }
        tiff.reset(tvk_TIFFOpen(run.tmp_image1, "w"));
        open_error = tiff ? 0 : errno;
        if (!tiff)
            return;
        to_tiff_t options;
        // The scheme only describes the data. append writes raw strips, which the library stores
        // without encoding them.
        options.compression.scheme = info.compression ? COMPRESSION_CCITTFAX4 : COMPRESSION_NONE;
        to_tiff_format_t format{.width = info.width, .length = info.height, .single_strip = true};
        if (bitonal) {
            format.bits = 1;
            format.photometric = PHOTOMETRIC_MINISWHITE;
        } else if (info.colormode == 1) {
            format.spp = 3;
            format.photometric = PHOTOMETRIC_RGB;
        }
        written = set_to_tiff_fields(tiff.get(), options, format);
        // PDF units are 1/72 inch: 2480 pixels laid over 595.2 units give 2480 * 72 / 595.2 = 300
        // dots per inch. The test also prevents a division by zero.
        if (info.image_width() > 0 && info.image_height() > 0)
            set_to_tiff_resolution(tiff.get(), info.width * 72.0 / info.image_width(),
                                   info.height * 72.0 / info.image_height());
        // Only uncompressed data has a size known beforehand: 100 x 50 pixels of three bytes must
        // bring 15000 bytes. For compressed data `missing` starts at 0 and falls, so the last test
        // never holds it back.
        if (!info.compression)
            missing = TIFFStripSize(tiff.get());
    };
    // Each write stands before `&& written`, so a failed piece does not stop the later ones, but
    // its failure is kept. If opening failed, both handles are null and the bytes are dropped.
    auto append = [&](std::string_view bytes) {
        missing -= bytes.size();
        if (tiff)
            written = TIFFWriteRawStrip(tiff.get(), 0, const_cast<char *>(bytes.data()), bytes.size()) >= 0
                      && written;
        else if (file)
            written = ktl::write_all(file.get(), bytes) && written;
    };
    bool extracted = image_via_pdfimages(pdf, create, append);
    if (open_error) {
        std::printf("foltif: ERROR(%d:%s): Open tmp image: >%s<\n", open_error, std::strerror(open_error),
                    run.tmp_image1.c_str());
        return false;
    }
    // This also catches a PDF for which `create` was never called.
    if (!file && !tiff) {
        std::printf("foltif: ERROR: Open src image: >%s<\n", pdf.c_str());
        return false;
    }
    // The directory is written even after a failed strip, but `written` then stays false.
    written = (!tiff || TIFFWriteDirectory(tiff.get())) && written;
    bool whole = extracted && written && missing <= 0;
    if (!whole)
        std::printf("foltif: ERROR: Read src image: >%s<\n", pdf.c_str());
    return whole;
}

// Copies an image as its PDF page shows it. There is no copy when the page shows it as it is stored.
bool make_upright(const std::string &stored, const std::string &upright, const std::array<double, 6> &place) {
    const auto [a, b, c, d, x, y] = place; // to the right in the image is (a, b) on the page, and up (c, d)
    // A negative determinant means that the page shows the image as in a mirror.
    const bool mirrored = a * d < b * c;
    // The larger part of (a, b) decides, so a slight skew is ignored. With a = 0 and b = -200 the
    // image's right side points down the page, which is one quarter turn clockwise; b = 200 gives
    // three.
    int turns = std::abs(a) >= std::abs(b) ? (a < 0) * 2 : b < 0 ? 1 : 3;
    // No file is made here although the result is true. The caller tells the two successes apart
    // by whether `upright` exists.
    if (turns == 0 && !mirrored)
        return true;
    // Flipping top and bottom reverses the sense of a quarter turn, so 1 and 3 change places while
    // 0 and 2 stay. For a = -1, d = 1 a half turn read from the bottom up swaps just left and
    // right.
    if (mirrored) // its lines then come from the bottom up
        turns = (4 - turns) % 4;
    const decoded_t decoded = loadTiff(stored, ktl::stop_flag());
    const tiff_ptr in(tvk_TIFFOpen(stored, "r")), out(tvk_TIFFOpen(upright, "w"));
    if (!decoded.image || decoded.ends_early || !in || !out)
        return false;
    const auto [width, height] = turned_size(*decoded.image, turns);
    const int samples = decoded.image->imgBpp / 8, line = width * samples;
    const bool bitonal = tiff_value<std::uint16_t>(in.get(), TIFFTAG_BITSPERSAMPLE) == 1;
    to_tiff_t options;
    // The copy keeps the compression scheme of the stored image.
    options.compression = {.scheme = tiff_value<std::uint16_t>(in.get(), TIFFTAG_COMPRESSION),
                           .quality = fine_quality};
    bool written = set_to_tiff_fields(out.get(), options,
                                      {.width = std::uint32_t(width),
                                       .length = std::uint32_t(height),
                                       .spp = std::uint16_t(samples),
                                       .bits = std::uint16_t(bitonal ? 1 : 8),
                                       .photometric = std::uint16_t(bitonal        ? PHOTOMETRIC_MINISWHITE
                                                                    : samples == 1 ? PHOTOMETRIC_MINISBLACK
                                                                                   : PHOTOMETRIC_RGB),
                                       .single_strip = true});
    const float dots[] = {tiff_value<float>(in.get(), TIFFTAG_XRESOLUTION),
                          tiff_value<float>(in.get(), TIFFTAG_YRESOLUTION)};
    // An odd number of quarter turns swaps the axes: 200 dots across and 100 down become 100
    // across and 200 down.
    set_to_tiff_resolution(out.get(), dots[turns % 2], dots[1 - turns % 2],
                           tiff_value<std::uint16_t>(in.get(), TIFFTAG_RESOLUTIONUNIT));
    // Else JPEG data would lose colour, and only strips of whole 16 rows could be made of it.
    if (std::uint16_t across = 0, down = 0; TIFFGetField(in.get(), TIFFTAG_YCBCRSUBSAMPLING, &across, &down))
        TIFFSetField(out.get(), TIFFTAG_YCBCRSUBSAMPLING, across, down);
    std::uint32_t size = 0;
    if (void *profile = nullptr; TIFFGetField(in.get(), TIFFTAG_ICCPROFILE, &size, &profile))
        TIFFSetField(out.get(), TIFFTAG_ICCPROFILE, size, profile);
    constexpr int at_once = 64;
    // A bitonal line is packed with its last byte filled up, so 10 pixels take 2 bytes.
    std::vector<std::uint8_t> lines(std::size_t(line) * at_once), bits(bitonal ? (width + 7) / 8 : 0);
    for (int y = 0; written && y < height; y++) {
        const int row = y % at_once, count = std::min(at_once, height - (y - row));
        if (row == 0)
            get_turned_lines(*decoded.image, turns, mirrored ? height - y - count : y, count, lines.data());
        std::uint8_t *pixels = &lines[std::size_t(line) * (mirrored ? count - 1 - row : row)];
        if (bitonal)
            tvk_img_gray_to_bit(pixels, bits.data(), 0, width);
        written = TIFFWriteScanline(out.get(), bitonal ? bits.data() : pixels, std::uint32_t(y)) == 1;
    }
    return written && TIFFWriteDirectory(out.get());
}

// PDF has no row here, because openSrcImage looks up the format of the image taken out of it.
constexpr struct converter_t {
    int format;
    const char *kind;
    const char *name = nullptr; // null: the library opens the file itself, or fails to
    int (*main)(int argc, char **argv) = nullptr;
} converters[] = {
    {IMG_TYPE_NONE, "none"},
    {IMG_TYPE_PBM, "pnm p4 p5 p6", "ppm2tiff", main_ppm2tiff},
    {IMG_TYPE_PGM, "pnm p4 p5 p6", "ppm2tiff", main_ppm2tiff},
    {IMG_TYPE_PPM, "pnm p4 p5 p6", "ppm2tiff", main_ppm2tiff},
    {IMG_TYPE_JFIF, "jfif jfxx jpeg", "jpeg2tiff", main_jpeg2tiff},
    {IMG_TYPE_JFXX, "jfif jfxx jpeg", "jpeg2tiff", main_jpeg2tiff},
    {IMG_TYPE_JPEG, "jfif jfxx jpeg", "jpeg2tiff", main_jpeg2tiff},
    {IMG_TYPE_TIFF, "tiff"},
    {IMG_TYPE_BMP, "bmp", "bmp2tiff", main_bmp2tiff},
    {IMG_TYPE_TEST, "pnm test"},
    {IMG_TYPE_PBM_PLAIN, "pnm p1"},
    {IMG_TYPE_PGM_PLAIN, "pnm p2"},
    {IMG_TYPE_PPM_PLAIN, "pnm p3"},
    {IMG_TYPE_PNG, "png", "png2tiff", main_png2tiff},
};

// An unlisted format gets a converter without `kind` and `main`, so nothing is printed for it and
// the TIFF library is left to try the file.
converter_t find_converter(int format) {
    const auto *found = std::ranges::find(converters, format, &converter_t::format);
    return found != std::end(converters) ? *found : converter_t{format, nullptr};
}

} // namespace

tiff_ptr openSrcImage(foltif_t &run, cstr path) {
    std::string source = path.str();
    int format = probe(source);
    ktl::unique_fd turn;
    // Only these inputs use the temporary files. The rest are opened in place, without a lock.
    if (format == IMG_TYPE_PDF || find_converter(format).main) {
        create_folder_of(run.tmp_image2);
        // The temporary files have the same names in every run. Runs in one folder take turns, each until its
        // page is open.
        turn = ktl::lock_folder(tvk_split_path(run.tmp_image2));
        // Unlinking, unlike overwriting, leaves a page that is still open from an earlier call or
        // another run readable, as POSIX keeps the data until the file is closed. It also ensures
        // that a file found under these names later belongs to this page.
        tvk_unlink(run.tmp_image1);
        tvk_unlink(run.tmp_image2);
    }
    std::optional<std::array<double, 6>> place;
    if (format == IMG_TYPE_PDF) {
        if (!extract_pdf_image(run, path, place))
            return nullptr;
        source = run.tmp_image1;
        format = probe(source);
        if (format == IMG_TYPE_PDF) {
            std::printf("foltif: ERROR: Input image type pdf not supported: >%s<\n", path.c_str());
            return nullptr;
        }
    }
    converter_t converter = find_converter(format);
    if (converter.kind)
        std::printf("foltif: Image type %s\n", converter.kind);
    if (converter.main) {
        std::vector<std::string> words = {converter.name, source, run.tmp_image2};
        if (converter.main == main_jpeg2tiff && !run.xmp_file.empty())
            words.push_back(run.xmp_file);
        int status = ktl::call_main(converter.main, words);
        if (status == 2) // no such image at all
            throw exit_status{2};
        // The flow goes on with a missing file, on which make_upright or the final open fails, so
        // the caller gets null.
        if (status != 0)
            tvk_unlink(run.tmp_image2); // a part of a page is none
        source = run.tmp_image2;
    }
    if (place) {
        // A JPEG from a PDF has been converted into the second file, so the first is free again; a
        // TIFF from a PDF is still in the first, so the second is used.
        const std::string &upright = source == run.tmp_image1 ? run.tmp_image2 : run.tmp_image1;
        // Whatever is left under this name would be taken for a turned copy by the test below.
        tvk_unlink(upright);
        if (!make_upright(source, upright, *place)) {
            std::printf("foltif: ERROR: Turn src image: >%s<\n", path.c_str());
            return nullptr;
        }
        if (tvk_exists(upright))
            source = upright;
    }
    if (!tvk_exists(source))
        std::printf("foltif: file %s does not exist\n", source.c_str());
    // With the strips as they are in the file. (Without mapping, the library fails on small plain tiles.)
    tiff_ptr tiff(source.empty() ? nullptr : tvk_TIFFOpen(source, "rc"));
    std::printf("foltif: open src file %s return %p\n", source.c_str(), static_cast<void *>(tiff.get()));
    return tiff;
}
