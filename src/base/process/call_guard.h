// Ends what a call has started, and all that this has started in turn.
#pragma once

#include "base/core/file_io.h"

#include <string>

namespace ktl {

// A process beside this one does it, so it also happens when this program is killed: what goes on then could
// write into the next delivery. All that has `mark()` in its environment belongs to the call. Make it before
// the call, and test it.
class call_guard {
public:
    call_guard();
    ~call_guard();
    call_guard(const call_guard &) = delete;

    explicit operator bool() const { return pid_ > 0; }
    // "NAME=value", of this call alone.
    const std::string &mark() const { return mark_; }
    // The program that was called, if it is a single one.
    void watch(pid_t pid) { order("call " + std::to_string(pid)); }
    // What the call has left running may go on, such as an upload.
    void let_go() { order("go"); }
    // All of it gets SIGTERM, and SIGKILL if it still runs two seconds later. Does not wait for that; the
    // destructor does. For any thread.
    void end() { order("end"); }

private:
    void order(const std::string &line);

    const std::string mark_;
    unique_fd orders_;
    pid_t pid_ = -1;
};

} // namespace ktl
