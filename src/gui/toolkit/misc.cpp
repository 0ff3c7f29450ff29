/*
 * Starts GTK, runs and ends its main loop, hands addresses to outside programs, and offers helpers
 * for windows, entries and texts. A program calls ktl_gtk_init first, since the theme and the
 * window icons need a started GTK; ktl_gtk_main then blocks until misc_destroy ends the loop.
 * Addresses go through glade_util_url_show, which walks the table of openers and remembers between
 * calls how far it got. The text helpers take and return strings and keep no state.
 */
#include "gui/toolkit/misc.h"

#include "base/core/log.h"
#include "base/text/tvk_text.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/theme.h"
#include "gui/toolkit/widget.h"
#include "gui/toolkit/window_habits.h"

#include <algorithm>
#include <cerrno>
#include <future>
#include <sys/wait.h>
#include <thread>
#include <vector>

namespace {

// The order is the order of trial: programs that pass the address on come first, then browsers
// that are started directly.
const struct opener_t {
    const char *program, *option;
    bool is_browser; // stays open, so it is not waited for
} openers[] = {
    {"gnome-open", nullptr, false},     {"exo-open", nullptr, false},
    {"kfmclient", "openURL", false},    {"gnome-moz-remote", "--newwin", false},
    {"x-www-browser", nullptr, true},   {"firefox", nullptr, true},
    {"mozilla-firefox", nullptr, true}, {"mozilla", nullptr, true},
    {"konqueror", nullptr, true},       {"opera", "-newwindow", true},
    {"epiphany", nullptr, true},        {"galeon", nullptr, true},
    {"amaya", nullptr, true},           {"dillo", nullptr, true},
};

// True when the program started and did not refuse within two seconds. A browser counts as
// successful once it is started; the others are judged by their exit status.
bool open_with(const opener_t &opener, cstr url) {
    std::vector<const char *> words = {opener.program, opener.option, url.c_str()};
    // An opener without an option would otherwise leave a null in the middle, which ends an
    // argument list: the address behind it would never arrive.
    std::erase(words, nullptr);
    words.push_back(nullptr);
    char **argv = const_cast<char **>(words.data());
    if (opener.is_browser)
        return g_spawn_async(nullptr, argv, nullptr, G_SPAWN_SEARCH_PATH, nullptr, nullptr, nullptr, nullptr);
    GPid child;
    // Without G_SPAWN_DO_NOT_REAP_CHILD GLib would reap the child itself, and waitpid below could
    // not learn its exit status.
    if (!g_spawn_async(nullptr, argv, nullptr, GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD),
                       nullptr, nullptr, &child, nullptr))
        return false;
    std::promise<bool> result;
    std::future<bool> accepted = result.get_future();
    // The thread owns the promise and reaps the child however long that takes. Nothing here joins
    // it: a future that comes from a promise does not block when it is dropped, so this function
    // can return while the child still runs.
    std::thread([child, result = std::move(result)]() mutable {
        int status = -1;
        while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
        }
        // Zero means a normal exit with code 0. If waitpid itself fails, status is still -1 and
        // the opener counts as refused.
        result.set_value(status == 0);
    }).detach();
    // A refusal comes at once. Some openers stay as long as the browser does, and the windows must go on.
    return accepted.wait_for(std::chrono::seconds(2)) != std::future_status::ready || accepted.get();
}

} // namespace

void ktl_gtk_init(int *argc, char ***argv) {
    static bool started = false;
    // Later calls return before they touch argc and argv.
    if (std::exchange(started, true))
        return;
    gtk_init(argc, argv);
    // These two settings exist only once their classes do.
    g_type_class_ref(GTK_TYPE_BUTTON);
    g_type_class_ref(GTK_TYPE_IMAGE_MENU_ITEM);
    g_object_set(gtk_settings_get_default(), "gtk-button-images", TRUE, "gtk-menu-images", TRUE, nullptr);
    ktl::load_theme();
    gtk_window_set_default_icon_list(ktl_get_logo_list());
    ktl::set_window_habits();
}

