// The main window against a real simulated scanner.
#include "test-ktl/workstation.h"

#include "base/core/format.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "common/ktl_home.h"
#include "common/ktl_scanner_cfg.h"
#include "common/last_job.h"
#include "finalize/ticket.h"
#include "gui/img-mng/img_mng.h"
#include "gui/ktl/commands.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/main_thread.h"
#include "job/job_files.h"
#include "skv-client/parameters/skv_par.h"
#include "test-gui/gui_test.h"
#include "test-gui/list_rows.h"
#include "test-gui/screen.h"
#include "test-pages/capture_folder.h"
#include "test-support/run_tool.h"

#include <csignal>
#include <filesystem>
#include <gdk/gdkkeysyms.h>
#include <gmock/gmock.h>
#include <sys/wait.h>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

// The result of the signal's handler comes back unchanged. The tests expect 0 from a command that
// was carried out and 1 from one that was refused. No source widget is passed here, which matters
// for commands that answer differently to a menu, as the login test shows.
int send(cstr signal, cstr msg = nullptr) {
    return ktl_script_signal_send(signal, msg);
}

// Gives each test its own workstation under the test's home folder, with a job already open. Tests
// act through signals, real keys or the pointer, then compare w.pages(), the message boxes or the
// job file on disk. In the page lists a number is the sheet that was scanned and "_" is a
// placeholder.
class MainWindow : public gui_test {
protected:
    // The order matters: the station goes first because its window still uses the environment that
    // ktl_env_deinit() ends. After the reset the references w and m and the pointer ktl are
    // dangling. User management is switched off here because it is global state that would reach
    // the next test.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        modes_enable_user_management(false);
        gui_test::TearDown();
    }

    // A parameter that is absent reads as "none", so a comparison fails with a readable value
    // instead of an exception from value().
    std::string setting(cstr name) {
        return skv_par_get_par(tvk_settings_get(m.settingsWin).get(), name).value_or("none");
    }
    std::string title() { return gtk_window_get_title(GTK_WINDOW(w.window)); }
    // Reads the count from the job file on disk, not from the window, so it shows what was really
    // saved. It also works after the window is destroyed, because capture is a copy. The -1 is the
    // fallback for an absent entry and fails the comparisons made here.
    int stored_page_count() {
        return ktl_cfg_id_get_int(&ktl_cfg_open_read(capture + "/job/job")->item, "Job.ImageCount", -1);
    }
    // Loads the job from disk again, so what is shown afterwards is what was stored. A failed
    // ASSERT leaves just this helper, not the test that called it.
    void reopen() { ASSERT_EQ(send("signal-ktl-job-load", job), 0); }

    // Scans 1, 2 and 3, and puts the pointer where keys reach the window.
    void begin_with_three_pages() {
        for (int sheet : {1, 2, 3})
            w.scan(sheet);
        settle();
        xdotool(pointer_to(m.status, 5, 5));
    }
    // As long as it is on, a scan goes no further than its next step.
    void hold_scanner(bool on) { m.scanner->set_paused(on); }
    // No scan runs, and no hotkey program that could start one.
    bool is_quiet() {
        // Without this the flags could still be 0 because a key has not arrived yet, and the wait
        // would succeed before the scan had begun.
        settle(); // keys may be on their way
        return wait_until([] { return global_flags.flags == 0; });
    }

    // Members are initialised in the order of their declaration: w, ktl and m all refer into
    // station, so it has to stay first. job and capture are copies and stay usable once the job is
    // closed or the window is gone.
    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
    TvkKtl *ktl = w.ktl.get();
    decltype(TvkKtl::m) &m = ktl->m;
    const std::string job = m.job_file.value(), capture = m.job_capture_path.value();
};

TEST_F(MainWindow, ScansWithPointerAndKeys) {
    EXPECT_THAT(title(), testing::EndsWith(" - Jobname - book - Workspace 01 - Scanner " + w.scanner.host()));
    settle();
    real_click(find(m.ctrl, "Single scan"));
    ASSERT_TRUE(wait_until([&] { return w.page_count() == 1; }) && w.wait_for_scan_end());
    int sheet = 1;
    // The three keys add a page each, which the wait checks by count. alt+1 and F5 append sheets 2
    // and 3, then F7 puts sheet 4 before the current page 3, hence "1 2 4 3".
    for (const char *key : {"alt+1", "F5", "F7"}) {
        w.lay_on(++sheet);
        xdotool({"key", key});
        ASSERT_TRUE(wait_until([&] { return w.page_count() == sheet && !global_flags.flags; })) << key;
    }
    EXPECT_EQ(w.pages(), "1 2 4 3");
    // The requisition is the width the bar asks for, so this limits how narrow the window can
    // still be made.
    EXPECT_LE(m.ctrl->requisition.width, 1280);
    keep_screenshot(w.window, "main-window");
}

TEST_F(MainWindow, AHotkeyStopsABatchAndItsCatchSectionEndsTheInsertMode) {
    w.scan(1);
    for (const char *stop : {"signal-stop", "signal-batch-stop"}) {
        const int before = w.page_count();
        // The program switches insert mode on and starts a batch inside try. A stop makes it go on
        // in the catch section, which switches the mode off again. Seeing append mode afterwards
        // therefore proves that the catch section ran.
        signal_hotkey_execute_str(R"(try; signal "signal-img-mng-set-insert-mode" "on";
            signal "signal-ktl-batch-scan"; catch; signal "signal-img-mng-set-insert-mode" "off";)");
        // The stop is sent after a new page has come, so that it meets a batch that is really
        // running.
        ASSERT_TRUE(wait_until([&] { return w.page_count() > before; }));
        signal_hotkey_execute_str("signal \"" + std::string(stop) + "\";");
        ASSERT_TRUE(w.wait_for_scan_end()) << stop;
        // Waits instead of checking at once, since the catch section may still be running when the
        // scan has ended.
        EXPECT_TRUE(wait_until([&] { return tvk_img_mng_get_mode(m.img_mng) == IMG_MODE_APPEND; })) << stop;
    }
}

