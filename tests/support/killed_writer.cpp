#include "test-support/killed_writer.h"

#include "base/core/file_io.h"

#include <csignal>
#include <fcntl.h>
#include <random>
#include <sys/wait.h>

namespace ktl::test {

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
