#include "image/turned_lines.h"

#include <algorithm>
#include <cstring>

namespace {

// `step` leads from the source of a pixel to that of the next one, `down` to that of the one below it.
template <int channels>
void gather(const std::uint8_t *from, std::ptrdiff_t step, std::ptrdiff_t down, int width, int count,
            std::uint8_t *out) {
    constexpr int block = 64; // the source lines that a block of a turned page touches stay in the cache
    for (int left = 0; left < width; left += block)
        for (int y = 0; y < count; y++) {
            const std::uint8_t *pixel = from + left * step + y * down;
            std::uint8_t *to = out + (std::ptrdiff_t{y} * width + left) * channels;
            for (int x = std::min(block, width - left); x > 0; x--, pixel += step, to += channels)
                std::memcpy(to, pixel, channels);
        }
}

} // namespace

void get_turned_lines(const tvk_img_t &image, int turns, int first, int count, std::uint8_t *out) {
    const std::ptrdiff_t pixel = image.imgBpp / 8, line = std::ptrdiff_t(image.imgBpl);
    const std::ptrdiff_t right = (image.imgWidth - 1) * pixel, bottom = (image.imgHeight - 1) * line;
    const struct {
        std::ptrdiff_t start, step, down;
    } ways[] = {
        {0, pixel, line}, {bottom, -line, pixel}, {bottom + right, -pixel, -line}, {right, line, -pixel}};
    const auto [start, step, down] = ways[turns];
    (pixel == 1 ? gather<1> : gather<3>)(image.imgMemory.get() + start + first * down, step, down,
                                         turned_size(image, turns).first, count, out);
}
