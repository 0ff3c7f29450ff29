// Every command is within reach, and whatever is offered does something.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/editors/keys/command_picker.h"
#include "gui/img-mng/img_mng.h"
#include "gui/queue/finalize_window.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/register.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"
#include "test-gui/list_rows.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <regex>
#include <set>

using namespace ktl::test;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using names = std::set<std::string>;

// All windows and menus around it are shown, or would be when they open.
bool is_offered(GtkWidget *widget) {
    // A menu hangs in a popup window of its own, so the walk goes on from the widget it is
    // attached to. Taking its parent would end at that popup window and call a closed menu's entry
    // offered. The menu's own visibility is not asked for the same reason: it is hidden until
    // somebody opens it.
    while (widget && !GTK_IS_WINDOW(widget)) {
        if (GTK_IS_MENU(widget)) {
            widget = gtk_menu_get_attach_widget(GTK_MENU(widget));
        } else {
            if (!gtk_widget_get_visible(widget))
                return false;
            widget = gtk_widget_get_parent(widget);
        }
    }
    // Null, and so false, for a widget whose chain ends before a window, such as an entry of a
    // menu that is attached to nothing. Whether the window itself is visible is not looked at.
    return widget;
}

// Collects the first group of each match, so the pattern needs one pair of capturing parentheses.
// The set drops duplicates and sorts the names, which the lookup by lower_bound further down
// relies on.
names matches(const std::string &text, const char *pattern) {
    const std::regex expression(pattern);
    names found;
    for (std::sregex_iterator each(text.begin(), text.end(), expression), end; each != end; ++each)
        found.insert(each->str(1));
    return found;
}

