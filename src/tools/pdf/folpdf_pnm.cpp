#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "image/tvk_img_check.h"
#include "tools/pdf/folpdf_pages.h"

#include <cctype>
#include <cstdio>
#include <optional>
#include <vector>

namespace {

// The next number of an image whose pixels are text. In a bitmap every digit is one.
std::optional<unsigned> text_sample(std::FILE *in, bool bitmap) {
    int c;
    while ((c = std::fgetc(in)) == '#' || std::isspace(c))
        if (c == '#')
            while ((c = std::fgetc(in)) != '\n' && c != EOF) {
            }
    if (!std::isdigit(c))
        return std::nullopt;
    if (bitmap)
        return c - '0';
    std::ungetc(c, in);
    unsigned value;
    return std::fscanf(in, "%5u", &value) == 1 ? std::optional(value) : std::nullopt;
}

std::optional<unsigned> binary_sample(std::FILE *in, unsigned max) {
    int high = max > 255 ? std::fgetc(in) : 0, low = std::fgetc(in);
    return high == EOF || low == EOF ? std::nullopt : std::optional<unsigned>(high << 8 | low);
}

// Writes samples that are no bytes from 0 to 255. False when one is missing.
bool write_samples(folpdf_run_t &run, std::FILE *in, const tvk_pnm_header_t &header, std::size_t row_size) {
    bool bitmap = header.format == IMG_TYPE_PBM_PLAIN;
    bool text = header.format != IMG_TYPE_PGM && header.format != IMG_TYPE_PPM;
    std::size_t samples = bitmap ? header.width : row_size;
    for (unsigned y = 0; y < header.height; y++) {
        std::string row(row_size, '\0');
        for (std::size_t i = 0; i < samples; i++) {
            auto sample = text ? text_sample(in, bitmap) : binary_sample(in, header.max);
            if (!sample || *sample > header.max)
                return false;
            if (bitmap)
                row[i / 8] |= static_cast<char>(*sample << (7 - i % 8));
            else
                row[i] = static_cast<char>((*sample * 255 + header.max / 2) / header.max);
        }
        folpdf_write_data(run.pdf.get(), row);
    }
    return true;
}

} // namespace

bool do_pnm_image(folpdf_run_t &run, const page_file_t &page) {
    folpdf_img_info_t info;
    if (!read_pdf_image_info(info, page.info)) {
        std::printf("folpdf: do_pnm_image: ERROR: read info file >%s<\n", page.info.c_str());
        return false;
    }
    ktl::unique_file in(tvk_fopen(page.image, "rb"));
    if (!in) {
        report_unopened("folpdf: do_pnm_image", page.image);
        return false;
    }
    tvk_pnm_header_t header{.max = 1};
    bool text = page.format == IMG_TYPE_PGM_PLAIN || page.format == IMG_TYPE_PPM_PLAIN;
    if (tvk_pnm_get_header(in.get(), header) != 0 || (text && !tvk_pnm_get_gray(in.get(), header.max))
        || header.width == 0 || header.height == 0 || header.max == 0 || header.max > 65535) {
        std::printf("folpdf: do_pnm_image: ERROR: read pnm header  >%s<\n", page.image.c_str());
        return false;
    }
    header.format = page.format;
    // Its own size: the page may have been resampled since the info file was written.
    info.dpi = page.dpi.otherwise(info.dpi);
    info.width = header.width;
    info.height = header.height;
    info.compression = 0;
    switch (page.format) {
    case IMG_TYPE_PBM:
    case IMG_TYPE_PBM_PLAIN:
        info.colormode = FOLPDF_BITONAL;
        break;
    case IMG_TYPE_PGM:
    case IMG_TYPE_PGM_PLAIN:
        info.colormode = FOLPDF_GREY;
        break;
    case IMG_TYPE_PPM:
    case IMG_TYPE_PPM_PLAIN:
        info.colormode = FOLPDF_RGB;
        break;
    }
    std::size_t row_size = info.colormode == FOLPDF_BITONAL ? (std::size_t{header.width} + 7) / 8
                           : info.colormode == FOLPDF_RGB   ? std::size_t{header.width} * 3
                                                            : header.width;
    folpdf_new_page(run.pdf.get(), describe_page(info));
    bool as_it_is =
        page.format == IMG_TYPE_PBM || page.format == IMG_TYPE_TEST || (!text && header.max == 255);
    bool written = as_it_is ? copy_image_data(run, ::fileno(in.get()), ::ftello(in.get()),
                                              static_cast<off_t>(row_size) * header.height)
                            : write_samples(run, in.get(), header, row_size);
    folpdf_page_end(run.pdf.get());
    if (!written)
        std::printf("folpdf: ERROR: do_pnm_image loop 0 reading file >%s<\n", page.image.c_str());
    return written;
}
