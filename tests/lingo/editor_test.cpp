/*
 * Drives the translation editor through its real GTK window, by clicks, typed text and keys, and
 * then judges it by the file it has written. The fixture writes a small source file into a
 * temporary folder, loads it, and gives the tests helpers that find widgets by name or label. A
 * box that a click brings up has its answer registered before that click. After a save the tests
 * read the file back with lingo_read_file(), so they see what reached the disk and not just what
 * the window shows.
 */
#include "lingo/editor/editor.h"
#include "lingo/export.h"
#include "lingo/texts.h"
#include "test-gui/gui_test.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <set>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

class LingoEditor : public gui_test {
protected:
    // Has to be called first in each test, because editor and window are empty until then. It is
    // no SetUp(), since the tests want different admin levels. The ASSERT_TRUE inside leaves
    // start() alone, not the test that called it.
    void start(int level) {
        fs::current_path(dir.path()); // for its settings
        ignore_leaks();               // GTK loses a few bytes with every stock icon
        lingo_global = {.admin_level = level};
        // The tests count on this content. "Open" is complete, "Unused" is not in use, "Close" and
        // "Save" lack their German text. The last number of a language tells whether it is edited:
        // English and German are, French is not.
        write_file(file, R"(define format utf8
            define file "en" lingo "english" 200 200 1 define file "de" lingo "german" 200 200 1
            define file "fr" lingo "french" 200 200 0
            GROUP "g" {
              ITEM "Open" { USED YES { "00007:a.c" } LINGO "english" { "Open" } LINGO "german" { "Auf" } }
              ITEM "Unused" { USED NO }
              ITEM "Close" { USED YES LINGO "english" { "Close" } }
              ITEM "Save" { USED YES LINGO "english" { "Save" } }
            })");
        ASSERT_TRUE(editor.emplace().load(file));
        window = editor->widget();
        settle();
    }
    // The editor goes first, while its folder is still the current one. The old folder must be
    // current again before the member dir is destroyed, which happens after TearDown().
    void TearDown() override {
        editor.reset();
        fs::current_path(old_folder);
        gui_test::TearDown();
    }

    std::string title() { return gtk_entry_get_text(GTK_ENTRY(find(window, "title"))); }
    // Counts the rows at the top level of the list's model, so it shows what the filter has left
    // over.
    int rows() {
        return gtk_tree_model_iter_n_children(gtk_tree_view_get_model(GTK_TREE_VIEW(find(window, "items"))),
                                              nullptr);
    }
    void type(const char *pane, const char *text) {
        gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(find(window, pane))), text, -1);
    }
    // Registers the answer and returns at once. The box comes later, so the lambda copies its
    // values. The two pointers are copied as pointers, which is enough for the string literals
    // that the tests pass.
    static void expect_box(const char *name, std::string text, const char *answer) {
        when_shown(name, [=](GtkWidget *box) {
            EXPECT_NE(visible_texts(box).find(text), std::string::npos) << visible_texts(box);
            click(box, answer);
        });
    }
    // Saves through the window and reads the file afresh. Gives the items of the first group,
    // unused ones included: "Close" has index 2 here, although the window numbers it (2) from one.
    // The items are copied, as the source that holds them ends with this function.
    std::vector<item_t> saved_items() {
        expect_box("TvkMsg", "Write file successfull", "Ok");
        click(window, "Save (Ctrl+S)");
        const auto source = lingo_read_file(file);
        return {source->groups.front().items.begin(), source->groups.front().items.end()};
    }
    // The entry is dereferenced unchecked, so the item must have a German one. "Close" and "Save"
    // get theirs when a test types it.
    static std::string german(const item_t &item) {
        return ktl::lingo_entry_text(*misc_select_lingo_entry(item, "german"));
    }

    // Taken when the fixture is built, before start() changes the folder.
    const fs::path old_folder = fs::current_path();
    temp_dir dir;
    // Built from dir, which therefore has to be declared before it.
    const std::string file = dir / "s.lingo-src";
    std::optional<ktl::lingo_window> editor;
    GtkWidget *window = nullptr;
};

