/*
 * Runs GTK windows inside the test process and works them for the tests. start_gtk prepares the
 * process once and hooks the "event-after" signal, so that a window's map event leads to
 * check_window and then to the action that when_shown stored under the window's name. The actions
 * share one list, which TearDown empties before it destroys the remaining windows and counts live
 * widgets. The helpers find widgets by their texts and turn the main loop while they wait, so
 * other windows and actions may come in between.
 */
#include "test-gui/gui_test.h"

#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/theme.h"
#include "gui/toolkit/widget.h"
#include "gui/toolkit/window_habits.h"

#include <algorithm>

namespace {

bool leaks_ignored = false;

} // namespace

// LeakSanitizer asks this before its check, and non-zero skips all of it. The flag is not set
// back, so one ignore_leaks() counts for the whole process.
extern "C" int __lsan_is_turned_off() {
    return leaks_ignored;
}

extern "C" const char *__lsan_default_suppressions() {
    return "leak:libfontconfig.so\n";
}

namespace ktl::test {

namespace {

struct expected_window {
    std::string name;
    std::function<void(GtkWidget *)> act;
};
std::vector<expected_window> expected_windows;

// The arguments are the widget and its event. TRUE keeps the hook installed, while FALSE would
// remove it after the first event.
gboolean after_event(GSignalInvocationHint *, guint, const GValue *arguments, gpointer) {
    GtkWidget *widget = GTK_WIDGET(g_value_get_object(arguments));
    if (!GTK_IS_WINDOW(widget) || static_cast<GdkEvent *>(g_value_get_boxed(arguments + 1))->type != GDK_MAP)
        return TRUE;
    // The map event comes by way of the X server, and the window may have been hidden again since.
    if (gtk_widget_get_mapped(widget))
        check_window(widget);
    // Looked up only after check_window, which can run the main loop for its pictures; a nested
    // window may change the list there.
    auto expected = std::ranges::find(expected_windows, gtk_widget_get_name(widget), &expected_window::name);
    if (expected != expected_windows.end()) {
        // Posted and not called here, because an action may run the main loop itself and this is
        // still inside the signal. The reference keeps the window's object until then.
        post_to_main_thread([window = ref(widget), act = std::move(expected->act)] { act(window.get()); });
        expected_windows.erase(expected);
    }
    return TRUE;
}

// Popups such as menus and tooltips are of another window type and are passed over.
GtkWidget *any_window(GType type) {
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList *node = windows; node; node = node->next)
        if (gtk_window_get_window_type(GTK_WINDOW(node->data)) == GTK_WINDOW_TOPLEVEL
            && G_TYPE_CHECK_INSTANCE_TYPE(node->data, type))
            return GTK_WIDGET(node->data);
    return nullptr;
}

} // namespace

void start_gtk() {
    static bool started = false;
    if (std::exchange(started, true))
        return;
    static temp_dir data("/tmp"); // the file chooser warns without one; TMPDIR ends with the first test
    ::setenv("XDG_DATA_HOME", data.path().c_str(), 1);
    ::setenv("XDG_CONFIG_HOME", data.path().c_str(), 1);
    // GLib asks only once, and the chooser complains when that folder has gone with an earlier test.
    std::string home = cstr(std::getenv("HOME")).str();
    ::setenv("HOME", data.path().c_str(), 1);
    g_get_home_dir();
    ::setenv("HOME", home.c_str(), 1);
    // Sets DISPLAY, so it has to come before gtk_init, which connects to that display.
    start_screen();
    g_log_set_always_fatal(GLogLevelFlags(G_LOG_LEVEL_WARNING | G_LOG_LEVEL_CRITICAL));
    gtk_init(nullptr, nullptr);
    load_theme(KTL_ROOT_DIR "/share/themes/default/gtk-2.0/gtkrc");
    set_window_habits();
    // The condition is false when first asked (turns is 0) and true the second time (turns is 1).
    // Off the main thread nothing is run and the result is false.
    run_main_loop = [] {
        return is_main_thread()
               && iterate_until([turns = 0]() mutable { return turns++ == 1; }); // also without an event
    };
    // The signal is registered when GtkWidget's class is set up, and the lookup below would find
    // nothing before that. A reference to the class of GtkWindow sets up its parents too.
    g_type_class_ref(GTK_TYPE_WINDOW);
    g_signal_add_emission_hook(g_signal_lookup("event-after", GTK_TYPE_WIDGET), 0, after_event, nullptr,
                               nullptr);
}

gui_test::gui_test() {
    start_gtk();
}

