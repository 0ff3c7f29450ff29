/*
 * Builds single controls and small menus from script text and checks them from both sides: what a
 * press sends, and how signals, states, rights and remote commands change what is shown. Signals
 * that a test listens to are collected in "sent", and take_sent() empties it between steps, so
 * whole sequences can be compared. The parameterized tests repeat the common rules for each kind
 * of control, the others cover toggles, radio groups, programs, menu keys and a remote peer.
 * Several handlers destroy the control that called them, which must work in the middle of a click.
 */
#include "base/core/file_io.h"
#include "gui/script/scr_button.h"
#include "gui/signals/button_id.h"
#include "gui/signals/hotkey_generate.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/widget.h"
#include "script_fixture.h"
#include "test-gui/screen.h"

#include <arpa/inet.h>
#include <sys/socket.h>

using namespace ktl::test;

namespace {

class ScriptControls : public script_fixture {
protected:
    // One item "it", inside what its element needs around it.
    void build_one(const std::string &element, const std::string &attributes) {
        std::string item = "item " + element + " it { label = It; " + attributes + " }";
        // Menu entries need a bar, an item and a menu around them, tool buttons a toolbar. The
        // test is for "tool", so toggle_button, which begins differently, is built on its own like
        // a button.
        build(element.starts_with("menu")   ? "item menu_bar { item menu_item { item menu {" + item + "} } }"
              : element.starts_with("tool") ? "item toolbar {" + item + "}"
                                            : item);
    }
    // A tool item is not a button itself but holds one as its child, and that child is clicked.
    // Calling GTK directly works without the pointer, and reaches a menu item even while it is
    // insensitive.
    void press(cstr id = "it") {
        GtkWidget *it = widget(id);
        if (GTK_IS_MENU_ITEM(it))
            gtk_menu_item_activate(GTK_MENU_ITEM(it));
        else
            gtk_button_clicked(GTK_BUTTON(GTK_IS_TOOL_ITEM(it) ? gtk_bin_get_child(GTK_BIN(it)) : it));
    }
    // Toggle buttons, toggle tool buttons and check menu items are unrelated classes, but all have
    // a property of this name, so one reading serves them all.
    bool is_on(cstr id = "it") {
        gboolean on;
        g_object_get(widget(id), "active", &on, nullptr);
        return on;
    }
};

class EveryControl : public ScriptControls, public testing::WithParamInterface<const char *> {};
// The element's name becomes part of the test's name, so a failure tells which control it was.
INSTANTIATE_TEST_SUITE_P(Script, EveryControl,
                         testing::Values("button", "toggle_button", "tool_button", "tool_toggle_button",
                                         "menu_item", "menu_image_item", "menu_check_item"),
                         [](const auto &test) { return test.param; });

TEST_P(EveryControl, FollowsStateSensitivityAndRecording) {
    skip_window_checks();
    build_one(GetParam(), R"(signal = "signal-ktl-single-scan";)");
    EXPECT_FALSE(sensitive("it")) << "nobody handles it yet";
    listen("signal-ktl-single-scan");
    EXPECT_TRUE(sensitive("it"));
    tvk_script_change_state(box, "state-scan-active");
    EXPECT_FALSE(sensitive("it"));
    // Switching a signal off by hand must outlast the states: scan-ready, which would allow it,
    // does not bring the control back.
    ktl_script_signal_set_sensitive("signal-ktl-single-scan", false);
    tvk_script_change_state(box, "state-scan-ready");
    EXPECT_FALSE(sensitive("it"));
    gtk_widget_destroy(box);

    listen("signal-ktl-about");
    build_one(GetParam(), R"(signal = "signal-ktl-about";)");
    // This signal cannot be used while recording, so its controls go insensitive and come back
    // when recording ends.
    ktl_script_signal_set_record(true);
    EXPECT_FALSE(sensitive("it"));
    ktl_script_signal_set_record(false);
    EXPECT_TRUE(sensitive("it"));
}

TEST_P(EveryControl, StaysHiddenWhileItsSignalIsOffOrUnknown) {
    // Two reasons to be hidden: a signal that is registered but not active, and one that nobody
    // registered. show_all must not bring either back. A control without a signal, built last, is
    // neither hidden nor insensitive, and pressing it does no harm.
    listen("signal-off", {.active = 0});
    for (std::string signal : {"signal-off", "signal-unknown"}) {
        build_one(GetParam(), "signal = \"" + signal + "\";");
        gtk_widget_show_all(top());
        EXPECT_FALSE(visible("it")) << signal;
        gtk_widget_destroy(box);
    }
    build_one(GetParam(), "");
    EXPECT_TRUE(visible("it") && sensitive("it"));
    press();
}

TEST_P(EveryControl, MayBeDestroyedByItsOwnSignal) {
    ktl_script_signal_add_install(top(), "signal-rebuild",
                                  [&] { gtk_widget_destroy(std::exchange(box, nullptr)); }, {});
    // The remote name registers the control in one more place, which has to forget it when it is
    // destroyed.
    build_one(GetParam(), R"(signal = "signal-rebuild"; remote = id;)");
    press();
    EXPECT_EQ(box, nullptr);
    // Sent after the control is gone: one that was still registered for states would now be used
    // after its end.
    ktl_script_change_state("state-viewer");
}

TEST_F(ScriptControls, TogglesSendClicksButNoUpdates) {
    listen("signal-t");
    for (const char *element : {"toggle_button", "tool_toggle_button", "menu_check_item"}) {
        SCOPED_TRACE(element);
        build_one(element, R"(signal = "signal-t";)");
        // An update shows the state without sending a signal. From on, the two presses send 0 and
        // then 1. The update to "on" then switches it off, as that text is not "1", and again
        // nothing is sent.
        ktl_script_signal_update("signal-t", "1");
        EXPECT_TRUE(is_on());
        press();
        press();
        ktl_script_signal_update("signal-t", "on");
        EXPECT_FALSE(is_on());
        EXPECT_EQ(take_sent(), (lines{"signal-t 0", "signal-t 1"}));
        gtk_widget_destroy(box);
    }
}

TEST_F(ScriptControls, AToggleShowsWhatItsHandlerMadeOfTheClick) {
    int clicks = 0;
    // Sets the toggle back while its click is still being handled. That must not count as another
    // click, so the handler runs once and the toggle ends up off. The counter is reset for the
    // next element by the exchange below.
    auto refuse = [&] {
        clicks++;
        ktl_script_signal_update("signal-t", "0");
    };
    ktl_script_signal_add_install(top(), "signal-t", refuse, {});
    for (const char *element : {"toggle_button", "tool_toggle_button", "menu_check_item"}) {
        build_one(element, R"(signal = "signal-t";)");
        press();
        EXPECT_FALSE(is_on()) << element;
        EXPECT_EQ(std::exchange(clicks, 0), 1) << element;
        gtk_widget_destroy(box);
    }
}

TEST_F(ScriptControls, ARadioToggleStaysOn) {
    // With this type a second press does not switch off: it sends 1 again and the toggle stays on.
    listen("signal-r", {.typ = SIGNAL_TYP_RADIO});
    for (const char *element : {"toggle_button", "menu_check_item"}) {
        build_one(element, R"(signal = "signal-r";)");
        press();
        press();
        EXPECT_TRUE(is_on()) << element;
        EXPECT_EQ(take_sent(), (lines{"signal-r 1", "signal-r 1"}));
        gtk_widget_destroy(box);
    }
}

TEST_F(ScriptControls, RadioButtonsFormGroupsAndUndoARefusedClick) {
    listen("a");
    listen("b");
    build(
        R"(item radio_button a { group = one; signal = a; } item radio_button b { group = one; signal = b; active = 1; }
             item radio_button c { group = two; })");
    // b is on because the script says so, c because it is alone in its group and a radio group has
    // one button on.
    EXPECT_TRUE(!is_on("a") && is_on("b") && is_on("c"));
    // Drops whatever building the buttons has sent, so the lists below hold the clicks alone.
    take_sent();
    // The button that goes off reports before the one that goes on.
    press("a");
    EXPECT_EQ(take_sent(), (lines{"b 0", "a 1"}));
    // Here the second step is refused: a has already reported 0 when b is turned down, so a has to
    // be switched on again and says so with another 1.
    refusing = "b";
    press("b");
    EXPECT_EQ(take_sent(), (lines{"a 0", "b 1", "a 1"}));
    EXPECT_TRUE(is_on("a") && !is_on("b"));
    // Now the first step is refused. a does not let go, so b is not even asked and there is
    // nothing to take back.
    refusing = "a";
    press("b");
    EXPECT_EQ(take_sent(), lines{"a 0"});
    EXPECT_TRUE(is_on("a") && !is_on("b") && is_on("c"));

    // Builds the same script a second time. The new a and b must form a group of two, and not join
    // what is left of the old one under the same name.
    gtk_widget_destroy(widget("main"));
    ASSERT_TRUE(ktl_script_exec(script(), "main", box));
    EXPECT_EQ(g_slist_length(gtk_radio_button_get_group(GTK_RADIO_BUTTON(widget("a")))), 2u);
}

TEST_F(ScriptControls, AProgramRunsInPlaceOfTheSignal) {
    listen("signal-own");
    listen("signal-step");
    for (const char *element : {"button", "menu_item"}) {
        // Once with a signal of its own and once without. In both cases only the program's signal
        // may be sent, so signal-own must not turn up.
        for (std::string own : {R"(signal = "signal-own";)", ""}) {
            build_one(element, own + R"(signal_prg = "signal \"signal-step\" \"x\";";)");
            press();
            // The program runs on after press() has returned. Waiting for its end as well as for
            // the signal keeps it from reaching into the next round.
            ASSERT_TRUE(wait_until([&] { return !sent.empty() && !signal_hotkey_running(); }));
            EXPECT_EQ(take_sent(), lines{"signal-step x"}) << element;
            gtk_widget_destroy(box);
        }
    }
}

TEST_F(ScriptControls, AProgramMayDestroyItsButton) {
    // The button is destroyed by a step of the program it started, while that program is still
    // running; the program must come to its end without it.
    ktl_script_signal_add_install(top(), "signal-rebuild",
                                  [&] { gtk_widget_destroy(std::exchange(box, nullptr)); }, {});
    build_one("button", R"(signal_prg = "signal \"signal-rebuild\";";)");
    press();
    EXPECT_TRUE(wait_until([&] { return !box && !signal_hotkey_running(); }));
}

TEST_F(ScriptControls, AGeneratedSidebarRunsItsKeys) {
    auto list = ktl_cfg_new(env.home / "keys", 0);
    ktl_cfg_handle_t key = ktl_cfg_get_add_group(&list->item, "user-view-src.page.key");
    ktl_cfg_id_set_str(key, "language_group", "keys");
    // The quotation mark is on purpose: it has to survive being written into a script and read
    // back, or the button below would not be found by its text.
    ktl_cfg_id_set_str(key, "language_text", "12\" plate");
    ktl_cfg_id_set_int(key, "list.first.typ", SIGNAL_HOTKEY_CMD_SIGNAL);
    ktl_cfg_id_set_str(key, "list.first.cmd", "signal-step");
    ASSERT_EQ(ktl_cfg_write(list.get()), 0);
    // Turns the key list into a script file, which is then loaded and clicked like any other
    // sidebar.
    ASSERT_EQ(tvk_hotkey_sidebar_generate(env.home / "keys", env.home / "sidebar"), 0);

    listen("signal-step");
    click(show(tvk_script_from_file(env.home / "sidebar", "script-sidebar", nullptr)), "12\" plate");
    ASSERT_TRUE(wait_until([&] { return !sent.empty() && !signal_hotkey_running(); }));
    EXPECT_EQ(sent, lines{"signal-step"});
}

TEST_F(ScriptControls, MenusKeepToTheUsersRights) {
    restrict_to_supervisor("signal-guarded");
    log_in(MODES_STORAGE_OPERATOR);
    listen("signal-guarded");
    build(R"(item menu_bar { item menu_item it { signal = "signal-guarded"; msg = now; }
                             item menu_check_item check { signal = "signal-guarded"; } })");
    EXPECT_FALSE(sensitive("it"));
    ktl_script_change_state("state-viewer");
    // Rights go before sensitivity: allowing the signal by hand does not open it to an operator.
    ktl_script_signal_set_sensitive("signal-guarded", true);
    EXPECT_FALSE(sensitive("it") || sensitive("check"));
    // Activating an insensitive item still calls its handler, so the right has to be checked there
    // too. A check item also changes its mark when activated, which must not stay.
    press();
    press("check");
    EXPECT_EQ(sent, lines());
    EXPECT_FALSE(is_on("check"));

