// A book's pages joined by foltif and folpdf against the same bytes joined by cat, which does nothing but
// copy.
#include "base/process/child.h"
#include "test-images/images.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>

namespace {

using command_t = std::vector<std::string>;

// Gives the wall time of one run, the start of the process included. A command that fails is named
// on the output, and its time is returned like that of a good run.
double seconds(const command_t &command) {
    auto start = std::chrono::steady_clock::now();
    if (!ktl::run_child(command).ok())
        std::printf("%s failed\n", command[0].c_str());
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The pages come by value, so the insertion leaves the list in compare() as it is for the next
// run. foltif gets the pages first and the output last.
command_t with_foltif(command_t pages, const std::string &output) {
    pages.insert(pages.begin(), KTL_BIN_DIR "/foltif");
    pages.push_back(output);
    return pages;
}

command_t with_folpdf(command_t pages, const std::string &output) {
    // Here the output is named by an option in front of the pages, so nothing is appended.
    pages.insert(pages.begin(), {KTL_BIN_DIR "/folpdf", "-outfile", output});
    return pages;
}

// `page` is copied as often as the book has pages.
void compare(const char *name, command_t (*join)(command_t pages, const std::string &output),
             const std::string &page, int pages = 60) {
    constexpr int runs = 5;
    ktl::test::temp_dir dir;
    std::filesystem::create_directory(dir / "pages");
    command_t names;
    for (int i = 0; i < pages; i++)
        std::filesystem::copy_file(page, names.emplace_back(dir / ("pages/" + std::to_string(i))));
    std::string book = dir / "book", copy = dir / "copy";
    double best_tool = 1e9, best_cat = 1e9;
    for (int i = 0; i < runs; i++) {
        // The old output is removed before the clock starts, so that a run neither pays for the
        // removal nor writes over an existing file.
        std::filesystem::remove(book);
        // The shortest of the five runs counts, as other load can only lengthen one. The command
        // is put together before seconds() starts its clock.
        best_tool = std::min(best_tool, seconds(join(names, book)));
        std::filesystem::remove(copy);
        // The shell expands the pattern and opens the output, so its own start is part of cat's
        // time. It sorts the names as 0, 1, 10, unlike the list, which makes no difference with
        // copies of one page.
        best_cat = std::min(best_cat, seconds({"sh", "-c", "cat " + (dir / "pages/* > ") + copy}));
    }
    std::printf("%-36s %6.1f MB  %.3f s  cat %.3f s  ratio %.2f\n", name,
                std::filesystem::file_size(copy) / 1e6, best_tool, best_cat, best_tool / best_cat);
}

} // namespace

int main() {
    ktl::test::temp_dir dir;
    std::string strips = dir / "strips", plain = dir / "plain", lzw = dir / "lzw", large_jpeg = dir / "large",
                small_jpeg = dir / "small";
    // One row a strip cuts the page into 3508 strips; the 16 rows of the LZW page below make 220,
    // the last of them with 4 rows.
    ktl::test::write_tiff(strips, {.width = 2480, .height = 3508, .rows_per_strip = 1});
    ktl::test::write_tiff(plain, {.width = 2480, .height = 3508});
    ktl::test::write_tiff(lzw, {.width = 2480, .height = 3508, .compression = 5, .rows_per_strip = 16});
    ktl::run_child(
        {"convert", "-size", "3000x4000", "xc:", "+noise", "Random", "-quality", "98", "jpeg:" + large_jpeg});
    ktl::test::write_jpeg(small_jpeg, {.width = 600, .height = 800});

    compare("foltif: uncompressed, small strips", with_foltif, strips);
    compare("foltif: uncompressed, one strip", with_foltif, plain);
    compare("foltif: LZW", with_foltif, lzw);
    compare("folpdf: uncompressed, small strips", with_folpdf, strips);
    compare("folpdf: uncompressed, one strip", with_folpdf, plain);
    compare("folpdf: JPEG", with_folpdf, large_jpeg);
    compare("folpdf: 5000 small pages", with_folpdf, small_jpeg, 5000);
}
