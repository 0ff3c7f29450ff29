#include "base/files/copy.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <functional>
#include <memory>
#include <sys/stat.h>

namespace {

enum class copy_result { done, read_failed, write_failed };

constexpr off_t gigabyte = 1 << 30;
constexpr std::size_t block_size = 1 << 20;

copy_result copy_all(int in, int out) {
    while (::copy_file_range(in, nullptr, out, nullptr, gigabyte, 0) > 0) {
    }
    // The end, an error, or two files that the kernel does not copy: reading on tells which.
    auto block = std::make_unique_for_overwrite<char[]>(block_size);
    ssize_t count = 0;
    while ((count = ktl::read_all(in, block.get(), block_size)) > 0)
        if (!ktl::write_all(out, block.get(), std::size_t(count)))
            return copy_result::write_failed;
    return count < 0 ? copy_result::read_failed : copy_result::done;
}

enum : int { COPY_OK = 0, COPY_NOT_WRITTEN = 1, COPY_NOT_OPENED = -1 };

// Has `write` fill a new file in place of `path`, or its end. When that fails the old contents stay.
int write_file(cstr path, int flags, const std::function<bool(int fd)> &write) {
    if (flags & COPY_APPEND && tvk_exists(path)) {
        ktl::unique_fd fd(tvk_open(path, O_WRONLY | O_APPEND));
        if (!fd)
            return COPY_NOT_OPENED;
        off_t old_size = ::lseek(fd.get(), 0, SEEK_END);
        bool written = write(fd.get());
        if (!written && ::ftruncate(fd.get(), old_size) != 0)
            LogPrint(1, "tvk_copy_file: ERROR, >%s< ends with a part of the copy\n", path.c_str());
        return ::close(fd.release()) == 0 && written ? COPY_OK : COPY_NOT_WRITTEN;
    }
    const bool secret = flags & COPY_SECRET, shared = flags & COPY_SHARED && !secret;
    const unsigned mode = secret ? 0600 : shared ? 0664 : ktl::own_file_mode();
    atomic_file file(path, mode, true);
    if (!file.stream()) {
        errno = file.error().value();
        return COPY_NOT_OPENED;
    }
    if (!shared) // refused by shares and sticks, whose mount sets all permissions
        ::fchmod(file.fd(), mode);
    if (!write(file.fd()))
        return COPY_NOT_WRITTEN;
    const std::error_code error = file.commit(!(flags & COPY_LAZY));
    errno = error.value();
    return error ? COPY_NOT_WRITTEN : COPY_OK;
}

// 0, or the errno of what failed.
int copy_and_remove(cstr src, cstr dst) {
    struct stat status {};
    ktl::unique_fd in(tvk_open(src, O_RDONLY | O_NONBLOCK));
    if (!in || ::fstat(in.get(), &status) != 0)
        return errno;
    if (!S_ISREG(status.st_mode))
        return EXDEV;
    // One file, seen through two mounts: removing the source would remove the copy.
    if (ktl::is_still_at(in.get(), dst))
        return 0;
    atomic_file file(dst, 0600, true);
    if (!file.stream())
        return file.error().value();
    if (!ktl::copy_fd(in.get(), file.fd()))
        return errno;
    // Not every file system keeps these two.
    const timespec times[] = {status.st_atim, status.st_mtim};
    ::futimens(file.fd(), times);
    ::fchmod(file.fd(), status.st_mode & 0777);
    if (std::error_code error = file.commit())
        return error.value();
    return ::unlink(src.c_str()) == 0 ? 0 : errno;
}

} // namespace

int tvk_copy_file(cstr src, cstr dst, int flags) {
    if (src.none() || dst.none()) {
        auto address = [](cstr text) {
            return text.none() ? nullptr : static_cast<const void *>(text.c_str());
        };
        LogPrint(1, "tvk_copy_file: ERROR null ptr %p:%p\n", address(src), address(dst));
        return COPY_NOT_OPENED;
    }
    if (flags & COPY_KEEP_EXISTING && tvk_exists(dst))
        return COPY_OK;
    ktl::unique_fd in(tvk_open(src, O_RDONLY));
    if (!in) {
        LogPrint(1, "tvk_copy_file: ERROR open src file >%s<\n", src.c_str());
        return COPY_NOT_OPENED;
    }
    if (ktl::is_still_at(in.get(), dst)) {
        if (!(flags & COPY_APPEND))
            return COPY_OK;
        LogPrint(1, "tvk_copy_file: ERROR, >%s< cannot be appended to itself\n", dst.c_str());
        return COPY_NOT_OPENED;
    }
    copy_result copied = copy_result::done;
    int result = write_file(dst, flags, [&](int out) {
        copied = copy_all(in.get(), out);
        return copied == copy_result::done;
    });
    if (result == COPY_NOT_OPENED)
        LogPrint(1, "tvk_copy_file: ERROR open dst file >%s<\n", dst.c_str());
    else if (result == COPY_NOT_WRITTEN)
        LogPrint(1, "tvk_copy_file: ERROR, %s file\n",
                 copied == copy_result::read_failed ? "read src" : "write dst");
    return result;
}

int tvk_copy_mem_to_file(std::string_view data, cstr path, int flags) {
    if (write_file(path, flags, [&](int out) { return ktl::write_all(out, data); }) == COPY_OK)
        return 0;
    LogPrint(1, "tvk_copy_mem_to_file: ERROR, write dst file\n");
    return 1;
}

int tvk_move_file(cstr src, cstr dst) {
    if (tvk_rename(src, dst) == 0)
        return 0;
    int cause = errno == EXDEV ? copy_and_remove(src, dst) : errno;
    if (cause == 0)
        return 0;
    LogPrint(1, "tvk_move_file: ERROR %d (%s) >%s<>%s<\n", cause, std::strerror(cause), src.c_str(),
             dst.c_str());
    errno = cause;
    return -1;
}

namespace ktl {

bool copy_fd(int in, int out) {
    return copy_all(in, out) == copy_result::done;
}

bool copy_fd_range(int in, off_t offset, off_t size, int out) {
    ssize_t count = 0;
    while (size > 0
           && (count = ::copy_file_range(in, &offset, out, nullptr, std::min(size, gigabyte), 0)) > 0)
        size -= count;
    if (size == 0)
        return true;
    auto block = std::make_unique_for_overwrite<char[]>(block_size);
    while (size > 0 && (count = read_all_at(in, block.get(), std::min<off_t>(size, block_size), offset)) > 0
           && write_all(out, block.get(), std::size_t(count))) {
        offset += count;
        size -= count;
    }
    return size == 0;
}

} // namespace ktl
