// The start of a program until its settings are open, and whole folders copied.
#include "common/copy_dir.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

// With as many templates as an installation has. The first start, which copies them, is not counted.
void start(benchmark::State &state) {
    // The library may call this function several times while it looks for a number of iterations,
    // and each call builds a new home with its own program folder.
    ktl::test::temp_home home;
    ::setenv("KTL_ROOT", (home / "program").c_str(), 1);
    fs::create_directories(home / "program/templates");
    for (int i = 0; i < 200; i++)
        ktl::test::write_file(home / "program/templates/" + std::to_string(i), "template");
    ktl::test::write_file(home / ".ktl_options", "");
    ktl::test::run_tool({"start-env"});
    for (auto _ : state)
        if (ktl::test::run_tool({"start-env"}).status != 0)
            state.SkipWithError("start failed");
}
// The work happens in another process, which the CPU time of this one would not show, so real time
// is what counts.
BENCHMARK(start)->Unit(benchmark::kMillisecond)->UseRealTime();

void copy(benchmark::State &state) {
    ktl::test::temp_dir dir;
    // The two arguments come from the Args below: the number of files first, then the bytes of
    // each.
    int files = int(state.range(0));
    std::size_t size = std::size_t(state.range(1));
    fs::create_directory(dir / "src");
    for (int i = 0; i < files; i++)
        ktl::test::write_file(dir / "src/" + std::to_string(i), std::string(size, 'x'));
    for (auto _ : state) {
        // Every round copies into an empty folder. Clearing the old one takes time of its own, so
        // the clock stands still meanwhile.
        state.PauseTiming();
        fs::remove_all(dir / "dst");
        fs::create_directory(dir / "dst");
        state.ResumeTiming();
        if (copy_dir(dir / "src", dir / "dst", 0) != 0)
            state.SkipWithError("copy failed");
    }
    state.SetItemsProcessed(files * state.iterations());
    state.SetBytesProcessed(std::int64_t(size) * files * state.iterations());
}
// Many small files, 5000 * 2000 = 10 MB, show the cost for each file; 50 files of 20 MiB, about
// 1.05 GB, show the cost for each byte.
BENCHMARK(copy)
    ->ArgNames({"files", "bytes"})
    ->Args({5000, 2000})
    ->Args({50, 20 << 20})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace

BENCHMARK_MAIN();