TEST_F(MainWindow, TheKeysOfTheManualEndABatchAndZoom) {
    settle();
    xdotool(pointer_to(m.status, 5, 5));
    w.start_batch(2);
    xdotool({"key", "alt+q"});
    ASSERT_TRUE(w.wait_for_scan_end());

    // The zoom is read from the text on screen. Both rounds begin at "100 %" through ctrl+0, so
    // ctrl+minus is tested from the original size and cannot pass by merely undoing ctrl+plus.
    auto shows_original_size = [&] { return visible_texts(m.img_mng).find("100 %") != std::string::npos; };
    for (const char *key : {"ctrl+plus", "ctrl+minus"}) {
        xdotool({"key", "ctrl+0"});
        ASSERT_TRUE(wait_until(shows_original_size));
        xdotool({"key", key});
        ASSERT_TRUE(wait_until([&] { return !shows_original_size(); })) << key;
    }
}

TEST_F(MainWindow, AKeyForThisPageIsRefusedDuringAScan) {
    begin_with_three_pages();
    std::string pages = "1 2 3";
    // F5 starts a scan, alt+Left moves to another page, and the key under test must then be
    // refused. So just the page of F5 is added in each round: "1 2 3 4", then 5, then 6. A key
    // carried out late would add or replace a page and break the list.
    for (int sheet = 4; const char *key : {"F6", "F7", "F8"}) {
        w.lay_on(sheet);
        // The scanner is held before the keys are sent, so the scan of F5 cannot end before the
        // last key arrives.
        hold_scanner(true);
        xdotool({"key", "F5", "alt+Left", key});
        EXPECT_TRUE(w.is_told("A scan is still running")) << key;
        hold_scanner(false);
        ASSERT_TRUE(is_quiet()) << key;
        EXPECT_EQ(w.pages(), pages += " " + std::to_string(sheet++)) << key;
    }
}

TEST_F(MainWindow, AKeyActsOnThePageThatWasCurrentWhenItWasPressed) {
    begin_with_three_pages();
    // Makes page 1 current. F8 must replace that page although alt+Right has moved on to page 2
    // before the scan delivers: the result is "4 2 3", where acting on the later page would give
    // "1 4 3".
    xdotool({"key", "alt+Home"});
    settle();
    w.lay_on(4);
    // After a moment without the main loop both keys come before all else that waits for it.
    xdotool({"key", "F8", "alt+Right"});
    // The sync waits until the X server has handled what was sent. The loop then hands the queued
    // events to GTK directly, without running timers, idle calls or posted work in between. The
    // caller owns an event from gdk_event_get() and has to free it.
    gdk_display_sync(gdk_display_get_default());
    while (GdkEvent *event = gdk_event_get()) {
        gtk_main_do_event(event);
        gdk_event_free(event);
    }
    ASSERT_TRUE(is_quiet());
    EXPECT_EQ(w.pages(), "4 2 3");
}

