#include "gui/scanners/register.h"

#include "common/cfg_keys.h"
#include "common/ktl_scanner_cfg.h"
#include "common/ui_port.h"
#include "gui/fields/register.h"
#include "gui/scanners/device_finder.h"
#include "gui/scanners/skv_connect.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/scanners/tvk_setup.h"
#include "gui/script/module.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/widget.h"

namespace {

// What the operator has just chosen in the finder, until it is connected.
std::optional<std::string> chosen_id;
std::string connected_id; // of the settings in the slot

void trace(const char *handler, const script_signal_call_t &call, const char *end = "") {
    std::printf("%s: %p:%p:%p:%p%s\n", handler, call.script, call.src, call.parent, call.dst, end);
}

void signal_ktl_setup_scanner(const script_signal_call_t &call) {
    trace("signal_ktl_setup_scanner", call);
    ktl::weak source(call.src);
    chosen_id = ktl::choose_scanner(call.src);
    std::printf("signal_ktl_setup_scanner: response %s\n", chosen_id ? "ok" : "cancel");
    if (chosen_id == connected_id && script_module_get_skv_par(SCRIPT_SLOT_KTL)) {
        std::puts("signal_ktl_setup_scanner: no change");
        chosen_id.reset();
    }
    if (chosen_id)
        ktl_script_signal_send("signal-script-scanner-changed", nullptr,
                               {.script = call.script, .src = source.get()});
}

void signal_ktl_skv_connect(const script_signal_call_t &call) {
    trace("signal_ktl_skv_connect", call);
    ktl::weak source(call.src);
    script_module_set_skv_par(nullptr, SCRIPT_SLOT_KTL);
    // The scanner combo leaves its choice in the configuration.
    std::string id = std::exchange(chosen_id, std::nullopt)
                         .value_or(ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, ""));
    ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
    if (!scanner.scanner_id.empty()
        && tvk_try_skv_connect(call.src, scanner.host, scanner.proxy, scanner.mac)) {
        trace("signal_ktl_skv_connect", call, " connected");
        connected_id = id;
        script_module_set_skv_par(skv_get_par(source.get(), scanner.host, scanner.proxy), SCRIPT_SLOT_KTL);
    }
    ktl_script_signal_send("signal-script-settings-init", nullptr,
                           {.script = call.script, .src = source.get()});
}

} // namespace

void ktl::register_scanners() {
    register_fields();
    ui_port.first_setup = [] { dialog_setup(nullptr); };
}

void ktl_script_init_module(ktl_script_t *script) {
    ktl_script_signal_add(nullptr, "signal-ktl-setup-scanner", signal_ktl_setup_scanner, script);
    ktl_script_signal_add(nullptr, "signal-script-scanner-changed", signal_ktl_skv_connect, script);
}
