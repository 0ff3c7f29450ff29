/*
 * Adds a page of a TIFF file to the PDF document in the cheapest way that its pixels and coding
 * allow. JPEG data goes on as a JPEG file, if possible without being coded anew. Pixels that PDF
 * has no name for are decoded to plain samples of 8 bits. Of the rest, data that PDF can hold is
 * copied strip by strip straight from the file, and anything else is first rewritten as one
 * deflate strip and then copied. Each way reports missing data with false, by which time the page
 * may already have been begun.
 */
#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "folpdf/tvk_tiff2jpeg.h"
#include "image/tiff_rows.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "tools/command_line.h"
#include "tools/pdf/folpdf_pages.h"
#include "tools/readers/jpeg_header.h"
#include "tools/tiff/foltif.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <sys/stat.h>

namespace {

void tif_warning_handler(const char *module, const char *format, va_list args) {
    LogPrint(0, "%s: Warning, %s.\n", module, ktl::vformat(format, args).c_str());
}

// The library's warnings go to the log as long as this lives.
struct warnings_to_log {
    // The handler is one for the whole process, so the caller's is kept here and put back at the
    // end.
    TIFFErrorHandler callers = TIFFSetWarningHandler(tif_warning_handler);
    ~warnings_to_log() { TIFFSetWarningHandler(callers); }
};

tiff_ptr open_tiff(const std::string &path) {
    tiff_ptr tiff(tvk_TIFFOpen(path, "r"));
    if (!tiff)
        report_unopened("folpdf: do_tiff_image", path);
    return tiff;
}

// The tags that decide which way a page takes, read once. The TIFF handle is borrowed and must
// stay open as long as this is used. The order of the members counts, since they are initialised
// in it: `tiff` has to come before all that is read through it, and `compression` before
// `predictor`, which asks is_deflate().
struct tiff_image_t {
    explicit tiff_image_t(TIFF *tiff) : tiff(tiff) {}

    bool is_deflate() const {
        return compression == COMPRESSION_ADOBE_DEFLATE || compression == COMPRESSION_DEFLATE;
    }

    // Whether the image can go on as a JPEG file, which has no place for an alpha channel or other depths.
    bool is_jpeg() const {
        return compression == COMPRESSION_JPEG && bits == 8 && (samples == 1 || samples == 3);
    }

    // Whether a PDF file has a name for pixels of this kind. Others are converted.
    bool has_pdf_pixels() const {
        // Kinds without a case, such as YCbCr or CMYK, end in false, and so do depths like 16
        // bits.
        switch (photometric) {
        case PHOTOMETRIC_MINISWHITE:
            return bits == 1 && samples == 1;
        case PHOTOMETRIC_MINISBLACK:
            return (bits == 1 || bits == 8) && samples == 1;
        case PHOTOMETRIC_RGB:
            return bits == 8 && samples == 3;
        case PHOTOMETRIC_PALETTE:
            return bits == 8 && samples == 1;
        }
        return false;
    }

    // Whether a PDF file can hold the data as it is. Otherwise it is coded anew.
    bool has_pdf_coding() const {
        // Each compressed strip is coded on its own, so several cannot be joined into one stream.
        // Plain rows can, whatever the number of strips.
        bool one_piece =
            strips == 1
            && (compression == COMPRESSION_CCITTFAX4 || compression == COMPRESSION_LZW || is_deflate());
        // An image in tiles has 0 strips and fails here, so it gets rewritten.
        return strips > 0 && planes == PLANARCONFIG_CONTIG && fill_order == FILLORDER_MSB2LSB
               && predictor == 1 && (compression == COMPRESSION_NONE || one_piece);
    }

    int value(std::uint32_t tag) const { return tiff_value<std::uint16_t>(tiff, tag); }

    TIFF *tiff;
    std::uint32_t width = tiff_value<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH);
    std::uint32_t height = tiff_value<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH);
    int compression = value(TIFFTAG_COMPRESSION);
    int bits = value(TIFFTAG_BITSPERSAMPLE);
    int samples = value(TIFFTAG_SAMPLESPERPIXEL);
    int photometric = value(TIFFTAG_PHOTOMETRIC);
    int planes = value(TIFFTAG_PLANARCONFIG);
    int fill_order = value(TIFFTAG_FILLORDER);
    // The tag belongs to the LZW and deflate codecs. For other codings 1, which means no
    // prediction, keeps has_pdf_coding() from turning the image down.
    int predictor = compression == COMPRESSION_LZW || is_deflate() ? value(TIFFTAG_PREDICTOR) : 1;
    std::uint32_t strips = TIFFIsTiled(tiff) ? 0 : TIFFNumberOfStrips(tiff); // 0 for an image in tiles
};

