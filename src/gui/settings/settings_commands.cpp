// The settings bar without the pointer: its signals.
#include "base/core/log.h"
#include "gui/script/module.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/settings_state.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey.h"
#include "gui/signals/signal_record.h"

namespace {

// False when the file cannot be read.
bool merge_file(GtkWidget *settings, cstr file) {
    settings_template_t read = settings_template_read(file);
    tvk_settings_merge_par_str(settings, read.settings);
    // A readable file that lacks the SETTINGS symbol also gives true.
    return read.readable;
}

// Recorded under the signal that the "set" handler answers, so playing it back merges the same
// string.
void record_settings(cstr str) {
    if (!str.none())
        ktl_script_signal_record_add("signal-script-settings-set", str);
}

// The parameter set is looked for when the signal arrives, so handlers can be registered before
// the bar has one. They hold a reference into the widget's state and must not be called once that
// is freed.
void add_while_bound(GtkWidget *settings, cstr signal, std::function<void(cstr msg)> handler) {
    ktl_script_signal_add(settings, signal, [&m = settings_state(settings), handler](cstr msg) {
        if (m.par)
            handler(msg);
    });
}

} // namespace

void tvk_settings_add_key_signals(GtkWidget *settings, const std::string &prefix) {
    auto while_bound = [&](const char *name, auto handler) {
        add_while_bound(settings, prefix + name, handler);
    };
    // The handlers copy `settings`, as they run after this function has returned. With the prefix
    // "signal-script-settings-" this one answers "signal-script-settings-set".
    while_bound("set", [=](cstr str) { tvk_settings_merge_par_str(settings, str); });
    while_bound("file", [=](cstr file) {
        if (!merge_file(settings, ktl::hotkey_unescaped(file)))
            dbg_printf("INFO: Error open settings file >%s<\n", file.c_str());
    });
    while_bound("push", [=](cstr) { tvk_settings_push(settings); });
    while_bound("pop", [=](cstr) { tvk_settings_pop(settings, false); });
    while_bound("pop-all", [=](cstr) { tvk_settings_pop(settings, true); });
}

void tvk_settings_add_signals(GtkWidget *settings) {
    auto &m = settings_state(settings);
    auto while_bound = [&](const char *signal, auto handler) { add_while_bound(settings, signal, handler); };
    tvk_settings_add_key_signals(settings, "signal-script-settings-");
    auto while_recording = [&](const char *signal, auto handler) {
        while_bound(signal, handler);
        // Taken once, at registration: the signal starts out sensitive if a recording is running
        // at that moment.
        ktl_script_signal_set_sensitive(signal, ktl_script_signal_get_record());
    };
    while_bound("signal-script-user-changed", [&m](cstr) { m.par.update(); });
    while_recording("signal-script-settings-record",
                    [=](cstr) { record_settings(tvk_settings_get_par_str(settings)); });
    // Keeps the string without recording it; the restore signal records it later, whatever the bar
    // shows by then.
    while_recording("signal-script-settings-record-save",
                    [&m, settings](cstr) { m.saved_par = tvk_settings_get_par_str(settings); });
    while_recording("signal-script-settings-record-restore", [&m](cstr) { record_settings(m.saved_par); });
    // Not registered through while_bound: this handler gives the bar its set, so it has to work
    // while there is none.
    ktl_script_signal_add(settings, "signal-script-settings-init",
                          [&m, settings] { tvk_settings_set(settings, script_module_get_skv_par(m.slot)); });
}
