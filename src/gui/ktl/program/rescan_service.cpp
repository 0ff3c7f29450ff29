#include "gui/ktl/program/rescan_service.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/process/child.h"
#include "common/global_prop.h"
#include "skv-client/session/skv.h"

#include <unistd.h>

using namespace std::chrono_literals;

namespace ktl {

namespace {

void run_and_log(const std::vector<std::string> &args, const stop_flag &stop) {
    std::string pending[2];
    auto log = [&](int stream, std::size_t length) {
        LogPrint(1, "skv_srv_start: skv-srv%s: >%s<\n", stream ? "-err" : "",
                 pending[stream].substr(0, length).c_str());
        pending[stream].erase(0, length);
    };
    auto take = [&](std::string_view bytes, child_stream from) {
        const int stream = from == child_stream::error;
        pending[stream] += bytes;
        for (std::size_t end; (end = pending[stream].find('\n')) != std::string::npos;)
            log(stream, end + 1);
    };
    run_child(args, take, &stop);
    for (int stream : {0, 1})
        if (!pending[stream].empty())
            log(stream, std::string::npos);
    LogPrint(1, "skv_srv_start: skv-srv hangup\n");
}

// Whatever comes of it: the service may not listen yet, or no longer.
void in_session(int port, const std::function<void(tvk_skv_t *)> &request) {
    const auto session = skv_new_req();
    skv_set_host(session.get(), format("127.0.0.1:%d", port));
    session->reply_limit = 2s;
    skv_open(session.get());
    request(session.get());
    skv_close(session.get());
}

} // namespace

int rescan_service::start(cstr exe, int port, cstr magick_exe) {
    if (!global_prop.old_vr)
        return LogPrint(1, "skv_srv_start: skv_srv_start: No old_vr mode, not started\n");
    LogPrint(1, "skv_srv_start: skv_srv_start: Start skv-srv\n");
    if (tvk_access(exe, X_OK) != 0) {
        LogPrint(1, "skv_srv_start: Start Failed skv-srv\n");
        return 1;
    }
    if (!running_.try_take())
        return 0;
    port_ = port;
    stop_.clear();
    const std::vector<std::string> args = {
        exe.str(), "-port", format(":%d", port), "-image_magick_exe", magick_exe.str(), "-image_enhancement",
        "true"};
    watcher_ = std::jthread([this, args] {
        run_and_log(args, stop_);
        running_.release();
    });
    LogPrint(1, "skv_srv_start: skv_srv_start: Start Send to skv-srv\n");
    in_session(port, [&](tvk_skv_t *session) {
        skv_srv_chopt_fmt(session, {{"pathImageMagickExe", magick_exe.str()}, {"imageEnhancement", ""}});
    });
    return LogPrint(1, "skv_srv_start: Start Ready skv-srv\n");
}

void rescan_service::stop() {
    if (is_running()) {
        in_session(port_, skv_shutdown);
        running_.wait_free(1s);
    }
    stop_.set();
    watcher_ = {};
}

} // namespace ktl
