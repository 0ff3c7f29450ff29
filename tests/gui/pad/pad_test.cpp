// The stand-alone capture pad against a real simulated scanner.
#include "gui/pad/capture_pad.h"

#include "base/files/dir.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/dialog/register.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/register.h"
#include "gui/toolkit/register.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/view/view.h"
#include "test-gui/gui_test.h"
#include "test-gui/list_rows.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/skv_srv.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

int send(cstr signal, cstr msg = nullptr) {
    return ktl_script_signal_send(signal, msg);
}

// Sheets are told apart by their width.
void lay_on(const skv_srv &scanner, int width, const std::string &side = "") {
    // Image and preview get the same width, so either one identifies the sheet. With the side
    // ".back" the names become image.back.jpg and preview.back.jpg, which a duplex scan delivers
    // as the second page.
    for (const char *name : {"image", "preview"})
        write_jpeg(scanner.folder() / (name + side + ".jpg"), {.width = width, .height = 140});
}

int width_of(const std::string &file) {
    int width = 0;
    gdk_pixbuf_get_file_info(file.c_str(), &width, nullptr);
    return width;
}

// A missing folder counts as an empty one. The names are sorted because a directory has no fixed
// order and ElementsAre compares by position; "Image01-2.jpg" comes before "Image01.jpg", since
// '-' sorts before '.'.
std::vector<std::string> files_in(const std::string &folder) {
    auto names = file_exists(folder) ? dir_list(folder).value() : std::vector<std::string>();
    std::ranges::sort(names);
    return names;
}

// Has the signature of a GtkCallback so that it can pass itself on to gtk_container_foreach(). A
// hidden widget is skipped with all that is in it. The tests rely on the order found here, as they
// address entries by index.
void collect_entries(GtkWidget *widget, gpointer found) {
    if (!gtk_widget_get_visible(widget))
        return;
    if (GTK_IS_ENTRY(widget))
        static_cast<std::vector<GtkEntry *> *>(found)->push_back(GTK_ENTRY(widget));
    else if (GTK_IS_CONTAINER(widget))
        gtk_container_foreach(GTK_CONTAINER(widget), collect_entries, found);
}

// Each test gets its own scanner, with a front 101 wide and a back 102 wide, and its own home.
// Nothing is opened by the constructor, so a test can first write the session, the keys or the
// environment that the pad shall find, and then call open().
class Pad : public gui_test {
protected:
    Pad() {
        // Signal handlers are global to the process, so those of an earlier test go before the
        // five groups are registered anew.
        ktl_script_signal_all_free();
        for (auto add : {ktl::register_toolkit, ktl::register_signals, ktl::register_script,
                         ktl::register_dialog, ktl::register_fields})
            add();
        lay_on(scanner, 101);
        lay_on(scanner, 102, ".back");
        // Saved pages are looked for here, as long as the session names no other destination.
        KTL_ENV->path_my_pictures = pictures;
        std::filesystem::create_directories(pictures);
    }
    void TearDown() override {
        // The pad's reference is dropped while the base class still has its environment up, and
        // not when the members are destroyed after that.
        pad = {};
        gui_test::TearDown();
    }

