#include "base/core/file_io.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

namespace ktl {

namespace {

// Calls `step(done)` until `size` bytes are through, the step gives 0, or it fails.
template <typename Step>
ssize_t repeat(std::size_t size, Step step) {
    std::size_t done = 0;
    while (done < size) {
        ssize_t count = step(done);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return -1;
        if (count == 0)
            break;
        done += std::size_t(count);
    }
    return ssize_t(done);
}

bool all_written(ssize_t written, std::size_t size) {
    if (written >= 0 && std::size_t(written) < size)
        errno = ENOSPC; // a write that takes nothing and names no reason
    return written == ssize_t(size);
}

} // namespace

ssize_t read_all(int fd, void *data, std::size_t size) {
    return repeat(
        size, [&](std::size_t done) { return ::read(fd, static_cast<char *>(data) + done, size - done); });
}

bool write_all(int fd, const void *data, std::size_t size) {
    return all_written(repeat(size,
                              [&](std::size_t done) {
                                  return ::write(fd, static_cast<const char *>(data) + done, size - done);
                              }),
                       size);
}

bool write_all(int fd, std::string_view bytes) {
    return write_all(fd, bytes.data(), bytes.size());
}

ssize_t read_all_at(int fd, void *data, std::size_t size, off_t offset) {
    return repeat(size, [&](std::size_t done) {
        return ::pread(fd, static_cast<char *>(data) + done, size - done, offset + off_t(done));
    });
}

bool write_all_at(int fd, const void *data, std::size_t size, off_t offset) {
    return all_written(repeat(size,
                              [&](std::size_t done) {
                                  return ::pwrite(fd, static_cast<const char *>(data) + done, size - done,
                                                  offset + off_t(done));
                              }),
                       size);
}

bool is_still_at(int fd, cstr path) {
    struct stat open {};
    struct stat named {};
    return ::fstat(fd, &open) == 0 && ::stat(path.c_str(), &named) == 0 && open.st_dev == named.st_dev
           && open.st_ino == named.st_ino;
}

bool sync_file(int fd) {
    return ::fdatasync(fd) == 0 || errno == EINVAL;
}

void sync_folder(cstr path) {
    std::string_view text = path.view();
    std::size_t slash = text.rfind('/');
    std::string folder(slash == text.npos ? "." : slash == 0 ? "/" : text.substr(0, slash));
    unique_fd fd(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (fd)
        ::fsync(fd.get());
}

unique_fd lock_folder(cstr folder) {
    unique_fd fd(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    while (fd && ::flock(fd.get(), LOCK_EX) != 0)
        if (errno != EINTR)
            fd.reset();
    return fd;
}

} // namespace ktl
