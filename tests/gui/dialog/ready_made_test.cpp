// The ready-made windows.
#include "common/global_prop.h"
#include "gui/dialog/skv_info_show.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/dialog/source_view.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/dialog/tvk_list_sel.h"
#include "gui/dialog/tvk_show_file.h"
#include "gui/script/register.h"
#include "gui/toolkit/main_thread.h"
#include "test-gui/gui_test.h"
#include "test-support/scripted_scanner.h"

#include <csignal>
#include <sys/resource.h>

using namespace ktl::test;

namespace {

// Opens the file viewer, the scanner report, the list chooser, the about box, the icon view and
// the debug window, and finds their parts by name. Answers to a window that opens during a call
// are given to when_shown beforehand; the other windows are clicked directly. ListSel adds a
// chooser with two offers and the list a, b, and records its closings as flag, colon and list, so
// that a test compares plain strings.
class ReadyMade : public gui_test {
protected:
    static std::string text_in(GtkWidget *window, const char *name) {
        return ktl::text_of(gtk_text_view_get_buffer(GTK_TEXT_VIEW(find(window, name))));
    }
    static void select(GtkWidget *window, const char *list, int row) {
        GtkTreePath *path = gtk_tree_path_new_from_indices(row, -1);
        gtk_tree_view_set_cursor(GTK_TREE_VIEW(find(window, list)), path, nullptr, FALSE);
        gtk_tree_path_free(path);
    }
};

TEST_F(ReadyMade, ALogWithBrokenBytesIsShownAtItsEndAndSaved) {
    std::string log;
    for (int line = 0; line < 3000; line++)
        log += "12:00:00 scan " + std::to_string(line) + "\n";
    // The length is passed because the text holds a zero byte, which would end it early. That byte
    // and the lone \xe9, which is not valid UTF-8, each become U+FFFD in the saved copy.
    write_file(env.home / "job.log", log + std::string("caf\xe9 \0 end\n", 11));
    GtkWidget *window = tvk_show_file(env.home / "job.log", nullptr, TVK_SHOW_FILE_LOG);
    EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(window)), "Show File");
    GtkAdjustment *scroll = gtk_text_view_get_vadjustment(GTK_TEXT_VIEW(find(window, "text")));
    // GTK measures a long text piece by piece in idle time, so its height keeps growing after the
    // window has opened and the view has to follow the end.
    EXPECT_TRUE(wait_until(
        [&] { return scroll->upper > 30000 && scroll->value + scroll->page_size >= scroll->upper - 20; }));
    keep_screenshot(window, "show-file");

    choose_when_asked(env.home / "copy.log");
    click(window, "Save");
    EXPECT_EQ(read_file(env.home / "copy.log"), log + "caf\uFFFD \uFFFD end\n");
    when_shown("TvkMsg", [](GtkWidget *box) { click(box, "Ok"); });
    choose_when_asked(env.home / "cut.log");
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // The log has about 55,900 bytes, so writing it fails at 10,000. Only the soft limit is
    // lowered, which allows raising it again afterwards. SIGXFSZ is ignored because it would end
    // the process by default; the write then returns an error instead.
    const rlimit full_disk = {10'000, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full_disk);
    click(window, "Save");
    ::setrlimit(RLIMIT_FSIZE, &before);
    // A failed save brings up the message answered above and leaves no partial file behind.
    EXPECT_FALSE(file_exists(env.home / "cut.log"));
    click(window, "Close");
}

TEST_F(ReadyMade, AMissingFileIsTold) {
    EXPECT_FALSE(tvk_show_file(nullptr, nullptr, 0));
    // A null path gives no window at all, but a path that cannot be opened gives one with the
    // error as its text.
    GtkWidget *window = tvk_show_file("/no/such", "Log", 0);
    EXPECT_EQ(text_in(window, "text"), "tvk_show_file: ERROR open log file >/no/such<\n");
    EXPECT_FALSE(find(window, "Save"));
}

TEST_F(ReadyMade, TheReportOnASilentScannerCanBeCutShort) {
    scripted_scanner scanner;
    scanner.on("/cgi/skvinfo", scripted_reply{.end = scripted_reply::hold});
    EXPECT_EQ(skv_info_show(top(), nullptr, "/no/such/report", scanner.host(), nullptr), 2);
    when_shown("TvkEdit", [&](GtkWidget *box) {
        // Cancel waits until the request has reached the scanner, so that it interrupts a running
        // query and not one yet to start.
        EXPECT_TRUE(scanner.wait_for_requests(1));
        click(box, "Cancel");
    });
    std::string shown;
    when_shown("TvkShowFile", [&](GtkWidget *window) { shown = text_in(window, "text"); });
    EXPECT_EQ(
        skv_info_show(top(), std::make_shared<skv_par_t>(), env.home / "report", scanner.host(), nullptr), 0);
    ASSERT_TRUE(wait_until([&] { return !shown.empty(); }));
    // The report is whole from head to end mark although the query was cancelled, and it names a
    // placeholder where the scanner's address would stand.
    EXPECT_TRUE(shown.starts_with("/*\n *\n") && shown.ends_with("/* EOF */\n")) << shown;
    EXPECT_NE(shown.find(" * SCANNER_ADDRESS/cgi/get?ID+image_settings\n"), std::string::npos);
}

