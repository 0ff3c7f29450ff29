#include "pages.h"

#include "base/process/child.h"
#include "base/text/meta_data.h"
#include "caller.h"
#include "session.h"
#include "state.h"
#include "trace.h"

#include <algorithm>
#include <map>

namespace srv {

namespace {

void ktl_signal_remote(http_reply &reply, const http_request &request, const std::string &kind) {
    trace("ktl-signal entry >%s<>%s<", request.caller.c_str(), request.query.c_str());
    trace("path %s", request.path.c_str());
    trace("%s", request.query.c_str());
    if (!check_local_caller(reply, request))
        return;
    std::string statement = "http " + kind + request.query;
    trace("send to ktl >%s<", statement.c_str());
    std::string output;
    ktl::child_result result = ktl::run_child({"ktl-remote.exe", "send-to-ktl", statement},
                                              [&](std::string_view bytes, ktl::child_stream from) {
                                                  if (from == ktl::child_stream::output)
                                                      output += bytes;
                                              });
    trace("Result:%s", output.c_str());
    reply.text("Result: " + output + "\r\n\n");
    reply.text(result.ok() ? "Status: OK\r\n" : "Status: ERROR\r\n");
    trace(result.ok() ? "  Status OK" : "  Status ERROR");
    trace("ktl-signal exit");
}

void trace_form(const http_request &request) {
    std::map<std::string, std::string> values;
    for (const std::string &form : {request.form, request.query})
        for (const auto &[key, value] : parse_form(form))
            values[key] += value;
    trace("path %s", request.path.c_str());
    trace("scheme http");
    trace("%s", values.contains("url_long") ? values["url_long"].c_str() : "");
    for (const auto &[key, value] : values) {
        trace("key: %s", key.c_str());
        trace("val: %s", value.c_str());
    }
}

} // namespace

void ktl_signal(http_reply &reply, const http_request &request) {
    ktl_signal_remote(reply, request, "end-signal ");
}

void ktl_remote(http_reply &reply, const http_request &request) {
    ktl_signal_remote(reply, request, "script-remote ");
}

void testquery(http_reply &reply, const http_request &request) {
    trace("testquery entry");
    trace_form(request);
    status_ok(reply, "testquery");
}

void index(http_reply &reply, const http_request &request) {
    trace("index page entry");
    trace_form(request);
    trace("Skarvel Virtual Rescan Software Device\r");
    std::string address = request.caller;
    std::ranges::replace(address, ':', ' ');
    std::string port = current_state().port;
    reply.content_type = "text/html";
    reply.body = "Skarvel Virtual Rescan Software Device<br>UserAgent >"
                 + meta_data_xml_escape(request.user_agent) + "<<br>Address:  >[" + address
                 + "]<<br><br><br><a href=\"http://127.0.0.1" + port.substr(port.rfind(':'))
                 + "/cgi/shutdown\">Shutdown";
    trace("index page exit");
}

} // namespace srv
