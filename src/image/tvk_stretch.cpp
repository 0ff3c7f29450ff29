/*
 * Resizes one rectangle of pixels into another by picking one source pixel, blending four, or
 * averaging a box of them. The public functions check their arguments with can_draw() and then
 * call the template of their method for 1 or 3 channels; the 8-bit ones set the pixel size to one
 * byte through with_bpp(). The templates go through the destination line by line and get source
 * positions from the index times step(). The rectangles are not checked against the size of the
 * memory, so callers must keep them inside.
 */
#include "image/tvk_stretch.h"

#include "base/core/log.h"
#include "base/core/tvk_time.h"

#include <algorithm>
#include <vector>

// Positions and steps are fixed-point numbers with 16 fraction bits.

namespace {

// Stops at the first missing thing, so src->m is read only when src exists. The test for positive
// sizes also keeps step() from dividing by zero.
bool can_draw(const char *warning, const tvk_blt_t *src, const tvk_blt_t *dst) {
    const char *missing = !src ? "!src" : !dst ? "!dst" : !src->m ? "!src->m" : !dst->m ? "!dst->m" : nullptr;
    if (missing)
        LogPrint(1, "%s%s\n", warning, missing);
    return !missing && src->w > 0 && src->h > 0 && dst->w > 0 && dst->h > 0;
}

tvk_blt_t with_bpp(const tvk_blt_t &blt, std::uint32_t bpp) {
    tvk_blt_t result = blt;
    result.bpp = bpp;
    return result;
}

// The way in the source for one destination pixel: 300 to 200 gives 98304, which is 1.5. Rounding
// down keeps the last index times the step below the source size.
std::int64_t step(int src_size, int dst_size) {
    return (std::int64_t{src_size} << 16) / dst_size;
}

// Positions are rounded down: 3 pixels to 2 takes 0 and 1. Only `channels` bytes are written, so
// the fourth byte of a 4-byte destination pixel stays.
template <int channels>
void nearest(const tvk_blt_t &src, const tvk_blt_t &dst) {
    std::int64_t step_x = step(src.w, dst.w);
    std::int64_t step_y = step(src.h, dst.h);
    for (int i = 0; i < dst.h; ++i) {
        const std::uint8_t *from = src.line(i * step_y >> 16) + std::int64_t{src.x} * src.bpp;
        std::uint8_t *to = dst.line(i) + std::int64_t{dst.x} * dst.bpp;
        for (int j = 0; j < dst.w; ++j, to += dst.bpp)
            std::copy_n(from + (j * step_x >> 16) * src.bpp, channels, to);
    }
}

template <int channels>
void bilinear(const tvk_blt_t &src, const tvk_blt_t &dst) {
    // One less than the size, so that a neighbour exists: from 5 columns to 8 the step is 0.5, and
    // the last pixel, at 3.5, blends columns 3 and 4.
    std::int64_t step_x = step(src.w - 1, dst.w);
    std::int64_t step_y = step(src.h - 1, dst.h);
    if (src.w == 1 || src.h == 1)
        return; // the last line and column only serve as neighbours of those before them
    for (int i = 0; i < dst.h; ++i) {
        std::int64_t pos_y = i * step_y;
        int fy = pos_y >> 8 & 0xFF;
        const std::uint8_t *upper = src.line(pos_y >> 16) + std::int64_t{src.x} * src.bpp;
        const std::uint8_t *lower = upper + src.bpl;
        std::uint8_t *to = dst.line(i) + std::int64_t{dst.x} * dst.bpp;
        for (int j = 0; j < dst.w; ++j, to += dst.bpp) {
            std::int64_t pos_x = j * step_x;
            int fx = pos_x >> 8 & 0xFF;
            const std::uint8_t *p0 = upper + (pos_x >> 16) * src.bpp;
            const std::uint8_t *p1 = lower + (pos_x >> 16) * src.bpp;
            // Each pair of weights adds up to 256, hence the shift by 16. For 100 beside 200 with
            // fx 128 and fy 0: (12800 + 25600) * 256 >> 16 = 150.
            for (int c = 0; c < channels; ++c)
                to[c] = ((p0[c] * (256 - fx) + p0[c + src.bpp] * fx) * (256 - fy)
                         + (p1[c] * (256 - fx) + p1[c + src.bpp] * fx) * fy)
                        >> 16;
        }
    }
}

// The pixels of one direction that a destination pixel is the average of.
struct box {
    // Both belong to the box.
    int first, last;
};

// From 8 pixels to 2 the step is 4 and half is 2: the boxes are 0 to 4 and 4 to 8, the latter cut
// to 7, so neighbours can share a pixel. With a step below 2 half is 0, which leaves the centre
// pixel alone.
box box_of(int i, std::int64_t step, int src_size) {
    int centre = static_cast<int>((step / 2 + i * step) >> 16);
    int half = static_cast<int>(step >> 17);
    return {std::max(centre - half, 0), std::min(centre + half, src_size - 1)};
}

template <int channels>
void box_filter(const tvk_blt_t &src, const tvk_blt_t &dst) {
    std::int64_t step_x = step(src.w, dst.w);
    std::int64_t step_y = step(src.h, dst.h);
    // The bytes of a source line, each summed over the lines of the box.
    std::vector<std::uint32_t> columns(static_cast<std::size_t>(src.w) * src.bpp);
    for (int i = 0; i < dst.h; ++i) {
        box lines = box_of(i, step_y, src.h);
        std::fill(columns.begin(), columns.end(), 0);
        for (int y = lines.first; y <= lines.last; ++y) {
            const std::uint8_t *from = src.line(y) + std::int64_t{src.x} * src.bpp;
            for (std::size_t k = 0; k < columns.size(); ++k)
                columns[k] += from[k];
        }
        // Not dst.line(), which would add y.
        std::uint8_t *to = dst.m + i * dst.bpl + std::int64_t{dst.x} * dst.bpp;
        for (int j = 0; j < dst.w; ++j, to += dst.bpp) {
            box b = box_of(j, step_x, src.w);
            std::uint64_t sum[channels] = {};
            for (int x = b.first; x <= b.last; ++x)
                for (int c = 0; c < channels; ++c)
                    sum[c] += columns[x * src.bpp + c];
            // Counts the pixels really added, so a box cut at the border is not darkened.
            std::uint64_t count = std::uint64_t(b.last - b.first + 1) * (lines.last - lines.first + 1);
            for (int c = 0; c < channels; ++c)
                to[c] = sum[c] / count;
        }
    }
}

} // namespace

