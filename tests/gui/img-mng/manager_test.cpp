/*
 * Drives an image manager through its functions, its signals and real pointer and key input, and
 * compares the stored pages with what was asked for. Pages carry a word as their settings, so the
 * order of a job reads as a text such as "a b c". Many of the cases put one action in the middle
 * of another: a scan during an import, a move during a question, an undo during a rotation.
 * Changes of pictures and imports run in the background, so the tests wait for them before they
 * read the store. The current page counts from 1, but tvk_img_mng_move_goto() takes a position
 * from 0.
 */
#include "manager_fixture.h"

#include "base/text/min_lex.h"
#include "common/ktl_home.h"
#include "gui/img-mng/img_main.h"
#include "gui/toolkit/main_thread.h"
#include "img-name/img_msg.h"
#include "job/job_files.h"
#include "test-support/wait.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Manager = manager_fixture;

// A whole sheet goes in by text signals from a second thread while the main thread runs its loop.
// Page 1 was there, page 2 becomes a placeholder without a picture and page 3 an image, so the two
// views show pages 2 and 3 and just the second has a picture.
TEST_F(Manager, TakesAPageBySignalsFromAScanThread) {
    start_with({"a"});
    const std::string image = job.file("");
    write_jpeg(image, {.width = 2480, .height = 3508});
    std::vector<int> results;
    std::atomic<bool> done = false;
    const std::jthread scanner([&] {
        tvk_img_mng_set_lock(manager, true);
        // The values in braces are evaluated from left to right, so the steps are sent in this
        // order. An abort with nothing begun gives 0. The two that give 1 are the data without a
        // file and the second commit, which finds no open transaction.
        results = {send("abort"),
                   send("begin"),
                   send("new-image", "format=4"),
                   send("put-data", "typ=10&file=placeholder"),
                   send("new-image", "format=4"),
                   send("put-data", ktl::build_message({{"file", image}, {"typ", "3"}, {"side", "1"}})),
                   send("put-data", "typ=3"),
                   send("commit"),
                   send("commit")};
        tvk_img_mng_set_lock(manager, false);
        // Posted as the last step, so the results are complete when the main thread sees the flag.
        ktl::post_to_main_thread([&] { done = true; });
    });
    ASSERT_TRUE(wait_until([&] { return done.load(); }) && drawn());
    EXPECT_THAT(results, ElementsAre(0, 0, 0, 0, 0, 0, 1, 0, 1));
    EXPECT_EQ(tvk_img_mng_get_images(manager), 3);
    EXPECT_EQ(store().entry(3).side, 1);
    EXPECT_EQ(tvk_img_mng_get_current_display_name(manager), "page 3 of 3");
    EXPECT_TRUE(tvk_view_get_active(view(1)) && tvk_view_if_image_present(view(1)));
    EXPECT_FALSE(tvk_view_if_image_present(view(0)));
    EXPECT_THAT(visible_texts(manager), HasSubstr("3/3"));
    keep_screenshot(top(), "img-mng");
}

// A second begin from the main thread fails at once with a message, because waiting there would
// stop the loop. A worker that begins meanwhile waits for its turn.
TEST_F(Manager, TheMainThreadIsRefusedWhereAWorkerWaits) {
    start_with({"a", "b"});
    ASSERT_TRUE(tvk_img_mng_begin(manager));
    EXPECT_FALSE(tvk_img_mng_begin(manager));
    EXPECT_FALSE(tvk_img_mng_move_pos1(manager) || tvk_img_mng_del(manager, false)
                 || tvk_img_mng_insert(manager, true));
    EXPECT_EQ(said, "Image manager busy");

    std::atomic<bool> done = false;
    // The worker finds the transaction of the main thread still open, and its page "c" can go in
    // once the abort below has freed the manager.
    const std::jthread worker([&] {
        scan("c", true);
        ktl::post_to_main_thread([&] { done = true; });
    });
    settle();
    tvk_img_mng_abort(manager);
    ASSERT_TRUE(wait_until([&] { return done.load(); }));
    EXPECT_EQ(words(), "a b c");
    EXPECT_THAT(boxes, ElementsAre());
}

