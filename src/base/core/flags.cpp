#include "base/core/flags.h"

namespace ktl {

void stop_flag::set() {
    std::lock_guard lock(mutex_);
    set_ = true;
    changed_.notify_all();
}

void stop_flag::clear() {
    std::lock_guard lock(mutex_);
    set_ = false;
}

bool stop_flag::is_set() const {
    std::lock_guard lock(mutex_);
    return set_;
}

bool stop_flag::wait_for(std::chrono::milliseconds time) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, time, [this] { return set_; });
}

bool busy_flag::try_take() {
    std::lock_guard lock(mutex_);
    if (taken_)
        return false;
    return taken_ = true;
}

void busy_flag::release() {
    // Notified under the lock: a waiter may destroy the flag as soon as it sees it free.
    std::lock_guard lock(mutex_);
    taken_ = false;
    changed_.notify_all();
}

bool busy_flag::is_taken() const {
    std::lock_guard lock(mutex_);
    return taken_;
}

bool busy_flag::wait_free(std::chrono::milliseconds time) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, time, [this] { return !taken_; });
}

} // namespace ktl
