// The small dialogs that change the message of a step in a hotkey program.
#pragma once

#include "gui/editors/programs/hotkey_source.h"
#include "gui/editors/programs/signal_file.h"

namespace ktl::editors {

// Runs the one that fits the step, over the window of `parent`. The new message; none when it is to stay.
std::optional<std::string> edit_message(GtkWidget *parent, const hotkey_step &step, const signal_info &info);

} // namespace ktl::editors
