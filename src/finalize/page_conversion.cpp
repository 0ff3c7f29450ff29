#include "finalize/page_conversion.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg.h"
#include "image/png_reader.h"
#include "image/tiff_rows.h"
#include "image/tvk_bmp.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace ktl::finalize {

namespace {

// ImageMagick would take "%d" or "%o" in a title for the place of a number.
constexpr const char *literal_names = "filename:literal=true";
// Means nothing to ImageMagick, which does the work where the file is not copied.
constexpr const char *stored_so = "ktl:is-stored-so=true";

// How a page lies in its file.
struct stored_page {
    int pixel_bits = 0; // of TIFF, BMP and PNG files
    // How to make it into one that the OCR program takes as it is shown; none for most. That finds no page in
    // TIFF files of tiles, of separate colours or of other samples than plain ones of 8 bits, nor in BMP
    // files that are not plain, and makes a small palette grey.
    std::optional<std::string> ocr_options;
    // Of TIFF files only
    int bits = 0, samples = 0, photometric = 0, compression = 0;
    bool names_primaries = false; // else ImageMagick would name those of sRGB
    page_dpi_t uneven_dpi;        // if it differs across and down

    explicit stored_page(cstr image);
    bool has_one_bit() const { return bits * samples == 1; }
    // Without a palette, which may hold any two colours.
    bool is_lineart() const { return has_one_bit() && photometric <= PHOTOMETRIC_MINISBLACK; }
    bool is_grey() const { return samples == 1 && bits == 8 && photometric == PHOTOMETRIC_MINISBLACK; }
};

constexpr const char *plain_samples = "-background white -alpha remove -alpha off -depth 8";
constexpr const char *plain_colours = "-background white -alpha remove -alpha off -depth 8 -type TrueColor";

stored_page::stored_page(cstr image) {
    const int format = tvk_read_img_format(image);
    if (format == IMG_TYPE_BMP) {
        const auto bmp = tvk_bmp_open_file(image, BMP_READ);
        struct stat status {};
        if (!bmp || tvk_stat(image, status) != 0)
            return;
        pixel_bits = bmp->bmih.biBitCount;
        // Behind the pixels some programs write a profile, or fill the file up.
        const bool ends_with_pixels =
            status.st_size == bmp->bmfh.bfOffBits + bmp->linesize * bmp->bmih.biHeight;
        if (pixel_bits == 4 || pixel_bits == 16 || bmp->bmih.biCompression || !ends_with_pixels)
            ocr_options = plain_colours;
    } else if (format == IMG_TYPE_PNG) {
        const unique_file file(tvk_fopen(image, "rb"));
        if (!file)
            return;
        const png_reader png(file.get());
        pixel_bits = png.file_bits * png.channels;
        if (!png.palette.empty() && png.file_bits < 8 && png.bits == 8)
            ocr_options = plain_colours;
    }
    const tiff_ptr tiff(format == IMG_TYPE_TIFF ? tvk_TIFFOpen(image, "rm") : nullptr);
    if (!tiff)
        return;
    auto field = [&](std::uint32_t tag) { return int(tiff_value<std::uint16_t>(tiff.get(), tag)); };
    bits = field(TIFFTAG_BITSPERSAMPLE);
    samples = field(TIFFTAG_SAMPLESPERPIXEL);
    pixel_bits = bits * samples;
    photometric = field(TIFFTAG_PHOTOMETRIC);
    compression = field(TIFFTAG_COMPRESSION);
    const float *primaries = nullptr;
    names_primaries = TIFFGetField(tiff.get(), TIFFTAG_PRIMARYCHROMATICITIES, &primaries) && primaries[0] > 0;
    std::uint16_t extra = 0, *kinds = nullptr;
    TIFFGetField(tiff.get(), TIFFTAG_EXTRASAMPLES, &extra, &kinds);
    if (bits < 8 && (photometric == PHOTOMETRIC_PALETTE || samples > 1))
        ocr_options = plain_colours;
    else if (bits > 8 || extra || compression == COMPRESSION_WEBP)
        ocr_options = plain_samples;
    else if (TIFFIsTiled(tiff.get()) || field(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE)
        ocr_options = "";
    const auto x = tiff_value<float>(tiff.get(), TIFFTAG_XRESOLUTION),
               y = tiff_value<float>(tiff.get(), TIFFTAG_YRESOLUTION);
    const double inch = field(TIFFTAG_RESOLUTIONUNIT) == RESUNIT_CENTIMETER ? 2.54 : 1;
    if (x >= 2 && y >= 2 && x != y)
        uneven_dpi = {int(std::lround(x * inch)), int(std::lround(y * inch))};
}

std::string conversion_options(const std::string &extension, cstr settings, cstr image, cstr scan) {
    min_lex_msg_t fields = min_lex_split_msg(settings, '+', ':');
    const std::string compression = min_lex_split_msg_get_str(
                          fields, extension == "pdf" ? "pdf_compr" : "tiff_compr", "none"),
                      mode = min_lex_split_msg_get_str(fields, "colormode", "truecolor");
    // Some scanners ignore the mode: a scan with more shades, or colours, stays as it is.
    const int scanned_bits = stored_page(scan).pixel_bits;
    const bool wants_lineart = (mode == "photo" || mode == "lineart") && scanned_bits <= 1,
               wants_grey = mode == "grayscale" && scanned_bits <= 16;
    std::string colour = wants_lineart ? "-monochrome -depth 1 "
                         : wants_grey  ? "-colorspace gray -depth 8 "
                                       : "";
    if (extension == "bmp")
        return "-format bmp -compress none " + colour;
    if (extension == "png" && wants_lineart && mode == "lineart")
        return "-format png -monochrome " + colour;
    if (extension != "tif" && extension != "pdf")
        return "";

    if (compression == "jpeg")
        return " -format tiff -compress jpeg   -colorspace sRGB  " + colour;
    const stored_page stored(image);
    // ImageMagick would look for the two best colours, which takes many times as long as all the rest.
    if (wants_lineart ? stored.is_lineart() : wants_grey && stored.is_grey())
        colour = "";
    if (compression == "lzw" || compression == "deflate")
        return format(" -format tiff -compress %s %s -define tiff:predictor=1",
                      compression == "lzw" ? "lzw " : "zip ", colour.c_str());
    // Scanners name Group 4 for pages of any kind; it would leave nothing but black of the others.
    const bool is_group4 = compression == "g4" && (wants_lineart || stored.has_one_bit());
    const bool is_stored_so = colour.empty() && stored.names_primaries
                              && (is_group4 ? stored.compression == COMPRESSION_CCITTFAX4
                                                  && stored.photometric == PHOTOMETRIC_MINISWHITE
                                            : stored.compression == COMPRESSION_NONE
                                                  && (stored.photometric == PHOTOMETRIC_MINISBLACK
                                                      || stored.photometric == PHOTOMETRIC_RGB));
    return format(" -format tiff -compress %s  %s", is_group4 ? "group4 " : "none", colour.c_str())
           + (is_stored_so ? format("-define %s", stored_so) : "");
}

} // namespace

rescan_recovery_t rescan_recovery(cstr info_file, cstr image, cstr scan) {
    std::string extension, settings;
    if (std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(info_file);
        info && !info->error && ktl_cfg_search_item(&info->item, "settings")
        && ktl_cfg_search_item(&info->item, "format_id")) {
        extension = ktl_cfg_id_get_str(&info->item, "format", "jpg");
        settings = ktl_cfg_id_get_str(&info->item, "settings", "");
    }
    // It comes from the scanner and goes into command lines.
    auto is_plain = [](char c) { return is_letter(c) || is_digit(c); };
    if (extension.empty() || !std::ranges::all_of(extension, is_plain))
        extension = settings = "";
    // Without the options of its format, the coding in which a changed page is stored would go on.
    const std::string format = extension.empty() ? tvk_get_img_ext(tvk_read_img_format(image)) : extension;
    return {extension, std::string("-define ") + literal_names + ' '
                           + conversion_options(format, settings, image, scan)};
}

std::optional<ocr_conversion_t> ocr_conversion(cstr image, cstr info_file) {
    const stored_page page(image);
    // Older imports noted one value for both axes.
    page_dpi_t dpi = page.uneven_dpi.x ? page.uneven_dpi : page_info_get_dpi(info_file);
    if (dpi.x <= 0 || dpi.y <= 0)
        dpi = {300, 300};
    int width = 0, height = 0;
    const bool has_size = tvk_img_check_get_wh(image, width, height);
    const int finer = std::max(dpi.x, dpi.y);
    // At which the OCR program still takes the page.
    constexpr double longest_side = 32767, most_colour_pixels = 1 << 29;
    const double across = double(width) / dpi.x, down = double(height) / dpi.y; // in inches
    double most = longest_side / std::max(across, down);
    if (page.samples != 1)
        most = std::min(most, std::sqrt((most_colour_pixels - 1) / (across * down)));
    if (!has_size || (dpi.is_square() && finer <= most))
        return page.ocr_options ? std::optional(ocr_conversion_t{*page.ocr_options}) : std::nullopt;
    const int dots = finer <= most ? finer : std::max(int(most), 1);
    auto scaled = [dots](int side, int own) { return std::max(int(std::int64_t(side) * dots / own), 1); };
    return ocr_conversion_t{format("%s -%s %dx%d! -units PixelsPerInch -density %d",
                                   page.ocr_options.value_or("").c_str(), finer <= most ? "sample" : "scale",
                                   scaled(width, dpi.x), scaled(height, dpi.y), dots),
                            dots, finer > most};
}

bool conversion_t::keeps_source() const {
    // Options that were added to those of the page change it.
    return format == "tif:" && arguments.size() > 4 && arguments[2] == literal_names
           && arguments.back() == stored_so;
}

std::optional<conversion_t> conversion_of(const std::vector<std::string> &command,
                                          const std::string &output) {
    if (command.size() < 3 || command[0] != "convert" || !command.back().ends_with(output)
        || std::ranges::count(command, "-write")) // other files too
        return std::nullopt;
    std::string format = command.back().substr(0, command.back().size() - output.size()); // such as "tif:"
    if (format.empty())
        format = std::filesystem::path(output).extension().string().append(":").erase(0, 1);
    return conversion_t{{command.begin() + 1, command.end() - 1}, to_lower(format)};
}

} // namespace ktl::finalize
