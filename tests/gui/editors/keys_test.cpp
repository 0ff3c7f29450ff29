// The editor of hotkey files, as the job window's page and as the dialog of a running program.
#include "editor_test.h"

#include "common/global_prop.h"
#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/editors/keys/hotkey_page.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/signal_hotkey_thread.h"

#include <filesystem>
#include <gdk/gdkkeysyms.h>

namespace {

// Edits hotkey files through live widgets, with typed text, pointer clicks and xdotool key
// presses, and checks the outcome by reading the files back. The page tests read and write a
// folder in which each program has its own file. The dialog tests edit a single file and watch,
// through a callback, which keys the running program would use. Commands are put together in a
// picker or in a program editor, depending on global_prop.tvk_mode. Answers to questions and
// prompts are arranged before the click that raises them.
const std::string one_key =
    "version 1\napp app_ktl\nhotkey \"Scan\" remote_ctrl \"pedal\" 0xffc2 0x0 \"ctrl scan single;\"\n";

// The key is returned by value, so it does not depend on the local table. A file without keys
// gives a default key, which fails the caller's comparison.
hotkey_key_t last_key(cstr file) {
    auto table = hotkey_new();
    EXPECT_EQ(hotkey_read_file(*table, file, true), 0);
    return table->list_key.empty() ? hotkey_key_t() : *table->list_key.back();
}

using HotkeyPage = editor_test;

TEST_F(HotkeyPage, WritesWhatWasTypedAndLeavesAnUnreadableFileAlone) {
    write_file(env.home / "ktl-hotkeys", one_key);
    write_file(env.home / "tool-hotkeys", "");
    GtkWidget *page = tvk_hotkey_page_new();
    show(page);
    tvk_hotkey_page_read_files(page, env.home.path());
    write_file(env.home / "pad-hotkeys", one_key); // it could not be read a moment ago
    EXPECT_EQ(text_in(page, "key"), "F5");

    settle();
    real_click(find(page, "key"));
    // Left comes after the hotkey and must not replace it: the saved key is still expected to be
    // Ctrl+F7.
    xdotool({"key", "ctrl+F7", "Left"});
    ASSERT_TRUE(wait_until([&] { return text_in(page, "key") == "Ctrl+F7"; }));
    type_into(page, "button-text", "Say \"when\"");
    // The new row stays blank. last_key still has to find the F7 key at the end of the file, so
    // the blank row may not add a key after it.
    click(page, "add");
    keep_screenshot(top(), "hotkey-page");
    ASSERT_EQ(tvk_hotkey_page_write_files(page, env.home.path()), 0);

    hotkey_key_t key = last_key(env.home / "ktl-hotkeys");
    EXPECT_EQ(std::tie(key.key, key.state, key.name, key.remote_ctrl_id, key.str),
              std::tuple(unsigned(GDK_F7), unsigned(GDK_CONTROL_MASK), "Say \"when\"", "pedal",
                         "ctrl scan single;"));
    // The page found no pad file when it was filled, so writing must not replace the one that has
    // turned up since.
    EXPECT_EQ(read_file(env.home / "pad-hotkeys"), one_key);
    EXPECT_EQ(hotkey_check_app(env.home / "tool-hotkeys"), HOTKEY_APP_TOOL);
    EXPECT_EQ(tvk_hotkey_page_write_files(page, env.home / "missing"), 1);
}

TEST_F(HotkeyPage, MarksTheRowThatItsKeyNeverRuns) {
    // 0xffc3 is F6, while one_key holds 0xffc2, F5. Once the first row is changed to F6 too, both
    // rows have the same key and state, and the earlier one wins.
    write_file(env.home / "ktl-hotkeys", one_key + R"(hotkey "Back" 0xffc3 0x0 "move back;")");
    GtkWidget *page = tvk_hotkey_page_new();
    int changes = 0;
    tvk_hotkey_page_on_changed(page, [&] { changes++; });
    show(page);
    tvk_hotkey_page_read_files(page, env.home.path());
    EXPECT_THAT(visible_texts(page), Not(HasSubstr("never")));
    // With Num Lock on, the key event carries an extra modifier. The file must still get the state
    // 0x00000000.
    xdotool({"key", "Num_Lock"});
    settle();
    real_click(find(page, "key")); // of the row for F5
    changes = 0;
    xdotool({"key", "F6"});
    ASSERT_TRUE(wait_until([&] { return changes > 0; }));
    settle();
    ASSERT_EQ(tvk_hotkey_page_write_files(page, env.home.path()), 0);
    EXPECT_THAT(read_file(env.home / "ktl-hotkeys"), HasSubstr("0xffc3 0x00000000\n         \"ctrl scan"));
    EXPECT_THAT(visible_texts(page), HasSubstr("F6 runs \"Scan\", and never \"Back\""));
    keep_screenshot(top(), "hotkey-double");
    // Num Lock is a state of the X server and outlasts the test, so it is switched back. The focus
    // leaves the key field first, as that field takes key presses for itself.
    gtk_widget_grab_focus(find(page, "add"));
    xdotool({"key", "Num_Lock"});
}

class HotkeyDialog : public editor_test {
protected:
    HotkeyDialog() {
        std::filesystem::create_directory(env.home / "job");
        write_file(file, one_key);
        // The callback is given the name of a file with the keys to use. It is not the edited
        // file, which keeps its old text until a save.
        auto use = [this](const std::string &keys) { in_use = last_key(keys).str; };
        dialog = ktl::edit_hotkeys(show(gtk_label_new("owner")), {HOTKEY_APP_KTL, "Keys", file, use});
        settle();
    }
    void lose_focus() {
        // The members left out are zero, and a focus event whose "in" is zero means that the focus
        // was lost. Sending it straight to the widget makes the test independent of a window
        // manager.
        GdkEvent event{.focus_change = {GDK_FOCUS_CHANGE, gtk_widget_get_window(dialog.get())}};
        gtk_widget_event(dialog.get(), &event);
    }

