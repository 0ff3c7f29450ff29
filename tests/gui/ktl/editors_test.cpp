// What is made in the editors works in the main window.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "gui/editors/programs/message_editors.h"
#include "gui/script/module.h"
#include "gui/signals/register.h"
#include "skv-client/parameters/skv_par.h"
#include "test-gui/list_rows.h"

#include <gdk/gdkkeysyms.h>
#include <gmock/gmock.h>

using namespace ktl::test;

namespace {

class EditorsInTheMainWindow : public gui_test {
protected:
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }
    // Sends the signal and waits for the window of that name. The handler is set before the signal
    // goes out, since the window may come while it is being sent. If none comes, the expectation
    // fails and the result is null.
    GtkWidget *opened_by(cstr signal, cstr name, cstr msg = nullptr) {
        GtkWidget *opened = nullptr;
        when_shown(name, [&](GtkWidget *window) { opened = window; });
        ktl_script_signal_send(signal, msg);
        EXPECT_TRUE(wait_until([&] { return opened; }));
        return opened;
    }
    // The page count alone is not enough: a key script may still be at work when the last page
    // arrives, so the wait also asks that no global flag is set.
    bool ends_with_pages(int count) {
        return wait_until([&] { return w.page_count() == count && !global_flags.flags; });
    }

    std::optional<workstation> station{env.home.path()};
    // Bound to the object inside the optional, so it must be declared after station and is no
    // longer usable once TearDown() has reset it.
    workstation &w = *station;
};

TEST_F(EditorsInTheMainWindow, ANewKeyScansThreeTimesWithAPause) {
    GtkWidget *editor =
        opened_by("signal-ktl-edit-hotkey", gtk_widget_get_name(w.window) + std::string(".TvkKtlHotkey"),
                  "repeat 3;\nctrl scan single;\npause \"Turn the page\";");
    // The editor is expected to open with the keyboard focus in the field for the key, so the
    // focus widget is taken as that field.
    GtkWidget *key = gtk_window_get_focus(GTK_WINDOW(editor));
    settle();
    real_click(key);
    xdotool({"key", "F11"});
    // The typed key reaches the field through the X server some time later. Saving before it shows
    // F11 would store the script without its key.
    ASSERT_TRUE(wait_until([&] { return cstr(gtk_entry_get_text(GTK_ENTRY(key))) == "F11"; }));
    keep_screenshot(editor, "job-hotkeys");
    click(editor, "save");
    click(editor, "Close");
    EXPECT_THAT(read_file(w.ktl->m.hotkey_file), testing::HasSubstr("Turn the page"));

    int pauses = 0;
    // Runs once for each pause of the script. At the first there is 1 page, at the second 2, at
    // the third 3, and each time the next sheet is laid on before the script goes on. It is a
    // std::function because it names itself, to be set again for the following pause. The third
    // pause needs no successor, and the sheet 4 laid on there is not scanned.
    std::function<void(GtkWidget *)> turn_page = [&](GtkWidget *pause) {
        EXPECT_EQ(w.page_count(), ++pauses);
        w.lay_on(pauses + 1);
        if (pauses < 3)
            when_shown("HotkeyPause", turn_page);
        click(pause, "Continue");
    };
    when_shown("HotkeyPause", turn_page);
    w.lay_on(1);
    settle();
    // The pointer moves from the editor's place to the main window, so that the key goes there.
    xdotool(pointer_to(w.ktl->m.status, 5, 5));
    xdotool({"key", "F11"});
    ASSERT_TRUE(ends_with_pages(3));
    EXPECT_EQ(w.pages(), "1 2 3");
}

TEST_F(EditorsInTheMainWindow, KeysToggleTheInsertAndTheReplaceMode) {
    const auto keys = w.ktl->m.scanner->hotkey;
    // The keys are put straight into the scanner's list, without the editor. One script ends with
    // a semicolon and the other does not, so both spellings are tried.
    hotkey_set_key(*keys, GDK_F11, 0, "ctrl img insert;", "Insert", nullptr);
    hotkey_set_key(*keys, GDK_F12, 0, "ctrl img replace", "Replace", nullptr);
    auto is_on = [&](cstr button) {
        return bool(gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(w.ktl->m.ctrl, button))));
    };
    // The two modes exclude each other. F11 alone goes on and off in the first two steps. In the
    // fourth it takes over from the replace mode, in the fifth F12 takes over again, and the last
    // F12 leaves both off.
    const struct {
        const char *key;
        bool inserts, replaces;
    } steps[] = {{"F11", true, false}, {"F11", false, false}, {"F12", false, true},
                 {"F11", true, false}, {"F12", false, true},  {"F12", false, false}};
    w.scan(1);
    settle();
    xdotool(pointer_to(w.ktl->m.status, 5, 5));
    for (const auto &step : steps) {
        xdotool({"key", step.key});
        // The next key waits until both buttons and the flags agree with the step, or two toggles
        // could run into each other. The number in the message is the index of the failing step.
        ASSERT_TRUE(wait_until([&] {
            return is_on("Insert mode") == step.inserts && is_on("Replace mode") == step.replaces
                   && !global_flags.flags;
        })) << &step - steps;
    }
}

