// The window's table of keys: its file, its row of buttons and what the menus show of it.
#include "gui/ktl/commands.h"

#include "gui/scanning/window_commands.h"
#include "gui/scanning/window_hotkeys.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/menu_keys.h"

namespace ktl::main_window {

void bind_keys(TvkKtl *ktl) {
    auto &m = ktl->m;
    bind_hotkeys(*m.scanner, m.hotkey, m.status);
    m.hotkey->title_func = [ktl](bool active) { tvk_ktl_set_title(ktl, active); };
    add_key_signals(GTK_WIDGET(ktl), "signal-ktl-", *m.scanner, m.status, m.settingsWin);
}

int load_hotkeys(TvkKtl *ktl, cstr file) {
    auto &m = ktl->m;
    if (!m.hotkey)
        return 0;
    const int error = hotkey_read_file(*m.hotkey, file, true);
    if (error)
        hotkey_free_key_list(*m.hotkey); // those of the job before
    show_keys_in_menus(*m.hotkey);
    m.key_box = init_hotkey_box(m.key_hbox, m.key_box.get(), *m.hotkey);
    gtk_widget_show_all(m.key_box.get());
    return error;
}

} // namespace ktl::main_window