// A batch of several sheets must end up side by side and in order, whether it is inserted or
// replaces something, and the mode must be right again afterwards.
TEST_F(Manager, SheetsOfOneScanStayTogetherInEveryMode) {
    start_with({"a", "b", "c"});
    // The lock spans the batch, which tells the manager that the sheets belong together; the
    // aborts at both ends have no open page to drop.
    auto scan_batch = [&](std::initializer_list<const char *> sheets) {
        tvk_img_mng_set_lock(manager, true);
        tvk_img_mng_abort(manager);
        for (const char *sheet : sheets)
            scan(sheet);
        tvk_img_mng_abort(manager);
        tvk_img_mng_set_lock(manager, false);
    };
    // Position 1 is page 2, "b". The sheets "l r" and "m" go in before it, and the single "s"
    // follows them: "a l r m s b c".
    tvk_img_mng_move_goto(manager, 1);
    EXPECT_EQ(send("set-insert-mode", "on"), 0);
    scan_batch({"l r", "m"});
    scan("s");
    EXPECT_EQ(words(), "a l r m s b c");

    // Position 2 is "r", the second page of the sheet "l r". The first sheet of the batch replaces
    // both pages of it, and "M" is put behind instead of replacing "m".
    tvk_img_mng_move_goto(manager, 2);
    EXPECT_EQ(send("cmd", "push-pop-mode") + send("cmd", "set-mode-str=replace"), 0);
    scan_batch({"L R", "M"});
    EXPECT_EQ(words(), "a L R M m s b c");
    // The mode pushed before the batch has come back by itself at its end.
    EXPECT_EQ(tvk_img_mng_get_mode(manager), IMG_MODE_INSERT);

    // The sheet "x y" takes the place of "M", and the manager stays at its first page, 4. That is
    // why the second try replaces "x y" and not the page that follows.
    EXPECT_EQ(send("set-mode", "3"), 0);
    scan("x y");
    EXPECT_EQ(place(), 4);
    scan("X Y"); // a second try at the same sheet
    EXPECT_EQ(words(), "a L R X Y m s b c");
}

// Saved modes form a stack of limited depth, and a widget that listens to the toggle signal is
// told of each change.
TEST_F(Manager, ModesAreStackedAndShown) {
    start_with({});
    GtkWidget *toggle = gtk_label_new("");
    // The label is never put into a window, so this reference keeps it alive for the test.
    const ktl::ref owner(toggle);
    std::string shown;
    ktl_script_signal_add_widget(toggle, "signal-img-mng-toggle-replace-mode", SIGNAL_UPDATE_VALUE,
                                 [&](const script_signal_update_t &update) { shown += update.msg; });
    EXPECT_EQ(send("toggle-replace-mode", "1"), 1);
    EXPECT_EQ(said, "Nothing to replace");
    scan("a");
    EXPECT_EQ(send("cmd", "push-mode") + send("set-replace-mode", "on") + send("cmd", "push-mode")
                  + send("cmd", "push-mode"),
              0);
    // Three modes are stacked by now, and a fourth is refused.
    EXPECT_EQ(send("cmd", "push-mode"), 1);
    EXPECT_EQ(send("cmd", "pop-mode-all"), 0);
    // The listener has heard off, on and off again: popping all modes goes back to the first one
    // saved, from before replace was switched on.
    EXPECT_EQ(shown, "010");
    EXPECT_EQ(send("cmd", "pop-mode"), 1);
    EXPECT_EQ(send("set-mode", "sideways"), 1);
    // Destroyed before the text "shown" goes out of scope, since the listener on the widget writes
    // into it by reference.
    gtk_widget_destroy(toggle);
}

// In replace mode a failed store could cost the old page as well as the new one. The file has
// 3,000,000 bytes and the disk takes 2,000,000, so the copy breaks off; page "a" must remain and
// the operator must be told once.
TEST_F(Manager, AFullDiskIsReportedAndCostsNoPage) {
    start_with({"a"});
    const std::string image = job.file(std::string(3'000'000, 'x'));
    ASSERT_TRUE(tvk_img_mng_replace(manager, true) && tvk_img_mng_begin(manager));
    ASSERT_TRUE(tvk_img_mng_new_image(manager, 0));
    bool loop_ran = false;
    ktl::post_to_main_thread([&] { loop_ran = true; });
    {
        // The limit lasts for this block, so the commit below fails because of the page that was
        // not stored and not for lack of room.
        full_disk disk(2'000'000);
        EXPECT_FALSE(tvk_img_mng_put_data(manager, {image, IMG_DATA_IMAGE, IMG_ACTION_COPY}));
    }
    EXPECT_FALSE(tvk_img_mng_commit(manager));
    settle();
    EXPECT_TRUE(loop_ran);
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("not stored")));
    EXPECT_EQ(words(), "a");
    // A commit that fails still closes the transaction.
    EXPECT_FALSE(tvk_img_mng_trans_aktiv(manager));
}