TEST_F(MainWindow, AKeyPressedDuringAScanIsStillRefusedWhenItComesLate) {
    // The work is posted so that it runs after the commit signal has returned. Its sleep blocks
    // the main loop, so the scan ends without the window having dealt with that when F8 is
    // pressed.
    ktl_script_signal_add(w.window, "signal-img-mng-commit", [] {
        ktl::post_to_main_thread([] {
            g_usleep(300'000); // the scan ends
            xdotool({"key", "shift", "shift", "F8"});
        });
    });
    settle();
    xdotool(pointer_to(m.status, 5, 5));
    w.scan(1);
    w.lay_on(2);
    ASSERT_TRUE(is_quiet());
    // Sheet 2 is on the scanner, so an accepted F8 would have replaced the page and given "2".
    EXPECT_EQ(w.pages(), "1");
}

TEST_F(MainWindow, AScanTypedAheadReplacesNoPage) {
    begin_with_three_pages();
    send("signal-img-mng-toggle-replace-mode", "on");
    w.lay_on(4);
    hold_scanner(true);
    // The first F5 replaces page 3 with sheet 4. The second was typed while that scan was held and
    // would replace the new page at once, so it is dropped with a message. The list is then "1 2
    // 4".
    xdotool({"key", "F5", "F5"});
    settle();
    hold_scanner(false);
    EXPECT_TRUE(w.is_told("Not scanned"));
    ASSERT_TRUE(is_quiet());
    send("signal-img-mng-toggle-replace-mode", "off");
    // Outside replace mode typing ahead costs no page, so both scans are carried out. Sheet 4
    // still lies on the scanner and is appended twice, which gives "1 2 4 4 4".
    xdotool({"key", "F5", "F5"});
    ASSERT_TRUE(is_quiet());
    EXPECT_EQ(w.pages(), "1 2 4 4 4");
}

TEST_F(MainWindow, AltQAlsoDropsAScanTypedAheadAndWorksInFullScreen) {
    begin_with_three_pages();
    // The first round tests the dropping of a waiting F5, the second tests that alt+q arrives
    // while the window is in full screen.
    for (const bool full_screen : {false, true}) {
        w.start_batch(1);
        if (full_screen) {
            send("signal-img-mng-fullscreen");
            settle();
        }
        hold_scanner(true);
        if (!full_screen) {
            xdotool({"key", "F5"});
            EXPECT_TRUE(wait_until(signal_hotkey_running));
        }
        xdotool({"key", "alt+q"});
        // Checked while the scanner is still held: the waiting program must end because of alt+q,
        // not because the scan before it has finished.
        EXPECT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        hold_scanner(false);
        EXPECT_TRUE(w.wait_for_scan_end());
    }
    xdotool({"key", "Escape"});
}

TEST_F(MainWindow, AButtonOfALongerProgramLetsThePageBeforeItFinish) {
    begin_with_three_pages();
    // Two commands make this a program and not a single command. The second one starts a scan,
    // which has to wait for the scan that F5 has already begun.
    hotkey_set_key(*m.hotkey, GDK_KEY_F11, 0, "setting dpi:200; ctrl scan single;", "Fine", nullptr);
    m.key_box = init_hotkey_box(m.key_hbox, m.key_box.get(), *m.hotkey);
    gtk_widget_show_all(m.key_box.get());
    hold_scanner(true);
    w.lay_on(4);
    xdotool({"key", "F5"});
    // The click has to come while the scan of F5 is active, otherwise there would be no page to
    // wait for.
    ASSERT_TRUE(wait_until([] { return global_flags.flags & GLOBAL_SCAN_KTL; }));
    ktl::timer release; // when the program has asked for the end of the scan
    release.start(300, [this] {
        hold_scanner(false);
        return false;
    });
    click(m.key_box.get(), "F11  Fine");
    EXPECT_TRUE(is_quiet());
    // Sheet 4 appears twice: once from F5, which was allowed to finish, and once from the
    // program's own scan.
    EXPECT_EQ(w.pages(), "1 2 3 4 4");
}

TEST_F(MainWindow, ReplaceModeAppendsToAJobThatHasBecomeEmpty) {
    w.scan(1);
    send("signal-img-mng-toggle-replace-mode", "on");
    // With its one page deleted the job has nothing to replace, so sheet 2 is appended. Sheet 3
    // then replaces it, which shows that replace mode was still on.
    ASSERT_TRUE(tvk_img_mng_del(m.img_mng, false));
    w.scan(2);
    EXPECT_EQ(w.pages(), "2");
    w.scan(3);
    EXPECT_EQ(w.pages(), "3");
}

TEST_F(MainWindow, AppendingAPlaceholderInReplaceModeCostsNoPage) {
    w.scan(1);
    send("signal-img-mng-toggle-replace-mode", "on");
    // The placeholder is appended behind page 1 and becomes current, giving "1 _". Sheet 2 then
    // replaces the placeholder. Had the placeholder itself replaced a page, the result would be
    // "2".
    EXPECT_EQ(send("signal-img-mng-append-placeholder"), 0);
    w.scan(2); // the mode is still on
    EXPECT_EQ(w.pages(), "1 2");
}

TEST_F(MainWindow, ACommandThatCanDoNothingSaysWhy) {
    w.scan(1);
    // Finalizing closes the job and keeps it as the last one. The commands below therefore find no
    // open job, and the last job cannot be loaded either.
    send("signal-ktl-finalize");
    auto says = [&](cstr signal) {
        send(signal);
        return visible_texts(m.status);
    };
    EXPECT_THAT(says("signal-ktl-job-load-last"), HasSubstr("being finalized"));
    // Clearing the entry gives the same command a different reason to refuse.
    ktl::set_last_job(ktl::last_opened, "");
    EXPECT_THAT(says("signal-ktl-job-load-last"), HasSubstr("no last job"));
    EXPECT_THAT(says("signal-img-mng-import-images"), HasSubstr("no job loaded"));
    EXPECT_THAT(says("signal-ktl-import-previous-templates"), HasSubstr("no earlier templates"));
    for (const char *signal : {"signal-ktl-login", "signal-ktl-logout"}) {
        send(signal); // as at the start, where no box must wait
        // The answer is arranged after the first send, so a box that came up there would find
        // nobody to close it. It has to be arranged before the second, because the text is read as
        // soon as that send returns. The second send names a menu as its source, and that brings
        // up the box.
        const auto said = answer_when_shown("TvkMsg", "Ok");
        ktl_script_signal_send(signal, nullptr, {.src = m.menuBox});
        EXPECT_THAT(*said, HasSubstr("User Management is disabled")) << signal;
    }
}

TEST_F(MainWindow, AShutdownOfAScannerThatIsGoneNamesTheCause) {
    ::kill(w.scanner.pid(), SIGKILL);
    // The wait makes sure that the process has ended before the shutdown is sent. WNOWAIT leaves
    // the child to be reaped later by whoever started it.
    siginfo_t ended{};
    ::waitid(P_PID, id_t(w.scanner.pid()), &ended, WEXITED | WNOWAIT);
    send("signal-scanner-shutdown");
    EXPECT_TRUE(w.is_told("Network connection failed"));
}

TEST_F(MainWindow, ASidebarInItsOwnWindowStaysAboveTheMainOneAndPassesKeysOn) {
    // The property is read when the view is loaded, so it has to be set before the signal.
    global_prop.sidebar_in_ktl = 0;
    send("signal-ktl-load-user-view");
    ASSERT_TRUE(GTK_IS_WINDOW(m.script_widget.get()));
    EXPECT_EQ(gtk_window_get_transient_for(GTK_WINDOW(m.script_widget.get())), GTK_WINDOW(w.window));
    settle();
    real_click(find(m.script_widget.get(), "Append placeholder"));
    ASSERT_TRUE(wait_until([&] { return w.page_count() == 1; }));
    // The pointer is still in the sidebar's window after the click, so this F5 has to be passed on
    // to the main window to start a scan.
    xdotool({"key", "F5"});
    ASSERT_TRUE(wait_until([&] { return w.page_count() == 2 && !global_flags.flags; }));
    EXPECT_EQ(w.pages(), "_ 1");
}

TEST_F(MainWindow, EachKindOfScanPlacesItsPageAndLeavesTheModeAsItWas) {
    // Each row continues from the list of the row before. The sheet number rises with each row,
    // even where nothing is scanned, so the last row adds 13. Single scans after a replace or an
    // insert go to the end again, which shows that neither mode stayed on. Positions count from 1:
    // "pos=2" selects sheet 5 in "3 5 4", which then becomes a placeholder.
    const struct {
        const char *signal, *msg, *pages;
    } steps[] = {{"signal-ktl-replace-scan", nullptr, ""}, // nothing to replace
                 {"signal-ktl-single-scan", nullptr, "2"},
                 {"signal-ktl-replace-scan", nullptr, "3"},
                 {"signal-ktl-single-scan", nullptr, "3 4"},
                 {"signal-ktl-insert-scan", nullptr, "3 5 4"},
                 {"signal-ktl-single-scan-with-placeholder", "BEFORE", "3 5 4 _ 6"},
                 {"signal-ktl-single-scan-with-placeholder", nullptr, "3 5 4 _ 6 7 _"},
                 {"signal-ktl-scan-into-first-placeholder", nullptr, "3 5 4 8 6 7 _"},
                 {"signal-img-mng-insert-placeholder", nullptr, "3 5 4 _ 8 6 7 _"},
                 {"signal-img-mng-goto-image", "pos=2", "3 5 4 _ 8 6 7 _"},
                 {"signal-img-mng-replace-with-placeholder", nullptr, "3 _ 4 _ 8 6 7 _"},
                 {"signal-img-mng-append-placeholder", nullptr, "3 _ 4 _ 8 6 7 _ _"},
                 {"signal-ktl-single-scan", nullptr, "3 _ 4 _ 8 6 7 _ _ 13"}};
    int sheet = 0;
    for (const auto &step : steps) {
        w.scan(++sheet, step.signal, step.msg);
        ASSERT_EQ(w.pages(), step.pages) << sheet << ": " << step.signal;
    }
}

TEST_F(MainWindow, AScanWithoutAPlaceholderToFillChangesNothing) {
    w.scan(1);
    const auto said = answer_when_shown("TvkMsg", "Ok");
    // The refused command returns 1. The scan after it must append as usual, so the search for a
    // placeholder may not leave a changed mode behind.
    EXPECT_EQ(send("signal-ktl-scan-into-first-placeholder"), 1);
    EXPECT_THAT(*said, HasSubstr("No placeholder present"));
    w.scan(2);
    EXPECT_EQ(w.pages(), "1 2");
}

TEST_F(MainWindow, ASecondStartLeavesTheRunningScanAlone) {
    w.scan(1);
    w.lay_on(2);
    // Sent directly because w.scan() would wait for the end, and the second start has to meet a
    // running scan.
    send("signal-ktl-single-scan");
    const auto said = answer_when_shown("TvkMsg", "Ok");
    send("signal-ktl-replace-scan");
    EXPECT_THAT(*said, HasSubstr("Scan active"));
    ASSERT_TRUE(w.wait_for_scan_end());
    // Sheet 2 is appended as the first command wanted. Had the second command changed the running
    // scan, it would have replaced page 1 and left "2".
    EXPECT_EQ(w.pages(), "1 2");
}

TEST_F(MainWindow, ASheetWithoutItsBackCostsNoPageAndMustBeScannedAgain) {
    w.scan(1);
    // A duplex sheet consists of two pages, and one without its back is not accepted at all. Even
    // the replace scan has to leave page 1 in place, so the list stays "1" for all three commands.
    send("signal-script-settings-set", "duplex:on");
    for (const char *signal :
         {"signal-ktl-single-scan", "signal-ktl-insert-scan", "signal-ktl-replace-scan"}) {
        const auto said = answer_when_shown("TvkMsg", "Ok"); // the scanner has no back
        w.scan(2, signal);
        EXPECT_THAT(*said, HasSubstr("\nThis sheet must be scanned again")) << signal;
        EXPECT_TRUE(w.is_told("Ready. This sheet must be scanned again")) << signal;
        EXPECT_EQ(w.pages(), "1") << signal;
    }
    // The current front pictures, those of sheet 2, become the back that the scanner delivers from
    // now on. Laying on sheet 3 changes the front alone, so the replace scan puts 3 and 2 in the
    // place of page 1.
    for (const std::string kind : {"image", "preview"})
        std::filesystem::copy_file(w.scanner.folder() / (kind + ".jpg"),
                                   w.scanner.folder() / (kind + ".back.jpg"));
    w.scan(3, "signal-ktl-replace-scan");
    EXPECT_EQ(w.pages(), "3 2");
}

TEST_F(MainWindow, AFullJobStillTakesAnotherScanOfAPage) {
    const std::string file = ktl_gen_num_script_path(capture).value();
    std::string script = read_file(file);
    // The limit goes in front of a known line of the job's script. If that line is not found,
    // insert() throws for the position npos, so the test cannot go on without its limit. The job
    // is reopened for the script to take effect.
    write_file(file, script.insert(script.find("  if strlen(xmp_title)"), "max_images = 2;"));
    reopen();
    w.scan(1);
    // One page of two is taken, and a duplex sheet needs two more, so the scan is refused. A
    // single-sided sheet 3 still fits and gives "1 3". The job is then full, but a replacement
    // adds nothing, so sheet 4 can take the place of 3.
    send("signal-script-settings-set", "duplex:on");
    const auto said =
        answer_when_shown("TvkMsg", "Ok"); // before the scan: one page of two would find no room
    w.scan(2);
    EXPECT_THAT(*said, HasSubstr("Max images reached"));
    send("signal-script-settings-set", "duplex:off");
    w.scan(3);
    w.scan(4, "signal-ktl-replace-scan");
    EXPECT_EQ(w.pages(), "1 4");
}

TEST_F(MainWindow, RescanModeStartsNoBatchOfOneSheet) {
    w.scan(1);
    send("signal-ktl-toggle-rescan", "on");
    for (const char *signal : {"signal-ktl-batch-scan", "signal-ktl-batch-scan-with-placeholder"}) {
        send(signal);
        // The check follows directly on the command, with no wait in which a batch could start and
        // end unnoticed.
        ASSERT_FALSE(m.scanner->is_running()) << signal;
    }
    w.scan(1);
    EXPECT_EQ(w.pages(), "1 1");
}

TEST_F(MainWindow, AnotherJobInTheMiddleOfABatchGetsNothingOfIt) {
    // Creating the other job also opens it, so the fixture's job has to be opened again before the
    // batch.
    const std::string other = w.new_job();
    reopen();
    // Without delays the sheets follow one another directly, so a page is likely to be on its way
    // when the job changes. Set after reopen() so that opening the job cannot change the values
    // again.
    m.batch_delay = m.batch_start_delay = 0;
    w.start_batch(3);
    const int shown = w.page_count();
    ASSERT_EQ(send("signal-ktl-job-load", other), 0);
    // Checked without waiting: the load must have ended the batch before it returns.
    EXPECT_EQ(global_flags.flags, 0u);
    // The job may hold more than was shown, because a page on its way at the change still belongs
    // to it. It must not turn up in the other job, where sheet 7 has to be the first page.
    EXPECT_GE(stored_page_count(), shown);
    w.scan(7);
    EXPECT_EQ(w.pages(), "7");
    reopen();
    EXPECT_EQ(w.page_count(), stored_page_count());
}

TEST_F(MainWindow, DestroyingTheWindowEndsAPausedBatchAndSavesTheJob) {
    w.start_batch(2);
    // A paused batch makes no progress by itself, so the destruction has to end it without waiting
    // for another page.
    send("signal-ktl-scan-pause", "1");
    gtk_widget_destroy(GTK_WIDGET(ktl));
    EXPECT_EQ(global_flags.flags, 0u);
    EXPECT_GE(stored_page_count(), 2);
}

TEST_F(MainWindow, AnExitEndsABatchThatWaitsForItsErrorToBeConfirmed) {
    w.start_batch(2);
    // The exit is sent from inside the error box, while the batch is still waiting for the answer.
    // The handler has to be in place before the scanner is killed, since that is what brings up
    // the box.
    when_shown("TvkMsg", [](GtkWidget *) { send("signal-exit"); });
    ::kill(w.scanner.pid(), SIGKILL);
    ASSERT_TRUE(wait_until([&] { return m.destroyed; }));
    EXPECT_GE(stored_page_count(), 2);
}

TEST_F(MainWindow, APageThatCannotBeStoredEndsTheBatchWithAnError) {
    // Each entry causes a mishap and returns a guard that ends it when it is destroyed. A
    // shared_ptr calls its deleter even when it holds a null pointer, so the second entry needs no
    // object. Its deleter first removes a capture folder that may have been created meanwhile,
    // because that would be in the way of the rename.
    const std::function<std::shared_ptr<void>()> mishaps[] = {
        [] { return std::make_shared<full_disk>(600); },
        [this] {
            std::filesystem::rename(capture, capture + "-away");
            return std::shared_ptr<void>(nullptr, [this](void *) {
                std::filesystem::remove_all(capture);
                std::filesystem::rename(capture + "-away", capture);
            });
        }};
    for (const auto &mishap : mishaps) {
        w.start_batch(2);
        {
            const auto said = answer_when_shown("TvkMsg", "Ok");
            // Declared after said, so it is destroyed first. It has to live until the scan has
            // ended, and it must be gone before the job is reopened below.
            const auto lasting = mishap();
            ASSERT_TRUE(wait_until([&] { return !said->empty(); }) && w.wait_for_scan_end());
        }
        // The pages shown after the error are compared with those read from disk, so a page that
        // could not be stored may not remain visible.
        const std::string shown = w.pages();
        reopen();
        m.batch_delay = m.batch_start_delay = 0;
        EXPECT_EQ(w.pages(), shown);
    }
}

TEST_F(MainWindow, NoPageIsStoredBehindOneThatWasLost) {
    int pages = 0;
    // The handler reports a failure, a result other than 0, for the third page and for no other.
    // The batch has to stop there with two pages, and sheet 7 must then follow directly behind
    // them, since the count is past three.
    ktl_script_signal_add(w.window, "signal-img-mng-new-image", [&pages] { return int(++pages == 3); });
    const auto said = answer_when_shown("TvkMsg", "Ok");
    send("signal-ktl-batch-scan");
    ASSERT_TRUE(wait_until([&] { return !said->empty(); }) && w.wait_for_scan_end());
    EXPECT_EQ(w.page_count(), 2);
    EXPECT_FALSE(std::filesystem::exists(capture + "/tmp/ktl-00003.image"));
    w.scan(7);
    EXPECT_EQ(w.pages(), "1 1 7");
}

TEST_F(MainWindow, APageOnItsWayIsInTheJobWhenThatCloses) {
    send("signal-ktl-batch-scan");
    // Without the main loop the first page cannot arrive, and the second scan shows that it is complete.
    for (const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1); w.scans() < 2;) {
        ASSERT_LT(std::chrono::steady_clock::now(), limit);
        g_usleep(5000);
    }
    // Proves that the first page was still on its way when the exit was sent. Waiting with
    // wait_until() would run the main loop and let the page in too early.
    ASSERT_EQ(w.page_count(), 0);
    send("signal-exit");
    EXPECT_GE(stored_page_count(), 1);
}

