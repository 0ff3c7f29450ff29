// The top window, the status line and the small services.
#include "common/global_prop.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/theme.h"
#include "gui/toolkit/toolbar.h"
#include "gui/toolkit/tvk_status_line.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/window_habits.h"
#include "test-gui/gui_test.h"

#include <gdk/gdkx.h>
#include <sys/stat.h>

using namespace ktl::test;

namespace {

using Theme = gui_test;

// GTK reads all themes anew at each setting that changes, and would do so in the middle of one.
TEST_F(Theme, ItsSettingsActWhenAllOfItWasRead) {
    // Two values for one setting: if each line acted as it was read, "Inter 20" would turn up in
    // fonts as an extra entry before "Inter 21".
    write_file(env.home / "gtkrc", "gtk-font-name = \"Inter 20\"\ngtk-font-name = \"Inter 21\"\n");
    std::vector<std::string> fonts;
    ktl::connect(gtk_settings_get_default(), "notify::gtk-font-name", top(), [&fonts](GParamSpec *) {
        // g_object_get hands out a copy of the string, which g_autofree releases after push_back
        // has made its own.
        g_autofree char *font = nullptr;
        g_object_get(gtk_settings_get_default(), "gtk-font-name", &font, nullptr);
        fonts.push_back(font);
    });
    ktl::load_theme(env.home / "gtkrc");
    ktl::load_theme(KTL_ROOT_DIR "/share/themes/default/gtk-2.0/gtkrc");
    EXPECT_EQ(fonts, (std::vector<std::string>{"Inter 21", "Inter 10"}));
}

TEST_F(Theme, IconsAndFixedWidthsFollowTheSizeOfTheFont) {
    GdkScreen *screen = gdk_screen_get_default();
    const double usual = gdk_screen_get_resolution(screen);
    // Sets the resolution before the theme is loaded, because load_theme is what derives the icon
    // size from it. At 192 dots that gives 48 and a dialog scale of 2, at the usual resolution 24.
    auto icon_size_at = [&](double dots) {
        gdk_screen_set_resolution(screen, dots);
        ktl::load_theme();
        return global_prop.icon_w;
    };
    EXPECT_EQ(icon_size_at(192), 48);
    EXPECT_EQ(global_prop.dialog_scale, 2);
    EXPECT_EQ(icon_size_at(usual), 24);
    global_prop.icon_w = 36; // as the command line says
    // 36 is neither of the derived sizes, so it counts as chosen and must outlast a load at 192,
    // which would otherwise make it 48.
    EXPECT_EQ(icon_size_at(192), 36);
    // The resolution belongs to the screen and the icon size to global_prop, not to a widget of
    // this test, so both are put back by hand.
    global_prop.icon_w = 24;
    gdk_screen_set_resolution(screen, usual);
}

using PageName = gui_test;

// Pango takes the direction of a line from its first strong letter. A Hebrew name would thus turn
// the whole line right to left and put the page number to the left of the name.
TEST_F(PageName, ItsNumberStandsBehindAHebrewJobName) {
    const std::string name = ktl::in_order_of_file_name("ספר 2-0001.tif");
    const auto layout = ktl::ref<PangoLayout>::adopt(gtk_widget_create_pango_layout(top(), name.c_str()));
    auto place_of = [&](const char *part) {
        PangoRectangle place;
        // find() counts bytes, which is also what Pango expects as an index, so the two-byte
        // Hebrew letters need no conversion. The x is in Pango units, which is enough for
        // comparing.
        pango_layout_index_to_pos(layout.get(), int(name.find(part)), &place);
        return place.x;
    };
    // Within the word the order stays right to left: its last letter stands left of its first.
    // Only the parts of the name follow each other from left to right.
    EXPECT_LT(place_of("ר"), place_of("ס"));
    EXPECT_LT(place_of("ס"), place_of("0001"));
    EXPECT_LT(place_of("0001"), place_of("tif"));
    // A name without right-to-left letters comes back byte for byte, with no direction marks
    // added.
    EXPECT_EQ(ktl::in_order_of_file_name("Kähler-0001.tif"), "Kähler-0001.tif");
}

// The check that the fixture makes of every window.
using WindowCheck = gui_test;

TEST_F(WindowCheck, FindsEachKindOfFaultAlsoWhenOnlyTheTranslationHasIt) {
    GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget *narrow = gtk_button_new_with_label("Browse"), *text = gtk_text_view_new();
    // 80 pixels hold "Browse" but not "Durchsuchen", so the fault exists in the German text alone.
    gtk_widget_set_size_request(narrow, 80, -1);
    gtk_text_view_set_editable(GTK_TEXT_VIEW(text), FALSE);
    GtkWidget *content = ktl::row({narrow});
    gtk_container_add(GTK_CONTAINER(window), content);
    // Shows the content but never the window, so the faults built here stay off the screen.
    gtk_widget_show_all(content);
    using lines = std::vector<std::string>;
    EXPECT_EQ(window_faults(window, "english"), lines());
    EXPECT_EQ(window_faults(window, "german"), lines{"cut off: Durchsuchen"});

    gtk_widget_set_size_request(window, 400, 701);
    // Each widget brings one fault: a button with neither label nor tooltip, a read-only text view
    // that still swallows Tab, and two labels that share the mnemonic U. The size request above
    // supplies the 400 x 701.
    ktl::pack(content, {gtk_button_new(), text, gtk_button_new_with_mnemonic("_Up"),
                        gtk_button_new_with_mnemonic("B_ump")});
    gtk_widget_show_all(content);
    EXPECT_EQ(window_faults(window, "english"),
              (lines{"needs 400 x 701", "no tooltip: GtkButton", "Tab stays in GtkTextView",
                     "one mnemonic: Up, Bump"}));
}

// Opens top windows under the name "Queue" and reads back their place on the screen and what was
// stored of it. The stored keys start with that name, as in "Queue.pos_x", so it has to be set
// before the window is shown.
class Top : public gui_test {
protected:
    static GtkWindow *open(int width, int height) {
        GtkWidget *window = tvk_top_new(width, height);
        gtk_widget_set_name(window, "Queue");
        gtk_widget_show(window);
        settle();
        return GTK_WINDOW(window);
    }
    // Gives x, y, width and height, in this order.
    static std::array<int, 4> place(GtkWindow *window) {
        std::array<int, 4> p;
        gtk_window_get_position(window, &p[0], &p[1]);
        gtk_window_get_size(window, &p[2], &p[3]);
        return p;
    }
    // Yields -1 for a key that is not there, which differs from the values the tests wait for.
    static int stored(const char *key) {
        return ktl_env_cfg_get_int(nullptr, std::string("Queue.") + key, -1);
    }
};

TEST_F(Top, OpensWhereItWasLast) {
    GtkWindow *window = open(0, 0);
    // A size of 0 x 0 is no wish, so the window comes up with 800 x 600.
    EXPECT_EQ(place(window), (std::array{0, 0, 800, 600}));
    gtk_window_move(window, 40, 30);
    gtk_window_resize(window, 500, 400);
    // The place is stored some time after the move, so the window may be destroyed only when the
    // new values have arrived.
    ASSERT_TRUE(wait_until([] { return stored("pos_x") == 40 && stored("width") == 500; }));
    gtk_widget_destroy(GTK_WIDGET(window));
    // What was stored wins over the 900 x 700 asked for.
    EXPECT_EQ(place(open(900, 700)), (std::array{40, 30, 500, 400}));
}

TEST_F(Top, IsCentredWhenTheStoredSizeIsUseless) {
    // A width of 0 makes the stored size useless. The window then takes 600 x 800 rather than the
    // 300 x 300 asked for, and its x is (1366 - 600) / 2 = 383.
    ktl_env_cfg_set_int(nullptr, "Queue.width", 0);
    EXPECT_EQ(place(open(300, 300)), (std::array{(1366 - 600) / 2, 0, 600, 800}));
}

TEST_F(Top, MaximizedItKeepsItsFormerSize) {
    start_window_manager();
    GtkWindow *window = open(500, 400);
    ASSERT_TRUE(
        wait_until([&] { return gdk_window_is_viewable(gtk_widget_get_window(GTK_WIDGET(window))); }));
    gtk_window_maximize(window);
    // Index 2 is the width. Waiting for both signs makes sure that the window really has grown
    // past 1000 when the stored 500 is checked, since that is what it returns to.
    ASSERT_TRUE(wait_until([&] { return stored("maximized") == 1 && place(window)[2] > 1000; }));
    EXPECT_EQ(stored("width"), 500);
}

// Works with several windows under a window manager, which hands out the keyboard and runs the
// workspaces. open() returns only after the window had its chance to become active, so windows
// opened one after another are also used in that order.
class Windows : public gui_test {
protected:
    Windows() { start_window_manager(); }
    // Made and not yet shown.
    static GtkWidget *window(cstr text, GtkWidget *above = nullptr) {
        GtkWidget *made = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        // The entry gives the window something that can take the keyboard focus.
        gtk_container_add(GTK_CONTAINER(made), gtk_entry_new());
        gtk_window_set_title(GTK_WINDOW(made), text.c_str());
        gtk_window_set_transient_for(GTK_WINDOW(made), GTK_WINDOW(above));
        return made;
    }
    static GtkWidget *open(GtkWidget *window) {
        gtk_widget_show_all(window);
        EXPECT_TRUE(has_keyboard(window));
        return window;
    }
    static void wait(int milliseconds) {
        // The condition is never met, so the main loop runs for the full time. A plain sleep would
        // keep timers and X events from being handled.
        ktl::iterate_until([] { return false; }, std::chrono::milliseconds(milliseconds));
    }
    // Waits for the window to become active, so it suits only a positive check. To show that a
    // window does not have the keyboard, the tests ask gtk_window_is_active directly.
    static bool has_keyboard(GtkWidget *window) {
        return wait_until([=] { return gtk_window_is_active(GTK_WINDOW(window)); });
    }
};

TEST_F(Windows, ABoxWithoutAParentComesOverTheWindowThatIsUsed) {
    GtkWidget *main = window("main"), *queue = window("queue");
    // Made before a window is on the screen, so its parent can only be found later; it has to end
    // up over main, which is shown last.
    GtkWidget *early = tvk_msg_box(nullptr, "The sidebar has a fault");
    gtk_widget_show_all(queue);
    gtk_widget_show_all(main);
    settle();
    EXPECT_EQ(gtk_window_get_transient_for(GTK_WINDOW(early)), GTK_WINDOW(main));
    gtk_widget_destroy(early);

    open(window("tool"));
    // Goes back to main through the X server. The tool window was opened later, so the notice must
    // follow the window in use, not the newest one.
    xdotool({"windowfocus", std::to_string(GDK_WINDOW_XID(gtk_widget_get_window(main)))});
    ASSERT_TRUE(has_keyboard(main));
    GtkWidget *notice = tvk_status_msg_box(nullptr, TVK_STATUS_INFO, "The queue is ready");
    EXPECT_EQ(gtk_window_get_transient_for(GTK_WINDOW(notice)), GTK_WINDOW(main));
    gtk_widget_destroy(main);
    EXPECT_TRUE(gtk_widget_get_mapped(notice)); // unread
}

TEST_F(Windows, TheKeyboardReturnsWhenADialogGoesWithTheQuestionOverIt) {
    GtkWidget *queue = open(window("queue")), *main = open(window("main"));
    GtkWidget *dialog = open(window("dialog", main)), *question = open(window("question", dialog));
    gtk_widget_destroy(question);
    gtk_widget_destroy(dialog);
    // The window manager gives the keyboard to the wrong window. The next line first waits until
    // queue really has it; without that, the check of main could pass on its earlier state.
    gdk_window_focus(gtk_widget_get_window(queue), GDK_CURRENT_TIME); // as some window managers do
    EXPECT_TRUE(has_keyboard(queue));
    EXPECT_TRUE(has_keyboard(main));

    dialog = open(window("dialog", main));
    question = open(window("question", dialog));
    gtk_widget_destroy(question);
    gtk_widget_destroy(dialog);
    // The same closing again, but now the user has gone on to a new window. 400 ms leave time for
    // a late return to main, which must not happen.
    GtkWidget *next = open(window("next"));
    wait(400);
    EXPECT_TRUE(gtk_window_is_active(GTK_WINDOW(next)));
}

TEST_F(Windows, AQuestionDoesNotStayBehindAndIsAnsweredByItsOwnKeysOnly) {
    GtkWidget *queue = open(window("queue")), *main = open(window("main"));
    when_shown("TvkYesNo", [&](GtkWidget *question) {
        const std::string main_window = std::to_string(GDK_WINDOW_XID(gtk_widget_get_window(main)));
        ASSERT_TRUE(has_keyboard(question));
        // Puts main above the question and gives it the keyboard; the question has to take both
        // back by itself.
        xdotool({"windowfocus", main_window, "windowraise", main_window});
        ASSERT_TRUE(wait_until([=] { return !gtk_window_is_active(GTK_WINDOW(question)); }));
        EXPECT_TRUE(has_keyboard(question));
        // With --window the keys go to main, whoever has the focus. Neither space nor alt+y may
        // answer the question from there; only the later alt+y, sent to the focused window, does.
        xdotool({"key", "--window", main_window, "space"});
        xdotool({"key", "--window", main_window, "alt+y"});
        settle();
        ASSERT_TRUE(gtk_widget_get_mapped(question));
        xdotool({"key", "alt+y"});
    });
    EXPECT_EQ(tvk_status_yes_no(queue, nullptr, "Exit Y/N ?"), TVK_ANSWER_YES);
}

// jwm moves it there unasked. Others only show that it wants attention.
TEST_F(Windows, AWindowIsFetchedFromAnotherWorkspace) {
    GtkWidget *queue = open(window("queue"));
    std::vector<long> moves;
    // Notes each request to move a window to another workspace. Its first data word is the number
    // of the workspace, so a move to the second one is noted as 1.
    auto note_move = [](GdkXEvent *event, GdkEvent *, gpointer noted) {
        const XClientMessageEvent &message = static_cast<XEvent *>(event)->xclient;
        if (message.type == ClientMessage
            && message.message_type == gdk_x11_get_xatom_by_name("_NET_WM_DESKTOP"))
            static_cast<std::vector<long> *>(noted)->push_back(message.data.l[0]);
        return GDK_FILTER_CONTINUE;
    };
    GdkWindow *screen = gdk_get_default_root_window();
    // Such requests go to the root window and reach only those who listen for substructure events
    // there. The mask is added to the old one, since GDK needs its own events too.
    gdk_window_set_events(screen, GdkEventMask(gdk_window_get_events(screen) | GDK_SUBSTRUCTURE_MASK));
    gdk_window_add_filter(nullptr, note_move, &moves);
    xdotool({"set_desktop", "1"});
    open(window("main"));
    for (int times = 0; times < 2; times++) { // the second time it is there
        ktl::bring_here(GTK_WINDOW(queue));
        EXPECT_TRUE(has_keyboard(queue));
    }
    xdotool({"set_desktop", "0"});
    // One entry for two calls: the second finds the window already here and asks for nothing. The
    // filter below must go before moves does, so the steps since its start use no ASSERT, which
    // would return early.
    EXPECT_EQ(moves, std::vector<long>{1});
    gdk_window_remove_filter(nullptr, note_move, &moves);
}

TEST_F(Windows, ANoticeThatComesOverAQuestionCanBeReadAndClosed) {
    GtkWidget *main = open(window("main"));
    when_shown("TvkYesNo", [&](GtkWidget *question) {
        // Opened while the question runs its modal loop, which would normally keep input from
        // other windows. The weak pointer goes empty when the space key has closed the notice.
        const ktl::weak notice(tvk_status_msg_box(nullptr, TVK_STATUS_ERROR, "The queue has stopped"));
        ASSERT_TRUE(has_keyboard(notice.get()));
        xdotool({"key", "space"});
        EXPECT_TRUE(wait_until([&] { return !notice; }));
        EXPECT_TRUE(has_keyboard(question));
        xdotool({"key", "alt+y"});
    });
    EXPECT_EQ(tvk_status_yes_no(main, nullptr, "Exit Y/N ?"), TVK_ANSWER_YES);
}

TEST_F(Windows, AViewerThatADialogHasStartedKeepsTheScreen) {
    ignore_leaks(); // GTK forgets some of a display that is closed
    GtkWidget *main = open(window("main")), *dialog = open(window("dialog", main));
    // To the first connection the windows of a second one are those of another program.
    GdkDisplay *here = gdk_display_get_default(), *other = gdk_display_open(gdk_display_get_name(here));
    GdkWindowAttr size{.width = 300, .height = 200, .wclass = GDK_INPUT_OUTPUT};
    size.window_type = GDK_WINDOW_TOPLEVEL;
    GdkWindow *viewer =
        gdk_window_new(gdk_screen_get_root_window(gdk_display_get_default_screen(other)), &size, 0);
    // Closing the dialog would hand the keyboard back to main, just as the viewer appears and
    // takes it.
    gtk_widget_destroy(dialog);
    gdk_window_show(viewer);
    gdk_window_focus(viewer, GDK_CURRENT_TIME);
    // Requests on the second connection wait in its own buffer, which the main loop of the first
    // does not send.
    gdk_display_sync(other);
    ASSERT_TRUE(wait_until([&] { return !gtk_window_is_active(GTK_WINDOW(main)); }));
    // First main has to lose the keyboard, then it gets 400 ms in which a delayed return would
    // show.
    wait(400);
    EXPECT_FALSE(gtk_window_is_active(GTK_WINDOW(main)));
    gdk_window_destroy(viewer);
    gdk_display_close(other);
}

using Toggle = gui_test;

TEST_F(Toggle, ShowsUnderThePointerWhetherItIsOn) {
    GtkWidget *toggle = gtk_toggle_button_new_with_label("Replace mode");
    show(toggle, 200, 40);
    // The pointer stays on the button from here on. GTK by itself would show a button under the
    // pointer as prelit whether on or off; here on must look active and off prelit.
    xdotool(pointer_to(toggle, 20, 10));
    ASSERT_TRUE(wait_until([&] { return gtk_widget_get_state(toggle) == GTK_STATE_PRELIGHT; }));
    xdotool({"click", "1"});
    EXPECT_TRUE(wait_until([&] { return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(toggle)); }));
    settle();
    EXPECT_EQ(gtk_widget_get_state(toggle), GTK_STATE_ACTIVE);
    xdotool({"click", "1"});
    EXPECT_TRUE(wait_until([&] { return gtk_widget_get_state(toggle) == GTK_STATE_PRELIGHT; }));
}