// A main window with the capture pad, the scan tool and the queue open beside it.
class AllWindows : public gui_test {
protected:
    // The station is already built when this body runs, as it is initialized where it is declared.
    // The handlers are printed after the three windows have opened, so that what these windows
    // register is in the list.
    AllWindows() {
        for (const char *opener : {"signal-ktl-capturepad", "signal-ktl-scantool"})
            ktl_script_signal_send(opener);
        queue_window = gtk_widget_get_toplevel(finalize_open_window());
        settle();
        const std::string list = env.home.path() + "/handlers";
        std::FILE *stream = std::fopen(list.c_str(), "w");
        ktl_script_print_signals(stream);
        std::fclose(stream);
        // A line with an address after the name stands for a real handler, one with "dummy" for a
        // name without one. "signal: signal-x 0x5581" puts signal-x into handled, "signal:
        // signal-x dummy" puts it into only_shown, and a name with lines of both kinds is in both
        // sets.
        handled = matches(read_file(list), "signal: (\\S+) +0x");
        only_shown = matches(read_file(list), "signal: (\\S+) *dummy");
    }
    // The order matters: the queue window goes while the station still lives, the station before
    // the environment it was started in, and the base class comes last. A destructor would be too
    // late for this, because it runs after TearDown.
    void TearDown() override {
        global_prop.ktl_exit_quick = 1;
        gtk_widget_destroy(queue_window);
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // Works on its own copy and returns what is left of it, so an empty result means that each
    // name given has a handler. Empty input gives an empty result too, which is why callers check
    // separately that they found any names.
    names without_handler(names signals) const {
        std::erase_if(signals, [this](const std::string &signal) { return handled.contains(signal); });
        return signals;
    }

    // Optional, so that TearDown can end the program at a chosen moment and not when the fixture
    // is destroyed.
    std::optional<workstation> station{env.home.path()};
    GtkWidget *queue_window;
    names handled, only_shown;
};

TEST_F(AllWindows, EveryEntryButtonAndKeyHasItsHandler) {
    // The closing quote is not part of the pattern, so a string that goes on after the name counts
    // as well: "signal-x 1" gives signal-x.
    const auto signals_in = [](const std::string &file) {
        return matches(read_file(file), "\"(signal-[a-z0-9-]+)");
    };
    const std::string menus = KTL_ENV->path_scripte + "/";
    const std::string keys = KTL_ENV->path_ktl_root + "/job-templates/";
    for (const std::string &file :
         {menus + "ktl-menu.ktl-scr", menus + "pad-menu.ktl-scr", menus + "tool-menu.ktl-scr",
          menus + "finalize-menu.ktl-scr", KTL_ENV->path_view_system + "/default/scripte/ktl-sidebar.ktl-scr",
          keys + "default/ktl-hotkeys", keys + "book/ktl-hotkeys"}) {
        const names used = signals_in(file);
        // Without this a file that has become empty, or is written in a form the pattern misses,
        // would pass the next check with nothing in it.
        EXPECT_FALSE(used.empty()) << file;
        EXPECT_THAT(without_handler(used), IsEmpty()) << file;
    }
    // The pad as a program of its own has no main window to answer for it.
    for (const std::string &signal : signals_in(menus + "pad-standalone-menu.ktl-scr"))
        EXPECT_TRUE(handled.contains(signal)
                    && (signal.starts_with("signal-pad-") || signal == "signal-stop"))
            << signal;
}

// Compares for equality and not for a subset, so it fails both ways: when a new row comes without
// a handler, and when a row listed here gets one and should leave the list.
TEST_F(AllWindows, OnlyTheKnownRowsOfTheTableLackAHandler) {
    names rows;
    for (const script_signal_properties_t &row : script_signal_get_properties_table())
        rows.insert(row.signal);
    // Nothing serves these rows; stored hotkey programs and signal files may still name them.
    names expected = {"signal-test",
                      "signal-open-url",
                      "signal-pad-setup-scanner",
                      "signal-tool-setup-scanner",
                      "signal-tool-save-image",
                      "signal-tool-set-one-rectangle",
                      "signal-tool-set-one-hsplit",
                      "signal-tool-set-one-vsplit",
                      "signal-tool-set-one-ext-hsplit",
                      "signal-tool-set-one-ext-vsplit"};
    // These belong to the job window and the script editor.
    expected.insert({"signal-job-exit", "signal-ktl-setup-scanner"});
    EXPECT_EQ(without_handler(rows), expected);
}

// Gathers in "offered" what an operator can get at through visible widgets, the hotkey files of
// the job templates, the command picker and the list of the hotkey editor. Whatever has a handler
// and is not among these must be excused by name or be marked as internal in the table.
TEST_F(AllWindows, EveryCommandIsWithinReach) {
    ignore_leaks(); // of GTK's stock icons
    names offered;
    // One visible widget is enough; others for the same signal may be hidden.
    auto is_on_screen = [](const std::string &signal) {
        return std::ranges::any_of(ktl_script_signal_get_widgets(signal), is_offered);
    };
    std::ranges::copy_if(handled, std::inserter(offered, offered.end()), is_on_screen);
    // What stays in the set are names without a real handler that a visible widget offers all the
    // same, and there should be none.
    std::erase_if(only_shown, std::not_fn(is_on_screen));
    EXPECT_THAT(only_shown, IsEmpty());
    // If no widget were found at all, the check before this one would pass too. These two names
    // show that the search reaches both the main window and the scan tool.
    EXPECT_TRUE(offered.contains("signal-ktl-batch-scan") && offered.contains("signal-tool-undo"));

    // Turns the commands into signals as a key of that application would, prints them and picks
    // the quoted names out of the text. The merge comes after the check, because it moves the
    // names out of "sent".
    auto add = [&](const std::string &commands, int app) {
        names sent =
            matches(convert_hotkey_gen_str(convert_hotkey_to_signal(commands, app)), "\"(signal-[^\"]+)");
        EXPECT_THAT(without_handler(sent), IsEmpty()) << commands;
        offered.merge(sent);
    };
    for (const auto &file :
         std::filesystem::recursive_directory_iterator(KTL_ENV->path_ktl_root + "/job-templates"))
        if (file.path().filename().string().ends_with("-hotkeys")) {
            // A fresh object for each file, so that neither the keys nor the application of the
            // file before are carried over.
            const auto keys = hotkey_new();
            EXPECT_EQ(hotkey_read_file(*keys, file.path().string(), true), 0);
            for (const auto &key : keys->list_key)
                add(key->str, keys->app);
        }
    GtkWidget *entry = show(gtk_entry_new());
    for (const int app : {HOTKEY_APP_KTL, HOTKEY_APP_TOOL, HOTKEY_APP_PAD}) {
        GtkWidget *picker = ktl::editors::show_command_picker(entry, app);
        for (const std::string &row : list_rows(find(picker, "offer"))) {
            // The command is the part before the first bar. In a row without a bar find() gives
            // npos, and substr() then takes the whole row.
            std::string command = row.substr(0, row.find('|'));
            // Rows are made complete before they are converted: "goto n" would become "goto 1;",
            // "load" would become "load x;", and one that already ends in a semicolon stays as it
            // is.
            if (command.ends_with(" n")) // the picker asks for the rest of these
                command.replace(command.size() - 1, 1, "1;");
            else if (!command.ends_with(';'))
                command += " x;";
            add(command, app);
        }
        gtk_widget_destroy(picker);
    }
    global_prop.tvk_mode = 1; // its list then has the names
    names listed;
    // Set up before the signal below is sent, as that signal opens the editor. The rows are read
    // before the editor is destroyed, and the filled set is what the wait below looks for.
    when_shown("TvkSignalHotkey", [&](GtkWidget *editor) {
        for (const std::string &row : list_rows(find(editor, "signals")))
            listed.merge(matches(row, "(signal-[a-z0-9-]+)"));
        gtk_widget_destroy(editor);
    });
    ktl_script_signal_send("signal-hotkey-edit");
    ASSERT_TRUE(wait_until([&] { return !listed.empty(); }));
    global_prop.tvk_mode = 0;
    // A list that was read in part or without its names would otherwise pass the check for
    // handlers.
    EXPECT_GT(listed.size(), 100u);
    EXPECT_THAT(without_handler(listed), IsEmpty());
    offered.merge(listed);

    // Names here are excused and not checked: one that has lost its handler, or is offered by now,
    // stays unnoticed, since the search below starts from the handled ones.
    names without_a_way;
    // What the parts of the program tell each other.
    without_a_way.insert(
        {"signal-finalize-properties-changed", "signal-ktl-job-load", "signal-ktl-load-user-view",
         "signal-ktl-login-temp", "signal-ktl-properties-changed", "signal-script-change-state",
         "signal-script-scanner-changed", "signal-script-set-templ", "signal-script-settings-init",
         "signal-script-templ-list-changed", "signal-script-user-changed", "signal-workspace-load"});
    // For programs and scripts that somebody writes, and for the service: most do nothing without a message.
    without_a_way.insert(
        {"signal-cmd", "signal-debug-cmd", "signal-img-mng-cmd", "signal-ktl-cmd", "signal-img-mng-debug",
         "signal-img-mng-goto-first-image", "signal-img-mng-goto-next-image", "signal-ktl-set-rescan-image",
         "signal-ktl-status-line", "signal-ktl-virtual-rescan", "signal-script-print-added-signals",
         "signal-skv-scan-add-par-image", "signal-skv-scan-add-par-list", "signal-skv-scan-add-par-scan",
         "signal-skv-scan-reset", "signal-workspace-change"});
    // Nothing comes of them, but stored programs may send them.
    without_a_way.insert({"signal-img-mng-delete-message", "signal-img-mng-print", "signal-ktl-dont-push",
                          "signal-ktl-batch-scan-into-first-placeholder", "signal-tool-settings"});
    // Other names, and the ends of what a check entry or another command begins.
    without_a_way.insert({"signal-ktl-unfullscreen", "signal-pad-properties", "signal-pad-settings-pop-all",
                          "signal-script-settings-pop-all"});
    without_a_way.insert("signal-pad-batch-scan"); // only when the capture pad is started for batches

    names unreached = handled;
    // The row is asked for after script_signal_has_properties has confirmed it, as a signal may
    // have a handler and no row in the table. Keep the two in this order.
    std::erase_if(unreached, [&](const std::string &signal) {
        return offered.contains(signal) || without_a_way.contains(signal)
               || (script_signal_has_properties(signal)
                   && script_signal_get_properties(signal).app == SIGNAL_APP_INTERNAL);
    });
    EXPECT_THAT(unreached, IsEmpty());
}

// A send to a misspelt name succeeds, so nobody would notice it.
TEST_F(AllWindows, EverySignalOfTheSourcesIsHandledOrDeclared) {
    // Files, options and groups of texts.
    names others = {"signal-cfg",  "signal-cfg-write", "signal-check",
                    "signal-edit", "signal-hotkey",    "signal-list"};
    // Handled under a name that is put together, or by nobody as a rule.
    others.insert({"signal-img-mng-insert", "signal-usr-var-clear", "signal-script-scanner-list-changed",
                   "signal-script-state-changed"});
    // Two sets: "known" starts with what is handled in the open windows, "used" starts empty.
    names known = handled, used;
    for (const script_signal_properties_t &row : script_signal_get_properties_table())
        known.insert(row.signal);
    // Reads the source tree itself, so the tree has to be there when the test runs and not just
    // when it is built.
    for (const char *folder : {"/src", "/share"})
        for (const auto &entry :
             std::filesystem::recursive_directory_iterator(KTL_SOURCE_DIR + std::string(folder))) {
            if (!entry.is_regular_file())
                continue;
            const std::string text = read_file(entry.path());
            // The whole literal has to be the name, so one with a space in it is passed over. The
            // optional backslash admits names inside an escaped string, as in \"signal-x\", and
            // names that begin with signal-R- are left out.
            used.merge(matches(text, R"re("(signal-(?!R-)[\w-]+)\\?")re"));
            // Windows and forms that are not open here.
            known.merge(matches(
                text, R"re((?:signal_add|signal_new|_handler)\(\s*(?:[\w.()[\]]+,\s+)?"(signal-[\w-]+)")re"));
            // Takes a name that is assigned, as in signal_done = "signal-x", and one that follows
            // a quoted property, as in "signal_done", "signal-x".
            known.merge(matches(text, R"re(signal_\w+(?: += +|", )"(signal-[\w-]+)")re"));
            // What one part of a window tells another.
            known.merge(matches(text, R"re(add_signals\(\w+, \{"(signal-[\w-]+)")re"));
            // The same for the second name in the braces, whatever the first one is called. A
            // third would need a pattern of its own.
            known.merge(matches(text, R"re(add_signals\(\w+, \{"[\w-]+", "(signal-[\w-]+)")re"));
        }
    EXPECT_GT(used.size(), 200u);
    std::erase_if(used, [&](const std::string &signal) {
        // In a sorted set all names with a common beginning stand together, and lower_bound finds
        // the first of them. For "signal-tool-" that is the first tool signal, which counts as
        // known; a name without the hyphen at its end has to be there in full.
        const auto next = known.lower_bound(signal); // a name, or the beginning of some
        return others.contains(signal)
               || (next != known.end()
                   && (*next == signal || (signal.ends_with('-') && next->starts_with(signal))));
    });
    EXPECT_THAT(used, IsEmpty());
}

// Each test starts with a job into which sheet 1 has been scanned, and with the pointer over the
// main window.
class MainMenu : public gui_test {
protected:
    void SetUp() override {
        w.scan(1);
        settle();
        xdotool(pointer_to(w.ktl->m.status, 5, 5)); // where keys reach the window
    }
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // Where the corner of the current page is that was scanned as its top left one.
    std::string top_left_is_now() {
        // The file is read anew at each call, so that a caller who polls sees a turned page as
        // soon as it is stored.
        const auto file = tvk_img_mng_get_current_image_file_name(w.ktl->m.img_mng);
        const auto page = ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new_from_file(file->c_str(), nullptr));
        // Keeps the samples three pixels away from each edge: in a width of 100 the last column is
        // 99 and the sample is taken at 96.
        const int right = gdk_pixbuf_get_width(page.get()) - 4,
                  bottom = gdk_pixbuf_get_height(page.get()) - 4;
        auto brightness = [&page](std::pair<const char *, std::pair<int, int>> corner) {
            const auto [x, y] = corner.second;
            // Rows may be padded, so the offset goes by the rowstride and not by width times
            // channels. The first channel alone stands for the brightness.
            return gdk_pixbuf_get_pixels(page.get())[y * gdk_pixbuf_get_rowstride(page.get())
                                                     + x * gdk_pixbuf_get_n_channels(page.get())];
        };
        const std::pair<const char *, std::pair<int, int>> corners[] = {{"top left", {3, 3}},
                                                                        {"top right", {right, 3}},
                                                                        {"bottom right", {right, bottom}},
                                                                        {"bottom left", {3, bottom}}};
        // The mark is the darkest of the four samples. On a tie the first one wins, so a page
        // without a mark would read as "top left".
        return std::ranges::min(corners, {}, brightness).first;
    }

    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
};

