// Requests that change the service itself: its options, and a reset of the simulated settings.
#pragma once

#include "http.h"

namespace srv {

void srv_chopt(http_reply &reply, const http_request &request);
void srv_reset(http_reply &reply, const http_request &request);
// The address under which clients reset a real scanner. Answers with the index page.
void scanner_reset(http_reply &reply, const http_request &request);

} // namespace srv
