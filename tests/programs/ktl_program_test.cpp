// The programs as an operator starts and leaves them.
#include "running_program.h"

#include "base/core/log.h"
#include "finalize/queue_owner.h"
#include "test-finalize/scanned_job.h"
#include "test-gui/gui_test.h"
#include "test-gui/x_server.h"
#include "test-images/images.h"
#include "test-share/share.h"
#include "test-support/skv_srv.h"
#include "test-support/wait.h"

#include <csignal>
#include <thread>

using namespace ktl::test;

namespace {

class KtlProgram : public gui_test {
protected:
    // Waits for the window, and gives it back.
    static GdkNativeWindow await(const running_program &program, const std::string &title) {
        // Waits for a window or for the end of the program, so that one which fails at its start
        // does not use up the whole time. Then the result is 0, which the caller has to check. The
        // title is a pattern, and of several windows the first is taken.
        std::vector<GdkNativeWindow> found;
        EXPECT_TRUE(
            wait_until([&] { return !(found = windows_titled(title)).empty() || program.has_ended(); }));
        return found.empty() ? 0 : found[0];
    }
    static bool until_gone(const std::string &title) {
        return wait_until([&] { return windows_titled(title).empty(); });
    }
};

TEST_F(KtlProgram, ShowsItsNoticeAndThenItsWindow) {
    const std::string data = env.home / "data";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status,
              0); // and there is no new user
    running_program ktl(env.home.path(), {"ktl", "-home", data, "-cfg", data});
    const GdkNativeWindow notice = await(ktl, "^Beta test version$");
    ASSERT_TRUE(notice) << ktl.result().output;
    // Closing the notice must lead on into the program, not out of it.
    ask_to_close(notice);
    EXPECT_TRUE(await(ktl, "^Ketterly$")) << ktl.result().output;
}

TEST_F(KtlProgram, ItsCloseButtonsWaitForTheSheetThatComes) {
    skv_srv scanner;
    // The scanner hands out both files, so they have to be there before the scan begins.
    for (const char *name : {"image.jpg", "preview.jpg"})
        write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    const std::string data = env.home / "data", signals = env.home / "signals";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    // The order counts: scanner, job and format have to be set before the last signal starts the
    // scan.
    write_file(signals, "signal-ktl-scanner-select ScannerAddress=" + scanner.host()
                            + "\nsignal-ktl-job-create-with-template template=book&debug=1\n"
                              "signal-script-settings-set fileformat:jpeg\nsignal-ktl-single-scan\n");
    running_program ktl(env.home.path(),
                        {"ktl", "-home", data, "-cfg", data, "-no-ask", "-signal-test-file", signals});
    // The scan must have begun before the scanner is stopped, otherwise no sheet would be on its
    // way when the window is closed.
    ASSERT_TRUE(scanner.wait_for_line("skvscan entry"));
    ASSERT_EQ(::kill(scanner.pid(), SIGSTOP), 0);
    // The pattern is open at its end, so a title that goes on after the name is found too.
    ask_to_close(await(ktl, "^Ketterly"));
    // Three seconds in which any question is answered with yes. Even so the program has to stay,
    // because the stopped scanner still owes it the sheet.
    for (int key = 0; key < 6; key++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        xdotool({"key", "alt+y"}); // should it ask
    }
    EXPECT_FALSE(ktl.has_ended());
    ::kill(scanner.pid(), SIGCONT);
    EXPECT_TRUE(scanner.wait_for_line("skvcheck entry")); // it goes on to fetch the image
}

// The next start would ask what becomes of the log.
TEST_F(KtlProgram, OnlyAKillIsACrash) {
    const std::string data = env.home / "data", log = data + "/.Skarvel 6.00/log/scan.log";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    // The kill comes last, since it leaves a log behind that the start after it would ask about.
    for (const auto &[signal, crashes] : {std::pair("TERM", 0), {"HUP", 0}, {"KILL", 1}}) {
        const running_program ktl(env.home.path(), {"ktl", "-home", data, "-cfg", data, "-tvk"});
        const std::string window = std::to_string(await(ktl, "^Ketterly$"));
        // The process id is asked from the window, so the signal goes to the process that owns it.
        // The conversion to a number and back below takes off the line end of the output.
        const std::string pid = run_tool({"/usr/bin/xdotool", "getwindowpid", window}).output;
        ASSERT_EQ(run_tool({"/bin/kill", std::string("-") + signal, std::to_string(std::stoi(pid))}).status,
                  0);
        ASSERT_TRUE(wait_until([&] { return ktl.has_ended(); }));
        EXPECT_EQ(LogCheckCrash(log), crashes) << signal;
    }
}

TEST_F(KtlProgram, ALogoutThatTakesTheScreenAwayIsNoCrash) {
    const std::string data = env.home / "data", log = data + "/.Skarvel 6.00/log/scan.log";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    // A server of its own, as the one that the other tests draw on must survive.
    const x_server screen = start_x_server();
    // run_child() blocks this thread until the program ends, so another one has to take the screen
    // away. It waits for the log to show that the program is up. Declared after the screen, it is
    // joined before that goes.
    const std::jthread user([&] {
        EXPECT_TRUE(wait_until(
            [&] { return file_exists(log) && read_file(log).find("Pre job mode") != std::string::npos; }));
        ::kill(screen.pid, SIGTERM);
    });
    // Not as a running_program: GDK's warnings, which are many then, would end it.
    EXPECT_TRUE(ktl::run_child({KTL_BIN_DIR "/ktl", "-home", data, "-cfg", data, "-tvk"}, {}, nullptr,
                               {"DISPLAY=" + screen.display})
                    .ok());
    EXPECT_EQ(LogCheckCrash(log), 0);
}