// An argument of 0 moves by as many pages as there are views, here 2: from 4 back to 2, or from 1
// forward to 3. Moves that go too far stop at the ends, and the first visible page is at most 4,
// so that both views stay filled. A step forward from the last page returns false.
TEST_F(Manager, MovesAndSearches) {
    start_with({"a", "b", "c", "d", "e"});
    const struct {
        bool (*move)(GtkWidget *, int);
        int argument;
        bool result;
        int current, first;
    } moves[] = {{tvk_img_mng_move_forward, 1, false, 5, 4}, {tvk_img_mng_move_back, 1, true, 4, 4},
                 {tvk_img_mng_move_back, 0, true, 2, 2},     {tvk_img_mng_move_back, 9, true, 1, 1},
                 {tvk_img_mng_move_forward, 0, true, 3, 3},  {tvk_img_mng_move_goto, INT_MAX, true, 5, 4},
                 {tvk_img_mng_move_goto, -4, true, 1, 1}};
    for (const auto &step : moves) {
        EXPECT_EQ(step.move(manager, step.argument), step.result);
        EXPECT_EQ(std::pair(place(), self().m.first), std::pair(step.current, step.first));
    }
    // Positions 1 and 3 are pages 2 and 4, which are marked here.
    for (int pos : {1, 3}) {
        tvk_img_mng_move_goto(manager, pos);
        click(manager, "Marked");
    }
    // After page 4 there is no further mark, so one call fails and gives 0; the call after that
    // starts again from the front and finds page 2.
    std::vector<int> found = {tvk_img_mng_move_to_first_marked_image(manager) ? place() : 0};
    for (int i = 0; i < 3; i++)
        found.push_back(tvk_img_mng_move_to_next_marked_image(manager) ? place() : 0);
    EXPECT_THAT(found, ElementsAre(2, 4, 0, 2));
    EXPECT_EQ(send("unmark-images"), 0);
    EXPECT_FALSE(tvk_img_mng_move_to_first_marked_image(manager));

    // The scrollbar counts pages from 1. Page 4 comes into the second view, so the first one shows
    // page 3, which the click then makes current.
    gtk_adjustment_set_value(self().m.position.get(), 4);
    EXPECT_EQ(place(), 4);
    settle();
    real_click(view(0));
    EXPECT_TRUE(wait_until([&] { return place() == 3; }));
}

// A scan moves the manager to a new page while name and text of page 2 are still being edited.
// Both must be stored with page 2, and the fields must be empty for page 3.
TEST_F(Manager, WhatIsTypedStaysWithItsPage) {
    start_with({"a", "b"});
    real_click(find(manager, "user_name"));
    xdotool({"type", "Plate \"1\""});
    // The keys come through the window system and arrive later than the call returns.
    ASSERT_TRUE(wait_until(
        [&] { return cstr(gtk_entry_get_text(GTK_ENTRY(find(manager, "user_name")))) == "Plate \"1\""; }));
    send("display-text");
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(find(manager, "page-text"))), "torn", -1);
    scan("c"); // with the cursor still in the entry
    EXPECT_EQ(store().entry(2).dst.str(), "Plate \"1\"");
    EXPECT_EQ(page_info_get(store().file(2, IMG_DATA_INFO), "user_text"), "torn");
    EXPECT_EQ(page_info_get(store().file(3, IMG_DATA_INFO), "user_text"), "");
    EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(find(manager, "user_name"))), "");
    EXPECT_THAT(visible_texts(manager), HasSubstr("page 2 of 3Plate \"1\""));

    tvk_img_mng_move_back(manager, 1);
    // In insert mode no name is proposed for the next page until copying is switched on; then it
    // is the name of the current page.
    tvk_img_mng_insert(manager, true);
    EXPECT_EQ(tvk_img_mng_get_next_user_name(manager), std::nullopt);
    tvk_img_mng_set_user_name_copy(manager, true);
    EXPECT_EQ(tvk_img_mng_get_next_user_name(manager), "Plate \"1\"");
    send("show-view-page", "viewer=1&tab=properties");
    ASSERT_TRUE(drawn());
    GtkTreeModel *properties = gtk_tree_view_get_model(GTK_TREE_VIEW(find(manager, "page-properties")));
    EXPECT_GT(gtk_tree_model_iter_n_children(properties, nullptr), 20);
    keep_screenshot(top(), "img-mng-properties");
}

