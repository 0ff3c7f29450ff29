// Virtual rescan: captured images, worked on by the outside image program as the settings ask for.
#pragma once

#include "http.h"
#include "state.h"

#include <mutex>

namespace srv {

// The front or the back image of the state.
using image_side = captured_image service_state::*;

// Held while prepared files are made, looked at or opened.
std::unique_lock<std::mutex> lock_prepared_files();

// Makes the prepared files of a side anew when its settings changed since the last time; needs the lock
// above. On failure the reply holds the error, and the next request tries again.
bool refresh_prepared_files(http_reply &reply, image_side side);

// Answers with the prepared image or preview.
void image_send(http_reply &reply, image_side side, bool preview);

} // namespace srv
