/*
 * Runs scanner requests on a worker thread while the main thread keeps the windows drawn. Both
 * public functions share wait_for() and differ in the box they show: one lets the main loop run,
 * the other hands out window events by itself. When the box has ended, wait_for() asks the worker,
 * not the box, whether the requests were finished or cut short.
 */
#include "gui/dialog/scanner_wait.h"

#include "base/text/lingo.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/slow_work.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"

#include <future>

using namespace std::chrono_literals;

namespace {

// `show_box(is_done)` returns when the requests are done or the operator has cancelled.
bool wait_for(tvk_skv_t &session, const std::function<void()> &requests, auto show_box) {
    // By reference: this function does not return before the worker is done, so the callable
    // outlives it.
    std::future<void> work = std::async(std::launch::async, std::cref(requests));
    auto is_done = [&work](std::chrono::milliseconds wait) {
        return work.wait_for(wait) == std::future_status::ready;
    };
    // Requests that take less than a quarter of a second show no box.
    if (is_done(250ms))
        return true;

    show_box(is_done);
    if (is_done(0ms))
        return true;
    do // again and again, since some requests take a stop back when they begin
        skv_set_stop(&session, 1);
    while (!is_done(100ms));
    // Only now, with the worker finished, may the stop be taken back for later requests of the
    // session.
    skv_set_stop(&session, 0);
    return false;
}

} // namespace

bool ktl::wait_for_scanner(GtkWidget *parent, tvk_skv_t &session, const std::function<void()> &requests) {
    return wait_for(session, requests, [parent](const auto &is_done) {
        wait_with_box(parent, lingo_get_string("common", "Waiting for the scanner"),
                      [&] { return is_done(0ms); });
    });
}

bool ktl::hold_still_for_scanner(tvk_skv_t &session, const std::function<void()> &requests) {
    if (!is_main_thread()) {
        requests();
        return true;
    }
    return wait_for(session, requests, [](const auto &is_done) {
        GtkWidget *popup = tvk_popup_new();
        tvk_popup_set_text(popup, lingo_get_string("common", "Waiting for the scanner"));
        tvk_popup_add_answer(popup, lingo_get_string("common", "Cancel"), 0);
        const weak box(popup);
        gtk_window_set_modal(GTK_WINDOW(popup), TRUE);
        gtk_window_set_keep_above(GTK_WINDOW(popup), TRUE);
        gtk_widget_show(popup);
        while (box && !is_done(20ms)) {
            // Only window events are handed out and no main loop turns, so timers and idle calls
            // wait. That includes GTK's own redrawing, hence the explicit update below.
            while (GdkEvent *event = gdk_event_get()) {
                gtk_main_do_event(event);
                gdk_event_free(event);
            }
            gdk_window_process_all_updates();
        }
        if (box)
            gtk_widget_destroy(popup);
    });
}