void gui_test::TearDown() {
    // The exchange leaves the list empty, so an unused action cannot fire in the next test.
    for (const expected_window &window : std::exchange(expected_windows, {}))
        ADD_FAILURE() << "never shown: " << window.name;
    iterate_until([] { return !any_window(GTK_TYPE_FILE_CHOOSER); },
                  std::chrono::seconds(5)); // ends by itself
    // Searches anew each time, since destroying one window can take others along.
    while (GtkWidget *window = any_window(GTK_TYPE_WINDOW))
        gtk_widget_destroy(window);
    settle();
    iterate_until([] { return live_widgets == 0; }, std::chrono::seconds(5));
    // Set to 0 here, so that widgets left by this test do not fail the next one as well.
    EXPECT_EQ(std::exchange(live_widgets, 0), 0) << "widgets are still alive";
    end_main_loops();
    reopen_main_loops();
}

GtkWidget *gui_test::top() {
    if (!top_) {
        top_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        gtk_widget_show(top_);
    }
    return top_;
}

// Once a test: the window holds a single child, and GTK's warning about a second one would be
// fatal.
GtkWidget *gui_test::show(GtkWidget *widget, int width, int height) {
    gtk_container_add(GTK_CONTAINER(top()), widget);
    gtk_window_resize(GTK_WINDOW(top_), width, height);
    gtk_widget_show_all(top_);
    // The new size takes effect only after an exchange with the X server. It may be larger than
    // asked when the content needs more.
    EXPECT_TRUE(
        wait_until([&] { return top_->allocation.width >= width && top_->allocation.height >= height; }));
    settle();
    // top() shows the window while it is empty, so the check at its map event may have had nothing
    // to look at.
    check_window(top_);
    return widget;
}

GtkWidget *find(GtkWidget *root, cstr text) {
    for (GtkWidget *widget : visible_widgets(root)) {
        // With the tooltip "Save\nCtrl+S", both the whole text and "Save" match: the copy is cut
        // at the line break only when the whole differs.
        g_autofree char *tooltip = gtk_widget_get_tooltip_text(widget);
        if (tooltip && text != tooltip) // its first line is the name
            strtok(tooltip, "\n");
        if (text == gtk_widget_get_name(widget) || text == tooltip)
            return widget;
        // This text is without the mnemonic's underscore: a label made from "_Open" is found as
        // "Open".
        if (GTK_IS_LABEL(widget) && text == gtk_label_get_text(GTK_LABEL(widget))) {
            for (GType holder : {GTK_TYPE_BUTTON, GTK_TYPE_MENU_ITEM})
                if (GtkWidget *found = gtk_widget_get_ancestor(widget, holder))
                    return found;
            return widget;
        }
    }
    return nullptr;
}

void click(GtkWidget *root, cstr text) {
    // A user waits for it too: it may come with the answer of a thread.
    const weak<> alive(root);
    GtkWidget *widget = nullptr;
    // Searches again at each call, because the widget may be replaced during the wait. When the
    // root is destroyed the result is null and not a search in freed memory.
    const auto is_ready = [&] {
        widget = alive ? find(root, text) : nullptr;
        return widget && gtk_widget_is_sensitive(widget);
    };
    // The last search decides the message. A failure leaves only this function, and the caller
    // goes on.
    ASSERT_TRUE(is_ready() || wait_until(is_ready))
        << (widget ? "insensitive: " : "missing: ") << text.c_str();
    // A tool button is not a GtkButton itself but holds one as its child, so that child is
    // clicked.
    if (GTK_IS_MENU_ITEM(widget))
        gtk_menu_item_activate(GTK_MENU_ITEM(widget));
    else
        gtk_button_clicked(
            GTK_BUTTON(GTK_IS_TOOL_ITEM(widget) ? gtk_bin_get_child(GTK_BIN(widget)) : widget));
}

std::string visible_texts(GtkWidget *root) {
    std::string texts;
    for (GtkWidget *widget : visible_widgets(root))
        if (GTK_IS_LABEL(widget))
            texts += gtk_label_get_text(GTK_LABEL(widget)) + std::string("\n");
    return texts;
}

// Entries with the same name are used up in the order of the calls, one for each window.
void when_shown(cstr name, std::function<void(GtkWidget *)> act) {
    expected_windows.push_back({name.str(), std::move(act)});
}