TEST_F(LingoEditor, TranslatesWhatIsMissingAndSaves) {
    start(0);
    EXPECT_EQ(title(), "(1)  g:Open");
    real_click(find(window, "Display only not translated items"));
    // "Close" and "Save" are left. "Open" has both texts, and "Unused" does not count as missing a
    // translation, because it is not in use.
    ASSERT_TRUE(wait_until([&] { return rows() == 2; }));
    click(window, "First (ALT+Home)");
    EXPECT_EQ(title(), "(2)  g:Close");
    // The two empty lines at the end must not reach the file: the text is compared below as plain
    // "Schließen".
    type("translation2", "Schließen\n\n");
    // The button is looked for below the parent of "Tvktext", not in the whole window.
    click(find(window, "Tvktext")->parent, "Ready");
    click(window, "Next (ALT+Down)");
    // The list goes from "Close" to "Save" and ends there, so a second step must stay on "Save"
    // and neither leave the list nor start again.
    click(window, "Next (ALT+Down)");
    EXPECT_EQ(title(), "(3)  g:Save");
    type("translation2", "Speichern");

    const std::vector<item_t> items = saved_items();
    EXPECT_EQ(german(items[0]) + german(items[2]) + german(items[3]), "AufSchließenSpeichern");
    // "Open" was shown but not edited, and so is not marked as changed. "Close" was set to ready,
    // and that mark must not pass on to "Save", which was edited after it.
    EXPECT_TRUE(!items[0].changed && items[2].changed && items[2].ready && !items[3].ready);
    // No answer is registered here: after a save there is nothing left to ask about.
    close_window(window);
    EXPECT_FALSE(editor->widget());
}

TEST_F(LingoEditor, AsksBeforeEditsAreLost) {
    start(0);
    type("comment1", "note");
    // The filter ignores case and hides "Open", the item whose comment has just been edited. That
    // edit must outlive the change of the list.
    gtk_entry_set_text(GTK_ENTRY(find(window, "filter")), "SAVE");
    EXPECT_EQ(rows(), 1);
    expect_box("TvkEdit", "Discard changes ?", "No");
    close_window(window);
    // Here the question itself is closed without an answer. That has to count like "No", and
    // leaving by "Exit" has to ask just as the close button does.
    when_shown("TvkEdit", close_window);
    click(window, "Exit");
    ASSERT_TRUE(editor->widget());
    EXPECT_EQ(saved_items()[0].comments[0].lines, std::vector<std::string>{"note"});
}

TEST_F(LingoEditor, ADamagedFileLeavesNoSource) {
    start(0);
    // An edit is made first, so that a source wrongly kept after the failed load would still have
    // something to save.
    type("translation1", "edited");
    write_file(dir / "damaged", "GROUP \"g\" { ITEM");
    EXPECT_FALSE(editor->load(dir / "damaged"));
    expect_box("TvkMsg", "Nothing to do", "Ok");
    click(window, "Save (Ctrl+S)");
    // Without a source there is nothing to filter, so the button has to spring back.
    click(window, "Display only not translated items");
    EXPECT_FALSE(
        gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(window, "Display only not translated items"))));
}

TEST_F(LingoEditor, TwoLanguagesAreEditedAtMost) {
    start(2);
    keep_screenshot(window, "lingo");
    // Typed before the settings open. The last line of the test finds it in the file, though
    // German is no longer edited by then.
    type("translation2", "Öffnen");
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        keep_screenshot(dialog, "lingo-define");
        // The rows count from one, so edit-3 is French. English and German are already chosen and
        // the click must have no effect. Once edit-2 has released German, the same click is
        // accepted.
        click(dialog, "edit-3");
        EXPECT_FALSE(gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(dialog, "edit-3"))));
        click(dialog, "edit-2");
        click(dialog, "edit-3");
        click(dialog, "Close");
    });
    click(window, "Settings");
    EXPECT_TRUE(find(window, "Translation \"french\""));
    EXPECT_EQ(german(saved_items()[0]), "Öffnen");
}

TEST_F(LingoEditor, ALookIntoTheSettingsLeavesTheItem) {
    start(2);
    // Moves away from the first item, since a needless reload would show itself by going back
    // there.
    click(window, "Last (ALT+End)");
    const std::string last = title();
    when_shown("TvkEdit", [](GtkWidget *dialog) { click(dialog, "Close"); });
    click(window, "Settings");
    EXPECT_EQ(title(), last);
}

