// Drives a program without an operator, one signal every 100 ms: by chance, or from a file. For the GTK
// thread.
#pragma once

#include "base/core/cstr.h"

// Sends signals of the table until the program ends, the same ones in every run. Always 0.
int ktl_script_signal_random_test();

// Plays a file, waiting while a scan runs. A line is a signal's name and perhaps its message, or one of
// "exit", "again", "loops N", "pause SECONDS", "wait WORD". What ends a hotkey program ends it too: a scan
// that fails, and signal_hotkey_give_up. 0, also when one is playing already and nothing changes; 1 when the
// file cannot be opened.
int ktl_script_signal_file_test(cstr file);
// Call this before the program starts. With "-no-ask", a file with a "signal-exit" needs nobody at the
// screen: whatever ends it early, and every message and question, goes to standard error and ends the
// program. Of what the start itself has to say only a question does.
void ktl_script_signal_file_test_prepare(cstr file);
// In that way, or because "-no-ask" was given with a file that cannot be opened.
bool ktl_script_signal_file_test_failed();
// It ends at its next step.
void ktl_script_signal_file_test_stop(cstr reason = "stopped");
bool ktl_script_signal_file_test_active();
// One of its signals is being handled.
bool ktl_script_signal_file_test_sending();