folpdf_page_t describe(const tiff_image_t &image, folpdf_img_info_t info) {
    info.width = image.width;
    info.height = image.height;
    info.colormode = image.bits == 1 ? FOLPDF_BITONAL : image.samples == 3 ? FOLPDF_RGB : FOLPDF_GREY;
    folpdf_page_t page = describe_page(info);
    page.format = FOLPDF_TIFF;
    // 0 stands for plain data in the page record; other codings keep the number they have in TIFF.
    page.compression = image.compression == COMPRESSION_NONE ? 0 : image.compression;
    page.minisblack = image.photometric != PHOTOMETRIC_MINISWHITE;
    return page;
}

std::vector<tvk_bmp_rgb_quad_t> read_palette(TIFF *tiff) {
    // The library owns these arrays. They have 256 entries because has_pdf_pixels() lets palettes
    // through with 8 bits only.
    std::uint16_t *red, *green, *blue;
    if (!TIFFGetField(tiff, TIFFTAG_COLORMAP, &red, &green, &blue))
        return {};
    std::vector<tvk_bmp_rgb_quad_t> palette(256);
    // TIFF stores 16 bits for each colour part, and the upper 8 are kept: 0xffff becomes 255.
    for (int i = 0; i < 256; i++)
        palette[i] = {.rgbBlue = static_cast<std::uint8_t>(blue[i] >> 8),
                      .rgbGreen = static_cast<std::uint8_t>(green[i] >> 8),
                      .rgbRed = static_cast<std::uint8_t>(red[i] >> 8)};
    return palette;
}

// The data of all strips, those that lie behind each other at once. False when some of it is missing.
bool copy_strips(folpdf_run_t &run, const tiff_image_t &image) {
    std::printf("folpdf: do_tiff_image: strips %d\n", image.strips);
    std::uint32_t rows_per_strip = image.height;
    TIFFGetFieldDefaulted(image.tiff, TIFFTAG_ROWSPERSTRIP, &rows_per_strip);
    // The run of bytes found so far but not yet copied. With strips at 8 and 108 of 100 bytes each
    // and one at 300 of 50, the first two grow into one run of 200 bytes at 8, which is copied
    // when the third turns up; the third is copied after the loop.
    std::uint64_t offset = 0, size = 0, rows_left = image.height;
    for (std::uint32_t strip = 0; strip < image.strips; strip++) {
        std::uint64_t start = TIFFGetStrileOffset(image.tiff, strip),
                      length = TIFFGetStrileByteCount(image.tiff, strip);
        if (image.compression == COMPRESSION_NONE) {
            // The last strip may hold fewer rows: 100 rows at 64 a strip make 64 and 36. A value
            // above the height, as for a single strip, is cut to the height as well.
            std::uint64_t rows = std::min<std::uint64_t>(rows_per_strip, rows_left);
            std::uint64_t pixels = rows * TIFFScanlineSize64(image.tiff);
            if (length < pixels)
                return false;
            // Bytes behind the rows are left out, or they would shift all the rows that follow.
            length = pixels;
            rows_left -= rows;
        }
        // An offset of 0 would be the file's own header, so such a strip has no data. This also
        // keeps the first strip from matching the empty run at 0.
        if (start == 0 || length == 0)
            return false;
        if (start == offset + size) {
            size += length;
            continue;
        }
        // The size is 0 before the first strip, when there is nothing to copy yet.
        if (size && !copy_image_data(run, TIFFFileno(image.tiff), offset, size))
            return false;
        offset = start;
        size = length;
    }
    return copy_image_data(run, TIFFFileno(image.tiff), offset, size);
}

