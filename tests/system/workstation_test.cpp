// The main program as a whole, driven by signal files.
#include "test-gui/screen.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/skv_srv.h"
#include "test-support/wait.h"

#include <filesystem>
#include <future>
#include <gmock/gmock.h>

using namespace ktl::test;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// Starts the program anew for each step of a test, in one home folder that lasts through the test.
// What one run leaves in the queue, the log or the settings is what the next one finds.
class Workstation : public testing::Test {
protected:
    Workstation() {
        start_screen();
        for (const char *name : {"image.jpg", "preview.jpg"})
            write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
        EXPECT_TRUE(
            run_tool({"ktl", "-home", data, "-print-err-msg"}).says("1037")); // and there is no new user
    }

    // Three lines with a line break at the end, so more signals can be added directly. Some tests
    // count on this number when they expect a line in a message.
    std::string new_job() const {
        return "signal-ktl-scanner-select ScannerAddress=" + scanner.host()
               + "\nsignal-ktl-job-create-with-template template=book&debug=1\n"
                 "signal-script-settings-set fileformat:jpeg\n";
    }

    // Writes the signal file as well, always the same one, so a second call changes what a command
    // made earlier will read. The words of the test come after the fixed options.
    std::vector<std::string> command(const std::string &signals, std::vector<std::string> words) const {
        write_file(home / "signals", signals);
        words.insert(words.begin(),
                     {KTL_BIN_DIR "/ktl", "-home", data, "-no-ask", "-signal-test-file", home / "signals"});
        return words;
    }

    // Runs the program until `done`, then kills it. False when it ended by itself, or that never came.
    bool kill_when(const std::vector<std::string> &words, const std::function<bool()> &done) {
        // 4000 turns of 30 ms are about two minutes. After the kill, done is asked once more, so
        // it has to stay true then: a test that looks for a window must remember that it has seen
        // it.
        ktl::stop_flag stop;
        auto run = std::async(std::launch::async, [&] { return ktl::run_child(words, {}, &stop); });
        for (int turn = 0; turn < 4000 && !done() && run.wait_for(30ms) != std::future_status::ready;
             turn++) {
        }
        stop.set();
        const bool killed = run.get().stopped;
        // The list is complete before the first file is removed, so the search is not disturbed.
        for (const std::string &log : files(home.path(), "scan.log"))
            fs::remove(log); // or the next start asks whether to save it
        return killed && done();
    }

    // The program may change the folders during the search. An error then ends the search with
    // what was found so far, and a missing folder gives an empty list. The end is compared with
    // the whole path, so "scan.log.crashed" does not count as "scan.log".
    static std::vector<std::string> files(const std::string &folder, const std::string &end) {
        std::vector<std::string> found;
        std::error_code changing;
        for (fs::recursive_directory_iterator at(folder, changing), last; at != last; at.increment(changing))
            if (at->path().string().ends_with(end))
                found.push_back(at->path());
        return found;
    }

    static bool asks_for_login() {
        return ktl::run_child({"xdotool", "search", "--onlyvisible", "--name", "^Login$"}).ok();
    }
    bool is_finalized() const { return !files(data + "/finalize", ".finalize-ready").empty(); }

    temp_home home;
    // Built from home, which therefore has to be declared first.
    const std::string data = home / "data", book = data + "/images/book/book";
    skv_srv scanner;
};

TEST_F(Workstation, ScansABookAndTheNextStartFinalizesIt) {
    // Two scans and an inserted one make three pages. The placeholder, the scan into it and the
    // replaced scan change pages but not their number. With -no-finalize the job stays in the
    // queue for the next start.
    const tool_result scanned = run_tool(command(new_job() + R"(
signal-ktl-single-scan
signal-ktl-single-scan
signal-img-mng-move-pos1
signal-img-mng-zomm-plus
signal-ktl-insert-scan
signal-img-mng-replace-with-placeholder
signal-ktl-scan-into-first-placeholder
signal-ktl-replace-scan
signal-ktl-finalize
signal-exit
)",
                                                 {"-no-finalize"}));
    ASSERT_EQ(scanned.status, 0) << scanned.output;
    EXPECT_FALSE(scanned.says("Gtk-") || scanned.says("GLib-") || scanned.says("ERROR")) << scanned.output;

    // Started without signals, so the job can only come from the queue of the first run.
    ASSERT_TRUE(kill_when(command("", {}), [&] { return is_finalized(); }));
    EXPECT_EQ(files(book, ".jpg").size(), 3u);
    EXPECT_EQ(read_file(book + "/book-0003.jpg"), read_file(scanner.folder() / "image.jpg"));
    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", book + "/book-multi-page.pdf"}).output,
                testing::ContainsRegex("Pages: +3\n"));
}

