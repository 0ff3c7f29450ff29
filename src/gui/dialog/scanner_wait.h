// Talking to a scanner from the main thread without freezing the windows.
#pragma once

#include "skv-client/session/skv.h"

#include <functional>
#include <gtk/gtk.h>

namespace ktl {

// Runs `requests`, which use `session`, on another thread and waits for them. When they take more than a
// moment a box over the window of `parent` says so, and the main loop runs: anything may be destroyed
// afterwards. False when the operator or the end of the program cut them short.
bool wait_for_scanner(GtkWidget *parent, tvk_skv_t &session, const std::function<void()> &requests);

// The same for callers in the middle of a change, such as a rule of the scanner's settings: the windows are
// drawn and the box takes its click, but timers, signals and posted calls wait, so nothing is destroyed. On
// another thread it just runs them.
bool hold_still_for_scanner(tvk_skv_t &session, const std::function<void()> &requests);

} // namespace ktl
