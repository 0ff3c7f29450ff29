#include "tools/pdf/folpdf_pages.h"

#include "base/files/misc_io.h"
#include "cfg/ktl_cfg.h"
#include "image/tvk_img_check.h"
#include "skv-client/parameters/skv_par.h"
#include "tools/readers/pdf_image.h"

#include <cstdio>
#include <cstdlib>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr struct {
    int format;
    const char *found;
    bool (*read)(folpdf_run_t &run, const page_file_t &page);
    const char *failed;
} readers[] = {
    {IMG_TYPE_PBM, "folpdf: image type pnm p4 (pbm)", do_pnm_image,
     "folpdf: ERROR: do_pnm_image type pnm p4"},
    {IMG_TYPE_PGM, "folpdf: image type pnm p5 (pgm)", do_pnm_image, "EROR: do_pnm_image type pnm p5"},
    {IMG_TYPE_PPM, "folpdf: image type pnm p6 (ppm)", do_pnm_image,
     "folpdf: ERROR: do_pnm_image type pnm p6"},
    {IMG_TYPE_PBM_PLAIN, "folpdf: image type pnm p1", do_pnm_image,
     "folpdf: ERROR: do_pnm_image type pnm p1"},
    {IMG_TYPE_PGM_PLAIN, "folpdf: image type pnm p2", do_pnm_image,
     "folpdf: ERROR: do_pnm_image type pnm p2"},
    {IMG_TYPE_PPM_PLAIN, "folpdf: image type pnm p3", do_pnm_image,
     "folpdf: ERROR: do_pnm_image type pnm p3"},
    {IMG_TYPE_TEST, "folpdf: image type pnm test", do_pnm_image, "folpdf: ERROR: do_pnm_image type pnm test"},
    {IMG_TYPE_JFIF, "folpdf: image_type: jfif", do_jpeg_image, "folpdf: ERROR: do_jpeg_image: jfif"},
    {IMG_TYPE_JFXX, "folpdf: image_type: jfxx", do_jpeg_image, "folpdf: ERROR: do_jpeg_image: jfxx"},
    {IMG_TYPE_JPEG, "folpdf: image_type: jpeg", do_jpeg_image, "folpdf: ERROR: do_jpeg_image jpeg"},
    {IMG_TYPE_TIFF, "folpdf: image type tiff", do_tiff_image, "folpdf: ERROR: do_tiff_image type tiff"},
    {IMG_TYPE_BMP, "folpdf: image type bmp", do_bmp_image, "folpdf: ERROR: do_bmp_image type bmp"},
    {IMG_TYPE_PDF, "folpdf: image_type: pdf", do_pdf_image, "folpdf: ERROR: do_pdf_image: pdf"},
    {IMG_TYPE_PNG, "folpdf: image type png", do_png_image, "folpdf: ERROR: do_png_image type png"},
};

// The resolution that the settings of an old scan name; 0, with a message, when they name none.
std::uint16_t dpi_of_settings(ktl_cfg_handle_t cfg) {
    const char *why = nullptr;
    std::uint16_t dpi = 0;
    std::string settings = ktl_cfg_id_get_str(cfg, "settings", nullptr);
    if (settings.empty())
        why = "reading settings string";
    else if (auto value = skv_par_str_get_par(settings, "dpi"); !value)
        why = "read dpi";
    else if (dpi = static_cast<std::uint16_t>(std::strtol(value->c_str(), nullptr, 10)); dpi == 0)
        why = "calculate dpi";
    if (why)
        std::printf("folpdf: ERROR: %s\n", why);
    return dpi;
}

} // namespace

resolution_t page_file_t::resolution(const resolution_t &own) const {
    resolution_t known = dpi.otherwise(own);
    return known ? known : resolution_of_info(info).otherwise(usual_dpi);
}

bool folpdf_add_page(folpdf_run_t &run, const std::string &image, const std::string &info,
                     const resolution_t &dpi) {
    page_file_t page{image, info, tvk_read_img_format(image), dpi};
    for (const auto &reader : readers)
        if (reader.format == page.format) {
            std::printf("%s >%s<\n", reader.found, image.c_str());
            bool added = reader.read(run, page);
            if (!added)
                std::printf("%s >%s<\n", reader.failed, image.c_str());
            return added;
        }
    std::printf("folpdf: ERROR image type none %d >%s<\n", page.format, image.c_str());
    return false;
}

