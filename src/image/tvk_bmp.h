// BMP files, read and written by the line.
#pragma once

#include "base/core/cstr.h"

#include <cstdint>
#include <cstdio>
#include <memory>
#include <vector>

// The three records lie in the file as they are in memory.
struct [[gnu::packed]] tvk_bmp_file_header_t {
    std::uint16_t bfType = 0;
    std::uint32_t bfSize = 0;
    std::uint16_t bfRes1 = 0;
    std::uint16_t bfRes2 = 0;
    std::uint32_t bfOffBits = 0;
};

struct tvk_bmp_info_header_t {
    std::uint32_t biSize = 0;
    std::int32_t biWidth = 0;
    std::int32_t biHeight = 0; // positive after reading
    std::uint16_t biPlanes = 0;
    std::uint16_t biBitCount = 0;
    std::uint32_t biCompression = 0;
    std::uint32_t biSizeImage = 0;
    std::int32_t biXPelsPerMeter = 0;
    std::int32_t biYPelsPerMeter = 0;
    std::uint32_t biClrUsed = 0;
    std::uint32_t biClrImportant = 0;
};

struct tvk_bmp_rgb_quad_t {
    std::uint8_t rgbBlue = 0;
    std::uint8_t rgbGreen = 0;
    std::uint8_t rgbRed = 0;
    std::uint8_t rgbReserved = 0;
};

enum : int { BMP_READ = 1, BMP_READ_WRITE = 2, BMP_APPEND = 4 };

struct tvk_bmp_file_t {
    std::FILE *fp = nullptr;
    std::int64_t linesize = 0;
    std::int32_t heightorg = 0; // as stored: negative for lines from the top down
    tvk_bmp_file_header_t bmfh;
    tvk_bmp_info_header_t bmih;
    std::vector<tvk_bmp_rgb_quad_t> coltab; // empty, or 256 entries of which biClrUsed are in the file

    tvk_bmp_file_t() = default;
    tvk_bmp_file_t(const tvk_bmp_file_t &) = delete;
    ~tvk_bmp_file_t();
};

// Null, with a log line, when it cannot be opened or, for BMP_READ, is no BMP file. BMP_APPEND reads nothing:
// the caller fills the headers and linesize, and writes header and lines in the order of the file.
std::unique_ptr<tvk_bmp_file_t> tvk_bmp_open_file(cstr path, int mode);
// Line 0 is the top one. `buffer` holds linesize bytes. 1, or 0 when it could not be read whole.
int tvk_bmp_read_line(tvk_bmp_file_t &bmp, void *buffer, int line);
// Into a file that is stored from the bottom up. 1 when the line is in the file, else 0 with a log line.
[[nodiscard]] int tvk_bmp_write_line(tvk_bmp_file_t &bmp, const void *buffer, int line);
// Both headers and the colour table, which never reaches into the pixels. 1 when they are in the file, else
// 0.
[[nodiscard]] int tvk_bmp_write_header(tvk_bmp_file_t &bmp);
void tvk_bmp_print_header(const tvk_bmp_file_t &bmp, std::FILE *stream);
void tvk_bmp_print_coltab(const tvk_bmp_file_t &bmp, std::FILE *stream);
// Bytes a stored line; 0 for a depth that BMP files do not have.
std::int64_t tvk_bmp_calc_line_size(std::int64_t width, int bits);
