// Scaling a page of 60 megapixels to the size of a screen, by each method of the viewer.
#include "image/tvk_stretch.h"

#include <benchmark/benchmark.h>
#include <cstring>

namespace {

using stretch = void (*)(const tvk_blt_t *src, const tvk_blt_t *dst);

// Shrinks one large square image to a small one with four scaling functions of the same signature
// and reports source pixels a second. The descriptions handed to them point into the images' own
// memory, so both images stay alive throughout the loop.
tvk_blt_t all_of(tvk_img_t &img) {
    return {img.imgMemory.get(),
            img.imgBpl,
            img.imgMemSize,
            0,
            0,
            img.imgWidth,
            img.imgHeight,
            static_cast<std::uint32_t>(img.imgBpp / 8)};
}

// 7746 * 7746 is 60,000,516 pixels.
void page_to_screen(benchmark::State &state, stretch scale, int bits) {
    auto page = tvk_img_new(7746, 7746, bits, 4, 1);
    auto screen = tvk_img_new(1080, 1080, bits, 4, 1);
    // Writing the whole page also makes the system provide its memory now and not in the first
    // timed iteration.
    std::memset(page->imgMemory.get(), 200, page->imgMemSize);
    tvk_blt_t src = all_of(*page), dst = all_of(*screen);
    for (auto _ : state)
        scale(&src, &dst);
    // The count is for one iteration; the library multiplies it by the iterations and divides by
    // the time.
    state.counters["pixels"] =
        benchmark::Counter(7746.0 * 7746.0, benchmark::Counter::kIsIterationInvariantRate);
}

} // namespace

// The last argument is the depth of both images and has to match the function, 8 for grey and 24
// for colour.
BENCHMARK_CAPTURE(page_to_screen, box_grey, tvk_stretch_blt_8_convolut, 8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(page_to_screen, box_colour, tvk_stretch_blt_24_convolut, 24)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(page_to_screen, nearest_colour, tvk_stretch_blt_24, 24)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(page_to_screen, bilinear_colour, tvk_stretch_blt_24_bi_lin, 24)
    ->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
