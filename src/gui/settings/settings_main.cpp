/*
 * Runs a small tool with two windows: one has the list of all parameters and the address fields,
 * the other the settings bar. "get" reads a parameter set from a file or a scanner and hands the
 * same set to both views; "set" sends the bar's parameter string to the scanner from a second
 * thread while the main loop keeps running. Closing the list window stores the addresses and ends
 * the tool.
 */
#include "gui/settings/settings_main.h"

#include "base/core/log.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"

#include <gdk/gdkkeysyms.h>
#include <thread>

namespace {

// The bar and the list are held weakly because they can be destroyed while a request is still
// under way. The entries are plain pointers, valid as long as the list window exists.
struct settings_tool {
    ktl::weak<> settings = tvk_settings_new(0);
    ktl::weak<> parbox = tvk_parbox_new(TVK_PARBOX_ALL_ON);
    GtkWidget *url = gtk_entry_new(), *proxy = gtk_entry_new();
};

// Empty for a text that begins with a blank.
std::string given(GtkWidget *entry) {
    std::string text = gtk_entry_get_text(GTK_ENTRY(entry));
    return text.starts_with(' ') ? "" : text;
}

void par_box_get(settings_tool &tool) {
    std::string url = given(tool.url);
    if (url.empty()) {
        LogPrint(1, "par_box_get: no url -> return\n");
        return;
    }
    std::shared_ptr<skv_par_t> par;
    // The five characters of the prefix are cut off: "file:../script/test-par" reads
    // "../script/test-par".
    if (url.starts_with("file:"))
        skv_par_parse_file(par, url.substr(5), 1, 1);
    else
        par = skv_get_par(tool.parbox.get(), url, given(tool.proxy));
    // Either widget may have been destroyed while the set was being fetched.
    if (!tool.parbox || !tool.settings)
        return;
    tvk_parbox_set_skv_par(tool.parbox.get(), par);
    // If nothing could be read, `par` is null: the list is hidden and the bar gets the null set
    // too.
    ktl::set_shown(tool.parbox.get(), bool(par));
    tvk_settings_set(tool.settings.get(), par);
}

// Runs on the sender thread, so it takes plain strings and touches no widget.
void set_skv_par(const std::string &url, const std::string &proxy, const std::string &str) {
    auto session = skv_new_req();
    skv_set_host(session.get(), url);
    skv_set_proxy(session.get(), proxy);
    // Whether the session is open decides; the error code is just logged.
    if (int error = skv_open(session.get()); !session->open) {
        LogPrint(1, "set_skv_par: ERROr(%d) skv_open\n", error);
        return;
    }
    LogPrint(1, "set_skv_par: set settings %s\n", skv_par_set(session.get(), str) ? "FAILED" : "OK");
    skv_close(session.get());
}

void par_box_set(settings_tool &tool, ktl::weak<> button) {
    std::string url = given(tool.url);
    if (url.empty() || url.starts_with("file:")) {
        LogPrint(1, "par_box_set: %s -> return\n", url.empty() ? "no url" : "file mode");
        return;
    }
    auto str = tvk_settings_get_par_str_ext(tool.settings.get(), TVK_SETTINGS_ANY_FLAG);
    if (!str)
        return;
    // The wait below still delivers events, so a second click would start another transfer inside
    // this one.
    gtk_widget_set_sensitive(button.get(), FALSE);
    std::atomic<bool> done = false;
    // `url`, `str` and `done` are used by reference. That holds because the jthread is declared
    // after them and joins in its destructor, before they go. The proxy entry is read here, on the
    // main thread, and its text is copied into the lambda.
    std::jthread sender([&, proxy = given(tool.proxy)] {
        set_skv_par(url, proxy, *str);
        done = true;
        // Without this the main loop could sleep on after `done` is set, until some other event
        // came in.
        g_main_context_wakeup(nullptr);
    });
    ktl::iterate_until([&] { return done.load(); });
    // The window may have been closed during the wait, and the button with it.
    if (button)
        gtk_widget_set_sensitive(button.get(), TRUE);
}

GtkWidget *new_window(const char *name, int width, int height, GtkWidget *content) {
    GtkWidget *window = tvk_top_new(width, height);
    gtk_widget_set_name(window, name);
    gtk_window_set_title(GTK_WINDOW(window), "Settings Tool 0.3");
    gtk_container_add(GTK_CONTAINER(window), content);
    return window;
}

} // namespace

int main_settings(int, char **) {
    global_prop.tvk_mode = 1;
    skv_init("Settings Tool 0.3");
    settings_tool tool;
    tvk_parbox_set_native(tool.parbox.get(), true);
    gtk_entry_set_text(GTK_ENTRY(tool.url),
                       ktl_env_cfg_get_str(nullptr, "url", "file:../script/test-par").c_str());
    gtk_entry_set_text(GTK_ENTRY(tool.proxy), ktl_env_cfg_get_str(nullptr, "proxy", "").c_str());
    GtkWidget *get = gtk_button_new_with_label("get"), *set = gtk_button_new_with_label("set");
    ktl::set_min_width(get, 120);
    ktl::set_min_width(set, 120);
    GtkWidget *form = ktl::form({{"Scanner Address", tool.url}, {"Proxy Address", tool.proxy}});
    GtkWidget *content = ktl::column({ktl::grow(tool.parbox.get()), form, ktl::row({get, set})}, 12);
    ktl::weak list = new_window("TvkParBoxTop", 1040, 640, ktl::padded(content, 12, 12));
    ktl::weak bar = new_window("TvkSettingsTop", 1280, 100, ktl::column({tool.settings.get()}));

    auto hotkey = hotkey_init(bar.get());
    hotkey_set_key(*hotkey, GDK_F1, 0, "setting docsize:a5p", "Key 1", "Key 1");
    hotkey_set_key(*hotkey, GDK_F2, 0, "setting docsize:a4p", "Key 2", "Key 2");
    ktl::connect(get, "clicked", list.get(), [&] { par_box_get(tool); });
    ktl::connect(set, "clicked", list.get(), [&] { par_box_set(tool, set); });
    ktl::connect(bar.get(), "delete-event", list.get(), [] { return true; }); // it goes with the list
    // Handlers connected to "destroy" run before the window destroys its children, so the entries
    // can still be read here.
    ktl::connect(list.get(), "destroy", list.get(), [&] {
        ktl_env_cfg_set_str(nullptr, "url", gtk_entry_get_text(GTK_ENTRY(tool.url)));
        ktl_env_cfg_set_str(nullptr, "proxy", gtk_entry_get_text(GTK_ENTRY(tool.proxy)));
        misc_destroy();
    });

    gtk_widget_show_all(bar.get());
    gtk_widget_show_all(list.get());
    par_box_get(tool);
    // The window may already have been closed during the first get, and then its destroy handler
    // has run.
    if (list)
        ktl_gtk_main();
    // The handlers refer to `tool`, a local of this function, so the windows must be gone before
    // it returns.
    for (const auto &window : {list, bar})
        if (window)
            gtk_widget_destroy(window.get());
    return 0;
}