    // A test may call this again, to start a second pad on the same session. That replaces window
    // and pad, and the old pad loses this reference, so a test that still needs it must keep one
    // of its own. Settings such as "duplex:on" can be merged only afterwards, as set() goes
    // through the open pad.
    void open(bool batch = false) {
        window = tvk_top_new(800, 600);
        pad = ktl::ref(TVK_CAPTURE_PAD(tvk_capture_pad_new(window, true)));
        gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(pad.get()));
        pad->m.capture_path = env.home / "capture";
        tvk_capture_pad_set_scanner(pad.get(), {.host = scanner.host()});
        tvk_capture_pad_init_hotkey(pad.get(), hotkey_init(window));
        // The lambda holds the fixture and not the widget, so it saves the pages of the pad that
        // was opened last.
        tvk_capture_pad_add_command(pad.get(), "signal-pad-save-image",
                                    [this] { return tvk_capture_pad_copy(pad.get(), true, true); });
        tvk_capture_pad_set_displays(pad.get(), 1, 1);
        tvk_capture_pad_set_menu(pad.get(), "pad-standalone-menu.ktl-scr");
        tvk_capture_pad_set_scan_ctrl_flag(pad.get(), batch, TVK_SCAN_CTRL_BATCH);
        gtk_widget_show_all(window);
        tvk_capture_pad_setup(pad.get());
        set("fileformat:jpeg");
    }
    void set(cstr settings) { tvk_settings_merge_par_str(pad->m.settingsWin, settings); }
    // Each call makes a new object from the session file. A change counts for the pad only when
    // ktl_cfg_write() has written it, which the two setters below do at once.
    static std::shared_ptr<ktl_cfg_t> session() {
        EXPECT_TRUE(ktl::pad::read_session("default"));
        return ktl_cfg_new(ktl::pad::session_file("default", "pad-session"), 0);
    }
    // A failed ASSERT leaves just this helper, and the test runs on with the failure recorded.
    // GoogleTest permits ASSERT in functions without a result only, so the helpers that use it are
    // void.
    void set_in_session(cstr key, int value) {
        const auto cfg = session();
        ktl_cfg_id_set_int(&cfg->item, key, value);
        ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    }
    void set_destination(cstr folder) {
        const auto cfg = session();
        ktl_cfg_id_set_str(&cfg->item, "pad.image_path", folder);
        ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    }
    // With the names that are offered.
    int save() {
        // The answer is arranged first, because the copy does not return until its dialog has been
        // closed.
        answer_when_shown("TvkPadDialog", "Ok");
        return tvk_capture_pad_copy(pad.get(), true, true);
    }
    void wait_for_scan_end() {
        ASSERT_TRUE(wait_until([this] { return !pad->m.scanner->is_running(); }));
    }
    // When the pad declines to start, for example after a "No", no scan is running and the wait
    // has nothing to wait for.
    void scan() {
        send("signal-pad-single-scan");
        wait_for_scan_end();
    }
    // Counts all pages in the list, those from before included, and returns while the batch is
    // still running. A test that needs a steady list has to stop the batch and wait for its end.
    void start_batch(std::size_t pages) {
        send("signal-pad-batch-scan");
        ASSERT_TRUE(wait_until([&] { return pad->m.pad_list.size() >= pages; }));
    }
    // Fills in the dialog and gives back the result of the copy: 0 when the pages were saved, 1
    // when some were not. The first entry is the destination, so with {"Front", "Back"} there must
    // be three, and "Front" goes into entries.at(1). The names are captured by value, as the
    // callback runs later, from within the copy.
    int save_as(std::vector<std::string> names) {
        when_shown("TvkPadDialog", [=](GtkWidget *dialog) {
            std::vector<GtkEntry *> entries;
            collect_entries(dialog, &entries);
            EXPECT_EQ(entries.size(), names.size() + 1) << "the destination, and a name for each image";
            for (std::size_t n = 0; n < names.size(); n++)
                gtk_entry_set_text(entries.at(n + 1), names[n].c_str());
            click(dialog, "Ok");
        });
        return tvk_capture_pad_copy(pad.get(), true, true);
    }
    // One number for each view, in their order, with 0 for an empty one: {101, 102} after a duplex
    // scan, {0, 0} once both pages are saved. A view loads its image in its own time, so each is
    // waited for before it is read.
    std::vector<int> widths_shown() {
        std::vector<int> widths;
        for (GtkWidget *view : pad->m.views) {
            EXPECT_TRUE(wait_until([view] { return !tvk_view_busy(view); }));
            widths.push_back(tvk_view_if_image_present(view) ? width_of(tvk_view_get_image_name(view)) : 0);
        }
        return widths;
    }

    skv_srv scanner;
    // The blank in the name makes the tests cover paths that need quoting, as in the command of
    // the external viewer.
    const std::string pictures = env.home / "My pictures";
    GtkWidget *window = nullptr;
    ktl::ref<TvkCapturePad> pad;
};