// "No" must leave the job as it is, and "Yes" takes "b" away. Putting back uses the old place of
// the page: the manager stands on page 1, yet "b" returns as page 2. A second attempt finds
// nothing to put back.
TEST_F(Manager, DeletesAfterAskingAndPutsBack) {
    start_with({"a", "b", "c"});
    tvk_img_mng_move_goto(manager, 1);
    for (const char *answer : {"No", "Yes"}) {
        // Registered before the signal, because sending it does not return until the question is
        // answered.
        when_shown("TvkYesNo", [&](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), HasSubstr("page 2 of 3"));
            click(box, answer);
        });
        send("delete-image");
    }
    EXPECT_EQ(words(), "a c");
    tvk_img_mng_move_pos1(manager);
    EXPECT_EQ(send("insert-deleted"), 0);
    EXPECT_EQ(words(), "a b c");
    EXPECT_EQ(place(), 2);
    EXPECT_EQ(send("insert-deleted"), 1);
}

// The question named page 2, "b". The move to page 1 while the box is open must not turn the
// answer against "a".
TEST_F(Manager, DeletesThePageThatTheQuestionNamed) {
    start_with({"a", "b", "c"});
    tvk_img_mng_move_goto(manager, 1);
    when_shown("TvkYesNo", [&](GtkWidget *box) { // a hotkey program goes on meanwhile
        tvk_img_mng_move_goto(manager, 0);
        click(box, "Yes");
    });
    EXPECT_EQ(send("delete-image"), 0);
    EXPECT_EQ(words(), "a c");
}

// Page 1 is 248 by 350. Cut down the middle, its left half is 124 by 350, and the turn by 90
// degrees makes that 350 by 124. Both halves keep the settings of the page, hence "a a b".
TEST_F(Manager, SplitsWithThePointerAndUndoes) {
    start_with({"a", "b"});
    ASSERT_TRUE(drawn());
    click(view(0), "Split into left and right");
    real_click(view(0));
    ASSERT_TRUE(wait_until([&] { return tvk_img_mng_tools_present(manager); }));
    settle();
    keep_screenshot(top(), "img-mng-split");
    click(view(0), "Apply to the page");
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-virtual-rescan-confirm"), 0); // a double click cuts once
    // The angle is divided by the factor: 9000 / 100 is 90 degrees. The turn is asked for while
    // the cut may still be running and must apply to its result.
    EXPECT_EQ(send("cmd", "rotate=9000&rotate_mult=100"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "a a b");
    int width = 0, height = 0;
    tvk_img_check_get_wh(store().file(1, IMG_DATA_IMAGE), width, height);
    EXPECT_EQ(width, 350);
    // The cut lies where the pointer clicked, so the height may differ by a few pixels.
    EXPECT_NEAR(height, 124, 5);

    // Going back to the scan undoes the turn and the cut together, and the second half leaves the
    // job.
    click(view(0), "Back to the page as it was scanned");
    EXPECT_EQ(tvk_img_mng_get_current_image_format(manager), IMG_TYPE_JFIF);
    EXPECT_EQ(words(), "a b");
    EXPECT_EQ(send("cmd", "rotate=90"), 0);
    ASSERT_TRUE(work_done());
    // Purging keeps the changed picture and drops the versions before it: the page is now a TIFF
    // and counts as version 0.
    EXPECT_EQ(send("purge-version-files"), 0);
    ASSERT_TRUE(work_done() && store().entry(1).format == IMG_TYPE_TIFF);
    EXPECT_EQ(store().entry(1).image_version, 0);
    EXPECT_THAT(boxes, ElementsAre());
}

// Undoing a split normally removes the other half. Here that half, page 3, was turned first, so
// removing it would lose work; it stays and the operator is told.
TEST_F(Manager, AHalfThatWasChangedOutlastsTheUndoingOfTheSplit) {
    start_with({"a", "b"});
    // Positions are relative to the size given in the first line: x=1 of width=2 with no width of
    // its own is a line down the middle, whatever the size of the page.
    tvk_img_mng_set_save_str(manager, "width=2 height=2\nkind=4 x=1 y=0 w=0 h=2", true);
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-virtual-rescan-confirm"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "a b b");
    tvk_img_mng_move_end(manager);
    EXPECT_EQ(send("cmd", "rotate=90"), 0);
    ASSERT_TRUE(work_done());
    tvk_img_mng_move_back(manager, 1);
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-virtual-rescan-undo"), 0);
    EXPECT_EQ(words(), "a b b");
    EXPECT_THAT(said, HasSubstr("has been changed and stays"));
}

// Areas belong to one state of one page. They vanish when the manager moves on, and they are
// refused when the picture has changed since they were drawn.
TEST_F(Manager, AreasCutOnlyThePictureTheyWereDrawnOn) {
    auto left_half = [&] {
        // The area covers 1 of 2 units across and the full height, so 248 by 350 becomes 124 by
        // 350.
        tvk_img_mng_set_save_str(manager, "width=2 height=2\nkind=128 x=0 y=0 w=1 h=2", true);
    };
    auto apply = [] { return ktl_script_signal_send("signal-ktl-virtual-rescan-confirm"); };
    auto size = [&] {
        std::pair<int, int> found;
        tvk_img_check_get_wh(store().file(place(), IMG_DATA_IMAGE), found.first, found.second);
        return found;
    };
    start_with({"a", "b"});
    send("set-viewer-x-y", "x=1&y=1");
    ASSERT_TRUE(drawn());
    left_half();
    tvk_img_mng_move_back(manager, 1);
    EXPECT_FALSE(tvk_img_mng_tools_present(manager));

    send("cmd", "rotate=90");
    // The turn is still under way, so the area refers to the upright picture. Applying it must do
    // nothing but report: the page ends as 350 by 248, turned and not cut.
    left_half(); // on the page as it stood before
    apply();
    ASSERT_TRUE(work_done() && drawn());
    EXPECT_EQ(size(), std::pair(350, 248));
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("changed meanwhile")));

    tvk_img_mng_move_end(manager);
    // Here the picture itself is unchanged and just not shown yet, so the area is valid and the
    // cut is made.
    left_half(); // before the view has loaded the page
    apply();
    ASSERT_TRUE(work_done());
    EXPECT_EQ(size(), std::pair(124, 350));
}

