// The waits for the disk of a program that is linked with this.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>
#include <unistd.h>

namespace ktl::test {

// While it lives, these are called around every wait, by the thread that waits. There is one at a time.
class disk_watch {
public:
    using func = std::function<void(int fd)>;
    static constexpr int whole_disk = -1; // in place of a descriptor
    disk_watch(func before, func after);
    ~disk_watch();
    disk_watch(const disk_watch &) = delete;
};

// Makes them as long as on a spinning disk or a share.
class slow_disk {
public:
    explicit slow_disk(std::chrono::milliseconds each = {})
        : watch_([each](int) { std::this_thread::sleep_for(each); },
                 [this](int) { waits_ += ::gettid() == ::getpid(); }) {}

    int waits() const { return waits_; } // of the main thread

private:
    std::atomic<int> waits_ = 0;
    disk_watch watch_;
};

} // namespace ktl::test