// Keeps one status line in a shown window. The background is read from label_bg, as a GtkLabel has
// no window of its own to paint one.
class StatusLine : public gui_test {
protected:
    std::string text() const { return gtk_label_get_text(GTK_LABEL(line->m.label)); }
    ktl::rgb background() const {
        GdkColor color = gtk_widget_get_style(line->m.label_bg)->bg[GTK_STATE_NORMAL];
        return {color.red, color.green, color.blue};
    }

    TvkStatusLine *line = TVK_STATUS_LINE(show(tvk_status_line_new(), 400, 30));
};

TEST_F(StatusLine, ShowsTheFirstLineInTheColoursOfItsLevel) {
    const ktl::rgb neutral = background();
    tvk_status_line_set_text(line, STATUS_LINE_ERROR, "No paper\r\nmore");
    EXPECT_EQ(text(), "No paper");
    const ktl::rgb red = background();
    EXPECT_TRUE(red.red > 0xc000 && red.green + red.blue == 0);
    EXPECT_EQ(gtk_widget_get_style(line->m.label)->fg[GTK_STATE_NORMAL].green, 0xffff) << "white on it";
    // An unknown level and a null text: the text becomes a single blank and the colours stay as
    // they were.
    tvk_status_line_set_text(line, 9, nullptr);
    EXPECT_EQ(text(), " ");
    EXPECT_EQ(background(), red);

    tvk_status_line_set_text_ext(line, STATUS_LINE_INFO, "Save", 10);
    // No main loop runs between the call and this check, so the 10 cannot have run out yet.
    // Afterwards both the text and the colour have to go.
    EXPECT_EQ(background(), KTL_ENV->bg_color_info);
    EXPECT_TRUE(wait_until([&] { return text().empty(); }));
    EXPECT_EQ(background(), neutral);
}

