#include "skv_tool.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <mutex>
#include <readline/readline.h>
#include <thread>

namespace {

class session_guard {
public:
    session_guard() {
        ::sigemptyset(&signals_);
        for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
            struct sigaction action {}; // what is ignored, as after "nohup", stays so
            if (::sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
                ::sigaddset(&signals_, signal);
        }
        ::pthread_sigmask(SIG_BLOCK, &signals_, nullptr);
        std::thread([this] { wait(); }).detach();
    }
    // The program ends, or waits here for the signal to end it.
    ~session_guard() { mutex_.lock(); }

    void set(const std::shared_ptr<tvk_skv_t> &s) {
        const std::lock_guard lock(mutex_);
        session_ = s;
    }

private:
    void wait() {
        int signal = 0;
        ::sigwait(&signals_, &signal);
        mutex_.lock(); // for good: no further session begins
        ::rl_deprep_terminal();
        // The scanner may not answer; then a second signal ends the program.
        std::signal(signal, SIG_DFL);
        ::pthread_sigmask(SIG_UNBLOCK, &signals_, nullptr);
        if (const auto s = session_.lock()) {
            skv_stop(s.get());
            // A running command ends now, and closes the session itself.
            do
                std::this_thread::sleep_for(std::chrono::milliseconds(200));
            while (skv_close(s.get()) == SKV_API_ERR_LOCK_FAILED);
        }
        ::raise(signal);
    }

    sigset_t signals_;
    std::mutex mutex_;
    std::weak_ptr<tvk_skv_t> session_;
};

} // namespace

void close_on_signal(const std::shared_ptr<tvk_skv_t> &s) {
    static session_guard guard;
    guard.set(s);
}
