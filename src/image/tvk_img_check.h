// Tells image formats by the first bytes of a file, and sizes by its header.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tiffio.h>

enum : int {
    IMG_TYPE_NONE = 0,
    IMG_TYPE_PBM = 1,
    IMG_TYPE_PGM = 2,
    IMG_TYPE_PPM = 3,
    IMG_TYPE_JFIF = 4,
    IMG_TYPE_JFXX = 5,
    IMG_TYPE_JPEG = 6,
    IMG_TYPE_TIFF = 7,
    IMG_TYPE_BMP = 8,
    IMG_TYPE_TEST = 9,
    IMG_TYPE_PDF = 10,
    IMG_TYPE_PBM_PLAIN = 11,
    IMG_TYPE_PGM_PLAIN = 12,
    IMG_TYPE_PPM_PLAIN = 13,
    IMG_TYPE_PNG = 14,
    IMG_TYPE_JP2 = 15,
    IMG_TYPE_PLACEHOLDER = 16
};

int tvk_get_img_format(std::string_view first_bytes);
// -1, with a log line, when the file cannot be opened.
int tvk_read_img_format(cstr path);
int tvk_read_img_format(int fd, cstr name);
const char *tvk_get_img_ext(int format);

// The words of a PNM header, comments skipped. Nothing when none can be read.
std::optional<std::string> tvk_pnm_get_word(std::FILE *stream);
// The next one or two of them as numbers. 1, or 0 when a word is missing or no number.
int tvk_pnm_get_gray(std::FILE *stream, unsigned &max);
int tvk_pnm_get_x_y(std::FILE *stream, unsigned &width, unsigned &height);

struct tvk_pnm_header_t {
    unsigned format = 0;
    unsigned width = 0;
    unsigned height = 0;
    unsigned max = 0;
};
// 0 or 1. The stream is left at the first pixel.
int tvk_pnm_get_header(std::FILE *stream, tvk_pnm_header_t &header);

// The format when the size could be read, else 0.
int tvk_img_check_get_wh(cstr path, int &width, int &height);
// 0; -1 when the file cannot be opened; IMG_CHECK_TIFF_TOO_LARGE.
enum : int { IMG_CHECK_TIFF_TOO_LARGE = 0x24024001 };
int tvk_img_check(cstr path);

// TIFFOpen with a descriptor that children do not inherit. Null when it cannot be opened.
TIFF *tvk_TIFFOpen(cstr path, const char *mode, TIFFOpenOptions *options = nullptr);
struct tiff_closer {
    void operator()(TIFF *tiff) const { TIFFClose(tiff); }
};
using tiff_ptr = std::unique_ptr<TIFF, tiff_closer>;
