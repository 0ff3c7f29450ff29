// Every command word of a key reaches the window that it is meant for.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/pad/capture_pad_top.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/tvk_status.h"
#include "skv-client/parameters/skv_par.h"
#include "test-gui/gui_test.h"
#include "test-support/scripted_scanner.h"

#include <gdk/gdkkeysyms.h>
#include <gmock/gmock.h>
#include <sstream>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

// The words after the first ones, with "|" between them.
struct word_list {
    // Handed to convert_hotkey_to_signal with the command. The same words can be listed for
    // several windows, as "view" is for the main window and the tool.
    int app;
    const char *first, *rest;
};

// Only "|" separates words, so "dpi:300+bright:-5,contr:3" is a single word and tests both "+" and
// "," between settings.
constexpr const char *settings_words = "dpi:300+bright:-5,contr:3", *stack_words = "push|pop|pop_all",
                     *program_words = "exit|setup|create|help|info|properties|hotkey";

// Each word is tested as first, a blank, the word and a semicolon: "ctrl img" with "windows 2 2"
// gives "ctrl img windows 2 2;". Spellings such as "KVQ", "Setup" and "SINGLE" are there to show
// that case does not matter, and "back forward" that one command can hold two words.
constexpr word_list words[] = {
    {HOTKEY_APP_KTL, "ctrl ktl", program_words},
    {HOTKEY_APP_KTL, "ctrl KVQ", "exit|Setup|HELP"},
    {HOTKEY_APP_KTL, "ctrl ktl",
     "create_quick|job_select|job_create_template|finalize|finalize_and_delete|finalize_marked_normal|"
     "finalize_marked|finalize_without_placeholder"},
    {HOTKEY_APP_KTL, "ctrl img",
     "replace|replace on|replace off|insert|insert on|insert off|append|delete|insert_deleted|save|windows|"
     "windows 2 2"},
    {HOTKEY_APP_KTL, "ctrl scan",
     "single|batch|scan_stop|placeholder append|placeholder insert|duplex|duplex on|duplex off|rescan on|"
     "rescan off|wait|wait on|wait off|capturepad|scantool|ktl|app|stop|batch_stop|SINGLE"},
    {HOTKEY_APP_KTL, "move", "back|forward|pos1|end|goto|back forward"},
    {HOTKEY_APP_KTL, "set",
     "pause_batch 1|batch_delay 1|batch_pause 1|pause_batch_start 1|batch_start_delay 1|pause_image 1|"
     "image_pause 1|finalize_flags 1|batch_delay 1 image_pause 2"},
    {HOTKEY_APP_KTL, "setting_list", settings_words},
    {HOTKEY_APP_KTL, "setting_file", "book"},
    {HOTKEY_APP_KTL, "signal", "\"signal-ktl-help\" \"x\" \"signal-ktl-about\""},
    {HOTKEY_APP_PAD, "ctrl ktl", program_words},
    {HOTKEY_APP_PAD, "ctrl scan",
     "single|batch|scan_stop|duplex|duplex on|rescan on|rescan off|wait|wait on|wait off|stop|batch_stop"},
    {HOTKEY_APP_PAD, "save", "image"},
    {HOTKEY_APP_TOOL, "ctrl tool",
     "single|stop|rescan|rescan on|rescan off|single_rescan|save_to_ktl|kvq|ktl|app|move|change|destroy|"
     "destroy_all|vsplit|hsplit|asplit on|asplit off|entire_image|ext_vsplit|ext_hsplit|rect|hotkey|info|help|"
     "exit|tool"},
    {HOTKEY_APP_TOOL, "view", "zoom_in|zoom_out|zoom_121|x_fit|y_fit|full_fit"},
    {HOTKEY_APP_KTL, "view", "zoom_in|zoom_out|zoom_121|x_fit|y_fit|full_fit"},
};

