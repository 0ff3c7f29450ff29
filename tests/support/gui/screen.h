// A screen of the test process's own, so that tests of windows run side by side.
#pragma once

#include <string>
#include <vector>

namespace ktl::test {

// Starts it at the first call and sets DISPLAY, for this process and its children. It ends with the process.
void start_screen();
// For tests of the focus, of maximizing and of Alt+F4; it stays too.
void start_window_manager();

// Real pointer and keys. Keys go to the window under the pointer. Follow it with wait_until.
void xdotool(std::vector<std::string> words);

} // namespace ktl::test
