// A job of 10,000 pages: what storing a page costs beside its bytes, opening the job, turning a page, and
// how long the main loop is held meanwhile. And how often it waits for the disk when a page comes or changes.
#include "base/files/copy.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/img-mng/img_view.h"
#include "gui/script/module.h"
#include "gui/toolkit/main_thread.h"
#include "gui/view/view.h"
#include "test-disk/disk_watch.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"
#include "test-ktl/workstation.h"
#include "test-pages/capture_folder.h"

#include <benchmark/benchmark.h>
#include <fstream>

using namespace ktl::test;
using steady = std::chrono::steady_clock;

namespace {

const std::string disk = "/var/tmp"; // /tmp may lie in memory

// The pages are made from one image and one preview, in a folder on the disk. The sync at the end
// writes them out, so that this does not fall into the time measured later.
struct long_job : capture_folder {
    long_job(int pages, const char *script = plain_script) : capture_folder(script, disk) {
        const std::string image = file(""), preview = file("");
        write_pnm(image, {.width = 2480, .height = 3508});
        write_jpeg(preview, {.width = 707, .height = 1000});
        fill(pages, image, preview);
        ::sync();
    }
};

// The second number in statm is the resident size in memory pages. Both reads go into the same
// variable, and the second one stays: 25,000 pages of 4096 bytes give 102.4 MB.
double resident_megabytes() {
    double pages = 0;
    std::ifstream("/proc/self/statm") >> pages >> pages;
    return pages * double(::sysconf(_SC_PAGESIZE)) / 1e6;
}

// The longest time that the main loop did not come round, in milliseconds.
double longest_hold(const std::function<void()> &work) {
    // The timer can beat only while the main loop runs, so the gap between two beats shows how
    // long the loop was held. The work has to run the loop itself; otherwise its whole time counts
    // as one gap.
    steady::duration longest{};
    steady::time_point last = steady::now();
    ktl::timer beat;
    auto note = [&] {
        longest = std::max(longest, steady::now() - last);
        last = steady::now();
        return true;
    };
    beat.start(1, note);
    work();
    // Counts the gap from the last beat to the end of the work, which no timer would report any
    // more.
    note();
    return std::chrono::duration<double, std::milli>(longest).count();
}

// The manager on the screen.
class window {
public:
    window() {
        start_gtk();
        top_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        manager = tvk_img_mng_new(2, 1);
        tvk_img_mng_set_status_func(manager, [](cstr, unsigned) { return 0; });
        gtk_window_set_default_size(GTK_WINDOW(top_), 1366, 600);
        gtk_container_add(GTK_CONTAINER(top_), manager);
        gtk_widget_show_all(top_);
        settle();
    }
    // The manager is a child of the top window and goes with it.
    ~window() { gtk_widget_destroy(top_); }

    TvkImgMng &self() const { return ktl::img_mng::manager(manager); }

    // The signal carries no path, so the path is set before it. The return comes after the
    // pictures are drawn, and callers can time the opening by this call alone.
    void open(cstr capture) const {
        script_module_set_job_capture_path(capture, 0);
        ktl_script_signal_send("signal-ktl-job-changed");
        wait_for_pictures();
    }
    // The main loop runs until no cell has a busy view. The display sync then waits until the X
    // server has handled the drawing requests; without it the time would end with some of them
    // still queued.
    void wait_for_pictures() const {
        ktl::iterate_until([&] {
            return std::ranges::none_of(
                self().m.cells, [](GtkWidget *cell) { return tvk_view_busy(tvk_img_view_get_view(cell)); });
        });
        gdk_display_sync(gdk_display_get_default());
    }
    // `start` may merely set work going in the background: the loop then runs until `done` holds
    // and the pictures are there, and the hold is measured over all of this. The leading colons
    // below pick the free function, which this method hides.
    double longest_hold(const std::function<void()> &start, const std::function<bool()> &done) const {
        return ::longest_hold([&] {
            start();
            ktl::iterate_until(done);
            wait_for_pictures();
        });
    }

