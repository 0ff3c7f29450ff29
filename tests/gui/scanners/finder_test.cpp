/*
 * Drives the scanner list, its chooser form and the definition editor through their buttons, and
 * checks both what the rows show and what ends up in the definition files. A test usually stores
 * definitions, opens the window, selects rows and clicks; define and defined go through the files,
 * so a change made there can stand for one made by somebody else. Answers from scanners arrive
 * later, which is why results are awaited with a_row_says. Handlers for the editor and message
 * boxes are set before the click that opens them.
 */
#include "fixture.h"

#include "base/files/dir.h"
#include "cfg/ktl_cfg_tools.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/scanners/scanner_edit.h"

using namespace ktl::test;

namespace {

struct Finder : scanner_test {
    // The standalone flag is global and is set before the window is made, as it decides the
    // window's form: with true there is no Select button. The fixture's destructor sets it back.
    GtkWidget *open(bool expert) {
        tvk_device_finder_set_standalone(expert);
        finder = tvk_device_finder_new();
        gtk_widget_show_all(finder);
        settle();
        return finder;
    }
    // Looks for the text in any row and waits for it. The bars in a text such as |On| tie it to a
    // whole column, so a name that contains On does not match.
    bool a_row_says(const std::string &text) {
        return wait_until([&] { return testing::Value(list_rows(finder), Contains(HasSubstr(text))); });
    }
    // The expert's finder with the scripted scanner selected and known to be on.
    void open_refreshed(const std::string &host, const std::string &proxy = "") {
        define({.name = "Reading room", .scanner_id = "a", .host = host, .proxy = proxy});
        select_row(open(true), "Reading room");
        click(finder, "Refresh");
        ASSERT_TRUE(a_row_says("|On|"));
    }
    // A second address has no port, so the scripted scanner stands before both as their proxy.
    void proxy_two_addresses() {
        scanner.on("http://127.0.0.2/cgi/skvinfo",
                   info_reply("FirmwareVersion: 6.84\nhostname: BOOK-0000000000a1\nip2: 127.0.0.3\n"));
        scanner.on("http://127.0.0.3/cgi/skvinfo", info_reply("hostname: BOOK-0000000000b2\n"));
    }
    bool is_usable(cstr button) { return gtk_widget_is_sensitive(find(finder, button)); }
    static std::string quick_select(cstr place) {
        // Opens the list afresh, so it sees what is on disk. An entry that exists but is blank
        // gives an empty string, and only an absent one gives missing.
        std::shared_ptr<ktl_cfg_t> list = ktl_cfg_open_read(KTL_ENV->file_scanner_list);
        std::string id = "ScannerList.user" + place.str();
        return ktl_cfg_search_item(&list->item, id) ? ktl_cfg_id_get_str(&list->item, id, "") : "missing";
    }

