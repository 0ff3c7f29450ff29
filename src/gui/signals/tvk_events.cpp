/*
 * Runs a thread that asks a scanner again and again whether a scan was requested at the device,
 * and calls back when one was. Settings are accepted only while no thread runs, so the callbacks
 * can be read there without a lock. tvk_events_start takes the busy flag and the thread releases
 * it as its last act; the stop flag ends the loop.
 */
#include "gui/signals/tvk_events.h"

#include "base/core/log.h"

namespace {

int refuse(const char *function) {
    LogPrint(1, "%s: ERROR thread ist running\n", function);
    return 1;
}

void call(tvk_events_t &ev, int slot) {
    if (ev.callback[slot])
        ev.callback[slot](ev);
}

bool scan_is_requested(tvk_skv_t *skv) {
    // Cleared before the request, so that the value read below comes from this poll and not from
    // an earlier one.
    skv->ExternalScanRequest = 0;
    skv_open(skv);
    if (!skv->open)
        return false;
    if (skv_events(skv) != 0)
        std::printf("ERROR: Test events:\n");
    bool requested = skv->ExternalScanRequest;
    skv_close(skv);
    return requested;
}

void poll_scanner(tvk_events_t &ev, std::shared_ptr<tvk_skv_t> skv) {
    LogPrint(1, "_tvk_events_main: %p: start\n", &ev);
    call(ev, TVK_EVENTS_START);
    // The first poll comes at once. The pause of 500 ms follows each poll, so a slow request
    // lengthens the interval.
    for (; !ev.stop.is_set(); ev.stop.wait_for(std::chrono::milliseconds(500)))
        if (scan_is_requested(skv.get()))
            call(ev, TVK_EVENTS_EXTERNAL_SCAN);
    LogPrint(1, "_tvk_events_main: exit\n");
    skv.reset();
    call(ev, TVK_EVENTS_END);
    LogPrint(1, "_tvk_events_cleanup: %p: thread exit\n", &ev);
    // Released after the end callback, so a setter called from that callback still gets 1.
    ev.active.release();
}

} // namespace

std::unique_ptr<tvk_events_t> tvk_events_new() {
    auto ev = std::make_unique<tvk_events_t>();
    LogPrint(1, "tvk_events_new: %p\n", ev.get());
    return ev;
}

int tvk_events_set_callback(tvk_events_t &ev, int slot, tvk_events_t::func func) {
    if (tvk_events_busy(ev))
        return refuse(__func__);
    if (slot < 0 || slot >= int(ev.callback.size()))
        return 5;
    ev.callback[slot] = std::move(func);
    return 0;
}

int tvk_events_set_host(tvk_events_t &ev, cstr host) {
    if (tvk_events_busy(ev))
        return refuse(__func__);
    ev.host = host.str();
    return 0;
}

int tvk_events_set_proxy(tvk_events_t &ev, cstr proxy) {
    if (tvk_events_busy(ev))
        return refuse(__func__);
    ev.proxy = proxy.str();
    return 0;
}

int tvk_events_start(tvk_events_t &ev, std::shared_ptr<tvk_skv_t> skv) {
    if (!ev.active.try_take())
        return refuse(__func__);
    // Assigning an empty jthread joins the thread of an earlier run, which has already released
    // the busy flag. Only then is the stop flag cleared for the new run.
    ev.thread = {};
    ev.stop.clear();
    if (!skv) {
        skv = skv_new_req();
        skv_set_host(skv.get(), ev.host);
        skv_set_proxy(skv.get(), ev.proxy);
    }
    ev.thread = std::jthread(poll_scanner, std::ref(ev), std::move(skv));
    LogPrint(1, "tvk_events_start: %p create thread OK\n", &ev);
    return 0;
}

void tvk_events_stop(tvk_events_t &ev) {
    if (tvk_events_busy(ev))
        ev.stop.set();
    else
        LogPrint(1, "tvk_events_stop: %p: thread not active, return\n", &ev);
}

bool tvk_events_busy(const tvk_events_t &ev) {
    return ev.active.is_taken();
}

int main_events(int, char **) {
    std::printf("main_events: entry\nmain_events: to do, no test of the poller yet\nmain_events: exit\n");
    return 0;
}
