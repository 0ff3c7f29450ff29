/*
 * Keeps a window's hotkey table in step with its file, menus, button row and editor. The table
 * itself is stored in the scanner; set_table binds a new one, and set_file then fills it, so a
 * file that is set while there is no table is remembered but not read.
 */
#include "gui/scanning/window_hotkeys.h"

#include "base/core/log.h"
#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/menu_keys.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"

namespace ktl {

void bind_hotkeys(window_scanner &scanner, std::shared_ptr<hotkey_t> hotkey, GtkWidget *status) {
    scanner.hotkey = hotkey;
    hotkey_set_remote_ctrl(*hotkey, remote_ctrl);
    hotkey->print_func = [](cstr text) { l_print(text); };
    hotkey->msg_func = [status](int typ, cstr text) {
        // A hint only shows as a warning in the status line; other messages also ask for a box.
        tvk_status_put(
            status, text,
            TVK_STATUS_DISPLAY
                | (typ == HOTKEY_MSG_HINT ? TVK_STATUS_WARNING : TVK_STATUS_POPUP_OK | TVK_STATUS_INFO));
    };
    hotkey->esc_func = [engine = scanner.engine()] { skv_scan_stop(engine); };
}

window_hotkeys::window_hotkeys(window_scanner &scanner, GtkWidget *status, GtkWidget *row, int app)
    : scanner_(scanner), status_(status), row_(row), app_(app) {
    set_shown(row_, false);
}

void window_hotkeys::set_table(std::shared_ptr<hotkey_t> table) {
    scanner_.hotkey = nullptr;
    if (!table)
        return;
    table->app = app_;
    bind_hotkeys(scanner_, table, status_);
    // Has to follow bind_hotkeys, which sets the print hook anew.
    print_into_editor(*table, editor_);
}

void window_hotkeys::set_file(cstr file) {
    file_ = file.str();
    load(file_);
}

void window_hotkeys::load(cstr file) {
    // A failed read returns before menus and buttons are touched, so they stay as they were.
    if (!table() || hotkey_read_file(*table(), file, true) != 0)
        return;
    show_keys_in_menus(*table());
    buttons_ = init_hotkey_box(row_, buttons_.get(), *table());
    set_shown(row_, !table()->list_key.empty());
}

void window_hotkeys::edit(GtkWidget *owner, const char *name) {
    // A second call raises the open editor. Its callback holds `this` and reloads the table from
    // the file it is given, without changing file_.
    if (editor_)
        gtk_window_present(GTK_WINDOW(editor_.get()));
    else if (has_file())
        editor_ = edit_hotkeys(owner, {app_, name, file_, [this](const std::string &file) { load(file); }});
}

} // namespace ktl