TEST_F(LingoEditor, ChangedSettingsAreSavedLikeTexts) {
    start(2);
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        click(dialog, "Add");
        click(dialog, "Close");
    });
    click(window, "Settings"); // an empty row is no language
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        gtk_entry_set_text(GTK_ENTRY(find(dialog, "language-2")), "deutsch"); // its texts are still its own
        click(dialog, "Add");
        // The new language is row 4, after the three of the file. The empty row added before has
        // not stayed, or this one would be the fifth.
        gtk_entry_set_text(GTK_ENTRY(find(dialog, "language-4")), "danish");
        click(dialog, "Close");
    });
    click(window, "Settings");
    // Changed settings alone, with no text edited, are enough to bring up the question.
    expect_box("TvkEdit", "Discard changes ?", "No");
    close_window(window);
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        // The name was given to the second language a moment ago and has not been saved yet. The
        // check must therefore look at the current names, not at those in the file.
        gtk_entry_set_text(GTK_ENTRY(find(dialog, "language-3")), "deutsch");
        expect_box("TvkMsg", "There is a language of this name: deutsch", "Ok");
        click(dialog, "Close");
    });
    click(window, "Settings");

    const std::vector<item_t> items = saved_items();
    EXPECT_EQ(ktl::lingo_entry_text(*misc_select_lingo_entry(items[0], "deutsch")), "Auf");
    // English and "deutsch": the rename has moved the entry and left no second one under "german".
    EXPECT_EQ(items[0].languages.size(), 2u);
    const auto source = lingo_read_file(file);
    ASSERT_EQ(source->languages.size(), 4u);
    // Nobody typed a file name for this language. It is made from the language's name.
    EXPECT_EQ(source->languages[3].file, "danish.lingo");
    // Writes the catalogues, each into a folder called after its language with "-edit". The
    // renamed language must be found under its new name there too.
    EXPECT_EQ(split_file(*source, dir.path()), 0);
    EXPECT_STREQ(lingo_get_str(lingo_new(dir / "deutsch-edit").get(), "g", "Open"), "Auf");
}

TEST_F(LingoEditor, SavesBesideWhatSomebodyElseHasSavedMeanwhile) {
    start(2);
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        gtk_entry_set_text(GTK_ENTRY(find(dialog, "language-3")), "français");
        click(dialog, "Close");
    });
    click(window, "Settings");
    type("translation2", "Öffnen");
    type("comment1", "a menu entry");
    // What the other one did: added Danish and the group "new", put "Close" before "Open",
    // translated "Close", changed the English text of "Open", and removed "Save" and "Unused".
    write_file(file, R"(define format utf8
        define file "en" lingo "english" 200 200 1 define file "de" lingo "german" 200 200 1
        define file "fr" lingo "french" 200 200 0 define file "da" lingo "danish" 200 200 0
        GROUP "new" { ITEM "Scan" { USED YES LINGO "english" { "Scan" } } }
        GROUP "g" {
          ITEM "Close" { USED YES LINGO "english" { "Close" } LINGO "german" { "Zu" } }
          ITEM "Open" { USED YES LINGO "english" { "Open it" } LINGO "german" { "Auf" } }
        })");
    expect_box("TvkMsg", "the changes of both", "Ok");
    click(window, "Save (Ctrl+S)");
    const auto saved = lingo_read_file(file);
    std::string languages, texts;
    for (const lingo_t &language : saved->languages)
        languages += language.language + ' ';
    // Danish stays from the other file, and the renamed language comes last. "french", still in
    // that file, must not come back beside "français".
    EXPECT_EQ(languages, "english german danish français ");
    for (const edit_t &group : saved->groups)
        for (const item_t &item : group.items)
            for (auto entries : {&item_t::languages, &item_t::comments})
                for (const lingo_entry_t &entry : item.*entries)
                    texts += ktl::lingo_entry_text(entry) + '|';
    // Order and English texts are those of the other file, "Öffnen" and the comment are ours.
    // "Save" stays removed, since it was not edited here.
    EXPECT_EQ(texts, "Scan|Close|Zu|Open it|Öffnen|a menu entry|");
    EXPECT_EQ(title(), "(1)  new:Scan"); // it shows what the file holds now
    type("translation2", "Scannen");
    EXPECT_EQ(german(saved_items()[0]), "Scannen");

    // Both have changed the same text: who comes second reads the other one before he replaces it.
    std::string theirs = read_file(file);
    write_file(file, theirs.replace(theirs.find("Scannen"), 7, "Einlesen"));
    type("translation2", "Aufnehmen");
    // The first save must leave the file alone and quote the other text. The second, made after
    // reading it, replaces "Einlesen" by "Aufnehmen".
    expect_box("TvkMsg", "\"Einlesen\"", "Ok");
    click(window, "Save (Ctrl+S)");
    EXPECT_EQ(german(lingo_read_file(file)->groups.front().items.front()), "Einlesen");
    expect_box("TvkMsg", "the changes of both", "Ok");
    click(window, "Save (Ctrl+S)");
    EXPECT_EQ(german(lingo_read_file(file)->groups.front().items.front()), "Aufnehmen");
}

