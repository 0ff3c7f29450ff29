/*
 * Keeps an image together with copies that each have half the size of the one before, and draws
 * part of a page from the level that suits the zoom. `levels_` runs from the largest to the
 * smallest, which both drawing and shrinking rely on. The copies are made at once, or aside while
 * the full image can already be drawn; complete_for() then fetches them when a level below the
 * first is wanted. Drawing blends four neighbouring pixels into three bytes for each screen pixel.
 */
#include "image/pyramid.h"

#include "base/process/aside.h"

#include <algorithm>
#include <thread>

namespace {

// No copy gets a side below this: a shorter side of 512 is still halved, one of 511 is not.
constexpr int smallest_side = 256;

template <int channels>
void halve_lines(const tvk_img_t &from, tvk_img_t &to, int first, int end) {
    // Each pixel is the mean of a square of four, and the 2 rounds it: 10, 11, 11, 11 give 45 / 4
    // = 11. An odd last column or line is left out.
    for (int y = first; y < end; y++) {
        const std::uint8_t *upper = &from.imgMemory[2 * y * from.imgBpl], *lower = upper + from.imgBpl;
        std::uint8_t *out = &to.imgMemory[y * to.imgBpl];
        for (int x = 0; x < to.imgWidth; x++, upper += 2 * channels, lower += 2 * channels)
            for (int c = 0; c < channels; c++)
                *out++ =
                    std::uint8_t((upper[c] + upper[c + channels] + lower[c] + lower[c + channels] + 2) / 4);
    }
}

// When somebody waits for it, a large image is halved in bands at the same time.
template <int channels>
void halve(const tvk_img_t &from, tvk_img_t &to, bool in_haste) {
    constexpr std::size_t large = 4 << 20;
    // hardware_concurrency may give 0. The height is rounded up: 10 lines in 4 bands make bands of
    // 3, 3, 3 and 1.
    const int bands = in_haste && to.imgMemSize > large
                          ? int(std::max(std::thread::hardware_concurrency(), 1U))
                          : 1,
              height = (to.imgHeight + bands - 1) / bands;
    std::vector<std::future<void>> others;
    for (int first = height; first < to.imgHeight; first += height)
        others.push_back(std::async(
            [&, first] { halve_lines<channels>(from, to, first, std::min(first + height, to.imgHeight)); }));
    // This thread does the first band itself. No two bands write the same line, so they need no
    // lock.
    halve_lines<channels>(from, to, 0, std::min(height, to.imgHeight));
    // The tasks refer to local variables and to both images, so they must end before this returns.
    // One that was put off runs here.
    for (const std::future<void> &other : others)
        other.wait();
}

// The two neighbours in the image that a screen pixel lies between, and the share of the second in 256.
struct tap {
    int first, second, weight;
};

// Measures between pixel centres: with a step of 2, screen pixel 3 lies at 3.5 * 2 - 0.5 = 6.5,
// between 6 and 7 with weight 128. At the borders it is held inside the image, which must not be
// empty.
tap tap_at(int screen, double step, int size) {
    double place = std::clamp((screen + 0.5) * step - 0.5, 0.0, size - 1.0);
    int first = int(place);
    return {first, std::min(first + 1, size - 1), int((place - first) * 256)};
}

// The stretch blits take whole source pixels, which makes a zoomed page jump while it scrolls.
template <int channels>
void sample(const tvk_img_t &image, double step_x, double step_y, const tvk_blt_t &part) {
    // The columns are the same for every line, so they are worked out once.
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
                // Both weightings add up to 256, together 65536, which the shift takes out again.
                // The largest sum, 255 * 65536, fits an int.
                out[c] = std::uint8_t((above * (256 - line.weight) + below * line.weight) >> 16);
            }
            if (channels == 1)
                out[1] = out[2] = out[0];
            out += 3;
        }
    }
}

} // namespace

pyramid::pyramid(std::shared_ptr<tvk_img_t> image, bool copies_follow) {
    if (!image)
        return;
    levels_ = {image};
    // The task holds the image itself and not the pyramid.
    if (copies_follow)
        following_ = ktl::run_aside([image] { return halved(image, false); }).share();
    else
        add(halved(image, true));
}

void pyramid::add(const images &copies) {
    levels_.insert(levels_.end(), copies.begin(), copies.end());
}

// Gives the copies without the image: 2480 x 3508 leads to widths of 1240, 620 and 310. If a copy
// cannot be made, those before it are still used.
pyramid::images pyramid::halved(std::shared_ptr<tvk_img_t> image, bool in_haste) {
    images copies;
    while (std::min(image->imgWidth, image->imgHeight) >= 2 * smallest_side) {
        const tvk_img_t &last = *image;
        std::shared_ptr<tvk_img_t> copy =
            tvk_img_new(last.imgWidth / 2, last.imgHeight / 2, last.imgBpp, 4, last.imgTyp);
        if (!copy)
            break;
        (last.imgBpp == 8 ? halve<1> : halve<3>)(last, *copy, in_haste);
        copies.push_back(image = copy);
    }
    return copies;
}

// Waits for the copies only if the first of them would be wide enough. With a width of 2480 a page
// of 1300 does not wait, one of 1240 does.
void pyramid::complete_for(double page_width) {
    if (following_.valid() && width() / 2 >= page_width) {
        add(following_.get());
        // An empty future is not valid, so the copies are added once.
        following_ = {};
    }
}

// Drops levels from the large end while the next is wide enough: of 2480, 1240 and 620, a width of
// 1000 leaves 1240 and 620. The last level stays in any case.
void pyramid::shrink_to(int width) {
    complete_for(width);
    while (levels_.size() > 1 && levels_[1]->imgWidth >= width)
        levels_.erase(levels_.begin());
}

void pyramid::draw(double page_width, double page_height, const tvk_blt_t &part) {
    if (levels_.empty())
        return;
    complete_for(page_width);
    // The last level that is wide enough wins, so a page of 1000 is drawn from 1240 rather than
    // 2480. A page wider than the first level enlarges that one.
    const tvk_img_t *image = levels_.front().get();
    for (const auto &level : levels_)
        if (level->imgWidth >= page_width)
            image = level.get();
    (image->imgBpp == 8 ? sample<1> : sample<3>)(*image, image->imgWidth / page_width,
                                                 image->imgHeight / page_height, part);
}
