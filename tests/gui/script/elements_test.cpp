/*
 * Builds small scripts into widgets inside a test window and checks the packing, texts, errors and
 * signals that come out. Many tests call the fixture's build(), which wraps the items in a
 * vertical box called main, stores the result in box and so lets widget() find each part by its
 * id. Tests that expect a failed build, or need the script object before it, load the text
 * themselves and run ktl_script_exec, mostly with top() as parent. Signals appear in sent only
 * after listen() has installed a handler, and since real input arrives through the main loop,
 * those tests wait for sent to grow before they go on.
 */
#include "base/files/dir.h"
#include "gui/script/builder_helpers.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/widget.h"
#include "script_fixture.h"

using namespace ktl::test;

namespace {

using ScriptElements = script_fixture;

// The rectangle covers the whole picture, so its first pixel is enough to tell by colour which of
// two files with the same name was loaded.
std::string square(int size, const char *colour) {
    auto side = std::to_string(size);
    return "<svg xmlns='http://www.w3.org/2000/svg' width='" + side + "' height='" + side
           + "'><rect width='100%' height='100%' fill='" + colour + "'/></svg>";
}

TEST_F(ScriptElements, AreAttachedAsTheirItemsSay) {
    skip_window_checks();
    // The byte 0xFC stands in an ordinary literal because a raw string would keep the backslash as
    // text. Alone it is not valid UTF-8, so the label has to show U+FFFD in its place, and the
    // build must still leave the error list empty.
    build(R"(item hbox row { spacing = 4;
                 item label packed { add = "box"; expand = 1; padding = 5; name = "Name"; text = "Text"; }
                 item label plain { add = "Box"; padding = 5; text = "Gr)"
          "\xfc"
          R"(n"; width = 70; }
                 item dir_sel {} item file_sel_read {} }
             item notebook book { scrollable = 1;
                 item notebook_vbox second { label = "B"; item frame group { label = "Group"; item label {} } }
                 item notebook_vbox first { label = "A"; position = 0; } }
             item toolbar bar { item label late {} item button early { add = "toolbar"; position = 0; } })");
    EXPECT_EQ(script().error_list, lines());
    // Reads back what GTK stored for a child of row. The padding is unsigned, hence the 5u in the
    // expected tuples.
    auto packing = [&](const char *id) {
        gboolean expand, fill;
        guint padding;
        gtk_box_query_child_packing(GTK_BOX(widget("row")), widget(id), &expand, &fill, &padding, nullptr);
        return std::tuple(expand, fill, padding);
    };
    EXPECT_EQ(packing("packed"), std::tuple(1, 0, 5u));
    // The value "Box" does not count as "box": the item is still attached, but its padding of 5 is
    // not applied and stays 0.
    EXPECT_EQ(packing("plain"), std::tuple(1, 1, 0u));
    // The label with both name and text shows its name.
    EXPECT_EQ(visible_texts(widget("row")), "Name\nGr\uFFFDn\n");
    // The page called first is declared last, so only its position = 0 can bring it to the front.
    EXPECT_EQ(gtk_notebook_page_num(GTK_NOTEBOOK(widget("book")), widget("first")), 0);
    EXPECT_TRUE(find(widget("group"), "Unknown label"));
    // A plain button is not a tool item, so the toolbar holds it inside one, and the test has to
    // take the child of item 0 to reach it.
    EXPECT_EQ(gtk_bin_get_child(GTK_BIN(gtk_toolbar_get_nth_item(GTK_TOOLBAR(widget("bar")), 0))),
              widget("early"));
}