    GtkWidget *manager;

private:
    // As a member it is made before the constructor's body and removed after the destructor's, so
    // it outlasts the widgets.
    environment env_;
    GtkWidget *top_;
};

// The disk's own time for a small file and its name, to compare the next with.
void write_one_small_file(benchmark::State &state) {
    const temp_dir folder(disk);
    for (auto _ : state)
        if (tvk_copy_mem_to_file("page", folder / "file", 0) != 0)
            state.SkipWithError("not written");
}
BENCHMARK(write_one_small_file)->Iterations(200)->UseRealTime()->Unit(benchmark::kMillisecond);

// The files are on disk, as the scan thread leaves them.
void store_a_page(benchmark::State &state) {
    // The same store is timed with 10 and with 10,000 pages, which shows whether the cost of a
    // page grows with the job.
    const long_job job(int(state.range(0)));
    const auto store = img_store::open(job.capture);
    for (auto _ : state) {
        // Making the page and syncing its files is left out of the time, so what remains is the
        // storing itself.
        state.PauseTiming();
        const img_page_data_t page = job.page("scanned");
        for (const img_data_t &data : page)
            benchmark::DoNotOptimize(img_store_sync_file(data.file));
        state.ResumeTiming();
        // The position is taken from the present count for each page: 5000 in a store of 10,000
        // pages. An insertion thus goes into the middle, with half of the pages behind it.
        if (!store_page(*store, page, int(state.range(1)), store->count() / 2))
            state.SkipWithError("not stored");
    }
}
BENCHMARK(store_a_page)
    ->ArgNames({"pages", "mode"})
    ->ArgsProduct({{10, 10'000}, {IMG_MODE_APPEND, IMG_MODE_INSERT}})
    ->Iterations(200)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void open_to_the_last_picture(benchmark::State &state) {
    // The argument chooses the script: 0 for the plain one, 1 for the one with chapters.
    const long_job job(10'000, state.range(0) ? chapter_script : plain_script);
    const window screen;
    for (auto _ : state)
        screen.open(job.capture);
}
BENCHMARK(open_to_the_last_picture)
    ->ArgName("page_index")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(10)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void turn_a_page(benchmark::State &state) {
    const long_job job(10'000);
    const window screen;
    screen.open(job.capture);
    auto turn = [&] {
        tvk_img_mng_move_back(screen.manager, 1);
        screen.wait_for_pictures();
    };
    // These 100 turns are neither timed nor in the memory figure, so that what is set up once at
    // the beginning does not count as growth.
    for (int warming = 0; warming < 100; warming++)
        turn();
    const double before = resident_megabytes();
    for (auto _ : state)
        turn();
    state.counters["grown_MB"] = resident_megabytes() - before;
}
BENCHMARK(turn_a_page)->Iterations(1000)->UseRealTime()->Unit(benchmark::kMillisecond);

// Every page's values are read, and none has changed.
void check_the_page_index(benchmark::State &state) {
    const long_job job(10'000, chapter_script);
    const window screen;
    screen.open(job.capture);
    page_names &names = *screen.self().m.names;
    auto recompute = [&] {
        return screen.longest_hold([] { ktl_script_signal_send("signal-img-mng-refresh-all"); },
                                   [&] { return names.has_caught_up(10'000); });
    };
    // The first pass has a counter of its own, because the passes in the loop find the values as
    // this one left them.
    state.counters["held_ms_when_all_change"] = recompute();
    for (auto _ : state)
        state.counters["held_ms"] = recompute();
}
BENCHMARK(check_the_page_index)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

void import_turn_and_undo_100_megapixels(benchmark::State &state) {
    const long_job job(10'000);
    const window screen;
    screen.open(job.capture);
    const std::string file = job.folder / "large";
    // 8400 by 11,900 is 99.96 million pixels.
    write_jpeg(file, {.width = 8400, .height = 11'900});
    // The order matters: each step works on the job as the step before left it, and the undo needs
    // the deletion in front of it. One iteration is run for the same reason.
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"import_held_ms", [&] { ktl::img_mng::import_files(screen.self(), {file}); }},
        {"turn_held_ms", [] { ktl_script_signal_send("signal-img-mng-cmd", "rotate=90"); }},
        {"duplicate_held_ms", [] { ktl_script_signal_send("signal-img-mng-duplicate-image"); }},
        {"delete_held_ms", [&] { tvk_img_mng_del(screen.manager, false); }},
        {"undo_held_ms", [] { ktl_script_signal_send("signal-ktl-virtual-rescan-undo"); }},
        {"delete_again_held_ms", [&] { tvk_img_mng_del(screen.manager, false); }}};
    for (auto _ : state)
        for (const auto &[name, start] : steps)
            state.counters[name] =
                screen.longest_hold(start, [&] { return !screen.self().m.work.is_running(); });
    if (screen.self().m.store->head().next_group != 4)
        state.SkipWithError("a step failed");
}
BENCHMARK(import_turn_and_undo_100_megapixels)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

// In the main window, with everything that a scan does there.
void wait_for_a_slow_disk(benchmark::State &state) {
    start_gtk();
    const environment env;
    const temp_dir folder(disk);
    workstation station(folder.path());
    // Two pages are scanned at the disk's normal speed, so the measured steps start from a job
    // that already has pages.
    station.scan(1);
    station.scan(2);
    TvkImgMng &manager = ktl::img_mng::manager(station.ktl->m.img_mng);
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"scan", [&] { station.scan(3); }},
        {"replace", [&] { station.scan(4, "signal-ktl-replace-scan"); }},
        {"rotation", [&] {
             // The signal may return before the picture is turned, so the step lasts until the
             // manager's work has ended.
             ktl_script_signal_send("signal-img-mng-cmd", "rotate=90");
             ktl::iterate_until([&] { return !manager.m.work.is_running(); });
         }}};
    for (auto _ : state)
        for (const auto &[name, step] : steps) {
            // Made anew for each step, so the delay and the number of waits belong to that step
            // alone.
            const slow_disk disk(std::chrono::milliseconds(30));
            state.counters[name + std::string("_held_ms")] = longest_hold(step);
            state.counters[name + std::string("_waits")] = disk.waits();
        }
    // Scans 1 to 3 add a page each and the replacing scan adds none, so the count has to be 3.
    if (station.page_count() != 3 || manager.m.store->entry(3).image_version != 1)
        state.SkipWithError("a step failed");
}
BENCHMARK(wait_for_a_slow_disk)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
