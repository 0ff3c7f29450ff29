// Configuration files: pages' info files opened and read per second, single values read per second.
#include "base/core/log.h"
#include "cfg/ktl_cfg.h"
#include "cfg/ktl_sym.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <unistd.h>

namespace {

// Times the opening of many small configuration files, the lookup of one value and the expansion
// of one symbol. The file benchmark writes a single filled configuration, copies it under other
// names and then opens them all in each iteration, once without a log and once with one. The
// folder lives as long as the call that declares it, and its destructor deletes the files.
struct folder {
    std::string path = std::filesystem::temp_directory_path() / ("cfg_bench" + std::to_string(::getpid()));
    folder() { std::filesystem::create_directory(path); }
    ~folder() { std::filesystem::remove_all(path); }
};

// About what a scanned page keeps beside its image.
void fill(ktl_cfg_t &cfg) {
    // Makes 3 groups of 6 numbers and 6 texts, 36 values in all. The benchmarks ask for those of
    // Page.value_5, which are set last.
    for (const char *group : {"Image", "Scanner", "Page"}) {
        for (int i = 0; i < 6; i++) {
            std::string id = std::string(group) + ".value_" + std::to_string(i);
            ktl_cfg_id_set_int(&cfg.item, id + "_number", i * 1000);
            ktl_cfg_id_set_str(&cfg.item, id + "_text", "A text of some words, number " + id);
        }
    }
}

void info_files(benchmark::State &state, bool logged) {
    constexpr int files = 10000;
    folder folder;
    auto file = [&](int i) { return folder.path + "/" + std::to_string(i) + ".info"; };
    auto page = ktl_cfg_new(file(0), 0);
    fill(*page);
    if (ktl_cfg_write(page.get()) != 0)
        state.SkipWithError("cannot write");
    // Only file 0 goes through the configuration code; the other 9999 are plain copies of it, so
    // the setup stays short.
    for (int i = 1; i < files; i++)
        std::filesystem::copy_file(file(0), file(i));
    if (logged)
        LogOpen(folder.path + "/log", LOG_OPEN_NEW, "bench");
    for (auto _ : state) {
        for (int i = 0; i < files; i++) {
            auto cfg = ktl_cfg_open(file(i), 0);
            benchmark::DoNotOptimize(ktl_cfg_id_get_int(&cfg->item, "Page.value_5_number", 0));
        }
    }
    LogClose();
    // One iteration opens all 10,000 files, so 3 iterations count as 30,000 items.
    state.SetItemsProcessed(files * state.iterations());
}
BENCHMARK_CAPTURE(info_files, quiet, false)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK_CAPTURE(info_files, logged, true)->Unit(benchmark::kMillisecond)->Iterations(3);

void read_a_value(benchmark::State &state) {
    ktl_cfg_t cfg;
    fill(cfg);
    for (auto _ : state)
        benchmark::DoNotOptimize(ktl_cfg_id_get_str(&cfg.item, "Page.value_5_text", ""));
}
BENCHMARK(read_a_value);

void expand_a_symbol(benchmark::State &state) {
    auto sym = ktl_sym_new();
    // Each of the 130 symbols refers to KTL_HOME, which is set only after them. The timed lookup
    // takes the last one, whose value contains a reference to expand.
    for (int i = 0; i < 130; i++)
        ktl_sym_set(sym.get(), SYM_PATH, "KTL_FOLDER_" + std::to_string(i), "$(KTL_HOME)/folder");
    ktl_sym_set(sym.get(), SYM_PATH, "KTL_HOME", "/home/operator/ktl");
    for (auto _ : state)
        benchmark::DoNotOptimize(ktl_sym_get(sym.get(), "KTL_FOLDER_129"));
}
BENCHMARK(expand_a_symbol);

} // namespace

BENCHMARK_MAIN();