TEST_F(MainMenu, TurnsThePage) {
    ignore_leaks(); // GTK loses a list node for each letter typed into an open menu
    // The first three go through the menu, the others use a key directly. The corner is where the
    // mark ends up: a turn to the left takes it from the top left to the bottom left.
    const struct {
        std::vector<std::string> keys;
        const char *corner;
    } turns[] = {{{"alt+i", "e"}, "bottom left"},    {{"alt+i", "h"}, "top right"},
                 {{"alt+i", "1"}, "bottom right"},   {{"shift+alt+Left"}, "bottom left"},
                 {{"shift+alt+Right"}, "top right"}, {{"shift+alt+Down"}, "bottom right"}};
    for (const auto &[keys, corner] : turns) {
        // Each turn has to start from the upright page, so this also proves that the undo of the
        // round before has worked.
        ASSERT_EQ(top_left_is_now(), "top left");
        std::vector<std::string> words = {"key"};
        // Makes one call of it, such as "key alt+i e", which opens the menu and then picks the
        // entry by its letter.
        words.insert(words.end(), keys.begin(), keys.end());
        xdotool(words);
        EXPECT_TRUE(wait_until([&] { return top_left_is_now() == corner; })) << keys.back();
        EXPECT_TRUE(tvk_img_mng_get_current_display_name(w.ktl->m.img_mng)->ends_with(".jpg"));
        ktl_script_signal_send("signal-ktl-virtual-rescan-undo");
    }
}

