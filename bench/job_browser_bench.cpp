// The job browser on a workstation with many jobs: the time until its list is drawn, and that of a look at
// the queue. And the job window: a load, a change of page.
#include "base/core/log.h"
#include "finalize/ticket.h"
#include "gui/jobs/job_browser.h"
#include "gui/jobs/job_table.h"
#include "gui/jobs/job_window.h"
#include "gui/jobs/quick_create.h"
#include "gui/jobs/register.h"
#include "test-gui/gui_test.h"

#include <benchmark/benchmark.h>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Every second one is finalized.
void make_jobs(int count) {
    for (int job = 0; job < count; job++) {
        // 7919 has no common factor with 10,000, so each id occurs once but out of order: jobs 0,
        // 1 and 2 get the endings 0, 7919 and 5838. Another count needs the same property, or ids
        // would repeat.
        std::string id = std::to_string(1700000000 + job * 7919 % count),
                    capture = KTL_ENV->home + "/scans/" + id;
        fs::create_directories(capture + "/job/book");
        fs::copy_file(KTL_ROOT_DIR "/job-templates/book/job", capture + "/job/book/job");
        std::ofstream(capture + "/job/job")
            << "version=0\ngroup Job {\n int ImageCount 412\n int KtlVersionId 600\n}\n";
        std::ofstream(capture + "/job/job-dir-info")
            << "version=0\ngroup JobDirInfo {\n string ActiveTemplate \"book\"\n}\n";
        std::ofstream(capture + "/job/job-info") << "version=0\nstring job_create_user \"anna\"\n";
        // The job file holds only the path of the capture folder, where the files written above
        // lie.
        std::ofstream(KTL_ENV->path_job_files + '/' + id + ".ktl-job")
            << "version 1\nstring JOB_PATH = \"" << capture << "\"\n";
        if (job % 2)
            std::ofstream(finalize_marker_path(id, finalize_marker::ready));
    }
    // Creating the files has just changed both folders; this makes them look untouched for an
    // hour.
    for (const std::string &folder : {KTL_ENV->path_job_files, KTL_ENV->path_finalize_jobs})
        fs::last_write_time(folder, fs::file_time_type::clock::now() - std::chrono::hours(1));
}

void open_browser(benchmark::State &state) {
    for (auto _ : state) {
        GtkWidget *browser = tvk_job_browser_new();
        bool drawn = false;
        // The handler notes the first drawing and returns false, so that GTK goes on to draw the
        // widget.
        ktl::connect(browser, "expose-event", nullptr, [&drawn] { return drawn = true, false; });
        gtk_widget_show(browser);
        if (!ktl::test::wait_until([&drawn] { return drawn; }))
            state.SkipWithError("not drawn");
        // Only the time until the list is drawn counts, not that of taking the window down.
        state.PauseTiming();
        gtk_widget_destroy(browser);
        state.ResumeTiming();
    }
}
// The CPU time covers all threads of the process, not only the one that runs the loop.
BENCHMARK(open_browser)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->Iterations(3);

// What a tick of the timer costs the window. With 1 a marker has changed before each.
void look_at_queue(benchmark::State &state) {
    ktl::job_table table;
    ktl::ref list(table.create(nullptr));
    table.read(false);
    table.update();
    for (bool ready = false; auto _ : state) {
        state.PauseTiming();
        // With 1, ready flips each time: the marker is written in the first iteration, removed in
        // the second, and so on. With 0 the flip is never reached, ready stays false, and the
        // removal finds no marker. Id 1700000000 belongs to job 0, which make_jobs leaves without
        // one.
        if (state.range() && (ready = !ready))
            std::ofstream(finalize_marker_path("1700000000", finalize_marker::ready));
        else
            finalize_marker_remove("1700000000", {finalize_marker::ready});
        // Half a second passes between two looks, without being counted.
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        state.ResumeTiming();
        benchmark::DoNotOptimize(table.poll());
    }
    gtk_widget_destroy(list.get());
}
BENCHMARK(look_at_queue)->Unit(benchmark::kMillisecond)->Arg(0)->Arg(1)->Iterations(10);

// With 0 the job is loaded; with 1 its variables are shown, for which the script is rebuilt.
void use_job_window(benchmark::State &state) {
    ktl::register_jobs();
    // The templates have to be in place before the quick job is made from book.
    fs::copy(KTL_ROOT_DIR "/job-templates", KTL_ENV->path_job_templates,
             fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    if (tvk_job_create_job_quick(nullptr, "book", 1) != 0)
        return state.SkipWithError("no job");
    // Read after the creation, which leaves the new job's file under this name.
    const std::string job_file = ktl_env_cfg_get_str(nullptr, "LastJobQuick", "");
    GtkWidget *window = tvk_job_new();
    gtk_widget_show(window);
    for (auto _ : state) {
        // One iteration is two changes of page, to the variables and back, so each begins on the
        // same page as the one before.
        if (state.range())
            for (int page : {JOB_PAGE_JOB_INDEX, JOB_PAGE_JOB})
                tvk_job_show_page(TVK_JOB(window), page);
        else if (!tvk_job_load_job(window, job_file, JOB_PAGE_JOB))
            state.SkipWithError("not loaded");
    }
    gtk_widget_destroy(window);
}
BENCHMARK(use_job_window)->Unit(benchmark::kMillisecond)->Arg(0)->Arg(1)->Iterations(10);

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    ktl::test::start_gtk();
    // make_jobs and the log take their paths from KTL_ENV, so the environment comes first. It is
    // destroyed at the end of main, after the log is closed.
    ktl::test::environment env;
    make_jobs(10000);
    LogOpen(KTL_ENV->home + "/log", 0, "bench");
    benchmark::RunSpecifiedBenchmarks();
    LogClose();
}
