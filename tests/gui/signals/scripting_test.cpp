// What drives a program without its operator: recordings, signal files, Lua and the scanner's events.
#include "fixture.h"
#include "recorded.h"

#include "common/global_prop.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_events.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "test-support/scripted_scanner.h"
#include "test-support/wait.h"

#include <filesystem>
#include <set>

namespace {

using Recording = signals_test;

// Plays signal files and collects what the two listened signals, a and b, receive. Every start()
// writes to the same path, so a test calls finish() before it starts the next text.
class SignalFile : public signals_test {
protected:
    SignalFile() { listen({"a", "b"}); }

    // Returns void because ASSERT_EQ leaves the function with a plain return.
    void start(const char *text) {
        write_file(env.home / "signals", text);
        ASSERT_EQ(ktl_script_signal_file_test(env.home / "signals"), 0);
    }
    texts finish() {
        EXPECT_TRUE(wait_until([] { return !ktl_script_signal_file_test_active(); }));
        // Taking the list out leaves heard empty, so the next run in the same test is compared on
        // its own.
        return std::exchange(heard, {});
    }
};

// Runs Lua scripts from numbered files and collects their signals. The status widget in the window
// is where a script's fault can be read, and start() and finish() are used in pairs like those of
// SignalFile.
class Lua : public signals_test {
protected:
    Lua() {
        listen({"note", "signal-img-mng-cmd", "signal-ktl-scanner-select"});
        gtk_container_add(GTK_CONTAINER(top()), tvk_status_new());
        gtk_widget_show_all(top());
    }

    int start(const std::string &text) {
        std::string file = env.home / (std::to_string(scripts_++) + ".lua");
        write_file(file, "function note(x) lua_signal_send('note', x) end\n" + text);
        // The answer has to be ready before the load, which asks for the file in a chooser.
        choose_when_asked(file);
        return lua_ktl_load(top());
    }
    texts finish() {
        EXPECT_TRUE(wait_until([] { return !lua_ktl_running(); }));
        return std::exchange(heard, {});
    }

private:
    int scripts_ = 0;
};

} // namespace

TEST_F(Recording, GoesToTheEditorAndReplays) {
    listen({"signal-ktl-single-scan", "signal-ktl-cmd", "signal-ktl-about", "signal-ktl-edit-hotkey"});
    ktl_script_signal_add(widget(), "signal-ktl-cmd", [] {}); // a second handler makes no second statement
    ktl_script_signal_send("signal-ktl-cmd", "before");
    ktl_script_signal_send("signal-script-record", "ON");
    ktl_script_signal_send("signal-cmd", "record-try");
    ktl_script_signal_send("signal-ktl-single-scan");
    ktl_script_signal_send("signal-ktl-about");
    ktl_script_signal_send("signal-script-record-catch");
    ktl_script_signal_send("signal-ktl-cmd", "a \"quote\"");
    ktl_script_signal_send("signal-ktl-cmd", "C:\\x");
    // The handlers also ran while recording, so their entries are dropped before the editor's
    // signal is awaited.
    heard.clear();
    ktl_script_signal_send("signal-script-record", "0");
    // Recording is off by now, and this second switch must not open the editor again: one entry is
    // expected below.
    ktl_script_signal_send("signal-script-record", "0");
    // What was sent before the start, the about signal and the argument with quotes are absent.
    // The scan brings its own wait statement, and the backslash is written as it is, without an
    // escape.
    std::string program = " try;\nsignal \"signal-ktl-single-scan\";\nwait scan_ready;\ncatch;\n"
                          "signal \"signal-ktl-cmd\" \"C:\\x\";\n";
    ASSERT_EQ(std::exchange(heard, {}), texts{"signal-ktl-edit-hotkey:" + program});

    signal_hotkey_execute_str(program);
    ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
    EXPECT_EQ(heard, (texts{"signal-ktl-single-scan", "signal-ktl-cmd:C:\\x"}));
}

TEST_F(Recording, IsSwitchedByAButtonTheMenuAndTheEditorsField) {
    // Each row starts from the state the row before has left. A null message flips it, off to on
    // in the first row and on to off in the fourth, while an unknown word such as "other" does not
    // flip it.
    for (auto [msg, on] : {std::pair<const char *, bool>(nullptr, true),
                           {"state=off", false},
                           {"state=on", true},
                           {nullptr, false},
                           {"1", true},
                           {"other", true}}) {
        ktl_script_signal_send("signal-script-record", msg);
        EXPECT_EQ(ktl_script_signal_get_record(), on) << msg;
        EXPECT_EQ(ktl_script_signal_is_on("signal-script-record"), on) << msg;
    }
}