TEST_F(MainWindow, ABatchEndsWithTheLastPageThatTheJobMayHold) {
    const std::string file = ktl_gen_num_script_path(capture).value();
    std::string script = read_file(file);
    write_file(file, script.insert(script.find("  if strlen(xmp_title)"), "max_images = 3;"));
    reopen();
    m.batch_delay = m.batch_start_delay = 0;
    const auto said = answer_when_shown("TvkMsg", "Ok");
    send("signal-ktl-batch-scan");
    // The batch goes on until the limit stops it, so the box is the sign that the limit was
    // reached. The count must then be exactly three.
    ASSERT_TRUE(wait_until([&] { return !said->empty(); }) && w.wait_for_scan_end());
    EXPECT_EQ(w.page_count(), 3);
}

TEST_F(MainWindow, SettingsOutlastAViewerAndDoNotReachAnotherJob) {
    send("signal-script-settings-set", "dpi:600");
    m.scan_cb.tool_par_front = "areas";
    send("signal-ktl-toggle-rescan", "on");
    // The new job must start without the areas and the rescan mode of the first. It gets its own
    // dpi, so that a mix-up of the two jobs would show up as 200 further down.
    w.new_job();
    EXPECT_FALSE(m.scan_cb.tool_par_front || m.scan_cb.rescan);
    send("signal-script-settings-set", "dpi:200");

    // Opens the first job without the right to scan. A scan there adds no page, and the settings
    // of the job have to survive this visit for the next opening.
    ASSERT_EQ(tvk_ktl_open_job(ktl, job, KTL_MODE_VIEWER), 0);
    EXPECT_EQ(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_VIEWER);
    EXPECT_THAT(title(), testing::StartsWith("Viewer - Job - "));
    w.scan(1);
    EXPECT_EQ(w.pages(), "");

    reopen();
    EXPECT_EQ(setting("dpi"), "600");
    EXPECT_EQ(m.scan_cb.tool_par_front, "areas");
}