void choose_when_asked(const std::string &path) {
    ignore_leaks();
    // A widget without a name of its own reports its type's name, which is what is matched here.
    when_shown("GtkFileChooserDialog", [path](GtkWidget *dialog) {
        GtkFileChooser *chooser = GTK_FILE_CHOOSER(dialog);
        const GtkFileChooserAction action = gtk_file_chooser_get_action(chooser);
        auto go_there = [&] {
            // A whole path as the name holds in whatever folder the chooser is when it has checked it.
            if (action == GTK_FILE_CHOOSER_ACTION_SAVE)
                gtk_file_chooser_set_current_name(chooser, path.c_str());
            else if (action == GTK_FILE_CHOOSER_ACTION_OPEN)
                gtk_file_chooser_set_filename(chooser, path.c_str());
            else
                gtk_file_chooser_set_current_folder(chooser, path.c_str());
            return true;
        };
        go_there();
        // It changes its folder in the background, where the way to its first folder may overtake this one.
        timer again;
        again.start(3000, go_there);
        // Accepts only once the chooser reports the path, or when the wait has run out. For a
        // folder the selection is cleared each time, because a selected subfolder would be
        // reported in place of the current folder.
        EXPECT_TRUE(wait_until([&] {
            if (action == GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER)
                gtk_file_chooser_unselect_all(chooser);
            g_autofree char *chosen = gtk_file_chooser_get_filename(chooser);
            return cstr(chosen) == path;
        }));
        again.stop();
        gtk_dialog_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
    });
}

void settle() {
    for (int round = 0; round < 3; round++) { // a new size needs the X server's answer
        gdk_display_sync(gdk_display_get_default());
        // The limit ends the round even if some source is always ready, so settle() makes at most
        // 3 x 10000 turns.
        for (int event = 0; event < 10000 && g_main_context_iteration(nullptr, FALSE); event++) {
        }
    }
}

// Goes through the window's delete-event handlers, which may ask or refuse; gtk_widget_destroy
// would pass them by.
void close_window(GtkWidget *window) {
    GdkEvent *event = gdk_event_new(GDK_DELETE);
    // gdk_event_free drops a reference to this window, so the event needs one of its own.
    event->any.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(window)));
    gtk_main_do_event(event);
    gdk_event_free(event);
}

// From the widget to its toplevel, then to the screen: with the window at 100,50 and the widget at
// 20,30 in it, the place 5,5 gives "mousemove 125 85".
std::vector<std::string> pointer_to(GtkWidget *widget, int x, int y) {
    GtkWidget *window = gtk_widget_get_toplevel(widget);
    int left = 0, top = 0;
    gdk_window_get_origin(gtk_widget_get_window(window), &left, &top);
    gtk_widget_translate_coordinates(widget, window, x, y, &x, &y);
    return {"mousemove", std::to_string(left + x), std::to_string(top + y)};
}

void real_click(GtkWidget *widget) {
    ASSERT_TRUE(widget);
    // A new window may still be on its way, and a button takes clicks only once it knows of the pointer.
    ASSERT_TRUE(wait_until([widget] {
        settle();
        xdotool(pointer_to(widget, widget->allocation.width / 2, widget->allocation.height / 2));
        settle();
        GdkWindow *at = gdk_display_get_window_at_pointer(gdk_display_get_default(), nullptr, nullptr);
        gpointer below = nullptr;
        if (at)
            gdk_window_get_user_data(at, &below);
        // The window under the pointer must belong to the widget or to something inside it. A
        // label has no window of its own and lies in that of an ancestor, so this is accepted too,
        // but not for a button, which has its own for input.
        return below
               && (below == widget || gtk_widget_is_ancestor(GTK_WIDGET(below), widget)
                   || (!GTK_IS_BUTTON(widget) && gtk_widget_is_ancestor(widget, GTK_WIDGET(below))));
    }));
    xdotool({"click", "1"});
}

void screenshot(GtkWidget *window, cstr file) {
    settle();
    GdkWindow *drawn = gtk_widget_get_window(gtk_widget_get_toplevel(window));
    auto picture = ref<GdkPixbuf>::adopt(gdk_pixbuf_get_from_drawable(
        nullptr, drawn, nullptr, 0, 0, 0, 0, gdk_window_get_width(drawn), gdk_window_get_height(drawn)));
    EXPECT_TRUE(picture && gdk_pixbuf_save(picture.get(), file.c_str(), "png", nullptr, nullptr));
}

// The check is made with or without the variable.
void keep_screenshot(GtkWidget *window, cstr name) {
    check_window(gtk_widget_get_toplevel(window));
    if (const char *folder = std::getenv("KTL_SCREENSHOTS"))
        screenshot(window, folder + ("/" + name.str()) + ".png");
}

void ignore_leaks() {
    leaks_ignored = true;
}

} // namespace ktl::test