bool add_raw_page(folpdf_run_t &run, const tiff_image_t &image, const folpdf_img_info_t &size) {
    folpdf_page_t page = describe(image, size);
    std::vector<tvk_bmp_rgb_quad_t> palette;
    if (image.photometric == PHOTOMETRIC_PALETTE) {
        palette = read_palette(image.tiff);
        page.palette = palette;
        // Without a colour map the indices are shown as shades of grey.
        page.colormode = palette.empty() ? FOLPDF_GREY : FOLPDF_INDEXED;
    }
    folpdf_new_page(run.pdf.get(), page);
    bool copied = copy_strips(run, image);
    // Also after a failed copy, so that the page that was begun gets closed; the result tells the
    // caller that it is not whole.
    folpdf_page_end(run.pdf.get());
    return copied;
}

// As plain samples of 8 bits.
bool add_converted_page(folpdf_run_t &run, const tiff_image_t &image, const folpdf_img_info_t &size) {
    bool grey = image.photometric == PHOTOMETRIC_MINISWHITE || image.photometric == PHOTOMETRIC_MINISBLACK;
    folpdf_page_t page = describe(image, size);
    // These two replace what describe() took from the tags, because the rows written below are
    // decoded and have one or three samples a pixel.
    page.colormode = grey ? FOLPDF_GREY : FOLPDF_RGB;
    page.compression = 0;
    folpdf_new_page(run.pdf.get(), page);
    tiff_rows rows(image.tiff, grey ? 1 : 3);
    std::string row(std::size_t{rows.width} * (grey ? 1 : 3), '\0');
    bool read = true;
    for (std::uint32_t y = 0; read && y < rows.height; y++) {
        read = rows.next(reinterpret_cast<std::uint8_t *>(row.data()));
        // A row that could not be read is still written, but it is the last one, and the result is
        // false.
        folpdf_write_data(run.pdf.get(), row);
    }
    folpdf_page_end(run.pdf.get());
    return read;
}

// The data of a page of one strip as a JPEG file, without coding it anew. False when it makes none.
bool unwrap_jpeg(const tiff_image_t &image, const std::string &jpeg) {
    using namespace std::string_view_literals;
    // The literals carry their length, so zero bytes count. The second one is split because the
    // escape \x0e would otherwise swallow the letters A and d, which are hexadecimal digits too.
    constexpr auto start = "\xff\xd8"sv, adobe = "\xff\xee\0\x0e"
                                                 "Adobe\0\x64\0\0\0\0"sv;
    // Tiles and several strips give 0 and leave through the test below.
    const std::uint64_t length = image.strips == 1 ? TIFFGetStrileByteCount(image.tiff, 0) : 0;
    struct stat st {};
    // The length comes from a tag, so it is held against the file's size before that much memory
    // is taken. Grey with white as 0 is refused because a JPEG file cannot say that its values are
    // inverted.
    if (length == 0 || ::fstat(TIFFFileno(image.tiff), &st) != 0 || length > std::uint64_t(st.st_size)
        || image.photometric == PHOTOMETRIC_MINISWHITE)
        return false;
    std::string data(length, '\0');
    if (ktl::read_all_at(TIFFFileno(image.tiff), data.data(), data.size(),
                         off_t(TIFFGetStrileOffset(image.tiff, 0)))
            != ssize_t(data.size())
        || !data.starts_with(start))
        return false;
    // The TIFF file holds what the file of its own would begin with: how colours are coded, and tables.
    std::string header;
    // The first 9 bytes identify the marker; if the data has one already, that one stays. The byte
    // added at the end is 1 for YCbCr and 0 for RGB, without which a reader would have to guess
    // the colours.
    if (image.samples == 3 && data.find(adobe.substr(0, 9)) == data.npos)
        header.append(adobe) += char(image.photometric == PHOTOMETRIC_YCBCR);
    std::uint32_t size = 0;
    const char *tables = nullptr;
    // The tables are a short JPEG stream with 2 bytes of mark at either end: of 574 bytes, 570 are
    // taken from the third on.
    if (TIFFGetField(image.tiff, TIFFTAG_JPEGTABLES, &size, &tables) && size > 4)
        header.append(tables + 2, size - 4); // without its marks of start and end
    // Right behind the start mark, so that the tables come before the image data that needs them.
    data.insert(start.size(), header);
    if (tvk_copy_mem_to_file(data, jpeg, 0) != 0 || !is_whole_file(jpeg))
        return false;
    const ktl::unique_file file(tvk_fopen(jpeg, "rb"));
    jpeg_header_t read;
    // The strip may disagree with the tags of the TIFF file. Then the result is false and the
    // caller has the image coded anew.
    return file && read_jpeg_header(file.get(), "read_jpeg_imginfo", read) && read.width == image.width
           && read.height == image.height && read.decoded == (image.samples == 3 ? JCS_RGB : JCS_GRAYSCALE);
}

