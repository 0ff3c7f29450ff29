// A lock between programs on a shared file, held through a lock file beside it.
//
// A lock file that a dead program left blocks nobody. Where a file system knows no locks, everybody gets
// them.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"
#include "base/core/tvk_info.h"

#include <memory>
#include <string>

enum : int {
    LOCK_ERR_NONE = 0,
    LOCK_ERR_LOCK_NULL = 1,
    LOCK_ERR_LOCKED = 2, // somebody else holds it
    LOCK_ERR_ERROR = 3,
    LOCK_ERR_OPEN_LOCK_FILE = 4,
    LOCK_ERR_CREATE_LOCK_FILE = 5,
    LOCK_ERR_FILE_NO_EXIST = 6,
    LOCK_ERR_PERMISSION_DENIED = 7,
    LOCK_ERR_LAST = 8
};

struct tvk_lock_t {
    int version = 1;
    int error = 0; // of the last attempt
    std::string file;
    tvk_info_t info;
    bool locked = false;
    unsigned mode = 0;
    std::string ctrl_file; // tells who holds the lock
    std::string lock_file;
    ktl::unique_fd lock_fd; // carries the lock; -1 when nothing is held

    tvk_lock_t() = default;
    ~tvk_lock_t(); // unlocks
};

// Tries once; `error` of the result tells whether the lock is held. Mode 0 makes no lock file, but respects
// one that is there. Null only without a file name.
std::unique_ptr<tvk_lock_t> tvk_lock_file(cstr file, unsigned mode);
// Tries again with an object whose attempt failed.
void tvk_lock_file(tvk_lock_t &lock, unsigned mode);
// Releases the lock and removes its files if this object held it. Gives the error of the last attempt.
int tvk_lock_unlock_file(std::unique_ptr<tvk_lock_t> lock);
const char *tvk_lock_err_str(int code);