    log_in(MODES_STORAGE_SUPERVISOR);
    EXPECT_TRUE(sensitive("it"));
    press();
    EXPECT_EQ(sent, lines{"signal-guarded now"});
}

TEST_F(ScriptControls, MenuEntriesTakeTheirPlacesAndKeys) {
    listen("signal-k", {.key = 'k', .modifier = GDK_CONTROL_MASK});
    // The new group comes with a reference of its own, which adopt takes over without adding
    // another.
    auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    gtk_window_add_accel_group(GTK_WINDOW(top()), keys.get());
    // The places are worked out in the order of the script: a; then b in front, b a; then c at the
    // end, b a c; then d at place 2, b a d c, as insert goes before prepend. Of the two entries
    // with the signal's own key, only b may take it, since a has it switched off. For c that
    // switch concerns just the signal's key: its own, 0x6a or j with Alt, still works.
    build(R"(item menu_bar {
        item menu_item { label = a; signal = "signal-k"; msg = none; hotkey_enable = 0; }
        item menu_item { label = b; signal = "signal-k"; msg = table; prepend = 1; }
        item menu_item { label = c; signal = "signal-k"; msg = own; hotkey_enable = 0; key = 0x6a; modifier = MOD_TYP_ALT; }
        item menu_item { label = d; prepend = 1; insert = 2; } })",
          keys.get());
    EXPECT_EQ(visible_texts(box), "b\na\nd\nc\n");
    gtk_accel_groups_activate(G_OBJECT(top()), 'k', GDK_CONTROL_MASK);
    gtk_accel_groups_activate(G_OBJECT(top()), 'j', GDK_MOD1_MASK);
    EXPECT_EQ(sent, (lines{"signal-k table", "signal-k own"}));
}

