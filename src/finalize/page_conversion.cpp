#include "finalize/page_conversion.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg.h"
#include "image/png_reader.h"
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

tiff_ptr open_tiff(cstr image) {
    return tiff_ptr(tvk_read_img_format(image) == IMG_TYPE_TIFF ? tvk_TIFFOpen(image, "rm") : nullptr);
}

int field_of(const tiff_ptr &tiff, std::uint32_t tag) {
    std::uint16_t value = 0;
    TIFFGetFieldDefaulted(tiff.get(), tag, &value);
    return value;
}

// How a page lies in its TIFF file; zeros for others.
struct stored_page {
    int bits = 0, samples = 0, photometric = 0, compression = 0;
    bool names_primaries = false; // else ImageMagick would name those of sRGB

    explicit stored_page(cstr image) {
        if (const tiff_ptr tiff = open_tiff(image)) {
            bits = field_of(tiff, TIFFTAG_BITSPERSAMPLE);
            samples = field_of(tiff, TIFFTAG_SAMPLESPERPIXEL);
            photometric = field_of(tiff, TIFFTAG_PHOTOMETRIC);
            compression = field_of(tiff, TIFFTAG_COMPRESSION);
            const float *primaries = nullptr;
            names_primaries =
                TIFFGetField(tiff.get(), TIFFTAG_PRIMARYCHROMATICITIES, &primaries) && primaries[0] > 0;
        }
    }
    bool has_one_bit() const { return bits * samples == 1; }
    // Without a palette, which may hold any two colours.
    bool is_lineart() const { return has_one_bit() && photometric <= PHOTOMETRIC_MINISBLACK; }
    bool is_grey() const { return samples == 1 && bits == 8 && photometric == PHOTOMETRIC_MINISBLACK; }
};

