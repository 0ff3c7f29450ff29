// Files that several programs and accounts change.
#pragma once

#include "cfg/ktl_cfg.h"

#include <functional>
#include <map>
#include <memory>

namespace ktl {

// Waits a moment for another program that holds the lock. Test `error` of the result.
std::unique_ptr<tvk_lock_t> wait_for_lock(cstr file);

// Writes a changed configuration, under its lock, when it says something else than its file. `open` opens it
// with the given lock mode and makes the change; it is called again once the lock is held. 0 or a CFG_ERR_
// code.
[[nodiscard]] int update_shared_cfg(const std::function<std::shared_ptr<ktl_cfg_t>(int mode)> &open);

// What a dialog changes is only what was typed there. False, and `now` stays, when somebody else has changed
// it since it was shown.
template <class T>
bool change_shown(T &now, const T &shown, const T &typed) {
    if (typed == shown || typed == now)
        return true;
    if (now != shown)
        return false;
    now = typed;
    return true;
}

// The texts and numbers of a form, by their dotted keys in the file.
using shared_values = std::map<std::string, ktl_cfg_value_t>;
shared_values read_shared_values(const ktl_cfg_t &cfg);
// Writes what was typed in a form, and the values that the file lacks. When somebody else has changed one
// that was typed here, nothing is written: `theirs` gets such values as they are now, and they count as
// shown, so that who has read them can insist. 0 or a CFG_ERR_ code.
[[nodiscard]] int change_shared_values(cstr file, shared_values &shown, const shared_values &typed,
                                       std::vector<std::string> &theirs);

} // namespace ktl
