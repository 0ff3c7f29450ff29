// What finalizing costs beyond the programs that it runs, and how the build grows with the pages.
#include "base/process/child.h"
#include "finalize/command_file.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"

#include <chrono>
#include <cstdio>
#include <filesystem>

namespace {

using namespace ktl::test;

// `work` gives 0 for success.
double seconds(const std::function<int()> &work) {
    auto start = std::chrono::steady_clock::now();
    // A failure is only reported; the time is returned all the same and enters the figures.
    if (int result = work())
        std::printf("FAILED with %d\n", result);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The calls of a command file as a shell script, which waits for the disk as a run does.
std::string shell_script(const scanned_job &job) {
    using namespace ktl::finalize;
    job_log no_log;
    command_reader reader(command_file_path(job.place.capture_path), no_log);
    // The head comes before the statements and has to be read first.
    reader.read_head();
    // With set -e the shell stops at the first command that fails and passes its status on, so a
    // broken script is not taken for a fast one.
    std::string script = "set -e\nmkdir -p " + job.destination + '\n';
    // Only the calls are copied, each on a line of its own; other statements are passed over until
    // eof.
    for (statement_t statement; (statement = reader.next()).id != key("eof");)
        if (statement.id == key("call"))
            script += statement.call.prg + '\n';
    return script + "sync -f " + job.destination + '\n';
}

void compare_with_shell(const std::string &root, int pages) {
    scanned_job job(root, pages);
    // Larger than any real time, so the first round replaces both. The best of three rounds leaves
    // out disturbances by other work.
    double best_run = 1e9, best_shell = 1e9;
    for (int round = 0; round < 3; round++) {
        // The output is removed before the run and again before the script, so both start without
        // it.
        std::filesystem::remove_all(job.destination);
        job.enqueue();
        double build = seconds([&] { return finalize_create_job_file(job.id); });
        // Written after the build, which makes the command file that shell_script reads, and
        // outside both timings.
        write_file(root + "/script", shell_script(job));
        int outcome = 0;
        // The own side pays for building the command file as well as running it; the script's side
        // pays only for running.
        best_run =
            std::min(best_run, build + seconds([&] { return finalize_exec_job_file(job.id, outcome); }));
        std::filesystem::remove_all(job.destination);
        best_shell = std::min(best_shell, seconds([&] {
                                  // Turns success into the 0 that seconds expects.
                                  return !ktl::run_child({"sh", root + "/script"}).ok();
                              }));
    }
    std::printf("%d pages to images and one PDF: %.2f s, a shell script %.2f s, ratio %.2f\n", pages,
                best_run, best_shell, best_run / best_shell);
}

} // namespace

int main() {
    environment env;
    compare_with_shell(env.home / "book", 1000);
    for (int pages : {1000, 10000}) {
        scanned_job job(env.home / std::to_string(pages), pages);
        job.enqueue();
        double build = seconds([&] { return finalize_create_job_file(job.id); });
        // The time for each page shows the growth: 0.2 s for 1000 pages and 2 s for 10,000 are
        // both 200 us, so the build is linear. A larger second figure means that it is not.
        std::printf("command file of %5d pages: %.2f s, %.0f us a page\n", pages, build, build / pages * 1e6);
    }
}
