/*
 * Follows hotkeys from their file to the signal that a press sends. The fixture binds a table to
 * the test window and collects the names of the signals it hears; a test fills the table, presses
 * something and then compares and empties that list. Presses come from xdotool as real keys, from
 * GDK events made by hand, from clicks on the button box or from a network peer. Further tests
 * cover writing the file back and the script for the button panel.
 */
#include "fixture.h"

#include "base/core/format.h"
#include "base/net/tvk_inet.h"
#include "common/global_prop.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"
#include "test-support/run_tool.h"
#include "test-support/scripted_scanner.h"

#include <algorithm>
#include <dlfcn.h>
#include <future>
#include <gdk/gdkkeysyms.h>
#include <gdk/gdkx.h>

namespace {

class Hotkeys : public signals_test {
protected:
    Hotkeys() {
        listen({"signal-ktl-single-scan", "signal-img-mng-image-back", "signal-stop", "signal-batch-stop"});
    }

    // The ASSERT leaves only this helper when reading fails; the calling test goes on with the
    // table as it is.
    void read(const char *text) {
        write_file(file, text);
        ASSERT_EQ(hotkey_read_file(*hotkey, file, true), 0);
    }

    // Compares the whole list, so a signal too many fails as well as a missing one. The list is
    // emptied only if the wait succeeded; after a timeout it keeps what came.
    bool hears(const texts &expected) {
        return wait_until([&] { return heard.size() >= expected.size() && !signal_hotkey_running(); })
               && std::exchange(heard, {}) == expected;
    }