TEST_F(Recording, ALoopRunsTheSameAsAKeyAndAsAFile) {
    const std::string program = recorded(top(), [] {
        ktl_script_signal_send("signal-cmd", "record-try");
        ktl_script_signal_send("signal-script-record-repeat");
        ktl_script_signal_record_add("signal-ktl-cmd", "a");
        ktl_script_signal_send("signal-script-record-catch");
        ktl_script_signal_record_add("signal-ktl-cmd", "b");
    });
    auto compiled = [](const std::string &text) {
        signal_hotkey_t run;
        EXPECT_EQ(signal_hotkey_parse_str(run, text), 0);
        std::string steps;
        // Each instruction becomes its command number and first value, so two programs can be
        // compared as one string.
        for (const signal_hotkey_instr_t &each : run.instr)
            steps += std::to_string(each.cmd) + ':' + std::to_string(each.iVal1) + ' ';
        return steps;
    };
    // The literal is checked first, since two programs that both came out empty would also be
    // equal. The round trip through the signal form and back must then give the same steps.
    // Renumbering the commands changes this string.
    EXPECT_EQ(compiled(program), "5:7 5:5 3:0 1:0 4:1000000 6:0 1:0 6:0 8:0 ");
    EXPECT_EQ(compiled(convert_hotkey_gen_str(convert_hotkey_to_signal(program))), compiled(program));
}

TEST_F(Recording, BarsWhatCouldNotBeReplayed) {
    for (const char *signal : {"signal-ktl-about", "signal-ktl-single-scan", "signal-script-record"})
        ktl_script_signal_add_widget(widget(), signal, SIGNAL_UPDATE_SENSITIVE, [&](const auto &update) {
            if (update.entry.barred_by_recording())
                heard.push_back(update.entry.signal);
        });
    // Switching the recording on updates all three widgets, but only the about signal is reported
    // as barred. The scan and the record switch itself stay usable.
    ktl_script_signal_set_record(true);
    EXPECT_EQ(heard, texts{"signal-ktl-about"});
}

TEST_F(Recording, IsSavedAfterAQuestionAndAFailureIsTold) {
    ktl_script_signal_set_record(true);
    // The loop is left open on purpose of the test: the saved text closes it with an until line.
    ktl_script_signal_send("signal-script-record-repeat");
    write_file(env.home / "old.ktl-signal", "old");
    // Cancel comes first, while the file still holds "old"; it leaves the contents alone and still
    // returns 0. The chosen name has no ending, and the recording goes to the name with
    // .ktl-signal added.
    for (auto [answer, contents] : {std::pair("Cancel", "old"), {"Overwrite", "repeat;\nuntil 1000000;\n"}}) {
        choose_when_asked(env.home / "old");
        when_shown("TvkAsk", [answer](GtkWidget *box) { click(box, answer); });
        EXPECT_EQ(ktl_script_signal_send("signal-script-record-save", nullptr, {.parent = top()}), 0);
        EXPECT_EQ(read_file(env.home / "old.ktl-signal"), contents);
    }
    // No file can be created in /proc, so the write fails: a message box appears and the result is
    // 1.
    choose_when_asked("/proc/recording");
    when_shown("TvkMsg", close_window);
    EXPECT_EQ(ktl_script_signal_send("signal-script-record-save", nullptr, {.parent = top()}), 1);
}

TEST_F(SignalFile, PlaysItsLines) {
    // Blank lines and the wait line send nothing, and quotes around an argument are taken off. The
    // line "loops 3" plays the file three times in all, not three times more, and "exiting" ends
    // it before b.
    const std::pair<const char *, texts> cases[] = {{"a\n\nwait x\nb \"two words\"", {"a", "b:two words"}},
                                                    {"loops 3\na\n", {"a", "a", "a"}},
                                                    {"loops 1\na\n", {"a"}},
                                                    {"a\nexiting\nb\n", {"a"}}};
    for (const auto &[text, expected] : cases) {
        start(text);
        EXPECT_EQ(finish(), expected) << text;
    }
    EXPECT_EQ(ktl_script_signal_file_test(env.home / "missing"), 1);
}

