#include "options.h"

#include "base/text/min_lex.h"
#include "caller.h"
#include "image_prepare.h"
#include "pages.h"
#include "session.h"
#include "state.h"
#include "trace.h"

namespace srv {

namespace {

void srv_set_image(service_state &state, const std::string &file, image_side side) {
    captured_image &image = state.*side;
    image.file = file;
    image.changes++;
}

// False for an unknown option.
bool set_option(service_state &state, const std::string &key, const std::string &value) {
    if (key == "sessionCheck") {
        state.session_check = true;
        trace("  session check aktiv");
    } else if (key == "imageEnhancement") {
        state.image_enhancement = true;
        trace("  image enhancement aktiv");
    } else if (key == "pathImageMagickExe") {
        state.image_magick_exe = value;
        trace("  path image magick >%s<", value.c_str());
    } else if (key == "pathJobTemp") {
        state.path_job_tmp = value;
        state.image_front.prepare_anew();
        state.image_back.prepare_anew();
        trace("  path job tmp      >%s<", value.c_str());
    } else if (key == "imageFront") {
        state.image_enhancement = true;
        srv_set_image(state, value, &service_state::image_front);
        trace("  image front       >%s<", value.c_str());
    } else if (key == "imageBack") {
        srv_set_image(state, value, &service_state::image_back);
        trace("  image back        >%s<", value.c_str());
    } else {
        return false;
    }
    return true;
}

} // namespace

void srv_chopt(http_reply &reply, const http_request &request) {
    trace("srv_chopt entry >%s<", request.caller.c_str());
    if (!check_own_account(reply, request))
        return;
    state_lock state;
    if (state->no_image_enhancement)
        return;
    for (const std::string &piece : min_lex_split_str_by_sep(request.query, '&')) {
        std::size_t equals = piece.find('=');
        std::string key = piece.substr(0, equals);
        std::string value = equals == std::string::npos ? "" : percent_decode(piece.substr(equals + 1));
        if (!set_option(*state, key, value)) {
            reply.text("Status: ERROR\r\n");
            trace("  Status ERROR");
            trace("srv_chopt exit >%s<>%s<", piece.c_str(), key.c_str());
            return;
        }
    }
    status_ok(reply, "srv_chopt");
}

void srv_reset(http_reply &reply, const http_request &request) {
    trace("srv_reset entry >%s<", request.caller.c_str());
    if (!check_local_program(reply, request))
        return;
    for (const std::string &word : min_lex_split_str_by_sep(request.query, '&')) {
        reply.body += "Reset settings. " + word + "\r\n";
        if (word == "settings") {
            reply.body += "Reset settings.\r\n";
            reset_settings();
        }
    }
    reply.body += "Status: OK\r\n";
    trace("  Status OK");
}

void scanner_reset(http_reply &reply, const http_request &request) {
    if (request.query == "settings") {
        if (!check_local_program(reply, request))
            return;
        reset_settings();
    }
    index(reply, request);
}

} // namespace srv