    // While the main loop goes on, as with a real finger.
    static void hold(std::vector<std::string> keys, const char *seconds) {
        std::vector<std::string> words;
        for (const std::string &key : keys)
            words.insert(words.end(), {"keydown", key});
        words.insert(words.end(), {"sleep", seconds});
        for (const std::string &key : keys)
            words.insert(words.end(), {"keyup", key});
        // xdotool blocks until the keys are up again, so it runs on another thread, and this one
        // keeps handling the events. A wait of zero seconds only asks whether it is done.
        auto held = std::async(std::launch::async, xdotool, words);
        EXPECT_TRUE(
            wait_until([&] { return held.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        settle();
    }

    std::shared_ptr<hotkey_t> hotkey = hotkey_init(top());
    std::string file = env.home / "keys";
};

const char two_keys[] = R"(version 2 app app_ktl
    hotkey "Scan Start" 0xffc2 0x4 "ctrl scan " "single;"
    hotkey lingo_get("label;", "g", "Back") remote_ctrl "back" 0xffc3 0x0 "move back;\n"
    hotkey "No command" 0x61 0x0)";

} // namespace

TEST_F(Hotkeys, AFileSurvivesReadingAndWriting) {
    read(two_keys);
    int version = 0;
    EXPECT_EQ(hotkey_check_app(file, &version), HOTKEY_APP_KTL);
    EXPECT_EQ(version, 2);
    hotkey_set_key(*hotkey, 'b', 0, "pause \"a\";save image;", nullptr, nullptr);
    hotkey_set_key(*hotkey, 'c', 0, "", "Empty", nullptr);
    ASSERT_EQ(hotkey_write_file(*hotkey, file), 0);
    // The version is written as 1 although 2 was read, and the label is stored as plain text. A
    // binding without a button id gets one made from its key, "ktl-hotkey-Ctrl+F5". Each command
    // gets a string of its own: "pause \"a\";save image;" becomes two, and the line break after
    // "move back;" becomes " ".
    EXPECT_EQ(read_file(file), R"(version 1
app app_ktl
hotkey "Scan Start"
        remote_ctrl  "ktl-hotkey-Ctrl+F5"
        0xffc2 0x00000004
         "ctrl scan single;"

hotkey "Back"
        remote_ctrl  "back"
        0xffc3 0x00000000
         "move back;"
         " "

hotkey""
        0x0062 0x00000000
         "pause \"a\";"
         "save image;"

)");
    EXPECT_EQ(hotkey_read_file(*hotkey, file + "-missing", true), 1);
    EXPECT_EQ(hotkey_read_file(*hotkey, file, false), 0);
    // Reading leaves out the key without a command, so the table had 2 + 2 = 4 entries, and the
    // failed read did not clear them. Writing left out the empty 'c', so the file adds three: 4 +
    // 3 = 7, and entry 6 is the 'b' that also stands at 2.
    ASSERT_EQ(hotkey->list_key.size(), 7u);
    EXPECT_EQ(hotkey->list_key[6]->str, hotkey->list_key[2]->str);
    EXPECT_EQ(hotkey_write_file(*hotkey, file + "/below"), 1);
}

TEST_F(Hotkeys, RealKeysRunTheBindingOfTheirWholeStateAndEscapeStops) {
    read(two_keys);
    hotkey->esc_func = [&] { heard.push_back("escape"); };
    xdotool(pointer_to(show(gtk_label_new("keys")), 5, 5));
    // F5 alone and Ctrl+F6 are not bound. If the key counted without its modifiers, three signals
    // would be heard instead of one.
    xdotool({"key", "F5", "ctrl+F6", "ctrl+F5"});
    EXPECT_TRUE(hears({"signal-ktl-single-scan"}));
    xdotool({"key", "Num_Lock", "F6", "Num_Lock"});
    EXPECT_TRUE(hears({"signal-img-mng-image-back"}));
    xdotool({"key", "Escape"});
    EXPECT_TRUE(hears({"escape", "signal-stop"}));
}

TEST_F(Hotkeys, ASecondLayoutLeavesTheKeysWhatTheyAre) {
    read(two_keys);
    unsigned layout = 0;
    // Sees each key event before the widgets do and keeps bits 13 and 14 of its state, the
    // keyboard group: 0x2000 gives 1. FALSE lets the event pass on. Without this the test could
    // pass with the second layout never in force.
    const guint snooper = gtk_key_snooper_install(
        [](GtkWidget *, GdkEventKey *event, gpointer seen) -> gint {
            *static_cast<unsigned *>(seen) = event->state >> 13 & 3;
            return FALSE;
        },
        &layout);
    xdotool(pointer_to(show(gtk_label_new("keys")), 5, 5));
    ASSERT_EQ(run_tool({"/usr/bin/setxkbmap", "us,ru"}).status, 0);
    // xdotool would go back to the first layout.
    Display *display = GDK_DISPLAY_XDISPLAY(gdk_display_get_default());
    void *test_extension = ::dlopen("libXtst.so.6", RTLD_NOW);
    const auto lock_group =
        reinterpret_cast<int (*)(Display *, unsigned, unsigned)>(::dlsym(RTLD_DEFAULT, "XkbLockGroup"));
    const auto fake_key = reinterpret_cast<int (*)(Display *, unsigned, int, unsigned long)>(
        ::dlsym(test_extension, "XTestFakeKeyEvent"));
    ASSERT_TRUE(lock_group && fake_key);
    constexpr unsigned core_keyboard = 0x100, f6 = 72;
    lock_group(display, core_keyboard, 1);
    fake_key(display, f6, true, 0);
    fake_key(display, f6, false, 0);
    EXPECT_TRUE(hears({"signal-img-mng-image-back"}));
    EXPECT_EQ(layout, 1U);
    gtk_key_snooper_remove(snooper);
    // The layout belongs to the display and not to this window, so it would outlast the test.
    lock_group(display, core_keyboard, 0);
    EXPECT_EQ(run_tool({"/usr/bin/setxkbmap", "us"}).status, 0);
}

TEST_F(Hotkeys, KeysCountAndNotHowTheKeyboardIsSet) {
    constexpr unsigned num = GDK_MOD2_MASK, lock = GDK_LOCK_MASK, second_layout = 1 << 13,
                       input_method = 1 << 25, alt_gr = GDK_MOD5_MASK;
    // F6 is bound twice, and as Num Lock does not count, both are the same key; the later binding
    // wins. The keypad's 1 is bound only as a digit, so KP_End, the same key without Num Lock,
    // finds it too. The keypad's 2 has a separate binding for its arrow, and there KP_Down takes
    // that one.
    for (auto [key, state, command] : {std::tuple{unsigned(GDK_KEY_F5), 0U, "plain"},
                                       {unsigned(GDK_KEY_F5), alt_gr, "Alt-Gr"},
                                       {unsigned(GDK_KEY_F6), 0U, "never"},
                                       {unsigned(GDK_KEY_F6), num, "recorded with Num Lock"},
                                       {unsigned(GDK_KEY_F7), lock | num | second_layout, "recorded so"},
                                       {unsigned('a'), 0U, "letter"},
                                       {unsigned(GDK_KEY_KP_1), num, "keypad's 1"},
                                       {unsigned(GDK_KEY_KP_2), 0U, "keypad's 2"},
                                       {unsigned(GDK_KEY_KP_Down), 0U, "keypad's arrow"}})
        hotkey_set_key(*hotkey, key, state,
                       ktl::format("signal \"signal-img-mng-image-back\" \"%s\";", command), nullptr,
                       nullptr);
    show(gtk_label_new("keys"));
    guint32 time = 1000;
    for (auto [key, state, command] : {std::tuple{unsigned(GDK_KEY_F5), second_layout, "plain"},
                                       {unsigned(GDK_KEY_F5), input_method | num, "plain"},
                                       {unsigned(GDK_KEY_F5), alt_gr | lock, "Alt-Gr"},
                                       {unsigned(GDK_KEY_F6), 0U, "recorded with Num Lock"},
                                       {unsigned(GDK_KEY_F7), 0U, "recorded so"},
                                       {unsigned('A'), lock, "letter"},
                                       {unsigned(GDK_KEY_KP_1), num, "keypad's 1"},
                                       {unsigned(GDK_KEY_KP_End), 0U, "keypad's 1"},
                                       {unsigned(GDK_KEY_KP_2), num, "keypad's 2"},
                                       {unsigned(GDK_KEY_KP_Down), 0U, "keypad's arrow"}}) {
        GdkEvent press{.key = {.type = GDK_KEY_PRESS,
                               .window = gtk_widget_get_window(top()),
                               .time = time += 100,
                               .state = state,
                               .keyval = key,
                               .hardware_keycode = guint16(key % 200 + 9)}};
        // GDK queues a copy, so the event may live on the stack. It is handled only when the main
        // loop runs inside hears.
        gdk_event_put(&press);
        EXPECT_TRUE(hears({ktl::format("signal-img-mng-image-back:%s", command)})) << key << ' ' << state;
    }
    EXPECT_EQ(hotkey_gen_text(num | lock | second_layout, GDK_KEY_F8), "F8");
}

TEST_F(Hotkeys, AKeyThatIsHeldScansOnceAndLeafsOn) {
    read(R"(version 1 hotkey "" 0xffc2 0x0 "ctrl scan single;" hotkey "" 0xffc3 0x0 "move back;")");
    GtkWidget *entry = gtk_entry_new();
    xdotool(pointer_to(show(entry), 5, 5));
    auto scans = [&] { return std::ranges::count(heard, "signal-ktl-single-scan"); };
    hold({"F5"}, "0.9");
    EXPECT_EQ(scans(), 1);
    // Two separate presses are no repetition, however quickly they follow: 1 + 2 = 3 scans.
    xdotool({"key", "--delay", "200", "F5", "F5"});
    EXPECT_TRUE(wait_until([&] { return scans() == 3; }));
    heard.clear();
    hold({"F6"}, "1.2");
    EXPECT_GT(heard.size(), 2U);
}

TEST_F(Hotkeys, ReturnThatIsHeldPressesTheKeysButtonOnce) {
    read(two_keys);
    GtkWidget *row = ktl::row({}), *box = init_hotkey_box(row, nullptr, *hotkey);
    xdotool(pointer_to(show(row), 1, 1));
    gtk_widget_grab_focus(find(box, "Ctrl+F5  Scan Start"));
    hold({"Return"}, "1.5");
    EXPECT_EQ(std::ranges::count(heard, "signal-ktl-single-scan"), 1);
}

TEST_F(Hotkeys, AMenuKeyThatIsHeldScansOnceInEachWindow) {
    auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    gtk_window_add_accel_group(GTK_WINDOW(top()), keys.get());
    const auto presses = std::make_shared<int>(); // some may come after the test
    GtkWidget *item = gtk_button_new_with_label("Scan");
    gtk_widget_add_accelerator(item, "clicked", keys.get(), '1', GDK_MOD1_MASK, GTK_ACCEL_VISIBLE);
    ktl::connect(item, "clicked", item, [presses] {
        ++*presses;
        ktl_script_signal_send("signal-ktl-single-scan");
    });
    xdotool(pointer_to(show(item), 5, 5));
    hold({"alt", "1"}, "0.9");
    // The repeated accelerator does click the button several times, yet one scan is heard, so the
    // repeats are held back behind the button, where the signal is sent.
    EXPECT_GT(*presses, 2);
    EXPECT_EQ(std::exchange(heard, {}), texts{"signal-ktl-single-scan"});
    // The release went to another window.
    GdkEvent leave{.focus_change = {GDK_FOCUS_CHANGE, gtk_widget_get_window(top())}};
    xdotool({"keydown", "alt", "keydown", "1"});
    ASSERT_TRUE(wait_until([&] { return !heard.empty(); }));
    // The fields left out are zero, which makes this a focus-out event. The key is still down and
    // goes on repeating, but after the loss of focus its next repeat counts as a new press, hence
    // the second scan and no third.
    gtk_widget_event(top(), &leave);
    ASSERT_TRUE(wait_until([&] { return heard.size() > 1; }));
    xdotool({"keyup", "1", "keyup", "alt"});
    EXPECT_EQ(heard.size(), 2U);
}

TEST_F(Hotkeys, APeerPressesABinding) {
    show(gtk_label_new("keys"));
    ktl_remote_ctrl_server_init(free_port());
    hotkey_set_remote_ctrl(*hotkey, remote_ctrl);
    read(two_keys);
    // A second reading meets the button ids of the first, and the press by the peer still has to
    // give exactly one signal.
    read(two_keys); // the first buttons have to be gone
    ktl_remote_ctrl_start();
    ASSERT_TRUE(wait_until([] { return remote_ctrl_get_port(*remote_ctrl) != 0; }));
    tvk_inet_t peer("127.0.0.1", remote_ctrl_get_port(*remote_ctrl));
    ASSERT_EQ(tvk_inet_connect(peer), INET_OK);
    tvk_inet_snd(peer, "set button \"ktl-hotkey-Ctrl+F5\";\n");
    EXPECT_TRUE(hears({"signal-ktl-single-scan"}));
}

TEST_F(Hotkeys, AButtonWaitsForTheScanAndOutlivesNoTable) {
    read(two_keys);
    GtkWidget *row = ktl::row({}), *box = init_hotkey_box(row, nullptr, *hotkey);
    show(row);
    global_flags.flags = GLOBAL_SCAN_KTL;
    // This runs while the click on "F6  Back" below is waiting for the end of the scan. The inner
    // click sends its own stop but is then dropped, as one is waiting already; the outer one goes
    // on once the flag is cleared. That gives two stops, "scan ends" and one command.
    ktl::post_to_main_thread([&] {
        click(box, "Ctrl+F5  Scan Start"); // finds the first click waiting
        heard.push_back("scan ends");
        global_flags.flags = 0;
    });
    click(box, "F6  Back");
    EXPECT_TRUE(hears({"signal-batch-stop", "signal-batch-stop", "scan ends", "signal-img-mng-image-back"}));

    global_flags.flags = GLOBAL_SCAN_KTL;
    // Replaces the table and the box under a waiting click. That click has to give up without
    // running its old binding, and it returns although the scan flag is still set.
    ktl::post_to_main_thread([&] {
        read(two_keys);
        init_hotkey_box(row, box, *hotkey);
    });
    click(box, "F6  Back");
    global_flags.flags = 0;
    EXPECT_TRUE(hears({"signal-batch-stop"}));
}

TEST_F(Hotkeys, ALongRowOfButtonsLeavesTheWindowItsWidth) {
    for (int key = 0; key < 20; key++)
        hotkey_set_key(*hotkey, unsigned('a' + key), 0, "x;", "Chapter heading", nullptr);
    GtkWidget *row = ktl::row({}), *box = init_hotkey_box(row, nullptr, *hotkey);
    show(row, 600, 40);
    GtkRequisition needed;
    gtk_widget_size_request(row, &needed);
    EXPECT_LE(needed.width, 600);
    EXPECT_GE(find(box, "a  Chapter heading")->allocation.x, 0);
}

TEST_F(Hotkeys, ThePanelScriptPlacesAndTitlesItsButtons) {
    // A title has two lines, parted by "|". It breaks at a space or after nine characters, where
    // the tenth gives way to the "|": "ABCDEFGHIJKL" becomes "ABCDEFGHI|KL". The umlauts show that
    // characters are counted and not bytes.
    for (const char *name : {"Scan Start now", "ABCDEFGHIJKL", "Scan", "a\"b\\", "ÄÖÜäöüßÄÖÜä", "6"})
        hotkey_set_key(*hotkey, 'a', 0, "x;", name, "id");
    hotkey_set_key(*hotkey, 'a', 0, "x;", nullptr, "last");
    // Without a button id a key gets no place on the panel, so the script ends with the untitled
    // one before it.
    hotkey_set_key(*hotkey, 'a', 0, "x;", "Hidden", nullptr);
    ASSERT_EQ(hotkey_gen_edip_script(*hotkey, file), 0);
    std::string script = read_file(file);
    for (const char *title : {"\"Scan|Start\"", "\"ABCDEFGHI|KL\"", "\"Scan|\"", R"("a\"b\\|")", "ßÄÖ|ä\""})
        EXPECT_NE(script.find(title), script.npos) << title;
    EXPECT_TRUE(script.ends_with(R"(
      x     = 162;
      y     = 61;
      title = "Missing|Title";
      cmd   = "set button \"last\";";
    }
  }
}
)"));
}

TEST_F(Hotkeys, ThePanelIsUploadedOnlyWhenSomebodyListens) {
    read(two_keys);
    scripted_scanner scanner;
    scanner.on("/cgi/cfg-upload", text_reply("Status: OK\n"));
    int port = free_port();
    hotkey_gen_send_edip_user_script(*hotkey, file, port, scanner.host(), nullptr);
    EXPECT_EQ(scanner.requests().size(), 0u);
    // Port 1 only makes a server exist. The next call uploads the script and moves the server to
    // the port that the script names, which the last line waits for.
    ktl_remote_ctrl_server_init(1);
    hotkey_gen_send_edip_user_script(*hotkey, file, port, scanner.host(), nullptr);
    ASSERT_EQ(scanner.requests().size(), 1u);
    std::string head =
        "/*edip-user*/\nremote_ip = \"127.0.0.1\";\nremote_port = " + std::to_string(port) + ";\n";
    EXPECT_NE(scanner.requests()[0].find(head + read_file(file)), std::string::npos);
    EXPECT_TRUE(wait_until([&] { return remote_ctrl_get_port(*remote_ctrl) == port; }));
}
