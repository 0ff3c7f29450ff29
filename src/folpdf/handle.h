// The errors of this library, all of group 1.
#pragma once

#include "base/core/except.h"

#include <source_location>

enum : unsigned long { FOLPDF_ERR_GROUP = 1, FOLPDF_ERR_USAGE = 1000, FOLPDF_ERR_HANDLE = 1001 };

namespace ktl {

// Throws when an operation was called without its record.
inline void check_handle(const void *handle, const char *operation,
                         std::source_location at = std::source_location::current()) {
    if (!handle)
        except_throwf(FOLPDF_ERR_GROUP, FOLPDF_ERR_HANDLE, "in %s() (%s %d)", operation, at.file_name(),
                      static_cast<int>(at.line()));
}

} // namespace ktl
