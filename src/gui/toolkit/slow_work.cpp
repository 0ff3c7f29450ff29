#include "gui/toolkit/slow_work.h"

#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <atomic>

namespace ktl {

bool wait_beside_main_loop(const std::function<bool()> &done, std::chrono::milliseconds limit) {
    const ref blocker(gtk_invisible_new());
    gtk_grab_add(blocker.get());
    const bool in_time = iterate_until(done, limit);
    gtk_grab_remove(blocker.get());
    gtk_widget_destroy(blocker.get());
    return in_time;
}

void run_beside_main_loop(const std::function<void()> &work) {
    std::atomic<bool> done = false;
    const std::jthread worker([&] {
        work();
        done = true;
        g_main_context_wakeup(nullptr);
    });
    wait_beside_main_loop([&] { return done.load(); }, std::chrono::hours(24 * 365));
}

} // namespace ktl
