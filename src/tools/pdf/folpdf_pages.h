// The readers of folpdf: each turns one image file into one page, or fails with a message.
#pragma once

#include "tools/pdf/folpdf_run.h"
#include "tools/readers/resolution.h"

#include <cstdint>
#include <string>

struct folpdf_img_info_t { // a page as the writer is told about it
    resolution_t dpi = usual_dpi;
    std::uint32_t pwidth = 0; // the page in points; 0: from the pixels and the resolution
    std::uint32_t pheight = 0;
    std::uint32_t width = 0; // the image in pixels
    std::uint32_t height = 0;
    std::uint32_t colormode = FOLPDF_RGB;
    std::uint32_t compression = 0;
};

struct page_file_t {
    std::string image;
    std::string info; // what the scan engine wrote about it
    int format = 0;
    resolution_t dpi; // when it is known it holds over the image's own

    // The first that is known of that one, the image's own and the info file's.
    resolution_t resolution(const resolution_t &own) const;
};

// False, with a message, when the file is missing or makes no sense.
[[nodiscard]] bool read_pdf_image_info(folpdf_img_info_t &info, const std::string &path);

bool do_pnm_image(folpdf_run_t &run, const page_file_t &page);
bool do_jpeg_image(folpdf_run_t &run, const page_file_t &page);
bool do_tiff_image(folpdf_run_t &run, const page_file_t &page);
bool do_bmp_image(folpdf_run_t &run, const page_file_t &page);
bool do_png_image(folpdf_run_t &run, const page_file_t &page);
bool do_pdf_image(folpdf_run_t &run, const page_file_t &page);

// ---- What the readers have in common

// The page's form, ready for folpdf_new_page.
folpdf_page_t describe_page(const folpdf_img_info_t &info);
// Image data straight from a file. False when the file does not hold that much.
[[nodiscard]] bool copy_image_data(folpdf_run_t &run, int fd, off_t offset, off_t size);
bool is_black_and_white(const tvk_bmp_file_t &bmp);
// Says why `reader` cannot open an image.
void report_unopened(const char *reader, const std::string &path, const char *missing = "not exist");
// A TIFF image on a page of this size or, when that is 0, of the size that its resolution gives.
[[nodiscard]] bool add_tiff_page(folpdf_run_t &run, const page_file_t &page, folpdf_img_info_t size = {});