TEST_F(StatusLine, ANewTextAndDestructionEndATimedOne) {
    // With 0 the text is due to vanish as soon as the loop runs. The new text has to cancel that,
    // or settle() would wipe it.
    tvk_status_line_set_text_ext(line, STATUS_LINE_INFO, "Save", 0);
    tvk_status_line_set_text(line, STATUS_LINE_ERROR, "Not saved");
    settle();
    EXPECT_EQ(text(), "Not saved");

    // Keeps the memory valid after destruction, so that both the pending timeout and a late call
    // meet a destroyed but existing line.
    ktl::ref keep(line);
    tvk_status_line_set_text_ext(line, STATUS_LINE_INFO, "Save", 0);
    gtk_widget_destroy(GTK_WIDGET(line));
    tvk_status_line_set_text(line, STATUS_LINE_ERROR, "late");
    settle();
}

using Toolbar = gui_test;

TEST_F(Toolbar, RadioItemsShareTheirGroup) {
    GtkWidget *bar = show(gtk_toolbar_new());
    // A null group starts a new one; another item joins by naming a member. The space between the
    // two items must not part them.
    auto radio = [&](GtkToolItem *group) {
        return tvk_toolbar_append_element(bar, GTK_TOOLBAR_CHILD_RADIOBUTTON, GTK_WIDGET(group), "A", "tip",
                                          nullptr);
    };
    GtkToolItem *first = radio(nullptr);
    tvk_toolbar_append_space(bar);
    gtk_toggle_tool_button_set_active(GTK_TOGGLE_TOOL_BUTTON(radio(first)), TRUE);
    EXPECT_FALSE(gtk_toggle_tool_button_get_active(GTK_TOGGLE_TOOL_BUTTON(first)));
}

