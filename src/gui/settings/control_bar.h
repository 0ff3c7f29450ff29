// The one control bar of which the four are made, from a table of buttons.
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

// A class of its own for each bar, so that it can be told by its name.
GType register_control_bar(const char *name);
// The table has to outlive the bar.
GtkWidget *new_control_bar(GType type, std::span<const bar_button> buttons, std::uint32_t flags);
// The buttons with a signal for the capture pad change over to it, or back.
void bar_set_pad(GtkWidget *bar, bool pad);
bool bar_is_pad(GtkWidget *bar);

// With only its arrow, behind which the buttons are that lack room.
int bar_least_width(GtkWidget *bar);
// By the button's icon; null for a button that the bar does not have.
GtkWidget *bar_find(GtkWidget *bar, std::string_view icon);

} // namespace ktl