TEST_F(Pad, SavesBothSidesUnderTheirNamesAndAsksBeforeItReplacesThem) {
    open();
    set("duplex:on");
    scan();
    EXPECT_THAT(widths_shown(), ElementsAre(101, 102));
    EXPECT_EQ(save_as({"Front", "Back"}), 0);
    EXPECT_THAT(files_in(pictures), ElementsAre("Back.jpg", "Front.jpg"));
    EXPECT_EQ(width_of(pictures + "/Back.jpg"), 102);
    EXPECT_THAT(widths_shown(), ElementsAre(0, 0));

    // Only the front changes, to 103, so that Front.jpg shows by its width whether it is the old
    // file or the new one.
    lay_on(scanner, 103);
    scan();
    // Two dialogs come up within one save: the names, then a single question that lists both
    // existing files. "No" gives 1, leaves the files alone and keeps the pages, so the same names
    // can be tried again with "Yes".
    const auto question = answer_when_shown("TvkYesNo", "No");
    EXPECT_EQ(save_as({"Front", "Back"}), 1);
    EXPECT_THAT(*question, HasSubstr("Front.jpg\n" + pictures + "/Back.jpg"));
    EXPECT_EQ(width_of(pictures + "/Front.jpg"), 101);
    answer_when_shown("TvkYesNo", "Yes");
    EXPECT_EQ(save_as({"Front", "Back"}), 0);
    EXPECT_EQ(width_of(pictures + "/Front.jpg"), 103);
}

TEST_F(Pad, APageThatCannotBeSavedStays) {
    open();
    set("duplex:on");
    scan();
    const auto refusal = answer_when_shown("TvkMsg", "Ok");
    // The two names differ as text but lead to one file. The refusal comes before anything is
    // written, hence the empty folder.
    EXPECT_EQ(save_as({"Same", "./Same"}), 1);
    EXPECT_THAT(*refusal, HasSubstr("same name"));
    EXPECT_THAT(files_in(pictures), ElementsAre());

    // To cancel is no failure: the result is 0, although both pages are still in the pad.
    answer_when_shown("TvkPadDialog", "Cancel");
    EXPECT_EQ(tvk_capture_pad_copy(pad.get(), true, true), 0);
    EXPECT_THAT(widths_shown(), ElementsAre(101, 102));

    std::filesystem::create_directories(pictures);
    // A plain file stands where "file/Back" needs a folder, so the second page cannot be written
    // while the first can. Front leaves the pad, the back moves up into the first view, which
    // gives {102, 0}, and the next save asks for one name only.
    write_file(pictures + "/file", "in the way");
    const auto failure = answer_when_shown("TvkMsg", "Ok");
    EXPECT_EQ(save_as({"Front", "file/Back"}), 1);
    EXPECT_THAT(*failure, HasSubstr("not saved yet: 1"));
    EXPECT_THAT(widths_shown(), ElementsAre(102, 0));
    EXPECT_EQ(save_as({"Back"}), 0);
    EXPECT_EQ(width_of(pictures + "/Front.jpg"), 101);
    EXPECT_EQ(width_of(pictures + "/Back.jpg"), 102);
}

TEST_F(Pad, ABatchKeepsEveryPageThroughAChangeOfTheGridAndAPartialSave) {
    open(true);
    // Duplex is switched on while the batch runs. That calls for a second view, but the grid has
    // to wait for the scan's end, since the pages are just being put into the views.
    start_batch(3);
    set("duplex:on");
    EXPECT_EQ(pad->m.views.size(), 1U) << "not while the scan fills them";
    send("signal-pad-scan-stop");
    wait_for_scan_end();
    EXPECT_THAT(widths_shown(), ElementsAre(101, 101));

    std::set<std::string> files;
    // A set drops duplicates, so equal sizes prove that no two pages of the batch share an image
    // file.
    for (const pad_list_entry_t &page : pad->m.pad_list)
        files.insert(page.image);
    // The batch may have brought more than 3 pages before it stopped, so the rest is reckoned from
    // the real number: of 5 pages, 3 stay after two were saved.
    const std::size_t pages = pad->m.pad_list.size();
    EXPECT_EQ(files.size(), pages);
    EXPECT_EQ(save_as({"a", "b"}), 0);
    EXPECT_EQ(pad->m.pad_list.size(), pages - 2);
    EXPECT_THAT(visible_texts(window), HasSubstr("not saved yet: " + std::to_string(pages - 2)));
}

TEST_F(Pad, AsksBeforeANewScanOrTheExitCostsPages) {
    open();
    scan();
    lay_on(scanner, 103);
    // The scanner now holds sheet 103, so a view that still shows 101 proves that "No" has
    // prevented the scan. For the exit it proves that the pad is still there with its page.
    for (const char *signal : {"signal-pad-single-scan", "signal-pad-exit"}) {
        const auto question = answer_when_shown("TvkYesNo", "No");
        send(signal);
        EXPECT_THAT(*question, HasSubstr("Images not saved"));
        EXPECT_THAT(widths_shown(), ElementsAre(101));
    }
    answer_when_shown("TvkYesNo", "Yes");
    scan();
    EXPECT_THAT(widths_shown(), ElementsAre(103));
}

