/*
 * Puts a BMP image on a PDF page. do_bmp_image settles resolution and page size first, then either
 * writes the rows straight into the document or, for a form that it does not write itself, has the
 * image converted to TIFF and added by add_tiff_page. Both ways use the same size data, so the
 * page comes out equally large.
 */
#include "base/core/report.h"
#include "image/tvk_img.h"
#include "tools/command_line.h"
#include "tools/pdf/folpdf_pages.h"
#include "tools/tiff/to_tiff.h"

#include <algorithm>

namespace {

// Ranges from 0 for black to 765 for white.
int brightness(const tvk_bmp_rgb_quad_t &colour) {
    return colour.rgbRed + colour.rgbGreen + colour.rgbBlue;
}

// Depths, codings and colours that a PDF file does not know take the way over a TIFF file.
bool add_as_tiff(folpdf_run_t &run, const std::string &path, const folpdf_img_info_t &size) {
    // The converter runs within this process. The file it writes lies in the locked temporary
    // folder, and the lock has to last until add_tiff_page has read it.
    std::string tiff = run.new_temporary("bmp.tmp");
    return ktl::call_main(main_bmp2tiff, {"bmp2tiff", "-c", "none", path, tiff}) == 0
           && add_tiff_page(run, {.image = tiff}, size);
}

} // namespace

bool is_black_and_white(const tvk_bmp_file_t &bmp) {
    if (bmp.bmih.biBitCount != 1 || bmp.coltab.size() < 2)
        return false;
    // Either order of the two colours will do, but they must be pure: red and white give 255 and
    // 765, so the minimum is not 0 and the image counts as coloured.
    int zero = brightness(bmp.coltab[0]), one = brightness(bmp.coltab[1]);
    return std::min(zero, one) == 0 && std::max(zero, one) == 3 * 255;
}

bool do_bmp_image(folpdf_run_t &run, const page_file_t &page) {
    folpdf_img_info_t info;
    if (!read_pdf_image_info(info, page.info)) {
        ktl::report("do_bmp_image: INFO: read file >%s<\n", page.info.c_str());
        // Drops whatever a failed read may have left behind. A missing info file does not stop the
        // page.
        info = {};
    }
    // A resolution that came with the page, such as that of a converted image, goes before the one
    // in the info file.
    info.dpi = page.dpi.otherwise(info.dpi);
    auto bmp = tvk_bmp_open_file(page.image, BMP_READ);
    if (!bmp) {
        ktl::report("do_bmp_image: ERROR open >%s<\n", page.image.c_str());
        return false;
    }
    const tvk_bmp_info_header_t &header = bmp->bmih;
    if (header.biSize == 0 || header.biWidth <= 0 || header.biHeight <= 0) {
        ktl::report("do_bmp_image: ERROR load >%s<\n", page.image.c_str());
        return false;
    }
    info.width = header.biWidth;
    info.height = header.biHeight;
    info.compression = 0;
    folpdf_page_t description = describe_page(info);
    info.pwidth = description.pw;
    info.pheight = description.ph;

    bool bitonal = is_black_and_white(*bmp);
    if (header.biCompression != 0 || (!bitonal && header.biBitCount != 8 && header.biBitCount != 24))
        return add_as_tiff(run, page.image, info);
    if (bmp->linesize == 0) {
        ktl::report("do_bmp_image: ERROR load >%s<\n", page.image.c_str());
        return false;
    }
    std::size_t row_size = bmp->linesize;
    if (bitonal) {
        // BMP rows are padded to a multiple of four bytes, and PDF rows are not. Ten pixels of one
        // bit need 2 bytes here, while the stored row has 4.
        row_size = (info.width + 7) / 8;
        description.colormode = FOLPDF_BITONAL;
        description.minisblack = brightness(bmp->coltab[0]) == 0;
    } else if (header.biBitCount == 8) {
        row_size = info.width;
        description.colormode = bmp->coltab.empty() ? FOLPDF_GREY : FOLPDF_INDEXED;
        // The header's colour count is limited to the entries that were loaded, as first() must
        // not go beyond them.
        description.palette =
            std::span(bmp->coltab).first(std::min<std::size_t>(header.biClrUsed, bmp->coltab.size()));
    } else {
        row_size = std::size_t{info.width} * 3;
        description.colormode = FOLPDF_RGB;
    }
    folpdf_new_page(run.pdf.get(), description);
    std::string row(bmp->linesize, '\0');
    bool read = true;
    for (int y = 0; read && y < header.biHeight; y++) {
        read = tvk_bmp_read_line(*bmp, row.data(), y);
        // BMP stores blue first, whereas the page is described as RGB.
        if (header.biBitCount == 24)
            tvk_img_bgr_to_rgb(reinterpret_cast<std::uint8_t *>(row.data()), header.biWidth);
        folpdf_write_data(run.pdf.get(), std::string_view(row).substr(0, row_size));
    }
    // Reached after a failed read too, so that a page once begun is also ended; the result then
    // still tells of the failure.
    folpdf_page_end(run.pdf.get());
    if (!read)
        ktl::report("do_bmp_image: ERROR read line\n");
    return read;
}
