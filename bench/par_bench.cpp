// Copies of a scanner's settings, which the viewers make often, and the rules that follow every change.
#include "base/core/format.h"
#include "skv-client/parameters/skv_par.h"
#include "test-support/temp_dir.h"

#include <benchmark/benchmark.h>

namespace {

std::shared_ptr<skv_par_t> scanner_settings() {
    // Static, because the returned settings keep the path of a file in this folder and are used
    // after the function has ended.
    static const ktl::test::temp_dir dir;
    auto set = std::make_shared<skv_par_t>();
    std::string rules = "parameter_check\n";
    // Makes 110 settings, each a line such as "setting_0: v0 [enum] v0 v1" and so on up to v19.
    for (int i = 0; i < 110; i++) {
        std::string line = "setting_" + std::to_string(i) + ": v0 [enum]";
        for (int value = 0; value < 20; value++)
            line += " v" + std::to_string(value);
        skv_par_add_entry_from_str(set.get(), line, 1);
    }
    // The remainder keeps the names within the 110 settings: rule 109 tests setting_109, hides
    // setting_0 and enables setting_1. From rule 110 on the rules repeat, so settings 0 to 79 are
    // tested three times and the others twice.
    for (int i = 0; i < 300; i++)
        rules += ktl::format("if setting_%d == v0 { hide setting_%d enable setting_%d v3 }\n", i % 110,
                             (i + 1) % 110, (i + 2) % 110);
    ktl::test::write_file(dir / "par-check", rules);
    // The path has to be set before the parsing, which is given nothing but the settings.
    set->par_check_file = dir / "par-check";
    set->skv = skv_new_req();
    skv_par_check_parse_main(set.get());
    return set;
}

void dup(benchmark::State &state) {
    auto set = scanner_settings();
    for (auto _ : state)
        benchmark::DoNotOptimize(skv_par_dup(set.get()));
}
BENCHMARK(dup);

void update(benchmark::State &state) {
    auto set = scanner_settings();
    set->check_par = 1;
    for (auto _ : state)
        skv_par_do_update(set.get(), 1);
}
BENCHMARK(update);

void compile(benchmark::State &state) {
    auto set = scanner_settings();
    for (auto _ : state)
        skv_par_check_parse_main(set.get());
}
BENCHMARK(compile);

} // namespace

BENCHMARK_MAIN();
