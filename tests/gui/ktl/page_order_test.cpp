// Where pages go when an operator works with keys. Books are written as the numbers of their scans; "2'" is a
// half of scan 2, "_" a placeholder.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/signals/register.h"
#include "gui/toolkit/main_thread.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "test-gui/gui_test.h"
#include "test-gui/screen.h"

#include <filesystem>
#include <map>
#include <sstream>

using namespace ktl::test;

namespace {

// Splits pages with the simulated scanner on this machine.
class OldRescan : public gui_test {
protected:
    // The service member is constructed before this body runs, so its port is known and can be
    // written into the scanner configuration here.
    OldRescan() {
        global_prop.old_vr = 1;
        EXPECT_EQ(ktl_scanner_cfg_create_virtual_rescan(KTL_ENV->path_cfg_scanner, service.port()), 0);
    }
    // The flag is global to the process; left at 1 it would send later tests down the old path.
    ~OldRescan() override { global_prop.old_vr = 0; }
    skv_srv service{{"-image_magick_exe", "convert", "-image_enhancement", "true"}};
};

// Works one workstation with real keys and signals and reads the page list back as a string.
// Helpers that press a key or send a signal wait for its effect, so that the next step finds a
// finished page list.
class PageOrder : public gui_test {
protected:
    // The station goes first, while the environment it was built in still exists; the base class
    // comes last.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // A reference to the manager's live state, so a waiting loop that calls this again sees
    // changes as they happen.
    decltype(TvkImgMng::m) &pages() { return ktl::img_mng::manager(station->ktl->m.img_mng).m; }
    void press(const char *keys) { xdotool({"key", keys}); }

    // The next sheet, by a key that scans.
    void scan(const char *key) {
        // Sheets number on from those already scanned: in a book of two pages the first scanning
        // key brings sheet 3.
        station->lay_on(++sheet);
        // The back gets the same picture as the front, so a duplex scan of sheet 3 reads as "3 3".
        for (const std::string file : {"image", "preview"}) // for a duplex scan
            std::filesystem::copy_file(station->scanner.folder() / (file + ".jpg"),
                                       station->scanner.folder() / (file + ".back.jpg"),
                                       std::filesystem::copy_options::overwrite_existing);
        // The wait goes by the next id and not by the number of pages, because a scan that
        // replaces a page leaves that number as it was. It must be read before the key is pressed.
        // The flags and the scanner have to be idle too, otherwise the back of a duplex sheet
        // could still be on its way.
        const int next_id = pages().store->head().next_id;
        press(key);
        EXPECT_TRUE(wait_until([&] {
            return pages().store->head().next_id > next_id && !global_flags.flags
                   && !station->ktl->m.scanner->is_running();
        })) << key;
    }

    // The signal returns before the page work is done, so this waits for that work to end. The
    // signal's own result is not checked; a step that had no effect shows up in the book.
    void edit(cstr signal, cstr msg = nullptr) {
        ktl_script_signal_send(signal, msg);
        EXPECT_TRUE(wait_until([&] { return !pages().work.is_running(); })) << signal.c_str();
    }

    void split() {
        const int next_id = pages().store->head().next_id;
        // A line across the page at half its height: the string brings its own scale of 2 by 2, so
        // y=1 is the middle and w=2 the full width, whatever size the page has.
        tvk_img_mng_set_save_str(station->ktl->m.img_mng, "width=2 height=2\nkind=8 x=0 y=1 w=2 h=0", 1);
        edit("signal-ktl-virtual-rescan-confirm");
        EXPECT_GT(pages().store->head().next_id, next_id);
    }

    // The answer to the question must be arranged before the key is pressed, since the question
    // appears as a result of the key. The wait needs the number of pages from before the deletion.
    void remove() {
        when_shown("TvkYesNo", [](GtkWidget *question) { click(question, "Yes"); });
        const int count = station->page_count();
        press("alt+Delete");
        EXPECT_TRUE(wait_until([&] { return station->page_count() < count; }));
        settle(); // the question's window would get the next key
        // Brings the pointer back onto the main window, where the following keys are meant to go.
        xdotool(pointer_to(station->ktl->m.status, 5, 5));
    }

    // Needs a page that was deleted before; with nothing to put back the number of pages would not
    // grow and the wait would fail.
    void put_back() {
        const int count = station->page_count();
        press("alt+Insert");
        EXPECT_TRUE(wait_until([&] { return station->page_count() > count; }));
    }

    // Waits for the exact place, so the steps must stay inside the book: "left" on the first page
    // fails here instead of passing as a step without effect.
    void go(const char *key, int by) {
        const int place = pages().current;
        press(key);
        EXPECT_TRUE(wait_until([&] { return pages().current == place + by; })) << key;
    }

