#include "gui/signals/menu_keys.h"

#include "gui/signals/key_press.h"
#include "gui/signals/ktl_script_signal.h"

#include <map>

namespace ktl {

namespace {

using keys_t = std::map<std::string, key_press>; // by their signals

std::map<int, keys_t> keys_of_app;

// None when the command does more, or hands a message over.
std::optional<std::string> only_signal(const hotkey_key_t &key, int app) {
    const std::vector<std::string> statements = convert_hotkey_to_signal(key.str, app);
    signal_hotkey_t program;
    signal_hotkey_parse_str(program, convert_hotkey_gen_str(statements));
    const signal_hotkey_instr_t *only = nullptr;
    for (const signal_hotkey_instr_t &instr : program.instr)
        if (instr.list && std::exchange(only, &instr))
            return std::nullopt;
    return only && only->cmd == SIGNAL_HOTKEY_CMD_SIGNAL && !only->msg ? std::optional(only->signal)
                                                                       : std::nullopt;
}

// GTK shows the key of any closure, whether its group belongs to a window or not. These last as long as the
// program, since menus go late.
GClosure *shown_closure(const key_press &press) {
    static GtkAccelGroup *const group = gtk_accel_group_new();
    static std::map<std::pair<unsigned, unsigned>, GClosure *> closures;
    GClosure *&closure = closures[{press.key, press.state}];
    if (!closure) {
        closure = g_cclosure_new(G_CALLBACK(gtk_false), nullptr, nullptr);
        gtk_accel_group_connect(group, press.key, GdkModifierType(press.state), GTK_ACCEL_VISIBLE, closure);
    }
    return closure;
}

std::optional<key_press> key_of_job(cstr signal) {
    for (const auto &[app, keys] : keys_of_app)
        if (const auto found = keys.find(signal.str()); found != keys.end())
            return found->second;
    return std::nullopt;
}

} // namespace

std::string key_in_menus(cstr signal) {
    const auto &own = script_signal_get_properties(signal);
    const key_press press = key_of_job(signal).value_or(key_press{unsigned(own.key), unsigned(own.modifier)});
    g_autofree gchar *text = gtk_accelerator_get_label(press.key, GdkModifierType(press.state));
    return text;
}

void show_key_in_entry(GtkWidget *entry, cstr signal) {
    GtkWidget *label = GTK_IS_MENU_ITEM(entry) ? gtk_bin_get_child(GTK_BIN(entry)) : nullptr;
    if (!GTK_IS_ACCEL_LABEL(label))
        return;
    if (const auto press = key_of_job(signal))
        return gtk_accel_label_set_accel_closure(GTK_ACCEL_LABEL(label), shown_closure(*press));
    // Only another widget makes it look for the entry's own key.
    for (GtkWidget *owner : {static_cast<GtkWidget *>(nullptr), entry})
        gtk_accel_label_set_accel_widget(GTK_ACCEL_LABEL(label), owner);
}

void show_keys_in_menus(const hotkey_t &hotkey) {
    keys_t keys;
    for (const auto &key : hotkey.list_key)
        if (const auto signal = only_signal(*key, hotkey.app); signal && key->key) // some have none yet
            keys.emplace(*signal, key_press{key->key, key->state}.plain());
    keys_t changed = std::exchange(keys_of_app[hotkey.app], keys);
    changed.merge(keys);
    for (const auto &[signal, key] : changed)
        for (GtkWidget *widget : ktl_script_signal_get_widgets(signal))
            show_key_in_entry(widget, signal);
}

} // namespace ktl
