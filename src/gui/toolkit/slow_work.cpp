#include "gui/toolkit/slow_work.h"

#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <atomic>
#include <thread>

void ktl::run_beside_main_loop(const std::function<void()> &work) {
    const ref blocker(gtk_invisible_new());
    gtk_grab_add(blocker.get());
    std::atomic<bool> done = false;
    const std::jthread worker([&] {
        work();
        done = true;
        g_main_context_wakeup(nullptr);
    });
    iterate_until([&] { return done.load(); });
    gtk_grab_remove(blocker.get());
    gtk_widget_destroy(blocker.get());
}
