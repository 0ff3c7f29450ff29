// The list of a job with 10,000 pages: what its transactions cost beside those of SQLite on the same disk,
// and how fast a page is found by its place after a change.
#include "base/list-file/file_list.h"

#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <sqlite3.h>
#include <string>
#include <unistd.h>

namespace {

// Runs the same transactions on a file list and on an SQLite table, both in one folder on disk: a
// single page added, and all pages renumbered. Two more benchmarks, for the list alone, overwrite
// every page and look a page up by its place after a deletion. Each builds its own list or table
// in an untimed transaction first. main makes the folder before the benchmarks and removes it
// after them.
constexpr int pages = 10'000;
constexpr int page_bytes = 200;
// Not in /tmp, which may lie in memory.
const std::string folder = "/var/tmp/ktl-bench-list-" + std::to_string(::getpid());

// The number lies in the first bytes as the machine stores an int, the rest is filler.
// renumber_pages reads and writes it in the same way.
std::string page(int number) {
    std::string data(page_bytes, 'x');
    std::memcpy(data.data(), &number, sizeof number);
    return data;
}

// All pages go into one transaction, so the setup waits for a single commit and not for one a
// page.
std::unique_ptr<file_list_t> new_list(int count) {
    auto list = file_list_create(folder + "/file-list", 0, page_bytes);
    file_list_begin(*list);
    for (int i = 0; i < count; i++)
        file_list_append(*list, page(i));
    return file_list_commit(*list) == 0 ? std::move(list) : nullptr;
}

// As SQLite comes: a rollback journal, and every commit on disk.
class database {
public:
    explicit database(int count) {
        // A database left by an earlier benchmark would make CREATE TABLE fail.
        std::filesystem::remove(folder + "/pages.db");
        sqlite3_open((folder + "/pages.db").c_str(), &db_);
        run("CREATE TABLE page (slot INTEGER PRIMARY KEY, number INTEGER, data BLOB)");
        run("BEGIN");
        for (int i = 0; i < count; i++)
            add_page();
        run("COMMIT");
    }
    ~database() { sqlite3_close(db_); }

    void run(const char *sql) {
        // An error is only printed, and the benchmark goes on; look at stderr before trusting a
        // figure.
        if (sqlite3_exec(db_, sql, nullptr, nullptr, nullptr) != SQLITE_OK)
            std::fprintf(stderr, "%s: %s\n", sql, sqlite3_errmsg(db_));
    }
    // Between the constructor's BEGIN and COMMIT this joins the open transaction. Called alone, it
    // is a transaction of its own and ends with a commit, which is what add_page_durably_sqlite
    // measures.
    void add_page() { run("INSERT INTO page (number, data) VALUES (1, randomblob(200))"); }

private:
    sqlite3 *db_ = nullptr;
};

void add_page_durably(benchmark::State &state) {
    auto list = new_list(100);
    for (auto _ : state) {
        file_list_begin(*list);
        file_list_append(*list, page(1));
        if (file_list_commit(*list) != 0)
            state.SkipWithError("cannot commit");
    }
}
BENCHMARK(add_page_durably)->UseRealTime()->Unit(benchmark::kMicrosecond);

void add_page_durably_sqlite(benchmark::State &state) {
    database db(100);
    for (auto _ : state)
        db.add_page();
}
BENCHMARK(add_page_durably_sqlite)->UseRealTime()->Unit(benchmark::kMicrosecond);

void renumber_pages(benchmark::State &state) {
    auto list = new_list(pages);
    for (auto _ : state) {
        file_list_begin(*list);
        // Walks the list until the position is no longer above 0. All changes belong to one
        // transaction, as the single UPDATE does for SQLite.
        for (file_list_pos_t slot = file_list_first(*list); slot > 0; slot = file_list_next(*list, slot)) {
            std::string data = file_list_get_data(*list, slot).value();
            int number = 0;
            std::memcpy(&number, data.data(), sizeof number);
            number++;
            std::memcpy(data.data(), &number, sizeof number);
            file_list_set_data(*list, slot, data);
        }
        if (file_list_commit(*list) != 0)
            state.SkipWithError("cannot commit");
    }
}
BENCHMARK(renumber_pages)->UseRealTime()->Unit(benchmark::kMillisecond);

void renumber_pages_sqlite(benchmark::State &state) {
    database db(pages);
    for (auto _ : state)
        db.run("UPDATE page SET number = number + 1");
}
BENCHMARK(renumber_pages_sqlite)->UseRealTime()->Unit(benchmark::kMillisecond);

void write_all_pages(benchmark::State &state) {
    auto list = new_list(pages);
    std::string data = page(1);
    for (auto _ : state) {
        file_list_begin(*list);
        // Counts through the slots directly and does not follow the list. This relies on a new
        // list having its pages in slots 1 to 10,000.
        for (file_list_pos_t slot = 1; slot <= pages; slot++)
            file_list_set_data(*list, slot, data);
        if (file_list_commit(*list) != 0)
            state.SkipWithError("cannot commit");
    }
}
BENCHMARK(write_all_pages)->UseRealTime()->Unit(benchmark::kMillisecond);

void delete_page_and_find_last(benchmark::State &state) {
    // Twice as many pages as deletions: each iteration removes the last one, so after 10,000
    // iterations pages 1 to 10,000 are left and the page looked up is still there.
    auto list = new_list(2 * pages);
    for (auto _ : state) {
        if (file_list_del(*list, file_list_last(*list)) != 0 || file_list_nth(*list, pages) != pages)
            state.SkipWithError("cannot find the page");
    }
}
// The count is fixed because the list shrinks. One more deletion would take away page 10,000, and
// the lookup would fail.
BENCHMARK(delete_page_and_find_last)->Iterations(pages)->Unit(benchmark::kMicrosecond);

} // namespace

int main(int argc, char **argv) {
    std::filesystem::create_directories(folder);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(folder);
}
