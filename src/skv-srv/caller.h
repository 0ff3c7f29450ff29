// Who may send what. A refused request changes nothing; its reply holds the refusal.
#pragma once

#include "http.h"

namespace srv {

inline constexpr const char *invalid_host = "Status: ERROR 0: Invalid Host, only localhost allowed\r\n";

// Requests that any program of this machine may send, with or without a session.
bool check_local_caller(http_reply &reply, const http_request &request);
// The same for requests that change or end the service: a web page open in the operator's browser, which is a
// local caller too, may not send them. The service's own page may.
bool check_local_program(http_reply &reply, const http_request &request);
// The same for requests that name programs and files: other accounts of this machine would use them with the
// rights of the service.
bool check_own_account(http_reply &reply, const http_request &request);

} // namespace srv
