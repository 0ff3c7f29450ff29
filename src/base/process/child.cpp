#include "base/process/child.h"

#include "base/core/file_io.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

extern "C" { // this header of Debian 12 forgets it
#include <sys/pidfd.h>
}

namespace ktl {

namespace {

struct pipe_ends {
    unique_fd read, write;
};

bool make_pipe(pipe_ends &ends) {
    int fds[2];
    if (::pipe2(fds, O_CLOEXEC) != 0)
        return false;
    ends.read.reset(fds[0]);
    ends.write.reset(fds[1]);
    return true;
}

// Some launchers leave this signal ignored. The system then keeps no exit status, and every failure looks
// like success.
void keep_exit_status() {
    struct sigaction action {};
    if (::sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
        ::signal(SIGCHLD, SIG_DFL);
}

// Runs between vfork and exec, in the memory of the parent, where only plain system calls are allowed.
[[noreturn]] void become(char *const *args, char *const *variables, int input, int output, int error,
                         int report) {
    ::setpgid(0, 0);
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    // Straight to the kernel: a library that wraps the call would note the change in the parent's memory.
    const unsigned long default_action[4] = {};
    for (int signal = 1; signal < NSIG; signal++)
        ::syscall(SYS_rt_sigaction, signal, default_action, nullptr, NSIG / 8);
    sigset_t none;
    sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::dup2(input, 0);
    ::dup2(output, 1);
    ::dup2(error, 2);
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    ::execvpe(args[0], args, variables);
    int reason = errno;
    [[maybe_unused]] ssize_t told = ::write(report, &reason, sizeof reason);
    ::_exit(127);
}

// A fork would copy the page tables of a large program for every child, and posix_spawn cannot have the child
// die with its parent. No handler of the parent may run in the child, so signals wait meanwhile.
[[gnu::noinline]] pid_t spawn(char *const *args, char *const *variables, int input, int output, int error,
                              int report) {
    sigset_t all, before;
    sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    pid_t pid = ::vfork();
    if (pid == 0)
        become(args, variables, input, output, error, report);
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return pid;
}

std::vector<char *> environment_with(const std::vector<std::string> &variables) {
    std::vector<char *> entries;
    for (const std::string &variable : variables)
        entries.push_back(const_cast<char *>(variable.c_str()));
    for (char **entry = environ; *entry; entry++) {
        std::string_view name(*entry, std::string_view(*entry).find('=') + 1);
        if (std::ranges::none_of(variables, [&](const std::string &own) { return own.starts_with(name); }))
            entries.push_back(*entry);
    }
    entries.push_back(nullptr);
    return entries;
}

// Hands on what the pipe holds now, not what a busy program keeps adding. Closes it at its end.
void drain(unique_fd &pipe, child_stream from,
           const std::function<void(std::string_view, child_stream)> &on_output) {
    char buffer[65536];
    for (int blocks = 0; pipe && blocks < 16; blocks++) { // 1 MB, the most that a pipe holds
        ssize_t count = ::read(pipe.get(), buffer, sizeof buffer);
        if (count > 0 && on_output)
            on_output({buffer, std::size_t(count)}, from);
        else if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR))
            pipe.reset();
        else if (count < 0 && errno == EAGAIN)
            return;
    }
}

// Ends the whole group of the child, whoever way the caller leaves.
class child_process {
public:
    explicit child_process(pid_t pid) : pid_(pid), fd_(::pidfd_open(pid, 0)) {}
    ~child_process() {
        if (pid_ > 0) {
            signal(SIGKILL);
            wait();
        }
    }
    int fd() const { return fd_.get(); }
    void signal(int number) const { ::kill(-pid_, number); }
    int wait() {
        int status = 0;
        while (::waitpid(pid_, &status, 0) < 0 && errno == EINTR) {
        }
        pid_ = -1;
        return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    }

private:
    pid_t pid_;
    unique_fd fd_;
};

} // namespace

child_result run_child(const std::vector<std::string> &args,
                       const std::function<void(std::string_view, child_stream)> &on_output,
                       const stop_flag *stop, const std::vector<std::string> &variables) {
    child_result result;
    if (args.empty()) {
        result.error = EINVAL;
        return result;
    }
    std::vector<char *> words;
    for (const std::string &arg : args)
        words.push_back(const_cast<char *>(arg.c_str()));
    words.push_back(nullptr);

    pipe_ends output, error, report;
    unique_fd input(::open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!input || !make_pipe(output) || !make_pipe(error) || !make_pipe(report)) {
        result.error = errno;
        return result;
    }
    keep_exit_status();
    pid_t pid = spawn(words.data(), environment_with(variables).data(), input.get(), output.write.get(),
                      error.write.get(), report.write.get());
    if (pid < 0) {
        result.error = errno;
        return result;
    }
    output.write.reset();
    error.write.reset();
    report.write.reset();
    child_process child(pid);
    if (child.fd() < 0) { // nothing would tell of its end
        result.error = errno;
        return result;
    }
    if (read_all(report.read.get(), &result.error, sizeof result.error) != sizeof result.error)
        result.error = 0;
    if (result.error) {
        child.wait();
        return result;
    }

    ::fcntl(output.read.get(), F_SETFL, O_NONBLOCK);
    ::fcntl(error.read.get(), F_SETFL, O_NONBLOCK);
    std::chrono::steady_clock::time_point kill_at;
    bool running = true;
    while (running) {
        pollfd watched[] = {
            {child.fd(), POLLIN, 0}, {output.read.get(), POLLIN, 0}, {error.read.get(), POLLIN, 0}};
        if (::poll(watched, 3, stop ? 50 : -1) < 0 && errno != EINTR)
            break;
        // Tested before the pipes are read, so that everything a finished program wrote is read below.
        running = !watched[0].revents;
        drain(output.read, child_stream::output, on_output);
        drain(error.read, child_stream::error, on_output);
        if (running && stop && stop->is_set()) {
            auto now = std::chrono::steady_clock::now();
            if (!result.stopped) {
                child.signal(SIGTERM);
                kill_at = now + std::chrono::seconds(2);
            } else if (now >= kill_at) {
                child.signal(SIGKILL);
            }
            result.stopped = true;
        }
    }
    result.status = child.wait();
    return result;
}

} // namespace ktl
