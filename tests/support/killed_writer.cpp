/*
 * Forks a child that does the work and ends it with SIGKILL, so that a test can look at what is
 * left on disk. One way traces the system calls and kills at the entry of a counted one; the other
 * waits on a pipe for the start and kills after a random delay. Both tell by the final wait status
 * whether the signal ended the child.
 */
#include "test-support/killed_writer.h"

#include "base/core/file_io.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>

namespace ktl::test {

namespace {

// Whether a call that the process is about to make changes a file that is no log.
bool is_change(pid_t process, const __ptrace_syscall_info &call) {
    const auto &[number, arguments] = call.entry;
    switch (number) {
    case SYS_openat:
        return arguments[2] & (O_CREAT | O_TRUNC);
    case SYS_write:
    case SYS_pwrite64:
    case SYS_copy_file_range: {
        // The descriptor is the first argument, but the target of copy_file_range is the third.
        // Pipes and sockets have links without a leading slash, and a link that cannot be read
        // gives an empty name; neither counts.
        const std::string link = "/proc/" + std::to_string(process) + "/fd/"
                                 + std::to_string(arguments[number == SYS_copy_file_range ? 2 : 0]);
        std::error_code none;
        const std::string file = std::filesystem::read_symlink(link, none);
        return file.starts_with('/') && !file.starts_with("/dev/pts") && !file.ends_with(".log");
    }
    }
    for (long change : {SYS_renameat, SYS_renameat2, SYS_unlinkat, SYS_mkdirat, SYS_linkat, SYS_ftruncate,
#ifdef SYS_rename
                        SYS_rename, SYS_unlink, SYS_mkdir, SYS_rmdir, SYS_link
#endif
         })
        if (long(number) == change)
            return true;
    return false;
}

} // namespace

bool killed_before_change(int number, const std::function<void()> &work) {
    const pid_t process = ::fork();
    // The child stops itself before the work, so the options are set before its first change.
    if (process == 0) {
        ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        ::raise(SIGSTOP);
        work();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(process, &status, 0);
    ::ptrace(PTRACE_SETOPTIONS, process, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
    for (long signal = 0; WIFSTOPPED(status);) {
        ::ptrace(PTRACE_SYSCALL, process, nullptr, signal);
        ::waitpid(process, &status, 0);
        // The option marks stops at system calls with 0x80, which tells them from a real SIGTRAP.
        // Other signals are passed on to the child.
        const bool is_call = WIFSTOPPED(status) && WSTOPSIG(status) == (SIGTRAP | 0x80);
        signal = is_call || !WIFSTOPPED(status) ? 0 : WSTOPSIG(status);
        __ptrace_syscall_info call{};
        // Only changes count down, starting at 0: number 0 kills before the first one is carried
        // out.
        if (is_call && ::ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof call, &call) > 0
            && call.op == PTRACE_SYSCALL_INFO_ENTRY && is_change(process, call) && number-- == 0)
            ::kill(process, SIGKILL);
    }
    return WIFSIGNALED(status);
}

bool kill_while_writing(const std::function<void(const std::function<void()> &)> &write) {
    static std::mt19937 random(1);
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return false;
    unique_fd started(ends[0]), start(ends[1]);
    pid_t writer = ::fork();
    if (writer == 0) {
        write([&] { start.reset(); });
        ::_exit(1);
    }
    // The parent's own copy has to go, or the read below would never see the end of the pipe.
    start.reset();
    char none;
    ::read(started.get(), &none, 1); // returns when the writer has closed its end
    ::usleep(random() % 3000);       // the moment of the kill, not a wait for anything
    ::kill(writer, SIGKILL);
    int status = 0;
    ::waitpid(writer, &status, 0);
    return WIFSIGNALED(status);
}

} // namespace ktl::test