std::string tiff_options(const std::string &compression, const std::string &mode, std::string colour,
                         cstr image) {
    if (compression == "jpeg")
        return " -format tiff -compress jpeg   -colorspace sRGB  " + colour;
    const stored_page stored(image);
    const bool wants_lineart = mode == "photo" || mode == "lineart";
    // ImageMagick would look for the two best colours, which takes many times as long as all the rest.
    if (wants_lineart ? stored.is_lineart() : mode == "grayscale" && stored.is_grey())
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

// Whether a scan has more shades, or colours, than the settings asked for. Some scanners ignore them.
bool exceeds(cstr scan, const std::string &mode) {
    int bits = 0; // of a pixel
    switch (tvk_read_img_format(scan)) {
    case IMG_TYPE_TIFF: {
        const stored_page page(scan);
        bits = page.bits * page.samples;
        break;
    }
    case IMG_TYPE_BMP:
        if (const auto bmp = tvk_bmp_open_file(scan, BMP_READ))
            bits = bmp->bmih.biBitCount;
        break;
    case IMG_TYPE_PNG:
        if (const unique_file file(tvk_fopen(scan, "rb")); file) {
            const png_reader png(file.get());
            bits = png.file_bits * png.channels;
        }
        break;
    }
    return mode == "photo" || mode == "lineart" ? bits > 1 : mode == "grayscale" && bits > 16;
}

std::string conversion_options(const std::string &extension, cstr settings, cstr image, cstr scan) {
    min_lex_msg_t fields = min_lex_split_msg(settings, '+', ':');
    std::string compression =
        min_lex_split_msg_get_str(fields, extension == "pdf" ? "pdf_compr" : "tiff_compr", "none");
    std::string mode = min_lex_split_msg_get_str(fields, "colormode", "truecolor");
    if (exceeds(scan, mode))
        mode = "truecolor"; // stays as it is
    const char *colour = mode == "photo" || mode == "lineart" ? "-monochrome -depth 1 "
                         : mode == "grayscale"                ? "-colorspace gray -depth 8 "
                                                              : "";
    if (extension == "bmp")
        return format("-format bmp -compress none %s", colour);
    if (extension == "png" && mode == "lineart")
        return format("-format png -monochrome %s", colour);
    return extension == "tif" || extension == "pdf" ? tiff_options(compression, mode, colour, image) : "";
}

// How to make an image into one that the OCR program takes as it is shown; none for most. It finds no page in
// TIFF files of tiles, of separate colours or of other samples than plain ones of 8 bits, nor in BMP files
// that are not plain, and makes a small palette grey.
std::optional<std::string> ocr_options(cstr image) {
    const std::string plain = "-background white -alpha remove -alpha off -depth 8",
                      colour = plain + " -type TrueColor";
    const int format = tvk_read_img_format(image);
    if (format == IMG_TYPE_BMP) {
        const auto bmp = tvk_bmp_open_file(image, BMP_READ);
        struct stat status {};
        if (!bmp || tvk_stat(image, status) != 0)
            return std::nullopt;
        const int bits = bmp->bmih.biBitCount;
        // Behind the pixels some programs write a profile, or fill the file up.
        const bool ends_with_pixels =
            status.st_size == bmp->bmfh.bfOffBits + bmp->linesize * bmp->bmih.biHeight;
        return bits == 4 || bits == 16 || bmp->bmih.biCompression || !ends_with_pixels ? std::optional(colour)
                                                                                       : std::nullopt;
    }
    if (format == IMG_TYPE_PNG) {
        const unique_file file(tvk_fopen(image, "rb"));
        if (!file)
            return std::nullopt;
        const png_reader png(file.get());
        return !png.palette.empty() && png.file_bits < 8 && png.bits == 8 ? std::optional(colour)
                                                                          : std::nullopt;
    }
    const tiff_ptr tiff = open_tiff(image);
    if (!tiff)
        return std::nullopt;
    auto field = [&](std::uint32_t tag) { return field_of(tiff, tag); };
    std::uint16_t extra = 0, *kinds = nullptr;
    TIFFGetField(tiff.get(), TIFFTAG_EXTRASAMPLES, &extra, &kinds);
    if (field(TIFFTAG_BITSPERSAMPLE) < 8
        && (field(TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_PALETTE || field(TIFFTAG_SAMPLESPERPIXEL) > 1))
        return colour;
    if (field(TIFFTAG_BITSPERSAMPLE) > 8 || extra || field(TIFFTAG_COMPRESSION) == COMPRESSION_WEBP)
        return plain;
    if (TIFFIsTiled(tiff.get()) || field(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE)
        return "";
    return std::nullopt;
}

constexpr int usual_dpi = 300;

// At which the OCR program still takes a page of so many inches.
double most_ocr_dpi(double width, double height, bool is_colour) {
    constexpr double longest_side = 32767, most_colour_pixels = 1 << 29;
    const double by_side = longest_side / std::max(width, height);
    return is_colour ? std::min(by_side, std::sqrt((most_colour_pixels - 1) / (width * height))) : by_side;
}

// As its info file says or, since older imports noted one value for both axes, a TIFF file itself.
page_dpi_t dpi_of_page(cstr image, cstr info) {
    const tiff_ptr tiff = open_tiff(image);
    float x = 0, y = 0;
    if (!tiff || !TIFFGetField(tiff.get(), TIFFTAG_XRESOLUTION, &x)
        || !TIFFGetField(tiff.get(), TIFFTAG_YRESOLUTION, &y) || x < 2 || y < 2 || x == y)
        return page_info_get_dpi(info);
    const double inch = field_of(tiff, TIFFTAG_RESOLUTIONUNIT) == RESUNIT_CENTIMETER ? 2.54 : 1;
    return {int(std::lround(x * inch)), int(std::lround(y * inch))};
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
    const bool is_told = !extension.empty() && std::ranges::all_of(extension, [](char c) {
        return is_letter(c) || is_digit(c);
    });
    // Without the options of its format, the coding in which a changed page is stored would go on.
    const std::string format = is_told ? extension : tvk_get_img_ext(tvk_read_img_format(image));
    return {is_told ? extension : "", std::string("-define ") + literal_names + ' '
                                          + conversion_options(format, is_told ? settings : "", image, scan)};
}

std::optional<ocr_conversion_t> ocr_conversion(cstr image, cstr info_file) {
    const std::optional<std::string> options = ocr_options(image);
    const page_dpi_t dpi = dpi_of_page(image, info_file);
    int width = 0, height = 0;
    const bool is_known = dpi.x > 0 && dpi.y > 0;
    const int across = is_known ? dpi.x : usual_dpi, down = is_known ? dpi.y : usual_dpi;
    const bool has_size = tvk_img_check_get_wh(image, width, height);
    const int finer = std::max(across, down);
    const double most =
        most_ocr_dpi(double(width) / across, double(height) / down, stored_page(image).samples != 1);
    if (!has_size || (across == down && finer <= most))
        return options ? std::optional(ocr_conversion_t{*options}) : std::nullopt;
    const int dots = finer <= most ? finer : std::max(int(most), 1);
    auto scaled = [dots](int side, int own) { return std::max(int(std::int64_t(side) * dots / own), 1); };
    return ocr_conversion_t{format("%s -%s %dx%d! -units PixelsPerInch -density %d",
                                   options.value_or("").c_str(), finer <= most ? "sample" : "scale",
                                   scaled(width, across), scaled(height, down), dots),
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
