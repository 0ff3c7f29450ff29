// Writes down the signals that the operator triggers, as the statements of a hotkey program. For the GTK
// thread.
#pragma once

#include "base/core/cstr.h"

// While it is on, the widgets of signals that cannot be replayed are insensitive.
void ktl_script_signal_set_record(bool on);
bool ktl_script_signal_get_record();

// While recording, appends the statement that sends the signal `text` with `msg`, or with `bare` the text
// itself. 0; 1 without a text, and for a quote or a line end, which the language cannot express.
int ktl_script_signal_record_add(cstr text, cstr msg, bool bare = false);
void ktl_script_signal_record_clear();