TEST_F(LingoEditor, ItsKeysWorkBesideTheMenus) {
    start(2);
    // These keys come through the X server, not as a call into the widget. The pointer is put into
    // the window first, and the effects are waited for.
    xdotool(pointer_to(window, 5, 5));
    xdotool({"key", "alt+m"});
    auto *ready = GTK_TOGGLE_BUTTON(find(find(window, "Tvktext")->parent, "Ready"));
    EXPECT_TRUE(wait_until([&] { return gtk_toggle_button_get_active(ready); }));
    choose_when_asked(dir / "copy");
    expect_box("TvkMsg", "Write file successfull", "Ok");
    xdotool({"key", "alt+s"});
    // The name was chosen without an extension, and the editor adds it.
    EXPECT_TRUE(wait_until([&] { return file_exists(dir / "copy.lingo-src"); }));
}

TEST_F(LingoEditor, EscapeClosesTheSettings) {
    start(2);
    // Presses no button of the dialog, so Escape has to end it.
    when_shown("TvkEdit", [](GtkWidget *dialog) {
        xdotool(pointer_to(dialog, 5, 5));
        xdotool({"key", "Escape"});
    });
    click(window, "Settings"); // returns when they are closed
}

TEST_F(LingoEditor, ExportsImportsAndSplitsByLanguage) {
    start(1);
    const std::string out = dir / "out";
    fs::create_directory(out);
    click(window, "Display position number");
    choose_when_asked(out);
    expect_box("TvkMsg", "Writing language files successfull", "Ok");
    click(window, "Export to language files (*.lingo)");
    // "Save" has no German text, so its own words appear, behind the position. It is 3 and not 4,
    // because "Unused" is not counted.
    EXPECT_STREQ(lingo_get_str(lingo_new(out + "/german-edit").get(), "g", "Save"), "3:Save");

    type("translation2", "Falsch");
    choose_when_asked(out + "/german-edit/de.lingo");
    click(window, "Import converted language file (*.lingo)");
    // The import replaces the edit "Falsch", and the position number written by the export is not
    // part of the text that comes back.
    EXPECT_EQ(german(saved_items()[0]), "Auf");

    choose_when_asked(out);
    expect_box("TvkMsg", "Write file/s successfull", "Ok");
    click(window, "Save selected languages (*.lingo-src)");
    // One file for each pair of the first language with another, also for French, which is not
    // edited. A set is used because a folder is read in no certain order.
    std::set<lingo_pair> pairs;
    for (const auto &entry : fs::directory_iterator(out))
        if (entry.path().extension() == ".lingo-src")
            pairs.insert(misc_select_edit_lingo(*lingo_read_file(entry.path().c_str())));
    EXPECT_EQ(pairs, (std::set<lingo_pair>{{"english", "german"}, {"english", "french"}}));

    // With one language there is nothing to hand to a translator.
    write_file(file, R"(define file "en" lingo "english" 200 200 1)");
    ASSERT_TRUE(editor->load(file));
    choose_when_asked(out);
    expect_box("TvkMsg", "Error write file/s", "Ok");
    click(window, "Save selected languages (*.lingo-src)");
}

TEST_F(LingoEditor, HelpShowsTheManual) {
    start(0);
    // Copied into a string, as setenv() may make the pointer from getenv() invalid.
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", dir.path().c_str(), 1);
    expect_box("TvkMsg", "Error starting PDF viewer.", "Ok");
    click(window, "Help");

    write_file(dir / "xpdf", "#!/bin/sh\nexit 1\n");
    // Without the right to execute, the script could not be started, and the test would repeat the
    // case above.
    fs::permissions(dir / "xpdf", fs::perms::owner_all);
    bool is_told = false;
    when_shown("TvkMsg", [&](GtkWidget *box) {
        is_told = visible_texts(box).find("Error starting PDF viewer.") != std::string::npos;
        click(box, "Ok");
    });
    click(window, "Help");
    EXPECT_TRUE(wait_until([&] { return is_told; })); // by then the viewer has ended

    // This viewer turns the manual into text, so that its content can be checked. The tool is
    // called by its full path, because PATH holds nothing but the temporary folder.
    write_file(dir / "xpdf", "#!/bin/sh\n/usr/bin/pdftotext \"$1\" '" + (dir / "shown") + "'\n");
    fs::permissions(dir / "xpdf", fs::perms::owner_all);
    click(window, "Help");
    ::setenv("PATH", path.c_str(), 1);
    // The viewer runs beside the test. The file may exist before its text is complete, so the wait
    // is for the words and not for the file alone.
    EXPECT_TRUE(wait_until([&] {
        return file_exists(dir / "shown") && read_file(dir / "shown").find("Alt+M") != std::string::npos;
    }));
}

} // namespace
