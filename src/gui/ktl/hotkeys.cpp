// The window's table of keys: its file, its row of buttons, and the command words that are the main window's
// own.
#include "gui/ktl/commands.h"

#include "base/core/numbers.h"
#include "gui/img-mng/img_mng.h"
#include "gui/scanning/hotkey_words.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/signal_hotkey_thread.h"

namespace ktl::main_window {

namespace {

word_result move(TvkKtl *ktl, hotkey_t &hotkey, const std::string &word) {
    GtkWidget *pages = ktl->m.img_mng;
    if (word == "back")
        tvk_img_mng_move_back(pages, 1);
    else if (word == "forward")
        tvk_img_mng_move_forward(pages, 1);
    else if (word == "pos1")
        tvk_img_mng_move_pos1(pages);
    else if (word == "end")
        tvk_img_mng_move_end(pages);
    else if (word != "goto")
        return word_result::unknown;
    else if (const int pos = tvk_move_hotkey_get_pos(ktl); pos >= 1) {
        hotkey_printf(hotkey, "%d", pos);
        tvk_img_mng_move_goto(pages, pos - 1);
    }
    return word_result::taken;
}

word_result set(TvkKtl *ktl, hotkey_t &hotkey, const std::string &name) {
    auto &m = ktl->m;
    const std::map<std::string, int *> variables = {{"pause_batch", &m.pause_batch},
                                                    {"batch_delay", &m.pause_batch},
                                                    {"batch_pause", &m.pause_batch},
                                                    {"pause_batch_start", &m.pause_batch_start},
                                                    {"batch_start_delay", &m.pause_batch_start},
                                                    {"pause_image", &m.pause_image},
                                                    {"image_pause", &m.pause_image},
                                                    {"finalize_flags", &m.finalize_flags}};
    if (!variables.contains(name))
        return word_result::unknown;
    const tvk_token_t &number = tvk_next_token(*hotkey.lex);
    if (number.id != LEX_DECIMAL && number.id != LEX_NUMBER)
        return word_result::unknown;
    hotkey_printf(hotkey, "%d", *variables.at(name) = read_c_int(number.lexeme, 10).value_or(0));
    return word_result::taken;
}

int pause(TvkKtl *ktl, hotkey_t &hotkey) {
    const std::optional<std::string> text = hotkey_lex_word(*hotkey.lex);
    if (text)
        hotkey_printf(hotkey, "%s ", text->c_str());
    if (signal_hotkey_pause_dialog.run(text) != 0)
        ktl->m.scanner->stop();
    return 0;
}

} // namespace

void add_hotkey_words(TvkKtl *ktl) {
    auto &m = ktl->m;
    hotkey_t &hotkey = *m.hotkey;
    bind_hotkeys(*m.scanner, m.hotkey, m.status);
    add_settings_words(hotkey, m.settingsWin);
    hotkey_add_func(hotkey, "ctrl", [&m](hotkey_t &keys) { return tvk_ctrl_hotkey(keys, m.ctrl); });
    hotkey_add_func(hotkey, "move", [ktl](hotkey_t &keys) {
        return read_hotkey_words(keys, "move {back|forward|pos1|end}",
                                 [&](const std::string &word) { return move(ktl, keys, word); });
    });
    hotkey_add_func(hotkey, "set", [ktl](hotkey_t &keys) {
        return read_hotkey_words(keys, "set {pause_batch value}",
                                 [&](const std::string &word) { return set(ktl, keys, word); });
    });
    hotkey_add_func(hotkey, "pause", [ktl](hotkey_t &keys) { return pause(ktl, keys); });
    hotkey.title_func = [ktl](bool active) { tvk_ktl_set_title(ktl, active); };
}

int load_hotkeys(TvkKtl *ktl, cstr file) {
    auto &m = ktl->m;
    if (!m.hotkey)
        return 0;
    const int error = hotkey_read_file(*m.hotkey, file, true);
    if (error)
        hotkey_free_key_list(*m.hotkey); // those of the job before
    m.key_box = init_hotkey_box(m.key_hbox, m.key_box.get(), *m.hotkey);
    gtk_widget_show_all(m.key_box.get());
    return error;
}

} // namespace ktl::main_window
