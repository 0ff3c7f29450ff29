// The scan tool beside the main window, against a real simulated scanner.
#include "test-ktl/workstation.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/img-mng/img_mng.h"
#include "gui/scan-tool/tvk_scan_tool.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/tvk_status.h"
#include "gui/view/view.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "img-name/page_path.h"
#include "test-gui/list_rows.h"
#include "test-images/images.h"

#include <csignal>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr int sheet = 100; // 200 x 140 pixels
// The form in which the tool saves its areas, and it gives back this very text, so tests compare
// against it directly. The first line is the frame and matches the sheet's 200 x 140. The areas
// yield pages of 50x90 and 70x100, whose sizes tell them apart in page_sizes().
constexpr const char *two_areas = "width=200 height=140\n"
                                  "kind=128 x=10 y=10 w=50 h=90 name=\"left\"\n"
                                  "kind=128 x=110 y=10 w=70 h=100 name=\"right\"\n";

int send(cstr signal, cstr msg = nullptr) {
    return ktl_script_signal_send(signal, msg);
}

class ScanTool : public gui_test {
protected:
    // The sheet must lie on the scanner before a test looks at it. Opening the tool here also sets
    // window and tool, which the other helpers use without a check.
    void SetUp() override {
        w.lay_on(sheet);
        open();
    }
    // The workstation goes while the environment it was built in still exists, and the base class
    // comes last. From the reset on, w and m refer to nothing.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // From now on the scanner really delivers the areas, but knows no second side.
    void let_scanner_cut() {
        ASSERT_THAT(w.scanner.get("/cgi/srv-chopt?pathJobTemp=.&imageFront=image.jpg").body, HasSubstr("OK"));
    }
    // Must be called again after the tool was closed or the job changed, because window and tool
    // keep pointing at the old widgets until then. While the tool is open, the signal keeps the
    // window that is there.
    void open() {
        send("signal-ktl-scantool");
        window = m.scan_cb.scantoolWin.get();
        ASSERT_TRUE(window);
        tool = tvk_scan_tool_top_get_scan_tool_win(window);
        settle();
    }
    // The answer is prepared before the window is told to close, since the question comes up while
    // close_window is still at work. Afterwards window and tool are stale until open().
    void close() {
        answer_when_shown("TvkYesNo", "Yes");
        close_window(window);
        EXPECT_FALSE(m.scan_cb.scantoolWin);
    }
    // The tool's own scan, which shows the sheet but puts no page into the job. Without such a
    // look, areas alone give no pages: a scan is refused for want of an image.
    void look_at_sheet() {
        click(tool->m.tool_ctrl, "Single scan");
        ASSERT_TRUE(wait_until([&] { return !tool->m.scanner->is_running(); }));
        ASSERT_TRUE(tvk_scan_tool_if_image_present(tool)); // at once, for a hotkey program that goes on
    }
    void load_two_areas() { tvk_scan_tool_set_save_str(tool, two_areas, 0, SCAN_TOOL_FRONT); }
    // A reference into the live model, not a snapshot: what it shows changes with the next signal
    // or drag, so drag() notes the size beforehand.
    const std::vector<tool_area_t> &areas(int side = SCAN_TOOL_FRONT) {
        return tvk_view_get_tool_root(tool->m.views[side]).model().areas;
    }
    bool is_pressed(cstr tooltip) {
        return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(tool->m.tool_ctrl, tooltip)));
    }
    // Read from the main window's settings, not the tool's, because tests ask what the tool hides
    // or leaves alone there.
    const skv_par_entry_t &setting(cstr name) {
        return *skv_par_get_entry(tvk_settings_get(m.settingsWin).get(), name);
    }
    // Walks through the job and so leaves the last page as the current one. A test that then
    // replaces or inserts has to move to its page first.
    std::vector<std::string> page_sizes() {
        std::vector<std::string> sizes;
        for (int pos = 0; pos < w.page_count(); pos++) {
            tvk_img_mng_move_goto(m.img_mng, pos);
            int width = 0, height = 0;
            tvk_img_check_get_wh(tvk_img_mng_get_current_image_file_name(m.img_mng), width, height);
            sizes.push_back(ktl::format("%dx%d", width, height));
        }
        return sizes;
    }
    // From the middle of the picture, in screen pixels.
    void drag(GdkPoint from, GdkPoint to) {
        // The pointer works on the active view while areas() counts those of the front, so a drag
        // can be awaited only while the front is the active view.
        GtkWidget *canvas = find(tool->m.active_view, "canvas");
        const std::size_t before = areas().size();
        // Move and press at the start, then move and release at the end: two rounds make one
        // rectangle.
        for (auto [at, button] : {std::pair{from, "mousedown"}, {to, "mouseup"}}) {
            xdotool(pointer_to(canvas, canvas->allocation.width / 2 + at.x,
                               canvas->allocation.height / 2 + at.y));
            xdotool({button, "1"});
        }
        // The new area may be in the model while the button still counts as held, so both are
        // awaited. Otherwise the next drag could begin inside this one.
        ASSERT_TRUE(wait_until([&] {
            return areas().size() > before && !tvk_view_get_tool_root(tool->m.active_view).is_dragging();
        }));
    }

    // Optional so that TearDown can destroy it at a chosen moment. The references below are bound
    // to its content and must be declared after it.
    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
    decltype(TvkKtl::m) &m = w.ktl->m;
    GtkWidget *window = nullptr;
    TvkScanTool *tool = nullptr;
};

} // namespace

