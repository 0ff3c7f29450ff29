#include "end_guard.h"

#include "lost_display.h"

#include "base/core/log.h"
#include "base/process/aside.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/toolkit/main_thread.h"

#include <csignal>
#include <fstream>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace ktl {

namespace {

// Longer than the program itself waits for a thread.
constexpr int seconds_of_a_hang = 8;
// Time for the pages that are being changed. Without a screen nobody sees a program that does not end.
constexpr int seconds_after_session = 120;

std::atomic<bool> session_ends = false;
const int wake_up = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK); // of the watching thread, also by a signal

void wake_thread() {
    const int error = errno;
    ::eventfd_write(wake_up, 1);
    errno = error;
}

void end_session() {
    session_ends = true;
    wake_thread();
}

int save_settings() {
    const int error = ktl_env_cfg_write(nullptr);
    if (session_ends) // that is no crash
        LogClose();
    return error;
}

[[noreturn]] void save_and_end() {
    is_done(run_aside(save_settings), std::chrono::seconds(2));
    end_at_once();
}

// GTK can close what is open without a screen, but not open it.
void lose_display() {
    end_session();
    if (gtk_main_level() == 0)
        save_and_end();
}

void take_signals() {
    struct sigaction ends {
    }, before{};
    ends.sa_handler = [](int) { end_session(); };
    ends.sa_flags = SA_RESTART;
    for (int signal : {SIGTERM, SIGHUP})
        if (::sigaction(signal, nullptr, &before) == 0 && before.sa_handler != SIG_IGN) // as nohup asks
            ::sigaction(signal, &ends, nullptr);
}

// The call of the system that the main thread is in, with its arguments. Empty while it works, and while it
// waits for events.
std::string call_of_main_thread() {
    std::ifstream file("/proc/self/task/" + std::to_string(::getpid()) + "/syscall");
    std::string call;
    std::getline(file, call);
    return std::atoi(call.c_str()) == SYS_poll || !std::isdigit(call[0]) ? "" : call;
}

Bool is_close_request(Display *, XEvent *event, XPointer) {
    return event->type == ClientMessage
           && Atom(event->xclient.data.l[0]) == gdk_x11_get_xatom_by_name("WM_DELETE_WINDOW");
}

// Among the events that the main thread has not read.
bool is_asked_to_close() {
    XEvent event;
    return XCheckIfEvent(GDK_DISPLAY_XDISPLAY(gdk_display_get_default()), &event, is_close_request, nullptr);
}

} // namespace

end_guard::end_guard(std::function<void()> leave)
    : thread_([this, leave = std::move(leave)] { watch(leave); }) {
    take_signals();
    survive_display(lose_display);
    gdk_window_add_filter(nullptr, note_close_request, this);
}

end_guard::~end_guard() {
    gdk_window_remove_filter(nullptr, note_close_request, this);
    stopped_ = true;
    wake_thread();
}

GdkFilterReturn end_guard::note_close_request(GdkXEvent *event, GdkEvent *, gpointer self) {
    if (is_close_request(nullptr, static_cast<XEvent *>(event), nullptr))
        static_cast<end_guard *>(self)->answers_close_request_ = true;
    return GDK_FILTER_CONTINUE;
}

void end_guard::watch(const std::function<void()> &leave) {
    std::string last_call;
    bool is_told = false;
    for (int seconds = 0, after_session = 0; !stopped_;) {
        pollfd waking{wake_up, POLLIN, 0};
        if (::poll(&waking, 1, 1000) > 0) {
            eventfd_t count;
            ::eventfd_read(wake_up, &count);
            if (session_ends && !std::exchange(is_told, true))
                post_to_main_thread(leave);
            continue;
        }
        const std::string call = call_of_main_thread();
        const bool hangs = !call.empty() && call == last_call;
        seconds = hangs ? seconds + 1 : 0;
        last_call = call;
        if (call.empty()) // it has been answered, if only by a question
            answers_close_request_ = false;
        after_session += session_ends;
        if (after_session >= seconds_after_session
            || (seconds >= seconds_of_a_hang
                && (global_prop.ktl_exit || global_prop.exit_confirmed || session_ends
                    || answers_close_request_ || is_asked_to_close())))
            save_and_end();
    }
}

} // namespace ktl
