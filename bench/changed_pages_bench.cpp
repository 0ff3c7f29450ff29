// What an operator waits for when he turns, cuts, imports, finalizes and views large pages, each beside the
// program that he would use instead. Takes some minutes.
#include "base/core/format.h"
#include "base/process/child.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "image/load/tvk_img_load.h"
#include "image/pyramid.h"
#include "img-list/page_work.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using namespace ktl::test;
using arguments = std::vector<std::string>;

// Runs each piece of work several times in a forked child and prints its time and peak memory
// beside those of other programs that do the same job. The values here travel as exit statuses:
// work returns one, the child exits with it, and the parent reads it back into a cost. Sample
// pages are drawn first, books are made from them, and compare then alternates between the own
// work and its peers. The wanted ratio is only printed and does not affect the exit status.
enum : int { DONE, FAILED, NOT_INSTALLED };

struct cost {
    double seconds = 0;
    double megabytes = 0; // at the most, of the work or a program that it runs
    int result = DONE;
};

int run(const arguments &program) {
    const ktl::child_result end = ktl::run_child(program);
    // ENOENT is how a program that is not there shows itself; every other failure, a nonzero exit
    // among them, counts as FAILED.
    return end.error == ENOENT ? NOT_INSTALLED : end.ok() ? DONE : FAILED;
}

struct peer {
    std::string name;
    std::function<int()> work;
};

// As from the operator's shell.
peer program(const arguments &words) {
    // The first word serves as the name in the table. The lambda keeps its own copy of the words,
    // since it runs long after the argument is gone.
    return {words.front(), [words] {
                ::unsetenv("GLIBC_TUNABLES"); // by which the suite helps the programs that it calls
                // The variable is removed in the forked child that does the work, so the parent
                // and the later children still have it.
                return run(words);
            }};
}

// A virtual machine gets memory from its host when it is first used, and gives it back after some seconds.
// Without this, the first of two programs would pay for both.
void warm_memory_up() {
    const pid_t process = ::fork();
    if (process == 0) {
        // 16000 x 16000 pixels of 3 bytes are 768 MB.
        const std::shared_ptr<tvk_img_t> image = tvk_img_new(16000, 16000, 24, 4, IMG_TYP_RGB);
        // Memory is handed out only when it is touched, so the allocation alone would warm nothing
        // up. The exit of the child then frees it all.
        std::memset(image->imgMemory.get(), 1, image->imgMemSize);
        ::_exit(DONE);
    }
    ::waitpid(process, nullptr, 0);
}

// In a process of its own, so that nobody finds memory that an earlier one has left.
cost cost_of(const std::function<int()> &work) {
    // This comes before the clock starts, so its own time is not counted.
    warm_memory_up();
    const auto start = std::chrono::steady_clock::now();
    const pid_t process = ::fork();
    // _exit leaves without running destructors, so the child cannot delete the folders that the
    // parent still uses, nor print the parent's buffered output twice.
    if (process == 0)
        ::_exit(work());
    int status = 0;
    rusage used{};
    ::wait4(process, &status, 0, &used);
    // The kernel gives the peak in units of 1024 bytes: 500,000 of them become 512 MB. It is the
    // largest single process among the child and the programs it has waited for, not their sum. A
    // child that was ended by a signal, as by an uncaught exception, counts as FAILED.
    return {std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
            double(used.ru_maxrss) * 1024 / 1e6, WIFEXITED(status) ? WEXITSTATUS(status) : FAILED};
}