TEST_F(ScanTool, TwoAreasDrawnWithThePointerGiveTwoPagesFromEveryScan) {
    let_scanner_cut();
    keep_screenshot(window, "scan-tool-empty");
    look_at_sheet();
    EXPECT_EQ(w.page_count(), 0);
    real_click(find(tool->m.tool_ctrl, "Scan rectangles"));
    // A real click travels through the display server, so its effect has to be awaited, unlike
    // that of click().
    ASSERT_TRUE(wait_until([&] { return is_pressed("Scan rectangles"); }));
    EXPECT_FALSE(is_pressed("Change"));
    drag({30, -120}, {220, 130}); // the right one first: pages come in reading order
    drag({-200, -120}, {-40, 100});
    keep_screenshot(window, "scan-tool");
    ASSERT_EQ(areas().size(), 2u);
    // The sizes come from the model, since a drag in screen pixels covers a number of sheet pixels
    // that depends on the zoom. Index 0 is the right area because it was drawn first.
    const std::string right = ktl::format("%dx%d", areas()[0].w, areas()[0].h),
                      left = ktl::format("%dx%d", areas()[1].w, areas()[1].h);

    // Areas outlast a scan: two scans with two areas give four pages, left before right each time.
    w.scan(sheet);
    w.scan(sheet);
    EXPECT_THAT(page_sizes(), ElementsAre(left, right, left, right));
    // With scantool=0 the areas are passed over for this one scan, and the whole sheet becomes a
    // single page.
    w.scan(sheet, "signal-ktl-single-scan", "scantool=0");
    EXPECT_EQ(page_sizes().back(), "200x140");
}

