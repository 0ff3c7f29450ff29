// The main window in a batch, beside `skv` fetching the same pages; a working day; and the program's start.
//
// KTL_BENCH_PAGES sets the number of 20 MB pages, for which the temporary folder needs the room.
#include "common/global_prop.h"
#include "finalize/ticket.h"
#include "gui/queue/finalize_window.h"
#include "gui/toolkit/main_thread.h"
#include "job/job_files.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"
#include "test-ktl/workstation.h"
#include "test-support/run_tool.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace {

using namespace ktl::test;
using clock = std::chrono::steady_clock;

double seconds_of(const std::function<void()> &work) {
    const auto start = clock::now();
    work();
    return std::chrono::duration<double>(clock::now() - start).count();
}

double resident_megabytes() {
    long pages = 0, resident = 0;
    std::sscanf(read_file("/proc/self/statm").c_str(), "%ld %ld", &pages, &resident);
    return double(resident * ::sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// Runs a batch up to so many pages. Reports the time of a page in its first and last tenth, and gives the
// mean.
double run_batch(benchmark::State &state, workstation &station, int pages) {
    double longest_stall = 0, whole = 0;
    auto last_tick = clock::now();
    ktl::timer pulse;
    pulse.start(5, [&] {
        const auto before = std::exchange(last_tick, clock::now());
        longest_stall =
            std::max(longest_stall, std::chrono::duration<double, std::milli>(last_tick - before).count());
        return true;
    });
    station.start_batch(1);
    const int step = pages / 10;
    for (int tenth = 1; tenth <= 10; tenth++) {
        const double time = seconds_of([&] {
            if (!wait_until([&] { return station.page_count() > tenth * step; }))
                state.SkipWithError("the batch stands still");
        });
        whole += time;
        station.scanner.forget_lines();
        if (tenth == 1 || tenth == 10) {
            state.counters[tenth == 1 ? "first_ms" : "last_ms"] = time * 1000 / step;
            state.counters[tenth == 1 ? "first_MB" : "last_MB"] = resident_megabytes();
        }
    }
    state.counters["stall_ms"] = longest_stall;
    return whole / (10 * step);
}

void large_pages(benchmark::State &state) {
    start_gtk();
    environment env;
    workstation station(env.home.path());
    write_tiff(station.scanner.folder() / "image.tif", {.width = 2240, .height = 3000});
    write_jpeg(station.scanner.folder() / "preview.jpg", {.width = 560, .height = 750});
    ktl_script_signal_send("signal-script-settings-set", "fileformat:tiff");
    const char *wanted = std::getenv("KTL_BENCH_PAGES");
    const int pages = wanted ? std::max(std::atoi(wanted), 10) : 100, plain_pages = std::min(pages, 100);

    std::string script = "open\nset \"fileformat:tiff\"\n";
    for (int page = 0; page < plain_pages; page++)
        script += "scan\nimage \"" + env.home / std::to_string(page) + "\"\n";
    write_file(env.home / "script", script + "close\n");
    const double plain = seconds_of([&] {
        run_tool({"skv", "-ip", station.scanner.host(), "-skv-script", env.home / "script"});
        const ktl::unique_fd folder(::open(env.home.path().c_str(), O_RDONLY | O_CLOEXEC));
        ::syncfs(folder.get());
    });
    for (auto _ : state)
        state.counters["of_skv_rate"] = plain / plain_pages / run_batch(state, station, pages);
}
BENCHMARK(large_pages)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

// Pages of a few bytes in memory: what is left is the cost of the requests and of the window.
void tiny_pages(benchmark::State &state) {
    start_gtk();
    environment env;
    const temp_dir memory("/dev/shm");
    workstation station(memory.path());
    for (auto _ : state)
        run_batch(state, station, int(state.range(0)));
}
BENCHMARK(tiny_pages)->Arg(9990)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

// Scans so many pages in a batch and mends some of them. Gives the milliseconds of a page.
double scan_and_mend(workstation &station, int pages) {
    const int wanted = station.page_count() + pages;
    const double time = seconds_of([&] {
        station.start_batch(1);
        ktl::iterate_until([&] { return station.page_count() >= wanted; }, std::chrono::minutes(10));
    });
    ktl_script_signal_send("signal-ktl-scan-stop");
    (void)station.wait_for_scan_end();
    when_shown("TvkYesNo", [](GtkWidget *question) { click(question, "Yes"); });
    for (const char *step : {"page-back", "page-back", "delete-image", "insert-deleted", "goto-first-image"})
        ktl_script_signal_send(std::string("signal-img-mng-") + step);
    for (const char *scan : {"signal-ktl-insert-scan", "signal-ktl-replace-scan"}) {
        ktl_script_signal_send(scan);
        (void)station.wait_for_scan_end();
    }
    station.scanner.forget_lines();
    return time * 1000 / pages;
}

// 5,000 pages into one job, which is finalized to images and a PDF while the next one is scanned. Prints a
// line for every 500 pages: its figures have to stay flat.
void working_day(benchmark::State &state) {
    constexpr int round = 500, rounds = 10;
    start_gtk();
    environment env;
    workstation station(env.home.path());
    global_prop.finalize_widget = 1;
    finalize_init();
    write_jpeg(station.scanner.folder() / "image.jpg", {.width = 1750, .height = 2480});
    write_jpeg(station.scanner.folder() / "preview.jpg", {.width = 560, .height = 750});
    const auto work = [&](const char *job) {
        const double milliseconds = scan_and_mend(station, round);
        const auto files = std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
        std::fprintf(stderr, "%s job, %4d pages: %5.1f ms a page, %5.1f MB, %td open files\n", job,
                     station.page_count(), milliseconds, resident_megabytes(), files);
    };
    for (auto _ : state) {
        for (int i = 0; i < rounds; i++)
            work("first");
        const std::string first = ktl_job_split_job_id(station.ktl->m.job_file).value();
        state.counters["finalize_s"] = seconds_of([&] {
            ktl_script_signal_send("signal-ktl-finalize");
            station.new_job();
            do
                work("second");
            while (finalize_active(first));
        });
        if (!finalize_marker_exists(first, finalize_marker::ready))
            state.SkipWithError("the first job was not finalized");
    }
}
BENCHMARK(working_day)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

// From the start to the end of a program that opens a job, connects and leaves at its first signal, which
// comes 0.1 s after the window is usable.
void start_with_job(benchmark::State &state) {
    start_gtk();
    const temp_home home;
    const skv_srv scanner;
    auto run = [&](const std::string &signals, std::vector<std::string> words) {
        write_file(home / "signals", signals + "signal-exit\n");
        words.insert(words.begin(),
                     {"ktl", "-home", home.path(), "-no-ask", "-signal-test-file", home / "signals"});
        run_tool(words);
    };
    run_tool({"ktl", "-home", home.path(), "-print-err-msg"});
    run("signal-ktl-scanner-select ScannerAddress=" + scanner.host()
            + "\nsignal-ktl-job-create-with-template template=book&debug=1\n",
        {});
    std::string job;
    for (const auto &file : std::filesystem::recursive_directory_iterator(home.path()))
        if (file.path().extension() == ".ktl-job")
            job = file.path();
    if (job.empty())
        state.SkipWithError("no job was made");
    for (auto _ : state)
        run("", {"-job", job});
}
BENCHMARK(start_with_job)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
