/*
 * Names the running program's directory to ImageMagick through the environment, or changes nothing
 * if it cannot be found.
 */
#include "image/magick_limits.h"

#include <cstdlib>
#include <filesystem>

void ktl::use_own_magick_limits() {
    std::error_code error;
    std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
    // The 0 keeps a value that is already set.
    if (!error)
        ::setenv("MAGICK_CONFIGURE_PATH", program.parent_path().c_str(), 0);
}
