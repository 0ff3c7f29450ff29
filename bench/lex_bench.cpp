// The tokenizer: MB/s of one large text, and small settings files read per second.
#include "base/formats/tvk_sym_file.h"
#include "base/text/tvk_lex.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

// The texts of settings() use version, string, path, int, bool and true from this table. Their
// names, such as WIDTH_0, are not in it.
const tvk_keytab_t keywords{{"path", 20000},  {"string", 20001}, {"ip", 20002},       {"bool", 20003},
                            {"int", 20004},   {"true", 20005},   {"false", 20006},    {"version", 20007},
                            {"call", 20008},  {"array", 20009},  {"variable", 20010}, {"item", 20011},
                            {"width", 20012}, {"height", 20013}, {"signal", 20014},   {"default", 20015}};

// One version line and four lines for an entry: 6 entries make 25 lines, 10,000 make 40,001.
std::string settings(int entries) {
    std::string text = "version 1\n";
    for (int i = 0; i < entries; i++) {
        std::string n = std::to_string(i);
        // The backslashes before the inner quotes stay in the text, so the tokenizer meets two
        // escapes in each title.
        text += "string  NAME_" + n + " = \"A title with some \\\"quoted\\\" words, number " + n + "\"\n";
        text += "path    FOLDER_" + n + " = \"/data/jobs/" + n + "/images\"\n";
        text += "int     WIDTH_" + n + " = " + n + "\nbool    USED_" + n + " = true\n";
    }
    return text;
}

void tokens_of_a_text(benchmark::State &state) {
    std::string text = settings(10000);
    // One tokenizer serves the whole benchmark, so its making is not timed.
    auto lex = tvk_lex_new(&keywords, LEX_ESCAPES | LEX_SKIP_LF);
    for (auto _ : state) {
        // The loop below reads the buffer to its end, so each iteration needs a new one, and the
        // making of it is timed.
        tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(text));
        int tokens = 0;
        while (tvk_next_token(*lex).id != LEX_EOF)
            tokens++;
        benchmark::DoNotOptimize(tokens);
    }
    state.SetBytesProcessed(std::int64_t(text.size()) * state.iterations());
}
BENCHMARK(tokens_of_a_text)->Unit(benchmark::kMillisecond);

// Job and settings files have about a kilobyte.
void small_files(benchmark::State &state, bool symbols) {
    // The process number keeps the folders of two runs at the same time apart.
    std::string folder = std::filesystem::temp_directory_path() / ("lex_bench" + std::to_string(::getpid()));
    std::filesystem::create_directory(folder);
    std::vector<std::string> files;
    for (int i = 0; i < 2000; i++) {
        files.push_back(folder + "/" + std::to_string(i));
        // The unnamed stream closes at the end of the statement, so the file is complete before it
        // is read.
        std::ofstream(files.back()) << settings(6);
    }
    for (auto _ : state) {
        for (const std::string &file : files) {
            // Both cases read the same files: one fills a symbol table, the other takes the bare
            // tokens with a new tokenizer for each file.
            if (symbols) {
                tvk_sym_file_t table;
                tvk_sym_file_read(table, file);
                benchmark::DoNotOptimize(table.entries().size());
            } else {
                auto lex = tvk_lex_new(&keywords, LEX_ESCAPES | LEX_SKIP_LF);
                tvk_lex_set_buf(*lex, tvk_lex_buf_file_new(file));
                while (tvk_next_token(*lex).id != LEX_EOF) {
                }
            }
        }
    }
    // An iteration reads 2000 files, so 50 iterations in 2 s of processor time give 50,000 files a
    // second.
    state.counters["files"] =
        benchmark::Counter(double(files.size()) * double(state.iterations()), benchmark::Counter::kIsRate);
    std::filesystem::remove_all(folder);
}
BENCHMARK_CAPTURE(small_files, tokenized, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(small_files, as_symbol_files, true)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
