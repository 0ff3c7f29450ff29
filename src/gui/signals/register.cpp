#include "gui/signals/register.h"

#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "gui/signals/built_in.h"
#include "gui/signals/key_press.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/ktl_remote_ctrl.h"

namespace {

void change_workspace(cstr name) {
    global_set_workspace(name);
    ktl_script_signal_send("signal-workspace-load");
}

} // namespace

void ktl::add_built_in_signals() {
    // Buttons that run a program of their own follow the states of one of these.
    for (const char *carrier :
         {"signal-state-ready-viewer", "signal-state-job-ready-viewer", "signal-state-none-ready-viewer"})
        ktl_script_signal_add(nullptr, carrier, [] {});
    add_record_signals();
    ktl_script_signal_add(nullptr, "signal-script-change-state",
                          [](cstr msg) { ktl_script_change_state(msg); });
    ktl_script_signal_add(nullptr, "signal-workspace-change", [](cstr msg) {
        std::string name = min_lex_split_msg_get_str(min_lex_split_msg(msg), "name");
        if (!name.empty())
            change_workspace(name);
    });
    for (const char *name : {"01", "02", "03", "04", "05"})
        ktl_script_signal_add(nullptr, std::string("signal-workspace-change-") + name,
                              [name] { change_workspace(name); });
    ktl_script_signal_add(nullptr, "signal-script-print-added-signals", print_added_signals);
    ktl_script_signal_add(nullptr, "signal-stop", signal_hotkey_set_stop);
    ktl_script_signal_add(nullptr, "signal-script-user-changed", script_signal_user_changed);
}

void ktl::register_signals() {
    create_signal_registry();
    watch_keys();
    ui_port.status = [](cstr text, unsigned flags) { return tvk_status_put(nullptr, text, flags); };
    ui_port.signal = [](cstr name, cstr message) { return ktl_script_signal_send(name, message); };
    ui_port.init_modes = modes_init;
}

void ktl_env_deinit() {
    lua_ktl_deinit();
    signal_hotkey_set_stop();
    ktl_remote_ctrl_free();
    modes_deinit();
}