class ListSel : public ReadyMade {
protected:
    ListSel() {
        tvk_list_sel_add_sel(window, "scan", "Scans one page.");
        tvk_list_sel_add_sel(window, "wait", nullptr);
        tvk_list_sel_add_list(window, {"a", "b"});
        ktl::connect(window, "list_sel_close", nullptr, [this](TvkListSelData *data) {
            closes.push_back(std::to_string(data->flag) + ":" + tvk_list_sel_get_str(window));
        });
        gtk_widget_show_all(window);
    }

    // Members are initialised before the constructor's body runs, so the body can use the window
    // although it is declared below.
    GtkWidget *window = tvk_list_sel_new();
    std::vector<std::string> closes;
};

TEST_F(ListSel, BuildsTheListAndHandsItOver) {
    tvk_list_sel_add_add_cb(window, [](std::string &text) { text += text == "wait" ? "=5" : ""; });
    select(window, "offer", 1);
    EXPECT_EQ(text_in(window, "help"), "");
    click(window, "Append");
    select(window, "offer", 0);
    EXPECT_EQ(text_in(window, "help"), "Scans one page.");
    // The list is now a, b, wait=5. Row 1 is b; scan goes in beside it and the selection stays on
    // b, so Remove takes b and leaves a, scan, wait=5.
    select(window, "list", 1);
    click(window, "Insert");
    keep_screenshot(window, "list-sel");
    click(window, "Remove");
    click(window, "Select");
    EXPECT_EQ(closes, std::vector<std::string>{"1:a scan wait=5 "});
}

TEST_F(ListSel, CancelAsksAfterAnEdit) {
    select(window, "list", 0);
    click(window, "Remove");
    for (const char *answer : {"No", "Yes"}) {
        // In the second round this shows that No kept the window open.
        EXPECT_TRUE(closes.empty());
        when_shown("TvkYesNo", [=](GtkWidget *box) { click(box, answer); });
        click(window, "Cancel");
    }
    // The edited list is handed over even on Cancel; only the flag 0 tells the receiver that it
    // was not accepted.
    EXPECT_EQ(closes, std::vector<std::string>{"0:b "});
}

TEST_F(ListSel, MayBeDestroyedWhileACommandIsRewritten) {
    // The callback runs in the middle of the insertion. The closing is still reported just once,
    // with the list as it was before.
    tvk_list_sel_add_add_cb(window, [this](std::string &) { gtk_widget_destroy(window); });
    select(window, "offer", 0);
    click(window, "Insert");
    EXPECT_EQ(closes, std::vector<std::string>{"0:a b "});
}

TEST_F(ReadyMade, AboutNamesTheVersionAndEndsWithItsParent) {
    ignore_leaks(); // of GTK's stock icons
    when_shown("GtkDialog", [this](GtkWidget *box) {
        keep_screenshot(box, "about");
        EXPECT_TRUE(find(box, "Ketterly Version " + KTL_ENV->version));
        // Destroying the parent must also end the about box, or tvk_about would not return.
        gtk_widget_destroy(top());
    });
    tvk_about(top());
}

TEST_F(ReadyMade, TheIconViewMarksWhatAThemeLacks) {
    ignore_leaks(); // on a busy machine GTK forgets a name while it draws the picture of a button
    when_shown("TvkIconView", [this](GtkWidget *window) {
        keep_screenshot(window, "icon-view");
        EXPECT_FALSE(find(window, "Missing icon"));
        // The theme path now leads to a directory without icons, and choosing a size loads them
        // again.
        KTL_ENV->path_icon_active = env.home.path();
        click(window, "24x24");
        EXPECT_FALSE(find(window, "New icon"));
        EXPECT_TRUE(find(window, "Missing icon"));
        click(window, "Close");
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_icon_view_new()), top(), true), 2);

    // The debug commands only show it.
    const ktl::weak shown(tvk_icon_view_new());
    gtk_widget_show_all(shown.get());
    click(shown.get(), "Close");
    EXPECT_FALSE(shown);
}

TEST_F(ReadyMade, TheDebugWindowOpensOnceAndShowsItsSwitch) {
    ktl::register_script(); // for its second page
    // The switch has to be off at the start. The first round turns it on, the second off again; a
    // window that ignored the current state when opening would set it to 1 twice.
    for (int before : {0, 1}) {
        bool closed = false;
        when_shown("KtlDebug", [&](GtkWidget *window) {
            keep_screenshot(window, "debug");
            click(window, "Enable batchscan test");
            click(window, "Close");
            closed = true;
        });
        ktl_debug_dialog(top());
        const int of_one_window = ktl::live_widgets;
        ktl_debug_dialog(top());
        EXPECT_EQ(ktl::live_widgets, of_one_window);
        // The next round must not start before this window is gone, or the call would find the old
        // one still open.
        ASSERT_TRUE(wait_until([&] { return closed && ktl::live_widgets == 0; }));
        EXPECT_EQ(global_prop.batch_scan_test, !before);
    }
}

} // namespace