TEST_F(SignalFile, WaitsForAScanAndRepeatsUntilItIsStopped) {
    ktl_script_change_state("state-scan-active");
    start("a\nagain\n");
    // While the scan is active even the first line is held back, so nothing may arrive within the
    // 350 ms.
    EXPECT_FALSE(ktl::iterate_until([&] { return !heard.empty(); }, std::chrono::milliseconds(350)));
    ktl_script_change_state("state-scan-ready");
    ASSERT_TRUE(wait_until([&] { return heard.size() == 2; }));
    ktl_script_signal_file_test_stop();
    // Still two entries after the end, so nothing was sent once the stop was asked for.
    EXPECT_EQ(finish().size(), 2u);
}

TEST_F(SignalFile, TheRandomTestSendsOnlyWhatIsMeantForItAndEndsWithTheProgram) {
    std::set<std::string> sent;
    for (const auto &row : script_signal_get_properties_table())
        ktl_script_signal_add(top(), row.signal, [&sent, &row] { sent.insert(row.signal); });
    ktl_script_signal_random_test();
    // The set counts different signals, so repeats of one signal do not bring the test nearer to
    // 8.
    ASSERT_TRUE(wait_until([&] { return sent.size() >= 8; }));
    for (const std::string &signal : std::exchange(sent, {}))
        EXPECT_TRUE(script_signal_get_properties(signal).flags & SIGNAL_FLAG_RANDOM_TEST) << signal;
    // The set was emptied by the exchange above, so one entry within the 250 ms would show that
    // the random test has outlived the main loops. They are opened again for the tests that
    // follow.
    ktl::end_main_loops();
    EXPECT_FALSE(ktl::iterate_until([&] { return !sent.empty(); }, std::chrono::milliseconds(250)));
    ktl::reopen_main_loops();
}

TEST_F(Lua, SendsSignalsAndKeepsItsGlobalsPastAnError) {
    // The first three rotations send no signal, and their results add up to 3. The turn by 0.5
    // goes out as 50 with a multiplier of 100, and the & in the scanner's name is encoded as %26.
    // The text argument raises an error, which ends the script before its last note.
    start("kept = lua_rotate(0) + lua_rotate(400) + lua_rotate(0/0) lua_rotate(0.5) lua_select_scanner('a&b')"
          "lua_rotate('wrong') note('not reached')");
    EXPECT_EQ(finish(), (texts{"signal-img-mng-cmd:rotate=50&rotate_mult=100",
                               "signal-ktl-scanner-select:ScannerId=a%26b&connect=yes"}));
    // A second script reads the global of the first, so both share one Lua state even though the
    // first ended in an error.
    start("note(kept)");
    EXPECT_EQ(finish(), texts{"note:3"});
}

TEST_F(Lua, TheLibraryWalksOverAllImages) {
    // The handler answers through user_data whether there is a next image: 2 and 1 give true, 0
    // gives false. With the image shown at the start that makes three calls.
    int left = 2;
    ktl_script_signal_add(nullptr, "signal-img-mng-goto-next-image", [&](const script_signal_call_t &call) {
        *static_cast<int *>(call.user_data) = left-- > 0;
    });
    start(
        "local ktl = dofile(ktl_lib) ktl.for_each_image(function(n) ktl.send('note', {n = n, s = '%'}) end)");
    EXPECT_EQ(finish(), (texts{"note:n=1&s=%25", "note:n=2&s=%25", "note:n=3&s=%25"}));
}

TEST_F(Lua, AStopEndsEveryScriptAndLetsAWatchingOneTidyUp) {
    // The first script asks for the stop itself and so gets to send its last note. The others
    // never ask and have to be ended from outside; in the third, pcall would catch a plain error
    // and the outer loop would go on.
    const std::pair<const char *, const char *> cases[] = {
        {"repeat lua_get_stop() note('work') until lua_get_stop() == 1 note('tidy')", "note:tidy"},
        {"note('work') while true do end", "note:work"},
        {"note('work') while true do pcall(function() while true do end end) end", "note:work"},
        {"while true do note('work') end", "note:work"}};
    for (auto [text, last] : cases) {
        ASSERT_EQ(start(text), LUA_KTL_OK);
        ASSERT_TRUE(wait_until([&] { return !heard.empty(); }));
        // A second load is refused while a script runs, without disturbing it.
        EXPECT_EQ(lua_ktl_load(top()), LUA_KTL_BUSY);
        global_prop.lua_stop = 1;
        EXPECT_EQ(finish().back(), last) << text;
    }
}

