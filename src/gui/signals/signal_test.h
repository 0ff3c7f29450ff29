// Drives a program without an operator, one signal every 100 ms: by chance, or from a file. For the GTK
// thread.
#pragma once

#include "base/core/cstr.h"

#include <functional>

// Sends signals of the table until the program ends, the same ones in every run. Always 0.
int ktl_script_signal_random_test();

// Plays a file, waiting while a scan runs. A line is a signal's name and perhaps its message, one of "exit",
// "again", "loops N", "pause SECONDS", "wait WORD", or a comment that begins with "#". What ends a hotkey
// program ends it too: a scan that fails, and signal_hotkey_give_up. 0, also when one is playing already and
// nothing changes; 1 when the file cannot be opened.
int ktl_script_signal_file_test(cstr file);
// Call this before the program starts. With "-no-ask", a file with a "signal-exit" needs nobody at the
// screen: whatever goes wrong goes to standard error and the log, and ends the program. That is all that
// on_message hears of, a signal that nobody handles, a batch, which nobody would end, and every end of the
// playing but that "signal-exit", which counts in the last pass. Of what the start itself has to say only a
// question does.
void ktl_script_signal_file_test_prepare(cstr file);
// That "signal-exit" waits for as long as this says that work of the file goes on beside it. A later folder
// fills it in.
extern std::function<bool()> signal_file_work_goes_on;
// Of the program, at its end: 1 when something went wrong in that way, and when "-no-ask" was given with a
// file that cannot be opened; else 0.
int ktl_script_signal_file_test_status();
// It ends at its next step.
void ktl_script_signal_file_test_stop(cstr reason = "stopped");
bool ktl_script_signal_file_test_active();
// One of its signals is being handled.
bool ktl_script_signal_file_test_sending();