TEST_F(Workstation, ARunWithoutAnOperatorEndsWithWhatWentWrong) {
    const std::string bad_template = "signal-ktl-job-create-with-template template=missing&debug=1\n";
    const std::pair<std::string, const char *> cases[] = {
        {bad_template, "missing"},
        {"signal-ktl-scanner-select ScannerAddress=127.0.0.1:1\n"
         "signal-ktl-job-create-with-template template=book&debug=1\n",
         "Connection failed"},
        {new_job() + "signal-stop\n", "line 4"},
        {new_job() + "signal-ktl-singel-scan\n", "no signal signal-ktl-singel-scan"},
        {"signal-ktl-single-scan\n", "no scan has begun"},
        {"signal-ktl-job-select\n", "waits for an operator"},
        {new_job() + "signal-ktl-batch-scan-with-placeholder\n", "until an operator ends it"},
        {"exit\n", "ends before its signal-exit"},
        {new_job() + "signal-ktl-single-scan\n", "must be scanned again"}};
    fs::remove(scanner.folder() / "image.jpg"); // the last begins a page that never comes
    for (const auto &[signals, reason] : cases) {
        // Each case gets a proper end, so the status 1 comes from what went wrong before it. The
        // exception is "exit", which is reached before the signal-exit.
        const tool_result run = run_tool(command(signals + " signal-exit\n", {"-no-finalize"}));
        EXPECT_EQ(run.status, 1) << reason;
        EXPECT_TRUE(run.says(reason)) << run.output;
    }
    // A signal file that does not exist must end the run as well, and not leave it waiting.
    EXPECT_EQ(run_tool({"ktl", "-home", data, "-no-ask", "-signal-test-file", home / "none"}).status, 1);

    // Somebody who sits there reads it on the screen.
    bool told = false;
    // The window is gone once the program is killed, so told keeps that it was there.
    EXPECT_TRUE(kill_when(command(bad_template, {}), [&] {
        return told = told || ktl::run_child({"xdotool", "search", "--onlyvisible", "--name", "^ $"}).ok();
    }));
}

TEST_F(Workstation, ARunWithoutAnOperatorDoesNotWaitWhereTheStartAsks) {
    const std::string log = home / ".Skarvel 6.00/log/scan.log";
    tool_result beside_another;
    // "EOF" in the log shows that the first program has read its signals to the end. Only then may
    // command write the same file for the second one.
    const auto is_idle = [&] { return fs::exists(log) && read_file(log).find("EOF") != std::string::npos; };
    // The second program runs inside the condition, and so for certain while the first is still
    // alive. Its output is kept, which stops it from being started again in the next turn.
    ASSERT_TRUE(kill_when(command("", {}), [&] {
        if (beside_another.output.empty() && is_idle())
            beside_another = run_tool(command("signal-exit\n", {"-no-finalize"}));
        return !beside_another.output.empty();
    }));
    EXPECT_EQ(beside_another.status, 0);
    EXPECT_TRUE(beside_another.says("Another program uses ktl.cfg")) << beside_another.output;

    // A log that breaks off in the middle is what a crash leaves behind.
    const std::string broken_off(1000, 'x');
    write_file(log, broken_off);
    // The first start reports the crash and puts the log aside; the second finds its own log in
    // order and says nothing.
    for (const bool is_first : {true, false}) {
        const tool_result after_crash = run_tool(command("signal-exit\n", {}));
        EXPECT_EQ(after_crash.status, 0);
        EXPECT_EQ(after_crash.says("session crashed"), is_first) << after_crash.output;
    }
    EXPECT_TRUE(read_file(home / ".Skarvel 6.00/log/scan.log.crashed").starts_with(broken_off));
}

