// The remote-control bridge, and the pages for people who open the service's address in a browser.
#pragma once

#include "http.h"

namespace srv {

// Hand an end signal or a script request to the main program, through its remote-control program.
void ktl_signal(http_reply &reply, const http_request &request);
void ktl_remote(http_reply &reply, const http_request &request);

// Shows the request's form on the console.
void testquery(http_reply &reply, const http_request &request);
// Answers every path that nobody else takes.
void index(http_reply &reply, const http_request &request);

} // namespace srv
