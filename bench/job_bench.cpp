// Naming a job's pages and writing their command lines, and rebuilding its script.

#include "img-name/index/index_string.h"
#include "test-env/environment.h"
#include "test-job/sample_job.h"

#include <benchmark/benchmark.h>
#include <filesystem>

namespace {

using namespace ktl::test;

// Images, TIFF and one PDF. Every page has an info file to read and a tag file to write.
void name_pages(benchmark::State &state) {
    environment env;
    sample_job job(env.home.path(), "book");
    job.use_formats({"image", "tif", "folpdf"});
    job.add_pages(int(state.range(0)));
    for (auto _ : state) {
        state.PauseTiming();
        std::filesystem::remove_all(KTL_ENV->path_tmp + "/" + job.place.job_id);
        state.ResumeTiming();
        benchmark::DoNotOptimize(job.write_commands());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(name_pages)->Arg(1000)->Arg(10000)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

// As the job window does at a change of page.
void rebuild_script(benchmark::State &state) {
    environment env;
    sample_job job(env.home.path(), "book");
    for (auto _ : state) {
        job.definition = job_definition_read(job.dir).value();
        job.save();
    }
}
BENCHMARK(rebuild_script)->Unit(benchmark::kMillisecond)->UseRealTime();

// As the function editor does at every key: a metadata text of 10 KB with 200 references.
void check_long_string(benchmark::State &state) {
    environment env;
    index_list_t list = tvk_job_get_index_list(sample_job(env.home.path(), "book").definition);
    std::string text;
    for (int line = 0; line < 200; line++)
        text += "<rdf:li xml:lang='x-default'>%:xml:s(author)</rdf:li>\n";
    for (auto _ : state)
        benchmark::DoNotOptimize(tvk_index_string_split(&list, text, INDEX_WISE_DEFAULT, 0));
}
BENCHMARK(check_long_string)->Unit(benchmark::kMillisecond);

// As the pages do before they take a variable or a function.
void try_change(benchmark::State &state) {
    environment env;
    sample_job job(env.home.path(), "book");
    for (auto _ : state)
        benchmark::DoNotOptimize(job_definition_check_change(job.dir, &job_definition_t::functions, {}, {}));
}
BENCHMARK(try_change)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
