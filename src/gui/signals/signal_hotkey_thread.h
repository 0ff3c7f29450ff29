// Runs hotkey programs, one at a time, on a thread of their own. Each signal is sent on the main loop and
// takes 100 ms at least; while a scan runs the program waits, except with stop signals at its very beginning.
// GLOBAL_HOTKEY is set from the start of a run to its end.
//
// A program that only starts a scan does so before its start returns, when nothing else is under way: the
// scan belongs to the page that the operator sees.
#pragma once

#include "gui/signals/signal_hotkey.h"

#include <functional>
#include <memory>

// Stops the running program first. One that was not compiled ends at once. For the main thread.
void signal_hotkey_thread_start(std::shared_ptr<const signal_hotkey_t> program);
// It is one insert, replace or batch scan, or hands the scan tool's sheet to the job. Instead of waiting for
// a scan or another program it is refused, with a word in the status line: later it would hit another page,
// or begin another batch.
bool signal_hotkey_acts_now(const signal_hotkey_t &program);
// It starts a scan, and its key is only held down: it must not run once more.
bool signal_hotkey_scans_again(const signal_hotkey_t &program);
// Diverts the running program into its catch sections and waits for its end; the signals of these sections
// are sent when the main loop goes on and the running scan has ended. From any thread.
void signal_hotkey_set_stop();
// For what comes with a handler's work, such as the close of a job: the program that sent the signal goes on.
void signal_hotkey_stop_others();
// For a handler: what the program or file that sent the signal relies on has not come about. It ends, with
// this word in the status line. Nothing when neither did.
void signal_hotkey_give_up(const char *reason);
// Stops the program only if it still waits for its beginning.
void signal_hotkey_drop_waiting();
bool signal_hotkey_running();
// It has something left to do. For the main thread.
bool signal_hotkey_is_busy();
// Lets go of a program, if there is one, and then calls signal_hotkey_stop_others.
void signal_hotkey_free(std::shared_ptr<signal_hotkey_t> &program);

// Compiles, prints and starts a text. 0; 1 when the compiler refuses it.
int signal_hotkey_execute_str(cstr text);
// Compiles and prints a file; with `execute` starts it, and with `wait` runs the main loop until it has
// ended. 0; 1 when the file cannot be read or the compiler refuses it.
int signal_hotkey_test(cstr file, bool wait, bool execute);
// Runs the file argv[0], with traces.
int main_hotkey_parse(int argc, char **argv);

// The dialog of a "pause" statement, which lives in a later folder. Both are called on the GTK thread.
struct signal_hotkey_pause_t {
    // Shows the message, or a general one for none, and waits: 0 to continue, 1 to abort. "signal-stop" is
    // sent by the caller.
    std::function<int(cstr message)> run;
    // Ends the dialog that is open, if any: its program was stopped from elsewhere.
    std::function<void()> close;
};
// As long as it is not filled in, a pause stops the program.
extern signal_hotkey_pause_t signal_hotkey_pause_dialog;