TEST_F(MainMenu, ShowsTheKeysOfTheJob) {
    auto key_of = [this](const char *entry) {
        GtkWidget *label = gtk_bin_get_child(GTK_BIN(find(w.window, entry)));
        gtk_accel_label_refetch(GTK_ACCEL_LABEL(label)); // it is not asked for its text until it is drawn
        return std::string(GTK_ACCEL_LABEL(label)->accel_string);
    };
    EXPECT_THAT(key_of("Batch scan"), HasSubstr("F6"));
    // The empty string stands for the menu as it was first built; nothing is sent in that round.
    for (const char *change : {"", "signal-ktl-load-user-view"}) { // which builds the menu anew
        if (*change)
            ktl_script_signal_send(change);
        EXPECT_THAT(key_of("Single scan"), HasSubstr("F5")) << change;
        EXPECT_THAT(key_of("Scan and insert"), HasSubstr("F7")) << change;
        EXPECT_THAT(key_of("Stop batch"), HasSubstr("Alt+Q")) << change;
    }
    // The new file gives F5 to "move end;" and takes effect when the job is loaded again. The key
    // then shows at "Last image", and "Single scan" has to show another one that still works for
    // it.
    write_file(w.ktl->m.hotkey_file, "version 1\napp app_ktl\nhotkey \"\" 0xffc2 0x0 \"move end;\"\n");
    ktl_script_signal_send("signal-ktl-job-load", w.ktl->m.job_file.value());
    EXPECT_THAT(key_of("Single scan"), HasSubstr("Alt+1"));
    EXPECT_THAT(key_of("Last image"), HasSubstr("F5"));
}