TEST_F(MainWindow, ArrowKeysOnAPageChangeNoSetting) {
    w.scan(1);
    const std::string before = tvk_settings_get_par_str(m.settingsWin).value();
    const GtkAllocation &place = m.img_mng->allocation;
    // Clicks at seven places across half the height, from one eighth of the width to seven
    // eighths: for 800 pixels at 100, 200 and so on to 700. Whatever is hit there, the arrow keys
    // may not reach a field of the settings.
    for (int part = 1; part < 8; part++) {
        std::vector<std::string> words = pointer_to(m.img_mng, place.width * part / 8, place.height / 2);
        for (const char *word : {"click", "1", "key", "--delay", "30", "Up", "Up", "Up", "Up"})
            words.push_back(word);
        xdotool(words);
        settle();
        EXPECT_EQ(tvk_settings_get_par_str(m.settingsWin), before) << part;
    }
}

TEST_F(MainWindow, ALockedSettingStaysWithItsJob) {
    // Two jobs with different values: the other one gets 600, the fixture's job 300. The lock is
    // then set in the fixture's job.
    const std::string other = w.new_job();
    send("signal-script-settings-set", "dpi:600");
    reopen();
    send("signal-script-settings-set", "dpi:300");
    bool locked = false;
    // The handler works in the settings window once that appears. The flag tells the test that the
    // lock was really clicked, otherwise the checks below would say nothing.
    when_shown(ktl_cfg_build_name_with_toplevel(m.settingsWin, {"TvkParBoxTop"}), [&](GtkWidget *window) {
        click(window, "All settings");
        click(find(window, "row-dpi"), "Lock setting");
        locked = true;
    });
    send("signal-ktl-settings");
    ASSERT_TRUE(wait_until([&] { return locked; }));
    // The lock must not follow into other jobs: the other one still has 600, and a new one accepts
    // 400. Back in the first job the same change to 400 is refused and 300 stays.
    ASSERT_EQ(tvk_ktl_open_job(ktl, other, KTL_MODE_SCAN), 0);
    EXPECT_EQ(setting("dpi"), "600");
    w.new_job();
    send("signal-script-settings-set", "dpi:400");
    EXPECT_EQ(setting("dpi"), "400");
    reopen();
    send("signal-script-settings-set", "dpi:400");
    EXPECT_EQ(setting("dpi"), "300");
}