    const std::string file = env.home / "job/ktl-hotkeys";
    std::string in_use;
    ktl::weak<> dialog;
};

TEST_F(HotkeyDialog, EditsWorkAtOnceAndAreAskedAboutUntilTheyAreSaved) {
    type_into(dialog.get(), "command", "move back;");
    lose_focus();
    EXPECT_EQ(in_use, "move back;");
    EXPECT_EQ(read_file(file), one_key);
    tvk_hotkey_dialog_set_text(dialog.get(), "hotkey_execute: entry\n");
    keep_screenshot(dialog.get(), "hotkey-dialog");

    auto question = answer_when_shown("TvkYesNo", "No");
    close_window(dialog.get());
    EXPECT_THAT(*question, HasSubstr("Discard changes"));
    ASSERT_TRUE(dialog);
    answer_when_shown("TvkYesNo", "Yes");
    click(dialog.get(), "Close");
    EXPECT_FALSE(dialog);
    // The edit was already in use, so discarding it has to hand the saved keys back to the
    // program.
    EXPECT_EQ(in_use, "ctrl scan single;");
}

TEST_F(HotkeyDialog, AFailedSaveIsToldAndDoesNotCount) {
    type_into(dialog.get(), "command", "move end;");
    // Without its folder the file can't be written. The edits must still count as unsaved, so the
    // first Close asks again, and the dialog has to survive for the second save.
    std::filesystem::remove_all(env.home / "job");
    auto error = answer_when_shown("TvkMsg", "Ok");
    click(dialog.get(), "save");
    EXPECT_THAT(*error, HasSubstr(file));
    answer_when_shown("TvkYesNo", "No");
    click(dialog.get(), "Close");

    std::filesystem::create_directory(env.home / "job");
    click(dialog.get(), "save");
    click(dialog.get(), "Close");
    EXPECT_FALSE(dialog);
    EXPECT_EQ(last_key(file).str, "move end;");
}

TEST_F(HotkeyDialog, ThePickerCompletesCommandsAndKeepsTextsInTheirQuotes) {
    global_prop.tvk_mode = ~0x100; // "-export-job-on" and all the others
    // The unfinished "move" is replaced by the first command picked, while the complete command
    // before it stays.
    type_into(dialog.get(), "command", "ctrl scan single; move");
    click(dialog.get(), "edit");
    GtkWidget *picker = window_named("TvkListSel");
    auto pick = [picker](const char *command) {
        select_row(find(picker, "offer"), command);
        click(picker, "Append");
    };
    answer_prompt("2000000");
    pick("repeat n");
    answer_prompt("a\"; ctrl img delete; \\");
    pick("pause");
    when_shown("GtkDialog", close_window);
    pick("setting_list");
    keep_screenshot(picker, "command-picker");
    click(picker, "Select");

    std::string command = text_in(dialog.get(), "command");
    // 2000000 is cut to 1000000, and the quote and backslash of the text become %22 and %5C. The
    // semicolons inside the quotes therefore separate nothing, and the prompt that was closed adds
    // no command: three remain.
    EXPECT_EQ(command, "ctrl scan single; repeat 1000000; pause \"a%22; ctrl img delete; %5C\"; ");
    EXPECT_THAT(convert_hotkey_gen_str(convert_hotkey_to_signal(command)),
                Not(HasSubstr("signal-img-mng-delete")));
    EXPECT_EQ(hotkey_split_cmds(command).size(), 3u);

    click(dialog.get(), "edit");
    gtk_widget_destroy(top());
    EXPECT_FALSE(dialog || window_named("TvkListSel"));
}

TEST_F(HotkeyDialog, APauseWithoutATextSaysThatItIsOne) {
    global_prop.tvk_mode = ~0x100;
    type_into(dialog.get(), "command", "");
    click(dialog.get(), "edit");
    GtkWidget *picker = window_named("TvkListSel");
    answer_prompt("");
    select_row(find(picker, "offer"), "pause");
    click(picker, "Append");
    click(picker, "Select");
    const auto keys = hotkey_init(top());
    hotkey_set_key(*keys, GDK_F9, 0, text_in(dialog.get(), "command"), nullptr, nullptr);
    gtk_widget_destroy(dialog.get());
    bool was_shown = false;
    when_shown("HotkeyPause", [&](GtkWidget *pause) {
        was_shown = true;
        EXPECT_TRUE(find(pause, "Hotkey execution paused"));
        keep_screenshot(pause, "pause-without-text");
        click(pause, "Continue");
    });
    settle();
    // The pointer is put over the window so that F9 reaches it.
    xdotool(pointer_to(top(), 2, 2));
    xdotool({"key", "F9"});
    EXPECT_TRUE(wait_until([&] { return was_shown && !signal_hotkey_running(); }));
}

TEST_F(HotkeyDialog, TheMakerEditsAProgram) {
    global_prop.tvk_mode = 0x100;
    // "repeat 3" has no end of its own, so the editor turns it into a block closed by "until 3"
    // after the last command. The "repeat;" inside the quotes is text and opens no block.
    type_into(dialog.get(), "command", "repeat 3; ctrl scan single; pause \"repeat; me\";");
    when_shown("TvkHotkeyEdit", [](GtkWidget *editor) {
        EXPECT_FALSE(find(editor, "keys"));
        keep_screenshot(editor, "hotkey-edit");
        click(editor, "Select");
    });
    click(dialog.get(), "edit");
    EXPECT_EQ(text_in(dialog.get(), "command"),
              "repeat; signal \"signal-ktl-single-scan\"; pause \"repeat; me\"; until 3; ");
}

} // namespace
