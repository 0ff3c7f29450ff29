/*
 * Adds command words to a hotkey table and ties the table to a scanner. Each word is registered
 * with a callback that gets the table when the word is run and reads its own arguments from the
 * table's lexer; "wait" and "move_doc" do so through the loop in read_hotkey_words. The callbacks
 * hold plain pointers and references to the scanner, its engine and the widgets, so these must
 * outlive any use of the table.
 */
#include "gui/scanning/hotkey_words.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ui_port.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/ktl_remote_ctrl.h"

namespace ktl {

int read_hotkey_words(hotkey_t &hotkey, const char *usage,
                      const std::function<word_result(const std::string &)> &take) {
    for (;;) {
        const tvk_token_t token = tvk_next_token(*hotkey.lex);
        if (token.id == ';')
            hotkey_printf(hotkey, ";\n");
        if (token.id == ';' || token.id == LEX_EOF || token.id == LEX_NONE)
            return 0;
        // Whatever is neither a name nor an end is passed over without echo or error.
        if (token.id != LEX_NAME)
            continue;
        hotkey_printf(hotkey, "%s ", token.lexeme.c_str());
        const word_result result = take(token.lexeme);
        // The rest of the command stays unread in the lexer. After an unknown word, by contrast,
        // the loop goes on to the ";" and still gives 0.
        if (result == word_result::give_up)
            return 1;
        if (result == word_result::unknown)
            hotkey_printf(hotkey, "\n%s: %s %s\n", lingo_get_string("hotkey-error", "ERROR"),
                          lingo_get_string("hotkey-error", "expected"), usage);
    }
}

void bind_hotkeys(window_scanner &scanner, std::shared_ptr<hotkey_t> hotkey, GtkWidget *status) {
    scanner.hotkey = hotkey;
    hotkey_set_remote_ctrl(*hotkey, remote_ctrl);
    hotkey_add_func(*hotkey, "signal", tvk_signal_hotkey);
    hotkey_add_func(*hotkey, "wait", [&scanner](hotkey_t &keys) {
        return read_hotkey_words(keys, "wait {scan_ready | scan_stop}", [&](const std::string &word) {
            if (word != "scan_ready" && word != "scan_stop")
                return word_result::unknown;
            // An idle scanner counts as waited for, so the command goes on at once; only a wait
            // that fails makes it return 1.
            return !scanner.is_running() || scanner.wait_for_end() ? word_result::taken
                                                                   : word_result::give_up;
        });
    });
    hotkey_add_func(*hotkey, "move_doc", [engine = scanner.engine()](hotkey_t &keys) {
        return read_hotkey_words(keys, "movedoc {rewind|eject}", [&](const std::string &word) {
            if (word != "rewind" && word != "eject")
                return word_result::unknown;
            skv_do_move_doc(skv_scan_get_host(engine), skv_scan_get_proxy(engine), word == "eject");
            return word_result::taken;
        });
    });
    hotkey->print_func = [](cstr text) { l_print(text); };
    hotkey->msg_func = [status](int typ, cstr text) {
        if (typ == 0)
            tvk_status_put(status, text, TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
    };
    hotkey->esc_func = [engine = scanner.engine()] { skv_scan_stop(engine); };
}

void add_settings_words(hotkey_t &hotkey, GtkWidget *settings) {
    // The first pair fixes the element type for the other two, so all three functions must have
    // one signature.
    for (auto [word, func] : {std::pair{"setting", &tvk_settings_hotkey},
                              {"setting_file", tvk_settings_file_hotkey},
                              {"setting_ctrl", tvk_settings_new_hotkey}})
        hotkey_add_func(hotkey, word,
                        [settings, func = func](hotkey_t &keys) { return func(keys, settings); });
}

} // namespace ktl
