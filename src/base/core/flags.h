// The two flags that threads share: a request to stop, and the mark of a running thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace ktl {

// A request to stop, raised by anyone, tested by the thread concerned in every wait and loop.
// Share it through a std::shared_ptr when its users end at different times.
class stop_flag {
public:
    void set();
    void clear();
    bool is_set() const;

    // Sleeps, but no longer than until the flag is raised. True when it is raised.
    bool wait_for(std::chrono::milliseconds time) const;

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    bool set_ = false;
};

// Marks a running thread: taken by whoever starts it, released by the thread as its last act.
class busy_flag {
public:
    // False when it is taken already.
    [[nodiscard]] bool try_take();
    void release();
    bool is_taken() const;

    // Sleeps, but no longer than until the flag is free. True when it is free.
    bool wait_free(std::chrono::milliseconds time) const;

private:
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    bool taken_ = false;
};

} // namespace ktl
