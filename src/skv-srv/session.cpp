#include "session.h"

#include "base/core/format.h"
#include "base/text/min_lex.h"
#include "caller.h"
#include "state.h"
#include "trace.h"

#include <unistd.h>

namespace srv {

namespace {

constexpr const char *scanner_in_use = "  Status: ERROR 01: Scanner in use\r\n";

// The refusal of an id; an empty text accepts it.
std::string check_id(const std::string &id) {
    state_lock state;
    if (!state->session_check)
        return "";
    if (id == "-1") {
        trace("  skvcheck session id: wrong session id (-1)");
        return "Status: ERROR 02: Invalid Session ID\r\n";
    }
    if (id == "0" && !state->session_active) {
        trace("  check session id: OK (new)");
        return "";
    }
    auto now = std::chrono::steady_clock::now();
    auto idle = std::chrono::duration_cast<std::chrono::seconds>(now - state->session_start);
    if (idle.count() >= state->session_timeout) {
        trace("  check session id: timeout >%s<", id.c_str());
        if (id != "0") {
            state->close_session();
            return "  Status: ERROR 02: Invalid Session ID\r\n";
        }
        trace("  check isession id: timeout open ok");
        return "";
    }
    if (id == "0") {
        trace("  check session id: scanner in use(1)");
        return scanner_in_use;
    }
    if (id == state->session_id) {
        state->session_start = now;
        trace("  check session id: OK (retrigger)");
        return "";
    }
    trace("  check session id: wrong session id >%s:%s<", id.c_str(), state->session_id.c_str());
    return "  Status: ERROR 02: Invalid Session ID\r\n";
}

} // namespace

bool skvcheck_session(http_reply &reply, const http_request &request, const std::string &id) {
    std::string host = request.caller.substr(0, request.caller.find(':'));
    trace("skvcheck_session host >%s< >%s<", host.c_str(), request.user_agent.c_str());
    std::string refusal = host == "127.0.0.1" ? check_id(id) : invalid_host;
    if (refusal == scanner_in_use)
        reply.body = refusal; // the one refusal that keeps the general text type
    else if (!refusal.empty())
        reply.text(refusal);
    return refusal.empty();
}

bool skvcheck_session(http_reply &reply, const http_request &request) {
    return skvcheck_session(reply, request, request.query.substr(0, request.query.find('+')));
}

void status_ok(http_reply &reply, const char *handler) {
    reply.text("Status: OK\r\n");
    trace("  Status OK");
    trace("%s exit", handler);
}

void skvopen(http_reply &reply, const http_request &request) {
    trace("skvopen entry >%s<", request.caller.c_str());
    state_lock state; // nobody else opens a session between the check and this one
    if (!skvcheck_session(reply, request, "0")) {
        trace("skvopen error exit");
        return;
    }
    state->session_start = std::chrono::steady_clock::now();
    state->session_active = true;
    state->session_id = std::to_string(++state->session_count);
    reply.text("ID: " + state->session_id + "\r\nStatus: OK\r\n");
    trace("skvopen exit");
}

void skvclose(http_reply &reply, const http_request &request) {
    trace("skvclose entry >%s<", request.caller.c_str());
    if (!skvcheck_session(reply, request)) {
        trace("skvclose error exit");
        return;
    }
    state_lock state;
    state->close_session();
    if (int part = state->splitt_auto_test; part == 2 || part == 4 || part == 6)
        state->splitt_auto_test--; // the next session gets the same part again
    status_ok(reply, "skvclose");
}

void skvinfo(http_reply &reply, const http_request &request) {
    trace("skvinfo entry");
    state_lock state;
    reply.text(ktl::format("DeviceType: %ld\r\n"
                           "SubDeviceType: %ld\r\n"
                           "DeviceClass: %ld\r\n"
                           "FirmwareVersion: %ld.%ld\r\n"
                           "APIVersion: %ld.%ld\r\n"
                           "hostname: SIMULATION-020000000001\r\n"
                           "devicename: VirtualRescan\r\n"
                           "ip: 127.0.0.1\r\n"
                           "options: VirtualRescan\r\n",
                           state->session_device_type, state->session_sub_device_type,
                           state->session_device_class, state->session_major, state->session_minor,
                           state->session_api_major, state->session_api_minor));
    if (request.query == "document")
        reply.text("document: Yes\r\n");
    status_ok(reply, "skvinfo");
}

void skvevents(http_reply &reply, const http_request &request) {
    trace("skvevents entry");
    std::vector<std::string> pieces = min_lex_split_str_by_sep(request.query, '+');
    if (!skvcheck_session(reply, request))
        return;
    for (std::size_t i = 1; i < pieces.size(); i++)
        trace("  par >%s<", pieces[i].c_str());
    state_lock state;
    if (std::exchange(state->startbutton, false)) {
        trace("scanner:ExternalScanRequest");
        reply.text("scanner:ExternalScanRequest\r\n");
    }
    status_ok(reply, "skvevents");
}

void skvsendcmd(http_reply &reply, const http_request &request) {
    trace("skvsendcmd entry %s", request.query.c_str());
    if (!skvcheck_session(reply, request))
        return;
    status_ok(reply, "skvsendcmd");
}

void skvshutdown(http_reply &reply, const http_request &request) {
    trace("skvshutdown entry %s", request.query.c_str());
    if (!check_local_program(reply, request))
        return;
    status_ok(reply, "skvshutdown");
    trace("Wait for shutdown");
    reply.when_sent = [] {
        trace("Shutdown now");
        ::_exit(0); // requests still run in other threads: nothing is torn down under them
    };
}

void ws_cgi(http_reply &reply, const http_request &) {
    trace("ws_cgi entry");
    reply.text("Transfer: OK\r\n");
    trace("ws_cgi exit");
}

} // namespace srv
