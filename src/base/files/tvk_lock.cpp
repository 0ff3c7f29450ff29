#include "base/files/tvk_lock.h"

#include "base/core/format.h"
#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <sys/file.h>

namespace {

// Tells people who holds the lock; no program reads it.
void write_ctrl_file(const tvk_lock_t &lock) {
    std::string text, host = ktl::host_name(), user = ktl::user_name();
    LogPrint(1, "tvk_lock_file: hostname ->%s<-\n", host.c_str());
    LogPrint(1, "tvk_lock_file: username ->%s<-\n", user.c_str());
    if (!host.empty())
        text += ktl::format("host = \"%s\"\n", host.c_str());
    if (!user.empty())
        text += ktl::format("user = \"%s\"\n", user.c_str());
    text += ktl::format("file = \"%s\"\nmode = 0x%08x\ntime = %lu\n", lock.lock_file.c_str(), lock.mode,
                        static_cast<unsigned long>(std::time(nullptr)));
    ktl::unique_fd fd(tvk_open(lock.ctrl_file, O_WRONLY | O_CREAT | O_TRUNC, 0666));
    if (fd && !ktl::write_all(fd.get(), text))
        LogPrint(1, "tvk_lock_file: ERROR write %s %d\n", lock.ctrl_file.c_str(), errno);
}

// Takes the lock, or tells that another program has it. Some file systems know no locks: there the file is
// all that others see, since nothing could be changed otherwise.
bool is_held_by_another(int fd) {
    int result = ::flock(fd, LOCK_EX | LOCK_NB);
    if (result != 0 && errno == EBADF) // NFS wants a file that is open for writing
        result = ::flock(fd, LOCK_SH | LOCK_NB);
    const int cause = result != 0 ? errno : 0;
    if (cause)
        LogPrint(1, "tvk_lock_file: ERROR lock lockfile %d\n", cause);
    return cause == EWOULDBLOCK;
}

// The descriptor that carries the lock; -1 with the error set, or without one when no lock file is wanted.
ktl::unique_fd take(tvk_lock_t &lock, unsigned mode) {
    constexpr int max_tries = 1000; // on a failing disk the name may never lead back to the opened file
    for (int tries = 0; tries < max_tries; tries++) {
        ktl::unique_fd fd(tvk_open(lock.lock_file, O_RDWR));
        if (!fd && errno == EACCES)
            fd.reset(tvk_open(lock.lock_file, O_RDONLY)); // another user's: enough for a lock
        if (fd) {
            LogPrint(1, "tvk_lock_file: lockfile exist\n");
        } else if (errno != ENOENT) {
            LogPrint(1, "tvk_lock_file: LOCK_ERR_OPEN_LOCK_FILE %s %d\n", lock.lock_file.c_str(), errno);
            lock.error = LOCK_ERR_OPEN_LOCK_FILE;
            return fd;
        } else if (!mode) {
            return fd;
        } else if (fd.reset(tvk_open(lock.lock_file, O_RDWR | O_CREAT, 0666)); !fd) {
            LogPrint(1, "tvk_lock_file: LOCK_ERR_CREATE_LOCK_FILE %s %d\n", lock.lock_file.c_str(), errno);
            lock.error = LOCK_ERR_CREATE_LOCK_FILE;
            return fd;
        }
        LogPrint(1, "tvk_lock_file(3): lock lock_fp\n");
        if (is_held_by_another(fd.get())) {
            lock.error = LOCK_ERR_LOCKED;
            return ktl::unique_fd();
        }
        // The holder before this one may have removed the lock file between our open and our flock. A lock on
        // a file that nobody else finds any more excludes nobody.
        if (ktl::is_still_at(fd.get(), lock.lock_file))
            return fd;
    }
    LogPrint(1, "tvk_lock_file: LOCK_ERR_OPEN_LOCK_FILE stat %s\n", lock.lock_file.c_str());
    lock.error = LOCK_ERR_OPEN_LOCK_FILE;
    return ktl::unique_fd();
}

void unlock(tvk_lock_t &lock) {
    LogPrint(1, "tvk_lock_unlock_file: >%s<\n", lock.file.c_str());
    if (lock.lock_fd) {
        // Removed while still locked, the lock file last: whoever makes the next one may write its control
        // file at once. After its disk was off and on again these may be another program's.
        if (ktl::is_still_at(lock.lock_fd.get(), lock.lock_file)) {
            tvk_unlink(lock.ctrl_file);
            tvk_unlink(lock.lock_file);
        }
        LogPrint(1, "tvk_lock_unlock_file(3): unlock lock_fp %d\n", lock.lock_fd.get());
        if (::flock(lock.lock_fd.get(), LOCK_UN) != 0)
            LogPrint(1, "tvk_lock_unlock_file: ERROR unlock lockfile %d\n", errno);
    }
    lock.locked = false;
    LogPrint(1, "tvk_lock_free:  >%s<\n", lock.file.c_str());
    LogPrint(1, "tvk_lock_close_all_files >%s<\n", lock.file.c_str());
    LogPrint(1, lock.lock_fd ? "tvk_lock_close lock_fp\n" : "tvk_lock_close lock_fp not open\n");
    lock.lock_fd.reset();
    LogPrint(1, "tvk_lock_close ctrl_fp not open\n");
    LogPrint(1, "tvk_lock_unlock_file: exit\n");
}

} // namespace

