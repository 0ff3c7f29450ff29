#include "base/core/file_io.h"
#include "base/core/report.h"
#include "base/files/misc_io.h"
#include "image/png_reader.h"
#include "tools/pdf/folpdf_pages.h"

#include <cstdio>
#include <png.h>

namespace {

// Takes the alpha channel out of a row: the page behind the image is white.
std::string_view without_alpha(std::string &row, int channels) {
    std::size_t out = 0;
    for (std::size_t in = 0; in < row.size(); in += channels) {
        int alpha = static_cast<std::uint8_t>(row[in + channels - 1]);
        for (int c = 0; c < channels - 1; c++) {
            int value = static_cast<std::uint8_t>(row[in + c]);
            row[out++] = static_cast<char>((value * alpha + 255 * (255 - alpha) + 127) / 255);
        }
    }
    return std::string_view(row).substr(0, out);
}

void print_colour_type(const png_reader &png) {
    const char *name = png.color_type == PNG_COLOR_TYPE_RGB       ? "RGB"
                       : png.color_type == PNG_COLOR_TYPE_PALETTE ? "PALETTE"
                       : png.color_type == PNG_COLOR_TYPE_GRAY    ? "GRAY"
                                                                  : "with alpha";
    std::printf("folpdf: do_png_image: PNG_COLOR_TYPE_%s\n", name);
    if (png.color_type == PNG_COLOR_TYPE_GRAY && png.file_bits < 8)
        std::printf("folpdf: do_png_image: PNG_COLOR_TYPE_GRAY %s\n", png.file_bits == 1 ? "1" : "2/4");
}

} // namespace

bool do_png_image(folpdf_run_t &run, const page_file_t &page) {
    resolution_t scanned = resolution_of_info(page.info);
    if (!scanned)
        ktl::report("folpdf: do_png_image: INFO: read file >%s<\n", page.info.c_str());
    ktl::unique_file in(tvk_fopen(page.image, "rb"));
    if (!in) {
        report_unopened("folpdf: do_png_image", page.image);
        return false;
    }
    png_reader png(in.get(), true);
    if (!png.ok()) {
        ktl::report("folpdf: do_png_image: ERROR load >%s<\n", page.image.c_str());
        return false;
    }
    print_colour_type(png);
    folpdf_page_t description =
        describe_page({.dpi = page.resolution(scanned.otherwise({png.dpi_x, png.dpi_y})),
                       .width = png.width,
                       .height = png.height});
    std::vector<tvk_bmp_rgb_quad_t> palette;
    bool alpha = png.color_type & PNG_COLOR_MASK_ALPHA;
    if (png.bits == 1) {
        description.colormode = FOLPDF_BITONAL;
        description.minisblack = !png.zero_is_white;
    } else if (png.color_type == PNG_COLOR_TYPE_PALETTE) {
        for (const auto &[red, green, blue] : png.palette)
            palette.push_back({.rgbBlue = blue, .rgbGreen = green, .rgbRed = red});
        description.colormode = FOLPDF_INDEXED;
        description.palette = palette;
    } else {
        description.colormode = png.color_type & PNG_COLOR_MASK_COLOR ? FOLPDF_RGB : FOLPDF_GREY;
    }
    folpdf_new_page(run.pdf.get(), description);
    std::string row(png.row_size, '\0');
    bool read = true;
    for (std::uint32_t y = 0; read && y < png.height; y++) {
        read = png.read_row(row.data());
        folpdf_write_data(run.pdf.get(), alpha ? without_alpha(row, png.channels) : row);
    }
    folpdf_page_end(run.pdf.get());
    if (!read)
        ktl::report("folpdf: do_png_image: ERROR read row >%s<\n", page.image.c_str());
    return read;
}
