// The log's lines a second and the copies' bytes a second, each beside the bare system calls.
#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <unistd.h>

namespace {

// Prepares a folder under /var/tmp that is named after the process, puts one large page into it
// and times logging and copying there. main writes the page before the benchmarks run, because
// both copy benchmarks read it, and removes the folder afterwards. The log benchmark and the bare
// write share one file name, and each starts that file anew.
const std::string folder = "/var/tmp/ktl-bench-" + std::to_string(::getpid());

void log_line(benchmark::State &state) {
    // Thread 0 opens the log for all threads. The library holds every thread at the start of the
    // loop until all have arrived, and again at its end, so no line is printed before LogOpen or
    // after LogClose.
    if (state.thread_index() == 0)
        LogOpen(folder + "/log", LOG_OPEN_NEW, "bench");
    int page = 0;
    for (auto _ : state)
        LogPrint(1, "page %d >%s< added to the list\n", page++, "00000123.tif");
    state.SetItemsProcessed(state.iterations());
    if (state.thread_index() == 0)
        LogClose();
}
BENCHMARK(log_line)->Threads(1)->Threads(8)->UseRealTime();

void bare_write(benchmark::State &state) {
    ktl::unique_fd fd(tvk_open(folder + "/log", O_WRONLY | O_CREAT | O_TRUNC, 0600));
    const std::string line(70, 'x');
    for (auto _ : state)
        if (!ktl::write_all(fd.get(), line))
            state.SkipWithError("cannot write");
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(bare_write);

constexpr std::size_t page_size = 60 << 20;

// Ends with the page on disk, as a copy that a page depends on must.
void copy_page(benchmark::State &state) {
    for (auto _ : state)
        if (tvk_copy_file(folder + "/page", folder + "/copy", 0) != 0)
            state.SkipWithError("cannot copy");
    state.SetBytesProcessed(state.iterations() * page_size);
}
BENCHMARK(copy_page)->UseRealTime()->Unit(benchmark::kMillisecond);

void copy_page_in_small_blocks(benchmark::State &state) {
    char block[8192];
    for (auto _ : state) {
        ktl::unique_fd in(tvk_open(folder + "/page", O_RDONLY));
        ktl::unique_fd out(tvk_open(folder + "/copy", O_WRONLY | O_CREAT | O_TRUNC, 0600));
        // Each round writes a whole block, whatever the read returned. That fits because the page
        // is a multiple of the block: 62,914,560 / 8192 = 7680 blocks with no rest. Keep it so
        // when changing either size.
        while (ktl::read_all(in.get(), block, sizeof block) > 0)
            if (!ktl::write_all(out.get(), block, sizeof block))
                state.SkipWithError("cannot write");
        ::fsync(out.get());
    }
    state.SetBytesProcessed(state.iterations() * page_size);
}
BENCHMARK(copy_page_in_small_blocks)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    std::filesystem::create_directory(folder);
    int made = tvk_copy_mem_to_file(std::string(page_size, 'p'), folder + "/page", 0);
    // Without the page the copies have nothing to read, so a failure skips the benchmarks and
    // becomes the exit status.
    if (made == 0)
        benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(folder);
    return made;
}
