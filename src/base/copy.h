// Copies of files. A destination holds the whole copy or what it held before.
#pragma once

#include "base/cstr.h"

#include <string_view>

enum : int { COPY_APPEND = 1, COPY_KEEP_EXISTING = 2 };

// 0; -1 when a file cannot be opened, or a file would be appended to itself; 1 when reading or writing fails.
[[nodiscard]] int tvk_copy_file(cstr src, cstr dst, int flags);
// 0, or 1.
[[nodiscard]] int tvk_copy_mem_to_file(std::string_view data, cstr path, int flags);

namespace ktl {

// Copies everything from the current place of `in` to that of `out`, in the kernel where it can.
[[nodiscard]] bool copy_fd(int in, int out);

} // namespace ktl