TEST_F(ScanTool, SavesTheSheetShownWithoutScanningAgain) {
    let_scanner_cut();
    load_two_areas();
    auto said = answer_when_shown("TvkMsg", "Ok");
    click(tool->m.tool_ctrl, "Save image to KTL");
    EXPECT_THAT(*said, HasSubstr("No images available"));
    // Scanning from the main window is refused for the same reason: there are areas, but no sheet
    // was looked at yet.
    said = answer_when_shown("TvkMsg", "Ok");
    w.scan(sheet);
    EXPECT_THAT(*said, HasSubstr("ScanTool: no image present"));

    look_at_sheet();
    // Quotes, a semicolon and a backslash, which would break the info file if written as they are.
    // There each quote gets a backslash and the backslash is doubled.
    type_into(window, "view-name", "Vol. \"1\"; a\\b");
    click(tool->m.tool_ctrl, "Save image to KTL");
    // This text stands in the window just as long as the saving lasts, so it is looked for before
    // and after the wait.
    EXPECT_TRUE(find(window, "Save image/s"));
    ASSERT_TRUE(w.wait_for_scan_end());
    EXPECT_THAT(page_sizes(), ElementsAre("50x90", "70x100"));
    EXPECT_FALSE(find(window, "Save image/s"));
    // page_sizes() has left the last page current, hence the area named right below. The end of
    // the image's file name is the page id, from which the path of the info file is built.
    std::string info = *tvk_img_mng_get_current_image_file_name(m.img_mng);
    info =
        read_file(page_path(m.job_capture_path, page_file::info, info.substr(info.size() - PAGE_ID_LENGTH)));
    EXPECT_THAT(info, HasSubstr(R"("Vol. \"1\"; a\\b")"));
    EXPECT_THAT(info, HasSubstr(R"("right")"));

    // With rescan on, the tool's scan fetches what the scanner holds, so the count stays at the
    // one scan of the first look.
    send("signal-ktl-toggle-rescan", "1");
    look_at_sheet();
    EXPECT_EQ(w.scans(), 1);
    // Saving fetched the areas one after the other, the last being 70 wide. A width of 200 shows
    // that the whole sheet came back.
    EXPECT_EQ(tvk_view_get_tool_root(tool->m.active_view).model().width, 200); // not the last area
}

TEST_F(ScanTool, SavesNoOtherSheetThanTheOneShown) {
    let_scanner_cut();
    load_two_areas();
    skv_srv other;
    // Two ways in which the scanner comes to hold something else than the tool shows: a scan from
    // the main window, and a change to another scanner.
    const std::function<void()> changes[] = {
        [&] { w.scan(sheet); },
        [&] { send("signal-ktl-scanner-select", "connect=yes&ScannerAddress=" + other.host()); }};
    int pages = 0;
    for (const auto &change : changes) {
        look_at_sheet();
        for (int again = 0; again < 2; again++) { // which is no new sheet
            send("signal-tool-save-images-to-ktl");
            ASSERT_TRUE(w.wait_for_scan_end());
            EXPECT_EQ(w.page_count(), pages += 2);
        }
        change();
        // Counted anew because the first change is itself a scan that adds two pages. The refused
        // saving must add none to that.
        pages = w.page_count();
        const auto said = answer_when_shown("TvkMsg", "Ok");
        send("signal-tool-save-images-to-ktl");
        ASSERT_TRUE(w.wait_for_scan_end());
        EXPECT_THAT(*said, HasSubstr("does not hold this sheet"));
        EXPECT_EQ(w.page_count(), pages);
    }
}

TEST_F(ScanTool, ANameGoesToTheNextSheetOnly) {
    let_scanner_cut();
    load_two_areas();
    look_at_sheet();
    type_into(window, "view-name", "Plate");
    // Two areas make two pages of a sheet, so four pages are two sheets, and the batch has to go
    // past the one that was named.
    w.start_batch(4);
    send("signal-batch-stop");
    ASSERT_TRUE(w.wait_for_scan_end());
    EXPECT_EQ(tvk_view_edit_get(tool->m.active_view), "");
    std::string names;
    for (int page = 1; page <= 4; page++) {
        tvk_img_mng_move_goto(m.img_mng, page - 1);
        const std::string image = *tvk_img_mng_get_current_image_file_name(m.img_mng);
        // A page without a name adds just its comma. The first sheet's two pages thus give Plate
        // twice, and the second sheet's two give nothing between the commas.
        names += page_info_get(page_path(m.job_capture_path, page_file::info,
                                         image.substr(image.size() - PAGE_ID_LENGTH)),
                               "user_name")
                     .value_or("")
                 + ",";
    }
    EXPECT_EQ(names, "Plate,Plate,,,");
}

TEST_F(ScanTool, FewerAreasThanTheSheetHasPagesReplaceNone) {
    let_scanner_cut();
    load_two_areas();
    look_at_sheet();
    w.scan(sheet);
    w.scan(sheet, "signal-ktl-replace-scan");
    EXPECT_THAT(page_sizes(), ElementsAre("50x90", "70x100"));
    // One area now stands against a sheet that has two pages in the job. Replacing would leave
    // half of the old sheet beside the new one, so the page is appended and the operator is told.
    tvk_scan_tool_set_save_str(tool, "width=200 height=140\nkind=128 x=0 y=0 w=30 h=20\n", 0,
                               SCAN_TOOL_FRONT);
    // Needed because page_sizes() has moved to the last page.
    tvk_img_mng_move_goto(m.img_mng, 0);
    w.scan(sheet, "signal-ktl-replace-scan");
    EXPECT_THAT(page_sizes(), ElementsAre("50x90", "70x100", "30x20"));
    EXPECT_TRUE(w.is_told("Nothing was replaced"));
}

TEST_F(ScanTool, AStopBetweenTwoAreasDropsTheWholeSheetAndSaysSo) {
    let_scanner_cut();
    look_at_sheet();
    load_two_areas();
    // The delay holds the scan between the two areas long enough for the stop to arrive there.
    send("signal-set-variable", "image_delay=60");
    send("signal-ktl-single-scan");
    ASSERT_TRUE(w.is_told("Batch delay")); // the first area is there
    send("signal-stop");
    ASSERT_TRUE(w.wait_for_scan_end());
    // The first area had been delivered, yet it must go too: a sheet is in the job with all its
    // areas or not at all.
    EXPECT_EQ(w.page_count(), 0);
    EXPECT_TRUE(w.is_told("This sheet must be scanned again"));
}

TEST_F(ScanTool, AnotherFrameNeedsAnotherLookAtTheSheet) {
    let_scanner_cut();
    look_at_sheet();
    load_two_areas();
    int pages = 0;
    // Each change makes the shown sheet unfit for the areas until the next look. The areas
    // themselves stay, so every round ends with two pages more, from 0 up to 8.
    for (const char *change : {"dpi:600", "docsize:a5p", "rotation:90", "mirror:vertical"}) {
        SCOPED_TRACE(change);
        send("signal-script-settings-set", change);
        // Set up before the scan, because the box opens during it; the checks run while the box is
        // on screen.
        when_shown("TvkMsg", [this](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), HasSubstr("The resolution, format or rotation has changed"));
            EXPECT_EQ(gtk_window_get_transient_for(GTK_WINDOW(box)), GTK_WINDOW(window)); // to scan there
            click(box, "Ok");
        });
        w.scan(sheet);
        EXPECT_EQ(w.page_count(), pages);
        look_at_sheet();
        w.scan(sheet);
        EXPECT_EQ(w.page_count(), pages += 2);
    }
}

