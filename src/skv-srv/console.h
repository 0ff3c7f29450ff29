// What the person at the service's terminal can do.
#pragma once

namespace srv {

// Follows the words on standard input until it ends: "q" quits, "r" resets the session, "s" presses the start
// button of the simulated scanner, anything else prints the help.
void keystroke_thread();

} // namespace srv