TEST_F(Pad, OffersNamesThatAreFree) {
    open();
    set("duplex:on");
    // The first round writes Image01.jpg and Image02.jpg. The second finds them taken and offers
    // the same names with "-2", the third with "-3", and no question about replacing is answered
    // here.
    for (int sheet = 0; sheet < 3; sheet++) {
        scan();
        EXPECT_EQ(save(), 0);
    }
    EXPECT_THAT(files_in(pictures), ElementsAre("Image01-2.jpg", "Image01-3.jpg", "Image01.jpg",
                                                "Image02-2.jpg", "Image02-3.jpg", "Image02.jpg"));
}

TEST_F(Pad, WithoutQuestionsAboutNamesEveryPageOfABatchGetsOne) {
    // Written before open(), so that the pad starts with it. No dialog is answered in this test:
    // the copy must get through the whole batch without one.
    set_in_session("pad.capture_to_image_path", 1);
    open(true);
    start_batch(3);
    send("signal-pad-scan-stop");
    wait_for_scan_end();
    const std::size_t pages = pad->m.pad_list.size();
    EXPECT_EQ(tvk_capture_pad_copy(pad.get(), true, true), 0);
    EXPECT_TRUE(pad->m.pad_list.empty());
    // Whatever else lies in the folder does not matter. The count is signed, so the number of
    // pages is converted to compare like with like.
    EXPECT_EQ(std::ranges::count_if(files_in(pictures),
                                    [](const std::string &name) { return name.ends_with(".jpg"); }),
              std::ptrdiff_t(pages));
}

// Its disk may be off, and would hide what is written in its place.
TEST_F(Pad, ADestinationIsMadeOnlyWhenTheOperatorSaysSo) {
    const std::string missing = env.home / "disk/scans";
    set_destination(missing);
    open();
    // With "No" there is neither a page nor a folder. With "Yes" further down, the same scan makes
    // the folder.
    const auto question = answer_when_shown("TvkYesNo", "No");
    scan();
    EXPECT_THAT(*question, HasSubstr(missing));
    EXPECT_TRUE(pad->m.pad_list.empty());
    EXPECT_FALSE(file_exists(missing));
    answer_when_shown("TvkYesNo", "Yes");
    scan();
    EXPECT_TRUE(file_exists(missing));

    // std::filesystem::remove() takes an empty folder only and throws otherwise, so this also
    // shows that the scan has left its files elsewhere. With the folder gone again, saving asks
    // once more, and a "No" keeps the page.
    std::filesystem::remove(missing);
    answer_when_shown("TvkYesNo", "No");
    EXPECT_EQ(save(), 1);
    EXPECT_THAT(widths_shown(), ElementsAre(101));
    EXPECT_FALSE(file_exists(missing));

    // A relative path is refused with a message, as it would depend on where the program was
    // started. A leading "~" is accepted, and read_session() returns it as the home directory.
    set_destination("scans");
    const auto refusal = answer_when_shown("TvkMsg", "Ok");
    EXPECT_EQ(save(), 1);
    EXPECT_THAT(*refusal, HasSubstr("full path"));
    set_destination("~/pages");
    EXPECT_EQ(ktl::pad::read_session("default")->image_path, std::string(g_get_home_dir()) + "/pages");
}

TEST_F(Pad, ScansThatWereGivenUpGoAtOnce) {
    open();
    scan();
    // A copy of the name, because the list entry itself goes when the next scan replaces the page.
    const std::string image = pad->m.pad_list.at(0).image;
    answer_when_shown("TvkYesNo", "Yes");
    scan();
    EXPECT_FALSE(file_exists(image));
    EXPECT_TRUE(file_exists(pad->m.pad_list.at(0).image));
}

