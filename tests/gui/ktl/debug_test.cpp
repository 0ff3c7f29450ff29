// The tools for service.
#include "test-ktl/workstation.h"

#include "base/core/log.h"
#include "common/global_prop.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/ktl/debug/speed_log.h"
#include "gui/signals/register.h"
#include "test-gui/list_rows.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

const std::string line = std::string(58, '-') + "\n";

// Runs the log text through main_speed_log() in a folder of its own and returns the report without
// its head. The head names the log's path, which differs from run to run, so it is checked here
// and cut off to let the tests compare the rest as fixed text. The 0 is expected for broken logs
// too.
std::string report_of(std::string_view log) {
    temp_dir dir;
    write_file(dir / "log", log);
    EXPECT_EQ(main_speed_log(dir / "log", dir / "report"), 0);
    const std::string report = read_file(dir / "report"), head = "file: >" + dir / "log" + "<\n" + line;
    EXPECT_TRUE(report.starts_with(head)) << report;
    return report.substr(head.size());
}

class DebugCommand : public gui_test {
protected:
    // The mode has to be set before the main window is built, which is why the workstation sits in
    // an optional and is made here and not as a plain member.
    DebugCommand() {
        global_prop.tvk_mode = MODE_SIGNAL_TEST;
        station.emplace(env.home.path());
    }
    // The workstation goes first, while the environment and the log it works with are still there,
    // and the base class comes last.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        LogClose();
        gui_test::TearDown();
    }
    void run(cstr word) { ktl_script_signal_send("signal-debug-cmd", word); }
    std::string in_log_folder(const std::string &name) { return KTL_ENV->path_log + "/" + name; }

    std::optional<workstation> station;
};

} // namespace

TEST(SpeedLog, ReportsEveryEventAndTheAverages) {
    // An empty log still gives the whole frame. The head has taken the first dashed line, and the
    // one seen here opens the averages.
    EXPECT_EQ(report_of(""), line + "Average:\n" + line + "EOF\n");
    // The first line and the stray "it's" show that text without a SPEED_ word is passed over,
    // even with an open quote. A runtime counts from the latest entry or url: 250 - 210 = 40, not
    // 50 from the entry. The pause is the entry at 200 less the exit at 130. Cycles count from
    // their own start, so 450 - 150 = 300 and the average is (100 + 300) / 2 = 200. The time
    // 5000000000 does not fit in 32 bits. The error's 50 ms stay out of the average of skv_open,
    // which remains 30.
    EXPECT_EQ(
        report_of("copy >/scans/*.jpg< can't open \"x\n"
                  "it's\nSPEED_CYCLE_START 50 \"\"\n"
                  "SPEED_ENTRY 100 \"skv_open\"\nSPEED_EXIT 130 \"skv_open\"\n"
                  "SPEED_CYCLE_END 150 \"\"\nSPEED_CYCLE_START 150 \"\"\n"
                  "SPEED_ENTRY 200 \"skv_get_check_image\"\nSPEED_URL 210 \"http://a/b\"\n"
                  "SPEED_EXIT 250 \"skv_get_check_image\"\nSPEED_ERROR 260 \"skv_open\"\n"
                  "SPEED_EXIT 5000000000 other\nSPEED_CYCLE_END 450 \"\"\n"),
        "cycle 0000000050 cycle start\n"
        "start 0000000100 skv_open                  \n"
        "ende  0000000130 skv_open                    runtime         30ms\n"
        "cycle 0000000150 cycle end                   runtime        100ms cycles 0001 average        100\n"
        "cycle 0000000150 cycle start\n"
        "                                               pause         70ms\n"
        "start 0000000200 skv_get_check_image       \n"
        "url   0000000210 >http://a/b<\n"
        "ende  0000000250 skv_get_check_image         runtime         40ms\n"
        "error 0000000260 skv_open                    runtime         50ms\n"
        "ende  5000000000 other                       runtime 4999999790ms\n"
        "cycle 0000000450 cycle end                   runtime        300ms cycles 0002 average        200\n"
            + line
            + "Average:\n"
              "skv_check_image                       40ms\n"
              "skv_open                              30ms\n"
            + line + "EOF\n");
}