TEST_F(MainWindow, KeepsSettingsAsDefaultUnderANameAndInATemplate) {
    // Pairs of a way to keep the settings and the way to get them back. The last pair has no
    // explicit saving: a scanned page keeps the settings it was made with.
    const std::pair<std::function<void()>, std::function<void()>> ways[] = {
        {[] { send("signal-ktl-save-as-default-settings"); }, [] { send("signal-ktl-default-settings"); }},
        {[] { send("signal-save-settings", "name=maps"); },
         [] { send("signal-restore-settings", "name=maps"); }},
        {[&] { EXPECT_EQ(tvk_ktl_save_settings(ktl, true), 0); },
         [] { send("signal-ktl-restore-template-settings"); }},
        {[&] { w.scan(1); }, [] { send("signal-ktl-restore-image-settings"); }}};
    for (const auto &[keep, restore] : ways) {
        send("signal-script-settings-set", "dpi:400");
        keep();
        // The value is changed to 200 and saved with the job, so the 400 at the end can come just
        // from the place where keep() put it.
        send("signal-script-settings-set", "dpi:200");
        ASSERT_EQ(tvk_ktl_save_settings(ktl, false), 0);
        restore();
        EXPECT_EQ(setting("dpi"), "400");
    }
}

TEST_F(MainWindow, AnUnreachableScannerLeavesAViewerAndTheSettings) {
    send("signal-script-settings-set", "dpi:600");
    when_shown("TvkSkvConnect", [](GtkWidget *dialog) { // it may still be trying
        EXPECT_TRUE(wait_until([dialog] { return find(dialog, "Close"); }));
        click(dialog, "Close");
    });
    // Runs while the change of scanner is still in progress. Loading a job from inside the box is
    // refused with 1, because the window is between two states.
    when_shown("TvkMsg", [&](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), HasSubstr("viewer modus"));
        EXPECT_EQ(send("signal-ktl-job-load", job), 1); // the job is changing
        click(box, "Ok");
    });
    // A free port has nobody listening, so the connection fails. The two handlers above have to be
    // set first, as the dialogs come up during this command.
    send("signal-ktl-scanner-select", "ScannerAddress=127.0.0.1:" + std::to_string(free_port()));
    EXPECT_EQ(m.mode, KTL_MODE_VIEWER);
    send("signal-ktl-scanner-select", "connect=yes&ScannerAddress=" + w.scanner.host());
    EXPECT_EQ(setting("dpi"), "600");
}

TEST_F(MainWindow, AFailedOpenLeavesNoJobAndAnExitWaitsForIt) {
    w.scan(1);
    tvk_ktl_close_job(ktl);
    // Removed after the job is closed, so that closing works normally and the next opening fails.
    std::filesystem::remove(capture + "/job/job-dir-info");
    when_shown("TvkMsg", [&](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), HasSubstr("ERROR: Read job dir info file"));
        // The exit arrives while the opening still waits for this box. Destroying the window now
        // would take it away from under the running open, so the exit has to be put off until that
        // has returned.
        send("signal-exit");
        EXPECT_FALSE(m.destroyed);
        click(box, "Ok");
    });
    EXPECT_EQ(send("signal-ktl-job-load", job), 1);
    EXPECT_FALSE(m.job_file);
    EXPECT_TRUE(wait_until([&] { return m.destroyed; }));
    // The failed opening must leave the stored page of the job untouched.
    EXPECT_EQ(stored_page_count(), 1);
}

TEST_F(MainWindow, ANoToTheExitKeepsTheJobOpen) {
    answer_when_shown("TvkYesNo", "No");
    send("signal-ktl-exit");
    EXPECT_EQ(m.job_file, job);
    answer_when_shown("TvkYesNo", "Yes");
    // The same command goes through once the answer is Yes, so the earlier No has left nothing
    // behind that blocks an exit.
    send("signal-ktl-exit");
    EXPECT_TRUE(m.destroyed && global_prop.ktl_exit);
}

TEST_F(MainWindow, AnExitSaysWhatItCouldNotSave) {
    send("signal-script-settings-set", "dpi:600");
    // The setting is changed before the disk is full, so there is something that the exit has to
    // save. The failure is reported but does not keep the program open.
    const full_disk full(0);
    answer_when_shown("TvkYesNo", "Yes");
    const auto said = answer_when_shown("TvkMsg", "Ok");
    send("signal-ktl-exit");
    EXPECT_THAT(*said, HasSubstr("Possible disk full"));
    EXPECT_TRUE(m.destroyed && global_prop.ktl_exit);
}

TEST_F(MainWindow, AJobInTheQueueDoesNotOpen) {
    w.scan(1);
    send("signal-ktl-finalize");
    EXPECT_TRUE(finalize_active(ktl_job_split_job_id(job)));
    EXPECT_EQ(send("signal-ktl-job-load", job), 1);
    send("signal-ktl-job-load-last");
    // The bare title shows that neither way of loading has opened a job.
    EXPECT_EQ(title(), "Ketterly");
}

TEST_F(MainWindow, WithoutAMarkedPageTheJobStaysOpen) {
    w.scan(1);
    for (const char *signal : {"signal-ktl-finalize-marked", "signal-ktl-finalize-marked-normal"}) {
        const auto said = answer_when_shown("TvkMsg", "Ok");
        send(signal);
        EXPECT_THAT(*said, HasSubstr("No marked image present"));
        // The refusal has to come before the job is closed. Once the pages are marked, the same
        // command puts the job into the queue.
        EXPECT_EQ(m.job_file, job);
    }
    send("signal-img-mng-mark-all-images");
    send("signal-ktl-finalize-marked");
    EXPECT_TRUE(finalize_active(ktl_job_split_job_id(job)));
}

