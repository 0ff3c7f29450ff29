// Asks a scanner twice a second whether somebody has started a scan at the device itself. No GTK.
//
// No program polls a scanner this way; only its word in the harness exists.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "skv-client/session/skv.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <thread>

enum : int { TVK_EVENTS_START = 0, TVK_EVENTS_EXTERNAL_SCAN = 3, TVK_EVENTS_END = 4 };

// Destroying it stops its thread and waits for the request under way; so not from a callback.
struct tvk_events_t {
    using func = std::function<void(tvk_events_t &)>; // called on the poller's thread

    std::string host, proxy;
    std::array<func, 5> callback;
    ktl::stop_flag stop;
    ktl::busy_flag active;
    std::jthread thread;

    ~tvk_events_t() { stop.set(); }
};

std::unique_ptr<tvk_events_t> tvk_events_new();

// 0; 1 while it runs; 5 for a slot that does not exist.
int tvk_events_set_callback(tvk_events_t &ev, int slot, tvk_events_t::func func);
int tvk_events_set_host(tvk_events_t &ev, cstr host);
int tvk_events_set_proxy(tvk_events_t &ev, cstr proxy);
// Polls this session, or without one the host. 0; 1 while it runs.
int tvk_events_start(tvk_events_t &ev, std::shared_ptr<tvk_skv_t> skv = nullptr);
// Does not wait.
void tvk_events_stop(tvk_events_t &ev);
bool tvk_events_busy(const tvk_events_t &ev);

// The harness's word "events", which only prints that it has nothing to show.
int main_events(int argc, char **argv);
