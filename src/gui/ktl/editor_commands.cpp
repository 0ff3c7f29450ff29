// The editor of the open job's keys.
#include "gui/ktl/commands.h"

#include "gui/editors/keys/hotkey_dialog.h"

namespace ktl::main_window {

namespace {

// `command`, such as a recording, gets a row of its own.
void edit_job_hotkeys(TvkKtl *ktl, cstr command) {
    auto &m = ktl->m;
    if (m.hotkeyWin) {
        if (!command.empty())
            tvk_hotkey_dialog_set_hotkey_str(m.hotkeyWin.get(), command);
        gtk_window_present(GTK_WINDOW(m.hotkeyWin.get()));
    } else if (m.job_aktive) {
        auto use = [ktl](const std::string &file) { load_hotkeys(ktl, file); };
        m.hotkeyWin =
            edit_hotkeys(GTK_WIDGET(ktl), {HOTKEY_APP_KTL, "TvkKtlHotkey", m.hotkey_file, use}, command);
    }
}

} // namespace

void add_editor_commands(TvkKtl *ktl) {
    add_guarded_command(ktl, "signal-ktl-edit-hotkey",
                        [ktl](cstr command) { edit_job_hotkeys(ktl, command); });
    if (ktl->m.hotkey)
        print_into_editor(*ktl->m.hotkey, ktl->m.hotkeyWin);
}

} // namespace ktl::main_window
