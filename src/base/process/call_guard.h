// Ends what a call has started, and all that this has started in turn.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <sys/types.h>

namespace ktl {

class guard_process;

// A process beside this one does it, so it also happens when this program is killed: what goes on then could
// write into the next delivery. All that has `mark()` in its environment belongs to the call. Make it before
// the call, and test it.
class call_guard {
public:
    call_guard();
    ~call_guard();
    call_guard(const call_guard &) = delete;

    explicit operator bool() const { return process_ != nullptr; }
    // "NAME=value", of this call alone.
    const std::string &mark() const { return mark_; }
    // The program that was called, if it is a single one.
    void watch(pid_t pid);
    // What the call has left running may go on, such as an upload.
    void let_go() { finish(call_state::let_go); }
    // All of it gets SIGTERM, and SIGKILL if it still runs two seconds later. Does not wait for that; the
    // destructor does. For any thread.
    void end() { finish(call_state::ended); }

private:
    enum class call_state { running, let_go, ended };
    void finish(call_state state);

    const std::string mark_;
    std::unique_ptr<guard_process> process_;
    std::atomic<call_state> state_ = call_state::running;
};

} // namespace ktl
