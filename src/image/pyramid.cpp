#include "image/pyramid.h"

#include <algorithm>

namespace {

constexpr int smallest_side = 256;

template <int channels>
void halve(const tvk_img_t &from, tvk_img_t &to) {
    for (int y = 0; y < to.imgHeight; y++) {
        const std::uint8_t *upper = &from.imgMemory[2 * y * from.imgBpl], *lower = upper + from.imgBpl;
        std::uint8_t *out = &to.imgMemory[y * to.imgBpl];
        for (int x = 0; x < to.imgWidth; x++, upper += 2 * channels, lower += 2 * channels)
            for (int c = 0; c < channels; c++)
                *out++ =
                    std::uint8_t((upper[c] + upper[c + channels] + lower[c] + lower[c + channels] + 2) / 4);
    }
}

// The two neighbours in the image that a screen pixel lies between, and the share of the second in 256.
struct tap {
    int first, second, weight;
};

tap tap_at(int screen, double step, int size) {
    double place = std::clamp((screen + 0.5) * step - 0.5, 0.0, size - 1.0);
    int first = int(place);
    return {first, std::min(first + 1, size - 1), int((place - first) * 256)};
}

// The stretch blits take whole source pixels, which makes a zoomed page jump while it scrolls.
template <int channels>
void sample(const tvk_img_t &image, double step_x, double step_y, const tvk_blt_t &part) {
    std::vector<tap> columns;
    for (int x = 0; x < part.w; x++)
        columns.push_back(tap_at(part.x + x, step_x, image.imgWidth));
    for (int y = 0; y < part.h; y++) {
        tap line = tap_at(part.y + y, step_y, image.imgHeight);
        const std::uint8_t *upper = &image.imgMemory[line.first * image.imgBpl];
        const std::uint8_t *lower = &image.imgMemory[line.second * image.imgBpl];
        std::uint8_t *out = part.m + y * part.bpl;
        for (const tap &column : columns) {
            for (int c = 0; c < channels; c++) {
                int a = column.first * channels + c, b = column.second * channels + c;
                int above = upper[a] * (256 - column.weight) + upper[b] * column.weight;
                int below = lower[a] * (256 - column.weight) + lower[b] * column.weight;
                out[c] = std::uint8_t((above * (256 - line.weight) + below * line.weight) >> 16);
            }
            if (channels == 1)
                out[1] = out[2] = out[0];
            out += 3;
        }
    }
}

} // namespace

pyramid::pyramid(std::shared_ptr<tvk_img_t> image) {
    while (image) {
        levels_.push_back(image);
        const tvk_img_t &last = *levels_.back();
        if (std::min(last.imgWidth, last.imgHeight) < 2 * smallest_side)
            break;
        image = tvk_img_new(last.imgWidth / 2, last.imgHeight / 2, last.imgBpp, 4, last.imgTyp);
        if (image)
            (last.imgBpp == 8 ? halve<1> : halve<3>)(last, *image);
    }
}

void pyramid::shrink_to(int width) {
    while (levels_.size() > 1 && levels_[1]->imgWidth >= width)
        levels_.erase(levels_.begin());
}

void pyramid::draw(double page_width, double page_height, const tvk_blt_t &part) const {
    if (levels_.empty())
        return;
    const tvk_img_t *image = levels_.front().get();
    for (const auto &level : levels_)
        if (level->imgWidth >= page_width)
            image = level.get();
    (image->imgBpp == 8 ? sample<1> : sample<3>)(*image, image->imgWidth / page_width,
                                                 image->imgHeight / page_height, part);
}