TEST_F(ScriptElements, FaultyItemsGiveAnErrorAndNeverAWarningOfGtk) {
    // The field builds tells whether ktl_script_exec still returns a widget. Places are
    // line:column with columns from 0: in "item label { item button {} }" the word button starts
    // at 18, which gives 2:18.
    const struct {
        const char *item, *error;
        bool builds;
    } cases[] = {
        {"item nonsense {}", "exec: ERROR element >nonsense< not found", false},
        {"item __script__ {}", "exec: ERROR element >__script__< no script func", false},
        {"item tool_button {}", "ERROR: >tool_button< add line 2:5 parent must be a TOOLBAR", false},
        {"item label { item button {} }", "ERROR: >button< add line 2:18 parent must be a CONTAINER", false},
        {"item frame { item label { add = box; } }", "ERROR: >label< add line 2:18 parent must be a BOX",
         false},
        {"item frame { item label {} item frame {} }",
         "ERROR: >frame< add line 2:32 parent has no room for it", false},
        {"item menu_bar { item view_combo {} }",
         "ERROR: >view_combo< add line 2:21 parent has no room for it", false},
        {"item image {}", "ERROR: tvk_image_script: image file missing", false},
        {"item script_container {}", "tvk_script_container_script: ERROR: line 2:5 script missing", false},
        {"item toolbar { item tool_toggle_button {} }",
         "tvk_tool_toggle_button_script: ERROR icon or label must be defined -> exit", false},
        {"item notebook_vbox { spacing = -9; item button {} }",
         "tvk_notebook_vbox_script: ERROR: parent must be a GTK_NOTEBOOK", true},
        {"item menu_item { item menu {} }", "tvk_menu_item_script: ERROR: parent must be a GTK_MENU_SHELL",
         true},
        {"item menu { item menu_item {} }",
         "tvk_menu_script: ERROR: line 2:5 parent must be a GTK_MENU_ITEM without menu", true}};
    for (auto [item, error, builds] : cases) {
        SCOPED_TRACE(item);
        auto script =
            ktl_script_load_from_mem(std::string("item vbox main { item label before { width = -9; }\n")
                                     + item + " item label after {} }");
        EXPECT_EQ(ktl_script_exec(*script, "main", top()) != nullptr, builds);
        EXPECT_EQ(script->error_list.at(0), error + std::string("\n"));
        EXPECT_TRUE(builds || script->error_list.back().starts_with("ERROR: near line 2:"));
        // What was built before the fault stays attached even when the call returns null, which is
        // why the window has a child to destroy below.
        EXPECT_TRUE(gtk_widget_get_parent(ktl_script_search_widget_by_id(*script, "before")));
        EXPECT_EQ(ktl_script_search_widget_by_id(*script, "after") != nullptr, builds);
        // A GtkBin holds one child, so the window must be emptied before the next case. This
        // happens while the script of this round still exists.
        gtk_widget_destroy(gtk_bin_get_child(GTK_BIN(top())));
    }
}

TEST_F(ScriptElements, TheOperatorIsToldOfAMissingRoot) {
    auto script = ktl_script_load_from_mem("item vbox main {}");
    EXPECT_EQ(ktl_script_exec(*script, "other", top()), nullptr);
    // The list belongs to the caller but the windows in it do not, so only the list itself is
    // freed.
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    std::string texts;
    // The failed call returns no widget to look into, so the message is searched for in the texts
    // of all top-level windows.
    for (GList *window = windows; window; window = window->next)
        texts += visible_texts(GTK_WIDGET(window->data));
    EXPECT_NE(texts.find("ERROR: exec script no item found id >other<"), std::string::npos);
}

TEST_F(ScriptElements, AnItemWithTopIsLeftToItsOwner) {
    auto script = ktl_script_load_from_mem("item vbox main { top = 2; item label {} }");
    testing::internal::CaptureStdout();
    // top() is passed as parent, but an item with top set is not put into it. With no container to
    // own the widget, the test holds it in a ktl::ref.
    ktl::ref built(ktl_script_exec(*script, "main", top()));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(gtk_widget_get_parent(built.get()), nullptr);
    EXPECT_EQ(script->top, 2);
}

// Follows a script whose root is a window of its own, from the build to the end of gtk_main. If
// destroying the window did not quit the loop, this test would hang instead of failing.
TEST_F(ScriptElements, ATopWindowEndsTheMainLoopAndItsSignals) {
    auto script = ktl_script_load_from_mem(R"(item top main { title = "Tool"; signal_destroy = "signal-close";
        init_accel_group = 1; item status line { signal = "signal-say"; } })");
    // A weak pointer keeps the window from being held alive by the test and becomes false once it
    // is destroyed, which is checked after the loop.
    ktl::weak window(ktl_script_exec(*script, "main", nullptr));
    gtk_widget_show_all(window.get());
    EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(window.get())), "Tool");
    EXPECT_EQ(gtk_accel_groups_from_object(G_OBJECT(window.get()))->data, script->accel_group);
    // The script text does not name this signal. Sending it gives 1 while the window stands and 0
    // after it is gone, so its handler must not outlive the window.
    EXPECT_EQ(ktl_script_signal_send("signal-setup"), 1);
    ktl_script_status_msg_t status{.display = TVK_STATUS_DISPLAY, .ptr = "Scanning"};
    // Only the address of status is passed, so the variable has to live until the text has shown
    // up.
    ktl_script_signal_send("signal-say", nullptr, {.user_data = &status});
    EXPECT_TRUE(wait_until([&] { return find(window.get(), "Scanning"); }));

    ktl::timer close;
    // The timer can fire only when a main loop runs, so the closing signal is sent from inside
    // gtk_main and not before it.
    close.start(0, [] { return ktl_script_signal_send("signal-close") != 0; });
    gtk_main();
    EXPECT_FALSE(window);
    EXPECT_EQ(ktl_script_signal_send("signal-setup"), 0);
}

