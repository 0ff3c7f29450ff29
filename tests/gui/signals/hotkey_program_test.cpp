/*
 * Runs small hotkey programs and compares the letters they send with an expected string. The
 * fixture expands a compact text into statements, and its handlers append to one shared record,
 * which is handed over and emptied when a program has ended. Programs go on while the main loop is
 * iterated, so a test usually has to wait before it reads that record. In between, the tests bring
 * in stops, scan states, pauses, a second program or the end of the main loops.
 */
#include "fixture.h"

#include "common/global_prop.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"

#include <regex>
#include <thread>

namespace {

class HotkeyProgram : public signals_test {
protected:
    // The signal "s" notes its message; "halt" does too, and stops the program.
    HotkeyProgram() {
        ktl_script_signal_add(nullptr, "s", [this](const script_signal_call_t &call) {
            EXPECT_EQ(call.flags, SIGNAL_FROM_HOTKEY);
            sent += call.msg;
        });
        ktl_script_signal_add(nullptr, "halt", [this] {
            // Sent from inside a handler, the stop meets the program in the middle of a statement.
            // The flag has to be clear as soon as the send returns.
            ktl_script_signal_send("signal-stop");
            EXPECT_FALSE(global_flags.flags & GLOBAL_HOTKEY);
            sent += '!';
        });
    }

    // A capital letter stands for the statement that sends it, "!" for the one that stops.
    static void start(const std::string &text) {
        // "A ! B" becomes signal "s" "A"; signal "halt"; signal "s" "B";. Capitals and "!" are
        // replaced inside quotes too, so names and messages in a test's text must do without them.
        std::string program = std::regex_replace(text, std::regex("[A-Z]"), "signal \"s\" \"$&\";");
        signal_hotkey_execute_str(std::regex_replace(program, std::regex("!"), "signal \"halt\";"));
    }

    std::string finish() {
        EXPECT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        settle();
        return std::exchange(sent, {});
    }

    std::string sent;
};

} // namespace

TEST_F(HotkeyProgram, RunsLoopsAndCatchSections) {
    // An inner loop gets its count anew in each outer pass, hence ABB twice, and the count is
    // looked at after the body, so "until 0" still sends C once. A stop leaves the innermost try
    // for its catch section and then goes on to the outer one: in "!BE" C and D are skipped. In
    // "ABC!B" the stop comes after the section has passed, which runs that section again and
    // leaves out D. A stop within a catch section does not begin the section again.
    const std::pair<const char *, const char *> cases[] = {
        {"repeat A repeat B until 2 until 2 repeat C until 0", "ABBABBC"},
        {"try A catch B", "AB"},
        {"try A catch_break B catch C", "AC"},
        {"try A ! B catch C", "A!C"},
        {"A ! B", "A!"},
        {"try try ! A catch B try C catch D catch E", "!BE"},
        {"try ! A", "!"},
        {"try A catch B repeat C ! until 1000000 D", "ABC!B"},
        {"try ! catch repeat A until 3 repeat B until 1000000", "!AAAB"},
        {"try catch_break catch repeat A ! until 1000000", "A!"},
        {"repeat A try ! catch B until 5 C", "A!B"},
        {"try repeat A try catch_break catch B until 2 catch C", "ABAC"},
        {"repeat try catch until 7 A", "A"}};
    for (auto [text, expected] : cases) {
        start(text);
        EXPECT_EQ(finish(), expected) << text;
    }
}

TEST_F(HotkeyProgram, AKeyWhoseProgramDoesNotReachItsEndSaysSo) {
    show(tvk_status_new());
    // The first program sends seven of its twelve "A" before it breaks off, and what it sent
    // stands. The second has an until without a repeat, and even the "A" before it is not sent.
    const std::tuple<const char *, const char *, const char *> cases[] = {
        {R"(repeat; try; signal "s" "A"; catch; until 12;)", "AAAAAAA", "The hotkey program broke off"},
        {R"(signal "s" "A"; until 12;)", "", "has no \"repeat\""}};
    for (auto [program, expected, told] : cases) {
        const auto keys = hotkey_new();
        hotkey_set_key(*keys, 'p', 0, program, nullptr, nullptr);
        hotkey_execute(*keys, *keys->list_key[0]);
        EXPECT_EQ(finish(), expected) << program;
        EXPECT_NE(visible_texts(top()).find(told), std::string::npos) << program;
    }
}

TEST_F(HotkeyProgram, AStoppedLoopHasItsFullCountNextTime) {
    auto program = signal_hotkey_new("loop");
    signal_hotkey_parse_str(*program, R"(repeat signal "s" "A" until 3)");
    signal_hotkey_thread_start(program);
    // Two letters show that part of the count is used up. If only the rest were left, the second
    // start would send fewer than three.
    ASSERT_TRUE(wait_until([&] { return sent.size() >= 2; }));
    signal_hotkey_set_stop();
    finish();
    signal_hotkey_thread_start(program);
    EXPECT_EQ(finish(), "AAA");
}