    // Reads the numbers back from the pictures: the width is 100 plus the number of the sheet, and
    // a height below 100 marks a half. Sheet 9 is 109 by 140 and gives "9"; its half is 109 by 70
    // and gives "9'". A placeholder is not measured, so its width stays 0 and it becomes "_".
    // Places count from 1.
    std::string book() {
        std::string book;
        for (int place = 1; place <= pages().store->count(); place++) {
            int width = 0, height = 0;
            if (!(pages().store->entry(place).flag & IMG_FLAG_PLACEHOLDER))
                tvk_img_check_get_wh(pages().store->file(place, IMG_DATA_IMAGE), width, height);
            book += (place > 1 ? " " : "")
                    + (width ? std::to_string(width - 100) + (height < 100 ? "'" : "") : "_");
        }
        return book;
    }

    // Runs the words from left to right. A word that is not in the table is taken for a key that
    // scans, so a misspelled step is pressed as a key and fails in the wait of scan().
    void work(const std::string &steps) {
        const std::map<std::string, std::function<void()>> known = {
            {"left", [&] { go("alt+Left", -1); }},
            {"right", [&] { go("alt+Right", 1); }},
            {"delete", [&] { remove(); }},
            {"back", [&] { put_back(); }},
            {"insert-mode", [&] { edit("signal-img-mng-toggle-insert-mode", "toggle"); }},
            {"replace-mode", [&] { edit("signal-img-mng-toggle-replace-mode", "toggle"); }},
            {"duplex", [&] { edit("signal-script-settings-set", "duplex:on"); }},
            {"simplex", [&] { edit("signal-script-settings-set", "duplex:off"); }},
            {"placeholder", [&] { edit("signal-img-mng-insert-placeholder"); }},
            {"duplicate", [&] { edit("signal-img-mng-duplicate-image"); }},
            {"split", [&] { split(); }},
            {"turn", [&] { edit("signal-img-mng-cmd", "rotate=180"); }},
            {"undo", [&] { edit("signal-ktl-virtual-rescan-undo"); }},
            {"undo-all", [&] { edit("signal-ktl-virtual-rescan-undo-all"); }},
            {"reopen", [&] {
                 const std::string job = station->ktl->m.job_file.value();
                 EXPECT_EQ(ktl_script_signal_send("signal-ktl-job-load", job), 0);
             }}};
        std::istringstream words(steps);
        for (std::string word; words >> word;)
            if (const auto step = known.find(word); step != known.end())
                step->second();
            else
                scan(word.c_str());
    }

