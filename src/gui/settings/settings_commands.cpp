// The settings bar without the pointer: its signals and its command words.
#include "base/core/ascii.h"
#include "base/core/log.h"
#include "gui/script/module.h"
#include "gui/settings/hotkey_words.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/settings_state.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey.h"
#include "gui/signals/signal_record.h"

namespace {

bool has_set(GtkWidget *settings, const char *who) {
    if (!settings_state(settings).par)
        LogPrint(1, "%s: WARNING no skv_par\n", who);
    return bool(settings_state(settings).par);
}

bool is_text(const tvk_token_t &token) {
    return ktl::is_word(token) || token.id == LEX_STRING;
}

void print_error(hotkey_t &hotkey, const char *what, const tvk_token_t &token) {
    hotkey_printf(hotkey, "\n%s: %s %s\n", lingo_get_string("hotkey-error", "ERROR"), what,
                  token.lexeme.c_str());
}

// The next name or string of the statement; none at its end. Separators are skipped.
std::optional<std::string> next_item(hotkey_t &hotkey) {
    for (;;) {
        const tvk_token_t &token = tvk_next_token(*hotkey.lex);
        if (is_text(token))
            return token.lexeme;
        if (token.id == ';')
            hotkey_printf(hotkey, ";\n");
        if (token.id == ';' || token.id == LEX_EOF || token.id == LEX_NONE)
            return std::nullopt;
        if (token.id != '+' && token.id != ',')
            print_error(hotkey, lingo_get_string("hotkey-error", "unknown token"), token);
    }
}

// What follows the name of an item; none after an error.
std::optional<std::string> read_value(hotkey_t &hotkey) {
    tvk_lex_t &lex = *hotkey.lex;
    if (tvk_next_token(lex).id != ':') {
        LogPrint(1, "tvk_settings_hotkey: ERROR missing ':'\n");
        hotkey_printf(hotkey, "\n%s: %s\n", lingo_get_string("hotkey-error", "ERROR"),
                      lingo_get_string("hotkey-error", "missing ';'"));
        return std::nullopt;
    }
    bool negative = tvk_next_token(lex).id == '-';
    const tvk_token_t &token = negative ? tvk_next_token(lex) : tvk_current_token(lex);
    if (!ktl::is_word(token) && token.id != LEX_NUMBER) {
        print_error(hotkey, lingo_get_string("hotkey-error", "expected id or numeric"), token);
        return std::nullopt;
    }
    hotkey_printf(hotkey, "%s ", token.lexeme.c_str());
    return negative ? '-' + token.lexeme : token.lexeme;
}

// False when the file cannot be read.
bool merge_file(GtkWidget *settings, cstr file) {
    settings_template_t read = settings_template_read(file);
    tvk_settings_merge_par_str(settings, read.settings);
    return read.readable;
}

void record_settings(cstr str) {
    if (!str.none())
        ktl_script_signal_record_add("signal-script-settings-set", str);
}

} // namespace

void tvk_settings_add_signals(GtkWidget *settings) {
    auto &m = settings_state(settings);
    auto while_bound = [&](const char *signal, auto handler) {
        ktl_script_signal_add(settings, signal, [&m, handler](cstr msg) {
            if (m.par)
                handler(msg);
        });
    };
    auto while_recording = [&](const char *signal, auto handler) {
        while_bound(signal, handler);
        ktl_script_signal_set_sensitive(signal, ktl_script_signal_get_record());
    };
    while_bound("signal-script-user-changed", [&m](cstr) { m.par.update(); });
    while_bound("signal-script-settings-set", [=](cstr str) { tvk_settings_merge_par_str(settings, str); });
    while_bound("signal-script-settings-file", [=](cstr file) {
        if (!merge_file(settings, ktl::hotkey_unescaped(file)))
            dbg_printf("INFO: Error open settings file >%s<\n", file.c_str());
    });
    while_bound("signal-script-settings-push", [=](cstr) { tvk_settings_push(settings); });
    while_bound("signal-script-settings-pop", [=](cstr) { tvk_settings_pop(settings, false); });
    while_bound("signal-script-settings-pop-all", [=](cstr) { tvk_settings_pop(settings, true); });
    while_recording("signal-script-settings-record",
                    [=](cstr) { record_settings(tvk_settings_get_par_str(settings)); });
    while_recording("signal-script-settings-record-save",
                    [&m, settings](cstr) { m.saved_par = tvk_settings_get_par_str(settings); });
    while_recording("signal-script-settings-record-restore", [&m](cstr) { record_settings(m.saved_par); });
    ktl_script_signal_add(settings, "signal-script-settings-init",
                          [&m, settings] { tvk_settings_set(settings, script_module_get_skv_par(m.slot)); });
}

int tvk_settings_hotkey(hotkey_t &hotkey, GtkWidget *settings) {
    if (!has_set(settings, __func__))
        return 1;
    const ktl::par_binding &par = settings_state(settings).par;
    bool changed = false;
    while (auto name = next_item(hotkey)) {
        hotkey_printf(hotkey, "%s ", name->c_str());
        auto value = read_value(hotkey);
        if (!value)
            return 0;
        skv_par_set_par(par.get(), name, value);
        changed = true;
    }
    if (changed)
        par.update();
    return 0;
}

int tvk_settings_file_hotkey(hotkey_t &hotkey, GtkWidget *settings) {
    if (!has_set(settings, __func__))
        return 1;
    tvk_lex_t &lex = *hotkey.lex;
    unsigned flags = std::exchange(lex.flag, lex.flag & ~LEX_ESCAPES); // a path is taken as it is written
    tvk_token_t path = tvk_next_token(lex);
    lex.flag = flags;
    if (!is_text(path))
        return 0;
    hotkey_printf(hotkey, "%s ", path.lexeme.c_str());
    if (!merge_file(settings, path.lexeme))
        hotkey_printf(hotkey, "\n%s: %s %s", lingo_get_string("hotkey-error", "ERROR"),
                      lingo_get_string("hotkey-error", "open file"), path.lexeme.c_str());
    return 0;
}

int tvk_settings_new_hotkey(hotkey_t &hotkey, GtkWidget *settings) {
    if (!has_set(settings, __func__))
        return 1;
    while (auto item = next_item(hotkey)) {
        std::string word = ktl::to_lower(*item);
        if (word == "push") {
            tvk_settings_push(settings);
            break;
        }
        if (word == "pop" || word == "pop_all") {
            tvk_settings_pop(settings, word == "pop_all");
            break;
        }
        ktl::print_expected(hotkey, "setting push|pop|pop_all");
    }
    return 0;
}