tvk_lock_t::~tvk_lock_t() {
    unlock(*this);
}

std::unique_ptr<tvk_lock_t> tvk_lock_file(cstr file, unsigned mode) {
    if (file.none()) {
        LogPrint(1, "tvk_lock_file: ERROR not enough memory\n");
        return nullptr;
    }
    auto lock = std::make_unique<tvk_lock_t>();
    lock->file = file.str();
    lock->ctrl_file = lock->file + "-lock-ctrl";
    lock->lock_file = lock->file + "-lock";
    tvk_lock_file(*lock, mode);
    return lock;
}

void tvk_lock_file(tvk_lock_t &lock, unsigned mode) {
    LogPrint(1, "tvk_lock_file: file >%s<\n", lock.file.c_str());
    lock.error = LOCK_ERR_NONE;
    if (!tvk_exists(lock.file)) {
        LogPrint(1, "tvk_lock_file: file >%s< does not exist\n", lock.file.c_str());
        lock.error = LOCK_ERR_FILE_NO_EXIST;
        return;
    }
    if (tvk_access(lock.file, R_OK) != 0) {
        LogPrint(1, "tvk_lock_file: permission denied\n");
        lock.error = LOCK_ERR_PERMISSION_DENIED;
        return;
    }
    if (lock.locked) {
        LogPrint(1, "tvk_lock_file: lock detetecd -> exit\n");
        return;
    }
    lock.lock_fd = take(lock, mode);
    if (lock.error)
        return;
    lock.locked = true;
    lock.mode = mode;
    if (lock.lock_fd)
        write_ctrl_file(lock);
    LogPrint(1, "tvk_lock_file: exit OK\n");
}

int tvk_lock_unlock_file(std::unique_ptr<tvk_lock_t> lock) {
    if (!lock) {
        LogPrint(1, "tvk_lock_unlock_file: WARNING null ptr\n");
        return LOCK_ERR_LOCK_NULL;
    }
    return lock->error;
}

const char *tvk_lock_err_str(int code) {
    switch (code) {
    case LOCK_ERR_NONE:
        return "LOCK_ERR_NONE";
    case LOCK_ERR_LOCK_NULL:
        return "LOCK_ERR_LOCK_NULL";
    case LOCK_ERR_LOCKED:
        return "LOCK_ERR_LOCKED";
    case LOCK_ERR_OPEN_LOCK_FILE:
        return "LOCK_ERR_OPEN_LOCK_FILE";
    case LOCK_ERR_CREATE_LOCK_FILE:
        return "LOCK_ERR_CREATE_LOCK_FILE";
    default:
        return "LOCK_ERR_UNKNOWN";
    }
}
