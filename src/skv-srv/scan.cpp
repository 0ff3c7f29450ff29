#include "scan.h"

#include "base/core/format.h"
#include "base/text/min_lex.h"
#include "image/tvk_img_check.h"
#include "image_prepare.h"
#include "session.h"
#include "state.h"
#include "trace.h"

#include <algorithm>
#include <climits>
#include <thread>

namespace srv {

namespace {

void pause(std::int64_t seconds) {
    if (seconds <= 0)
        return;
    trace("  pause %ld", seconds);
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    trace("  pause ready");
}

// What the fixed files of the current step of the automatic page splitting have in their names; null when
// the simulated scanner has no image.
const char *split_part(const service_state &state) {
    static constexpr const char *parts[] = {"",           nullptr,       nullptr,      "-auto-front",
                                            "-auto-left", "-auto-right", "-auto-back", nullptr};
    return parts[state.splitt_auto_test];
}

struct fixed_file {
    std::string path;
    const char *type;
};

fixed_file front_file(const char *part, const std::string &fileformat, bool preview) {
    std::string path = std::string(preview ? "./preview" : "./image") + part;
    if (fileformat == "pdf")
        return {path + ".pdf", "image/pdf"};
    if (fileformat == "tiff" && !preview)
        return {path + ".tif", "image/tiff"};
    return {path + ".jpg", "image/jpeg"};
}

std::string back_file(bool preview) {
    return preview ? "./preview.back.jpg" : "./image.back.jpg";
}

// A back image is prepared whenever there is one, everything else in image-enhancement mode.
bool sends_prepared(const service_state &state, image_side side, bool preview) {
    return side == &service_state::image_back && !preview ? state.image_back.file.size() > 1
                                                          : state.image_enhancement;
}

// The file that the next request for the image or preview gets; empty for none.
std::string next_file(const service_state &state, image_side side, bool preview) {
    if (sends_prepared(state, side, preview))
        return preview ? (state.*side).prepared_preview : (state.*side).prepared_image;
    if (side == &service_state::image_back)
        return back_file(preview);
    const char *part = split_part(state);
    return part ? front_file(part, state.settings.text.at("fileformat"), preview).path : "";
}

// Answers with the fixed file of the current step. Its path; empty for none.
std::string send_fixed(http_reply &reply, const service_state &state, const std::string &fileformat,
                       bool preview) {
    const char *part = split_part(state);
    if (!part) {
        trace("  send nothing");
        reply.not_found();
        return "";
    }
    trace("  send image%s", part);
    fixed_file file = front_file(part, fileformat, preview);
    reply.file(file.path, file.type);
    return file.path;
}

void send_front(http_reply &reply, const http_request &request, bool preview) {
    const char *name = preview ? "skvpreview" : "skvimage";
    trace("%s entry >%s<", name, request.caller.c_str());
    if (!skvcheck_session(reply, request))
        return;
    pause(preview ? current_state().settings.set_pause_before_preview
                  : current_state().settings.set_pause_before_image);
    if (sends_prepared(current_state(), &service_state::image_front, preview))
        return image_send(reply, &service_state::image_front, preview);

    state_lock state;
    std::string path = send_fixed(reply, *state, state->settings.text.at("fileformat"), preview);
    if (!path.empty())
        trace("%s%s exit >%s<", preview ? "" : "  ", name, path.c_str());
}

void send_back(http_reply &reply, const http_request &request, bool preview) {
    const char *name = preview ? "skvpreview_back" : "skvimage_back";
    trace("%s entry >%s<", name, request.caller.c_str());
    if (!skvcheck_session(reply, request))
        return;
    trace(" send %s back", preview ? "preview" : "image");
    if (sends_prepared(current_state(), &service_state::image_back, preview))
        return image_send(reply, &service_state::image_back, preview);
    reply.file(back_file(preview), "image/jpeg");
    trace("%s exit", name);
}

} // namespace

void skvscan(http_reply &reply, const http_request &request) {
    trace("skvscan entry >%s<", request.caller.c_str());
    if (!skvcheck_session(reply, request))
        return;
    std::int64_t seconds;
    {
        state_lock state;
        if (!std::exchange(state->startbutton, false) && state->session_wait) {
            trace("Status: ERROR 08: User timeout");
            reply.text("Status: ERROR 08: User timeout\r\n");
            trace("skvscan user timeout exit");
            return;
        }
        if (state->splitt_auto_test > 0 && ++state->splitt_auto_test == 8)
            state->splitt_auto_test = 2;
        if (state->session_continuous) {
            int &countdown = state->continuous_test;
            if (countdown < 2) {
                trace("  skvscan continuous==%d", countdown);
                countdown = 6;
            }
            countdown--;
            trace("  skvscan continuous--");
        }
        seconds = state->settings.set_pause_after_scan;
    }
    pause(seconds);
    status_ok(reply, "skvscan");
}

void skvcheck(http_reply &reply, const http_request &request) {
    trace("skvcheck entry >%s<", request.caller.c_str());
    std::vector<std::string> pieces = min_lex_split_str_by_sep(request.query, '+');
    if (!skvcheck_session(reply, request)) {
        trace("skvcheck error exit");
        return;
    }
    std::string asked = pieces.size() > 1 ? pieces[1] : "";
    image_side side = asked.ends_with("-back") ? &service_state::image_back : &service_state::image_front;
    auto files = lock_prepared_files();
    if (const service_state state = current_state();
        sends_prepared(state, side, state.session_only_preview) && !refresh_prepared_files(reply, side))
        return;

    const service_state state = current_state(); // with what was just prepared
    if (state.session_continuous && state.continuous_test == 1) {
        trace("  Status: ERROR 33 continuous test");
        reply.text("Status: ERROR 33: NO image available\r\n");
    } else if (state.splitt_auto_test == 2 || state.splitt_auto_test == 7) {
        trace("  Status: ERROR 33");
        reply.text("Status: ERROR 33: NO image available\r\n");
    } else {
        int image_w, image_h, preview_w, preview_h;
        tvk_img_check_get_wh(next_file(state, side, state.session_only_preview), image_w, image_h);
        if (!tvk_img_check_get_wh(next_file(state, side, true), preview_w, preview_h)) {
            auto scale = int(std::clamp<std::int64_t>(state.settings.set_preview_scale, 1, INT_MAX));
            preview_w = image_w / scale;
            preview_h = image_h / scale;
        }
        reply.text(ktl::format("preview_w: %d\r\npreview_h: %d\r\nimage_w: %d\r\nimage_h: %d\r\n", preview_w,
                               preview_h, image_w, image_h));
        if (asked == "document")
            reply.text("document: Yes\r\n");
        trace("  Status OK");
        reply.text("Status: OK\r\n");
    }
    trace("skvcheck exit");
}

void skvpreview(http_reply &reply, const http_request &request) {
    send_front(reply, request, true);
}

void skvimage(http_reply &reply, const http_request &request) {
    send_front(reply, request, false);
}

void skvpreview_back(http_reply &reply, const http_request &request) {
    send_back(reply, request, true);
}

void skvimage_back(http_reply &reply, const http_request &request) {
    send_back(reply, request, false);
}

void testcache(http_reply &reply, const http_request &) {
    trace("testquery entry");
    state_lock state;
    std::string path = send_fixed(reply, *state, "jpeg", false);
    if (++state->splitt_auto_test > 6)
        state->splitt_auto_test = 3;
    trace("Send >%s<\r", path.c_str());
}

} // namespace srv
