// How tests wait: for what has to happen, and never for a time in which it should have.
#pragma once

#include <functional>
#include <string>

namespace ktl::test {

// Until `done`; false after a minute. On the main thread of a test of windows the main loop goes on
// meanwhile.
[[nodiscard]] bool wait_until(const std::function<bool()> &done);

// What another program writes into that file, once its last line is whole, since a file exists before its
// content. Fails the test after a minute.
std::string written_file(const std::string &path);

// Set by tests of windows: runs the main loop once, or is false on other threads.
extern bool (*run_main_loop)();

} // namespace ktl::test