// `wanted` is the ratio that is good enough.
void compare(const char *what, double wanted, const std::function<int()> &work,
             const std::vector<peer> &peers) {
    constexpr int rounds = 5;
    std::vector<std::vector<cost>> costs(1 + peers.size());
    // The own work and its peers take turns within each round, so a slow spell of the machine
    // falls on all of them and not on one alone.
    for (int round = 0; round < rounds; round++) {
        costs[0].push_back(cost_of(work));
        for (std::size_t peer = 0; peer < peers.size(); peer++)
            costs[1 + peer].push_back(cost_of(peers[peer].work));
    }
    // Sorts the worst result first, as the negated results put NOT_INSTALLED (-2) before FAILED
    // (-1) before DONE (0), and runs of equal result by time.
    for (std::vector<cost> &of_one : costs)
        std::ranges::sort(of_one, {}, [](const cost &one) { return std::pair(-one.result, one.seconds); });
    // If the first entry is DONE, so are all the others, and entry 5 / 2 = 2 is the median of the
    // times. Otherwise entry 0 is taken, so a single failed run out of five makes the whole line a
    // failure.
    auto median = [&](std::size_t i) { return costs[i][costs[i].front().result == DONE ? rounds / 2 : 0]; };
    const cost own = median(0);
    std::printf("%-44s %6.2f s %5.0f MB%s\n", what, own.seconds, own.megabytes,
                own.result == DONE ? "" : "  FAILED");
    for (std::size_t peer = 0; peer < peers.size(); peer++) {
        const cost other = median(1 + peer);
        const char *name = peers[peer].name.c_str();
        // The ratio is own time by the other's: 1.5 s against 1.2 s gives 1.25. Only a peer that
        // succeeded in every round has a time to divide by.
        if (other.result == DONE)
            std::printf("    %-40s %6.2f s %5.0f MB  ratio %5.2f, wanted %.2f\n", name, other.seconds,
                        other.megabytes, own.seconds / other.seconds, wanted);
        else
            std::printf("    %-40s %s\n", name,
                        other.result == NOT_INSTALLED ? "is not installed" : "FAILED");
    }
    // Output to a file or pipe is held back in a buffer; this shows each comparison as soon as it
    // is done.
    std::fflush(stdout);
}

// Printed text on paper with a grain.
struct sample_pages {
    sample_pages(const std::string &folder, int width, int height, int dpi)
        : width(width),
          height(height),
          colour_jpeg(folder + "/colour.jpg"),
          colour_tiff(folder + "/colour.tif"),
          lineart(folder + "/lineart.tif") {
        std::filesystem::create_directories(folder);
        // The numbers run from 11 to 19 * 37 + 11 = 714, so the lines of text differ.
        std::string text;
        for (int line = 0; line < 20; line++)
            text += ktl::format("%d  The river had sunk below the sill of the weir.\n", line * 37 + 11);
        const std::string tile = folder + "/tile.png";
        // The grain and the text are drawn once on a small tile, which the next call repeats over
        // the whole page.
        make({"convert",   "-size",        "1300x1300",  "xc:#f8f1e3", "-fill",    "#3a342a",
              "-font",     "DejaVu-Serif", "-pointsize", "44",         "-gravity", "center",
              "-annotate", "+0+0",         text,         "-attenuate", "0.3",      "+noise",
              "Gaussian",  "-alpha",       "off",        tile});
        // One call writes all three files, and the order of its words matters: each -write saves
        // the picture as it is at that point. The threshold and the bilevel type come after the
        // two colour files and so change only the last one, the lineart.
        make({"convert",
              "-size",
              ktl::format("%dx%d", width, height),
              "tile:" + tile,
              "-units",
              "PixelsPerInch",
              "-density",
              std::to_string(dpi),
              "-depth",
              "8",
              "-quality",
              "88",
              "-write",
              colour_jpeg,
              "-compress",
              "none",
              "-write",
              colour_tiff,
              "-threshold",
              "50%",
              "-type",
              "bilevel",
              "-compress",
              "group4",
              lineart});
    }

    // In pixels. The members are initialized in the order of their declaration, so keep it in step
    // with the constructor's list.
    int width, height;
    std::string colour_jpeg, colour_tiff, lineart;

private:
    static void make(const arguments &program) {
        // A missing program counts too. The exception leaves the constructor, so nothing is
        // compared with incomplete pages.
        if (run(program) != DONE)
            throw std::runtime_error("no sample pages");
    }
};

struct book : scanned_job {
    // The job starts with no scanned pages and gets the one given, which the methods below fetch
    // as entry 1.
    book(const std::string &root, const std::string &page) : scanned_job(root, 0) { import_page(page); }

    std::unique_ptr<img_store> store() const { return img_store::open(place.capture_path); }