TEST_F(MainMenu, APauseHoldsTheNextSheetAndEndsWithTheScan) {
    // Looks the entry up at each use and keeps no pointer to it.
    auto entry = [this] { return GTK_CHECK_MENU_ITEM(find(w.window, "Pause before the next sheet")); };
    EXPECT_FALSE(gtk_widget_is_sensitive(GTK_WIDGET(entry())));
    // No batch is running, so this must not hold the scan that follows.
    ktl_script_signal_send("signal-ktl-scan-pause", "1"); // from a key or a peer
    w.scan(2);

    w.start_batch(2);
    click(w.window, "Pause before the next sheet");
    // First by the command, and then by the scan that has come to it.
    ASSERT_TRUE(w.is_told("Pause") && w.is_told("Pause"));
    ASSERT_TRUE(wait_until([&] { return w.page_count() == w.scans(); })); // the sheet under way comes in
    const int held = w.page_count();
    // The condition is never true, so this runs the main loop for the full half second. A plain
    // sleep would prove nothing, because no page could come in meanwhile.
    ktl::iterate_until([] { return false; }, std::chrono::milliseconds(500));
    EXPECT_EQ(w.page_count(), held);
    click(w.window, "Pause before the next sheet");
    ASSERT_TRUE(wait_until([&] { return w.page_count() > held; }));

    // Stopped while the pause is on: the entry must be cleared with the batch, and the next scan
    // must not be held.
    click(w.window, "Pause before the next sheet");
    click(w.window, "Stop batch");
    ASSERT_TRUE(w.wait_for_scan_end());
    EXPECT_FALSE(gtk_check_menu_item_get_active(entry()));
    w.scan(3);
}

