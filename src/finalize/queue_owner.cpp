#include "finalize/queue_owner.h"

#include "base/core/format.h"
#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "finalize/answers.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <optional>
#include <sstream>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace {

std::atomic<bool> named_us = false; // this program has written the file
constexpr std::chrono::nanoseconds longest_write = std::chrono::seconds(10);

std::string host_file() {
    return gen_path({KTL_ENV->path_finalize_jobs, "job-list-host"});
}

constexpr const char *unknown = "?";

// What the file says: "HOST BOOT-ID ACCOUNT". Older programs write the first word only.
struct owner_t {
    std::string line;
    std::string host = unknown; // also of a file that is just being written, or cannot be read
    std::string boot, account;

    // A machine may get another name while it runs.
    bool is_here() const { return host == ktl::host_name() || (!boot.empty() && boot == ktl::boot_id()); }
    std::string place() const { return account.empty() ? host : host + " (" + account + ')'; }
};

std::string own_line() {
    return ktl::host_name() + ' ' + ktl::boot_id() + ' ' + ktl::user_name() + '\n';
}

// None where nobody has the queue. Of a file that is not whole somebody may just write the rest; later it is
// what a power cut has left, and goes.
std::optional<owner_t> named_owner() {
    ktl::unique_fd file(tvk_open(host_file(), O_RDONLY));
    if (!file && errno == ENOENT)
        return std::nullopt;
    char text[512];
    const ssize_t length = ktl::read_all(file.get(), text, sizeof text);
    owner_t owner{.line = std::string(text, std::max<ssize_t>(length, 0))};
    if (owner.line.ends_with('\n')) {
        std::istringstream(owner.line) >> owner.host >> owner.boot >> owner.account;
    } else if (length >= 0
               && finalize_moment(KTL_ENV->path_finalize_jobs) - finalize_change_time(host_file())
                      > longest_write.count()) {
        tvk_unlink(host_file());
        return std::nullopt;
    }
    return owner;
}

// The file is there as a whole or not at all. Another machine may be faster.
void write_name() {
    const std::string text = own_line(), draft = host_file() + '-' + ktl::host_name();
    const bool is_written = tvk_copy_mem_to_file(text, draft, COPY_SHARED) == 0;
    if (is_written && ::link(draft.c_str(), host_file().c_str()) != 0 && errno != EEXIST) // no links there
        if (ktl::unique_fd file(tvk_open(host_file(), O_WRONLY | O_CREAT | O_EXCL, 0666)); file)
            if (!ktl::write_all(file.get(), text) || !ktl::sync_file(file.get()))
                tvk_unlink(host_file());
    tvk_unlink(draft);
}

bool is_own(bool if_unknown) {
    const std::optional<owner_t> owner = named_owner();
    return !owner ? !named_us : owner->host == unknown ? if_unknown : owner->is_here();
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
    std::optional<ktl::unique_fd> lock = lock_queue();
    const bool may_take =
        lock && tvk_exists(KTL_ENV->path_finalize_jobs); // while the home is off, the queue would seem empty
    std::optional<owner_t> owner = named_owner();
    const bool is_outdated = owner && owner->is_here() && owner->line != own_line(); // left by a kill
    if (may_take && (!owner || is_outdated)) {
        if (is_outdated)
            tvk_unlink(host_file());
        write_name();
        owner = named_owner();
    }
    const bool is_here = !owner || owner->is_here();
    other_host_ = is_here ? "" : owner->host;
    other_place_ = owner ? owner->place() : ktl::host_name();
    if (!may_take || !is_here)
        return false;
    named_us = owner.has_value();
    lock_ = std::move(*lock);
    return bool(lock_);
}

bool finalize_queue_owner::take_over() {
    LogPrint(1, "finalize queue: taken over from >%s<\n", other_place_.c_str());
    // The other may live and hold the lock. It lets go of that when it reads this name.
    return tvk_copy_mem_to_file(own_line(), host_file(), COPY_SHARED) == 0 && take();
}

void finalize_queue_owner::release() {
    if (lock_ && named_us.exchange(false))
        if (const std::optional<owner_t> owner = named_owner(); owner && owner->is_here())
            tvk_unlink(host_file());
    lock_.reset();
}

bool finalize_queue_owner::holds() const {
    return lock_ && is_own(true); // a share that is off for a moment takes nothing away
}

bool finalize_queue_is_own() {
    return is_own(false);
}

std::string finalize_queue_place() {
    const std::optional<owner_t> owner = named_owner();
    return owner ? owner->place() : "";
}
