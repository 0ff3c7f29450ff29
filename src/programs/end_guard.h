// Ends a program that nobody at its windows can or will end.
//
// When the session ends, nobody is there to answer a question. And a thread that looks at a share whose
// server does not answer is held by the system, maybe for good: when it is the one that owns the windows,
// nobody can leave the program any more.
#pragma once

#include <atomic>
#include <functional>
#include <gdk/gdk.h>
#include <thread>

namespace ktl {

class end_guard {
public:
    // From the main thread, with the display open.
    // - SIGTERM, SIGHUP and the end of the display call `leave` from the main loop, once. It has two minutes.
    // - When the main thread has hung for some seconds and somebody wants the program to end, in one of these
    //   ways, by its command or by the close button, the settings are saved, what others wait for is let go,
    //   and the program ends.
    explicit end_guard(std::function<void()> leave);
    ~end_guard();

private:
    static GdkFilterReturn note_close_request(GdkXEvent *event, GdkEvent *, gpointer self);
    void watch(const std::function<void()> &leave);

    std::atomic<bool> answers_close_request_ = false; // the main thread, which may hang before it has
    std::atomic<bool> stopped_ = false;
    std::jthread thread_;
};

} // namespace ktl
