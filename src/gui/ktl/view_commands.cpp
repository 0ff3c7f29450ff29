// The user's view: menu, toolbar and sidebar, each built from a script.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/script/exec.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/tvk_var_box.h"
#include "gui/templates/view_browser.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"

namespace ktl::main_window {

namespace {

// Without a result the callers go on with no file: the sidebar is hidden, and the menu falls back
// to the installed one.
std::optional<std::string> view_file(cstr name) {
    return ktl_env_check_view_file("scripte", name);
}

// In place of what the box holds. Null without a file, and for a script that has a fault: half a menu or
// toolbar could leave no way to another view.
GtkWidget *build_into(TvkKtl *ktl, GtkWidget *box, cstr file, cstr root) {
    // The old content goes before the new script is tried, so a failure leaves the box empty. The
    // menu is therefore built in a second attempt from the installed script.
    destroy_children(box);
    GtkWidget *built = tvk_script_from_file(file, root, ktl->m.accel_group.get());
    if (built && !tvk_script_is_whole(built)) {
        // Nothing has packed the widget yet, so a reference is held while it is destroyed. The
        // exchange leaves null in built, which skips the packing below and tells the caller of the
        // failure.
        gtk_widget_destroy(ref(std::exchange(built, nullptr)).get());
        // Beside the box that the script's own error may have opened.
        tvk_status_msg_box(nullptr, TVK_STATUS_WARNING,
                           lingo_sym_get_str({{"FILE", file.str()}}, "ktl",
                                             "The log names a fault in %FILE%. What is installed is shown."));
    }
    if (built) {
        pack(box, {grow(built)});
        gtk_widget_show_all(built);
    }
    return built;
}

// It stays above the main window, which gets the keys that it has no use for: the job's hotkeys, above all.
void attach_side_window(TvkKtl *ktl, GtkWidget *window) {
    gtk_window_set_transient_for(GTK_WINDOW(window), GTK_WINDOW(ktl->m.mainWin.get()));
    // mainWin is weak and is tested at each key, because a key may still arrive here when the main
    // window has gone. The result tells GTK whether the main window has used the key up.
    auto pass_on = [ktl](GdkEvent *key) {
        return ktl->m.mainWin && gtk_widget_event(ktl->m.mainWin.get(), key);
    };
    connect(window, "key-press-event", ktl, pass_on, true);
}

void load_user_view(TvkKtl *ktl) {
    auto &m = ktl->m;
    if (!tvk_exists(KTL_ENV->path_view_active)) // a colleague has removed it
        ktl_env_choose_view("default");
    // After tvk_ktl_set_test_script the sidebar stays as it is, however often the view is loaded
    // again.
    if (!m.keeps_sidebar)
        tvk_ktl_set_sidebar(ktl, view_file("ktl-sidebar.ktl-scr"));
    // A sidebar script may run the main loop, in which the window can be destroyed. The boxes used
    // below would then be gone.
    if (m.destroyed)
        return;
    constexpr char menu[] = "ktl-menu.ktl-scr";
    // A null result means a missing or a faulty script, and both lead to the installed menu. With
    // the menu disabled, neither call is made.
    if (!(global_prop.disable & KTL_DISABLE_MENU) && !build_into(ktl, m.menuBox, view_file(menu), "ktl-menu"))
        build_into(ktl, m.menuBox, gen_path({KTL_ENV->path_scripte, menu}), "ktl-menu");
    m.tool_widget = build_into(ktl, m.toolbarBox, view_file("ktl-toolbar.ktl-scr"), "ktl-toolbar");
    update_bars(ktl);
    ktl_script_signal_send("signal-script-settings-init");
}

void select_user_view(TvkKtl *ktl) {
    GtkWidget *browser = tvk_view_browser_new();
    // The choice is read from the browser after its loop has ended, so it must outlive that loop.
    const ref alive(browser);
    tvk_view_browser_set_view_name(browser, KTL_ENV->path_view_active);
    tvk_dialog_set_changed(TVK_DIALOG(browser), false); // Cancel has nothing to discard
    const bool chosen =
        tvk_dialog_run_with_toplevel(TVK_DIALOG(browser), GTK_WIDGET(ktl), false) == TVK_DIALOG_OK;
    // A view is found by its folder, which may have another name.
    const std::optional<std::string> path = tvk_view_browser_get_view_path(browser),
                                     name = path ? tvk_split_file_part(path)
                                                 : tvk_view_browser_get_view_name(browser);
    gtk_widget_destroy(browser);
    if (!chosen || !name)
        return;
    // A leading slash marks an installed view: the folder "blue" directly below path_view_system
    // is chosen as "/blue", and one from elsewhere as "blue". The two can thus share a name.
    const bool is_installed = tvk_split_path(path) == KTL_ENV->path_view_system;
    ktl_env_choose_view(is_installed ? '/' + *name : *name);
    // Must be cleared before the signal, whose handler leaves the sidebar alone while it is set.
    ktl->m.keeps_sidebar = false;
    ktl_script_signal_send("signal-ktl-load-user-view");
}

} // namespace

void add_view_commands(TvkKtl *ktl) {
    // Read once, when the commands are added. Loading another view later does not read it again.
    if (const auto order = view_file("ktl-parbox.ktl-cfg"))
        ktl->m.parbox_order = tvk_read_file_to_mem(order);
    add_command(ktl, "signal-ktl-load-user-view", [ktl] { load_user_view(ktl); });
    add_command(ktl, "signal-ktl-select-user-view", [ktl] { select_user_view(ktl); });
    // The bars stay empty until the widget is first shown; each later showing builds them anew.
    connect(ktl, "show", ktl, [] { ktl_script_signal_send("signal-ktl-load-user-view"); });
}

} // namespace ktl::main_window