TEST_F(ScriptElements, TheBuildGoesOnAfterAChooser) {
    ignore_leaks();
    // Has to be set up before build(), because the chooser opens in the middle of the build and
    // something must close it for the next item to be reached.
    when_shown("GtkFileChooserDialog", [](GtkWidget *chooser) {
        // The dialog takes its title from entry, not from title, which is "Save" in the script.
        EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(chooser)), "Where to");
        close_window(chooser);
    });
    build(R"(item file_sel_write { title = "Save"; entry = "Where to"; path = ")" + env.home.path()
          + R"("; } item label after {})");
    EXPECT_TRUE(widget("after"));
}

TEST_F(ScriptElements, ABoxKeepsItsScriptUntilItsChildrenAreGone) {
    // Static, so that the probe can use it without a capture and it stays valid for as long as the
    // element is registered.
    static std::string seen;
    // The destroy handler keeps a reference to the script item, not a copy of its id. If the box
    // freed its script before its children, the handler would read freed memory.
    ktl_script_register_element("probe",
                                [](ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
                                    GtkWidget *label = gtk_label_new("");
                                    ktl::connect(label, "destroy", label, [&item] { seen = item.id; });
                                    return ktl_script_attach(script, item, parent, label, "probe");
                                });
    build(R"(variable "string-t" "v"; item probe still_there {})");
    EXPECT_EQ(tvk_script_var_set(box, "string-t", "v", &seen), 0);
    // The extra reference keeps the box object valid after gtk_widget_destroy, so that it can
    // still be asked for its script.
    ktl::ref held(box);
    gtk_widget_destroy(box);
    EXPECT_EQ(seen, "still_there");
    EXPECT_EQ(tvk_script_get_script(box), nullptr);

    // A text that does not parse still gives a widget, one that shows the error, so callers have
    // something to display.
    EXPECT_EQ(visible_texts(show(tvk_script_from_mem("item ;", "main", nullptr))),
              "tvk_script_from_mem: ERROR parse script\n");
}

TEST_F(ScriptElements, ScriptsIncludeScriptsButNotWithoutEnd) {
    ASSERT_EQ(cre_dir(nullptr, KTL_ENV->path_view_custom), 0);
    write_file(KTL_ENV->path_view_custom + "/part.ktl-scr", R"(item label part { text = "Inner"; })");
    // Three inclusions of itself on each level would grow as 3, 9, 27 and so on; after ten levels
    // that is 59049. The build therefore has to cut this off early, not only at some great depth.
    const std::string itself = "item script_container { script = loop; } ";
    write_file(KTL_ENV->path_view_custom + "/loop.ktl-scr",
               "item vbox loop {" + itself + itself + itself + "}");
    // The script is named without its folder or the .ktl-scr ending. The second container needs no
    // check of its own: that build() returns is the test.
    build("item script_container a { script = part; } item script_container { script = loop; }");
    EXPECT_EQ(visible_texts(widget("a")), "Inner\n");
}

TEST_F(ScriptElements, PicturesComeFromTheScriptsFolderFirst) {
    temp_dir own, icons;
    KTL_ENV->path_icon_active = icons.path();
    write_file(own / "a.svg", square(10, "red"));
    write_file(icons / "a.svg", square(10, "blue"));
    write_file(icons / "b.svg", square(10, "blue"));
    write_file(icons / "broken.png", "no picture");
    auto script = ktl_script_new();
    // The folder of the script holds the red a.svg and the icon folder a blue one, so the colour
    // shows which was searched first.
    script->path_top = own.path();
    // Its width and how red it is.
    auto look = [&](const std::string &name, int size = -1) {
        ktl::ref image(ktl_script_image_new_from_file(*script, name, size, size));
        GdkPixbuf *picture = image ? gtk_image_get_pixbuf(GTK_IMAGE(image.get())) : nullptr;
        // The plus turns the byte into an int, so that both branches and the expected values are
        // pairs of int. The first byte is the red part of the first pixel: 255 for red, 0 for
        // blue.
        return picture ? std::pair(gdk_pixbuf_get_width(picture), +gdk_pixbuf_get_pixels(picture)[0])
                       : std::pair(0, 0);
    };
    // Without a size the picture of 10 pixels comes out 24 wide.
    EXPECT_EQ(look("a"), std::pair(24, 255));
    EXPECT_EQ(look("a.svg", 40), std::pair(40, 255));
    EXPECT_EQ(look("b"), std::pair(24, 0));
    // A name with its ending is not looked for in the icon folder, so b.svg fails where b
    // succeeds. The others are a file that is no picture, an empty name and one too long for a
    // file system.
    for (const std::string &none : lines{"b.svg", "broken", "", std::string(5000, 'x')})
        EXPECT_EQ(look(none), std::pair(0, 0));
}