    GtkWidget *finder = nullptr;
};

TEST_F(Finder, ChoosesAScannerAndKeepsTheQuickSelection) {
    define({.name = "Cellar \xff", .scanner_id = "a", .host = "127.0.0.2"});
    define({.name = "Reading room", .scanner_id = "b", .host = "127.0.0.3", .qs = 1});
    write_file(gen_path({KTL_ENV->path_cfg_scanner, "b-lock"}), "");
    int reloads = 0;
    ktl_script_signal_add(top(), "signal-script-scanner-list-changed", [&reloads] { reloads++; });

    when_shown("DeviceFinder", [](GtkWidget *dialog) {
        EXPECT_FALSE(gtk_widget_is_sensitive(find(dialog, "Select")));
        real_click_row_end(dialog, "Cellar");
        EXPECT_TRUE(wait_until([] { return defined("a").qs; }));
        keep_screenshot(dialog, "finder-chooser");
        click(dialog, "Select");
    });
    EXPECT_EQ(ktl::choose_scanner(top()), "a");
    // The ticked scanners fill the first places, here a and b, and unused ones such as 002 and 999
    // are there but blank.
    EXPECT_THAT(
        (std::vector{quick_select("000"), quick_select("001"), quick_select("002"), quick_select("999")}),
        ElementsAre("a", "b", "", ""));

    when_shown("DeviceFinder", [](GtkWidget *dialog) {
        // Neither that list, nor a lock, nor the hidden scanner for rescans.
        EXPECT_THAT(list_rows(dialog),
                    ElementsAre("a|Cellar \uFFFD|127.0.0.2|[x]", "b|Reading room|127.0.0.3|[x]"));
        close_window(dialog);
    });
    EXPECT_EQ(ktl::choose_scanner(top()), std::nullopt);
    EXPECT_EQ(reloads, 2);
}

TEST_F(Finder, AddsAScannerWithWhatBothOfItsAddressesTell) {
    proxy_two_addresses();
    when_shown("TvkScannerEdit", [this](GtkWidget *editor) {
        EXPECT_FALSE(find(editor, "mac"));
        EXPECT_FALSE(gtk_widget_is_sensitive(find(editor, "Save")));
        type_into(editor, "name", " Reading room ");
        type_into(editor, "host", "127.0.0.2\t");
        type_into(editor, "proxy", scanner.host());
        keep_screenshot(editor, "scanner-edit");
        click(editor, "Save");
    });
    click(open(false), "Add");
    ASSERT_THAT(list_rows(finder), ElementsAre(testing::MatchesRegex(
                                       "[0-9]{10}\\|Reading room\\|127.0.0.2\\|127.0.0.1:[0-9]+")));
    // The id is the ten digits before the first bar. The MACs are the last parts of the two
    // hostnames, so BOOK-0000000000a1 gives 0000000000a1.
    ktl_scanner_cfg_t added = defined(list_rows(finder)[0].substr(0, 10));
    EXPECT_THAT((std::vector{added.mac, added.ip2, added.mac2, added.firmware_version}),
                ElementsAre("0000000000a1", "127.0.0.3", "0000000000b2", "6.84"));
}

TEST_F(Finder, ANameThatIsOnlyProposedIsNoChangeToDiscard) {
    GtkWidget *editor = tvk_scanner_edit_new();
    tvk_scanner_edit_set_name(editor, "0000000000");
    EXPECT_FALSE(TVK_DIALOG(editor)->m.changed);
    gtk_widget_destroy(editor);
}

TEST_F(Finder, TheEditorSavesWithoutAConnectionAndStaysOpenWhenItCannotWrite) {
    define({.name = "Old", .scanner_id = "a", .host = absent_host(), .mac = "0a1b2c3d4e5f", .qs = 1});
    tvk_skv_connect_set_auto_close(true);
    when_shown("TvkScannerEdit", [](GtkWidget *editor) {
        type_into(editor, "name", "New");
        std::string folder = KTL_ENV->path_cfg_scanner;
        // With the folder moved away the definition cannot be written. The editor must stay open,
        // so that the second Save succeeds once the folder is back.
        ASSERT_EQ(std::rename(folder.c_str(), (folder + "-away").c_str()), 0);
        std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
        click(editor, "Save");
        EXPECT_THAT(*said, HasSubstr("ERROR: open scanner definition file"));
        ASSERT_EQ(std::rename((folder + "-away").c_str(), folder.c_str()), 0);
        EXPECT_EQ(defined("a").name, "Old");
        click(editor, "Save");
    });
    select_row(open(false), "Old");
    click(finder, "Edit");
    EXPECT_EQ(defined("a").name, "New");
    EXPECT_EQ(defined("a").mac, "0a1b2c3d4e5f");
    EXPECT_EQ(defined("a").qs, 1);
    EXPECT_TRUE(gtk_widget_is_sensitive(find(finder, "Edit"))) << "it stays selected";
}

TEST_F(Finder, WhatAColleagueCorrectedMeanwhileStays) {
    const std::string old = absent_host(), corrected = absent_host();
    define({.name = "Old", .scanner_id = "a", .host = old, .mac = "0a1b2c3d4e5f"});
    tvk_skv_connect_set_auto_close(true);
    select_row(open(false), "Old");

    // He changed another field, and is asked for the scanner at its new address.
    when_shown("TvkScannerEdit", [&](GtkWidget *editor) {
        // Changes the file while the editor is open. Only the fields the user edited are taken
        // from the editor, so the name becomes New while the host comes from the file.
        define({.name = "Old", .scanner_id = "a", .host = scanner.host(), .mac = "0a1b2c3d4e5f"});
        type_into(editor, "name", "New");
        click(editor, "Save");
    });
    click(finder, "Edit");
    EXPECT_EQ(defined("a").name + defined("a").host, "New" + scanner.host());
    EXPECT_EQ(defined("a").hostname, "BOOK-0a1b2c3d4e5f");

    // He changed the same: that is shown first.
    when_shown("TvkScannerEdit", [&](GtkWidget *editor) {
        // Both changed the name this time. The first Save writes nothing and shows Cellar; the
        // second then stores Newest, still with the host from the file.
        define({.name = "Cellar", .scanner_id = "a", .host = corrected});
        type_into(editor, "name", "Newest");
        std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
        click(editor, "Save");
        EXPECT_THAT(*said, HasSubstr("Cellar"));
        EXPECT_EQ(defined("a").name, "Cellar");
        click(editor, "Save");
    });
    click(finder, "Edit");
    EXPECT_EQ(defined("a").name + defined("a").host, "Newest" + corrected);

    // The row still says Newest while the file says Cellar. Remove notices the difference, keeps
    // the scanner and brings the row up to date.
    define({.name = "Cellar", .scanner_id = "a", .host = corrected});
    answer_when_shown("TvkYesNo", "Yes");
    std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    click(finder, "Remove");
    EXPECT_THAT(*said, HasSubstr("Cellar"));
    EXPECT_THAT(list_rows(finder), ElementsAre("a|Cellar|" + corrected));

    when_shown("TvkScannerEdit", [&](GtkWidget *editor) {
        std::remove(gen_path({KTL_ENV->path_cfg_scanner, "a"}).c_str());
        type_into(editor, "name", "Back");
        said = answer_when_shown("TvkMsg", "Ok");
        click(editor, "Save");
        EXPECT_THAT(*said, HasSubstr("removed"));
        close_window(editor);
    });
    click(finder, "Edit");
    EXPECT_FALSE(ktl_scanner_cfg_exist(nullptr, "a"));
}

TEST_F(Finder, RemoveCanBeUndoneAcrossFileSystemsAndKeepsTheScannerWhenItFails) {
    define({.name = "Cellar", .scanner_id = "a"});
    // The time in seconds has ten digits like the ids the finder hands out. Undo gives the scanner
    // a new id of that kind, and it must not overwrite this definition.
    std::string now = std::to_string(std::time(nullptr));
    define({.name = "Just added", .scanner_id = now});
    // On Linux /dev/shm is a file system in memory, and rename cannot move a file from one file
    // system to another, so the removed definition has to reach path_tmp some other way.
    temp_dir elsewhere("/dev/shm");
    const std::string tmp = KTL_ENV->path_tmp = elsewhere / "tmp";
    select_row(open(false), "Cellar");

    // Without path_tmp there is no place to keep the definition for Undo, so the removal must fail
    // as a whole.
    ASSERT_EQ(std::rename(tmp.c_str(), (tmp + "-away").c_str()), 0);
    answer_when_shown("TvkYesNo", "Yes");
    std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    click(finder, "Remove");
    EXPECT_THAT(*said, HasSubstr("ERROR"));
    EXPECT_THAT(list_rows(finder), Contains("a|Cellar"));
    EXPECT_FALSE(is_usable("Undo"));

    ASSERT_EQ(std::rename((tmp + "-away").c_str(), tmp.c_str()), 0);
    answer_when_shown("TvkYesNo", "Yes");
    click(finder, "Remove");
    EXPECT_FALSE(ktl_scanner_cfg_exist(nullptr, "a"));
    click(finder, "Undo");
    EXPECT_THAT(list_rows(finder),
                ElementsAre(now + "|Just added", testing::MatchesRegex("[0-9]{10}\\|Cellar")));
    EXPECT_EQ(defined(now).name, "Just added");
    EXPECT_FALSE(is_usable("Undo"));
}

TEST_F(Finder, RefreshesSeveralScannersWhileOneIsSilent) {
    skv_srv simulated;
    scanner.on("/cgi/skvinfo", SILENCE);
    define({.name = "Simulated", .scanner_id = "a", .host = simulated.host()});
    define({.name = "Absent", .scanner_id = "b", .host = absent_host()});
    define({.name = "Silent", .scanner_id = "c", .host = scanner.host()});
    EXPECT_FALSE(find(open(true), "Select"));
    // Each call adds a row to the selection; Edit, Info and Setup(Admin) are off while several are
    // selected.
    for (const char *name : {"Simulated", "Absent", "Silent"})
        select_row(finder, name);
    EXPECT_FALSE(is_usable("Edit") || is_usable("Info") || is_usable("Setup(Admin)"));

    click(finder, "Refresh");
    EXPECT_TRUE(a_row_says("|On|VirtualRescan|SIMULATION-020000000001") && a_row_says("|Off"));
    EXPECT_EQ(defined("a").mac, "020000000001");
    EXPECT_TRUE(scanner.wait_for_requests(1));
    // The silent scanner is still being asked, so a second Refresh must not send it another
    // request; the count of 1 at the end proves it.
    click(finder, "Refresh");
    keep_screenshot(finder, "finder-expert");
    EXPECT_THAT(list_rows(finder)[2], testing::EndsWith("|Refresh"));
    click(finder, "Stop");
    EXPECT_TRUE(a_row_says(scanner.host() + "|Off"));
    EXPECT_EQ(scanner.targets().size(), 1u) << "one action at a time";
}

TEST_F(Finder, ARunningActionEndsWithItsRowOrTheWindow) {
    scanner.on("/cgi/skvinfo", SILENCE);
    for (const char *id : {"first", "second"})
        define({.scanner_id = id, .host = scanner.host()});
    select_row(open(true), "second");
    // The row is removed while its wake-up runs, and further down the window is destroyed during a
    // refresh. Both must end the running action with them.
    click(finder, "Wakeup");
    answer_when_shown("TvkYesNo", "Yes");
    click(finder, "Remove");
    select_row(finder, "first");
    click(finder, "Refresh");
    EXPECT_THAT(list_rows(finder), ElementsAre(testing::EndsWith("|Refresh")));
    gtk_widget_destroy(finder);
    EXPECT_FALSE(ktl_scanner_cfg_exist(nullptr, "second"));
}

TEST_F(Finder, WakesUntilTheScannerAnswersOrStopIsPressed) {
    // The first wake-up meets a reset and then OK, which ends it with success. The last reset is
    // for the second one, which goes on until Stop.
    scanner.on("/cgi/skvinfo", {RESET, OK, RESET});
    define({.scanner_id = "a", .host = scanner.host(), .mac = "0a1b2c3d4e5f"});
    select_row(open(true), "a");
    click(finder, "Wakeup");
    EXPECT_TRUE(a_row_says("Wakeup success"));
    click(finder, "Wakeup");
    EXPECT_TRUE(a_row_says("Wait for wakeup"));
    click(finder, "Stop");
    EXPECT_TRUE(a_row_says("Wakeup timeout, try again"));
}

TEST_F(Finder, ShutsDownOnlyScannersThatAreOnAndTellsOfARefusal) {
    define({.name = "Unknown", .scanner_id = "b", .host = absent_host()});
    open_refreshed(scanner.host());
    scanner.on("/cgi/shutdown", OK);
    select_row(finder, "Unknown");
    std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    click(finder, "Shutdown");
    // Waits until the message has come and the first row no longer shows Shutdown, so the request
    // has been dealt with before the targets are read.
    EXPECT_TRUE(wait_until(
        [&] { return !said->empty() && list_rows(finder)[0].find("Shutdown") == std::string::npos; }));
    EXPECT_THAT(*said, HasSubstr("One or more scanners are off"));
    EXPECT_THAT(scanner.targets(), Contains("/cgi/shutdown?1"));

    scanner.on("/cgi/skvopen", text_reply("Status: ERROR 1: busy\n"));
    click(finder, "Reboot");
    EXPECT_TRUE(a_row_says("Reboot failed"));
}

TEST_F(Finder, UploadsFirmwareThroughBothAddresses) {
    proxy_two_addresses();
    write_file(env.home / "firmware.zip", "new firmware");
    ktl_env_cfg_set_str(nullptr, "KtlProperties.ScannerFirmware", env.home / "firmware.zip");
    open_refreshed("127.0.0.2", scanner.host());
    // Only the first address accepts an upload so far, and one failure is enough to make the whole
    // update fail.
    scanner.on("http://127.0.0.2/cgi/upload", OK);
    click(finder, "Update");
    EXPECT_TRUE(a_row_says("Upload firmware failed")) << "the second address took none";

    // The first upload to the second address succeeds and the next one hangs, which keeps the
    // third Update running until Stop.
    scanner.on("http://127.0.0.3/cgi/upload", {OK, SILENCE});
    click(finder, "Update");
    EXPECT_TRUE(a_row_says("Upload firmware success"));
    std::vector<std::string> targets = scanner.targets();
    EXPECT_THAT(
        std::vector(targets.end() - 4, targets.end()),
        ElementsAre("http://127.0.0.3/cgi/chopt.cgi?none+update+reboot", "http://127.0.0.3/cgi/upload",
                    "http://127.0.0.2/cgi/chopt.cgi?none+update+reboot", "http://127.0.0.2/cgi/upload"));
    EXPECT_THAT(scanner.requests().back(), HasSubstr("new firmware"));

    click(finder, "Update");
    // The counter runs from the start of the test, so two more means the request to chopt.cgi and
    // the upload that hangs.
    EXPECT_TRUE(scanner.wait_for_requests(targets.size() + 2));
    click(finder, "Stop");
    EXPECT_TRUE(a_row_says("Upload firmware failed"));
    EXPECT_THAT(visible_texts(finder), HasSubstr("Reading room: Upload firmware failed"));
    EXPECT_EQ(scanner.targets().size(), targets.size() + 2) << "Stop holds for the other address too";
}

TEST_F(Finder, ShowsAScannersSettingsAndItsReport) {
    open_refreshed(scanner.host());
    ignore_leaks(); // GTK loses the name of the icon in the search line
    std::string shown;
    when_shown("TvkParBoxTop", [&shown](GtkWidget *window) { shown = visible_texts(window); });
    click(finder, "Settings");
    // The window may fill after the click has returned; dpi comes from the fixture's reply to
    // /cgi/get.
    EXPECT_TRUE(wait_until([&shown] { return !shown.empty(); }));
    EXPECT_THAT(shown, HasSubstr("dpi"));
    click(finder, "Info");
    EXPECT_THAT(read_file(gen_path({KTL_ENV->path_log, "settings-tmp-file"})),
                HasSubstr("BOOK-0a1b2c3d4e5f"));
}

} // namespace
