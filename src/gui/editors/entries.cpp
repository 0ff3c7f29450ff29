/*
 * Runs the script, signal and hotkey editors as programs of their own. The script editor first
 * builds a stand_alone, which starts GTK, registers the parts of the GUI and opens an environment
 * if there is none; its destructor undoes the last of these. The script and signal editors then
 * hand their window to run_in_window, which loads the files once the window is visible and blocks
 * until it is closed. The hotkey editor is a dialog and runs its own loop.
 */
#include "gui/editors/entries.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "common/ktl_read_env.h"
#include "gui/dialog/register.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/editors/programs/signal_edit.h"
#include "gui/editors/programs/signal_hotkey_window.h"
#include "gui/editors/scripts/script_view.h"
#include "gui/editors/stand_alone.h"
#include "gui/fields/register.h"
#include "gui/parameters/register.h"
#include "gui/scanners/register.h"
#include "gui/script/register.h"
#include "gui/script/script.h"
#include "gui/settings/register.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/register.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/register.h"
#include "gui/toolkit/tvk_top.h"

namespace ktl::editors {

stand_alone::stand_alone(int &argc, char **&argv, cstr log_id, cstr cfg_id) {
    ktl_gtk_init(&argc, &argv);
    for (auto registration : {register_toolkit, register_signals, register_script, register_dialog,
                              register_fields, register_parameters, register_scanners, register_settings})
        registration();
    // An environment that is already there belongs to someone else. own_env_ then stays empty,
    // which tells the destructor to leave environment and log alone.
    if (KTL_ENV)
        return;
    own_env_ = ktl_read_env(KTL_VERSION, log_id, false, false);
    ktl_env_cfg_open(own_env_.get(), cfg_id);
}

stand_alone::~stand_alone() {
    if (!own_env_)
        return;
    // The environment is shut down before it is freed, and the log is closed last, so it is still
    // open during both steps.
    ktl_env_deinit();
    ktl_env_free(std::move(own_env_));
    LogClose();
}

} // namespace ktl::editors

namespace {

// Calls `shown` once the window is on the screen, so that a box has a place, and waits until it is closed.
void run_in_window(GtkWidget *window, GtkWidget *editor, const std::function<void()> &shown) {
    // The reference keeps the pointer valid up to the last line, even if the window is destroyed
    // earlier. The weak one tells whether that has happened: a box opened by `shown` lets events
    // through, and waiting for a window that has gone would be pointless.
    ktl::ref held(window);
    ktl::weak open(window);
    gtk_container_add(GTK_CONTAINER(window), editor);
    gtk_widget_show_all(window);
    shown();
    if (open)
        ktl::modal_loop().run_shown(window, 0);
    gtk_widget_destroy(window);
}

// For a toggle button of the script that is being tried.
int test_toggle_button(cstr msg) {
    std::printf("TEST: script-view-signal test-toggle-button msg %s\n", msg.none() ? "null" : msg.c_str());
    ktl_script_signal_update("test-toggle-button", msg);
    return 1;
}

} // namespace

int main_script_edit(int argc, char **argv) {
    ktl::editors::stand_alone program(argc, argv, "SCRIPT_VIEW_LOG_FILE", "SCRIPT_VIEW_CFG_FILE");
    GtkWidget *window = tvk_top_new(1200, 660), *view = tvk_script_view_new();
    gtk_window_set_title(GTK_WINDOW(window), ktl::format("ScriptEdit %s", KTL_VERSION).c_str());
    ktl_script_signal_add_install(view, "test-toggle-button", test_toggle_button,
                                  {.app = SIGNAL_APP_COMMON, .typ = SIGNAL_TYP_TOGGLE});
    ktl_script_init_module(nullptr);
    run_in_window(window, view, [&] {
        // One argument is the script, two are the prototypes and then the script, and none gives a
        // null file. With more than two, nothing is loaded. The prototypes are set before the
        // script. The constructor of `program` took argc by reference, so this is the count after
        // GTK's start.
        if (argc == 3)
            tvk_script_view_set_prototype_file(view, argv[1]);
        if (argc >= 1 && argc <= 3)
            tvk_script_view_set_file(view, argc > 1 ? argv[argc - 1] : nullptr);
    });
    ktl_script_debug_info();
    return 0;
}

int main_signal_edit(int argc, char **argv) {
    LogOpen("./signal-edit.log", LOG_OPEN_NEW, "signal-edit");
    ktl_gtk_init(&argc, &argv);
    GtkWidget *window = tvk_top_new(1024, 600), *editor = tvk_signal_edit_new();
    gtk_widget_set_name(window, "TvkSignalEditTop");
    gtk_window_set_title(GTK_WINDOW(window), "signal-edit");
    run_in_window(window, editor, [&] {
        // The arguments are looked at after GTK's start, which may have removed its own options
        // from them.
        if (argc > 1) {
            dbg_printf("Load signal file >%s<\n", argv[1]);
            tvk_signal_edit_set_list(editor, argv[1], true);
        }
    });
    return 0;
}

int main_hotkey_edit(int, char **) {
    ktl::ref editor(tvk_signal_hotkey_new());
    gtk_widget_show_all(editor.get());
    tvk_dialog_run(TVK_DIALOG(editor.get()));
    gtk_widget_destroy(editor.get());
    return 0;
}