bool read_pdf_image_info(folpdf_img_info_t &info, const std::string &path) {
    if (!tvk_exists(path)) {
        std::printf("folpdf: ERROR: missing img info file   >%s<\n", path.c_str());
        return false;
    }
    auto cfg = ktl_cfg_open_read(path);
    if (!cfg || cfg->error) {
        std::printf("folpdf: ERROR: open img info file   >%s<\n", path.c_str());
        return false;
    }
    bool complete = true;
    auto get = [&](const char *id, int otherwise) {
        ktl_cfg_value_t value;
        int code = ktl_cfg_id_get(&cfg->item, id, KTL_CFG_TYP_INT, value, std::int64_t{otherwise});
        if (code != KTL_CFG_OK && code != KTL_CFG_ERR_NO_VALUE) {
            complete = false;
            std::printf("folpdf: ERROR: info file get var %s %d\n", id, code);
        }
        const auto *number = std::get_if<std::int64_t>(&value);
        return static_cast<std::uint32_t>(number ? *number : otherwise);
    };
    info = {};
    if (cfg->version > 0) {
        // As it is used: of 65536, for one, nothing is left.
        info.dpi = resolution_t(std::uint16_t(get("image_ppi", 0)))
                       .otherwise(ktl_cfg_id_get_int(&cfg->item, "image_dpi", 0))
                       .otherwise(usual_dpi);
        if (const resolution_t axes = resolution_of_info(path); axes.x != axes.y)
            info.dpi = axes;
    } else {
        std::printf("folpdf: WARNING: old img info file >%s<\n", path.c_str());
        info.dpi = dpi_of_settings(&cfg->item);
        if (!info.dpi)
            return false;
    }
    info.width = get("image_width", 0);
    info.height = get("image_height", 0);
    if (cfg->version > 0) {
        get("image_pwidth", 0);
        get("image_pheight", 0);
        info.colormode = get("pdf_colormode", 1);
        info.compression = get("pdf_compr", 1);
    }
    return complete;
}

folpdf_page_t describe_page(const folpdf_img_info_t &info) {
    auto points = [](std::uint32_t pixels, int dpi) {
        return static_cast<std::uint32_t>(std::max<std::uint64_t>(std::uint64_t{pixels} * 72 / dpi, 1));
    };
    bool sized = info.pwidth && info.pheight;
    return {.pw = sized ? info.pwidth : points(info.width, info.dpi.x),
            .ph = sized ? info.pheight : points(info.height, info.dpi.y),
            .w = info.width,
            .h = info.height,
            .colormode = info.colormode,
            .compression = info.compression};
}

bool copy_image_data(folpdf_run_t &run, int fd, off_t offset, off_t size) {
    struct stat st {};
    if (::fstat(fd, &st) != 0 || offset > st.st_size || size > st.st_size - offset)
        return false;
    folpdf_count_data(run.pdf.get(), size);
    return run.output.copy(fd, offset, size);
}

void report_unopened(const char *reader, const std::string &path, const char *missing) {
    const char *why = !tvk_exists(path) ? missing : tvk_access(path, R_OK) != 0 ? " no read access" : " open";
    std::printf("%s: ERROR:%s >%s<\n", reader, why, path.c_str());
}

bool do_pdf_image(folpdf_run_t &run, const page_file_t &page) {
    bool started = false;
    auto start = [&](const pdf_image_t &image) {
        if (run.verbose)
            std::fprintf(
                stderr,
                "pwidth\t%u\npheight\t%u\nuser_unit\t%lf\nwidth\t%u\nheight\t%u\ncmode\t%u\ncompr\t%u\n"
                "==========================\n",
                image.pwidth, image.pheight, image.user_unit, image.width, image.height,
                unsigned(image.colormode), unsigned(image.compression));
        folpdf_new_page(run.pdf.get(), {.pw = image.pwidth,
                                        .ph = image.pheight,
                                        .w = image.width,
                                        .h = image.height,
                                        .colormode = static_cast<std::uint32_t>(image.colormode),
                                        .compression = static_cast<std::uint32_t>(image.compression),
                                        // Group 4 data decodes to the opposite of plain samples.
                                        .minisblack = image.compression != 0,
                                        .place = image.place});
        started = true;
    };
    auto write = [&](std::string_view bytes) { folpdf_write_data(run.pdf.get(), bytes); };
    bool whole = image_via_pdfimages(page.image, start, write);
    if (!started)
        report_unopened("folpdf: do_pdf_image", page.image);
    else
        folpdf_page_end(run.pdf.get());
    return started && whole;
}