TEST(SpeedLog, ABrokenLineEndsTheReadingButNotTheReport) {
    // The first case stops at a time that is not a number, the second at the end of the file,
    // where the id should follow.
    for (auto [broken, says] :
         {std::pair{"SPEED_EXIT x\n", "time expected 256"}, {"SPEED_EXIT 7", "id expected -1"}}) {
        // No entry precedes this exit, so its time counts from 0 and the average is 9 ms. It must
        // survive whatever goes wrong in the line after it.
        const std::string report = report_of(std::string("SPEED_EXIT 9 \"skv_scan\"\n") + broken);
        EXPECT_THAT(report, HasSubstr(says));
        EXPECT_THAT(report, EndsWith("skv_scan                               9ms\n" + line + "EOF\n"));
    }
    temp_dir dir;
    EXPECT_EQ(main_speed_log(dir / "none", dir / "report"), 1);
    EXPECT_EQ(read_file(dir / "report"), "ERROR: open >" + dir / "none" + "<\n");
    // The report just written serves as a readable log, so only the folder that does not exist can
    // cause the 1.
    EXPECT_EQ(main_speed_log(dir / "report", dir / "no/folder"), 1);
}

TEST_F(DebugCommand, WritesItsListsAndDigestsOfARealLog) {
    // Opened before the scan, because the speed-log case looks for the time of skv_scan in this
    // log.
    LogOpen(ktl_env_get(nullptr, "KTL_LOG_FILE"), LOG_OPEN_NEW, "test");
    station->scan(1);
    const struct {
        const char *word, *file, *holds;
    } cases[] = {{"signal-list", "signal-list.txt", "signal-ktl-single-scan"},
                 {"var-list", "variable-list.xls", "Workbook"},
                 {"speed-log", "speed.log", "\nskv_scan  "},
                 {"gen-skv_script", "scan.skv-script", "scan"}};
    for (const auto &each : cases) {
        // A trailing space makes it another word, so nothing may be written. That also proves that
        // the file found afterwards comes from the exact word.
        run(std::string(each.word) + " ");
        EXPECT_FALSE(file_exists(in_log_folder(each.file)));
        run(each.word);
        EXPECT_THAT(read_file(in_log_folder(each.file)), HasSubstr(each.holds));
    }
    // A folder under the name of the list cannot be opened for writing, which forces the error
    // message.
    std::filesystem::remove(in_log_folder("signal-list.txt"));
    std::filesystem::create_directory(in_log_folder("signal-list.txt"));
    const auto said = answer_when_shown("TvkMsg", "Ok");
    run("signal-list");
    ASSERT_TRUE(wait_until([&] { return !said->empty(); }));
    EXPECT_THAT(*said, HasSubstr("ERROR open >"));
}

TEST_F(DebugCommand, TheDebugWindowOpensTheSignalTestWhoseButtonsFollowTheState) {
    GtkWidget *debug = nullptr, *window = nullptr;
    when_shown("KtlDebug", [&](GtkWidget *shown) { debug = shown; });
    keep_screenshot(station->window, "service");
    real_click(find(station->window, "Debug"));
    ASSERT_TRUE(wait_until([&] { return debug; }));
    settle();
    real_click(find(debug, "Page 2"));
    // The widgets of a page can be found before they are on the screen, so the wait also asks for
    // a mapped one.
    ASSERT_TRUE(
        wait_until([&] { return find(debug, "Icons") && gtk_widget_get_mapped(find(debug, "Icons")); }));
    keep_screenshot(debug, "debug");
    when_shown("TvkScriptSignalTest", [&](GtkWidget *shown) { window = shown; });
    click(debug, "Signal test window");
    ASSERT_TRUE(wait_until([&] { return window; }));
    keep_screenshot(window, "signal-test");

    // These buttons only pretend a state of the scanner. The signal's button is greyed out while a
    // scan seems active, and after "Scan ready" its click scans a real page.
    click(window, "Scan active");
    EXPECT_FALSE(gtk_widget_is_sensitive(find(window, "signal-ktl-single-scan")));
    click(window, "Scan ready");
    click(window, "signal-ktl-single-scan");
    ASSERT_TRUE(station->wait_for_scan_end());
    EXPECT_EQ(station->page_count(), 1);
}
