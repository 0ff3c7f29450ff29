// A program that is killed while it writes.
#pragma once

#include <functional>

namespace ktl::test {

// Runs `write` in a process of its own and kills that at a random moment after it has called `ready`. False
// when it ended by itself: its writes failed.
[[nodiscard]] bool kill_while_writing(const std::function<void(const std::function<void()> &ready)> &write);

// Runs `work` in a process of its own and kills that just before its change of that number to files or
// folders. Lines of logs do not count. False when it came to its end.
[[nodiscard]] bool killed_before_change(int number, const std::function<void()> &work);

} // namespace ktl::test
