#include "base/process/child.h"

#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/files/dir.h"
#include "base/process/call_guard.h"
#include "base/process/spawn.h"
#include "base/process/tvk_execute.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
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

// Whoever still holds the pipe would die at the next line that it prints when nobody reads it. This program
// may end before.
bool leave_open(const unique_fd &pipe) {
    const unique_fd silence(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    return silence && ::fcntl(pipe.get(), F_SETFL, 0) == 0
           && tvk_execute({"cat"}, {}, {pipe.get(), silence.get(), silence.get()}) == 0;
}

// Ends with all that it has started, whatever way the caller leaves.
class child_process {
public:
    child_process(const std::vector<std::string> &args, std::array<int, 3> streams,
                  std::vector<std::string> variables) {
        if (!guard_)
            return;
        variables.push_back(guard_.mark());
        pid_ = spawn_program(args, streams, variables);
        if (pid_ < 0) {
            errno = -pid_;
            return;
        }
        guard_.watch(pid_);
        fd_.reset(::pidfd_open(pid_, 0)); // tells of its end
    }
    ~child_process() {
        end();
        wait();
    }
    int fd() const { return fd_.get(); }
    pid_t session() const { return pid_; }
    void end() { guard_.end(); }
    void let_go() { guard_.let_go(); }
    int wait() {
        int status = 0;
        while (pid_ > 0 && ::waitpid(pid_, &status, 0) < 0 && errno == EINTR) {
        }
        pid_ = -1;
        return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    }

private:
    call_guard guard_;
    pid_t pid_ = -1;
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
    pipe_ends output, error;
    unique_fd input(::open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!input || !make_pipe(output) || !make_pipe(error)) {
        result.error = errno;
        return result;
    }
    child_process child(args, {input.get(), output.write.get(), error.write.get()}, variables);
    if (child.fd() < 0) {
        result.error = errno;
        return result;
    }
    output.write.reset();
    error.write.reset();

    ::fcntl(output.read.get(), F_SETFL, O_NONBLOCK);
    ::fcntl(error.read.get(), F_SETFL, O_NONBLOCK);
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
        if (running && !result.stopped && stop && stop->is_set()) {
            child.end();
            result.stopped = true;
        }
    }
    const pid_t session = child.session();
    result.status = child.wait();
    for (const unique_fd *pipe : {&output.read, &error.read})
        if (result.ok() && *pipe && !leave_open(*pipe))
            result.error = errno;
    if (!result.ok())
        return result;
    child.let_go();
    if (is_left_running(session))
        result.left_running = session;
    return result;
}

bool is_left_running(int session) {
    if (::getsid(session) >= 0) // another program has the number, which is given away only after their end
        return false;
    for (int look = 0; look < 2; look++) // during the first, one may have handed over to the next
        for (const std::string &pid : dir_list("/proc").value_or(std::vector<std::string>())) {
            if (!is_digit(pid[0]) || ::getsid(std::atoi(pid.c_str())) != session)
                continue;
            // Some machines never collect those that have ended.
            constexpr const char *ended = "State:\tZ";
            if (tvk_read_file_to_mem("/proc/" + pid + "/status").value_or(ended).find(ended)
                == std::string::npos)
                return true;
        }
    return false;
}

void keep_last_lines(std::string &printed, std::string_view bytes) {
    constexpr std::size_t enough = 1 << 20;
    printed += bytes;
    if (printed.size() > 2 * enough) {
        const std::size_t start = printed.size() - enough;
        printed.erase(0, std::max(start, printed.find('\n', start) + 1));
    }
}

} // namespace ktl