TEST_F(Pad, EndsInTheMiddleOfABatchAndOpensWithTheSameSettings) {
    open();
    set("duplex:on");
    start_batch(2);
    // Sent while pages are still coming in. The fixture's reference keeps the object alive after
    // its window has gone, so that m.destroyed can be read, and the flag of the running scan must
    // have been cleared as well.
    send("signal-exit");
    EXPECT_TRUE(pad->m.destroyed);
    EXPECT_EQ(global_flags.flags & GLOBAL_SCAN_PAD, 0U);

    set_in_session("pad.display_direction", 1);
    answer_when_shown("TvkAsk", "Delete"); // of the batch
    open();
    // open() asks for a single display, and this test does not set duplex again, so the second
    // view comes from the settings that the first pad has left.
    ASSERT_EQ(pad->m.views.size(), 2U);
    settle();
    // The direction 1 puts the first view below the second, and y grows downwards. Allocations are
    // valid only after the layout, hence the settle() before.
    EXPECT_GT(pad->m.views[0]->allocation.y, pad->m.views[1]->allocation.y);
}

TEST_F(Pad, SavesByItselfStraightIntoTheDestinationAndOverNothing) {
    set_in_session("pad.auto_save", 1);
    set_in_session("pad.capture_to_image_path", 1);
    open();
    // Both scans are saved without a dialog. The second must step aside to Image01-2.jpg, and the
    // check after the loop shows that the first file still has its 103.
    for (const auto &[width, name] : {std::pair(103, "Image01.jpg"), {104, "Image01-2.jpg"}}) {
        lay_on(scanner, width);
        scan();
        EXPECT_EQ(width_of(pictures + '/' + name), width);
    }
    EXPECT_EQ(width_of(pictures + "/Image01.jpg"), 103);
    EXPECT_THAT(widths_shown(), ElementsAre(104));
    // The last page is still on display, but its file is already the saved one, so closing the pad
    // must not take it away.
    gtk_widget_destroy(window);
    pad = {};
    EXPECT_THAT(files_in(pictures), ElementsAre("Image01-2.jpg", "Image01.jpg"));
}

// Two operators with one destination, whose scans go straight there.
TEST_F(Pad, PadsSideBySideKeepTheirOwnPages) {
    set_in_session("pad.capture_to_image_path", 1);
    open(true);
    // A second reference, without which the next open() would let go of the first pad.
    const ktl::ref<TvkCapturePad> first = pad;
    scan();
    // Signals reach all handlers in this process. With the first pad still listening, the second
    // scan command would start both of them, and its page 101 would be replaced by 105.
    ktl_script_signal_rem_dst(first.get()); // the commands of another program
    lay_on(scanner, 105);
    open(true);
    scan();
    const auto &mine = first->m.pad_list.at(0), &other = pad->m.pad_list.at(0);
    EXPECT_EQ(width_of(mine.image), 101);
    EXPECT_EQ(width_of(mine.preview), 101);
    EXPECT_EQ(width_of(other.image), 105);
}

// Accounts and workstations with one home share their sessions.
TEST_F(Pad, SavesWhereItSaysAndLeavesTheSessionAsAColleagueHasSetItMeanwhile) {
    open();
    scan();
    // The session changes while the dialog is open. The page goes where the dialog says, into
    // pictures, and the new name is stored, but the destination in the session stays the one that
    // was written meanwhile. The callback may capture by reference, since it runs within the copy
    // below.
    when_shown("TvkPadDialog", [&](GtkWidget *dialog) {
        set_destination(env.home / "elsewhere");
        std::vector<GtkEntry *> entries;
        collect_entries(dialog, &entries);
        gtk_entry_set_text(entries.at(1), "atlas");
        click(dialog, "Ok");
    });
    EXPECT_EQ(tvk_capture_pad_copy(pad.get(), true, true), 0);
    EXPECT_THAT(files_in(pictures), ElementsAre("atlas.jpg"));
    EXPECT_EQ(ktl::pad::read_session("default")->image_path, env.home / "elsewhere");
    EXPECT_EQ(ktl::pad::read_session("default")->names[0], "atlas");

    // What he calls his own image is no reason to refuse ours.
    scan();
    // The session now names another folder, so the destination has to be typed. Both sides have
    // changed the first name: the file becomes lisbon.jpg as entered here, and the session keeps
    // "madrid".
    when_shown("TvkPadDialog", [&](GtkWidget *dialog) {
        const auto cfg = session();
        ktl_cfg_id_set_str(&cfg->item, "ImageNames.image_01.name", "madrid");
        ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
        std::vector<GtkEntry *> entries;
        collect_entries(dialog, &entries);
        gtk_entry_set_text(entries.at(0), pictures.c_str());
        gtk_entry_set_text(entries.at(1), "lisbon");
        click(dialog, "Ok");
    });
    EXPECT_EQ(tvk_capture_pad_copy(pad.get(), true, true), 0);
    EXPECT_THAT(files_in(pictures), ElementsAre("atlas.jpg", "lisbon.jpg"));
    EXPECT_EQ(ktl::pad::read_session("default")->names[0], "madrid");

    // In the setup dialog the destination is the entry with index 4. The first "Ok" finds that the
    // session has changed since the dialog opened, tells the new folder and writes nothing. The
    // second "Ok" stores the entered one. The direction, which was not touched in the dialog,
    // keeps the 1 set meanwhile.
    when_shown("TvkPadDialog", [&](GtkWidget *dialog) {
        set_in_session("pad.display_direction", 1);
        std::vector<GtkEntry *> entries;
        collect_entries(dialog, &entries);
        gtk_entry_set_text(entries.at(4), pictures.c_str());
        set_destination(env.home / "third");
        const auto told = answer_when_shown("TvkMsg", "Ok");
        click(dialog, "Ok");
        EXPECT_THAT(*told, HasSubstr(env.home / "third"));
        EXPECT_EQ(ktl::pad::read_session("default")->image_path, env.home / "third");
        click(dialog, "Ok"); // who has read it may insist
    });
    send("signal-pad-setup");
    EXPECT_EQ(ktl::pad::read_session("default")->image_path, pictures);
    EXPECT_EQ(ktl::pad::read_session("default")->direction, 1);
}

