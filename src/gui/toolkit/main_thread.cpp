#include "gui/toolkit/main_thread.h"

#include "common/global_prop.h"
#include "gui/toolkit/widget.h"

#include <deque>
#include <mutex>
#include <unistd.h>

namespace ktl {

namespace {

struct {
    std::mutex mutex;
    std::deque<std::function<void()>> calls;
    bool closed = false;
} posted;

// Each call has a source of its own, since a source does not run again while its call waits in a dialog.
gboolean run_oldest(gpointer) {
    std::unique_lock lock(posted.mutex);
    if (!posted.calls.empty()) {
        std::function<void()> call = std::move(posted.calls.front());
        posted.calls.pop_front();
        lock.unlock();
        call();
    }
    return G_SOURCE_REMOVE;
}

// gtk_main_quit ends only the innermost one.
gboolean quit_next_level(gpointer) {
    if (!global_prop.ktl_exit || gtk_main_level() == 0)
        return G_SOURCE_REMOVE;
    gtk_main_quit();
    return gtk_main_level() > 1;
}

} // namespace

bool is_main_thread() {
    static thread_local const bool is_main = ::gettid() == ::getpid();
    return is_main;
}

void post_to_main_thread(std::function<void()> f) {
    {
        std::lock_guard lock(posted.mutex);
        if (posted.closed)
            return;
        posted.calls.push_back(std::move(f));
    }
    g_idle_add_full(G_PRIORITY_DEFAULT, run_oldest, nullptr, nullptr);
}

bool iterate_until(const std::function<bool()> &done, std::chrono::milliseconds limit) {
    auto end = std::chrono::steady_clock::now() + limit;
    timer pulse; // what is waited for may come without an event
    pulse.start(5, [] { return true; });
    while (!done()) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        g_main_context_iteration(nullptr, TRUE);
    }
    return true;
}

void end_main_loops() {
    global_prop.ktl_exit = 1;
    std::deque<std::function<void()>> dropped;
    {
        std::lock_guard lock(posted.mutex);
        posted.closed = true;
        dropped.swap(posted.calls);
    }
    modal_loop::cancel_all();
    if (quit_next_level(nullptr))
        g_timeout_add(1, quit_next_level, nullptr);
}

void reopen_main_loops() {
    global_prop.ktl_exit = global_prop.ktl_exit_quick = 0;
    std::lock_guard lock(posted.mutex);
    posted.closed = false;
}

} // namespace ktl
