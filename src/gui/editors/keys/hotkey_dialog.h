// The window in which the operator edits the keys of a running program, and sees what they do.
#pragma once

#include "base/core/cstr.h"
#include "gui/toolkit/widget.h"

struct hotkey_t;

// A TvkDialog that is only shown. It emits, each with a null pointer, "hotkey_tmp_save" when it loses the
// focus, "hotkey_save" for the save button, and "hotkey_close" before the operator's closing destroys it.
GType tvk_hotkey_dialog_get_type();
GtkWidget *tvk_hotkey_dialog_new();

// As in tvk_hotkey.h.
void tvk_hotkey_dialog_set_app(GtkWidget *dialog, int app);
void tvk_hotkey_dialog_set_debug_mode(GtkWidget *dialog);
void tvk_hotkey_dialog_set_hotkey_str(GtkWidget *dialog, cstr str);
// These two do nothing for null, so a hotkey table may print whether or not its editor is open.
void tvk_hotkey_dialog_set_text(GtkWidget *dialog, cstr text);
void tvk_hotkey_dialog_clr_text(GtkWidget *dialog);

// 0 or 1. The edits count as saved once the handlers of "hotkey_save" have written without a failure; a
// failure in one of them is shown to the operator.
int tvk_hotkey_dialog_load_file(GtkWidget *dialog, cstr file);
[[nodiscard]] int tvk_hotkey_dialog_write_file(GtkWidget *dialog, cstr file);

namespace ktl {

struct hotkey_editing {
    int app;          // a HOTKEY_APP_ code
    const char *name; // of the dialog, after that of the owner's window
    std::string file;
    // Makes the keys of this file those of the program. Not called once the owner is destroyed.
    std::function<void(const std::string &file)> use;
};

// All of an owner's side: shows a dialog over the window of `owner`, with which it is destroyed, and returns
// it. Edits work at once by way of the temporary file, and are dropped when it is closed without saving. A
// `command` gets a new row.
GtkWidget *edit_hotkeys(GtkWidget *owner, hotkey_editing editing, cstr command = nullptr);
// Closes all that are open, each as its own button does. False when the operator keeps his edits.
[[nodiscard]] bool close_hotkey_editors();
// What the table prints goes to the log, and into `editor` whenever that is open. Both are members of one
// owner.
void print_into_editor(hotkey_t &table, const weak<> &editor);

} // namespace ktl