TEST_F(ScanTool, AFrameThatChangesDuringTheScanIsNotThatOfItsSheet) {
    let_scanner_cut();
    click(tool->m.tool_ctrl, "Single scan");
    // Sent while the tool's scan is still running. The sheet counts as taken with the settings its
    // scan began with, so the areas are refused although the look ended after the change.
    send("signal-script-settings-set", "dpi:600");
    ASSERT_TRUE(wait_until([&] { return !tool->m.scanner->is_running(); }));
    load_two_areas();
    const auto said = answer_when_shown("TvkMsg", "Ok");
    w.scan(sheet);
    EXPECT_THAT(*said, HasSubstr("has changed"));
    EXPECT_EQ(w.page_count(), 0);
}

TEST_F(ScanTool, AreasStayWithTheirJobAndSplittingIsNotTouched) {
    // While the tool is open, the main window's splitting is hidden and has no effect: set to
    // auto, the scan below still gives one page. The value itself must survive until the tool
    // closes.
    EXPECT_FALSE(setting("splitting").visible);
    send("signal-script-settings-set", "splitting:auto");
    look_at_sheet();
    w.scan(sheet);
    EXPECT_EQ(w.page_count(), 1);
    load_two_areas();
    send("signal-ktl-scantool");
    EXPECT_EQ(m.scan_cb.scantoolWin.get(), window);
    // Answering No keeps the tool open with its areas, so the exit signal asks just as the close
    // button does.
    answer_when_shown("TvkYesNo", "No");
    send("signal-tool-exit");
    ASSERT_TRUE(m.scan_cb.scantoolWin);
    close();
    EXPECT_EQ(setting("splitting").par, "auto");
    EXPECT_TRUE(setting("splitting").visible);
    // While open, the tool takes over the status messages; once closed it must have given them
    // back.
    tvk_status_put(nullptr, "For the main window again", TVK_STATUS_DISPLAY);
    EXPECT_TRUE(find(w.window, "For the main window again"));
    open();
    EXPECT_EQ(tvk_scan_tool_get_save_str(tool, SCAN_TOOL_FRONT), two_areas);

    // A copy, since the new job changes the name that job_file holds.
    const std::string first = *m.job_file;
    w.new_job();
    open();
    EXPECT_THAT(areas(), IsEmpty());
    send("signal-ktl-job-load", first);
    open();
    EXPECT_EQ(areas().size(), 2u);
    // Removing the areas is kept with the job as well: loading it again must not bring back the
    // earlier two.
    send("signal-tool-remove-all");
    send("signal-ktl-job-load", first);
    open();
    EXPECT_THAT(areas(), IsEmpty());
}

