// Copies and moves of files. A destination holds the whole copy or what it held before.
#pragma once

#include "base/core/cstr.h"

#include <string_view>
#include <sys/types.h>

enum : int {
    COPY_APPEND = 1,
    COPY_KEEP_EXISTING = 2,
    COPY_SHARED = 4, // for all accounts: 0664 less the umask, where other copies get own_file_mode()
    COPY_LAZY = 8,   // the system writes it to disk in its own time, so a power cut soon after may lose it
    COPY_SECRET = 16 // for this account only, whatever else holds
};

// 0; -1 when a file cannot be opened, or a file would be appended to itself; 1 when reading or writing fails.
// errno then tells why.
[[nodiscard]] int tvk_copy_file(cstr src, cstr dst, int flags);
// 0, or 1.
[[nodiscard]] int tvk_copy_mem_to_file(std::string_view data, cstr path, int flags);
// Renames over `dst`. Across file systems a file is copied, with its permissions and times, and removed when
// the copy is on disk. 0; or -1 with errno set and a log line, and `src` is still there.
[[nodiscard]] int tvk_move_file(cstr src, cstr dst);

namespace ktl {

// Copies everything from the current place of `in` to that of `out`, in the kernel where it can.
[[nodiscard]] bool copy_fd(int in, int out);
// The same for `size` bytes from `offset` on; the place of `in` stays. False also when it ends before.
[[nodiscard]] bool copy_fd_range(int in, off_t offset, off_t size, int out);

} // namespace ktl
