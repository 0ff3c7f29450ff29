// The capture pad beside the main window, and the way of its pages into the job.
#include "test-ktl/workstation.h"

#include "base/files/dir.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng.h"
#include "gui/pad/capture_pad_top.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/register.h"
#include "test-gui/gui_test.h"
#include "test-gui/list_rows.h"
#include "test-images/images.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <set>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

// Opens the pad beside a job that already holds sheet 1. The tests compare the job's pages by
// number, which is the width of the image less 100: sheet 2 is 102 wide, and the back side written
// here is 199 wide and shows up as 99.
class PadInMainWindow : public gui_test {
protected:
    PadInMainWindow() {
        for (const char *name : {"image.back.jpg", "preview.back.jpg"})
            write_jpeg(w.scanner.folder() / name, {.width = 199, .height = 140});
        w.scan(1);
        open();
    }
    // The pad is let go first, then the station that it belongs to, then the environment. After
    // the reset the references w and m lead nowhere and must not be used.
    void TearDown() override {
        global_prop.ktl_exit_quick = 1;
        pad = {};
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // Also called again after a test has closed the pad, as both the window and the reference then
    // belong to the old one.
    void open() {
        ktl_script_signal_send("signal-ktl-capturepad");
        window = m.scan_cb.capturepad.get();
        // Holds the pad beyond the life of its window, so that tests can still read its flag
        // "destroyed" and its list of pages after closing it.
        pad = ktl::ref(tvk_capture_pad_top_get_capture_pad_win(window));
    }
    void scan_both_sides(int sheet) {
        w.lay_on(sheet);
        tvk_settings_merge_par_str(pad->m.settingsWin, "duplex:on");
        click(window, "Single scan");
        // A failed ASSERT leaves this helper and not the test that called it.
        ASSERT_TRUE(wait_until([this] { return !pad->m.scanner->is_running(); }));
    }
    std::string main_setting(cstr name) {
        return skv_par_get_par(tvk_settings_get(m.settingsWin).get(), name).value();
    }

    // The order of these members counts: w refers into the station and m into w, so the station
    // has to be built before them.
    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
    decltype(TvkKtl::m) &m = w.ktl->m;
    GtkWidget *window;
    ktl::ref<TvkCapturePad> pad;
};

TEST_F(PadInMainWindow, HandsItsPagesToTheJobWithTheirNames) {
    // A second request must bring back the pad that is already open and not make another.
    ktl_script_signal_send("signal-ktl-capturepad");
    EXPECT_EQ(m.scan_cb.capturepad.get(), window);
    scan_both_sides(2);
    type_into(pad->m.views[1], "view-name", "Preface");
    keep_screenshot(window, "pad-in-ktl");
    click(window, "Save image to KTL");
    EXPECT_EQ(w.pages(), "1 2 99");
    // With the copying of names switched on, the job proposes the name of its current page for the
    // next one, which shows that the name typed at the pad came along.
    tvk_img_mng_set_user_name_copy(m.img_mng, true);
    EXPECT_EQ(tvk_img_mng_get_next_user_name(m.img_mng), "Preface");
    EXPECT_TRUE(pad->m.pad_list.empty());
}

TEST_F(PadInMainWindow, PagesGoInTogetherInInsertMode) {
    scan_both_sides(2);
    tvk_img_mng_insert(m.img_mng, true);
    click(window, "Save image to KTL");
    // Both sides go in before page 1 and keep their order; inserted one by one at the same place
    // they might come out as "99 2 1".
    EXPECT_EQ(w.pages(), "2 99 1");
}

TEST_F(PadInMainWindow, AfterAFailureNoPageIsLostOrStoredTwice) {
    scan_both_sides(2);
    const std::string back = pad->m.pad_list.at(1).image;
    // The front side can still be stored and the back cannot, so the failure comes in the middle
    // of the sheet.
    std::filesystem::rename(back, back + ".away");
    answer_when_shown("TvkMsg", "Ok");
    click(window, "Save image to KTL");
    EXPECT_EQ(w.pages(), "1"); // not half a sheet
    // The message box holds the grab until it is gone, and the second attempt needs the pad to
    // take clicks again.
    EXPECT_TRUE(wait_until([] { return gtk_grab_get_current() == nullptr; }));
    settle();
    std::filesystem::rename(back + ".away", back);
    click(window, "Save image to KTL");
    EXPECT_EQ(w.pages(), "1 2 99");
}

TEST_F(PadInMainWindow, ItsSettingsAreItsOwnUntilTheOperatorTakesThemOver) {
    for (auto [answer, duplex] : {std::pair{"No", "off"}, {"Yes", "on"}}) {
        if (pad->m.destroyed)
            open();
        tvk_settings_merge_par_str(pad->m.settingsWin, "duplex:on");
        ktl_script_signal_send("signal-script-settings-init");
        EXPECT_EQ(main_setting("duplex"), "off");
        // Two boxes of the same kind follow one another: the first lets the pad close, the second
        // asks about its settings. The answer to the second is prepared before the first is
        // clicked, since it may come up during that click.
        when_shown("TvkYesNo", [answer = answer](GtkWidget *box) {
            answer_when_shown("TvkYesNo", answer);
            click(box, "Yes");
        });
        close_window(window);
        EXPECT_EQ(main_setting("duplex"), duplex);
    }
    // The settings taken over must work and not merely be listed: the main window now scans both
    // sides.
    w.scan(2);
    EXPECT_EQ(w.pages(), "1 2 99");
}

TEST_F(PadInMainWindow, ItsSettingsAndThoseOfAFileLeaveThoseAloneThatAreLocked) {
    skv_par_get_entry(tvk_settings_get(m.settingsWin).get(), "colormode")->fixed = SKV_PAR_FIXED_BY_USER;
    const std::string locked = main_setting("colormode");
    // Changes a locked and a free setting at once, so that the test tells a lock that is kept from
    // settings that were not taken over at all.
    tvk_settings_merge_par_str(pad->m.settingsWin, "colormode:lineart+duplex:on");
    when_shown("TvkYesNo", [](GtkWidget *box) {
        answer_when_shown("TvkYesNo", "Yes");
        click(box, "Yes");
    });
    close_window(window);
    EXPECT_EQ(main_setting("colormode"), locked);
    EXPECT_EQ(main_setting("duplex"), "on");

    const std::string file = env.home / "grey.skv-set-templ";
    // Turns duplex back off, so that the file's effect can be told from what the pad left behind.
    write_file(file, "string SETTINGS = \"colormode:lineart+duplex:off\"");
    choose_when_asked(file);
    click(w.window, "Load settings file");
    EXPECT_EQ(main_setting("colormode"), locked);
    EXPECT_EQ(main_setting("duplex"), "off");
}

TEST_F(PadInMainWindow, ItsCloseButtonWaitsForTheSheetThatComes) {
    ktl_script_signal_send("signal-pad-single-scan");
    const auto refusal = answer_when_shown("TvkMsg", "Ok");
    close_window(window);
    // The text is filled in when the box is answered, so it is read after the attempt to close.
    EXPECT_THAT(*refusal, HasSubstr("Scan active"));
    ASSERT_TRUE(wait_until([this] { return !pad->m.scanner->is_running(); }));
    EXPECT_EQ(pad->m.pad_list.size(), 1U);
}

// In the first round the sheet stays in the pad and in the second it goes into the job. Replacing
// then leaves "1" alone with a message, or turns "1 2" into "1 3".
TEST_F(PadInMainWindow, TheRescanModeTakesNoSheetThatWasOnlyTriedOut) {
    for (const bool is_sent : {false, true}) {
        if (pad->m.destroyed)
            open();
        w.lay_on(2);
        click(window, "Single scan");
        ASSERT_TRUE(wait_until([this] { return !pad->m.scanner->is_running(); }));
        if (is_sent)
            click(window, "Save image to KTL");
        when_shown("TvkYesNo", [](GtkWidget *box) {
            answer_when_shown("TvkYesNo", "No"); // about its settings
            click(box, "Yes");
        });
        close_window(window);
        ktl_script_signal_send("signal-ktl-toggle-rescan", "1");
        w.scan(3, "signal-ktl-replace-scan"); // what the scanner makes of that sheet now
        EXPECT_EQ(w.pages(), is_sent ? "1 3" : "1");
        EXPECT_TRUE(is_sent || w.is_told("Not stored"));
        ktl_script_signal_send("signal-ktl-toggle-rescan", "0");
    }
}

TEST_F(PadInMainWindow, ClosingTheJobInTheMiddleOfItsScanOffersThePages) {
    // A copy, because the job is being loaded again while this name is in use.
    const std::string job = m.job_file.value();
    w.lay_on(2);
    ktl_script_signal_send("signal-pad-batch-scan");
    ASSERT_TRUE(wait_until([this] { return pad->m.pad_list.size() >= 2; }));
    const auto question = answer_when_shown("TvkAsk", "Yes");
    answer_when_shown("TvkYesNo", "No");
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-job-load", job), 0);
    EXPECT_THAT(*question, HasSubstr("not in the job"));
    EXPECT_FALSE(m.scan_cb.capturepad);
    // One page was there from the start, and the others must be those of the pad. Its list can
    // still be counted because the test holds the pad.
    EXPECT_EQ(w.page_count(), 1 + std::ssize(pad->m.pad_list));
}

TEST_F(PadInMainWindow, PagesAddedAtTheJobsCloseReplaceNone) {
    scan_both_sides(2);
    // Left in this mode, the job would put the first added page in the place of page 1.
    ASSERT_TRUE(tvk_img_mng_replace(m.img_mng, true));
    answer_when_shown("TvkAsk", "Yes");
    answer_when_shown("TvkYesNo", "No");
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-job-load", std::string(m.job_file.value())), 0);
    EXPECT_EQ(w.pages(), "1 2 99");
}

TEST_F(PadInMainWindow, ASheetThatTheClosingJobDoesNotTakeIsSetAside) {
    // Sends the pictures that are set aside into the test's own home folder.
    KTL_ENV->path_my_pictures = env.home / "pictures";
    scan_both_sides(2);
    // Without this file the back side cannot be stored, and then the front must not stay in the
    // job either.
    std::filesystem::remove(pad->m.pad_list.at(1).info);
    answer_when_shown("TvkAsk", "Yes");
    for (int box = 0; box < 2; box++) // why it failed, and where it is
        answer_when_shown("TvkMsg", "Ok");
    answer_when_shown("TvkYesNo", "No");
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-job-load", std::string(m.job_file.value())), 0);
    EXPECT_EQ(w.pages(), "1");
    std::set<int> widths;
    const auto kept = dir_list(KTL_ENV->path_my_pictures);
    for (const std::string &picture : kept.value()) {
        int width = 0;
        // For a file that is not an image the width stays 0, which gets into the set and makes the
        // comparison fail.
        gdk_pixbuf_get_file_info((KTL_ENV->path_my_pictures + '/' + picture).c_str(), &width, nullptr);
        widths.insert(width);
    }
    EXPECT_EQ(widths, (std::set{102, 199}));
}

TEST_F(PadInMainWindow, ClosedWhileItsPagesAreCopiedItLeavesNoFolder) {
    scan_both_sides(2);
    const std::string folder = pad->m.scan_folders.at(0)->path();
    for (const pad_list_entry_t &page : pad->m.pad_list)
        std::filesystem::resize_file(page.image, 100'000'000); // for a copy that takes a while
    ktl::timer close;
    // Runs again from the main loop until a copy is under way, then destroys the window in the
    // middle of it and returns false to end the timer.
    close.start(0, [&] {
        const bool is_copying = tvk_img_mng_img_busy(m.img_mng);
        if (is_copying)
            gtk_widget_destroy(window);
        return !is_copying;
    });
    answer_when_shown("TvkYesNo", "No"); // about its settings
    click(window, "Save image to KTL");
    EXPECT_TRUE(pad->m.destroyed);
    EXPECT_EQ(w.pages(), "1 2 99");
    // The folder lives as long as the pad, which is still held here. It has to go with the last
    // reference.
    EXPECT_TRUE(std::filesystem::exists(folder));
    pad = {};
    settle();
    EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(PadInMainWindow, TheHotkeyButtonOpensItsOwnEditor) {
    click(window, "Edit hotkey file");
    bool over_the_pad = false;
    // Frees the list and not the windows in it, which belong to GTK.
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList *each = windows; each; each = each->next)
        over_the_pad |= cstr(G_OBJECT_TYPE_NAME(each->data)) == "TvkHotkeyDialog"
                        && gtk_window_get_transient_for(GTK_WINDOW(each->data)) == GTK_WINDOW(window);
    EXPECT_TRUE(over_the_pad);
}

} // namespace