void ktl_gtk_main(std::source_location at) {
    dbg_printf("ktl_gtk_main: %s:%d entry\n", at.file_name(), int(at.line()));
    gtk_main();
    dbg_printf("ktl_gtk_main: %s:%d exit\n", at.file_name(), int(at.line()));
}

void misc_destroy() {
    LogPrint(1, "misc_destroy: gtk_main_quit entry\n");
    // Outside of any main loop gtk_main_quit would only raise a GTK warning, for instance when a
    // window is destroyed before the loop starts.
    if (gtk_main_level() > 0)
        gtk_main_quit();
    LogPrint(1, "misc_destroy: gtk_main_quit exit\n");
}

bool glade_util_url_show(cstr url) {
    static std::size_t next = 0; // those before it have failed
    if (url.empty())
        return false;
    // The index stays at the opener that worked, so the next call begins there. When the list is
    // used up it goes back to 0, and the next call tries all of them again.
    for (; next < std::size(openers); next++)
        if (open_with(openers[next], url))
            return true;
    next = 0;
    return false;
}

void tvk_printf_gerror(std::FILE *stream, cstr prefix, const GError *error) {
    // The position is the error code, so the order must stay that of GFileError: code 4 prints
    // G_FILE_ERROR_NOENT. Negative codes and those from 25 on print UNKNOWN_CODE.
    static const char *const names[] = {"EXIST", "ISDIR", "ACCES",  "NAMETOOLONG", "NOENT", "NOTDIR", "NXIO",
                                        "NODEV", "ROFS",  "TXTBSY", "FAULT",       "LOOP",  "NOSPC",  "NOMEM",
                                        "MFILE", "NFILE", "BADF",   "INVAL",       "PIPE",  "AGAIN",  "INTR",
                                        "IO",    "PERM",  "NOSYS",  "FAILED"};
    if (!stream || !error)
        return;
    std::fprintf(stream, "gerror(%d:%d):", int(error->domain), error->code);
    if (!prefix.none())
        std::fprintf(stream, " %s: ", prefix.c_str());
    if (error->code >= 0 && error->code < std::ssize(names))
        std::fprintf(stream, "G_FILE_ERROR_%s", names[error->code]);
    else
        std::fputs("UNKNOWN_CODE", stream);
    std::fprintf(stream, " %s\n", error->message ? error->message : "no error message available");
}

// True stops the event before the entry sees it. Key values above 255 pass unchecked, because
// Backspace, the arrows and other control keys lie there.
bool entry_file_char_event(const GdkEventKey *event) {
    if (event->keyval == ' ')
        return true;
    if (event->keyval > 255 || tvk_ctype_file_name(event->keyval))
        return false;
    LogPrint(1, "dlg_char_event: no filename char -> ignore\n");
    return true;
}

// Calls itself for menus: a submenu is attached to an item of its parent menu, so the search
// climbs from menu to menu until it reaches a widget in a real window.
GtkWindow *ktl::window_of(GtkWidget *widget) {
    // A menu lies in a popup of its own, which is gone from the screen when its command runs.
    if (GtkWidget *menu = widget ? gtk_widget_get_ancestor(widget, GTK_TYPE_MENU) : nullptr)
        if (GtkWidget *opener = gtk_menu_get_attach_widget(GTK_MENU(menu)))
            return window_of(opener);
    GtkWidget *top = widget ? gtk_widget_get_toplevel(widget) : nullptr;
    // gtk_widget_get_toplevel gives the topmost ancestor even if that is no window, hence the
    // check of the type.
    return GTK_IS_WINDOW(top) ? GTK_WINDOW(top) : nullptr;
}

// The handler runs after the widget has worked out its own wish and only raises it: with a width
// of 80, a wish of 60 becomes 80 and one of 120 stays. The queued resize makes a size that is
// already known be asked for anew.
void ktl::set_min_width(GtkWidget *widget, int width) {
    connect(widget, "size-request", nullptr,
            [width](GtkRequisition *wanted) { wanted->width = std::max(wanted->width, width); });
    gtk_widget_queue_resize(widget);
}