    // Optional, so that TearDown can destroy it before the environment goes.
    std::optional<workstation> station{env.home.path()};
    int sheet = 0;
};

// The texts use their own key as value, which makes a mix-up between them visible. The final "2"
// proves that F8 did replace the picture while the texts stayed.
TEST_F(PageOrder, F8KeepsWhatWasTypedForThePage) {
    station->scan(++sheet);
    for (const char *key : {"user_name", "masking_name", "user_text"})
        ASSERT_TRUE(pages().store->set_text(1, key, key));
    settle();
    scan("F8");
    for (const char *key : {"user_name", "masking_name", "user_text"})
        EXPECT_EQ(page_info_get(pages().store->file(1, IMG_DATA_INFO), key), key);
    EXPECT_EQ(book(), "2");
}

// The inner block ends the workstation before the environment is taken down.
TEST_F(OldRescan, AnUndoTakesBackTheWholeSplitOfTheOldRescan) {
    {
        workstation w(env.home.path());
        GtkWidget *pages = w.ktl->m.img_mng;
        w.scan(9);
        settle();
        // Sheet 9 is 109 by 140, so y=70 cuts it in the middle.
        tvk_img_mng_set_save_str(pages, "width=109 height=140\nkind=8 x=0 y=70 w=109 h=0", 1);
        w.scan(2, "signal-ktl-virtual-rescan-confirm");
        EXPECT_EQ(w.page_count(), 2);
        // Positions count from 0 here, so this is the second half. The undo must find the whole
        // split from there as well and leave the one page "9".
        tvk_img_mng_move_goto(pages, 1);
        ktl_script_signal_send("signal-ktl-virtual-rescan-undo");
        EXPECT_EQ(w.pages(), "9");
    }
    ktl_env_deinit();
}

// One case: the steps are in the words that work() knows, the expected book in the form that
// book() returns.
struct row {
    int pages; // of the book; the last one is the current one
    const char *steps, *book;
};

// The parameter is a whole table, so its rows run one after the other on the same workstation.
class Keys : public PageOrder, public testing::WithParamInterface<std::vector<row>> {};

TEST_P(Keys, PutPagesWhereTheOperatorMeantThem) {
    bool first = true;
    for (const row &each : GetParam()) {
        // The first row uses the job that the workstation came with; later rows open a new one, so
        // pages of one row do not reach the next.
        if (!std::exchange(first, false))
            station->new_job();
        edit("signal-script-settings-set", "duplex:off"); // a new job begins with the last one's settings
        // The count restarts at 0 and is raised in the body, so it ends at the number of pages and
        // the first key in the steps scans the sheet after that.
        for (sheet = 0; sheet < each.pages;)
            station->scan(++sheet);
        settle();
        work(each.steps);
        EXPECT_EQ(book(), each.book) << each.pages << " pages: " << each.steps;
    }
}

// F7 puts a page before the current one, and a run of them keeps its order: with 2 current, sheet
// 3 goes before 2 and sheet 4 after 3, giving "1 3 4 2". Moving away and back ends the run, so
// sheet 5 then goes before the current 4. F8, a deletion or a duplicate inside the run does not
// end it. The mode steps toggle, and some rows leave the mode on, so the rows count on a new job
// beginning with it off.
const std::vector<row> inserts = {{2, "F7 F7", "1 3 4 2"},
                                  {2, "F7 F7 left right F7", "1 3 5 4 2"},
                                  {2, "F5 F7", "1 2 4 3"},
                                  {2, "F8 F7", "1 4 3"},
                                  {2, "F7 F8 F7", "1 4 5 2"},
                                  {2, "F7 F5 F7", "1 3 2 5 4"},
                                  {2, "F7 delete F7", "1 4 2"},
                                  {2, "F7 F7 delete back F7", "1 3 4 5 2"},
                                  {2, "F7 duplicate F7", "1 3 3 4 2"},
                                  {2, "placeholder placeholder F7", "1 _ _ 3 2"},
                                  {2, "duplex F7 F7", "1 3 3 4 4 2"},
                                  {2, "duplex F7 F8 F7", "1 4 4 5 5 2"},
                                  {2, "insert-mode F5 F5 F8 F5", "1 3 5 6 2"},
                                  {2, "insert-mode F5 split F5", "1 3' 3' 4 2"},
                                  {2, "insert-mode F5 turn F5 insert-mode F5", "1 3 4 2 5"}};

// A page returns next to its old neighbours and not to a stored number: page 2, deleted before
// page 1 is split, comes back at place 3, behind both halves. In insert mode it goes before the
// current page instead, so 5 lands before 2. The last row shows a deletion that outlasts reopening
// the job.
const std::vector<row> put_backs = {{5, "left left left delete F5 back", "1 2 3 4 5 6"},
                                    {5, "left left left delete left split back", "1' 1' 2 3 4 5"},
                                    {3, "left delete F7 F7 back", "1 2 4 5 3"},
                                    {3, "delete F5 back", "1 2 3 4"},
                                    {5, "delete left left insert-mode back", "1 5 2 3 4"},
                                    {3, "delete reopen F5", "1 2 4"}};

// An undo works from either half and after reopening. A half that was turned since the split is
// kept: undoing from its untouched neighbour restores the whole page there, so "2' 2'" becomes "2
// 2'". Repeated undos go back one change at a time, while undo-all drops the turn together with
// the split.
const std::vector<row> splits = {{2, "split undo", "1 2"},
                                 {2, "split right undo", "1 2"},
                                 {2, "split reopen undo", "1 2"},
                                 {2, "split right turn left undo", "1 2 2'"},
                                 {2, "split turn right undo", "1 2' 2"},
                                 {2, "split split undo undo", "1 2"},
                                 {2, "turn split right undo undo", "1 2"},
                                 {2, "split right turn undo-all", "1 2"}};

// In duplex a replacement takes both sides of the sheet, so "1 2 2" becomes "1 3 3"; in simplex F8
// replaces just the current side. A single page gives way to two, as in "4 4 2 3", and its
// neighbours stay. In the first row the emptied book has nothing to replace: sheet 3 is added and
// sheet 4 then replaces it.
const std::vector<row> replacements = {{2, "replace-mode delete delete F5 F5", "4"},
                                       {3, "left left duplex F8", "4 4 2 3"},
                                       {3, "left delete left duplex F8 back", "4 4 2 3"},
                                       {2, "replace-mode F5 F5 replace-mode F5", "1 4 5"},
                                       {1, "duplex F5 F8", "1 3 3"},
                                       {1, "duplex F5 F5 left left F8 F8 right right F8", "1 5 5 6 6"},
                                       {1, "duplex F5 simplex F8 left F8", "1 4 3"},
                                       {1, "duplex F5 delete F8 back", "1 3 3 2"},
                                       {1, "duplex replace-mode F5 F5 replace-mode F5", "3 3 4 4"}};

// Values() passes the table as one parameter, where ValuesIn() would make a test of each row and
// not fit the vector that Keys takes.
INSTANTIATE_TEST_SUITE_P(Inserts, Keys, testing::Values(inserts));
INSTANTIATE_TEST_SUITE_P(PutBack, Keys, testing::Values(put_backs));
INSTANTIATE_TEST_SUITE_P(Splits, Keys, testing::Values(splits));
INSTANTIATE_TEST_SUITE_P(Replaces, Keys, testing::Values(replacements));

} // namespace
