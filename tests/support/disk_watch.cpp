/*
 * Stands in for the calls that wait for the disk and makes the system calls itself, running the
 * callbacks of a living disk_watch before and after the wait.
 */
#include "test-disk/disk_watch.h"

#include <fcntl.h>
#include <sys/syscall.h>

namespace {

std::atomic<bool> watched = false;
ktl::test::disk_watch::func before_wait, after_wait;

template <typename... Args>
int wait_for_disk(long call, int fd, Args... args) {
    // Read once, so that a wait gets both callbacks or neither, even when a watch starts or ends
    // meanwhile.
    const bool told = watched;
    const int what = call == SYS_syncfs ? ktl::test::disk_watch::whole_disk : fd;
    if (told)
        before_wait(what);
    const int result = int(::syscall(call, fd, args...));
    if (told)
        after_wait(what);
    return result;
}

} // namespace

// The program's calls come here, and not to the C library.
extern "C" {

int fsync(int fd) {
    return wait_for_disk(SYS_fsync, fd);
}

int fdatasync(int fd) {
    return wait_for_disk(SYS_fdatasync, fd);
}

int syncfs(int fd) noexcept {
    return wait_for_disk(SYS_syncfs, fd);
}

int sync_file_range(int fd, off64_t offset, off64_t count, unsigned flags) {
    // Without these flags the call only starts the writing, so it is not reported as a wait.
    if (flags & (SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WAIT_AFTER))
        return wait_for_disk(SYS_sync_file_range, fd, offset, count, flags);
    return int(::syscall(SYS_sync_file_range, fd, offset, count, flags));
}
}

namespace ktl::test {

disk_watch::disk_watch(func before, func after) {
    before_wait = std::move(before);
    after_wait = std::move(after);
    // Set last: a thread that sees it finds both callbacks in place.
    watched = true;
}

disk_watch::~disk_watch() {
    watched = false;
}

} // namespace ktl::test