// The GdkWindow exists only from "realize" on, so call this before the window is shown.
void ktl::set_decorations(GtkWidget *window, GdkWMDecoration decorations) {
    connect(window, "realize", nullptr, [window, decorations] {
        gdk_window_set_decorations(gtk_widget_get_window(window), decorations);
    });
}

// The response handler ends the loop, and its number becomes the result. It refers to `loop` on
// this stack, so it must not outlive the call; `listener` is declared later and therefore goes
// first.
int ktl::run_gtk_dialog(GtkWidget *dialog, GtkWidget *parent) {
    modal_loop loop;
    auto listener = ref<GObject>::adopt(G_OBJECT(g_object_new(G_TYPE_OBJECT, nullptr)));
    connect(dialog, "response", listener.get(), [&loop](int response) { loop.quit(response); });
    return loop.run(dialog, parent, GTK_RESPONSE_CANCEL);
}

// The hook is one for the whole process, not one for each button; setting it again with every
// button changes nothing.
GtkWidget *ktl::link_button(cstr uri, cstr label) {
    // GTK's own way needs a desktop service, and warns on the terminal where there is none.
    gtk_link_button_set_uri_hook([](GtkLinkButton *, const char *url, gpointer) { glade_util_url_show(url); },
                                 nullptr, nullptr);
    return gtk_link_button_new_with_label(uri.c_str(), label.c_str());
}

// Only the spin button with the focus can hold text that is not yet taken over. It must lie inside
// `parent`; passing the spin button itself does nothing.
void ktl::take_typed_number(GtkWidget *parent) {
    if (GtkWindow *window = window_of(parent))
        if (GtkWidget *focus = gtk_window_get_focus(window);
            GTK_IS_SPIN_BUTTON(focus) && gtk_widget_is_ancestor(focus, parent))
            gtk_spin_button_update(GTK_SPIN_BUTTON(focus));
}

// "a\tb\r\n" becomes "a b": the carriage return goes first, so that it cannot shield the line's
// end from the trimming, and the tab within is replaced last. A text of nothing but tabs and line
// breaks becomes empty, as npos + 1 is 0.
std::string ktl::line_in(GtkWidget *entry) {
    std::string text = gtk_entry_get_text(GTK_ENTRY(entry));
    std::erase(text, '\r');
    text.erase(text.find_last_not_of("\t\n") + 1); // a cell is copied from a table with the line's end
    std::ranges::replace_if(
        text, [](char c) { return c == '\t' || c == '\n'; }, ' ');
    return text;
}

// Puts a left-to-right mark before the name and another behind its last Hebrew or Arabic letter.
// With two Hebrew letters, of two bytes each, before "_01.tif", `end` is 4 and the second mark
// stands before the underscore. Other names come back unchanged. The name must be valid UTF-8, and
// the result is for display, as it no longer equals the file's name.
std::string ktl::in_order_of_file_name(std::string name) {
    constexpr char from_left_to_right[] = "\u200e";
    std::size_t end = 0; // of the last letter that is written the other way
    for (const char *each = name.c_str(); *each; each = g_utf8_next_char(each))
        if (const GUnicodeScript script = g_unichar_get_script(g_utf8_get_char(each));
            script == G_UNICODE_SCRIPT_HEBREW || script == G_UNICODE_SCRIPT_ARABIC)
            end = std::size_t(g_utf8_next_char(each) - name.c_str());
    return end ? from_left_to_right + name.insert(end, from_left_to_right) : name;
}

// An empty view may have a null pointer, so it is answered before GLib sees it. The length is
// passed along because a view need not end in a zero.
std::string ktl::valid_utf8(std::string_view bytes) {
    if (bytes.empty())
        return {};
    g_autofree char *text = g_utf8_make_valid(bytes.data(), bytes.size());
    return text;
}