TEST_F(MainWindow, TheChosenDialogFollowsAFinalize) {
    ktl_env_cfg_set_int(nullptr, "KtlProperties.AfterFinalizeDialog", 5);
    w.scan(1);
    const auto browser = answer_when_shown("TvkJobBrowser", "Close");
    send("signal-ktl-finalize");
    // The bar is locked between the finalizing and the chosen dialog, so no scan can be started
    // without a job. It is usable again once the dialog has been answered.
    EXPECT_FALSE(gtk_widget_is_sensitive(m.ctrl));
    ASSERT_TRUE(wait_until([&] { return !browser->empty(); }));
    EXPECT_TRUE(gtk_widget_is_sensitive(m.ctrl));
}

TEST_F(MainWindow, AShutdownOfTheScannerFirstEndsTheBatchAndSavesTheJob) {
    w.start_batch(2);
    EXPECT_EQ(send("signal-scanner-shutdown"), 0);
    EXPECT_FALSE(m.job_file);
    EXPECT_GE(stored_page_count(), 2);
    EXPECT_TRUE(wait_until([&] {
        // WNOHANG makes this a poll. waitid() returns 0 while the process is still running and
        // leaves si_pid at 0, which is why the structure is zeroed first. A set si_pid means that
        // it has ended, and an error means that it has already been reaped.
        siginfo_t ended{};
        return ::waitid(P_PID, id_t(w.scanner.pid()), &ended, WEXITED | WNOHANG | WNOWAIT) != 0
               || ended.si_pid;
    }));
}

TEST_F(MainWindow, ADeclinedDeletionOpensTheJobAgain) {
    // Closing the box without an answer has to count as a No.
    when_shown("TvkYesNo", [](GtkWidget *box) { close_window(box); });
    send("signal-ktl-job-delete");
    EXPECT_EQ(m.job_file, job);
}

TEST_F(MainWindow, CommandsFromOutsideNeedTheirRightAndPlainNames) {
    const std::string scanner = ktl::main_window::current_scanner_id();
    // Path separators of both kinds and a leading ".." are refused, since these values have to be
    // plain names and not paths.
    for (const char *msg : {"ScannerId=../x", "ScannerAddress=a/b", "ScannerId=a\\b", "ScannerId=..x"})
        EXPECT_EQ(send("signal-ktl-scanner-select", msg), 1) << msg;
    EXPECT_EQ(send("signal-ktl-job-create-with-template", "template=../job-templates/book&debug=1"), 1);
    // From here on a plain name is sent, so a refusal comes from the missing right and not from
    // the text of the message. Nothing may have changed afterwards, neither the scanner nor the
    // open job.
    modes_enable_user_management(true);
    modes_set_enable_modes(true); // and nobody is logged in
    for (const char *signal :
         {"signal-ktl-job-delete", "signal-ktl-finalize-merge", "signal-ktl-scanner-select"})
        EXPECT_EQ(send(signal, "ScannerId=other"), 1) << signal;
    EXPECT_EQ(ktl::main_window::current_scanner_id(), scanner);
    EXPECT_EQ(m.job_file, job);
}

TEST_F(MainWindow, AOneShotDelayCountsOnce) {
    // The variable holds for the next scan alone: the first one waits 3, the second is back at 0.
    send("signal-set-variable", "image_delay=3");
    w.scan(1);
    EXPECT_EQ(m.scanner->engine()->image_wait, 3);
    w.scan(2);
    EXPECT_EQ(m.scanner->engine()->image_wait, 0);
}

TEST_F(MainWindow, ATurnedPageKeepsTheNameOfItsDeliveredFile) {
    w.scan(1);
    const std::string name = "book-0001.jpg";
    // Looks for text in the page view. The size is written with the sign "×", not with the letter
    // x. Turning the page swaps 101 × 140 to 140 × 101, which tells the test that the turn is done
    // before it checks the name.
    auto shows = [&](const char *text) { return visible_texts(m.img_mng).find(text) != std::string::npos; };
    EXPECT_TRUE(wait_until([&] { return shows("101 × 140") && shows(name.c_str()); }));
    xdotool(pointer_to(m.status, 5, 5));
    xdotool({"key", "alt+shift+Right"});
    ASSERT_TRUE(wait_until([&] { return shows("140 × 101"); }));
    EXPECT_TRUE(shows(name.c_str())) << visible_texts(m.img_mng);
}

TEST_F(MainWindow, SavesThePageAsAFile) {
    w.scan(1);
    // The chosen name has no extension, and the file is expected as "page.jpg". It must equal the
    // scanner's picture byte for byte, so the page is copied and not encoded again.
    choose_when_asked(env.home / "page");
    send("signal-img-mng-save");
    EXPECT_EQ(read_file(env.home / "page.jpg"), read_file(w.scanner.folder() / "image.jpg"));
}

TEST_F(MainWindow, PropertiesAreStoredByOkOnly) {
    // "Default" changes the value from 5 to 1 in the dialog. After Cancel the stored 5 must still
    // be there, after Ok the 1 must be.
    for (const bool ok : {false, true}) {
        ktl_env_cfg_set_int(nullptr, "KtlProperties.KtlStartup", 5);
        when_shown("TvkKtlProp", [ok](GtkWidget *dialog) {
            keep_screenshot(dialog, "properties");
            click(dialog, "Default");
            click(dialog, ok ? "Ok" : "Cancel");
        });
        send("signal-ktl-properties");
        EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "KtlProperties.KtlStartup", 0), ok ? 1 : 5);
    }
}

TEST_F(MainWindow, AViewsToolbarTakesThePlaceOfTheBarsButNotOfATestScript) {
    const std::string view = KTL_ENV->path_view_custom + "/own";
    std::filesystem::create_directories(view + "/scripte");
    write_file(view + "/scripte/ktl-toolbar.ktl-scr",
               R"(item hbox "ktl-toolbar" { item button { label = "Own"; }
                   item toggle_button { label = "Inserts"; signal = "signal-img-mng-toggle-insert-mode"; } })");
    write_file(view + "/job", "version=0\ngroup KTL {\n string Name \"Reading room\"\n}\n");
    write_file(env.home / "side", R"(item frame_top "script-sidebar" { item label { label = "Side"; } })");
    tvk_ktl_set_test_script(ktl, env.home / "side");
    const GtkWidget *side = m.script_widget.get();
    // The sidebar of the test script must survive loading a view as the very same widget, so the
    // pointers are compared.
    send("signal-ktl-load-user-view");
    EXPECT_TRUE(side && side == m.script_widget.get());

    // Switched on before the view's toolbar exists, so the new toggle button has to take over the
    // current state when it is built.
    send("signal-img-mng-set-insert-mode", "on");
    when_shown("TvkViewBrowser", [](GtkWidget *browser) {
        select_row(browser, "Reading room");
        click(browser, "Select");
    });
    send("signal-ktl-select-user-view");
    EXPECT_TRUE(gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(w.window, "Inserts")))); // it is still on
    EXPECT_TRUE(find(w.window, "Own"));
    EXPECT_FALSE(find(m.ctrl, "Single scan") || m.script_widget);
}