TEST_F(EditorsInTheMainWindow, AnExportedSidebarAppearsAndItsButtonScans) {
    ignore_leaks();
    // The export belongs in the user's own view. The text of the shipped sidebar is kept here to
    // show at the end of the export that it was not touched.
    const std::string shipped = KTL_ENV->path_view_system + "/default/scripte/ktl-sidebar.ktl-scr",
                      before = read_file(shipped);
    GtkWidget *editor = opened_by("signal-hotkey-edit", "TvkSignalHotkey");
    EXPECT_THAT(list_rows(find(editor, "pages")), testing::SizeIs(3)); // those of the sidebar
    keep_screenshot(editor, "hotkey-editor-begins");
    click(editor, "Clear");
    select_row(find(editor, "signals"), "|Single scan with placeholder");
    click(editor, "Append");
    // With "No" the old sidebar stays, as its "Single scan" button proves. Only the second try,
    // with "Yes", replaces it.
    answer_when_shown("TvkYesNo", "No");
    click(editor, "Sidebar");
    EXPECT_TRUE(find(w.ktl->m.sidebarBox, "Single scan"));
    answer_when_shown("TvkYesNo", "Yes");
    click(editor, "Sidebar");
    click(editor, "Close");
    EXPECT_EQ(read_file(shipped), before);

    settle();
    settle();
    keep_screenshot(w.window, "exported-sidebar");
    GtkWidget *button = find(w.ktl->m.sidebarBox, "hotkey-name");
    ASSERT_TRUE(button);
    w.lay_on(1);
    real_click(button);
    ASSERT_TRUE(ends_with_pages(2));
    // One click makes two entries: the scanned sheet 1 and a placeholder, which pages() writes as
    // "_".
    EXPECT_EQ(w.pages(), "1 _");

    // Going back to the installed view must bring the old button back, although the user's own
    // view still exists.
    when_shown("TvkViewBrowser", [](GtkWidget *browser) {
        keep_screenshot(browser, "own-and-installed-view");
        select_row(browser, "As installed");
        click(browser, "Select");
    });
    ktl_script_signal_send("signal-ktl-select-user-view");
    EXPECT_TRUE(find(w.ktl->m.sidebarBox, "Single scan"));
    // With the path in memory gone, the active view has to be worked out afresh, and it must still
    // be the installed one.
    global_prop.path_user_view.clear(); // as at the next start
    ktl_env_create_path_view_active(nullptr);
    EXPECT_EQ(KTL_ENV->path_view_active, KTL_ENV->path_view_system + "/default");

    // This folder does not exist, so loading has to fall back on another view.
    KTL_ENV->path_view_active = KTL_ENV->path_view_custom + "/removed by a colleague";
    ktl_script_signal_send("signal-ktl-load-user-view");
    EXPECT_TRUE(find(w.ktl->m.sidebarBox, "hotkey-name")); // of the user's own default view
}

TEST_F(EditorsInTheMainWindow, TheSettingsOfAMessageAreChosenInACopyOfTheScanners) {
    auto settings = script_module_get_skv_par(SCRIPT_SLOT_KTL);
    const auto docsize = skv_par_get_par(settings.get(), "docsize");
    ASSERT_EQ(docsize, "a4p");
    // The handlers are nested in the order of the windows: the prompt's "Select" opens the list of
    // settings, so the list's handler must be in place before that click. The list is closed
    // before "Ok" ends the prompt.
    when_shown("GtkDialog", [](GtkWidget *prompt) {
        when_shown("TvkHotkeyListParBoxTop", [](GtkWidget *list) {
            keep_screenshot(list, "message-settings");
            close_window(list);
        });
        click(prompt, "Select");
        click(prompt, "Ok");
    });
    // The unknown setting is dropped and a5p comes first in the result, while the scanner itself
    // must still have a4p afterwards.
    EXPECT_THAT(ktl::editors::edit_message(w.window, {.msg = "unknown:1+docsize:a5p"},
                                           {.message_editable = SIGNAL_EDITOR_SETTINGS})
                    .value(),
                testing::StartsWith("docsize:a5p"));
    EXPECT_EQ(skv_par_get_par(settings.get(), "docsize"), docsize);
}

} // namespace
