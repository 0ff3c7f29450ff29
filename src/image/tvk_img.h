// Decoded images in memory, shared by threads, and copies of rectangles between them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct tvk_img_t {
    int imgFd = 0;
    std::uint8_t imgInfo = 0;
    int imgTyp = 0;    // 3 one channel, 1 three, 4 three from a palette or BMP source
    int imgSrcTyp = 0; // format number of the file
    int imgDstTyp = 0;
    std::size_t imgSize = 0;
    int imgWidth = 0;
    int imgHeight = 0;
    std::size_t imgBpl = 0; // bytes a line
    int imgXDpi = 300;
    int imgYDpi = 300;
    std::vector<std::uint32_t> rgb; // 0x00RRGGBB
    int imgBpp = 0;                 // bits a pixel
    int imgAlign = 1;
    std::size_t imgMemSize = 0;
    std::unique_ptr<std::uint8_t[]> imgMemory;
};

// Pixels uninitialised. Null, with a log line, when there is no memory for them or the size makes no sense.
std::shared_ptr<tvk_img_t> tvk_img_new(int width, int height, int bpp, int align, int typ);

// Bytes a line, aligned to 2, 4 or 8 bytes (other values add nothing): up with IMG_LINE_ROUND_UP, else down.
// With IMG_LINE_PIXELS the width counts pixels of `bits` bits, else bytes. 0 for an unknown depth.
enum : int { IMG_LINE_ROUND_UP = 1, IMG_LINE_PIXELS = 2 };
std::size_t tvk_img_calc_line_size(std::size_t width, int bits, int align, int flags);

// A rectangle in memory that is organised in lines.
struct tvk_blt_t {
    std::uint8_t *m = nullptr;
    std::size_t bpl = 0;
    std::size_t size = 0;
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::int32_t w = 0;
    std::int32_t h = 0;
    std::uint32_t bpp = 0; // bytes a pixel

    // The memory line of the rectangle's line `i`.
    std::uint8_t *line(std::int64_t i) const { return m + static_cast<std::int64_t>(bpl) * (y + i); }
};

// Copy the source rectangle to the destination's origin. The caller keeps it inside the destination.
void tvk_bitblt_01(const tvk_blt_t &src, const tvk_blt_t &dst);
void tvk_bitblt_08(const tvk_blt_t &src, const tvk_blt_t &dst);
void tvk_bitblt_24(const tvk_blt_t &src, const tvk_blt_t &dst);
void tvk_bitblt_indexed_08_24(const tvk_blt_t &src, const tvk_blt_t &dst, const std::uint32_t *table);

// `n` pixels of 1 bit, from the most significant bit on, as bytes.
void tvk_img_bit_to_gray(const std::uint8_t *bits, std::uint8_t *out, std::uint8_t one, std::uint8_t zero,
                         int n);
// The way back, for bytes of 0 and 255. Those like `one` become set bits.
void tvk_img_gray_to_bit(const std::uint8_t *gray, std::uint8_t *bits, std::uint8_t one, int n);
// In place, for `n` pixels of 3 bytes.
void tvk_img_bgr_to_rgb(std::uint8_t *line, int n);
// In place, for lines of 1 or 8 bits a pixel; others stay as they are.
void MiscMirrorLine(std::uint8_t *line, int n, int bits);
