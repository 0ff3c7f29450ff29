// The script editor, its prototypes, and the tool that tries a script.
#include "editor_test.h"

#include "gui/editors/entries.h"
#include "gui/editors/scripts/script_view.h"
#include "gui/script/script.h"

#include <filesystem>

using namespace ktl::editors;

namespace {

// Works the script editor through its tree, element list and attribute fields, then saves and
// compares the parsed result with what was expected. The comparison goes through contents(), which
// flattens a script to text, so layout in the file does not matter. Shipped scripts serve as a
// broad check that loading, showing and writing lose nothing, and small scripts written into the
// test's home cover single edits, drags, failures and trial runs. The last tests call the command
// line entry points directly and close the windows they open.
const std::string prototypes = KTL_ROOT_DIR "/scripte/prototypes.scr-inc";

// Searches the three folders with all their subfolders and goes by the end of the file name alone.
// A missing folder throws, so it can't pass unnoticed as an empty list.
std::vector<std::string> shipped_scripts() {
    std::vector<std::string> files;
    for (const char *folder : {"/scripte", "/share/views", "/job-templates"})
        for (const auto &entry :
             std::filesystem::recursive_directory_iterator(KTL_ROOT_DIR + std::string(folder)))
            if (std::string file = entry.path();
                file.ends_with(".ktl-scr") || file.ends_with("-index-script"))
                files.push_back(file);
    return files;
}

// All that a builder can ask of an item and those below it.
std::string contents(const ktl_script_item_t &item) {
    std::string text = item.element + ' ' + item.id + " {";
    // An attribute becomes "id=value|" followed by its three language parts without separators. A
    // missing value looks the same as an empty one.
    for (const item_attr_t &attr : item.attr)
        text += attr.id + '=' + attr.val.value_or("") + '|' + attr.la_info + attr.la_group + attr.la_string
                + ";\n";
    for (const auto &child : item.children)
        text += contents(*child);
    return text + "}\n";
}

std::string contents(cstr file) {
    auto script = ktl_script_load_from_file(file);
    // The text for a failed load contains the file name, so two different files that both fail to
    // load don't compare as equal.
    std::string text = script ? contents(*script->tree) : "does not load: " + file.str();
    // Without a script the loop runs over an empty list of the same type; decltype does not
    // evaluate script, so the null pointer is not followed.
    for (const auto &variable : script ? script->vars : decltype(script->vars)())
        text += variable.type + variable.id;
    return text;
}

class ScriptEditor : public editor_test {
protected:
    ScriptEditor() { show(view, 1200, 660); }
    // Paths count from the script itself, which is row "0". "0:0" is its first item and "0:0:0"
    // the first child of that item. A failed assertion here ends only this helper, not the test
    // that called it.
    void select(const char *path) {
        GtkTreeIter row;
        ASSERT_TRUE(
            gtk_tree_model_get_iter_from_string(gtk_tree_view_get_model(GTK_TREE_VIEW(items())), &row, path));
        select_row(items(), row);
    }
    // Selects the rows depth first, a parent before its children, so that the fields of each item
    // are built once. A null parent starts at the top of the tree.
    void visit(GtkTreeIter *parent) {
        for (GtkTreeIter row : rows_of(gtk_tree_view_get_model(GTK_TREE_VIEW(items())), parent)) {
            select_row(items(), row);
            visit(&row);
        }
    }
    void load(const std::string &text) {
        write_file(file, text);
        ASSERT_EQ(tvk_script_view_set_file(view, file), 0);
    }
    // Reads the file back from disk, so the text shows what was really written. If the save was
    // refused, it shows the old contents.
    std::string saved() {
        click(view, "Save");
        return contents(file);
    }
    GtkWidget *items() { return find(view, "items"); }
    GtkWidget *elements() { return find(view, "elements"); }