class Words : public gui_test {
protected:
    // ktl_exit_quick has to be set before the reset, because that is where the station is closed.
    void TearDown() override {
        global_prop.ktl_exit_quick = 1;
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // A real key of the main window with this command.
    void press(cstr command) {
        // The key list is emptied first, so F11 has this command and no other key is left from an
        // earlier call. press() does not wait for the command to finish; callers do that with
        // has_ended() or a wait of their own.
        hotkey_free_key_list(*m.hotkey);
        hotkey_set_key(*m.hotkey, GDK_KEY_F11, 0, command, nullptr, nullptr);
        settle();
        xdotool(pointer_to(m.status, 5, 5));
        xdotool({"key", "F11"});
    }
    bool has_ended() {
        return wait_until([] { return !global_flags.flags && !signal_hotkey_running(); });
    }
    std::string setting(cstr name) {
        return skv_par_get_par(tvk_settings_get(m.settingsWin).get(), name).value_or("none");
    }
    bool says(cstr text) {
        return wait_until([&] { return find(m.status, text) != nullptr; });
    }

    // The order of these three matters: w and m are references into the station, so it has to be
    // built before them, and neither may be used once TearDown has reset it.
    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
    decltype(TvkKtl::m) &m = w.ktl->m;
};

TEST_F(Words, AllAreKnownAndSomebodyHandlesThem) {
    // The pad and the tool are opened before the handlers are listed, so that the signals they
    // handle are in the list as well.
    for (const char *opener : {"signal-ktl-capturepad", "signal-ktl-scantool"})
        ktl_script_signal_send(opener);
    settle();
    const std::string list = env.home / "handlers";
    std::FILE *stream = std::fopen(list.c_str(), "w");
    ktl_script_print_signals(stream);
    std::fclose(stream);
    const std::string handled = read_file(list);

    std::vector<word_list> all(std::begin(words), std::end(words));
    // These words are expected to work in all three windows, so they are added once per window
    // instead of being repeated in the table.
    for (int app : {HOTKEY_APP_KTL, HOTKEY_APP_PAD, HOTKEY_APP_TOOL})
        all.insert(all.end(), {{app, "wait", "scan_ready|scan_stop"},
                               {app, "move_doc", "eject|rewind"},
                               {app, "setting", settings_words},
                               {app, "setting_ctrl", stack_words}});
    for (const word_list &each : all) {
        std::istringstream rest(each.rest);
        for (std::string word; std::getline(rest, word, '|');) {
            const std::string command = std::string(each.first) + ' ' + word + ';';
            std::string unknown;
            const auto statements = convert_hotkey_to_signal(command, each.app, &unknown);
            EXPECT_EQ(unknown, "") << command;
            // Only the plain "wait" command converts to no statements. "ctrl scan wait" is a
            // different one and must give some.
            EXPECT_EQ(statements.empty(), cstr(each.first) == "wait") << command;
            signal_hotkey_t program;
            // The statements are turned into text and parsed back, so the check also covers that
            // the generated text can be read as a program.
            signal_hotkey_parse_str(program, convert_hotkey_gen_str(statements));
            for (const signal_hotkey_instr_t &instr : program.instr)
                if (instr.cmd == SIGNAL_HOTKEY_CMD_SIGNAL) {
                    // The blanks and "0x" after the name make sure that the whole name matches:
                    // "signal-stop" is not satisfied by a longer signal that starts the same way.
                    EXPECT_THAT(handled, testing::ContainsRegex("signal: " + instr.signal + " +0x"))
                        << command;
                    if (each.app == HOTKEY_APP_PAD) { // which also runs without a main window
                        EXPECT_THAT(instr.signal, testing::AnyOf(testing::StartsWith("signal-pad-"),
                                                                 "signal-stop", "signal-batch-stop"))
                            << command;
                    }
                }
        }
    }
}

// Expected values are autoformat_extra, dpi and duplex, in that order. The cases build on each
// other: the first sets duplex to off and its DUPLEX command turns it on, then the second finds it
// on and turns it off.
TEST_F(Words, AKeySetsSettingsOfEveryForm) {
    const std::pair<const char *, const char *> cases[] = {
        {"setting duplex:off,autoformat_extra:-3,dpi:200; ctrl scan DUPLEX;", "-3 200 on"},
        {"ctrl scan duplex; setting_list dpi:300+autoformat_extra:-2;", "-2 300 off"}};
    for (const auto &[command, expected] : cases) {
        press(command);
        EXPECT_TRUE(wait_until([&] {
            return setting("autoformat_extra") + ' ' + setting("dpi") + ' ' + setting("duplex") == expected;
        })) << command;
        ASSERT_TRUE(has_ended());
    }
}

TEST_F(Words, AKeyOfThePadChangesThePadsSettingsOnly) {
    ktl_script_signal_send("signal-ktl-capturepad");
    TvkCapturePad *pad = tvk_capture_pad_top_get_capture_pad_win(m.scan_cb.capturepad.get());
    // The key goes into the pad's own table and the pointer onto the pad's status, where press()
    // would use those of the main window. The main window's dpi must stay at 300 while the pad's
    // becomes 200.
    hotkey_set_key(*pad->m.hotkeys->table(), GDK_KEY_F11, 0, "setting dpi:200;", nullptr, nullptr);
    settle();
    xdotool(pointer_to(pad->m.status, 5, 5));
    xdotool({"key", "F11"});
    EXPECT_TRUE(wait_until([&] { return skv_par_get_par(pad->m.skv_par.get(), "dpi") == "200"; }));
    EXPECT_EQ(setting("dpi"), "300");
}

TEST_F(Words, AnUnknownOneIsToldAndTheOthersRun) {
    // "sinlge" is no command at all, and "rescan" after "ctrl scan" needs "on" or "off". Both are
    // told in one message, separated by a comma, and the setting behind them still takes effect.
    press("ctrl scan sinlge; ctrl scan rescan; setting dpi:200;");
    EXPECT_TRUE(says("This key has an unknown command: ctrl scan sinlge, ctrl scan rescan"));
    ASSERT_TRUE(has_ended());
    EXPECT_EQ(setting("dpi"), "200");
}

TEST_F(Words, TheNextCommandWaitsUntilTheDocumentHasMoved) {
    scripted_scanner scanner;
    scanner.on("/cgi/skvopen", text_reply("ID: 7\r\nStatus: OK\r\n"));
    scanner.on("/cgi/skvclose", text_reply("Status: OK\r\n"));
    scripted_reply slow = text_reply("Status: OK\r\n");
    // The slow reply leaves room for about 35 ticks of the 20 ms clock (700 / 20). More than 10 of
    // them show that the main loop kept running while the command waited.
    slow.delay = std::chrono::milliseconds(700);
    scanner.on("/cgi/movedoc", slow);
    m.scanner->set_address(scanner.host(), nullptr);
    std::size_t requests_before_next = 0;
    int turns = 0;
    // Notes how many requests the scanner had seen when the second command ran. 3 means that open,
    // move and close were all sent before it; the 0 it starts with means that it has not run yet,
    // which the wait below relies on.
    ktl_script_signal_add(nullptr, "signal-next", [&] { requests_before_next = scanner.targets().size(); });
    ktl::timer clock;
    clock.start(20, [&] { return ++turns; });
    press("move_doc eject; signal \"signal-next\";");
    ASSERT_TRUE(wait_until([&] { return requests_before_next && !signal_hotkey_running(); }));
    // The 7 is the ID from the skvopen reply, which the later requests have to pass on.
    EXPECT_THAT(scanner.targets(),
                testing::ElementsAre("/cgi/skvopen", "/cgi/movedoc?7+eject", "/cgi/skvclose?7"));
    EXPECT_EQ(requests_before_next, 3u);
    EXPECT_GT(turns, 10); // the window lived on
}

TEST_F(Words, ARecordingThatAKeyStopsReachesTheEditor) {
    ktl_script_signal_send("signal-script-record", "on");
    ktl_script_signal_send("signal-img-mng-move-end");
    GtkWidget *editor = nullptr;
    // Set up before the key is pressed, so that the editor is caught whenever it appears. The
    // recorded move has to survive the whole way: recorder, editor, save, hotkey file.
    when_shown(gtk_widget_get_name(w.window) + std::string(".TvkKtlHotkey"),
               [&](GtkWidget *window) { editor = window; });
    press("signal \"signal-script-record\" \"off\";");
    ASSERT_TRUE(wait_until([&] { return editor; }));
    click(editor, "save");
    EXPECT_THAT(read_file(m.hotkey_file), HasSubstr("signal-img-mng-move-end"));
}

TEST_F(Words, TheJobWindowShowsTheKeysOfTheJob) {
    when_shown("TvkJob", [](GtkWidget *window) {
        settle();
        real_click(find(window, "Hotkeys"));
        GtkWidget *command = nullptr;
        // The entry is looked up again on every try, as it may not exist or not be mapped right
        // after the click.
        EXPECT_TRUE(wait_until([&] {
            command = find(window, "command");
            return command && gtk_widget_get_mapped(command);
        }));
        settle();
        keep_screenshot(window, "job-keys");
        // A widget that GTK has given no space yet has a height of 1, so being mapped alone would
        // not prove that the keys can be seen.
        EXPECT_GT(command->allocation.height, 10);
        click(window, "Cancel");
    });
    ktl_script_signal_send("signal-ktl-job-edit");
}

TEST_F(Words, AJobKeepsItsPaperSizeWhateverModeTheScannerWasLeftIn) {
    // A copy, because the job is closed in the loop and its name is needed to load it again.
    const std::string job = m.job_file.value();
    ktl_script_signal_send("signal-script-settings-set", "docmode:0+docsize:a5p");
    for (const char *mode : {"1", "5", "6"}) {
        ASSERT_EQ(tvk_ktl_close_job(w.ktl.get()), 0);
        // The order matters: with the job closed and the cache cleared, the mode is changed at the
        // scanner itself, and only then is the job loaded. Values remembered from the last
        // connection could otherwise hide the change. Each load must bring back a5p and mode 0.
        ktl_connect_clear_cache();
        w.scanner.get(std::string("/cgi/set?1+docmode:") + mode);
        ASSERT_EQ(ktl_script_signal_send("signal-ktl-job-load", job), 0);
        EXPECT_EQ(setting("docsize") + ' ' + setting("docmode"), "a5p 0") << mode;
    }
}

} // namespace
