#include "end_guard.h"

#include "base/process/aside.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"

#include <cstdint>
#include <cstring>
#include <fstream>
#include <gdk/gdkx.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace ktl {

namespace {

// Longer than the program itself waits for a thread.
constexpr int seconds_of_a_hang = 8;

// The call of the system that the main thread is in, with its arguments. Empty while it works, and while it
// waits for events.
std::string call_of_main_thread() {
    std::ifstream file("/proc/self/task/" + std::to_string(::getpid()) + "/syscall");
    std::string call;
    std::getline(file, call);
    return std::atoi(call.c_str()) == SYS_poll || !std::isdigit(call[0]) ? "" : call;
}

// Among the events that the main thread has not read: the window manager's request to close a window. True
// also when the screen has ended the connection.
bool is_asked_to_close(int display, std::uint32_t protocols, std::uint32_t close_request) {
    static char unread[1 << 16];
    const ssize_t size = ::recv(display, unread, sizeof unread, MSG_PEEK | MSG_DONTWAIT);
    for (ssize_t place = 0; place + 32 <= size; place += 4) {
        std::uint32_t words[4];
        std::memcpy(words, unread + place, sizeof words);
        if ((unread[place] & 0x7f) == ClientMessage && words[2] == protocols && words[3] == close_request)
            return true;
    }
    return size == 0;
}

} // namespace

end_guard::end_guard()
    : thread_([this, display = ConnectionNumber(GDK_DISPLAY_XDISPLAY(gdk_display_get_default())),
               protocols = gdk_x11_get_xatom_by_name("WM_PROTOCOLS"),
               close_request = gdk_x11_get_xatom_by_name("WM_DELETE_WINDOW")] {
          watch(display, protocols, close_request);
      }) {
    gdk_window_add_filter(nullptr, note_close_request, this);
}

end_guard::~end_guard() {
    gdk_window_remove_filter(nullptr, note_close_request, this);
    stop_.set();
}

GdkFilterReturn end_guard::note_close_request(GdkXEvent *event, GdkEvent *, gpointer self) {
    const XEvent &x_event = *static_cast<XEvent *>(event);
    if (x_event.type == ClientMessage
        && Atom(x_event.xclient.data.l[0]) == gdk_x11_get_xatom_by_name("WM_DELETE_WINDOW"))
        static_cast<end_guard *>(self)->answers_close_request_ = true;
    return GDK_FILTER_CONTINUE;
}

void end_guard::watch(int display, unsigned long protocols, unsigned long close_request) {
    std::string last_call;
    for (int seconds = 0; !stop_.wait_for(std::chrono::seconds(1));) {
        const std::string call = call_of_main_thread();
        const bool hangs = !call.empty() && call == last_call;
        seconds = hangs ? seconds + 1 : 0;
        last_call = call;
        if (call.empty()) // it has been answered, if only by a question
            answers_close_request_ = false;
        if (seconds < seconds_of_a_hang
            || !(global_prop.ktl_exit || global_prop.exit_confirmed || answers_close_request_
                 || is_asked_to_close(display, std::uint32_t(protocols), std::uint32_t(close_request))))
            continue;
        is_done(run_aside([] { return ktl_env_cfg_write(nullptr); }), std::chrono::seconds(2));
        end_at_once();
    }
}

} // namespace ktl