// Takes the old sidebar down before it tries the new script, so both error returns leave it hidden
// and m.script null.
int tvk_ktl_set_sidebar(TvkKtl *ktl, cstr file) {
    auto &m = ktl->m;
    if (m.script_widget)
        gtk_widget_destroy(m.script_widget.get());
    m.script.reset();
    tvk_var_box_set_hide(m.sidebarBox, true);
    ktl::set_shown(m.sidebarBox, false);
    if (file.none())
        return 0;

    // Held locally until it has been executed; an early return frees it.
    std::unique_ptr<ktl_script_t> script = ktl_script_load_from_file(file);
    if (!script) {
        LogPrint(1, "tvk_ktl_load_script_file: ERROR(1) load >%s<\n", file.c_str());
        return 1;
    }
    script->accel_group = m.accel_group.get();
    script->flags |= KTL_SCRIPT_SIDE_WINDOW;
    const bool inside = global_prop.sidebar_in_ktl || global_prop.disable & KTL_DISABLE_SETTINGS;
    GtkWidget *built = ktl_script_exec(*script, inside ? "script-sidebar" : "script-sidebar-top", nullptr);
    if (!built) {
        LogPrint(1, "tvk_ktl_load_script_file: ERROR(2) load >%s<\n", file.c_str());
        return 1;
    }
    m.script = std::move(script);
    // What the script has built decides, not the value of `inside`: a window is attached to the
    // main window, anything else goes into the sidebar's box.
    if (GTK_IS_WINDOW(built)) {
        m.script_widget = built;
        ktl::main_window::attach_side_window(ktl, built);
        gtk_widget_show_all(built);
    } else {
        // The scrolling wrapper is what is remembered, so destroying it takes the script's widgets
        // along.
        m.script_widget = ktl::scrolled_column(built);
        tvk_var_box_pack_start(m.sidebarBox, m.script_widget.get(), true, true, 0);
        tvk_var_box_set_hide(m.sidebarBox, false);
        ktl::set_shown(m.sidebarBox, true);
    }
    return 0;
}

// The flag stays set even when the script fails, so loading a view does not bring its sidebar
// back. select_user_view clears it.
void tvk_ktl_set_test_script(TvkKtl *ktl, cstr file) {
    ktl->m.keeps_sidebar = true;
    tvk_ktl_set_sidebar(ktl, file);
}
