#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "tools/pdf/folpdf_pages.h"
#include "tools/readers/jpeg_header.h"

#include <sys/stat.h>

bool do_jpeg_image(folpdf_run_t &run, const page_file_t &page) {
    ktl::unique_file in(tvk_fopen(page.image, "rb"));
    struct stat st {};
    if (!in || ::fstat(::fileno(in.get()), &st) != 0) {
        report_unopened("folpdf: do_jpeg_image", page.image, " not exist");
        return false;
    }
    jpeg_header_t header;
    if (!read_jpeg_header(in.get(), "read_jpeg_imginfo", header)
        || (header.decoded != JCS_GRAYSCALE && header.decoded != JCS_RGB)) {
        std::printf("folpdf: do_jpeg_image: ERROR: get jpeg info >%s<\n", page.image.c_str());
        return false;
    }
    auto own_dpi = static_cast<std::uint16_t>(header.x_density < 2 ? 300 : header.x_density);
    folpdf_img_info_t info{.dpi = page.dpi ? page.dpi : own_dpi,
                           .width = header.width,
                           .height = header.height,
                           .colormode = header.decoded == JCS_RGB ? FOLPDF_RGB : FOLPDF_GREY,
                           .compression = 1};
    folpdf_page_t description = describe_page(info);
    std::printf("width   %d\nheight  %d\ndpi     %d\nppi     %d\npwidth  %d\npheigth %d\n", info.width,
                info.height, info.dpi, info.dpi, description.pw, description.ph);
    int fd = ::fileno(in.get());
    if (!has_jpeg_end(fd, header.data_start)) {
        std::printf("folpdf: do_jpeg_image: ERROR: image is cut short >%s<\n", page.image.c_str());
        return false;
    }
    folpdf_new_page(run.pdf.get(), description);
    bool copied = copy_image_data(run, fd, 0, st.st_size);
    folpdf_page_end(run.pdf.get());
    if (!copied)
        std::printf("folpdf: ERROR: do_jpeg_image loop = 0 reading file >%s<\n", page.image.c_str());
    return copied;
}