// The dialog must start in the folder that the setting names and list a file whose extension is in
// capital letters.
TEST_F(Manager, TheChooserOffersWhatACameraWrote) {
    start_with({});
    const std::string folder = job.folder / "card", photo = folder + "/IMG_0001.JPG";
    std::filesystem::create_directory(folder);
    write_jpeg(photo);
    ASSERT_EQ(ktl_env_set(nullptr, SYM_PATH, "MY_PICTURES_PATH", folder), 0);
    ignore_leaks();
    when_shown("GtkFileChooserDialog", [&](GtkWidget *dialog) {
        // Selecting is repeated until the file turns up, because an early attempt finds an empty
        // list.
        EXPECT_TRUE(wait_until([&] { // it reads its folder in the background
            gtk_file_chooser_select_all(GTK_FILE_CHOOSER(dialog));
            g_autofree char *file = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog));
            return cstr(file) == photo;
        }));
        click(dialog, "Open");
    });
    EXPECT_EQ(send("import-images"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(store().head().counters[CNT_IMAGE_IMPORTED], 1);
}

// The target is fixed when the import is asked for. In replace mode on page 1 the first readable
// file replaces "a" and the next goes behind it, giving "? ? b"; the unreadable one is left out
// and reported at the end. Imported pages have no settings and show as "?".
TEST_F(Manager, ImportsInOrderAndWaitsForAScan) {
    start_with({"a", "b"});
    const std::string wide = job.folder / "wide", narrow = job.folder / "narrow", bad = job.file("text");
    write_png(wide, {.width = 90});
    write_bmp(narrow, {.width = 30});
    tvk_img_mng_move_pos1(manager);
    tvk_img_mng_replace(manager, true);
    ASSERT_EQ(ktl::img_mng::import_files(self(), {bad, wide, narrow}), 0);
    tvk_img_mng_move_end(manager); // which must not cost the last page
    // While the lock is held, as during a scan, the import must store nothing; 200 ms of the main
    // loop give it the chance to go wrong.
    tvk_img_mng_set_lock(manager, true);
    ktl::iterate_until([] { return false; }, std::chrono::milliseconds(200));
    EXPECT_EQ(words(), "a b");
    tvk_img_mng_set_lock(manager, false);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "? ? b");
    EXPECT_EQ(store().entry(2).format, IMG_TYPE_BMP);
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("Files not imported: 1\nscan-")));

    EXPECT_EQ(send("duplicate-image"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(std::pair(words(), place()), std::pair(std::string("? ? b b"), 4)); // he had gone there
}

// The first import is asked for in insert mode at page 2. Once its first file is in, a scan in
// replace mode puts "x" in that file's place, and the two files left must still follow there in
// the mode of their request: "a x ? ? b c".
TEST_F(Manager, AnImportKeepsItsFilesTogetherAndLeavesTheOperatorWhereHeWent) {
    start_with({"a", "b", "c"});
    std::vector<std::string> files;
    for (int i = 0; i < 3; i++)
        write_png(files.emplace_back(job.folder / std::to_string(i)), {.width = 90});
    auto stored = [&](int pages) { return wait_until([&] { return store().count() >= pages; }); };
    tvk_img_mng_move_goto(manager, 1);
    tvk_img_mng_insert(manager, true);
    ASSERT_EQ(ktl::img_mng::import_files(self(), files), 0);
    ASSERT_TRUE(stored(4));
    EXPECT_EQ(place(), 2); // he has not moved, and sees what comes
    tvk_img_mng_replace(manager, true);
    scan("x");
    ASSERT_TRUE(work_done());
    EXPECT_EQ(std::pair(words(), place()), std::pair(std::string("a x ? ? b c"), 2));

    tvk_img_mng_replace(manager, false);
    tvk_img_mng_move_end(manager);
    ASSERT_EQ(ktl::img_mng::import_files(self(), files), 0);
    // The box stays open until the import has stored its first page, the seventh of the job. The
    // answer must then delete "c", the page asked about, while the rest of the import goes on at
    // the end.
    when_shown("TvkYesNo", [&](GtkWidget *question) {
        EXPECT_TRUE(stored(7));
        click(question, "Yes");
    });
    EXPECT_EQ(send("delete-image"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "a x ? ? b ? ? ?");
}

// Two copies are asked for with a stop between them, and one is made: the stop drops the earlier
// request and does not block later ones. Work that still runs when another job is opened must not
// reach the new job.
TEST_F(Manager, WorkEndsWithAStopAndWithItsJob) {
    start_with({"a"});
    send("duplicate-image");
    ktl_script_signal_send("signal-stop");
    send("duplicate-image");
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "a a");
    send("cmd", "rotate=90");
    const capture_folder other;
    ASSERT_TRUE(open(other.capture));
    settle();
    EXPECT_EQ(words(), "");
    scan("b");
    send("cmd", "rotate=90"); // and with the window
    gtk_widget_destroy(manager);
    settle();
}

// Reading the pipe blocks until somebody opens it for writing, so the import hangs in a way that a
// stop cannot end. Waiting for it must keep the main loop running, or the timer that opens the
// writing end would never fire.
TEST_F(Manager, TheWindowLivesWhileStoppedWorkEnds) {
    start_with({"a"});
    const std::string pipe = job.folder / "pipe"; // read only when somebody writes
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    ASSERT_EQ(ktl::img_mng::import_files(self(), {pipe}), 0);
    ktl_script_signal_send("signal-stop");
    bool is_alive = false;
    auto release = [&] {
        std::ofstream writer(pipe);
        is_alive = true;
        return false;
    };
    ktl::timer later;
    later.start(100, release);
    tvk_img_mng_finish_work(manager); // as before a job is closed
    EXPECT_TRUE(is_alive);
    // If the timer has not run, the worker still sits in the pipe and has to be freed here, or the
    // test could not end.
    if (!is_alive)
        release();
}

// The viewer is set to a copy command, so the file it was given turns up in the folder "seen",
// where its name can be checked.
TEST_F(Manager, OpensTheExternalViewerOnACopy) {
    start_with({"a"});
    const std::string seen = job.folder / "seen";
    std::filesystem::create_directory(seen);
    ASSERT_EQ(ktl_env_set(nullptr, SYM_PATH, "USER_IMAGE_VIEWER", "cp -t \"" + seen + "\""), 0);
    EXPECT_EQ(send("external-viewer"), 0);
    ASSERT_TRUE(work_done());
    ASSERT_THAT(boxes, ElementsAre());
    EXPECT_TRUE(wait_until([&] { return file_exists(seen + "/page-1.jpg"); }));

    // Where the configured one is not installed, the suite's own opens, in the folders of this program.
    KTL_ENV->path_bin = job.folder / "bin";
    std::filesystem::create_directory(KTL_ENV->path_bin);
    const std::string own_viewer = KTL_ENV->path_bin + "/ktl-view";
    // Stands in for the program's own viewer: it drops its first argument and writes down the
    // rest, which must be the home folder and the configuration path.
    write_file(own_viewer, "#!/bin/sh\nshift\necho \"$@\" >'" + seen + "/words'\n");
    std::filesystem::permissions(own_viewer, std::filesystem::perms::owner_all);
    std::filesystem::remove(seen + "/page-1.jpg");
    ASSERT_EQ(ktl_env_set(nullptr, SYM_PATH, "USER_IMAGE_VIEWER", "no-such-viewer \"%%s\""), 0);
    EXPECT_EQ(send("external-viewer"), 0);
    ASSERT_TRUE(work_done());
    EXPECT_THAT(boxes, ElementsAre());
    EXPECT_EQ(written_file(seen + "/words"),
              "-home " + ktl_get_home() + " -cfg " + ktl_get_cfg_path() + "\n");
}

// Undo buttons follow the page shown in their view, not the current page. Page 2 was turned, so
// just the second view offers an undo, whichever page is current.
TEST_F(Manager, EachViewUndoesTheChangesOfItsOwnPage) {
    start_with({"a", "b"});
    ASSERT_TRUE(drawn());
    EXPECT_EQ(send("turn-left"), 0); // the second, which is the current one
    ASSERT_TRUE(work_done());
    auto can_undo = [&](std::size_t index) {
        return gtk_widget_is_sensitive(find(view(index), "Undo the last change of the page"));
    };
    for (int current : {1, 2}) {
        ASSERT_TRUE(tvk_img_mng_move_goto(manager, current - 1));
        EXPECT_FALSE(can_undo(0)) << current;
        EXPECT_TRUE(can_undo(1)) << current;
    }
    ASSERT_TRUE(tvk_img_mng_move_goto(manager, 0));
    settle();
    // Page 1 is current when the button of the other view is pressed; the click must undo page 2
    // and make it current.
    real_click(find(view(1), "Undo the last change of the page"));
    EXPECT_TRUE(wait_until([&] { return store().entry(2).image_version == 0; }));
    EXPECT_EQ(place(), 2);
    EXPECT_FALSE(can_undo(1));
}

// An undo takes back the latest request, finished or not. The split gives page 2 its version 1.
// The first turn is undone while it runs. Of the two turns that follow the copy, the waiting one
// is dropped, so page 2 ends at version 2.
TEST_F(Manager, AnUndoTakesBackWhatWasAskedForLast) {
    start_with({"a", "b"});
    ASSERT_TRUE(drawn());
    auto undo = [] { return ktl_script_signal_send("signal-ktl-virtual-rescan-undo"); };
    tvk_img_mng_set_save_str(manager, "width=2 height=2\nkind=4 x=1 y=0 w=0 h=2", true);
    ASSERT_EQ(ktl_script_signal_send("signal-ktl-virtual-rescan-confirm"), 0);
    ASSERT_TRUE(work_done());
    ASSERT_EQ(words(), "a b b");
    EXPECT_EQ(send("turn-left"), 0);
    EXPECT_EQ(undo(), 0); // while it runs
    EXPECT_EQ(send("duplicate-image") + send("turn-left") + send("turn-left"), 0);
    EXPECT_EQ(undo(), 0); // while it waits
    ASSERT_TRUE(work_done());
    EXPECT_EQ(words(), "a b b b");
    EXPECT_EQ(store().entry(2).image_version, 2);
    tvk_img_mng_move_goto(manager, 1);
    // The first undo takes back the turn and the second the split, which removes the other half.
    // The copy stays, so "a b b b" becomes "a b b".
    EXPECT_EQ(undo() + undo(), 0);
    EXPECT_EQ(words(), "a b b");
    EXPECT_THAT(boxes, ElementsAre());
}

TEST_F(Manager, SaysWhyAJobDoesNotOpen) {
    show_manager();
    keep_screenshot(top(), "img-mng-empty");
    // No job is open, so each of the four signals answers 1.
    EXPECT_EQ(send("begin") + send("zomm-plus") + send("duplicate-image") + send("mark-all-images"), 4);
    {
        // Holding the store here makes the job look open in another program. It is released at the
        // end of the block, and the next attempt fails no longer for that reason.
        const auto elsewhere = img_store::open(job.capture);
        ASSERT_TRUE(store_page(*elsewhere, {{.typ = IMG_DATA_PLACEHOLDER}}));
        EXPECT_FALSE(open(job.capture));
    }
    // Without its list the job still opens: the list is made anew from the images, and the
    // operator is told.
    std::filesystem::remove(job.capture + "/file-list");
    EXPECT_TRUE(open(job.capture));
    settle();
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("open in another program"), HasSubstr("has been rebuilt")));
    EXPECT_TRUE(open(nullptr));
    EXPECT_EQ(tvk_img_mng_get_images(manager), 1);
    EXPECT_TRUE(img_store::open(job.capture));
}