TEST_F(MainWindow, AFaultyScriptOfAViewLeavesTheInstalledMenuAndBars) {
    const std::string scripts = KTL_ENV->path_view_custom + "/own/scripte";
    std::filesystem::create_directories(scripts);
    ktl_env_choose_view("own");
    // Three kinds of error: a script that breaks off, an unknown item, and a well-formed script
    // whose box has the wrong name. The last has no %s, so its text is the same for both parts. In
    // each case the installed menu and bar have to appear instead.
    for (const char *fault : {"item hbox \"%s\" { item", "item hbox \"%s\" { item no_such_thing { } }",
                              "item hbox \"another\" { }"})
        for (const char *part : {"ktl-menu", "ktl-toolbar"}) {
            SCOPED_TRACE(ktl::format(fault, part));
            write_file(scripts + "/" + part + ".ktl-scr", ktl::format(fault, part));
            const auto said = answer_when_shown("TvkMsg", "Ok");
            send("signal-ktl-load-user-view");
            EXPECT_TRUE(find(m.menuBox, "Tools") && find(m.ctrl, "Single scan"));
            // The box may come after the command has returned, so its text is awaited and not read
            // at once.
            EXPECT_TRUE(wait_until([&] { return !said->empty(); }));
            EXPECT_THAT(*said, HasSubstr("What is installed is shown"));
            // Removed so that the next round has just one bad script and its message cannot come
            // from this one.
            std::filesystem::remove(scripts + "/" + part + ".ktl-scr");
        }
}

class OldVirtualRescan : public gui_test {
protected:
    // Runs before the tests create their workstation, which has to find the property and the
    // scanner entry in place. The service is a member and thus already constructed here, so its
    // port is known. ASSERT cannot be used in a constructor, hence EXPECT.
    OldVirtualRescan() {
        global_prop.old_vr = 1;
        EXPECT_EQ(ktl_scanner_cfg_create_virtual_rescan(KTL_ENV->path_cfg_scanner, service.port()), 0);
    }
    skv_srv service{{"-image_magick_exe", "convert", "-image_enhancement", "true"}};
};

TEST_F(OldVirtualRescan, CutsEveryAreaFromThePageAsItWas) {
    workstation w(env.home.path());
    GtkWidget *pages = w.ktl->m.img_mng;
    w.scan(99);
    settle();
    // Three areas on a page of 199 by 140, one below the other. If the second were cut from the
    // result of the first, which is 110 by 40, its start at y=45 would lie outside. The three
    // expected sizes therefore prove that each cut starts from the untouched page.
    tvk_img_mng_set_save_str(pages,
                             "width=199 height=140\nkind=128 x=0 y=0 w=110 h=40\n"
                             "kind=128 x=10 y=45 w=150 h=40\nkind=128 x=10 y=90 w=180 h=40\n",
                             1);
    ASSERT_TRUE(wait_until([&] { return tvk_img_mng_get_parlist(pages, 1).size() == 3; }));
    w.scan(2, "signal-ktl-virtual-rescan-confirm");
    ASSERT_EQ(w.page_count(), 3);
    // Positions count from 0 here, unlike those in the goto signal's message.
    for (int pos = 0; const char *size : {"110x40", "150x40", "180x40"}) {
        tvk_img_mng_move_goto(pages, pos++);
        const std::string file = tvk_img_mng_get_current_image_file_name(pages).value();
        EXPECT_THAT(run_tool({"/usr/bin/identify", "-format", "%wx%h", file}).output, HasSubstr(size));
    }
}

TEST_F(OldVirtualRescan, CropsByTheLocalServiceAndComesBackToTheScanner) {
    workstation w(env.home.path());
    auto &m = w.ktl->m;
    // Shows a single page in the viewer, so that the middle of the widget lies on the page and the
    // drag below hits it.
    send("signal-img-mng-set-viewer-x-y", "x=1&y=1");
    w.scan(60);
    settle();
    GtkWidget *pages = m.img_mng, *crop = find(pages, "Draw the area to keep");
    gtk_button_clicked(GTK_BUTTON(crop));
    // Drags from 80 pixels left of and above the middle to 80 pixels right of and below it.
    // Moving, pressing and releasing are separate steps with a pause, so that the widget handles
    // the press before the pointer moves on.
    for (auto [offset, action] : {std::pair{-80, "mousedown"}, {80, "mouseup"}}) {
        xdotool(
            pointer_to(pages, pages->allocation.width / 2 + offset, pages->allocation.height / 2 + offset));
        xdotool({action, "1"});
        settle();
    }
    ASSERT_TRUE(wait_until([&] { return tvk_img_mng_tools_present(pages); }));
    settle();

    send("signal-script-settings-set", "dpi:400");
    w.scan(2, "signal-ktl-virtual-rescan-confirm");
    auto current_file = [&] { return tvk_img_mng_get_current_image_file_name(pages).value(); };
    // Whole pages in these tests are wider than 100, such as 101 for sheet 1 and 199 for sheet 99.
    // A smaller width shows that the page was cropped and not scanned again.
    EXPECT_LT(std::stoi(run_tool({"/usr/bin/identify", "-format", "%w", current_file()}).output), 100);
    // An ordinary scan must come from the real scanner again. The file has to equal the scanner's
    // picture, and the dpi set before the crop has to be unchanged.
    w.scan(3);
    EXPECT_EQ(w.page_count(), 2);
    EXPECT_EQ(read_file(current_file()), read_file(w.scanner.folder() / "image.jpg"));
    EXPECT_EQ(skv_par_get_par(tvk_settings_get(m.settingsWin).get(), "dpi"), "400");
}

} // namespace
