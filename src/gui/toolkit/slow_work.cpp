/*
 * Waits by running the main loop instead of blocking it, so that windows still draw.
 */
#include "gui/toolkit/slow_work.h"

#include "base/text/lingo.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"

#include <atomic>

namespace ktl {

bool wait_beside_main_loop(const std::function<bool()> &done, std::chrono::milliseconds limit) {
    // The grab sends mouse and keyboard events to an invisible widget, so no window gets them
    // during the wait.
    const ref blocker(gtk_invisible_new());
    gtk_grab_add(blocker.get());
    const bool in_time = iterate_until(done, limit);
    gtk_grab_remove(blocker.get());
    gtk_widget_destroy(blocker.get());
    return in_time;
}

bool wait_with_box(GtkWidget *parent, cstr text, const std::function<bool()> &done) {
    GtkWidget *popup = tvk_popup_new();
    tvk_popup_set_text(popup, text);
    tvk_popup_add_answer(popup, lingo_get_string("common", "Cancel"), 0);
    timer poll;
    poll.start(50, [&done, box = weak(popup)] {
        if (box && done())
            gtk_widget_destroy(box.get());
        return bool(box);
    });
    tvk_popup_run(popup, parent);
    // Asked once more, so work that finished just as the box was closed still counts. `done` must
    // bear being called again after it was true.
    return done();
}

void run_beside_main_loop(const std::function<void()> &work) {
    std::atomic<bool> done = false;
    const std::jthread worker([&] {
        work();
        // Set before the wakeup: otherwise the loop could wake, find it false and go back to
        // sleep.
        done = true;
        g_main_context_wakeup(nullptr);
    });
    wait_beside_main_loop([&] { return done.load(); }, std::chrono::hours(24 * 365));
}

} // namespace ktl
