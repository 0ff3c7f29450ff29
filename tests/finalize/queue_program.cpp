// The program of queue_process.h.
//
//     test-queue BOOT [REMAINS]
//
// It hears the orders of the test on one socket. On the other it tells that it stands before a change, and
// waits there.
#include "base/core/file_io.h"
#include "base/process/aside.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"
#include "common/ktl_read_env.h"
#include "finalize/queue.h"
#include "test-disk/power_cuts.h"

#include <atomic>
#include <csignal>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sstream>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>

namespace {

constexpr int orders = 3, changes = 4; // the sockets

std::string boot, remains;
std::atomic<int> changes_left = 0;      // until the one to stop before; 0 for none
std::atomic<bool> is_full = false;      // the disk of the home
ktl::test::power_cuts *power = nullptr; // as long as the program lives: threads beside the queue wait for it

void before_change(bool runs_program = false) {
    if (changes_left <= 0 || changes_left.fetch_sub(1) != 1)
        return;
    // While the queue itself stands it cannot hear an order.
    const char who = runs_program ? 'p' : ::gettid() == ::getpid() ? 'q' : 'w';
    struct {
        char order;
        int change;
    } answer{'g', 0};
    if (::syscall(SYS_write, changes, &who, 1) != 1
        || ::syscall(SYS_read, changes, &answer, sizeof answer) != sizeof answer)
        return;
    if (answer.order == 'c') {
        power->cut(1);
        power->end();
        ::raise(SIGKILL);
    }
    is_full = is_full || answer.order == 'f';
    changes_left = answer.change;
}

template <typename... Args>
auto change(long call, Args... args) {
    before_change();
    return ::syscall(call, args...);
}

// The same for bytes that need room.
template <typename... Args>
ssize_t write_to(int fd, long call, Args... args) {
    struct stat file {
    }, home{};
    if (::fstat(fd, &file) != 0 || !S_ISREG(file.st_mode))
        return ::syscall(call, args...);
    before_change();
    if (is_full && ::stat(std::getenv("HOME"), &home) == 0 && file.st_dev == home.st_dev)
        return errno = ENOSPC, -1;
    return ::syscall(call, args...);
}

struct observer : finalize_observer {
    void reports_waiting() override {}
};

void run_queue() {
    observer nobody;
    finalize_queue queue(nobody);
    std::vector<std::string> to_start;
    for (bool is_idle = true;;) {
        pollfd order{orders, POLLIN, 0};
        ::poll(&order, 1, is_idle ? -1 : 1);
        char text[256] = "";
        if (order.revents && ::read(orders, text, sizeof text - 1) <= 0)
            return;
        std::string what, about;
        std::istringstream(text) >> what >> about;
        if (what == "work" && power)
            power->settle();
        if (what == "work")
            changes_left = std::stoi(about);
        else if (what == "pause")
            queue.pause_job(about);
        else if (what == "start")
            to_start.push_back(about); // not before the test knows where it is to stop
        else if (what == "abort")
            queue.abort_job(about);
        else if (what == "remove")
            queue.remove_job(about);
        if (!what.empty() && what != "work")
            ::send(orders, "heard", 5, MSG_NOSIGNAL);
        if (is_idle && what != "work")
            continue;
        queue.apply_reports();
        queue.check_new_jobs();
        for (const std::string &jobid : std::exchange(to_start, {}))
            queue.start_job(jobid);
        queue.start_jobs();
        is_idle = !queue.is_running();
        if (is_idle)
            ::send(orders, "idle", 4, MSG_NOSIGNAL);
    }
}

} // namespace

// The program's calls come here, and not to the C library.
extern "C" {

int open(const char *path, int flags, ...) {
    if (!std::strcmp(path, "/proc/sys/kernel/random/boot_id")) {
        const int fd = ::memfd_create("boot", MFD_CLOEXEC);
        ::pwrite(fd, boot.data(), boot.size(), 0);
        return fd;
    }
    std::va_list more;
    va_start(more, flags);
    const int mode = flags & (O_CREAT | __O_TMPFILE) ? va_arg(more, int) : 0;
    va_end(more);
    if (flags & (O_CREAT | O_TRUNC))
        before_change();
    return int(::syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}
ssize_t write(int fd, const void *bytes, size_t size) {
    return write_to(fd, SYS_write, fd, bytes, size);
}
ssize_t pwrite(int fd, const void *bytes, size_t size, off_t offset) {
    return write_to(fd, SYS_pwrite64, fd, bytes, size, offset);
}
int ftruncate(int fd, off_t size) noexcept {
    return int(change(SYS_ftruncate, fd, size));
}
ssize_t copy_file_range(int in, off64_t *from, int out, off64_t *to, size_t size, unsigned flags) {
    return write_to(out, SYS_copy_file_range, in, from, out, to, size, flags);
}
int rename(const char *from, const char *to) noexcept {
    return int(change(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
}
int link(const char *from, const char *to) noexcept {
    return int(change(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0));
}
int unlink(const char *path) noexcept {
    return int(change(SYS_unlinkat, AT_FDCWD, path, 0));
}
int rmdir(const char *path) noexcept {
    return int(change(SYS_unlinkat, AT_FDCWD, path, AT_REMOVEDIR));
}
int mkdir(const char *path, mode_t mode) noexcept {
    return int(change(SYS_mkdirat, AT_FDCWD, path, mode));
}
// That of an outside program that has just been started.
int pidfd_open(pid_t pid, unsigned flags) noexcept {
    before_change(true);
    return int(::syscall(SYS_pidfd_open, pid, flags));
}
}

int main(int argc, char **argv) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL); // of a test that crashes
    boot = argv[1];
    remains = argc > 2 ? argv[2] : "";
    for (int fd : {orders, changes})
        ::fcntl(fd, F_SETFD, FD_CLOEXEC);
    ktl_set_exe_path(KTL_ROOT_DIR);
    const std::unique_ptr<ktl_env_t> env = ktl_read_env("test", nullptr, false, false);
    if (!remains.empty())
        power = new ktl::test::power_cuts(std::getenv("HOME"), remains, 0);
    run_queue();
    ktl::end_despite_hanging_threads(); // as the real programs, which may wait for a server
}