TEST_F(ScriptElements, MakeAWindowThatWorksWithPointerAndKeys) {
    skip_window_checks();
    std::string tools;
    // An empty entry becomes a separator. The others serve both as the id of a tool button and,
    // after "signal-", as the name of its signal.
    for (std::string signal : {"ktl-batch-scan", "ktl-single-scan", "", "img-mng-delete-image",
                               "ktl-insert-scan", "", "ktl-job-select", "ktl-job-create", "ktl-settings", "",
                               "ktl-finalize", "ktl-about", "ktl-help", "ktl-exit"}) {
        tools += signal.empty()
                     ? "item separator_tool_item {}"
                     : "item tool_button \"" + signal + "\" { signal = \"signal-" + signal + "\"; }";
        if (!signal.empty() && signal != "ktl-finalize")
            listen("signal-" + signal);
    }
    listen("signal-tool-v-split");
    listen("signal-tool-h-split");
    listen("signal-ktl-toggle-rescan");
    // gtk_accel_group_new returns a reference that the caller owns; adopt takes it over without
    // adding another.
    auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    // Shortcuts work only if the window that gets the key knows the group, so the same group goes
    // to the window here and to build() below.
    gtk_window_add_accel_group(GTK_WINDOW(top()), keys.get());
    build(R"(
        item menu_bar { add = box;
            item menu_item job { label = "_Job"; item menu jobs {
                item menu_image_item { label = "_Create"; signal = "signal-ktl-job-create"; }
                item menu_image_item open { label = "_Open"; signal = "signal-ktl-job-select"; }
                item menu_image_item { label = "_Finalize"; signal = "signal-ktl-finalize"; }
                item menu_separator_item {}
                item menu_check_item { label = "Rescan"; signal = "signal-ktl-toggle-rescan"; }
                item menu_check_item { label = "Split"; signal = "signal-tool-v-split"; } } }
            item menu_item { label = "_Scan"; } item menu_item { label = "_Help"; } }
        item toolbar { add = box;)"
              + tools + R"(
            item tool_item { item view_combo {} }
            item tool_toggle_button split { signal = "signal-tool-v-split"; tooltip = "Split"; }
            item tool_item { item toggle_button { signal = "signal-tool-h-split"; } } }
        item hbox {
            item notebook { add = box; item notebook_vbox { label = "Keys"; spacing = 6;
                item button { add = box; label = "Scan"; icon = "save_one_to_file"; signal = "signal-ktl-single-scan"; }
                item frame { add = box; label = "Side"; item hbox { spacing = 6;
                    item radio_button { label = "Left"; group = side; }
                    item radio_button { label = "Right"; group = side; } } } } } }
        item status { add = box; })",
          keys.get(), 900, 360);

    // Each step waits for its own entry in sent before the next input. Clicks and keys arrive
    // through the main loop, so without the waits their order could not be relied on.
    real_click(widget("ktl-single-scan"));
    // The check item in the menu shares this signal with the toggle, yet one click may be noted
    // only once.
    real_click(widget("split"));
    ASSERT_TRUE(wait_until([&] { return sent.size() == 2; }));
    // The script text names no key; Ctrl+N has to reach the signal of the create item through the
    // shared accelerator group.
    xdotool({"key", "ctrl+n"});
    ASSERT_TRUE(wait_until([&] { return sent.size() == 3; }));
    keep_screenshot(top(), "script-window");
    real_click(widget("job"));
    // The menu opens some time after the click, and a click on an entry that is not yet mapped
    // would miss it.
    ASSERT_TRUE(wait_until([&] { return gtk_widget_get_mapped(widget("open")); }));
    settle();
    // An open menu lives in a top-level window of its own, so a picture of top() would not show
    // it.
    keep_screenshot(gtk_widget_get_toplevel(widget("jobs")), "script-menu");
    real_click(widget("open"));
    ASSERT_TRUE(wait_until([&] { return sent.size() == 4; }));
    // The 1 after the split signal is the message of the toggle, appended by the handler that
    // listen() installs.
    EXPECT_EQ(sent, (lines{"signal-ktl-single-scan", "signal-tool-v-split 1", "signal-ktl-job-create",
                           "signal-ktl-job-select"}));
}

} // namespace
