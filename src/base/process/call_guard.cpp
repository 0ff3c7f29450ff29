#include "base/process/call_guard.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/process/spawn.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <mutex>
#include <sys/socket.h>
#include <sys/wait.h>
#include <vector>

namespace ktl {

namespace {

// Each call begins with a line that holds its mark. Nobody else may read the environment of some programs, so
// what belongs to the call's session ends too. A program that was killed may have been about to start
// something, hence the further looks.
constexpr const char *script = R"(
cd /proc
unset mark # a variable that comes from outside goes to each program, also to the search for it
signal() {
  # Each of them once: a second signal ends those that tidy up at the first.
  found=$(grep -lsE "$mark|\) [^XZ]( [0-9]+){2} $session " [0-9]*/environ [0-9]*/stat | cut -d/ -f1 | sort -u)
  for pid in $found; do kill -s "$1" "$pid"; done
  [ "$found" ]
}
while read -r mark; do
  read -r order session
  [ "$order" = call ] && read -r order
  [ "$order" = go ] && continue
  if [ "$order" ]; then
    signal TERM
    for tenth in $(seq 20); do signal 0 || break; sleep 0.1; done
  fi
  for tenth in $(seq 20); do signal KILL || [ ! "$order" ] || exit; sleep 0.1; done
  exit
done
)";

// Also among those of an earlier program with the same id.
std::string new_mark() {
    static std::atomic<int> calls = 0;
    const auto now = std::chrono::system_clock::now().time_since_epoch().count();
    return format("KTL_CALL_%d_%d_%lld=1", int(::getpid()), ++calls, static_cast<long long>(now));
}

} // namespace

class guard_process {
public:
    guard_process(unique_fd orders, pid_t pid) : orders_(std::move(orders)), pid_(pid) {}
    ~guard_process() {
        orders_.reset();
        while (::waitpid(pid_, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
    // False when somebody has killed it.
    bool order(const std::string &line) const {
        return ::send(orders_.get(), (line + '\n').c_str(), line.size() + 1, MSG_NOSIGNAL) > 0;
    }

private:
    unique_fd orders_;
    const pid_t pid_;
};

namespace {

// They wait for the next call, since starting one takes longer than many a call. Never destroyed, for the
// threads that still call something when the program ends; they end with it.
struct idle_processes {
    std::mutex mutex;
    std::vector<std::unique_ptr<guard_process>> list;
};
idle_processes &idle = *new idle_processes;

std::unique_ptr<guard_process> take_idle() {
    const std::lock_guard lock(idle.mutex);
    if (idle.list.empty())
        return nullptr;
    auto process = std::move(idle.list.back());
    idle.list.pop_back();
    return process;
}

// None with errno set when there is no room for it.
std::unique_ptr<guard_process> start_process() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return nullptr;
    unique_fd orders(ends[0]);
    const unique_fd input(ends[1]), silence(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!silence)
        return nullptr;
    const pid_t pid = spawn_program({"/bin/sh", "-c", script}, {input.get(), silence.get(), silence.get()});
    if (pid > 0)
        return std::make_unique<guard_process>(std::move(orders), pid);
    errno = -pid;
    return nullptr;
}

} // namespace

call_guard::call_guard() : mark_(new_mark()), process_(take_idle()) {
    if (process_ && process_->order(mark_))
        return;
    process_ = start_process();
    if (process_)
        process_->order(mark_);
}

call_guard::~call_guard() {
    end();
    if (process_ && state_ == call_state::let_go) {
        const std::lock_guard lock(idle.mutex);
        idle.list.push_back(std::move(process_));
    }
}

void call_guard::watch(pid_t pid) {
    process_->order("call " + std::to_string(pid));
}

// Only the first time counts.
void call_guard::finish(call_state state) {
    call_state running = call_state::running;
    if (process_ && state_.compare_exchange_strong(running, state))
        process_->order(state == call_state::let_go ? "go" : "end");
}

} // namespace ktl
