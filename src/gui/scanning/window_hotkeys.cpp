#include "gui/scanning/window_hotkeys.h"

#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/scanning/hotkey_words.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/toolkit/layout.h"

namespace ktl {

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
    print_into_editor(*table, editor_);
}

void window_hotkeys::set_file(cstr file, cstr tmp_file) {
    file_ = file.str();
    tmp_file_ = tmp_file.str();
    load(file_);
}

void window_hotkeys::load(cstr file) {
    if (!table() || hotkey_read_file(*table(), file, true) != 0)
        return;
    buttons_ = init_hotkey_box(row_, buttons_.get(), *table());
    set_shown(row_, !table()->list_key.empty());
}

void window_hotkeys::edit(GtkWidget *owner, const char *name) {
    if (editor_)
        gtk_window_present(GTK_WINDOW(editor_.get()));
    else if (has_file())
        editor_ = edit_hotkeys(
            owner, {app_, name, file_, tmp_file_, [this](const std::string &file) { load(file); }});
}

} // namespace ktl