TEST_F(ScanTool, TheBackGetsMirroredAreasOrItsOwn) {
    look_at_sheet();
    load_two_areas();
    EXPECT_THAT(tvk_scan_tool_get_parlist(tool, SCAN_TOOL_BACK), IsEmpty());
    click(tool->m.tool_ctrl, "Duplex scan on/off");
    // The back is seen from the other side, so x becomes the sheet's width less x and w: 200 - 10
    // - 50 = 140 for the left area and 200 - 110 - 70 = 20 for the right.
    EXPECT_THAT(tvk_scan_tool_get_parlist(tool, SCAN_TOOL_BACK),
                ElementsAre(HasSubstr("back; settings \"image_x:140+"), HasSubstr("image_x:20+")));
    EXPECT_TRUE(tvk_scan_tool_if_image_present(tool));

    // With a view of its own the back no longer borrows mirrored areas. It has none at first, and
    // the image counts as present again only after a look that brings both sides.
    click(tool->m.tool_ctrl, "Duplex view on/off");
    EXPECT_FALSE(tvk_scan_tool_if_image_present(tool));
    EXPECT_THAT(tvk_scan_tool_get_parlist(tool, SCAN_TOOL_BACK), IsEmpty());
    // The back is 150 high and the front 140, so a page's size tells its side. The scanner does
    // not cut in this test, and pages keep the full size.
    for (const char *name : {"image.back.jpg", "preview.back.jpg"})
        write_jpeg(w.scanner.folder() / name, {.width = 200, .height = 150});
    look_at_sheet();
    tvk_scan_tool_set_save_str(tool, "width=200 height=140\nkind=128 x=0 y=0 w=30 h=20\n", 0, SCAN_TOOL_BACK);
    keep_screenshot(window, "scan-tool-duplex");
    w.scan(sheet);
    EXPECT_THAT(page_sizes(), ElementsAre("200x140", "200x140", "200x150"));
    // As the page does not show the cutting, the request is checked instead: the last one asks for
    // the back's own area, 30 wide.
    EXPECT_THAT(m.scanner->engine()->par_image.par_list.back().par_str, HasSubstr("image_w:30+"));

    // The click makes the back the active view, and removing all areas then spares the front.
    real_click(find(tool->m.views[SCAN_TOOL_BACK], "canvas"));
    ASSERT_TRUE(wait_until([&] { return tool->m.active_view == tool->m.views[SCAN_TOOL_BACK]; }));
    send("signal-tool-remove-all");
    EXPECT_THAT(areas(SCAN_TOOL_BACK), IsEmpty());
    EXPECT_EQ(areas().size(), 2u);
    close();
    open();
    EXPECT_TRUE(is_pressed("Duplex view on/off"));
    send("signal-script-settings-set", "duplex:off");
    EXPECT_FALSE(find(window, "TvkViewScanTool02"));
}

TEST_F(ScanTool, MasksUndoAndTheButtonsFollowTheAreas) {
    load_two_areas();
    EXPECT_EQ(send("signal-tool-save-mask", "name=spread"), 0);
    send("signal-tool-entire-image", "1");
    EXPECT_EQ(areas().size(), 3u);
    EXPECT_TRUE(is_pressed("Get entire image"));
    click(tool->m.tool_ctrl, "Delete all");
    EXPECT_FALSE(is_pressed("Get entire image"));
    // A mask that does not exist changes nothing and takes no undo step, so the undo below reaches
    // past it to the three areas before Delete all.
    send("signal-tool-restore-mask"); // there is no default one
    EXPECT_THAT(areas(), IsEmpty());
    send("signal-tool-undo");
    EXPECT_EQ(areas().size(), 3u);
    send("signal-tool-restore-mask", "name=spread");
    EXPECT_EQ(tvk_scan_tool_get_save_str(tool, SCAN_TOOL_FRONT), two_areas);

    send("signal-tool-v-split", "0");
    EXPECT_EQ(tvk_view_get_tool_root(tool->m.active_view).active, TOOL_CHANGE);
    // The chosen tool is passed on to the view of the back too, not just to the active one.
    send("signal-tool-h-split");
    EXPECT_EQ(tvk_view_get_tool_root(tool->m.views[SCAN_TOOL_BACK]).active, TOOL_HSPLIT);
}

TEST_F(ScanTool, AHotkeyScansAndSaves) {
    let_scanner_cut();
    load_two_areas();
    hotkey_t &keys = *tool->m.hotkeys->table();
    // The first command is a look and gives no page; the second takes the held sheet through the
    // areas. Two pages in all prove that the waits kept them apart.
    hotkey_set_key(keys, 'x', 0,
                   "ctrl tool single; wait scan_ready; ctrl tool single_rescan; wait scan_ready;", nullptr,
                   nullptr);
    hotkey_execute(keys, *keys.list_key.back());
    ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
    EXPECT_THAT(page_sizes(), ElementsAre("50x90", "70x100"));
}

