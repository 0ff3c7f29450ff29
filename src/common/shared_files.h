// Files that several programs and accounts change.
#pragma once

#include "cfg/ktl_cfg.h"

#include <functional>
#include <memory>

namespace ktl {

// Waits a moment for another program that holds the lock. Test `error` of the result.
std::unique_ptr<tvk_lock_t> wait_for_lock(cstr file);

// Writes a changed configuration, under its lock, when it says something else than its file. `open` opens it
// with the given lock mode and makes the change; it is called again once the lock is held. 0 or a CFG_ERR_
// code.
[[nodiscard]] int update_shared_cfg(const std::function<std::shared_ptr<ktl_cfg_t>(int mode)> &open);

} // namespace ktl
