/*
 * Holds the user and the mode in one struct whose mutex is taken for each access; the getters
 * return copies.
 */
#include "common/modes.h"

#include "base/core/host.h"
#include "base/core/log.h"

#include <mutex>
#include <utility>

namespace {

struct {
    std::mutex mutex; // guards everything below
    mask_t mode = 0, previous_mode = 0;
    std::string user = "None";
} current;

// The value comes by reference so that it is read under the lock; the copy is made before the lock
// is released.
template <typename T>
T read(const T &value) {
    std::lock_guard lock(current.mutex);
    return value;
}

} // namespace

mask_t modes_get_mode() {
    return read(current.mode);
}

mask_t modes_get_prev_mode() {
    return read(current.previous_mode);
}

void modes_set_mode(mask_t mode) {
    LogPrint(1, "modes_set_mode: %08x\n", mode);
    std::lock_guard lock(current.mutex);
    // Setting 1 and then 4 leaves 1 as the previous mode; setting 4 once more makes it 4.
    current.previous_mode = std::exchange(current.mode, mode);
}

std::string modes_get_user() {
    return read(current.user);
}

void modes_set_user(cstr user) {
    std::string name = user.none() ? ktl::user_name() : user.str();
    std::lock_guard lock(current.mutex);
    current.user = std::move(name);
}
