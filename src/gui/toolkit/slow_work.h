// Work on large files that the operator has to wait for.
#pragma once

#include <functional>

namespace ktl {

// Runs `work` on another thread and waits for it. The windows go on drawing but take no input; signals still
// come, so anything may be destroyed afterwards.
void run_beside_main_loop(const std::function<void()> &work);

} // namespace ktl