void tvk_stretch_blt_8(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (can_draw("stretch_blt_8:WARNING: ", src, dst))
        nearest<1>(with_bpp(*src, 1), with_bpp(*dst, 1));
}

void tvk_stretch_blt_24(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (can_draw("stretch_blt_24:WARNING: ", src, dst))
        nearest<3>(*src, *dst);
}

void tvk_stretch_blt_8_bi_lin(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (can_draw("stretch_blt_8_bi_lin:WARNING: ", src, dst))
        bilinear<1>(with_bpp(*src, 1), with_bpp(*dst, 1));
}

void tvk_stretch_blt_24_bi_lin(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (can_draw("stretch_blt_24_bi_lin: WARNING: ", src, dst))
        bilinear<3>(*src, *dst);
}

void tvk_stretch_blt_8_convolut(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (can_draw("stretch_blt_8_convolut:WARNING: ", src, dst))
        box_filter<1>(with_bpp(*src, 1), with_bpp(*dst, 1));
}

void tvk_stretch_blt_24_convolut(const tvk_blt_t *src, const tvk_blt_t *dst) {
    if (!can_draw("stretch_blt_24_convolut:WARNING: ", src, dst)) {
        // can_draw() has already logged a missing pointer; with all present, only an empty
        // rectangle is left to name.
        if (src && dst && src->m && dst->m)
            LogPrint(1, "stretch_blt_24_convolut:WARNING: %s\n",
                     src->w <= 0   ? "!src->w"
                     : dst->w <= 0 ? "!dst->w"
                     : src->h <= 0 ? "!src->h"
                                   : "!dst->h");
        return;
    }
    tvk_time_t time;
    auto log = [](const char *x_name, std::int64_t x, const char *y_name, std::int64_t y) {
        LogPrint(1, "stretch_blt_24_convolut: %-6s %9u %-7s %9u\n", x_name, static_cast<unsigned>(x), y_name,
                 static_cast<unsigned>(y));
    };
    // These values only feed the log; box_filter() works out its own steps.
    std::int64_t step_x = step(src->w, dst->w);
    std::int64_t step_y = step(src->h, dst->h);
    std::int64_t left = std::int64_t{src->x} << 16;
    std::int64_t top = std::int64_t{src->y} << 16;
    log("xistep", step_x, "yistep", step_y);
    log("w", left + (std::int64_t{src->w} << 16), "h", top);
    log("x", left + step_x / 2, "y", top + step_y / 2);
    log("xk", step_x / 2, "yk", step_y / 2);
    log("xk2", step_x >> 17, "yk2", step_y >> 17);
    LogPrint(1, "stretch_blt_24_convolut: src->m  %p dst->m   %p\n", static_cast<void *>(src->m),
             static_cast<void *>(dst->m));
    box_filter<3>(*src, *dst);
    LogPrint(1, "stretch_blt_24_convolut: runtime %lf\n", time.runtime_sec());
}