// Such as the box about a scanner that ends at the same moment.
TEST_F(KtlProgram, AWindowThatOpensAsTheScreenGoesHoldsNobodyUp) {
    const std::string data = env.home / "data", log = data + "/.Skarvel 6.00/log/scan.log",
                      signals = env.home / "signals", pid_file = env.home / "pid", opens = "signal-debug-cmd";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    std::string windows; // one after the other
    // So many that one is still due whenever the screen goes.
    for (int window = 0; window < 600; window++)
        windows += opens + " signal-test\n";
    write_file(signals, windows);
    const x_server screen = start_x_server();
    // Declared before the thread that reads them, so both outlive it.
    std::atomic<bool> has_ended = false;
    ktl::stop_flag stop;
    const std::jthread user([&] {
        EXPECT_TRUE(
            wait_until([&] { return file_exists(log) && read_file(log).find(opens) != std::string::npos; }));
        // Stopping the program first makes the order certain: the screen dies while it sleeps, and
        // on waking it has a window to open without a server.
        const pid_t ktl = std::stoi(read_file(pid_file));
        ::kill(ktl, SIGSTOP);
        ::kill(screen.pid, SIGKILL);
        std::this_thread::sleep_for(std::chrono::milliseconds(300)); // the next window is due
        ::kill(ktl, SIGCONT);
        // First the program gets the time to end by itself, and failing that is reported. The flag
        // is set afterwards, so that it cannot hide a program that hangs.
        EXPECT_TRUE(wait_until([&] { return has_ended.load(); }));
        stop.set();
    });
    // The shell writes its own process id and then becomes the program by exec, which keeps the
    // id. "$0" is the path of the program, "$@" are its arguments.
    ktl::run_child({"/bin/sh", "-c", "echo $$ >" + pid_file + "; exec \"$0\" \"$@\"", KTL_BIN_DIR "/ktl",
                    "-home", data, "-cfg", data, "-tvk", "-signal-test-file", signals},
                   {}, &stop, {"DISPLAY=" + screen.display});
    // Tells the thread, which is joined at the end of the test and would otherwise wait until its
    // time is over.
    has_ended = true;
}

// Its process stays, held by the system, until the server answers. Nobody has to wait for that.
TEST_F(KtlProgram, CanBeLeftWithItsHomeOnADeadServer) {
    const share disk;
    const std::string data = disk / "data";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    running_program ktl(env.home.path(), {"ktl", "-home", data, "-cfg", data});
    ask_to_close(await(ktl, "^Beta test version$"));
    const GdkNativeWindow window = await(ktl, "^Ketterly$");
    ASSERT_TRUE(window);
    disk.behave("hang");
    // Long enough for the program to be caught in an access to the dead home before it is asked to
    // close.
    std::this_thread::sleep_for(std::chrono::seconds(3)); // its clock looks into the home each second
    ask_to_close(window);
    // What counts is that the window goes. The process itself may still be held, so its end is not
    // asked for.
    EXPECT_TRUE(until_gone("^Ketterly$"));
    disk.behave("");
}

TEST_F(KtlProgram, TheQueueCanBeLeftWhileItsWorkerHangs) {
    const share disk;
    scanned_job job(env.home / "job", 1);
    job.submit();
    const std::string started = env.home / "started", go = env.home / "go", made = job.destination + "/made";
    // The worker reports that it has started and then waits for the file "go". This lets the test
    // make the share hang after the start and before the copy.
    write_file(env.home / "work", "touch $1 " + started + "; until test -e " + go + "; do sleep 0.01; done");
    // The call creates the file "made" on the local disk, and the copy then takes it to the share.
    // So it is the copy that hangs.
    job.write_command_file("position 1 call 0 0 \"" + made + "\" \"sh " + env.home / "work" + ' ' + made
                           + "\" info \"\" copy \"" + made + "\" \"" + disk / "copy" + "\"");
    running_program finalize(env.home.path(), {"finalize"});
    const GdkNativeWindow window = await(finalize, "^Finalize$");
    ASSERT_TRUE(window && wait_until([&] { return file_exists(started); })) << finalize.result().output;
    // First the share, then the go. The other way round the copy could be finished before the
    // share hangs.
    disk.behave("hang");
    write_file(go, "");
    ask_to_close(window);
    // The key is sent again at each look, because the moment of the question is not known.
    EXPECT_TRUE(wait_until([&] {
        xdotool({"key", "alt+y"}); // as soon as it asks
        return windows_titled("^Finalize$").empty();
    }));
    // Checked while the share still hangs: another program must be able to take over the queue
    // already now.
    EXPECT_TRUE(finalize_queue_owner().take()) << "its lock has gone with it";
    disk.behave("");
    EXPECT_TRUE(wait_until([&] { return finalize.has_ended(); }));
    EXPECT_EQ(finalize.result().status, 0);
    // The job was not finished, so its marker has to remain even though the program ended with
    // status 0.
    EXPECT_TRUE(finalize_marker_exists(job.id, finalize_marker::job)) << "the next start goes on with it";
}

} // namespace
