/*
 * Chooses how a page image is to be recompressed or resampled and lets ImageMagick do it.
 * folpdf_compr finds the image's format in a table and calls its converter, which looks into the
 * file, builds the arguments and ends in folpdf_compr_call_unix. The job structure is shared along
 * the way: converters fill in the resolution they find, and folpdf_compr reads it afterwards to
 * tell the caller the result's. An output counts as converted only when it also passes is_usable;
 * otherwise the page keeps its original image.
 */
#include "tools/pdf/folpdf_compr.h"

#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "base/process/child.h"
#include "image/png_reader.h"
#include "image/tiff_rows.h"
#include "image/tvk_bmp.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "tools/pdf/folpdf_pages.h"

#include <cstdio>
#include <cstring>
#include <png.h>
#include <string>
#include <vector>

namespace {

struct folpdf_compr_t {
    std::string program;
    std::string image;
    int format; // of the image
    std::string output;
    bool compress;
    int resample;         // dots per inch; 0 to keep the image's
    resolution_t density; // of the scanned image
    resolution_t own;     // what its file says, where that can be trusted
};

// This decides the target: bitonal and grey images go to TIFF without loss, colour to JPEG when
// compression is asked for. Images with a palette are treated as grey too, which spares their few
// flat colours the losses of JPEG.
enum class content { bitonal, grey, colour };

// Runs the program with the image, these arguments and the output, whose format the prefix names.
int folpdf_compr_call_unix(const folpdf_compr_t &job, const std::vector<std::string> &arguments,
                           const char *prefix) {
    std::vector<std::string> command = {job.program, job.image + "[0]"}; // without its thumbnails
    // The program would take a "%d" for a page number, and so read or write another file.
    if ((job.image + job.output).find('%') != std::string::npos)
        command.insert(command.begin() + 1, {"-define", "filename:literal=true"});
    command.insert(command.end(), arguments.begin(), arguments.end());
    // For the prefix "tiff:" and the output "/t/compr.tmp" the last word is "tiff:/t/compr.tmp".
    // An empty prefix leaves the image in its own format, because the ending .tmp names none.
    command.push_back(prefix + job.output);
    std::printf("folpdf_compr_call_unix: script >%s \"%s\"", job.program.c_str(), job.image.c_str());
    for (const std::string &word : arguments)
        std::printf(" %s", word.c_str());
    std::printf(" \"%s\"<\n", command.back().c_str());
    for (const std::string &word : command)
        std::printf("print_argv >%s<\n", word.c_str());

    std::string output, errors;
    // Both streams are gathered apart and printed after the program has ended, so that their lines
    // do not mix.
    auto result = ktl::run_child(command, [&](std::string_view bytes, ktl::child_stream from) {
        (from == ktl::child_stream::output ? output : errors) += bytes;
    });
    // An error here means that the program did not run at all. That result makes add_page end the
    // run, as the following pages would fare no better.
    if (result.error) {
        std::printf(
            "folpdf_compr_call_unix: ERROR(143) spawning\nfolpdf_compr_call_unix: gerror message %s\n",
            std::strerror(result.error));
        return FOLPDF_COMPR_NO_PROGRAM;
    }
    std::printf("folpdf_compr_call_unix: spawning OK\n");
    if (!output.empty())
        std::printf("                 child_out_watch: >%s<\n%s", output.c_str(), output.c_str());
    if (!errors.empty())
        std::printf("                 child_err_watch: >%s<\n%s", errors.c_str(), errors.c_str());
    std::printf("                 child_watch_func %d close\n", result.status);
    // Any other exit status keeps the original image. A partly written output does no harm then,
    // because the caller turns to it only after FOLPDF_COMPR_CONVERTED.
    if (result.status == 0)
        return FOLPDF_COMPR_CONVERTED;
    std::printf("folpdf_compr_call_unix: ERROR(144)\n");
    return FOLPDF_COMPR_KEEP;
}

// ---- What is asked for, by the image's format

std::vector<std::string> resampling(const folpdf_compr_t &job) {
    // Whenever the result is not empty, its last word is the wanted resolution. do_jpeg_compr
    // relies on that.
    if (!job.resample)
        return {};
    std::string dpi = std::to_string(job.resample);
    // The program has to know the present resolution to work out the new size. If the file does
    // not tell it, the scan's is passed: 300 by 300 resampled to 150 gives "-density 300 -resample
    // 150", and 200 by 100 gives "-density 200x100". A PDF file has no pixels of its own, so none
    // is passed for it.
    if (!job.own && job.format != IMG_TYPE_PDF) {
        const auto [x, y, in_centimetres] = job.density.otherwise(usual_dpi);
        return {"-density", std::to_string(x) + (x == y ? "" : "x" + std::to_string(y)), "-resample", dpi};
    }
    // -resample counts in the image's own unit. An image with 118 dots per centimetre is therefore
    // first restated as about 300 per inch; otherwise 150 would be taken as dots per centimetre.
    if (job.own.per_centimetre)
        return {"-units", "PixelsPerInch", "-resample", dpi};
    return {"-resample", dpi};
}

void add(std::vector<std::string> &arguments, std::initializer_list<const char *> more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

// Flattens transparent parts onto white paper. JPEG has no transparency, and the colour hidden
// beneath such pixels would show.
void put_on_white(std::vector<std::string> &arguments) {
    add(arguments, {"-background", "white", "-alpha", "remove", "-alpha", "off"});
}

// Writes JPEG even when only resampling is asked for, unlike convert_as, which then leaves the
// format alone.
int convert_to_jpeg(folpdf_compr_t &job) {
    auto arguments = resampling(job);
    put_on_white(arguments);
    if (job.compress)
        add(arguments, {"-compress", "jpeg"});
    return folpdf_compr_call_unix(job, arguments, "jpeg:");
}

int convert_to_tiff(const folpdf_compr_t &job, std::vector<std::string> arguments, content kind) {
    if (job.compress)
        add(arguments, {"-compress", "zip"});
    // The program fails when it shall write a predictor into a TIFF file that is not compressed.
    if (job.compress || job.format != IMG_TYPE_TIFF)
        add(arguments, {"-define", "tiff:predictor=1"});
    if (kind == content::bitonal && job.resample) // only that makes greys, and it is very slow
        add(arguments, {"-monochrome"});
    // One bit per sample keeps a bitonal page bitonal; the others get eight.
    add(arguments, {"-depth", kind == content::bitonal ? "1" : "8"});
    return folpdf_compr_call_unix(job, arguments, job.compress ? "tiff:" : "");
}

int convert_as(const folpdf_compr_t &job, content kind) {
    auto arguments = resampling(job);
    // Done for PNG alone, since palette images in that format can have transparent entries.
    if (job.format == IMG_TYPE_PNG)
        put_on_white(arguments);
    return kind == content::colour ? folpdf_compr_call_unix(job, arguments, job.compress ? "jpeg:" : "")
                                   : convert_to_tiff(job, arguments, kind);
}

// None for an image that is cut short: the program would fill it up with grey and end with 0.
std::optional<jpeg_header_t> jpeg_header_of(cstr file) {
    ktl::unique_file in(tvk_fopen(file, "rb"));
    jpeg_header_t header;
    bool whole = in && read_jpeg_header(in.get(), "folpdf_compr", header) && is_whole_file(file);
    return whole ? std::optional(header) : std::nullopt;
}

int do_jpeg_compr(folpdf_compr_t &job) {
    // Without resampling there is nothing to gain, as the image is JPEG already and coding it
    // again would cost quality. An image that is cut short is left alone as well.
    auto header = job.resample ? jpeg_header_of(job.image) : std::nullopt;
    if (!header)
        return FOLPDF_COMPR_KEEP;
    job.own = resolution_of(*header);
    auto arguments = resampling(job);
    // Turns the last word "150" into "150x150". The list cannot be empty here, because a job
    // without resampling has returned above.
    arguments.back() += "x" + std::to_string(job.resample);
    return folpdf_compr_call_unix(job, arguments, "jpeg:");
}

int do_tiff_compr(folpdf_compr_t &job) {
    tiff_ptr tiff(tvk_TIFFOpen(job.image, "r"));
    if (!tiff) {
        report_unopened("tiff_compr", job.image);
        return FOLPDF_COMPR_KEEP;
    }
    auto value = [&](std::uint32_t tag) { return tiff_value<std::uint16_t>(tiff.get(), tag); };
    const int compression = value(TIFFTAG_COMPRESSION), photometric = value(TIFFTAG_PHOTOMETRIC);
    // Bits per pixel over all samples: 8 bits times 3 samples is 24, 1 times 1 is 1. Depths that
    // the switch does not list, such as 48, leave the image as it is.
    const int depth = value(TIFFTAG_BITSPERSAMPLE) * value(TIFFTAG_SAMPLESPERPIXEL);
    job.own = resolution_of(tiff.get());
    // Everything needed has been read, so the file is closed before the program opens it.
    tiff.reset();
    std::printf("tiff_compr: bpp=%d\n", depth);
    switch (depth) {
    case 1:
    case 2:
    case 4: {
        // Deflate is what the conversion would write too, so such an image stays unless its size
        // is to change.
        if (compression == COMPRESSION_DEFLATE && !job.resample)
            return FOLPDF_COMPR_KEEP;
        // Images of few bits are written compressed even when only resampling was asked for. This
        // also sets the "tiff:" prefix in convert_to_tiff.
        job.compress = true;
        // A palette of two entries can hold any two colours, so one bit alone does not make an
        // image black and white.
        return convert_as(job, depth == 1 && photometric != PHOTOMETRIC_PALETTE ? content::bitonal
                                                                                : content::grey);
    }
    case 8:
        return convert_as(job, content::grey);
    case 24:
    case 32:
        return convert_to_jpeg(job);
    }
    return FOLPDF_COMPR_KEEP;
}

int do_bmp_compr(folpdf_compr_t &job) {
    auto bmp = tvk_bmp_open_file(job.image, BMP_READ);
    if (!bmp || bmp->bmih.biSize == 0) {
        std::printf("bmp_compr: ERROR %s >%s<\n", bmp ? "load" : "open", job.image.c_str());
        // Unlike a failed conversion, this result ends the run in add_page.
        return FOLPDF_COMPR_UNREADABLE;
    }
    int bits = bmp->bmih.biBitCount;
    std::printf("bmp_compr: biBitCount=%d\n", bits);
    switch (bits) {
    case 1:
    case 2:
    case 4:
    case 8:
        // is_black_and_white is false for more than one bit, so 2, 4 and 8 bits come out as grey,
        // with or without a palette.
        return convert_as(job, is_black_and_white(*bmp) ? content::bitonal : content::grey);
    case 24:
        return convert_as(job, content::colour);
    }
    return FOLPDF_COMPR_KEEP;
}

int do_png_compr(folpdf_compr_t &job) {
    ktl::unique_file in(tvk_fopen(job.image, "rb"));
    if (!in) {
        std::printf("png_compr: ERROR open >%s<\n", job.image.c_str());
        return FOLPDF_COMPR_UNREADABLE;
    }
    png_reader png(in.get());
    if (!png.ok()) {
        std::printf("png_compr: ERROR create read struct >%s<\n", job.image.c_str());
        return FOLPDF_COMPR_UNREADABLE;
    }
    // The info file's resolution goes before the one in the PNG file. job.own stays unset, so
    // resampling passes the density to the program and folpdf_compr reports it for the result.
    job.density = job.density.otherwise({png.dpi_x, png.dpi_y});
    switch (png.color_type) {
    case PNG_COLOR_TYPE_GRAY:
    case PNG_COLOR_TYPE_PALETTE:
        return convert_as(job, content::grey);
    case PNG_COLOR_TYPE_RGB:
        return convert_as(job, content::colour);
    }
    // Images with an alpha channel arrive here and keep their file.
    return FOLPDF_COMPR_KEEP;
}

int do_pnm_compr(folpdf_compr_t &job) {
    switch (job.format) {
    case IMG_TYPE_PBM:
        return convert_as(job, content::bitonal);
    case IMG_TYPE_PGM:
        return convert_as(job, content::grey);
    case IMG_TYPE_PPM:
        return convert_as(job, content::colour);
    }
    // IMG_TYPE_TEST is sent here by the table but has no case, so it is kept.
    return FOLPDF_COMPR_KEEP;
}

int keep(folpdf_compr_t &) {
    return FOLPDF_COMPR_KEEP;
}

// The program ends with 0 also when it wrote what no page can be made of, such as a CMYK JPEG.
bool is_usable(cstr file) {
    const int format = tvk_read_img_format(file);
    // All values from IMG_TYPE_JFIF to IMG_TYPE_JPEG count as JPEG, so a new format must not be
    // numbered between them.
    if (format < IMG_TYPE_JFIF || format > IMG_TYPE_JPEG)
        return is_whole_file(file);
    auto header = jpeg_header_of(file);
    // The same two colour spaces that do_jpeg_image accepts. A result refused here costs just the
    // conversion, whereas there it would end the run.
    return header && (header->decoded == JCS_GRAYSCALE || header->decoded == JCS_RGB);
}

// Rows with keep exist for their message: the format is recognised but not converted. The
// converters get the job unprotected because they fill in own, density or compress.
constexpr struct {
    int format;
    const char *found;
    int (*convert)(folpdf_compr_t &job);
} formats[] = {
    {IMG_TYPE_PBM, "image type pnm p4", do_pnm_compr},
    {IMG_TYPE_PGM, "image type pnm p5", do_pnm_compr},
    {IMG_TYPE_PPM, "image type pnm p6", do_pnm_compr},
    {IMG_TYPE_TEST, "image type pnm test", do_pnm_compr},
    {IMG_TYPE_JFIF, "image_type: jfif", do_jpeg_compr},
    {IMG_TYPE_JFXX, "image_type: jfxx", do_jpeg_compr},
    {IMG_TYPE_JPEG, "image_type: jpeg", do_jpeg_compr},
    {IMG_TYPE_TIFF, "image type tiff", do_tiff_compr},
    {IMG_TYPE_BMP, "image type bmp", do_bmp_compr},
    {IMG_TYPE_PDF, "image type pdf", convert_to_jpeg},
    {IMG_TYPE_PNG, "image type png", do_png_compr},
    {IMG_TYPE_PBM_PLAIN, "not supported image type pnm p1", keep},
    {IMG_TYPE_PGM_PLAIN, "not supported image type pnm p2", keep},
    {IMG_TYPE_PPM_PLAIN, "not supported image type pnm p3", keep},
    {IMG_TYPE_JP2, "not supported image type jp2", keep},
};

} // namespace

int folpdf_compr(cstr program, cstr image, cstr output, cstr info, int compress, int resample,
                 resolution_t &dpi) {
    if (!compress && !resample)
        return FOLPDF_COMPR_KEEP;
    // Removes an older output, so that is_usable cannot judge a former page's file.
    tvk_unlink(output);
    std::printf("folpdf_compr: prg        >%s<\n", program.c_str());
    std::printf("folpdf_compr: image_file >%s<\n", image.c_str());
    std::printf("folpdf_compr: compr_file >%s<\n", output.c_str());
    std::printf("folpdf_compr: resample    %d\n", resample);
    folpdf_compr_t job{.program = program.str(),
                       .image = image.str(),
                       .format = tvk_read_img_format(image),
                       .output = output.str(),
                       .compress = compress != 0,
                       .resample = resample,
                       .density = resolution_of_info(info, "image_dpi", "image_ppi")};
    for (const auto &[format, found, convert] : formats)
        if (format == job.format) {
            std::printf("folpdf_compr: %s >%s<\n", found, job.image.c_str());
            int result = convert(job);
            if (result != FOLPDF_COMPR_CONVERTED)
                return result;
            if (!is_usable(output)) {
                std::printf("folpdf_compr: WARNING: result not usable >%s<\n", job.output.c_str());
                return FOLPDF_COMPR_KEEP;
            }
            // convert has set job.own by now if the image states its resolution, and the result
            // then carries it on. Otherwise dpi is set here: 150 after resampling to 150, else the
            // scan's 300, or usual_dpi when nothing is known.
            if (!job.own && format != IMG_TYPE_PDF) // the program writes none then, or the old one
                dpi = resample ? resolution_t(resample) : job.density.otherwise(usual_dpi);
            return result;
        }
    std::printf("folpdf_compr: image type none %d >%s<\n", job.format, job.image.c_str());
    return FOLPDF_COMPR_KEEP;
}
