/*
 * Puts a JPEG image on a PDF page. The file's bytes go into the document unchanged, except for
 * arithmetic coding, where the image is decoded and its pixels are written. do_jpeg_image makes
 * its checks before it opens the page, so a refused image leaves no page begun.
 */
#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "image/load/decoders.h"
#include "image/whole_file.h"
#include "tools/pdf/folpdf_pages.h"
#include "tools/readers/jpeg_header.h"

#include <sys/stat.h>

namespace {

// For a coding that readers of PDF files need not know.
bool write_pixels(folpdf_run_t &run, std::FILE *in) {
    // Reading the header has moved the file position, and the decoder needs the image from its
    // start.
    std::rewind(in);
    auto image = jpegDecomp(in, ktl::stop_flag()).image;
    // Rows lie imgBpl bytes apart, which may be more than their pixels take. For 100 pixels of 24
    // bits 300 bytes are written and any padding is left out.
    for (int y = 0; image && y < image->imgHeight; y++)
        folpdf_write_data(run.pdf.get(),
                          {reinterpret_cast<const char *>(&image->imgMemory[y * image->imgBpl]),
                           std::size_t(image->imgWidth) * image->imgBpp / 8});
    return image != nullptr;
}

} // namespace

bool do_jpeg_image(folpdf_run_t &run, const page_file_t &page) {
    ktl::unique_file in(tvk_fopen(page.image, "rb"));
    struct stat st {};
    if (!in || ::fstat(::fileno(in.get()), &st) != 0) {
        report_unopened("folpdf: do_jpeg_image", page.image, " not exist");
        return false;
    }
    jpeg_header_t header;
    // An image that decodes to CMYK is refused here.
    if (!read_jpeg_header(in.get(), "read_jpeg_imginfo", header)
        || (header.decoded != JCS_GRAYSCALE && header.decoded != JCS_RGB)) {
        std::printf("folpdf: do_jpeg_image: ERROR: get jpeg info >%s<\n", page.image.c_str());
        return false;
    }
    // compression tells the page whether its data is a JPEG stream or plain pixels, so it must
    // agree with the choice between copy_image_data and write_pixels below.
    folpdf_img_info_t info{.dpi = page.resolution(resolution_of(header)),
                           .width = header.width,
                           .height = header.height,
                           .colormode = header.decoded == JCS_RGB ? FOLPDF_RGB : FOLPDF_GREY,
                           .compression = !header.is_arithmetic};
    folpdf_page_t description = describe_page(info);
    std::printf("width   %d\nheight  %d\ndpi     %d\nppi     %d\npwidth  %d\npheigth %d\n", info.width,
                info.height, info.dpi.x, info.dpi.x, description.pw, description.ph);
    if (!is_whole_file(page.image)) { // decoders show the rest in grey
        std::printf("folpdf: do_jpeg_image: ERROR: image is cut short >%s<\n", page.image.c_str());
        return false;
    }
    folpdf_new_page(run.pdf.get(), description);
    // A copy runs from offset 0 over the size that fstat gave, header included, because a PDF file
    // holds JPEG images as whole streams.
    bool copied = header.is_arithmetic ? write_pixels(run, in.get())
                                       : copy_image_data(run, ::fileno(in.get()), 0, st.st_size);
    // Also ends the page after a failed copy; the caller learns of the failure from the result.
    folpdf_page_end(run.pdf.get());
    if (!copied)
        std::printf("folpdf: ERROR: do_jpeg_image loop = 0 reading file >%s<\n", page.image.c_str());
    return copied;
}
