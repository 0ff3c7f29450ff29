// Ends a program whose main thread hangs.
//
// A thread that looks at a share whose server does not answer is held by the system, maybe for good. When it
// is the one that owns the windows, nobody can leave the program any more.
#pragma once

#include "base/core/flags.h"

#include <atomic>
#include <gdk/gdk.h>
#include <thread>

namespace ktl {

class end_guard {
public:
    // From the main thread, with the display open. Once that thread has hung for some seconds and somebody
    // wants the program to end, by its command or by the close button, the settings are saved, what others
    // wait for is let go, and the program ends.
    end_guard();
    ~end_guard();

private:
    static GdkFilterReturn note_close_request(GdkXEvent *event, GdkEvent *, gpointer self);
    void watch(int display, unsigned long protocols, unsigned long close_request);

    std::atomic<bool> answers_close_request_ = false; // the main thread, which may hang before it has
    stop_flag stop_;
    std::jthread thread_;
};

} // namespace ktl
