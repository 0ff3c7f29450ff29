#include "finalize/queue_owner.h"

#include "base/core/format.h"
#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env.h"

#include <algorithm>
#include <atomic>
#include <fcntl.h>
#include <optional>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace {

constexpr const char *unknown = "?";
std::atomic<bool> named_us = false; // this program has written the file

std::string host_file() {
    return gen_path({KTL_ENV->path_finalize_jobs, "job-list-host"});
}

// None without the file. One that cannot be read, or is just being written, names nobody that we know.
std::optional<std::string> named_host() {
    ktl::unique_fd file(tvk_open(host_file(), O_RDONLY));
    if (!file && errno == ENOENT)
        return std::nullopt;
    char text[256];
    const ssize_t length = ktl::read_all(file.get(), text, sizeof text);
    const std::string_view line(text, std::max<ssize_t>(length, 0));
    return line.ends_with('\n') ? std::string(line.substr(0, line.size() - 1)) : unknown;
}

bool is_own(bool if_unknown) {
    const std::optional<std::string> named = named_host();
    return !named ? !named_us : *named == unknown ? if_unknown : *named == ktl::host_name();
}

// Where files cannot be locked: a name that all programs of this machine see, and that goes with its owner.
std::optional<ktl::unique_fd> take_name() {
    struct stat folder {};
    tvk_stat(KTL_ENV->path_finalize_jobs, folder);
    const std::string name =
        ktl::format("finalize-queue %llx %llx", (long long)folder.st_dev, (long long)folder.st_ino);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    name.copy(address.sun_path + 1, sizeof address.sun_path - 1); // after a 0 it is no file
    ktl::unique_fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::bind(socket.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0
        && errno == EADDRINUSE)
        return std::nullopt;
    return socket;
}

// None while another program of this machine has it.
std::optional<ktl::unique_fd> lock_queue() {
    const std::string file = gen_path({KTL_ENV->path_finalize_jobs, "job-list-owner"});
    ktl::unique_fd lock(tvk_open(file, O_RDWR | O_CREAT, 0666));
    if (!lock && errno == EACCES)
        lock.reset(tvk_open(file, O_RDONLY)); // another account's: enough for a lock
    int result = ::flock(lock.get(), LOCK_EX | LOCK_NB);
    if (result != 0 && lock && errno == EBADF) // some shares want to write for that one
        result = ::flock(lock.get(), LOCK_SH | LOCK_NB);
    if (result == 0)
        return lock;
    return errno == EWOULDBLOCK ? std::nullopt : take_name();
}

} // namespace

bool finalize_queue_owner::take() {
    other_host_.clear();
    std::optional<ktl::unique_fd> lock = lock_queue();
    if (!lock
        || !tvk_exists(KTL_ENV->path_finalize_jobs)) // while the home is off, the queue would seem empty
        return false;
    const std::string own = ktl::host_name();
    if (ktl::unique_fd file(tvk_open(host_file(), O_WRONLY | O_CREAT | O_EXCL, 0666)); file)
        if (!ktl::write_all(file.get(), own + '\n')) // else the name would stand for nobody, for ever
            tvk_unlink(host_file());
    const std::optional<std::string> named = named_host();
    if (named && *named != own) {
        other_host_ = *named;
        return false;
    }
    named_us = named.has_value();
    lock_ = std::move(*lock);
    return has_it_ = true;
}

bool finalize_queue_owner::take_over() {
    LogPrint(1, "finalize queue: taken over from >%s<\n", other_host_.c_str());
    tvk_unlink(host_file());
    return take();
}

void finalize_queue_owner::release() {
    if (std::exchange(has_it_, false) && named_us.exchange(false) && named_host() == ktl::host_name())
        tvk_unlink(host_file());
    lock_.reset();
}

bool finalize_queue_owner::holds() const {
    return has_it_ && is_own(true); // a share that is off for a moment takes nothing away
}

bool finalize_queue_is_own() {
    return is_own(false);
}
