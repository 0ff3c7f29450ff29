/*
 * Tests the status line, its questions and the foldable side box in a real window. Worker threads
 * put texts and questions while the main thread keeps its loop turning, since the boxes are shown
 * and answered there. Answers are registered before the call that opens a box, because that call
 * returns only when the box is gone. Flags and settings that a test changes outside its widgets
 * decide what is shown, so their order before show() or a signal matters.
 */
#include "fixture.h"

#include "common/global_prop.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/tvk_status.h"
#include "gui/signals/tvk_var_box.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <future>

namespace {

constexpr unsigned question = TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION;

class Status : public signals_test {
protected:
    // Puts a text from another thread and returns what that thread was told. The main loop runs
    // until the result is ready; calling get() straight away would block the thread that has to
    // show the box and answer it.
    int put_from_worker(const char *text, unsigned flags) {
        auto answer = std::async(std::launch::async, tvk_status_put, status, text, flags);
        EXPECT_TRUE(wait_until(
            [&] { return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        return answer.get();
    }

    GtkWidget *status = show(tvk_status_new(), 600, 32);
};

class VarBox : public signals_test {
protected:
    VarBox() {
        tvk_var_box_set_cfg_name(box, "SideBar");
        tvk_var_box_pack_start(box, gtk_button_new_with_label("Contents"), true, true, 0);
    }

    GtkWidget *box = tvk_var_vbox_new();
};

} // namespace

TEST_F(Status, ShowsTextsAndLeavesThemToAnimationSwitches) {
    ktl::ui_port.status("Scanning\nsecond line", TVK_STATUS_WORK | TVK_STATUS_ANIMATE_ON);
    // A text that comes with the switch for the animation is not shown, and a null text changes
    // nothing either, so "Scanning" stays. Of the first text only the first line is looked for.
    tvk_status_put(nullptr, "ignored", TVK_STATUS_ANIMATE_OFF);
    tvk_status_put(status, nullptr, TVK_STATUS_ERROR);
    EXPECT_TRUE(find(status, "Scanning"));
    put_from_worker("From a thread", 0);
    // A plain text may appear after the worker has already returned, so it is awaited separately.
    EXPECT_TRUE(wait_until([&] { return find(status, "From a thread"); }));
    EXPECT_EQ(tvk_status_put(top(), "x", 0), 1);
}

TEST_F(Status, TheOneBeforeIsTheDefaultAgainWhenALaterOneGoes) {
    // The later widget is created and destroyed at once; a null target must then mean the
    // fixture's widget again.
    gtk_widget_destroy(ktl::ref(tvk_status_new()).get());
    tvk_status_put(nullptr, "Back", 0);
    EXPECT_TRUE(find(status, "Back"));
}

TEST_F(Status, AWorkersQuestionIsAnsweredHoweverItsBoxGoes) {
    when_shown("TvkYesNo", [&](GtkWidget *box) {
        listen({"meanwhile"});
        ktl_script_signal_send("meanwhile");
        click(box, "Yes");
    });
    EXPECT_EQ(put_from_worker("Go on?", question), TVK_ANSWER_YES);
    EXPECT_EQ(heard.size(), 1u);
    EXPECT_TRUE(find(status, "Ready"));
    when_shown("TvkYesNo", close_window);
    EXPECT_EQ(put_from_worker("Go on?", question), TVK_ANSWER_NO);
    // An empty question opens no box and gives 0, which is neither of the two answers.
    EXPECT_EQ(put_from_worker("", question), 0);

    // The window goes together with the status widget while the box is open, and the worker still
    // gets an answer. The call after it passes the pointer of the destroyed widget and has to
    // return 0.
    when_shown("TvkYesNo", [&](GtkWidget *) { gtk_widget_destroy(top()); });
    EXPECT_EQ(put_from_worker("Go on?", question), TVK_ANSWER_NO);
    EXPECT_EQ(put_from_worker("To a widget that is gone", question), 0);
}

// Such as "Exit Y/N ?".
TEST_F(Status, EnterAloneAnswersNoQuestionWithYes) {
    // Real key presses are used here, with the pointer put over the box first. Enter gives No, and
    // Yes needs its own key.
    for (const auto &[key, answer] : {std::pair("Return", TVK_ANSWER_NO), {"alt+y", TVK_ANSWER_YES}}) {
        when_shown("TvkYesNo", [key](GtkWidget *box) {
            xdotool(pointer_to(box, 1, 1));
            xdotool({"key", key});
        });
        EXPECT_EQ(tvk_status_put(status, "Go on?", question), answer) << key;
    }
}

TEST_F(Status, TheEndOfTheProgramReleasesAWorker) {
    // The loops end while the box is open, and the worker must be released with 0 instead of
    // waiting for a click. A question asked afterwards gives 0 as well.
    when_shown("TvkMsg", [](GtkWidget *) { ktl::end_main_loops(); });
    EXPECT_EQ(put_from_worker("Disk full", TVK_STATUS_POPUP_OK | TVK_STATUS_ERROR), 0);
    EXPECT_EQ(put_from_worker("Too late", question), 0);
    ktl::reopen_main_loops();
}

TEST_F(Status, WithoutAWidgetAWorkersTextComesInABox) {
    // The member becomes null, so the worker below passes no widget at all.
    gtk_widget_destroy(std::exchange(status, nullptr));
    when_shown("TvkEdit", [&](GtkWidget *box) {
        heard.push_back(find(box, "Lost") ? "shown" : "missing");
        close_window(box);
    });
    put_from_worker("Lost", TVK_STATUS_POPUP_OK);
    EXPECT_EQ(heard, texts{"shown"});
}

TEST_F(Status, TheSignalReachesTheNamedProgramOnly) {
    tvk_status_set_app(status, SIGNAL_APP_TOOL);
    ktl_script_signal_send("signal-ktl-status-put", "app=ScanTool&msg=R%26D&flags=64");
    // This text names no program and the next signal has no message; neither may replace "R&D",
    // which was decoded from R%26D.
    ktl_script_signal_send("signal-ktl-status-put", "msg=for the main window");
    ktl_script_signal_send("signal-ktl-status-put");
    EXPECT_TRUE(find(status, "R&D"));
    ktl_script_status_msg_t record{.ptr = "From a record"};
    ktl_script_signal_send("signal-ktl-status-put", nullptr, {.user_data = &record});
    EXPECT_TRUE(find(status, "From a record"));
}

TEST_F(Status, TheGuardLetsAHotkeyProgramsOwnCommandsPass) {
    // The guard returns true when it bars a command. During a hotkey program it lets the program's
    // own commands pass, and the others get a box whose text depends on the flags.
    global_flags.flags = GLOBAL_HOTKEY;
    EXPECT_FALSE(misc_check_scan_hotkey_active(status, false, SIGNAL_FROM_HOTKEY));
    for (auto [flags, text] : {std::pair(0, "Hotkey script active"), {1, "Scan active"}}) {
        when_shown("TvkMsg", [text](GtkWidget *box) {
            EXPECT_TRUE(find(box, text));
            close_window(box);
        });
        EXPECT_TRUE(misc_check_scan_hotkey_active(status, true, flags));
    }
    global_flags.flags = 0;
}

TEST_F(VarBox, BeginsFoldedAndEachWorkspaceKeepsItsState) {
    show(box);
    gtk_widget_show_all(top());
    EXPECT_FALSE(find(box, "Contents"));
    // Lets the test read the stored state right after the click, without changing the workspace
    // first.
    KTL_ENV->SaveWorkspaceImmediately = 1;
    real_click(find(box, ">"));
    ASSERT_TRUE(wait_until([&] { return find(box, "Contents") && find(box, "<"); }));
    // The stored value is 0 for an open box, contrary to its name; -1 would mean that nothing was
    // saved.
    EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "workspace-01.SideBarOpen", -1), 0);
    ktl_script_signal_send("signal-workspace-change-02");
    EXPECT_FALSE(find(box, "Contents"));
    ktl_script_signal_send("signal-workspace-change-01");
    EXPECT_TRUE(find(box, "Contents"));
}

TEST_F(VarBox, HidesItsButtonOrItself) {
    tvk_var_box_set_pos(box, 0);
    show(box);
    EXPECT_TRUE(find(box, "<"));
    KTL_ENV->VarBoxHideOpenClose = 1;
    ktl_script_signal_send("signal-ktl-properties-changed");
    EXPECT_FALSE(find(box, "<"));
    tvk_var_box_set_hide(box, true);
    ktl_script_signal_send("signal-workspace-load");
    // Showing the whole window again must not bring back a box that was set to hide.
    gtk_widget_show_all(top());
    EXPECT_FALSE(gtk_widget_get_visible(box));
}

TEST_F(VarBox, SharesAWindowWithHotkeyButtonsAndTheStatusBar) {
    auto hotkey = hotkey_new();
    hotkey_set_key(*hotkey, 0xffc2, 0, "ctrl scan single;", "Scan", nullptr);
    // Key 0xffc3 with modifier 4 is labelled Ctrl+F6 on its button, as the search below expects.
    hotkey_set_key(*hotkey, 0xffc3, 4, "move back;", "Previous page", nullptr);
    GtkWidget *keys = ktl::row({}), *status = tvk_status_new();
    init_hotkey_box(keys, nullptr, *hotkey);
    // A stored 0 means open, so the contents are visible without a click.
    ktl_env_cfg_set_int(nullptr, "workspace-01.SideBarOpen", 0);
    show(ktl::column({ktl::grow(ktl::row({box, ktl::grow(gtk_label_new("Page"))})), keys, status}), 640, 260);
    tvk_status_put(status, "Scanning page 12", TVK_STATUS_WORK | TVK_STATUS_ANIMATE_ON);
    EXPECT_TRUE(find(top(), "Contents") && find(top(), "Ctrl+F6  Previous page"));
    keep_screenshot(top(), "signals");
}
