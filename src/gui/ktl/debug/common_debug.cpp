/*
 * Runs a service tool when its word arrives as a signal's message. common_debug_init() connects
 * the handler, which looks the word up in the table `commands` and calls the function beside it.
 * Some tools open a window, others write a list or a report to a file and show a status message if
 * that fails.
 */
#include "gui/ktl/debug/common_debug.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/editors/entries.h"
#include "gui/ktl/debug/speed_log.h"
#include "gui/ktl/debug/tvk_script_signal_test.h"
#include "gui/scanners/device_finder.h"
#include "gui/scanners/skv_connect.h"
#include "gui/signals/hotkey_chooser.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "img-name/index/index_builtin.h"
#include "skv-client/script/skv_script.h"

namespace {

void report_unwritten(cstr file) {
    tvk_status_msg(nullptr, icon_get("dlg_error"), ktl::format("ERROR open >%s<", file.c_str()));
}

// commit() is called even when there was no stream to print to, and its result alone decides
// whether the operator is told.
void write_list(cstr name, void (*print)(std::FILE *)) {
    const std::string path = gen_path({KTL_ENV->path_log, name});
    atomic_file file(path);
    if (file.stream())
        print(file.stream());
    if (file.commit())
        report_unwritten(path);
}

// Makes the file of a symbol from the program's log.
void digest_log(int (*digest)(cstr log, cstr out), cstr symbol) {
    // Both paths come from the environment. If either is empty, nothing is made and nothing is
    // reported.
    const std::string log = ktl_read_env_var(nullptr, "KTL_LOG_FILE", false);
    const std::string out = ktl_read_env_var(nullptr, symbol, false);
    if (!log.empty() && !out.empty() && digest(log, out) != 0)
        report_unwritten(out);
}

void run_device_finder() {
    main_device_finder(0, nullptr);
    for (auto set :
         {tvk_device_finder_set_standalone, tvk_skv_connect_set_standalone, tvk_skv_connect_set_auto_close})
        set(false);
}

void load_signal_script() {
    if (const auto file = hotkey_get_read_file_name(nullptr, 1, "Load signal file"))
        signal_hotkey_test(file, false, true);
}

// A new tool needs only an entry here. The entries are plain function pointers, so a lambda among
// them cannot capture anything.
constexpr std::pair<std::string_view, void (*)()> commands[] = {
    {"device-finder", run_device_finder},
    {"signal-test", [] { gtk_widget_show_all(tvk_script_signal_test_new()); }},
    {"icon-view", [] { gtk_widget_show_all(tvk_icon_view_new()); }},
    {"gen-skv_script", [] { digest_log(skv_script_gen, "SKV_SCRIPT_FILE"); }},
    {"load-signal-script", load_signal_script},
    {"hotkey-edit", [] { main_hotkey_edit(0, nullptr); }},
    {"speed-log", [] { digest_log(main_speed_log, "SPEED_LOG_FILE"); }},
    {"signal-list", [] { write_list("signal-list.txt", ktl_script_print_signals); }},
    {"var-list", [] {
         write_list("variable-list.xls",
                    [](std::FILE *fp) { index_print_index_list(fp, INDEX_PRINT_SPREADSHEET); });
     }}};

// The word must match as a whole, in upper and lower case too. An unknown one leaves just its line
// in the log and on stdout, which is flushed before the tool starts.
void signal_debug_cmd(cstr msg) {
    if (msg.none())
        return;
    LogPrint(1, "%s: msg >%s<\n", __func__, msg.c_str());
    std::printf("%s: msg >%s<\n", __func__, msg.c_str());
    std::fflush(stdout);
    for (auto [word, run] : commands)
        if (word == msg.view())
            run();
}

} // namespace

void common_debug_init() {
    ktl_script_signal_add(nullptr, "signal-debug-cmd", signal_debug_cmd);
}
