// The program that shows single images.
#pragma once

#include "base/core/cstr.h"

namespace ktl {

// Starts the configured command for a file, or the suite's own viewer where that is not installed. False
// without a command, and when neither starts.
bool open_in_image_viewer(cstr command, cstr file);

} // namespace ktl