bool add_as_jpeg(folpdf_run_t &run, const std::string &path, const tiff_image_t &image,
                 const resolution_t &dpi) {
    std::printf("do_tiff_image: jpeg==true >%s<\ndo_tiff_image: call do_jpeg_image\n", path.c_str());
    std::string jpeg = run.new_temporary("jpeg.tmp");
    // The second way runs only if the first fails, and writes to the same path. The resolution
    // goes along, as unwrapping puts none into the JPEG file.
    return (unwrap_jpeg(image, jpeg) || ktl::tiff2jpeg_whole(path, jpeg))
           && do_jpeg_image(run, {.image = jpeg, .dpi = dpi});
}

// The same image as one strip of a coding that PDF files know. Null, with a message, when that fails.
tiff_ptr rewrite(folpdf_run_t &run, const std::string &path, TIFF *page) {
    std::string rewritten = run.new_temporary("tif.tmp");
    std::printf("folpdf: do_tiff_image: convert striped tiff file >%s<>%s<\n", path.c_str(),
                rewritten.c_str());
    // The options yield what has_pdf_coding() asks for: strips with more rows than an image will
    // have, hence a single one, deflate with predictor 1, the highest bit first and the samples of
    // a pixel together. The offset of the current directory picks this very page from a file of
    // several.
    if (ktl::call_main(main_foltif,
                       {"foltif", "-s", "-r4000000000", "-c", "zip:1", "-f", "msb2lsb", "-p", "contig", "-o",
                        std::to_string(TIFFCurrentDirOffset(page)), path, rewritten})
        != 0) {
        std::printf("folpdf: do_tiff_image: ERROR: convert tiff file >%s<>%s<\n", path.c_str(),
                    rewritten.c_str());
        return nullptr;
    }
    tiff_ptr tiff = open_tiff(rewritten);
    if (tiff)
        std::printf("folpdf: do_tiff_image: ready: convert tiff file >%s<>%s<\n", path.c_str(),
                    rewritten.c_str());
    return tiff;
}

} // namespace

bool add_tiff_page(folpdf_run_t &run, const page_file_t &page, folpdf_img_info_t size) {
    const std::string &path = page.image;
    // Declared before the TIFF handles, so it outlives them and also catches warnings that come
    // while they are closed.
    warnings_to_log warnings;
    tiff_ptr tiff = open_tiff(path);
    if (!tiff)
        return false;
    tiff_image_t image(tiff.get());
    // Turned down before a page is begun in the document.
    if (image.width == 0 || image.height == 0)
        return false;
    size.dpi = page.resolution(resolution_of(tiff.get()));
    // This has to come before the test of the pixels: JPEG data is often YCbCr, which
    // has_pdf_pixels() does not know, and would be decoded to plain samples.
    if (image.is_jpeg())
        return add_as_jpeg(run, path, image, size.dpi);
    // From here on the pixels are of a kind that PDF knows, and only their coding can stand in the
    // way.
    if (!image.has_pdf_pixels())
        return add_converted_page(run, image, size);
    // PDF/A, which a document with a packet claims to be, does not allow LZW.
    if (image.has_pdf_coding() && !(image.compression == COMPRESSION_LZW && folpdf_has_xmp(run.pdf.get())))
        return add_raw_page(run, image, size);
    if (image.strips > 1)
        std::printf("folpdf: do_tiff_image: strips %d > 1\n", image.strips);
    tiff_ptr rewritten = rewrite(run, path, tiff.get());
    if (!rewritten)
        return false;
    // The copy has to pass the same tests as an original, since its data is copied unchanged.
    // `size` still holds the resolution found for the original.
    tiff_image_t whole(rewritten.get());
    return whole.has_pdf_pixels() && whole.has_pdf_coding() && add_raw_page(run, whole, size);
}

bool do_tiff_image(folpdf_run_t &run, const page_file_t &page) {
    return add_tiff_page(run, page);
}