TEST_F(Pad, ARescanAsksTheScannerForNoNewScan) {
    open();
    click(window, "Rescan");
    scan();
    EXPECT_THAT(widths_shown(), ElementsAre(101));
    // Waiting for the check first proves that the scanner was reached at all; without it, a
    // missing scan entry would prove nothing.
    ASSERT_TRUE(scanner.wait_for_line("skvcheck entry"));
    EXPECT_THAT(scanner.lines(), testing::Not(testing::Contains(HasSubstr("skvscan entry"))));
}

TEST_F(Pad, RescanIsSwitchedByTheWordsOfKeysAndByNumbers) {
    open();
    // Each pair switches on and then off again, so no round depends on the one before. Among the
    // numbers 2 stands for on and 0 for off.
    for (auto [on, off] : {std::pair{"on", "off"}, {"state=on", "state=off"}, {"2", "0"}}) {
        send("signal-pad-toggle-rescan", on);
        EXPECT_TRUE(pad->m.rescan) << on;
        send("signal-pad-toggle-rescan", off);
        EXPECT_FALSE(pad->m.rescan) << off;
    }
}

TEST_F(Pad, AKeyTogglesTheWaitForTheStartButton) {
    const auto keys = hotkey_new();
    hotkey_set_key(*keys, 'x', 0, "ctrl scan wait;", "Wait", nullptr);
    ASSERT_TRUE(ktl::pad::read_session("default"));
    // The key file has to be in place before open(), as the pad shows its keys as buttons from the
    // start.
    ASSERT_EQ(hotkey_write_file(*keys, ktl::pad::session_file("default", "pad-hotkeys")), 0);
    open();
    set("scanmode:direct");
    // The same button twice: from "direct" to "wait" and back. The loop goes on only when the
    // global flags are clear, so that the second click does not fall into the script of the first.
    for (const char *mode : {"wait", "direct"}) {
        click(window, hotkey_gen_text(0, 'x') + "  Wait");
        ASSERT_TRUE(wait_until([&] {
            return skv_par_get_par(pad->m.skv_par.get(), "scanmode") == mode && !global_flags.flags;
        })) << mode;
    }
}

TEST_F(Pad, OnlyWhoHasTheRightChoosesAnotherScanner) {
    open();
    std::filesystem::create_directories(*tvk_split_path(KTL_ENV->file_dst_modes_list));
    // The right has mask 1, so mode 1 has its bit and mode 4 has not. In the dialog the button is
    // sensitive for the first and greyed out for the second.
    write_file(KTL_ENV->file_dst_modes_list, "group UserMode { group Scanner { uint mask 1 } }");
    modes_enable_user_management(true);
    modes_set_enable_modes(true);
    for (mask_t mode : {1, 4}) {
        modes_set_mode(mode);
        when_shown("TvkPadDialog", [mode](GtkWidget *dialog) {
            EXPECT_EQ(bool(gtk_widget_is_sensitive(find(dialog, "Select/Add scanner"))), mode == 1);
            click(dialog, "Cancel");
        });
        send("signal-pad-setup");
    }
    // User management is global to the process and would otherwise still restrict the tests that
    // follow.
    modes_deinit();
    modes_enable_user_management(false);
}