TEST_F(ScanTool, AKeyThatSavesRightAfterOneThatScansTakesTheNewSheetOnce) {
    let_scanner_cut();
    load_two_areas();
    look_at_sheet();
    // The pointer has to be over the tool, so that the keys go there.
    xdotool(pointer_to(tool->m.active_view, 20, 20));
    xdotool({"key", "--delay", "0", "F5", "F9"});
    ASSERT_TRUE(wait_until([&] { return w.page_count() == 2; }));
    // One scan for the look and one for F5. F9 saves without scanning, yet waits for the sheet of
    // F5.
    EXPECT_EQ(w.scans(), 2);
    ASSERT_TRUE(w.wait_for_scan_end());
    xdotool({"key", "--delay", "0", "F9", "F9"});
    ASSERT_TRUE(wait_until([&] { return w.page_count() == 4; }));
    // Both waits come before the last count, since a second F9 still at work could add its pages
    // later. Pressed during the first saving, it must add none: 4 pages, not 6.
    ASSERT_TRUE(w.wait_for_scan_end() && wait_until([] { return !signal_hotkey_running(); }));
    EXPECT_EQ(w.page_count(), 4);
}

TEST_F(ScanTool, ClosingItDuringAScanLosesNothingAndLeavesNothing) {
    look_at_sheet();
    load_two_areas();
    send("signal-ktl-single-scan");
    const auto said = answer_when_shown("TvkMsg", "Ok");
    send("signal-tool-single-scan");
    EXPECT_THAT(*said, HasSubstr("Scan active"));
    ASSERT_TRUE(w.wait_for_scan_end());
    // The window goes while the main window's scan is running. That scan still brings both areas,
    // which makes four pages with the two before.
    send("signal-ktl-single-scan");
    gtk_widget_destroy(window);
    ASSERT_TRUE(w.wait_for_scan_end());
    EXPECT_EQ(w.page_count(), 4);

    // Its own scan, from a scanner that has stopped answering: by its close button, and with the job.
    for (const bool with_job : {false, true}) {
        open();
        // A stopped process keeps its connections but sends nothing, so the tool's scan is
        // certainly under way when the window goes. It is continued below before anything else
        // needs it.
        kill(w.scanner.pid(), SIGSTOP);
        send("signal-tool-single-scan");
        if (!with_job) {
            const auto refusal = answer_when_shown("TvkMsg", "Ok");
            close_window(window);
            EXPECT_THAT(*refusal, HasSubstr("Scan active"));
        }
        with_job ? void(tvk_ktl_close_job(w.ktl.get())) : gtk_widget_destroy(window);
        kill(w.scanner.pid(), SIGCONT);
        EXPECT_EQ(global_flags.flags & GLOBAL_SCAN_TOOL, 0u);
        EXPECT_EQ(ktl_script_signal_get_current_state(),
                  with_job ? SCRIPT_SIGNAL_STATE_JOB_MODE : SCRIPT_SIGNAL_STATE_SCAN_READY);
    }
    EXPECT_THAT(dir_list(KTL_ENV->path_tmp).value(),
                testing::Not(testing::Contains(HasSubstr("scan-tool-"))));
}

TEST_F(ScanTool, FollowsTheMainWindowToAnotherScanner) {
    skv_srv other;
    load_two_areas();
    write_file(env.home / "de.lingo", "group job \"Scan Tool\" { \"Scan-Tool\" }");
    // Loaded before the change of scanner, so that the title made anew for the other host uses the
    // translation. It is dropped again before the checks.
    ASSERT_EQ(lingo_load_file(env.home / "de.lingo"), 0);
    send("signal-ktl-scanner-select", "connect=yes&ScannerAddress=" + other.host());
    lingo_de_init();
    EXPECT_EQ(gtk_window_get_title(GTK_WINDOW(window)), "Scan-Tool - " + other.host());
    // Both windows hold the same settings object; a change in one is a change in the other.
    EXPECT_EQ(tvk_settings_get(tool->m.settingsWin), tvk_settings_get(m.settingsWin));
    EXPECT_FALSE(setting("splitting").visible);
    EXPECT_EQ(areas().size(), 2u);
}