    std::function<int()> changing(const std::vector<tool_area_t> &areas, double degrees) const {
        // The areas and the angle are copied, but the book is held by pointer and has to outlive
        // the function. The store is opened inside, so its opening is part of the time.
        return [=, this] {
            return prepare_rescan(place.capture_path, store()->entry(1), areas, degrees, {}).error.empty()
                       ? DONE
                       : FAILED;
        };
    }
    std::function<int()> importing(const std::string &file) const {
        return
            [=, this] { return prepare_import(place.capture_path, file, {}).error.empty() ? DONE : FAILED; };
    }
    // To the page's image and a PDF.
    std::function<int()> finalizing_turned() const {
        // Turning happens here, once and outside the timing; only the function returned below is
        // timed. The turned page is added as a virtual rescan of page 1.
        const std::unique_ptr<img_store> pages = store();
        const prepared_pages turned = prepare_rescan(place.capture_path, pages->entry(1), {}, 90, {});
        if (!pages->add(IMG_MODE_VIRTUAL_RESCAN, 1, turned.pages, img_store::origin::copy))
            throw std::runtime_error("no turned page: " + turned.error);
        return [this] {
            // Each round runs in a new process but on the same disk, so the output of the round
            // before has to go first.
            std::filesystem::remove_all(destination);
            enqueue();
            int outcome = 0;
            // Both calls give 0 for success, and the job file is executed only if it could be
            // created.
            return finalize_create_job_file(id) || finalize_exec_job_file(id, outcome) ? FAILED : DONE;
        };
    }
};

} // namespace

int main() {
    // Memory of pages goes back to the system at once. A child process would copy what it finds of it.
    ::mallopt(M_MMAP_THRESHOLD, 1 << 20);
    const environment env;
    const std::string out = env.home / "out.tif", out_jpeg = env.home / "out.jpg";
    // The sizes in pixels follow from the paper: A3 is 297 mm wide, and 297 / 25.4 * 400 gives
    // 4677. A2 at 600 dpi is 420 / 25.4 * 600 = 9921 wide.
    const sample_pages a3(env.home / "a3", 4677, 6614, 400), a2(env.home / "a2", 9921, 14031, 600);
    const book colour(env.home / "colour", a3.colour_jpeg), lineart(env.home / "lineart", a3.lineart),
        large(env.home / "large", a2.lineart);

    compare("turn an A3 page of 400 dpi, colour JPEG", 1.25, colour.changing({}, 90),
            {program({"jpegtran", "-rotate", "90", "-outfile", out_jpeg, a3.colour_jpeg}),
             program({"vips", "rot", a3.colour_jpeg, out, "d90"})});
    compare("turn it, lineart", 2.5, lineart.changing({}, 90),
            {program({"tiffcrop", "-R", "90", a3.lineart, out})});
    // The same rectangle as in the words for jpegtran below; change both together. Its offsets,
    // 480 = 30 * 16 and 640 = 40 * 16, lie on the block borders of a JPEG, where jpegtran can cut
    // without moving the corner.
    const tool_area_t middle{.x = 480, .y = 640, .w = 3600, .h = 5200};
    compare("crop it, colour JPEG", 2, colour.changing({middle}, 0),
            {program({"jpegtran", "-crop", "3600x5200+480+640", "-outfile", out_jpeg, a3.colour_jpeg})});
    for (const auto &[what, file] :
         {std::pair("import it, colour TIFF", a3.colour_tiff), std::pair("import it, lineart", a3.lineart)})
        compare(what, 1.25, colour.importing(file),
                {program({"vipsthumbnail", "--size", "1000", "-o", out_jpeg, file})});
    compare("finalize it, turned lineart", 10, lineart.finalizing_turned(),
            {program({"tiffcp", "-c", "g4", a3.lineart, out})});
    compare("finalize an A2 page of 600 dpi, turned lineart", 10, large.finalizing_turned(),
            {program({"tiffcp", "-c", "g4", a2.lineart, out})});
    compare("view an A2 page of 600 dpi, colour JPEG", 1.1,
            [&] {
                pyramid page(tvk_load_image(a2.colour_jpeg), true);
                // One screen of 1920 x 1080 pixels with 3 bytes each, and rows of 5760 bytes
                // without padding.
                std::vector<std::uint8_t> screen(1920 * 1080 * 3);
                page.draw(a2.width, a2.height, {.m = screen.data(), .bpl = 1920 * 3, .w = 1920, .h = 1080});
                return page.width() == a2.width ? DONE : FAILED;
            },
            {{"decoding alone", [&] { return tvk_load_image(a2.colour_jpeg) ? DONE : FAILED; }},
             program({"djpeg", "-outfile", "/dev/null", a2.colour_jpeg})});
}