TEST_F(MainMenu, TheMainWindowGoesToTheFullScreenAndBack) {
    // The change of state is a request to the window manager, and without one the window would not
    // fill the screen.
    start_window_manager();
    gtk_window_resize(GTK_WINDOW(w.window), 1000, 700);
    auto fills_screen = [this] {
        return (gdk_window_get_state(gtk_widget_get_window(w.window)) & GDK_WINDOW_STATE_FULLSCREEN) != 0;
    };
    // The same entry is used both ways, and its check mark has to agree with the real state of the
    // window.
    for (const bool full : {true, false}) {
        click(w.window, "Main window on the full screen");
        EXPECT_TRUE(wait_until([&] { return fills_screen() == full; }));
        settle();
        GtkWidget *entry = find(w.window, "Main window on the full screen");
        EXPECT_EQ(gtk_check_menu_item_get_active(GTK_CHECK_MENU_ITEM(entry)), full);
    }
}

TEST_F(MainMenu, RecordsCommandsForAKey) {
    auto entry = [this](const char *label) { return find(w.window, label); };
    EXPECT_FALSE(gtk_widget_is_sensitive(entry("Save the recording...")));
    click(w.window, "Record");
    click(w.window, "Repeat what follows");
    click(w.window, "Last image");
    std::string recorded;
    // Prepared before the second click on "Record", which ends the recording and brings up the
    // editor. The file is read between saving and closing, and the filled string ends the wait
    // below.
    when_shown(gtk_widget_get_name(w.window) + std::string(".TvkKtlHotkey"), [&](GtkWidget *editor) {
        click(editor, "save");
        recorded = read_file(w.ktl->m.hotkey_file);
        close_window(editor);
    });
    click(w.window, "Record");
    ASSERT_TRUE(wait_until([&] { return !recorded.empty(); }));
    EXPECT_THAT(recorded, HasSubstr("repeat;"));
    EXPECT_THAT(recorded, HasSubstr("signal-img-mng-move-end"));
    EXPECT_FALSE(gtk_check_menu_item_get_active(GTK_CHECK_MENU_ITEM(entry("Record"))));
}

TEST_F(MainMenu, ThePropertiesTellWhetherNamesShowTheirExtension) {
    auto name = [this] { return tvk_img_mng_get_current_display_name(w.ktl->m.img_mng).value(); };
    const std::string before = name();
    EXPECT_TRUE(before.ends_with(".jpg")) << before;
    when_shown("TvkKtlProp", [](GtkWidget *dialog) {
        // The check button has no text of its own to be found by, so the search starts from its
        // label and goes through the row that holds both.
        GtkWidget *row = gtk_widget_get_parent(find(dialog, "Display image extensions"));
        gtk_button_clicked(GTK_BUTTON(find(row, "GtkCheckButton")));
        click(dialog, "Ok");
    });
    click(w.window, "Properties...");
    // "page.jpg" has to have become "page": the same name, with nothing but the extension gone.
    EXPECT_EQ(name() + ".jpg", before);
}

} // namespace
