/*
 * Lets a script place a settings bar in its layout. The bar is bound at once to the parameter set
 * of the slot that the script names, and bound again whenever the setup signal arrives.
 */
#include "gui/settings/register.h"

#include "gui/script/builder_helpers.h"
#include "gui/script/module.h"
#include "gui/settings/settings_state.h"

namespace {

GtkWidget *tvk_settings_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!GTK_IS_CONTAINER(parent))
        ktl_script_printf_error(&script, "tvk_settings_script: ERROR: parent must be a GTK_BOX\n");
    GtkWidget *settings = ktl_script_attach(script, item, parent, tvk_settings_new(0), "settings");
    if (!settings)
        return nullptr;
    // The slot goes into the bar's state as well, because the bar's own init handler reads it from
    // there.
    int slot = settings_state(settings).slot = ktl_script_get_int(item, "slot", SCRIPT_SLOT_KTL);
    auto setup = [settings, slot] {
        std::puts("Settings bar signal setup received");
        tvk_settings_set(settings, script_module_get_skv_par(slot));
    };
    std::string signal = ktl_script_get_str(item, "signal_setup", "signal-script-settings-init");
    ktl_script_signal_rem(settings, signal); // the bar may have a handler of its own
    ktl_script_signal_add(settings, signal, setup, &script);
    // Without this the bar would stay unbound until the next setup signal.
    tvk_settings_set(settings, script_module_get_skv_par(slot));
    return settings;
}

} // namespace

void ktl::register_settings() {
    ktl_script_register_element("settings", tvk_settings_script);
}