TEST_F(ScriptControls, AHeldMenuKeyStartsAProgramThatScansOnce) {
    listen("signal-ktl-single-scan");
    listen("signal-k", {.key = 'k', .modifier = GDK_CONTROL_MASK});
    auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    gtk_window_add_accel_group(GTK_WINDOW(top()), keys.get());
    build(R"(item menu_bar { item menu_item { label = a; signal = "signal-k";
                                             signal_prg = "signal \"signal-ktl-single-scan\";"; } })",
          keys.get());
    xdotool(pointer_to(box, 300, 200));
    // Held for 1.2 seconds, the key repeats and arrives many times. Only one scan may come of it.
    xdotool({"keydown", "ctrl", "keydown", "k", "sleep", "1.2", "keyup", "k", "keyup", "ctrl"});
    // Takes in the repeats that are still queued, so that a second scan would be noticed below.
    settle();
    ASSERT_TRUE(wait_until([&] { return !sent.empty() && !signal_hotkey_running(); }));
    EXPECT_EQ(sent, lines{"signal-ktl-single-scan"});
}

TEST_F(ScriptControls, ButtonsHideByStateOrForGood) {
    listen("signal-ktl-single-scan");
    listen("signal-other");
    build_one("button",
              R"(signal = "signal-ktl-single-scan"; hide_instead_insensitive = 1; button_id = "id-1";)");
    ktl_script_change_state("state-scan-active");
    // show_all would uncover a button that was merely hidden, so being hidden by state has to
    // withstand it.
    gtk_widget_show_all(top());
    EXPECT_FALSE(visible("it"));
    ktl_script_change_state("state-scan-ready");
    EXPECT_TRUE(visible("it"));

    // From here on the button goes by the new signal, which scan-active does not forbid.
    scr_button_set_signal(widget("it"), "signal-other");
    ktl_script_change_state("state-scan-active");
    EXPECT_TRUE(visible("it"));
    // Hidden for good: neither a state that allows it nor an update nor show_all may show it
    // again.
    scr_button_set_visible(widget("it"), 0);
    ktl_script_change_state("state-scan-ready");
    ktl_script_signal_update_active();
    gtk_widget_show_all(top());
    EXPECT_FALSE(visible("it"));

    // A call by id reaches the button although it is hidden, and sends the signal it has now, not
    // the one it was built with.
    ktl_script_rem_button_id_call("id-1");
    ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
    EXPECT_EQ(sent, lines{"signal-other"});
}

