// Hotkey programs and lists, their editor, and the table of the signal file.
#include "../parameters/par_fixture.h"
#include "editor_test.h"

#include "gui/editors/programs/hotkey_list.h"
#include "gui/editors/programs/message_editors.h"
#include "gui/editors/programs/signal_edit.h"
#include "gui/editors/programs/signal_hotkey_window.h"
#include "gui/editors/register.h"
#include "gui/signals/hotkey_chooser.h"
#include "gui/signals/signal_hotkey_thread.h"

#include <filesystem>
#include <gdk/gdkkeysyms.h>

using namespace ktl::editors;
using ktl::hotkey_step;

namespace {

hotkey_step sending(const char *signal, const char *msg = "") {
    return {SIGNAL_HOTKEY_CMD_SIGNAL, signal, msg};
}

const ktl::hotkey_source book = {
    1,
    {{"user-view",
      "Front",
      1,
      2,
      {{"user-view", "Cover", 1, 4, GDK_F5, "id-1", {sending("signal-ktl-single-scan", "a=\"b\"\\")}},
       {"user-view", "Empty", 2, 0, 0, "id-2"}}},
     {"user-view",
      "Body",
      2,
      0,
      {{"user-view",
        "Twice",
        3,
        0,
        GDK_F6,
        "id-3",
        {{SIGNAL_HOTKEY_CMD_REPEAT, "repeat"},
         sending("signal-test"),
         {SIGNAL_HOTKEY_CMD_UNTIL, "until", "2"}}}}}}};

TEST(HotkeyProgram, NoMessageBecomesAStatement) {
    const std::pair<hotkey_step, const char *> cases[] = {
        {sending("signal-a"), "signal \"signal-a\";\n"},
        {sending("signal-a", "x=\"; signal \"b\r\n"), "signal \"signal-a\" \"x=%22; signal %22b%0D%0A\";\n"},
        {{SIGNAL_HOTKEY_CMD_PAUSE, "pause"}, "pause;\n"},
        {{SIGNAL_HOTKEY_CMD_PAUSE, "pause", "repeat it"}, "pause \"repeat it\";\n"},
        {{SIGNAL_HOTKEY_CMD_PAUSE, "pause", "\"quoted\""}, "pause \"quoted\";\n"},
        {{SIGNAL_HOTKEY_CMD_PAUSE, "pause", "\"A\" try \"B\""}, "pause \"%22A%22 try %22B%22\";\n"}};
    for (const auto &[step, text] : cases) {
        EXPECT_EQ(ktl::hotkey_program_text({step}), text);
        EXPECT_EQ(ktl::read_hotkey_program(text).value().size(), 1u) << text;
    }
    EXPECT_EQ(ktl::hotkey_unescaped(ktl::hotkey_string("5% \"a\"\n\\")), "\"5% \"a\"\n\\\"");
}

TEST(HotkeyProgram, ComesBackIndentedByItsBlocks) {
    auto steps = ktl::read_hotkey_program("try; repeat; signal \"a\" x; until 3; catch; catch; catch_break;");
    EXPECT_EQ(ktl::hotkey_program_text(steps.value()),
              "try;\n    repeat;\n        signal \"a\" \"x\";\n    until 3;\ncatch;\ncatch;\ncatch_break;\n");
    EXPECT_FALSE(ktl::read_hotkey_program("until 2;"));
}

TEST(HotkeySource, HasItsFormAndReadsBack) {
    temp_dir dir;
    ASSERT_EQ(ktl::write_hotkey_source(book, dir / "list"), 0);
    EXPECT_THAT(read_file(dir / "list"), testing::StartsWith(R"(/* do not edit */
version=0

group "user-view-src" {
  int page_focus 1
  group "page-1" {
    string language_group  "user-view"
    string language_text  "Front"
    int    key_focus 2
    group "key-1" {
      string language_group  "user-view"
      string language_text  "Cover"
      uint   key_state     4
      int    key_value     65474
      string key_button_id "id-1"
      group "cmd-list" {
        group "cmd-1" {
          int    typ 1
          string cmd  "signal-ktl-single-scan"
          string msg     "a=\"b\"\\"
        }  /* group "cmd-1" */
      }  /* group "cmd-list" */
    }  /* group "key-1" */
)"));
    EXPECT_EQ(ktl::read_hotkey_source(dir / "list").value().pages, book.pages);
    EXPECT_EQ(ktl::write_hotkey_source(book, dir / "no/list"), 1);
    write_file(dir / "cut", read_file(dir / "list").substr(0, 205));
    EXPECT_FALSE(ktl::read_hotkey_source(dir / "cut"));
}

class HotkeyEditor : public editor_test {
protected:
    HotkeyEditor() {
        KTL_ENV->path_view_active = env.home / "view";
        std::filesystem::create_directories(env.home / "view/scripte-src");
        EXPECT_EQ(ktl::write_hotkey_source(book, sidebar_source), 0);
        ktl::register_editors();
        ktl_script_signal_send("signal-hotkey-edit");
        window = window_named("TvkSignalHotkey");
        settle();
        list = find(window, "TvkHotkeyList");
        std::tie(pages, keys, steps, signals) = std::tuple(find(window, "pages"), find(window, "keys"),
                                                           find(window, "steps"), find(window, "signals"));
    }
    ktl::hotkey_source source() { return tvk_hotkey_list_get_source(list); }
    std::string program() { return ktl::hotkey_program_text(tvk_hotkey_list_get_hotkey(list)); }
    void append(const char *function) {
        select_row(signals, function);
        click(window, "Append");
    }

    const std::string sidebar_source = env.home / "view/scripte-src/ktl-sidebar.hotkey-src";
    GtkWidget *window, *list, *pages, *keys, *steps, *signals;
};

TEST_F(HotkeyEditor, KeepsEachKeysProgramAndForgetsWhatIsRemoved) {
    EXPECT_THAT(list_rows(steps),
                ElementsAre("Command|repeat", HasSubstr("|Test|    signal-test"), "Command|until|[x]|2"));
    keep_screenshot(window, "hotkey-editor");
    select_row(pages, "Front");
    EXPECT_THAT(list_rows(keys), ElementsAre("Ctrl+F5|Cover|1", "Empty|2"));
    append("Stop batch"); // to the key that the page remembers
    select_row(pages, "Body");
    select_row(keys, "Twice");
    select_row(steps, "signal-test");
    choose(steps, "Duplicate");
    EXPECT_EQ(source().pages[0].keys[1].steps, std::vector{sending("signal-batch-stop")});
    EXPECT_EQ(source().pages[1].keys[0].steps.size(), 4u);

    choose(keys, "Remove");
    EXPECT_THAT(list_rows(steps), IsEmpty());
    append("Pause");
    EXPECT_EQ(source().pages[1].keys.at(0).steps.size(), 1u);
    choose(pages, "Remove");
    EXPECT_THAT(list_rows(keys), IsEmpty());
    choose(steps, "Insert Until");
    EXPECT_EQ(source().pages.at(1).keys.at(0).steps.at(0).msg, "2");
}

TEST_F(HotkeyEditor, IsWorkedWithPointerAndKeys) {
    pointer_does(pointer_to_cell(keys, "0"), {"click", "3"});
    ASSERT_TRUE(wait_until([&] { return menu_of(keys) && gtk_widget_get_mapped(menu_of(keys)); }));
    when_shown("TvkHotkeyDefine", [](GtkWidget *dialog) {
        EXPECT_EQ(text_in(dialog, "key"), "F6");
        real_click(find(dialog, "key"));
        xdotool({"key", "ctrl+shift+F9"});
        EXPECT_TRUE(wait_until([&] { return text_in(dialog, "key") == "Ctrl+Shift+F9"; }));
        keep_screenshot(dialog, "hotkey-define");
        click(dialog, "Ok");
    });
    settle();
    real_click(find(menu_of(keys), "Define hotkey"));
    ASSERT_TRUE(wait_until([&] { return source().pages[1].keys[0].key == GDK_F9; }));

    // Delete belongs to the search line while that has the focus, and a name counts without Return.
    pointer_does(pointer_to_cell(keys, "0", 1), {"click", "1"});
    ASSERT_TRUE(wait_until(
        [&] { return GTK_IS_ENTRY(gtk_window_get_focus(GTK_WINDOW(window))) && find(keys, "GtkEntry"); }));
    type_into(keys, "GtkEntry", "Again");
    real_click(find(window, "search"));
    xdotool({"key", "x", "Left", "Delete", "P", "E", "A", "T"});
    ASSERT_TRUE(wait_until([&] { return text_in(window, "search") == "PEAT"; }));
    EXPECT_THAT(list_rows(keys), ElementsAre("Ctrl+Shift+F9|Again|3"));
    EXPECT_THAT(list_rows(signals), ElementsAre("Command|Repeat", HasSubstr("Record \"repeat\"")));

    pointer_does(pointer_to_cell(steps, "1"), {"click", "1", "key", "Delete"});
    ASSERT_TRUE(wait_until([&] { return program() == "repeat;\nuntil 2;\n"; }));
}

TEST_F(HotkeyEditor, FiltersTheSignals) {
    auto lists = [&](const char *function) {
        return testing::Value(list_rows(signals), Contains(testing::EndsWith(function)));
    };
    EXPECT_TRUE(lists("|Finalize job") && lists("|Try") && !lists("|Debug command"));
    EXPECT_TRUE(lists("|Turn the image left") && !lists("|Test")); // which does nothing
    click(window, "PAD");
    EXPECT_TRUE(!lists("|Finalize job") && lists("|Try") && lists("|Stop") && lists("|Close capture pad"));
    click(window, "ALL");
    click(window, "Display all");
    EXPECT_TRUE(lists("|Debug command"));
    click(window, "Display User");
    EXPECT_TRUE(lists("|Set variable") && !lists("|Try"));
}

TEST_F(HotkeyEditor, FollowsTheSidebarOnlyWhileNothingWouldBeLost) {
    ASSERT_EQ(ktl::write_hotkey_source({0, {book.pages[0]}}, sidebar_source), 0);
    ktl_script_signal_send("signal-ktl-load-user-view");
    EXPECT_EQ(source().pages.size(), 1u);

    append("Pause");
    auto edited = source().pages;
    ASSERT_EQ(ktl::write_hotkey_source(book, sidebar_source), 0);
    ktl_script_signal_send("signal-ktl-load-user-view");
    EXPECT_EQ(source().pages, edited);

    choose_when_asked(env.home / "mine");
    click(window, "Save");
    write_file(env.home / "broken", "group \"");
    hotkey_set_path_name(HOTKEY_FILE_SOURCE, env.home / "broken");
    when_shown("GtkFileChooserDialog", [](GtkWidget *chooser) {
        EXPECT_TRUE(wait_until([&] {
            g_autofree char *file = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
            return cstr(file).view().ends_with("broken");
        }));
        answer_when_shown("TvkMsg", "Ok");
        gtk_dialog_response(GTK_DIALOG(chooser), GTK_RESPONSE_ACCEPT);
    });
    click(window, "Load");
    append("Try");
    ASSERT_EQ(ktl::write_hotkey_source(book, env.home / "mine.hotkey-src"), 0); // by a colleague
    const auto told = answer_when_shown("TvkMsg", "Ok");
    click(window, "Save");
    EXPECT_THAT(*told, HasSubstr("Somebody else has changed this"));
    EXPECT_EQ(ktl::read_hotkey_source(env.home / "mine.hotkey-src").value().pages, book.pages);
    click(window, "Save");
    EXPECT_EQ(read_file(env.home / "broken"), "group \"");
    EXPECT_EQ(ktl::read_hotkey_source(env.home / "mine.hotkey-src").value().pages, source().pages);
}

TEST_F(HotkeyEditor, ExecutesAndExportsOrSaysWhyNot) {
    int sent = 0;
    ktl_script_signal_add(window, "signal-test", [&] { sent++; });
    click(window, "Execute");
    ASSERT_TRUE(wait_until([&] { return sent == 2 && !signal_hotkey_running(); }));
    select_row(steps, "repeat");
    choose(steps, "Remove");
    answer_when_shown("TvkMsg", "Ok");
    click(window, "Execute");
    answer_when_shown("TvkMsg", "Ok");
    click(window, "Save signal script");
    select_row(pages, "Front");
    auto refusal = answer_when_shown("TvkMsg", "Ok");
    answer_when_shown("TvkYesNo", "Yes");
    click(window, "Sidebar");
    EXPECT_THAT(*refusal, HasSubstr("Body: Twice"));
    EXPECT_EQ(ktl::read_hotkey_source(sidebar_source).value().pages, book.pages);

    tvk_hotkey_list_set_source(list, book);
    ASSERT_EQ(ktl::write_hotkey_source({0, {book.pages[0]}}, sidebar_source), 0); // by a colleague
    const auto theirs = answer_when_shown("TvkMsg", "Ok");
    click(window, "Html");
    EXPECT_THAT(*theirs, HasSubstr("Somebody else has changed this"));
    EXPECT_EQ(ktl::read_hotkey_source(sidebar_source).value().pages.size(), 1u);
    const auto told = answer_when_shown("TvkMsg", "Ok");
    click(window, "Html");
    EXPECT_THAT(*told, HasSubstr(env.home / "view/scripte/ktl-hotkey.html"));
    EXPECT_THAT(read_file(env.home / "view/scripte/ktl-hotkey.html"), HasSubstr("?id-3\">Twice"));
    choose_when_asked(env.home / "mine");
    click(gtk_widget_get_parent(find(window, "Html")), "Hotkey"); // a column has the same name
    EXPECT_THAT(read_file(env.home / "mine.ktl-hotkeys"), HasSubstr("signal-test"));
    EXPECT_FALSE(std::filesystem::exists("test"));
    KTL_ENV->path_view_active = sidebar_source; // no folder
    auto error = answer_when_shown("TvkMsg", "Ok");
    answer_when_shown("TvkYesNo", "Yes");
    click(window, "Sidebar");
    EXPECT_THAT(*error, HasSubstr("could not be written"));

    ktl_script_signal_send("signal-hotkey-edit");
    click(window, "Close");
    EXPECT_FALSE(window_named("TvkSignalHotkey"));
}

TEST_F(HotkeyEditor, AsksBeforeEditsAreLost) {
    append("Pause");
    const std::function<void()> ways[] = {[&] { click(window, "Close"); }, [&] { close_window(window); },
                                          [&] { g_signal_emit_by_name(window, "close"); }};
    for (const auto &close : ways) {
        auto question = answer_when_shown("TvkYesNo", "No");
        close();
        EXPECT_THAT(*question, HasSubstr("Discard changes"));
        ASSERT_TRUE(window_named("TvkSignalHotkey"));
    }
    answer_when_shown("TvkYesNo", "Yes");
    close_window(window);
    EXPECT_FALSE(window_named("TvkSignalHotkey"));
}

TEST_F(HotkeyEditor, LeavesNoHalfCopyOfAnInstalledView) {
    KTL_ENV->path_view_system = env.home / "installed";
    KTL_ENV->path_view_custom = env.home / "custom";
    KTL_ENV->path_view_active = env.home / "installed/default";
    std::filesystem::create_directories(KTL_ENV->path_view_active);
    std::filesystem::create_symlink("nowhere", env.home / "installed/default/unreadable");
    auto error = answer_when_shown("TvkMsg", "Ok");
    answer_when_shown("TvkYesNo", "Yes");
    click(window, "Sidebar");
    EXPECT_THAT(*error, HasSubstr("could not be written"));
    EXPECT_FALSE(std::filesystem::exists(env.home / "custom/default"));
}

TEST_F(HotkeyEditor, AMessageGoesNowhereWhenItsRowOrWindowHasGone) {
    select_row(steps, "until");
    EXPECT_EQ(
        *[&] {
            auto shown = answer_prompt("1500");
            choose(steps, "Edit");
            return shown;
        }(),
        "2");
    EXPECT_THAT(program(), HasSubstr("until 1000;"));

    when_shown("GtkDialog", [&](GtkWidget *prompt) {
        tvk_hotkey_list_set_source(list, book);
        click(prompt, "Ok");
    });
    choose(steps, "Edit");
    EXPECT_EQ(source().pages, book.pages);

    select_row(steps, "until");
    when_shown("GtkDialog", [&](GtkWidget *) { gtk_widget_destroy(window); });
    choose(steps, "Edit");
}

class Messages : public editor_test {
protected:
    std::optional<std::string> edit(const char *signal, const char *msg) {
        return edit_message(top(), sending(signal, msg),
                            read_signal_info(ktl_cfg_search_child(&file->item, signal)));
    }
    std::shared_ptr<ktl_cfg_t> file = ktl_cfg_open_read(default_signal_file());
};

TEST_F(Messages, AreEditedByTheirKind) {
    const struct {
        const char *signal, *msg, *shown, *typed, *button;
        std::optional<std::string> result;
    } cases[] = {
        {"signal-open-url", "a", "a", "b", "Ok", "b"},
        {"signal-open-url", "a", "a", "b", "Cancel", std::nullopt},
        {"signal-script-settings-set", "a:b", "a:b", "", "Ok", ""},
        {"signal-ktl-scanner-select", "connect=yes&ScannerId=01", "01", "7", "Ok", "ScannerId=7&connect=yes"},
        {"signal-ktl-scanner-select", "ScannerId=01", "01", "", "Ok", std::nullopt}};
    for (const auto &each : cases) {
        auto shown = answer_prompt(each.typed, each.button);
        EXPECT_EQ(edit(each.signal, each.msg), each.result) << each.signal;
        EXPECT_EQ(*shown, each.shown);
    }
    EXPECT_FALSE(edit("signal-unknown", "a"));

    when_shown("TvkJobTemplBrowser", [](GtkWidget *browser) {
        select_row(browser, "book");
        click(browser, "Select");
    });
    std::filesystem::copy(KTL_ROOT_DIR "/job-templates", KTL_ENV->path_job_templates,
                          std::filesystem::copy_options::recursive
                              | std::filesystem::copy_options::skip_existing);
    EXPECT_EQ(edit("signal-ktl-job-create-with-template", ""), "template=book");
}

TEST_F(Messages, SettingsThatTheJobLocksOfferAllTheirValues) {
    struct tools : par_fixture {
        using par_fixture::combo_in;
    };
    const auto par = std::make_shared<skv_par_t>();
    skv_par_add_entry_from_str(par.get(), "dpi: 300 [enum] 300 600", 1);
    skv_par_set_active_mode(par.get(), 1);
    skv_par_merge_par_str_fixed(par.get(), "dpi:300", 2);
    script_module_set_skv_par(par, SCRIPT_SLOT_KTL);
    when_shown("GtkDialog", [](GtkWidget *prompt) {
        when_shown("TvkHotkeyListParBoxTop", [](GtkWidget *window) {
            GtkWidget *row = find(window, "row-dpi");
            tvk_par_combo_set_active_par(tools::combo_in(row), "600");
            click(row, "Lock setting");
            close_window(window);
        });
        click(prompt, "Select");
        click(prompt, "Ok");
    });
    EXPECT_EQ(edit("signal-script-settings-set", ""), "dpi:600");
    script_module_set_skv_par(nullptr, SCRIPT_SLOT_KTL);
}

TEST_F(Messages, EveryShippedFormBuildsAndKeepsWhatItIsGiven) {
    int forms = 0;
    ktl_cfg_group_foreach(&file->item, nullptr, [&](ktl_cfg_handle_t group) {
        signal_info info = read_signal_info(group);
        EXPECT_FALSE(info.function().empty() || info.tooltip_markup().empty()) << info.signal;
        if (info.message_editable != SIGNAL_EDITOR_FIELDS)
            return;
        forms++;
        answer_when_shown("GtkDialog", "Ok");
        EXPECT_TRUE(edit(info.signal.c_str(), "")) << info.signal;
    });
    EXPECT_GT(forms, 10);
    const char *cases[][3] = {{"signal-set-variable", "image_delay=3", "image_delay=3"},
                              {"signal-img-mng-goto-image", "pos=12", "pos=12"},
                              {"signal-save-settings", "", "name=default"},
                              {"signal-save-settings", "name=A%26B", "name=A%26B"},
                              {"signal-ktl-toggle-rescan", "off", "state=off"},
                              {"signal-ktl-toggle-rescan", "1", "state=on"}};
    for (auto [signal, msg, result] : cases) {
        when_shown("GtkDialog", [name = signal](GtkWidget *prompt) {
            keep_screenshot(prompt, name);
            click(prompt, "Ok");
        });
        EXPECT_EQ(edit(signal, msg), result);
    }
}

using SignalEdit = editor_test;

TEST_F(SignalEdit, SavesItsEditsBesideTheOldFile) {
    const std::string file = env.home / "signals",
                      before = "version=0\ngroup a {\nint flags 6\n}\ngroup c {\nint states -1\n}\n"
                               "group \"b.SCAN\" {\nstring messages \"item x {}\"\n}\n";
    write_file(file, before);
    GtkWidget *editor = tvk_signal_edit_new();
    tvk_signal_edit_set_list(editor, file, false);
    show(editor, 1366, 600);
    GtkWidget *table = find(editor, "signals");
    using testing::StartsWith;
    EXPECT_THAT(list_rows(table),
                ElementsAre(StartsWith("1|a|"), StartsWith("3|b.SCAN|"), StartsWith("2|c|")));
    auto emit = [&](int column, const char *signal, const char *text) {
        g_autoptr(GList) cells = gtk_cell_layout_get_cells(
            GTK_CELL_LAYOUT(gtk_tree_view_get_column(GTK_TREE_VIEW(table), column)));
        g_signal_emit_by_name(cells->data, signal, "0", text);
    };
    emit(12, "toggled", nullptr);
    emit(13, "toggled", nullptr);
    type_into(editor, "search", "scan");
    emit(15, "edited", "Go");
    answer_when_shown("TvkYesNo", "No");
    close_window(top());
    click(editor, "Save list");
    keep_screenshot(top(), "signal-edit");

    EXPECT_EQ(read_file(file + ".bak"), before);
    auto saved = ktl_cfg_open_read(file);
    EXPECT_EQ(ktl_cfg_id_get_int(&saved->item, "a.flags", 0), 0x12);
    EXPECT_EQ(ktl_cfg_id_get_int(&saved->item, "c.states", 0), -1);
    signal_info edited = read_signal_info(ktl_cfg_search_child(&saved->item, "b.SCAN"));
    EXPECT_EQ(edited.button_text, (ktl_cfg_lingo_t{"button;", "ktl-signals", "Go"}));
    EXPECT_EQ(edited.messages, "item x {}");

    write_file(file, "group \"");
    tvk_signal_edit_set_list(editor, file, true);
    EXPECT_FALSE(gtk_widget_get_sensitive(find(editor, "Save list")));
}

} // namespace
