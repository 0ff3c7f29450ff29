// What both dialogs for hotkey programs consist of: a hotkey list, the signals to pick from, the buttons
// between them, and the commands for the program that is shown.
#pragma once

#include "gui/dialog/tvk_dialog.h"
#include "gui/editors/programs/hotkey_list.h"

namespace ktl::editors {

// A member of its dialog's state.
struct program_panes {
    TvkDialog *dialog;
    ref<GtkWidget> hotkey_list;
    GtkWidget *signal_list;
    std::string file; // the signal file

    // Fills the dialog, which is that wide at first. It reads the installed signal file when it is shown.
    void create(TvkDialog *owner, int width);
    // False, and all stays as it is, when it cannot be read.
    bool load_signals(cstr path);
    GtkWidget *add_button(GtkWidget *row, cstr label, cstr tooltip, std::function<void()> clicked) const;

    // The program of the current key. Setting it stops the one that runs: 0; 1 for a text that the compiler
    // refuses, and nothing changes.
    std::string program_text() const;
    int set_program_text(cstr text) const;

    // Each tells the operator what went wrong.
    void load_program() const;
    void save_program() const;
    void copy_program() const;
    // The text of a program file of the operator's choice, if it compiles.
    std::optional<std::string> choose_program(cstr title) const;
    void tell_refused(cstr key_name = nullptr) const;

    // After a chooser or a box the dialog may be gone.
    bool is_open() const { return !dialog->m.destroyed; }
    GtkWidget *window() const { return GTK_WIDGET(dialog); }
};

} // namespace ktl::editors
