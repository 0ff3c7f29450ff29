// A JPEG of 100 megapixels: until ktl-view has it on the screen, and until the image program has decoded it.
#include "../tests/programs/running_program.h"

#include "test-gui/gui_test.h"
#include "test-images/images.h"

#include <benchmark/benchmark.h>
#include <thread>

using namespace ktl::test;

namespace {

const std::string &huge_page() {
    static const temp_dir dir;
    static const std::string file = dir / "huge.jpg";
    if (!file_exists(file))
        write_jpeg(file, {.width = 12000, .height = 8400});
    return file;
}

// The window's ground and its texts are grey; the page has colour.
bool page_is_on_screen() {
    GdkPixbuf *middle =
        gdk_pixbuf_get_from_drawable(nullptr, gdk_get_default_root_window(), nullptr,
                                     gdk_screen_width() / 2 + 150, gdk_screen_height() / 2, 0, 0, 1, 1);
    const guchar *pixel = gdk_pixbuf_get_pixels(middle);
    const auto [least, most] = std::minmax({pixel[0], pixel[1], pixel[2]});
    g_object_unref(middle);
    return most - least > 30;
}

void shown_by_ktl_view(benchmark::State &state) {
    const std::string &file = huge_page(); // first: the environment has a temporary folder of its own
    start_gtk();
    const environment env;
    for (auto _ : state) {
        std::optional<running_program> viewer(std::in_place, ".", std::vector<std::string>{"ktl-view", file});
        while (!page_is_on_screen() && !viewer->has_ended())
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        state.PauseTiming();
        std::ranges::for_each(windows_titled("KtlView"), ask_to_close);
        if (!wait_until([&] { return viewer->has_ended(); }) || viewer->result().status != 0)
            return state.SkipWithError("ktl-view failed");
        state.ResumeTiming();
    }
}

void decoded_by_convert(benchmark::State &state) {
    const std::string &file = huge_page();
    for (auto _ : state)
        if (!ktl::run_child({"convert", file, "null:"}, {}, nullptr, {"MAGICK_CONFIGURE_PATH=" KTL_BIN_DIR})
                 .ok())
            return state.SkipWithError("convert failed");
}

} // namespace

BENCHMARK(shown_by_ktl_view)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK(decoded_by_convert)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK_MAIN();
