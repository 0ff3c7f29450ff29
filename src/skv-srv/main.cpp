// The simulated scanner: answers the scanner protocol on the local machine, from fixed files or by working on
// captured images once more.
#include "command_line.h"
#include "console.h"
#include "http.h"
#include "image/magick_limits.h"
#include "options.h"
#include "pages.h"
#include "scan.h"
#include "session.h"
#include "settings.h"
#include "state.h"
#include "trace.h"

#include <csignal>
#include <cstdio>
#include <map>
#include <thread>
#include <unistd.h>

using namespace srv;

namespace {

void print_configuration(const service_state &state) {
    auto word = [](bool flag) { return flag ? "true" : "false"; };
    trace("Start SKV Virtual Rescan Software Device . V 0.6 2020-05-15");
    trace("libmicrohttpd        = \"%s\"", http_library_version());
    trace("port                 = \"%s\"", state.port.c_str());
    trace("par_file             = \"%s\"", state.session_par_file.c_str());
    trace("firmware             = %ld.%ld", state.session_major, state.session_minor);
    trace("api                  = %ld.%ld", state.session_api_major, state.session_api_minor);
    trace("device_typ           = %ld", state.session_device_type);
    trace("device_class         = %ld", state.session_device_class);
    trace("device_sub           = %ld", state.session_sub_device_type);
    trace("timeout              = %ld", state.session_timeout);
    trace("check                = %s", word(state.session_check));
    trace("dpi_mode             = %s", word(state.session_dpi_mode));
    trace("only_preview         = %s", word(state.session_only_preview));
    trace("old_crop_deskew      = %s", word(state.session_old_crop));
    trace("image_file_front     = %s", state.image_front.file.c_str());
    trace("image_file_back      = %s", state.image_back.file.c_str());
    trace("image_magick_exe     = %s", state.image_magick_exe.c_str());
    trace("image_enhancement    = %s", word(state.image_enhancement));
    trace("no_image_enhancement = %s", word(state.no_image_enhancement));
    trace("OS                = linux");
}

void route(http_reply &reply, const http_request &request) {
    static const bool only_preview = current_state().session_only_preview;
    static const std::map<std::string, http_handler> routes = {
        {"/cgi/scan", skvscan},
        {"/cgi/check", skvcheck},
        {"/cgi/preview", skvpreview},
        {"/cgi/preview-back", skvpreview_back},
        {"/cgi/image", only_preview ? skvpreview : skvimage},
        {"/cgi/image-back", only_preview ? skvpreview_back : skvimage_back},
        {"/cgi/set", skvset},
        {"/cgi/set-back", skvset_back},
        {"/cgi/get", skvget},
        {"/cgi/get-back", skvget_back},
        {"/cgi/skvopen", skvopen},
        {"/cgi/skvclose", skvclose},
        {"/cgi/skvinfo", skvinfo},
        {"/cgi/events", skvevents},
        {"/cgi/sendcmd", skvsendcmd},
        {"/cgi/shutdown", skvshutdown},
        {"/cgi/ws.cgi", ws_cgi},
        {"/cgi/testcache", testcache},
        {"/cgi/testquery", testquery},
        {"/ktl", ktl_signal},
        {"/ktl-signal", ktl_signal},
        {"/ktl-remote", ktl_remote},
        {"/cgi/srv-chopt", srv_chopt},
        {"/cgi/reset", srv_reset},
        {"/cgi/reset.cgi", scanner_reset},
    };
    auto found = routes.find(request.path);
    (found == routes.end() ? srv::index : found->second)(reply, request);
}

} // namespace

int main(int argc, char **argv) {
    ktl::use_own_magick_limits();
    service_state start;
    if (!parse_command_line({argv + 1, argv + argc}, start))
        return 2;
    start.image_front.prepare_anew();
    start.image_back.prepare_anew();
    {
        state_lock state;
        *state = start;
    }

    std::signal(SIGPIPE, SIG_IGN); // a client or a reader of the trace lines may go at any time
    // What the image library prints would wait for a reader that has stopped; trace() does not.
    stdout = std::fopen("/dev/null", "we");

    // Callers are queued before "start server" is told, and served after it.
    std::string error;
    std::vector<ktl::unique_fd> sockets = http_listen(start.port, error);
    print_configuration(start);
    trace("start server");
    if (!start.image_enhancement)
        std::thread(keystroke_thread).detach();
    if (sockets.empty() || !http_serve(std::move(sockets), route, unsigned(start.idle_timeout))) {
        trace_error("ListenAndServe: %s", error.empty() ? "no threads" : error.c_str());
        ::_exit(1);
    }
    for (;;)
        ::pause();
}