TEST_F(Workstation, ARunWithoutAnOperatorAnswersForItsJobs) {
    const std::string page = new_job() + "signal-ktl-single-scan\n";
    // Without -no-finalize, so the run also answers for the work of the queue and not only for its
    // signals.
    const tool_result good = run_tool(command(page + "signal-ktl-finalize\nsignal-exit\n", {}));
    EXPECT_EQ(good.status, 0) << good.output;
    EXPECT_TRUE(is_finalized());
    // It may not replace the files of the first.
    const tool_result bad = run_tool(command(page + "signal-ktl-finalize-merge\nsignal-exit\n", {}));
    EXPECT_EQ(bad.status, 1);
    EXPECT_TRUE(bad.says("A file of that name exists already")) << bad.output;
}

TEST_F(Workstation, ARunWithoutAnOperatorEndsInItsLastPass) {
    // Both passes make the same book, and so the same file names.
    const std::string book = "# One book\nloops 2\n" + new_job() + "signal-ktl-single-scan\n";
    // The second may not replace the files of the first.
    const tool_result bad = run_tool(command(book + "signal-ktl-finalize-merge\nsignal-exit\n", {}));
    EXPECT_EQ(bad.status, 1);
    EXPECT_THAT(bad.output, testing::ContainsRegex("line [78] of .*A file of that name exists already"));
    const tool_result good = run_tool(command(book + "signal-ktl-finalize\nsignal-exit\n", {"-no-finalize"}));
    EXPECT_EQ(good.status, 0) << good.output;
    // One job for each pass, still untouched because this run does not finalize.
    EXPECT_EQ(files(data + "/finalize", ".finalize-new").size(), 2u);
}

TEST_F(Workstation, ARunWithoutAnOperatorNamesTheJobsWhosePathIsMissing) {
    const std::string settings = home / ".Skarvel 6.00/cfg/ktl.cfg", server = home / "server/book";
    std::string symbols = read_file(settings);
    const std::string_view usual = "$(KTL_PATH_FINALIZED_IMAGES)";
    // The finalized images are now to go to a folder that does not exist yet. The usual symbol has
    // to be in the settings, or replace throws.
    write_file(settings, symbols.replace(symbols.find(usual), usual.size(), home / "server"));
    const std::string page = new_job() + "signal-ktl-single-scan\nsignal-ktl-finalize-and-delete\n";
    // Two jobs, so that the message has to come twice, on lines of its own.
    const tool_result missing = run_tool(command(page + page + "signal-exit\n", {}));
    EXPECT_EQ(missing.status, 1);
    EXPECT_THAT(missing.output, testing::ContainsRegex("The finalize path .*\n.*The finalize path "));

    // It comes back between two looks of the queue, just before the end.
    auto run = std::async(std::launch::async,
                          [&] { return run_tool(command(page + "pause 3\nsignal-exit\n", {})); });
    const std::string log = home / ".Skarvel 6.00/log/scan.log";
    // The pause counts down in the log. At "pause 2" the run has met the missing folder but has
    // not ended.
    EXPECT_TRUE(wait_until(
        [&] { return fs::exists(log) && read_file(log).find("  pause 2\n") != std::string::npos; }));
    fs::create_directories(server);
    const tool_result back = run.get();
    EXPECT_EQ(back.status, 0) << back.output;
    // Two jobs left over from the run that failed and one from this run.
    EXPECT_EQ(files(data + "/finalize", ".finalize-deleted2").size(), 3u) << "in their order";
}

TEST_F(Workstation, TheFirstStartShowsOneWindowOnTheWholeScreen) {
    ktl::stop_flag stop;
    // A window manager is needed to give a window the whole screen.
    auto manager = std::async(std::launch::async, [&] { return ktl::run_child({"jwm"}, {}, &stop); });
    std::string windows;
    EXPECT_TRUE(kill_when(command("", {}), [&] {
        // Once the size is right the text is kept, so the condition still holds when it is asked
        // after the kill.
        if (windows.find("Geometry: 13") == std::string::npos)
            windows = run_tool({"/usr/bin/xdotool", "search", "--onlyvisible", "--name",
                                "^(Ketterly|Finalize)$", "getwindowgeometry", "%@"})
                          .output;
        return windows.find("Geometry: 13") != std::string::npos;
    })) << windows;
    // The output begins with "Window" for the first window. The search starts one character later,
    // so a hit means a second window.
    EXPECT_EQ(windows.find("Window", 1), std::string::npos) << windows;
    // The future waits for its program when it goes out of scope, which without this would not
    // end.
    stop.set();
}