TEST_F(Pad, ScansThatNobodyHasSavedAreOfferedAfterAQuickExit) {
    // "Move" comes first and puts the page into pictures as not-saved.jpg, with a message to
    // confirm. "Delete" then brings no message and adds no file, so the one from the first round
    // is the only one at the end.
    for (const auto &[answer, stays] : {std::pair("Move", true), {"Delete", false}}) {
        open();
        scan();
        const std::string image = pad->m.pad_list.at(0).image;
        // Called directly and not by the exit signal, so the pad ends without a question and
        // leaves its image behind. The next open() finds it and asks.
        tvk_capture_pad_exit(pad.get(), nullptr);
        pad = {};
        EXPECT_EQ(width_of(image), 101);
        if (stays)
            answer_when_shown("TvkMsg", "Ok");
        answer_when_shown("TvkAsk", answer);
        open();
        EXPECT_FALSE(file_exists(image));
        EXPECT_EQ(width_of(pictures + "/not-saved.jpg"), 101);
        gtk_widget_destroy(window);
    }
    EXPECT_THAT(files_in(pictures), ElementsAre("not-saved.jpg"));
}

TEST_F(Pad, KeepsItsPagesWhenTheScannerIsGone) {
    open();
    scan();
    // An empty description takes the scanner away while a page is still held. The scan controls
    // disappear, but the page can be saved as before.
    tvk_capture_pad_set_scanner(pad.get(), {});
    answer_when_shown("TvkPadDialog", "Ok");
    send("signal-pad-setup");
    EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(window)), "Capture Pad");
    EXPECT_FALSE(gtk_widget_get_visible(pad->m.scan_ctrl));
    EXPECT_EQ(save_as({"kept"}), 0);
    EXPECT_EQ(width_of(pictures + "/kept.jpg"), 101);
}

// Set up with a wrong address, which was then corrected in the main window.
TEST_F(Pad, FollowsTheAddressInTheListOfScanners) {
    // The port was free a moment ago, so no scanner should answer there. The id ties the pad to
    // its entry in the list: the second write changes the address under the same id, and the pad
    // has to take it from there.
    const std::string wrong = "127.0.0.1:" + std::to_string(free_port()), id = "0000000000";
    ASSERT_EQ(ktl_scanner_cfg_write_file({.name = "Hall", .host = wrong}, nullptr, id), 0);
    open();
    tvk_capture_pad_set_scanner(pad.get(), {.name = "Hall", .host = wrong, .id = id});
    answer_when_shown("TvkSkvConnect", "Close");
    answer_when_shown("TvkPadDialog", "Ok");
    send("signal-pad-setup");
    const std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    send("signal-pad-single-scan");
    EXPECT_THAT(*said, HasSubstr("File > Scanner and session"));

    ASSERT_EQ(ktl_scanner_cfg_write_file({.name = "Hall", .host = scanner.host()}, nullptr, id), 0);
    answer_when_shown("TvkPadDialog", "Ok");
    send("signal-pad-setup");
    scan();
    EXPECT_THAT(widths_shown(), ElementsAre(101));
}

TEST_F(Pad, HelpTellsThatTheViewerFails) {
    open();
    // The command "false" ends at once with a failure. As the viewer is a process of its own, its
    // result arrives later, and the message has to be waited for.
    ktl_env_set(nullptr, SYM_PATH, "SYSTEM_PDF_VIEWER", "false");
    const std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    send("signal-pad-help");
    EXPECT_TRUE(wait_until([&] { return !said->empty(); }));
    EXPECT_THAT(*said, HasSubstr("PDF"));
}

TEST_F(Pad, TheExternalViewerGetsACopyOfEachPage) {
    std::filesystem::create_directories(pictures);
    // With cp as the viewer, each page that is handed over leaves a file. The quotes hold the
    // folder together as one argument in spite of its blank.
    ktl_env_set(nullptr, SYM_PATH, "USER_IMAGE_VIEWER", "cp \"%%s\" \"" + pictures + "\"");
    open();
    set("duplex:on");
    scan();
    EXPECT_EQ(send("signal-pad-external-viewer"), 0);
    ktl::timer look_again;
    // The copies are made by other processes, which wake no main loop here. The timer keeps
    // firing, since its callback returns true, and so makes the wait look at the folder again.
    look_again.start(20, [] { return true; });
    EXPECT_TRUE(wait_until([this] { return files_in(pictures).size() == 2; }));
    EXPECT_THAT(files_in(pictures), ElementsAre("external-viewer-01.jpg", "external-viewer-02.jpg"));
}

