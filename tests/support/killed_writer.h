// A program that is killed while it writes.
#pragma once

#include <functional>

namespace ktl::test {

// Runs `write` in a process of its own and kills that at a random moment after it has called `ready`. False
// when it ended by itself: its writes failed.
[[nodiscard]] bool kill_while_writing(const std::function<void(const std::function<void()> &ready)> &write);

} // namespace ktl::test
