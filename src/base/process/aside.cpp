/*
 * Ends a program without waiting for threads that hang in the system. It counts the threads of
 * run_aside, and if one is left, shuts the sockets down, unlocks the files and leaves through
 * _exit, which runs no destructors or exit handlers.
 */
#include "base/process/aside.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace ktl {

namespace {

std::atomic<int> threads_aside = 0;

// Only files on a server that answers can be unlocked; the others hold a thread more.
void let_go_of_files() {
    std::vector<std::future<int>> unlocked;
    std::error_code gone;
    for (const auto &entry : std::filesystem::directory_iterator("/proc/self/fd", gone)) {
        const int fd = std::atoi(entry.path().filename().c_str());
        const std::string target = std::filesystem::read_symlink(entry, gone);
        if (fd > STDERR_FILENO && target.starts_with("socket:"))
            ::shutdown(fd, SHUT_RDWR); // the screen then takes the windows away
        else if (target.starts_with('/'))
            unlocked.push_back(run_aside([fd] { return ::flock(fd, LOCK_UN); }));
    }
    // One deadline for all files together: ten that hang cost one second, not ten.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (const std::future<int> &file : unlocked)
        file.wait_until(end);
}

} // namespace

std::shared_ptr<void> count_aside() {
    threads_aside++;
    // The deleter runs although the pointer is null, when the last copy goes.
    return {nullptr, [](void *) { threads_aside--; }};
}

void end_despite_hanging_threads(int status) {
    // _exit would drop what is still buffered.
    std::fflush(stdout);
    if (threads_aside > 0)
        end_at_once(status);
}

void end_at_once(int status) {
    let_go_of_files();
    ::_exit(status);
}

} // namespace ktl