// The backup knows page "a" alone, while the folder also holds the images of "b" and "c". "No"
// opens the job with one page and leaves the images in place, so the second round can ask again;
// "Yes" takes them in and reports the rebuilt list.
TEST_F(Manager, OffersTheImagesThatAnOldListLacks) {
    start_with({"a"});
    const std::string list = job.capture + "/file-list", backup = job.folder / "backup";
    ASSERT_EQ(file_list_copy(list, backup), 0);
    scan("b c");
    for (const auto &[answer, pages] : {std::pair("No", "a"), {"Yes", "a b c"}}) {
        // The job is let go before its list is exchanged.
        ASSERT_TRUE(open(nullptr));
        ASSERT_EQ(file_list_copy(backup, list), 0);
        when_shown("TvkYesNo", [&](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), HasSubstr("does not know: 2"));
            keep_screenshot(box, "img-mng-old-list");
            click(box, answer);
        });
        EXPECT_TRUE(open(job.capture));
        settle();
        EXPECT_EQ(words(), pages);
    }
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("has been rebuilt")));
}

// Each workspace has its own number of views. The first gets 2 by 2 from the dialog; the second
// asks for 9 across and is held to 4. Going back must bring 2 by 2 again.
TEST_F(Manager, TheGridFollowsWorkspaceAndSettings) {
    start_with({"a", "b", "c", "d", "e"});
    when_shown("TvkDialog", [](GtkWidget *dialog) {
        gtk_spin_button_set_value(GTK_SPIN_BUTTON(find(dialog, "views-y")), 2);
        keep_screenshot(dialog, "img-mng-window-count");
        click(dialog, "Ok");
    });
    EXPECT_TRUE(tvk_img_mng_change_windows(manager));
    ktl_script_signal_send("signal-workspace-change-02");
    send("set-viewer-x-y", "x=9&y=1");
    EXPECT_EQ(self().m.x, 4);
    settle();
    ASSERT_TRUE(drawn());
    keep_screenshot(top(), "img-mng-four");
    EXPECT_LE(top()->requisition.width, 1366);
    ktl_script_signal_send("signal-workspace-change-01");
    EXPECT_EQ(std::pair(self().m.x, self().m.y), std::pair(2, 2));

    KTL_ENV->DisplayDirection = 1;
    KTL_ENV->ScrollbarGravity = 3;
    // The changed settings are taken up on this signal. The first cell then lies to the right of
    // the second, and the current page is still the last.
    ktl_script_signal_send("signal-ktl-properties-changed");
    ASSERT_TRUE(drawn());
    settle();
    EXPECT_GT(self().m.cells[0]->allocation.x, self().m.cells[1]->allocation.x);
    EXPECT_EQ(place(), 5);
    keep_screenshot(top(), "img-mng-grid");
}

// The program that shows a manager by itself must open a job file and return 0 when its window is
// closed. With no file among its arguments it returns 1.
TEST_F(Manager, TheHarnessShowsAJob) {
    const std::string job_file = job.folder / "1.ktl-job";
    ASSERT_EQ(tvk_job_write_ktl_job(job.capture, job_file), 0);
    const char *argv[] = {"img-mng", job_file.c_str()};
    // Set up beforehand, since the main function returns only after the window has been closed.
    // The job has no pages, hence "0/0".
    when_shown("GtkWindow", [](GtkWidget *window) {
        EXPECT_THAT(visible_texts(window), HasSubstr("0/0"));
        close_window(window);
    });
    EXPECT_EQ(main_img_mng(2, const_cast<char **>(argv)), 0);
    EXPECT_EQ(main_img_mng(1, const_cast<char **>(argv)), 1);
}

} // namespace