    GtkWidget *view = tvk_script_view_new();
    const std::string file = env.home / "mine.ktl-scr";
};

TEST_F(ScriptEditor, EveryShippedScriptComesBackAsItWasAfterAllItsItemsWereShown) {
    ASSERT_GE(shipped_scripts().size(), 5u);
    for (const std::string &shipped : shipped_scripts()) {
        ASSERT_EQ(tvk_script_view_set_file(view, shipped), 0) << shipped;
        visit(nullptr);
        // A script without items is loaded and shown, but not written and compared.
        if (ktl_script_load_from_file(shipped)->tree->children.empty())
            continue;
        ASSERT_EQ(script_view_write_script(view, file), 0);
        EXPECT_EQ(contents(file), contents(shipped));
    }
}

TEST_F(ScriptEditor, ThePrototypesKnowWhatTheShippedScriptsUse) {
    auto known = ktl_script_load_from_file(prototypes);
    ASSERT_TRUE(known);
    for (const std::string &shipped : shipped_scripts()) {
        auto script = ktl_script_load_from_file(shipped);
        // The walk starts at the children, so the root of the tree itself is not looked up among
        // the prototypes.
        for (const auto &first : script->tree->children)
            ktl_script_item_foreach(*first, [&](ktl_script_item_t &item) {
                auto *element = ktl_script_search_prototype(known->prototype.get(), item.element);
                EXPECT_TRUE(element) << item.info;
                for (const item_attr_t &attr : item.attr)
                    EXPECT_TRUE(ktl_script_search_prototype(element, attr.id))
                        << item.element << ' ' << attr.id << ' ' << attr.info;
            });
    }
}

TEST_F(ScriptEditor, WritesOnlyTheAttributesThatWereEdited) {
    // Each attribute has its own part: label is replaced in place, msg is emptied and must vanish,
    // position is left alone, and padding, expand and key are new and must follow in the order of
    // editing.
    load("item toolbar bar { item button go { label = \"Go\"; msg = \"m\"; position = -7; own = 1.5; } }");
    select("0:0");
    gtk_combo_box_set_active(GTK_COMBO_BOX(find(view, "value of orientation")), 1);
    select("0:0:0");
    type_into(view, "value of Item id", "stop");
    type_into(view, "value of msg", "");
    type_into(view, "value of padding", "12");
    type_into(view, "value of own", "2.25");
    click(view, "value of expand");
    // The field for a label is a container, and the text is typed into the last of its children.
    g_autoptr(GList) label = gtk_container_get_children(GTK_CONTAINER(find(view, "value of label")));
    gtk_entry_set_text(GTK_ENTRY(g_list_last(label)->data), "Stop");
    select_row(elements(), "button");
    keep_screenshot(top(), "script-editor");
    real_click(find(view, "value of key"));
    xdotool({"key", "F5"});
    ASSERT_TRUE(wait_until([&] { return text_in(view, "value of key") == "F5"; }));

    // The second row of the orientation combo is saved as 2. F5 is saved as its key value, 65474,
    // which is 0xffc2.
    EXPECT_THAT(
        saved(),
        HasSubstr("toolbar bar {orientation=2|;\nbutton stop {label=Stop|mine.ktl-scrmine.ktl-scrStop;\n"
                  "position=-7|;\nown=2.25|;\npadding=12|;\nexpand=1|;\nkey=65474|;\n}"));
}

TEST_F(ScriptEditor, WhatAColleagueHasSavedMeanwhileIsSaidBeforeItIsReplaced) {
    load("item label a {}");
    write_file(file, "item label b {}");
    const auto said = answer_when_shown("TvkMsg", "Ok");
    // The first save only tells of the change and leaves label b in the file. The same click again
    // replaces it with label a.
    EXPECT_THAT(saved(), HasSubstr("label b"));
    EXPECT_THAT(*said, HasSubstr("Somebody else"));
    EXPECT_THAT(saved(), HasSubstr("label a"));
}

TEST_F(ScriptEditor, ItsWindowAsksBeforeEditsAreLost) {
    load("item label a {}");
    select("0:0");
    type_into(view, "value of Item id", "b");
    // The weak pointer turns empty when the window is destroyed, so the test can ask whether it is
    // still there without touching a dead widget.
    const ktl::weak window(top());
    answer_when_shown("TvkYesNo", "No");
    close_window(window.get());
    ASSERT_TRUE(window);
    click(view, "Save");
    close_window(window.get());
    EXPECT_FALSE(window);
}

TEST_F(ScriptEditor, TheRoomThatTheWindowGainsGoesToTheAttributes) {
    settle();
    const int tree_width = items()->allocation.width, width = view->allocation.width;
    gtk_window_resize(GTK_WINDOW(gtk_widget_get_toplevel(view)), width + 100, 660);
    // The X server answers a resize later, so the new width has to arrive before the tree is
    // measured.
    ASSERT_TRUE(wait_until([&] { return view->allocation.width > width; }));
    EXPECT_EQ(items()->allocation.width, tree_width);
}

TEST_F(ScriptEditor, AddsDragsAndRemovesItems) {
    load("item vbox a { item label b {} item label c {} }");
    select_row(elements(), "hbox");
    select("0:0:0");
    choose(items(), "[hbox]        Append sibling");
    // The child goes into the hbox just added, although no row was selected in between: adding an
    // item also selects it. Row "0:0:0" is still label b, which is removed further down.
    choose(elements(), "Append child");
    select("0");
    EXPECT_THAT(
        *[&] {
            auto said = answer_when_shown("TvkMsg", "Ok");
            choose(elements(), "Prepend sibling");
            return said;
        }(),
        HasSubstr("can't be root"));
    select("0:0:0");
    choose(items(), "Remove");
    // After a removal no item is selected, so no attribute fields may be left to type into.
    EXPECT_FALSE(find(view, "value of Item id"));
    EXPECT_THAT(saved(), HasSubstr("vbox a {hbox hbox {hbox hbox {}\n}\nlabel c {}\n}"));

    auto drag = [&](std::vector<std::string> from, const char *onto, const char *result) {
        // Two moves of 20 pixels take the pointer past the distance at which GTK begins a drag.
        // Each later step waits for the effect of the one before, since events sent too early
        // would miss the drag.
        pointer_does(from,
                     {"mousedown", "1", "mousemove_relative", "20", "0", "mousemove_relative", "20", "0"});
        ASSERT_TRUE(
            wait_until([] { return gdk_pointer_is_grabbed() && GTK_IS_WINDOW(gtk_grab_get_current()); }));
        pointer_does(pointer_to_cell(items(), onto), {"mousemove_relative", "1", "0"});
        ASSERT_TRUE(wait_until([&] {
            // GTK hands over a copy of the path, which has to be freed here. It stays null while
            // no row is marked, and gtk_tree_path_free accepts that.
            GtkTreePath *path = nullptr;
            gtk_tree_view_get_drag_dest_row(GTK_TREE_VIEW(items()), &path, nullptr);
            g_autofree char *place = path ? gtk_tree_path_to_string(path) : nullptr;
            gtk_tree_path_free(path);
            return cstr(place) == onto;
        }));
        settle();
        xdotool({"mouseup", "1"});
        EXPECT_TRUE(wait_until([&] {
            // The grab is tested first because saved() clicks Save, which must wait until the drag
            // is over.
            return !gtk_grab_get_current() && saved().find(result) != std::string::npos;
        })) << saved();
    };
    drag(pointer_to_cell(elements(), "1"), "0:0:1", "dialog dialog {}\nlabel c");
    click(view, "Reorder");
    // By now vbox a holds hbox, dialog and label c, so "0:0:2" is label c. Dropped on the first
    // row, it lands before the hbox.
    drag(pointer_to_cell(items(), "0:0:2"), "0:0:0", "vbox a {label c {}\nhbox");
}

TEST_F(ScriptEditor, KeepsTheEditsWhenALoadOrASaveFails) {
    // A file that does not exist yet opens as a new script and is no error. The missing folder
    // only matters on saving.
    ASSERT_EQ(tvk_script_view_set_file(view, env.home / "later/new.ktl-scr"), 0);
    select("0:0");
    type_into(view, "value of name", "Mine");
    auto error = answer_when_shown("TvkMsg", "Ok");
    click(view, "Save");
    EXPECT_THAT(*error, HasSubstr("ERROR: open script file"));

    write_file(file, "item {");
    answer_when_shown("TvkMsg", "Ok");
    // The failed load must change neither the edits nor the file they belong to. The next save
    // therefore still goes to later/new.ktl-scr, and the broken file keeps its text.
    EXPECT_EQ(tvk_script_view_set_file(view, file), 1);
    std::filesystem::create_directory(env.home / "later");
    click(view, "Save");
    EXPECT_THAT(contents(env.home / "later/new.ktl-scr"), HasSubstr("name=Mine|"));
    EXPECT_EQ(read_file(file), "item {");
}

TEST_F(ScriptEditor, TellsWhereAndWhyAScriptDoesNotParse) {
    write_file(file, "version 1\nitem vbox \"a\" {\n  x = 1  y = 2;\n}");
    answer_when_shown("TvkMsg", "Ok");
    EXPECT_EQ(tvk_script_view_set_file(view, file), 1);
    // Lines count from 1. The y, found where the semicolon was due, has nine characters before it.
    EXPECT_THAT(visible_texts(view), HasSubstr(file + ":3:9 expected ';'"));
    load("item vbox a {}");
    EXPECT_THAT(visible_texts(view), HasSubstr("Ready"));
}

TEST_F(ScriptEditor, TriesTheScriptOrAPartOfIt) {
    load(
        "item top main { name = Trial; item vbox box { item label a { text = One; } item label b { text = Two; } } }");
    ktl_script_change_state("state-none");
    // An empty root runs the whole script in its own window, "Trial". The root "b" shows that
    // label alone, so a window named TvkScriptTest has to hold it.
    for (auto [root, name, texts] :
         {std::tuple("", "Trial", "One\nTwo\n"), {"b", "TvkScriptTest", "Two\n"}}) {
        type_into(view, "Script root: Starting point", root);
        when_shown(name, [expected = texts](GtkWidget *window) {
            EXPECT_EQ(visible_texts(window), expected);
            EXPECT_EQ(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_TEST);
            close_window(window);
        });
        click(view, "Run script");
        EXPECT_FALSE(window_named(name));
        EXPECT_EQ(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_NONE);
    }
}

TEST_F(ScriptEditor, AFailedTrialIsTold) {
    load("item vbox box { item label a {} }");
    for (auto [root, message] : {std::pair("nowhere", "no item found id >nowhere<"), {"bad", "id >bad<"}}) {
        // cstr compares the text; comparing the bare pointers would compare addresses.
        if (cstr(root) == "bad")
            load("item vbox bad { item nonsense a {} }");
        type_into(view, "Script root: Starting point", root);
        click(view, "Run script");
        settle();
        GtkWidget *box = window_named("TvkEdit");
        ASSERT_TRUE(box) << root;
        EXPECT_THAT(visible_texts(box), HasSubstr(message));
        click(box, "Ok");
    }
}

class ScriptTool : public editor_test {
protected:
    ScriptTool() {
        write_file(file, "no_check item vbox script_main { item label hello { text = Hello; } }");
    }
    // Builds the arguments as main receives them: a program name, the words and a closing null
    // that the count leaves out. The pointers lead into words, which is this function's own copy
    // and lives until the entry point returns.
    int run(std::vector<std::string> words, int (*entry)(int, char **) = ktl_script_main) {
        std::vector<char *> argv = {const_cast<char *>("script")};
        for (std::string &word : words)
            argv.push_back(word.data());
        argv.push_back(nullptr);
        return entry(int(words.size()) + 1, argv.data());
    }
    const std::string file = env.home / "a.scr";
};

TEST_F(ScriptTool, RefusesWhatItCannotDo) {
    const std::vector<std::string> cases[] = {{},
                                              {"-h"},
                                              {"-script"},
                                              {"-script", file, "-width", "wide"},
                                              {"no-such-file"},
                                              {"-create-dist", file, file},
                                              {"-create-dist", file, env.home / "./a.scr"},
                                              {"-create-dist", file, env.home / "no/b.scr"}};
    for (const auto &words : cases)
        EXPECT_EQ(run(words), 1) << testing::PrintToString(words);
    EXPECT_EQ(run({"-create-dist", file, env.home / "b.scr"}), 0);
    EXPECT_EQ(contents(env.home / "b.scr"), contents(file));
}

TEST_F(ScriptTool, OpensEachOfItsWindows) {
    auto closing = [](const char *name, const char *holds) {
        // holds is captured by value, because the callback runs after closing() has returned.
        when_shown(name, [holds](GtkWidget *window) {
            EXPECT_TRUE(find(window, holds)) << holds;
            close_window(window);
        });
    };
    closing("TvkTop", "Hello");
    EXPECT_EQ(run({"-top", "-main", "hello", "-script", file}), 0);
    closing("TvkTop", "Run script");
    // A file name without options opens the script in the editor instead of running it, hence the
    // search for its "Run script" button.
    EXPECT_EQ(run({file}), 0);
    closing("TvkSignalHotkey", "Sidebar");
    EXPECT_EQ(run({}, main_hotkey_edit), 0);
}

} // namespace
