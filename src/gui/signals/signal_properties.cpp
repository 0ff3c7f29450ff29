/*
 * Looks up what is known of a signal by its name and switches signals on or off for a scanner
 * model. A lookup tries an index over the built-in table, then the rows added at run time, and
 * ends at a constant fallback, so callers get a row for any name. The table is shared and changed
 * in place: the defaults or a configuration file set `active`, and the widgets are then updated.
 * The table can also be merged into a signal file or printed.
 */
#include "gui/signals/signal_properties.h"

#include "base/core/log.h"
#include "cfg/ktl_cfg_tools.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_record.h"
#include "gui/signals/signal_table.h"

#include <map>
#include <source_location>
#include <unistd.h>
#include <unordered_map>

namespace {

constexpr script_signal_properties_t fallback = {.signal = "SignalDummyProperties",
                                                 .default_active = 0,
                                                 .active = 0,
                                                 .default_sensitive = -1,
                                                 .typ = SIGNAL_TYP_NONE,
                                                 .states = 0};

// The `signal` of a row points to its key.
std::map<std::string, script_signal_properties_t, std::less<>> added_rows;

script_signal_properties_t *find_added(cstr name) {
    auto found = added_rows.find(name.view());
    return found == added_rows.end() ? nullptr : &found->second;
}

// The index is built at the first call and points into the table, so a changed `active` is seen at
// once. Rows and their names must not move after that.
script_signal_properties_t *find_row(cstr name) {
    static const auto index = [] {
        std::unordered_map<std::string_view, script_signal_properties_t *> rows;
        // emplace keeps an entry that is already there, so the first of two rows with the same
        // name wins.
        for (auto &row : ktl::signal_table())
            rows.emplace(row.signal, &row);
        return rows;
    }();
    auto found = index.find(name.view());
    return found == index.end() ? find_added(name) : found->second;
}

void store_row(ktl_cfg_handle_t group, const script_signal_properties_t &row) {
    ktl_cfg_id_set_int(group, "app", row.app);
    ktl_cfg_id_set_int(group, "since_version", row.since_version);
    ktl_cfg_id_set_str(group, "icon", row.icon);
    ktl_cfg_id_set_uint(group, "default_active", row.default_active);
    // Both entries get the default: the current `active` may come from a scanner model's switches
    // and does not belong in the file.
    ktl_cfg_id_set_uint(group, "active", row.default_active);
    ktl_cfg_id_set_int(group, "default_sensitive", row.default_sensitive);
    ktl_cfg_id_set_uint(group, "typ", row.typ);
    ktl_cfg_id_set_uint(group, "states", row.states);
    ktl_cfg_id_set_int(group, "key", row.key);
    ktl_cfg_id_set_int(group, "modifier", row.modifier);
    ktl_cfg_id_set_uint(group, "flags", row.flags);
}

// The default argument is evaluated at the call, so the log names the caller's function and line.
int cannot_open(cstr file, std::source_location at = std::source_location::current()) {
    LogPrint(1, "INFO: %s:%d ERROR open >%s<\n", at.function_name(), int(at.line()), file.c_str());
    return 1;
}

} // namespace

const script_signal_properties_t &script_signal_get_properties(cstr name) {
    const script_signal_properties_t *row = find_row(name);
    return row ? *row : fallback;
}

bool script_signal_has_properties(cstr name) {
    return find_row(name);
}

bool script_signal_starts_scan(cstr name) {
    // An unknown name has the fallback's flags, which are 0, so its ending alone decides.
    return script_signal_get_properties(name).flags & SIGNAL_FLAG_WAIT
           || name.view().ends_with("scan-into-first-placeholder"); // recorded without that flag
}

std::span<const script_signal_properties_t> script_signal_get_properties_table() {
    return ktl::signal_table();
}

const script_signal_properties_t &
ktl_script_signal_properties_list_add(const script_signal_properties_t &row) {
    if (cstr(row.signal).empty() || find_row(row.signal))
        return script_signal_get_properties(row.signal);
    // The copy still points to the caller's string until `signal` is set to the map's own key. Map
    // nodes do not move, so key and returned reference hold until the rows are cleared.
    auto &[name, copy] = *added_rows.emplace(row.signal, row).first;
    copy.signal = name.c_str();
    return copy;
}

const script_signal_properties_t *ktl_script_signal_properties_list_search(cstr name) {
    return find_added(name);
}

void ktl_script_signal_properties_list_deinit() {
    added_rows.clear();
    ktl_script_signal_record_clear();
}

int script_signal_cfg_write(cstr file) {
    std::string temporary = file.str() + ".tmp";
    LogPrint(1, "INFO: %s:%d open >%s<\n", __func__, __LINE__, temporary.c_str());
    ::unlink(temporary.c_str());
    auto rows = ktl_cfg_new(temporary, 0);
    for (const auto &row : ktl::signal_table())
        store_row(ktl_cfg_get_add_group(&rows->item, row.signal), row);
    // The target is opened only after the temporary file was written, so a failure up to here
    // leaves it untouched.
    if (rows->error || ktl_cfg_write(rows.get()) != 0)
        return cannot_open(temporary);

    LogPrint(1, "INFO: %s:%d merge >%s<>%s<\n", __func__, __LINE__, temporary.c_str(), file.c_str());
    auto target = ktl_cfg_open(file, 0);
    if (!target || target->error)
        return cannot_open(file);
    ktl_cfg_replace(&rows->item, &target->item);
    return ktl_cfg_write(target.get()) == 0 ? 0 : cannot_open(file);
}

int script_signal_cfg_read(cstr file) {
    auto cfg = ktl_cfg_new(file, 0);
    if (cfg && !cfg->error)
        return 0;
    dbg_printf("INFO: %s:%d ERROR open >%s<\n", __func__, __LINE__, file.c_str());
    return cannot_open(file);
}

// A file changes the rows it names and keeps the others as they are, so the switches of several
// files add up until none is passed. The widgets are updated even when the file could not be
// opened.
int ktl_script_signal_check_config_file(cstr file) {
    if (file.none()) {
        for (auto &row : ktl::signal_table())
            row.active = row.default_active;
    } else if (auto cfg = ktl_cfg_open_read(file)) {
        ktl_cfg_var_foreach(&cfg->item, "signal-check", [](ktl_cfg_handle_t item) {
            // Only the lowest bit changes: disabling turns 3 into 2, enabling turns 2 into 3.
            // Entries of another type leave the row alone.
            script_signal_properties_t *row = find_row(item->id);
            if (!row)
                dbg_printf("ktl_script_signal_check_config_file: not found >%s<\n", item->id.c_str());
            else if (item->typ == KTL_CFG_TYP_ENABLE)
                row->active |= 1;
            else if (item->typ == KTL_CFG_TYP_DISABLE)
                row->active &= ~1u;
        });
    }
    ktl_script_signal_update_active();
    return 0;
}

int ktl_script_print_signal_list(std::FILE *stream) {
    constexpr std::pair<int, const char *> words[] = {
        {1, "Shift "}, {4, "Ctrl "}, {8, "Alt "}, {16, "Alt GR"}};
    for (const auto &row : ktl::signal_table()) {
        std::string key;
        for (auto [bit, word] : words)
            if (row.modifier & bit)
                key += word;
        // Modifier 5 has the bits 1 and 4, which gives "Shift Ctrl " before the key's name.
        // Without a key the modifiers are dropped and a blank is printed.
        key = row.key ? key + gdk_keyval_name(row.key) : " ";
        std::fprintf(stream, "%48s  ;%s;\n", row.signal, key.c_str());
    }
    return 0;
}