TEST(UrlShow, SkipsOpenersThatFailedUntilAllHave) {
    temp_dir bin;
    auto install = [&](const char *name, int status) {
        write_file(bin / name, "#!/bin/sh\necho \"" + std::string(name) + " $# $*\" >>" + (bin / "calls")
                                   + "\nexit " + std::to_string(status) + "\n");
        ::chmod((bin / name).c_str(), 0755);
    };
    install("exo-open", 1);
    install("kfmclient", 0);
    // Copied, since setenv below may invalidate what getenv returned. With bin as the whole PATH,
    // only the scripts made here can be found.
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", bin.path().c_str(), 1);
    EXPECT_TRUE(glade_util_url_show("http://a/ b;c"));
    EXPECT_TRUE(glade_util_url_show("2"));
    // The roles are swapped. Call "3" still skips exo-open and fails with kfmclient, so it returns
    // false although exo-open would work now. After that the failures are forgotten and "4" starts
    // with exo-open again.
    install("kfmclient", 1);
    install("exo-open", 0);
    EXPECT_FALSE(glade_util_url_show("3"));
    EXPECT_TRUE(glade_util_url_show("4"));
    ::setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(read_file(bin / "calls"), "exo-open 1 http://a/ b;c\nkfmclient 2 openURL http://a/ b;c\n"
                                        "kfmclient 2 openURL 2\nkfmclient 2 openURL 3\nexo-open 1 4\n");
}

TEST(UrlShow, DoesNotWaitForAnOpenerThatStaysWithItsBrowser) {
    temp_dir bin;
    // It stays until its folder goes, or for a minute.
    write_file(bin / "exo-open", "#!/bin/sh\nPATH=/bin:/usr/bin\nexec >/dev/null 2>&1\n"
                                 "for i in $(seq 600); do test -e \"$0\" || exit; sleep 0.1; done\nexit 1\n");
    ::chmod((bin / "exo-open").c_str(), 0755);
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", bin.path().c_str(), 1);
    // The script is still running at this point and would end with 1, so true can only mean that
    // its end was not awaited. It stops by itself once bin is deleted.
    EXPECT_TRUE(glade_util_url_show("http://a/"));
    ::setenv("PATH", path.c_str(), 1);
}

} // namespace
