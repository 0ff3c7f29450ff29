// A program of the suite that runs beside the test, whose windows the test sees from outside.
#pragma once

#include "test-support/run_tool.h"

#include <future>
#include <gdk/gdk.h>
#include <iterator>
#include <sstream>

// Its header brings the macros of Xlib, which collide with the names of GoogleTest.
extern "C" unsigned long gdk_x11_get_xatom_by_name(const char *name);

namespace ktl::test {

class running_program {
public:
    // In `folder`, with this process's display and home, and these "NAME=value".
    running_program(const std::string &folder, std::vector<std::string> args,
                    const std::vector<std::string> &variables = {}) {
        args[0] = KTL_BIN_DIR "/" + args[0];
        args.insert(args.begin(), {"env", "-C", folder, "G_DEBUG=fatal-warnings"});
        end_ = std::async(std::launch::async, [this, args, variables] {
            tool_result result;
            result.status = run_child(
                                args, [&](std::string_view bytes, child_stream) { result.output += bytes; },
                                &stop_, variables)
                                .status;
            return result;
        });
    }
    ~running_program() { stop_.set(); }

    bool has_ended() const { return end_.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }
    // Ends it first, if it has to.
    tool_result result() {
        stop_.set();
        return end_.get();
    }

private:
    stop_flag stop_;
    std::future<tool_result> end_;
};

// The windows on the screen whose title matches the regular expression.
inline std::vector<GdkNativeWindow> windows_titled(const std::string &title) {
    std::istringstream ids(run_tool({"/usr/bin/xdotool", "search", "--onlyvisible", "--name", title}).output);
    return {std::istream_iterator<GdkNativeWindow>(ids), {}};
}

// As a window manager does for its close button.
inline void ask_to_close(GdkNativeWindow window) {
    GdkEvent event{.client = {.type = GDK_CLIENT_EVENT,
                              .message_type = gdk_atom_intern("WM_PROTOCOLS", FALSE),
                              .data_format = 32}};
    event.client.data.l[0] = long(gdk_x11_get_xatom_by_name("WM_DELETE_WINDOW"));
    gdk_event_send_client_message(&event, window);
}

} // namespace ktl::test
