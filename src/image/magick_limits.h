// Debian's limits for ImageMagick are too tight for large pages; the suite has its own beside its programs.
#pragma once

namespace ktl {

// For this process and its children, unless the user has named a configuration. Before other threads run.
void use_own_magick_limits();

} // namespace ktl
