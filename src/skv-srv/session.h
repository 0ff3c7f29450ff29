// The session of the scanner protocol, and the requests that concern the device itself.
#pragma once

#include "http.h"

namespace srv {

// Whether the request may go on. When not, the reply holds the refusal and the handler writes nothing more.
// Without an id it is the request's own: what stands before the first "+" of its query.
bool skvcheck_session(http_reply &reply, const http_request &request);
bool skvcheck_session(http_reply &reply, const http_request &request, const std::string &id);

// How most requests end well, in the reply and in the trace.
void status_ok(http_reply &reply, const char *handler);

void skvopen(http_reply &reply, const http_request &request);
void skvclose(http_reply &reply, const http_request &request);
void skvinfo(http_reply &reply, const http_request &request);
void skvevents(http_reply &reply, const http_request &request);
void skvsendcmd(http_reply &reply, const http_request &request);
void skvshutdown(http_reply &reply, const http_request &request);
void ws_cgi(http_reply &reply, const http_request &request);

} // namespace srv