TEST_F(HotkeyProgram, WaitsWhileAScanRuns) {
    ktl_script_signal_add(nullptr, "scan", [] { ktl_script_change_state("state-scan-active"); });
    for (auto [text, expected] :
         {std::pair("signal \"scan\"; A", "A"), {"try signal \"scan\"; catch_break A catch B", "B"}}) {
        start(text);
        ASSERT_TRUE(wait_until(
            [] { return ktl_script_signal_get_current_state() == SCRIPT_SIGNAL_STATE_SCAN_ACTIVE; }));
        EXPECT_FALSE(ktl::iterate_until([&] { return !sent.empty(); }, std::chrono::milliseconds(400)));
        EXPECT_TRUE(global_flags.flags & GLOBAL_HOTKEY);
        ktl_script_change_state("state-scan-ready");
        EXPECT_EQ(finish(), expected);
    }
}

TEST_F(HotkeyProgram, AScanMeetsNoOtherThatWasOnItsWay) {
    ktl_script_signal_add(nullptr, "signal-ktl-single-scan", [this] {
        EXPECT_NE(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_SCAN_ACTIVE);
        ktl_script_change_state("state-scan-active");
        sent += 'S';
    });
    const auto press = [] {
        start("signal \"signal-ktl-single-scan\";");
        g_usleep(250'000); // the program looks whether a scan runs, but the main loop is busy
    };
    // Three programs are started, but the third scan must not be sent while the second is active.
    // In the first round a stop comes during that wait and has to drop it; in the second round the
    // next "state-scan-ready" lets it through as "SSS".
    for (const bool is_stopped : {true, false}) {
        press();
        press();
        ktl_script_change_state("state-scan-ready"); // the first has ended
        g_usleep(250'000);
        press();
        ASSERT_TRUE(wait_until([this] { return sent == "SS"; }));
        EXPECT_FALSE(ktl::iterate_until([this] { return sent != "SS"; }, std::chrono::milliseconds(300)));
        if (is_stopped)
            signal_hotkey_set_stop();
        ktl_script_change_state("state-scan-ready");
        EXPECT_EQ(ktl::iterate_until([this] { return sent == "SSS"; }, std::chrono::milliseconds(500)),
                  !is_stopped);
        ktl_script_change_state("state-scan-ready");
        finish();
    }
}

TEST_F(HotkeyProgram, AReplaceScanIsSentAtOnceOrNever) {
    show(tvk_status_new());
    ktl_script_signal_add(nullptr, "signal-ktl-replace-scan", [this] { sent += 'R'; });
    const std::string replace = "signal \"signal-ktl-replace-scan\";";
    start(replace);
    // Read without waiting: the signal has to be sent before the start returns.
    EXPECT_EQ(sent, "R");
    EXPECT_EQ(finish(), "R");
    start("A");
    start(replace); // now "A" is on its way
    EXPECT_EQ(finish(), "A");
    ktl_script_change_state("state-scan-active");
    start(replace);
    tvk_status_put(nullptr, "Next step", TVK_STATUS_DISPLAY | TVK_STATUS_WORK);
    EXPECT_NE(visible_texts(top()).find("A scan is still running"), std::string::npos); // for a moment
    EXPECT_TRUE(wait_until([this] { return visible_texts(top()).find("Next step") != std::string::npos; }));
    ktl_script_change_state("state-scan-ready");
    EXPECT_EQ(finish(), "");
    start("A" + replace);
    EXPECT_EQ(finish(), "AR");
}

TEST_F(HotkeyProgram, AButtonOfAReplaceScanDoesNotStopTheScanThatRuns) {
    GtkWidget *row = ktl::row({tvk_status_new()});
    show(row);
    ktl_script_signal_add(nullptr, "signal-ktl-replace-scan", [this] { sent += 'R'; });
    ktl_script_signal_add(top(), "signal-stop", [this] { sent += '!'; });
    const auto keys = hotkey_new();
    hotkey_set_key(*keys, 'r', 0, "signal \"signal-ktl-replace-scan\";", "Replace", nullptr);
    GtkWidget *buttons = init_hotkey_box(row, nullptr, *keys);
    gtk_widget_show_all(buttons);
    ktl_script_change_state("state-scan-active");
    click(buttons, "r  Replace");
    ktl_script_change_state("state-scan-ready");
    EXPECT_EQ(finish(), "");
    click(buttons, "r  Replace");
    EXPECT_EQ(finish(), "R");
}

TEST_F(HotkeyProgram, AStopInALaterPassDoesNotStartTheLoopAgain) {
    // The record reads "ABABA" inside the inner try of the third pass, where the stop then hits.
    // The inner B and the outer C still follow, but passes four and five do not.
    ktl_script_signal_add(nullptr, "third", [this] {
        if (sent == "ABABA")
            ktl_script_signal_send("halt");
    });
    start("try repeat A try signal \"third\"; catch B until 5 catch C");
    EXPECT_EQ(finish(), "ABABA!BC");
}

TEST_F(HotkeyProgram, TheCatchSectionWaitsForTheEndOfTheScanThatWasStopped) {
    ktl_script_signal_add(nullptr, "scan", [] { ktl_script_change_state("state-scan-active"); });
    ktl_script_signal_add(nullptr, "signal-batch-stop", [this] { sent += '-'; });
    start("try signal \"scan\"; A catch B signal \"signal-batch-stop\"; C");
    ASSERT_TRUE(
        wait_until([] { return ktl_script_signal_get_current_state() == SCRIPT_SIGNAL_STATE_SCAN_ACTIVE; }));
    // Starting D stops the old program and its scan, which gives the "-". B has to wait until the
    // scan has ended, and D comes after the whole catch section. The signal-batch-stop within that
    // section adds no second "-".
    start("D");
    settle();
    EXPECT_EQ(sent, "-");
    ktl_script_change_state("state-scan-ready");
    EXPECT_EQ(finish(), "-BCD");
}

TEST_F(HotkeyProgram, AStopAtTheBeginningReachesTheRunningScan) {
    ktl_script_signal_add(nullptr, "signal-batch-stop", [this] { sent += '-'; });
    ktl_script_change_state("state-scan-active");
    // The first statement goes out at once, since waiting for the scan it is to stop would defeat
    // it. A and the second stop wait for the end of the scan.
    start("signal \"signal-batch-stop\"; A signal \"signal-batch-stop\";");
    EXPECT_TRUE(wait_until([&] { return !sent.empty(); }));
    EXPECT_FALSE(ktl::iterate_until([&] { return sent != "-"; }, std::chrono::milliseconds(400)));
    ktl_script_change_state("state-scan-ready");
    EXPECT_EQ(finish(), "-A-");
}

TEST_F(HotkeyProgram, KeepsItsPaceAfterInstantSignals) {
    auto begun = std::chrono::steady_clock::now();
    start("A B C");
    EXPECT_EQ(finish(), "ABC");
    EXPECT_GE(std::chrono::steady_clock::now() - begun, std::chrono::milliseconds(300));
}

TEST_F(HotkeyProgram, ThePaceCountsFromTheEndOfASlowHandler) {
    using namespace std::chrono;
    steady_clock::time_point ended;
    ktl_script_signal_add(nullptr, "slow", [&] {
        // If the pace counted from the start of this handler, only 100 - 80 = 20 ms would be left
        // before A.
        std::this_thread::sleep_for(milliseconds(80));
        ended = steady_clock::now();
    });
    start("signal \"slow\"; A");
    ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
    EXPECT_GE(steady_clock::now() - ended, milliseconds(100));
}

TEST_F(HotkeyProgram, ANewProgramComesAfterTheCatchSectionOfTheOldOne) {
    start("try A repeat B until 1000000 catch C");
    ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
    start("D");
    EXPECT_TRUE(global_flags.flags & GLOBAL_HOTKEY);
    EXPECT_TRUE(std::regex_match(finish(), std::regex("AB*CD")));
}

TEST_F(HotkeyProgram, APauseContinuesOrAborts) {
    signal_hotkey_pause_dialog.run = [](cstr message) { return message == "abort"; };
    start("try pause \"go on\" A pause \"abort\" B catch C");
    EXPECT_EQ(finish(), "AC");
}

TEST_F(HotkeyProgram, AStopFromElsewhereClosesThePauseWithoutStoppingTheNextProgram) {
    bool closed = false;
    signal_hotkey_pause_dialog = {.run =
                                      [&](cstr) {
                                          // The next program starts while the dialog is still
                                          // open, which has to call close. The 1 returned
                                          // afterwards means abort and concerns the old program
                                          // alone: A is not sent, but B and C are.
                                          start("B C");
                                          EXPECT_TRUE(wait_until([&] { return closed; }));
                                          return 1;
                                      },
                                  .close = [&] { closed = true; }};
    start("pause; A");
    EXPECT_EQ(finish(), "BC");
}

TEST_F(HotkeyProgram, EndsWithTheProgram) {
    start("repeat A until 1000000");
    // A million passes would outlast the wait, so finish succeeds only if the end of the main
    // loops ends the program too.
    ktl::end_main_loops();
    finish();
    ktl::reopen_main_loops();
}

TEST_F(HotkeyProgram, TheHarnessRunsAFileWithoutAMainLoop) {
    std::string file = env.home / "program";
    char *argv[] = {file.data()};
    EXPECT_EQ(main_hotkey_parse(1, argv), 1);
    write_file(file, R"(signal "s" "A")");
    EXPECT_EQ(main_hotkey_parse(1, argv), 0);
    EXPECT_EQ(sent, "A");
}
