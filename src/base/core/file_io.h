// Owners of descriptors and streams, and whole reads and writes.
#pragma once

#include "base/core/cstr.h"

#include <cstddef>
#include <cstdio>
#include <memory>
#include <string_view>
#include <sys/types.h>
#include <unistd.h>
#include <utility>

namespace ktl {

// Closes its descriptor when it goes; -1 means none.
class unique_fd {
public:
    explicit unique_fd(int fd = -1) : fd_(fd) {}
    unique_fd(unique_fd &&other) noexcept : fd_(other.release()) {}
    unique_fd &operator=(unique_fd &&other) noexcept {
        reset(other.release());
        return *this;
    }
    ~unique_fd() { reset(); }

    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }
    int release() { return std::exchange(fd_, -1); }
    void reset(int fd = -1) {
        if (fd_ >= 0)
            ::close(fd_);
        fd_ = fd;
    }

private:
    int fd_;
};

struct file_closer {
    void operator()(std::FILE *file) const { std::fclose(file); }
};
// A stream for reading. A written file is closed by hand, since closing can fail.
using unique_file = std::unique_ptr<std::FILE, file_closer>;

// Reads until `size` bytes are there or the input ends. The number read, or -1 with errno set.
ssize_t read_all(int fd, void *data, std::size_t size);
// Writes everything; false with errno set when that fails.
[[nodiscard]] bool write_all(int fd, const void *data, std::size_t size);
[[nodiscard]] bool write_all(int fd, std::string_view bytes);

// The same at a fixed offset; the file position stays.
ssize_t read_all_at(int fd, void *data, std::size_t size, off_t offset);
[[nodiscard]] bool write_all_at(int fd, const void *data, std::size_t size, off_t offset);

// Whether the path still names the opened file. Someone may have replaced or removed it.
bool is_still_at(int fd, cstr path);

// Brings the contents of an open file to disk. Some file systems cannot be asked to; then it counts as done.
// False with errno set when they may not be there.
[[nodiscard]] bool sync_file(int fd);
// Brings the folder that holds `path` to disk: a new or renamed file is there after a power loss only then.
void sync_folder(cstr path);

// Waits for an exclusive lock on a folder, which lasts as long as the result. None where folders cannot be
// locked.
[[nodiscard]] unique_fd lock_folder(cstr folder);

} // namespace ktl