TEST_F(Pad, TheShippedKeyScansTheWholePageInTheJobsPaperSize) {
    ASSERT_TRUE(ktl::pad::read_session("default"));
    ASSERT_TRUE(ktl::pad::write_last_settings("default", "docsize:a5p+docmode:0"));
    // As the scan tool, and somebody who scanned a book, have left it.
    scanner.get("/cgi/set?1+image_x:100+image_w:300+docmode:1");
    open();
    settle();
    // The key is sent as real X input, so the pointer is first put over the pad for its window to
    // receive it.
    xdotool(pointer_to(pad->m.status, 5, 5));
    xdotool({"key", "F5"});
    ASSERT_TRUE(wait_until([this] { return pad->m.pad_list.size() == 1 && !global_flags.flags; }));
    const std::string held = scanner.get("/cgi/get?1+image_x+image_w+docsize").body;
    // These are read from the scanner itself, which had been left at 100 and 300. The blank at the
    // end closes the value, so that "a5p" is not found in a longer word.
    for (const char *value : {"image_x: 0 ", "image_w: 0 ", "docsize: a5p "})
        EXPECT_THAT(held, HasSubstr(value));
}

TEST_F(Pad, TheSessionsKeysReachThePadsOwnCommands) {
    const auto keys = hotkey_new();
    keys->app = HOTKEY_APP_PAD;
    // The three commands depend on their order: the save has pages only after the wait. "save
    // image" ends at the command that open() has added to the pad, and captured pages going
    // straight to the destination spare it the dialog.
    hotkey_set_key(*keys, 'x', 0, "ctrl scan single; wait scan_ready; save image;", "Scan and save", nullptr);
    set_in_session("pad.capture_to_image_path", 1);
    ASSERT_EQ(hotkey_write_file(*keys, ktl::pad::session_file("default", "pad-hotkeys")), 0);
    open();
    click(window, hotkey_gen_text(0, 'x') + "  Scan and save");
    // The file alone is not enough. The flag must be clear too, so that no key script is still
    // running when the pad is taken down.
    EXPECT_TRUE(wait_until(
        [this] { return file_exists(pictures + "/Image01.jpg") && !(global_flags.flags & GLOBAL_HOTKEY); }));
}

TEST_F(Pad, AKeyOfTheProgramOpensTheHotkeyEditor) {
    // 0xffc6 is the X keysym of F9, the key that the script below presses.
    write_file(env.home / "keys", R"(version 1 app app_capturepad
                                     hotkey "" 0xffc6 0x0 "signal \"signal-hotkey-edit\";")");
    // Starts the real program in the background and presses F9 once a second, up to 50 times,
    // because its window may not be up for the first ones. It stops when the editor's title is
    // found. The pad is killed and waited for, so that it does not outlive the test, and the last
    // command makes the status 0 only if the window was found.
    const std::string script = R"("$1" -host "$2" -hotkey-file "$3" & pad=$!
        for second in $(seq 50); do
            xdotool mousemove 300 300 key F9
            sleep 1
            xdotool search --name "Hotkey Editor" && found=1 && break
        done
        kill $pad; wait $pad; test "$found")";
    // The "sh" after the script fills $0, so that the program, the scanner's address and the key
    // file arrive as $1 to $3.
    const tool_result result =
        run_tool({"/bin/sh", "-c", script, "sh", std::string(KTL_BIN_DIR "/capture-pad"), scanner.host(),
                  env.home / "keys"});
    EXPECT_EQ(result.status, 0) << result.output;
}

TEST_F(Pad, TheProgramAnswersABadCommandLineWithItsUsage) {
    // A request for help, a number of displays and an option without its value. All three print
    // the usage and end with the status 0.
    for (const auto &words : {std::vector<std::string>{"capture-pad", "-help"},
                              {"capture-pad", "-displays", "2"},
                              {"capture-pad", "-host"}}) {
        const tool_result result = run_tool(words);
        EXPECT_TRUE(result.status == 0 && result.says("capturepad [options]\n")) << result.output;
    }
}

} // namespace
