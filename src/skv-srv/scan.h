// Scans, and the images that they deliver: fixed files of the working folder, or prepared images.
#pragma once

#include "http.h"

namespace srv {

void skvscan(http_reply &reply, const http_request &request);
void skvcheck(http_reply &reply, const http_request &request);
void skvpreview(http_reply &reply, const http_request &request);
void skvimage(http_reply &reply, const http_request &request);
void skvpreview_back(http_reply &reply, const http_request &request);
void skvimage_back(http_reply &reply, const http_request &request);

// Delivers the fixed images of the automatic page splitting one after the other, without scans.
void testcache(http_reply &reply, const http_request &request);

} // namespace srv