TEST_F(Lua, AFaultIsInTheStatusLineWithItsPlace) {
    const std::pair<const char *, const char *> cases[] = {
        {"\nerror('no page')", "0.lua:3: no page"}, {"if then", "1.lua:2: unexpected symbol near 'then'"}};
    for (auto [text, shown] : cases) {
        start(text);
        finish();
        EXPECT_TRUE(wait_until([&] { return visible_texts(top()).find(shown) != std::string::npos; }))
            << shown;
    }
}

TEST_F(Lua, AFaultIsToldWhenTheScanThatTheScriptStartedHasEnded) {
    // The handler stands in for a scan by setting the flag. While it is set the fault is held
    // back, and clearing it lets the text through.
    ktl_script_signal_add(top(), "scan", [] { global_flags.flags |= GLOBAL_SCAN_KTL; });
    start("lua_signal_send('scan', '') error('no page')");
    const auto is_told = [&] { return visible_texts(top()).find("no page") != std::string::npos; };
    EXPECT_FALSE(ktl::iterate_until(is_told, std::chrono::milliseconds(300)));
    global_flags.flags &= ~GLOBAL_SCAN_KTL;
    EXPECT_TRUE(wait_until(is_told));
    finish();
}

TEST_F(Lua, ClosingEndsWhatAScriptHasCalled) {
    for (const char *call : {"os.execute(work)", "io.popen(work):read('a')"}) {
        // The command writes its file at once and then sleeps for 100 seconds, so the file's
        // contents prove that it is running when the script is closed. A note after the call would
        // mean that the script went on.
        start("work = \"echo 'a b' >" + env.home / "started" + "; sleep 100; echo\"\n" + call
              + " note('more')");
        EXPECT_EQ(written_file(env.home / "started"), "a b\n");
        // Without this the second round would find the old file and close the script before its
        // command has started.
        std::filesystem::remove(env.home / "started");
        lua_ktl_deinit();
        EXPECT_EQ(finish(), texts{}) << call;
    }
}

TEST_F(Lua, CallsTellTheirOutputAndEnd) {
    // The read gives "1", and select(2, ...) drops the first result of os.execute and leaves
    // "exit" and 3, joined by a space.
    start("note(io.popen('echo 1; exit 3'):read() .. table.concat({select(2, os.execute('exit 3'))}, ' '))");
    EXPECT_EQ(finish(), texts{"note:1exit 3"});
}

TEST_F(Lua, ClosingWaitsForAScriptThatWaitsForTheMainLoop) {
    start("while true do note('work') end");
    // The script needs the main loop for each signal, and this call occupies the main thread.
    // Merely waiting here would leave both sides stuck.
    lua_ktl_deinit();
    EXPECT_FALSE(lua_ktl_running());
}

TEST_F(Lua, ACancelledChooserLeavesItFree) {
    ignore_leaks();
    when_shown("GtkFileChooserDialog", close_window);
    // Closing the chooser is no failure: the load returns LUA_KTL_OK, but no script is running.
    EXPECT_EQ(lua_ktl_load(top()), LUA_KTL_OK);
    EXPECT_FALSE(lua_ktl_running());
}

TEST(ScannerEvents, ReportsEachRequestOnceAndRefusesChangesMeanwhile) {
    scripted_scanner scanner;
    scanner.on("/cgi/skvopen", text_reply("ID: 1\nStatus: OK\n"));
    scanner.on("/cgi/skvclose", text_reply("Status: OK\n"));
    scanner.on("/cgi/events",
               {text_reply("scanner: ExternalScanRequest\nStatus: OK\n"), text_reply("Status: OK\n")});
    // Declared before events so that it is destroyed after it; the callbacks hold a reference to
    // it.
    std::string calls;
    auto events = tvk_events_new();
    tvk_events_set_host(*events, scanner.host());
    for (int slot = 0; slot < 5; slot++)
        tvk_events_set_callback(*events, slot, [&, slot](tvk_events_t &) { calls += char('0' + slot); });
    ASSERT_EQ(tvk_events_start(*events), 0);
    EXPECT_EQ(tvk_events_start(*events), 1);
    EXPECT_EQ(tvk_events_set_host(*events, "other"), 1);
    // Six requests leave time for the one ExternalScanRequest to be reported twice if it were not
    // taken only once. A second start and a change of host are refused with 1 before that.
    ASSERT_TRUE(scanner.wait_for_requests(6));
    events.reset();
    // Read after the reset, so a callback made while the events are being ended is counted too.
    // Slots 0, 3 and 4 are called once each, and 1 and 2 not at all.
    EXPECT_EQ(calls, "034");
}
