// One decoder for each image format. All give grey or RGB pixels of 8 bits a sample, or nothing.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "image/tvk_img.h"

#include <cstdio>

enum : int {
    TVK_IMG_LOAD_OK = 0, // without an image: a layout that is not supported, or a PNM file that is cut short
    TVK_IMG_LOAD_ERR_OPEN = 1,
    TVK_IMG_LOAD_ERR_FORMAT = 2,
    TVK_IMG_LOAD_ERR_MEMORY = 3, // also a size that no page has
    TVK_IMG_LOAD_ERR_IMAGE_PTR = 4,
    TVK_IMG_LOAD_ERR_LOAD = 5,
    TVK_IMG_LOAD_ERR_STOPPED = 6,
    TVK_IMG_LOAD_ERR_ACCESS = 7,
    TVK_IMG_LOAD_ERR_PNM_HEAD = 8,
    TVK_IMG_LOAD_ERR_PNM_SIZE = 9,
    TVK_IMG_LOAD_ERR_PDF = 10,
    TVK_IMG_LOAD_ERR_CORRUPT_JPEG = 11,
    TVK_IMG_LOAD_ERR_CORRUPT_TIFF = 12,
    TVK_IMG_LOAD_ERR_CORRUPT_BMP = 14
};

enum : int { IMG_TYP_RGB = 1, IMG_TYP_GREY = 3, IMG_TYP_FROM_PALETTE = 4 };

struct decoded_t {
    std::shared_ptr<tvk_img_t> image;
    int error = TVK_IMG_LOAD_OK;
    int width = 0, height = 0; // in the file; a JPEG image may have been reduced
    bool ends_early = false;   // JPEG data that is cut short: the rest of the image is grey
};

// What they decode: up to twice a sheet of A0 at 600 dpi.
bool is_page_size(std::int64_t width, std::int64_t height);

// Each tests `stop` after every row. Streams stand at the start of their file.

// With `least_width` it comes at a half, a quarter or an eighth of its size, as long as it stays that wide.
decoded_t jpegDecomp(std::FILE *stream, const ktl::stop_flag &stop, int least_width = 0);
decoded_t loadPnm(std::FILE *stream, const ktl::stop_flag &stop);
decoded_t loadPng(std::FILE *stream, const ktl::stop_flag &stop);
decoded_t loadTiff(cstr file, const ktl::stop_flag &stop);
decoded_t loadBmp(cstr file, const ktl::stop_flag &stop);
