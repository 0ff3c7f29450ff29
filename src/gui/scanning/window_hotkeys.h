// The keys of the capture pad or the scan tool: their table, its file, its row of buttons and its editor.
#pragma once

#include "gui/scanning/window_scanner.h"
#include "gui/toolkit/widget.h"

namespace ktl {

// Gives the scanner this table, and the table the program's remote control, a print hook that logs, a message
// hook for `status` and an Escape that stops the scan.
void bind_hotkeys(window_scanner &scanner, std::shared_ptr<hotkey_t> hotkey, GtkWidget *status);

// A member of the owner's widget, after its scanner.
class window_hotkeys {
public:
    // `app` is a HOTKEY_APP_ code. The buttons come into `row`, which is hidden while there are none.
    window_hotkeys(window_scanner &scanner, GtkWidget *status, GtkWidget *row, int app);
    window_hotkeys(const window_hotkeys &) = delete;

    // In place of the table before, bound as by bind_hotkeys and printing into the open editor too. Null only
    // drops the old one: do that in "destroy".
    void set_table(std::shared_ptr<hotkey_t> table);
    hotkey_t *table() const { return scanner_.hotkey.get(); }

    // The keys stay when it cannot be read.
    void set_file(cstr file);
    bool has_file() const { return !file_.empty(); }

    // Opens or raises the editor, whose place is kept under `name`. Nothing happens without a file.
    void edit(GtkWidget *owner, const char *name);

private:
    void load(cstr file);

    window_scanner &scanner_;
    GtkWidget *const status_, *const row_;
    const int app_;
    std::string file_;
    weak<> buttons_, editor_;
};

} // namespace ktl
