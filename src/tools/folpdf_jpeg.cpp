#include "base/file_io.h"
#include "base/misc_io.h"
#include "base/report.h"
#include "tools/folpdf_pages.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <fcntl.h>
#include <jpeglib.h>
#include <string_view>
#include <sys/stat.h>

namespace {

struct jpeg_errors {
    jpeg_error_mgr manager; // first, so that the library's pointer to it leads here
    std::jmp_buf give_up;
};

void error_exit(j_common_ptr decoder) {
    auto *errors = reinterpret_cast<jpeg_errors *>(decoder->err);
    ktl::report("read_jpeg_imginfo: ERROR %d error_exit\n", errors->manager.msg_code);
    std::longjmp(errors->give_up, 1);
}

// The library jumps out of here: nothing in this function may need a destructor.
bool read_jpeg_imginfo(folpdf_img_info_t &info, std::FILE *in, long &data_start) {
    jpeg_decompress_struct decoder;
    jpeg_errors errors;
    decoder.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = error_exit;
    if (setjmp(errors.give_up)) {
        ktl::report("read_jpeg_imginfo: ERROR 1:0 jpeg_read_header\n");
        jpeg_destroy_decompress(&decoder);
        return false;
    }
    jpeg_create_decompress(&decoder);
    jpeg_stdio_src(&decoder, in);
    jpeg_read_header(&decoder, TRUE);
    bool grey = decoder.out_color_space == JCS_GRAYSCALE, colour = decoder.out_color_space == JCS_RGB;
    info.colormode = grey ? FOLPDF_GREY : FOLPDF_RGB;
    info.compression = 1;
    // Without a density in the file the library says 1.
    info.dpi = decoder.X_density < 2 ? 300 : decoder.X_density;
    info.width = decoder.image_width;
    info.height = decoder.image_height;
    data_start = std::ftell(in) - static_cast<long>(decoder.src->bytes_in_buffer);
    jpeg_destroy_decompress(&decoder);
    return grey || colour;
}

// Whether the marker that ends an image stands behind `start`: decoders show a page that was cut short with a
// grey rest. It is found at once unless something else follows the image.
bool has_end(int fd, off_t start, off_t size) {
    std::string block(1 << 16, '\0');
    while (size - start >= 2) {
        off_t from = std::max(start, size - static_cast<off_t>(block.size()));
        ssize_t count = ktl::read_all_at(fd, block.data(), size - from, from);
        if (count < 0)
            return false;
        if (std::string_view(block.data(), count).find("\xff\xd9") != std::string_view::npos)
            return true;
        size = from + (from > start); // the marker may lie across
    }
    return false;
}

} // namespace

bool do_jpeg_image(folpdf_run_t &run, const page_file_t &page) {
    ktl::unique_file in(tvk_fopen(page.image, "rb"));
    struct stat st {};
    if (!in || ::fstat(::fileno(in.get()), &st) != 0) {
        report_unopened("folpdf: do_jpeg_image", page.image, " not exist");
        return false;
    }
    folpdf_img_info_t info;
    long data_start = 0;
    if (!read_jpeg_imginfo(info, in.get(), data_start)) {
        std::printf("folpdf: do_jpeg_image: ERROR: get jpeg info >%s<\n", page.image.c_str());
        return false;
    }
    if (page.dpi)
        info.dpi = page.dpi;
    folpdf_page_t description = describe_page(info);
    std::printf("width   %d\nheight  %d\ndpi     %d\nppi     %d\npwidth  %d\npheigth %d\n", info.width,
                info.height, info.dpi, info.dpi, description.pw, description.ph);
    int fd = ::fileno(in.get());
    if (!has_end(fd, data_start, st.st_size)) {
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
