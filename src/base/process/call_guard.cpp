#include "base/process/call_guard.h"

#include "base/core/format.h"
#include "base/process/spawn.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/wait.h>

namespace ktl {

namespace {

// $1 is the mark. Nobody else may read the environment of some programs, so the call's own group ends too. A
// program that was killed may have been about to start something, hence the further looks.
constexpr const char *script = R"(
cd /proc
signal() {
  found=$(grep -lsF "$1" [0-9]*/environ)
  for file in $found; do kill -s "$2" "${file%/*}"; done
  [ "$found" ]
}
read -r order group
[ "$order" = call ] && read -r order
[ "$order" = go ] && exit
if [ "$order" ]; then
  signal "$1" TERM
  for tenth in $(seq 20); do signal "$1" 0 || break; sleep 0.1; done
fi
[ "$group" ] && kill -s KILL -- "-$group"
for tenth in $(seq 20); do signal "$1" KILL || [ ! "$order" ] || exit; sleep 0.1; done
)";

// Also among those of an earlier program with the same id.
std::string new_mark() {
    static std::atomic<int> calls = 0;
    const auto now = std::chrono::system_clock::now().time_since_epoch().count();
    return format("KTL_CALL_%d_%d_%lld=1", int(::getpid()), ++calls, static_cast<long long>(now));
}

} // namespace

call_guard::call_guard() : mark_(new_mark()) {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return;
    orders_.reset(ends[0]);
    const unique_fd input(ends[1]), silence(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (silence)
        pid_ = spawn_program({"/bin/sh", "-c", script, "sh", mark_},
                             {input.get(), silence.get(), silence.get()});
    if (pid_ < -1)
        errno = -pid_;
}

call_guard::~call_guard() {
    end(); // unless it has its order, since only the first one counts
    while (pid_ > 0 && ::waitpid(pid_, nullptr, 0) < 0 && errno == EINTR) {
    }
}

void call_guard::order(const std::string &line) {
    ::send(orders_.get(), (line + '\n').c_str(), line.size() + 1, MSG_NOSIGNAL);
}

} // namespace ktl
