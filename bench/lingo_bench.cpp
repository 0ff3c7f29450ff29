// The translation catalogue of a whole installation: loading it, and looking its texts up.
#include "base/text/lingo.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fstream>
#include <string>
#include <unistd.h>

namespace {

constexpr int texts = 8000;

std::string text(int i) {
    return "Error " + std::to_string(i * 7919 % texts) + ": the page cannot be written";
}

// The catalogue file, for as long as the program runs.
struct catalogue_file {
    std::string path = "/tmp/lingo-bench-" + std::to_string(::getpid());
    catalogue_file() {
        std::ofstream file(path);
        for (int i = 0; i < texts; i++)
            file << (i % 100 ? "" : "GROUP \"status\"\n") << "\"" << text(i) << "\" { \"Fehler " << i
                 << "\" }\n";
    }
    ~catalogue_file() { ::unlink(path.c_str()); }
} const file;

void load(benchmark::State &state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(lingo_new(file.path));
    state.SetItemsProcessed(state.iterations() * texts);
}
BENCHMARK(load)->Unit(benchmark::kMillisecond);

void look_up(benchmark::State &state) {
    lingo_load_file(file.path);
    std::string wanted = text(1234);
    for (auto _ : state)
        benchmark::DoNotOptimize(lingo_get_string("status", wanted.c_str()));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(look_up);

} // namespace

BENCHMARK_MAIN();