TEST_F(ScriptControls, APeerPressesThemEvenWhileADialogIsOpen) {
    skip_window_checks();
    int port = free_port();
    ktl_remote_ctrl_server_init(port);
    ASSERT_EQ(ktl_remote_ctrl_start(), 0);
    // The server opens its port on its own time, and connecting earlier would be refused.
    ASSERT_TRUE(wait_until([] { return remote_ctrl_get_port(*remote_ctrl) != 0; }));
    ktl::unique_fd peer(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    ASSERT_EQ(connect(peer.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    auto say = [&](std::string_view text) { ASSERT_GT(send(peer.get(), text.data(), text.size(), 0), 0); };
    std::string heard;
    // Reads without blocking, so the main loop keeps running between the tries. A failed read
    // gives -1, which counts as 0 bytes. The pieces are collected in "heard", so a text that
    // arrives in two parts is found too.
    auto hears = [&](const char *text) {
        return wait_until([&] {
            char piece[256];
            heard.append(piece,
                         std::size_t(std::max(recv(peer.get(), piece, sizeof piece, MSG_DONTWAIT), 0L)));
            return heard.find(text) != std::string::npos;
        });
    };

    listen("signal-ok");
    listen("signal-t");
    // Stands for a dialog: it does not return until another signal has come. The peer's second
    // command must therefore be carried out while the first is still being handled, which gives
    // signal-ok before "dialog closed".
    auto dialog = [&] {
        EXPECT_TRUE(wait_until([&] { return !sent.empty(); }));
        sent.push_back("dialog closed");
    };
    ktl_script_signal_add_install(top(), "signal-dialog", dialog, {});
    build(R"(item menu_bar { item menu_item { signal = "signal-dialog"; remote = open; } }
             item button { signal = "signal-ok"; remote = ok; }
             item toggle_button it { signal = "signal-t"; remote = lamp; })");
    say("set button \"open\";set button \"ok\";\n");
    ASSERT_TRUE(wait_until([&] { return sent.size() == 2; }));
    EXPECT_EQ(take_sent(), (lines{"signal-ok", "dialog closed"}));

    // A command from the peer works like a click and sends signal-t 1.
    say("set toggle \"lamp\" on;\n");
    ASSERT_TRUE(wait_until([&] { return is_on(); }));
    press();
    EXPECT_TRUE(hears("set toggle \"lamp\" off;"));
    // The press was reported after the peer's own command, so an echo of that command would
    // already be in "heard" by now.
    EXPECT_EQ(heard.find("\"lamp\" on;"), std::string::npos) << "no echo";
    EXPECT_EQ(sent, (lines{"signal-t 1", "signal-t 0"}));
}

} // namespace