TEST_F(Workstation, KilledInABatchItKeepsThePagesThatItHad) {
    // The fourth scan begins when the second page is in the job.
    auto scans = [&] {
        // Each scan leaves one such line with the scanner. Their number never falls, so the
        // condition also holds after the kill.
        return std::ranges::count_if(
            scanner.lines(), [](const std::string &line) { return line.find("skvscan entry") != line.npos; });
    };
    ASSERT_TRUE(kill_when(command(new_job() + "signal-ktl-batch-scan\n", {}), [&] { return scans() >= 4; }));
    // A new start without a scan: the pages can only come from what the killed program had stored.
    ASSERT_TRUE(kill_when(command("signal-ktl-job-load-last\nsignal-ktl-finalize\n", {}),
                          [&] { return is_finalized(); }));
    // At least two, since the third page may have arrived before the kill or not.
    EXPECT_GE(files(book, ".jpg").size(), 2u);
}

TEST_F(Workstation, NoStartOptionLeadsPastTheLogin) {
    const std::string other = home / "other";
    // Makes the other settings folder first, so that the options below lead to one that is
    // complete.
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", other, "-print-err-msg"}).status, 0);
    write_file(home / "Trelvik/Skarvel/cfg/user-list", "group UserList { int enable 1 }");
    // Two sets of start options, each of which must still lead to the login.
    for (const std::vector<std::string> &words :
         {std::vector<std::string>{"-tvk", "-login-off"}, {"-cfg", other, "-program-data", other}}) {
        bool asked = false;
        EXPECT_TRUE(kill_when(command("", words), [&] { return asked = asked || asks_for_login(); }))
            << words.front();
        // Without an operator nobody can log in, so the run has to end with an error instead of
        // waiting.
        const tool_result unattended = run_tool(command("signal-exit\n", words));
        EXPECT_EQ(unattended.status, 1);
        EXPECT_TRUE(unattended.says("\"Login\" waits for an operator")) << unattended.output;
    }
}

TEST_F(Workstation, AnInstallationWithItsOwnSettingsKeepsItsUsers) {
    const std::string program = home / "stick/bin/ktl";
    fs::create_directories(home / "stick/bin");
    fs::copy_file(KTL_BIN_DIR "/ktl", program);
    // The file is empty; that it stands beside the program's bin folder is what counts.
    write_file(home / "stick/ktl-data", "");
    ASSERT_TRUE(ktl::run_child({program, "-root", KTL_BIN_DIR "/..", "-home", data, "-print-err-msg"}).ok());
    // Both places get a list of users, in the home folder and beside the program, so the log can
    // tell which of the two was read.
    for (const char *settings : {"", "stick/ProgramData/"})
        write_file(home / (settings + std::string("Trelvik/Skarvel/cfg/user-list")),
                   "group UserList { int enable 1 }");
    // command puts the built program in front, which then gives way to the copy.
    std::vector<std::string> words = command("", {"-root", KTL_BIN_DIR "/..", "-cfg", home / "other"});
    words.front() = program;
    std::string log;
    ASSERT_TRUE(kill_when(words, [&] {
        // Read while the login is on the screen: by then the settings are in the log, and
        // kill_when removes the file afterwards.
        for (const std::string &file : files(home.path(), "scan.log"))
            if (log.empty() && asks_for_login())
                log = read_file(file);
        return !log.empty();
    }));
    EXPECT_THAT(log, testing::HasSubstr("enable modes = 1 >" + home / "stick/ProgramData"));
    // The other list must not be read in addition, even though -cfg names a folder elsewhere.
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("enable modes = 1 >" + home / "Trelvik")));
}

} // namespace
