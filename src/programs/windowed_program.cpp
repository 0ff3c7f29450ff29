/*
 * Brings a GTK program up in a fixed order and takes it down in the destructor. The constructor
 * starts Xlib and GTK, sets the guard, registers widgets and script parts, and then reads the
 * environment, the configuration and the theme. run() stores how to leave and blocks in the main
 * loop. The destructor ends the loops and destroys the windows before it frees what they use, and
 * keeps the guard until the log is closed.
 */
#include "windowed_program.h"

#include "base/core/log.h"
#include "base/process/aside.h"
#include "common/global_prop.h"
#include "common/ktl_read_env.h"
#include "common/work_folder.h"
#include "gui/dialog/register.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/register.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/register.h"
#include "gui/toolkit/theme.h"
#include "gui/toolkit/widget.h"
#include "skv-client/session/skv.h"

#include <X11/Xlib.h>

#ifdef __SANITIZE_ADDRESS__
// The font library never frees its configuration, which would make every run end as a failure.
extern "C" [[gnu::weak]] const char *__lsan_default_suppressions() {
    return "leak:libfontconfig.so\n";
}
// Weak, so that a definition elsewhere in the program wins.
extern "C" [[gnu::weak]] const char *__lsan_default_options() {
    return "print_suppressions=0";
}
#endif

namespace ktl {

namespace {

void destroy_windows() {
    std::vector<weak<>> windows; // one may take others with it
    GList *all = gtk_window_list_toplevels();
    for (GList *item = all; item; item = item->next)
        if (gtk_window_get_window_type(GTK_WINDOW(item->data)) == GTK_WINDOW_TOPLEVEL)
            windows.emplace_back(GTK_WIDGET(item->data));
    // Frees the list alone; the windows in it belong to GTK.
    g_list_free(all);
    for (const weak<> &window : windows)
        if (window)
            gtk_widget_destroy(window.get());
}

} // namespace

windowed_program::windowed_program(int &argc, char **&argv, const program_start &start) {
    XInitThreads(); // the guard looks at the display too
    ktl_gtk_init(&argc, &argv);
    // Calls whatever leave_ holds when it fires, so run() can still replace it.
    guard_.emplace([this] { leave_(); });
    register_toolkit();
    register_signals();
    register_script();
    register_dialog();
    register_fields();
    if (start.registrations)
        start.registrations();
    env_ = ktl_read_env(PROGRAM_VERSION, start.log_id, start.check_first, start.log_stdout);
    ktl_env_cfg_open(env_.get(), start.cfg_id);
    remove_left_work_folders();
    if (!start.theme.empty())
        LogPrint(1, "THEME ->%s<\n", start.theme.c_str());
    load_theme(cstr(start.theme).not_empty());
    if (start.user_agent)
        skv_init(start.user_agent);
}

void windowed_program::run(std::function<void()> leave) {
    leave_ = std::move(leave);
    if (!global_prop.ktl_exit)
        ktl_gtk_main();
}

windowed_program::~windowed_program() {
    end_main_loops();
    destroy_windows();
    ktl_env_deinit();
    ktl_script_signal_all_free();
    skv_de_init();
    icon_de_init();
    ktl_env_free(std::move(env_));
    LogClose();
    guard_.reset();
    // `return program.end_with(2)` in main sets status_ before this destructor runs, so the 2
    // arrives here.
    end_despite_hanging_threads(status_);
}

} // namespace ktl
