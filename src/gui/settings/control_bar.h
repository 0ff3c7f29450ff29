// The one control bar of which the four are made: a table of buttons and a table of command words.
#pragma once

#include "base/text/lingo.h"
#include "gui/settings/tvk_ctrl.h"

#include <span>

namespace ktl {

enum class bar_item {
    line,
    button,
    toggle,
    radio,
    auto_split,  // a radio toggle that exists only with the switch `global_prop.asplit`
    rescan,      // a toggle that follows the active mode of the set
    duplex,      // a toggle for the setting "duplex"
    duplex_view, // a toggle that is shown with that one
    scan_mode,   // the control of the setting "scanmode"
    templates    // the selector of the job template
};

struct bar_button {
    bar_item kind = bar_item::line;
    std::uint32_t flag = 0; // none: always shown
    const char *icon = nullptr;
    const char *signal = nullptr;
    lingo_text tip;
    const char *remote = nullptr;     // where it is not the signal
    const char *pad_signal = nullptr; // in the capture pad
    const char *right = nullptr;      // without which it is hidden
};

// A statement that is being read.
struct bar_command {
    hotkey_t &hotkey;
    GtkWidget *bar;

    void send(cstr signal, cstr msg = nullptr) const;
    // Consumes the next word if it is "on" or "off".
    std::optional<bool> on_or_off(bool echo) const;
};

// It sends its signal, or does its action.
struct bar_word {
    const char *word;
    const char *signal;
    void (*action)(const bar_command &) = nullptr;
    bool (*exists)() = nullptr; // where that depends on a switch
};

struct bar_words {
    const char *name; // in the log
    std::span<const bar_word> words;
    const char *syntax;
};

// A class of its own for each bar, so that it can be told by its name.
GType register_control_bar(const char *name);
// The table has to outlive the bar.
GtkWidget *new_control_bar(GType type, std::span<const bar_button> buttons, std::uint32_t flags);
// The buttons with a signal for the capture pad change over to it, or back.
void bar_set_pad(GtkWidget *bar, bool pad);
bool bar_is_pad(GtkWidget *bar);
std::shared_ptr<skv_par_t> bar_skv_par(GtkWidget *bar);

// By the button's icon; null for a button that the bar does not have, and with `shown_only` for a hidden one.
GtkWidget *bar_find(GtkWidget *bar, std::string_view icon, bool shown_only = false);

// Reads one word and does what it says. 0.
int run_bar_word(hotkey_t &hotkey, GtkWidget *bar, const bar_words &words);
// The first word of a statement, echoed and in lower case; none for anything else.
std::optional<std::string> read_bar_word(hotkey_t &hotkey, const char *log_name);

} // namespace ktl
