/*
 * Makes folders that vanish with their owner and finds those whose owner has ended. Beside a
 * folder lies a file of the same name with ".lock", on which the owner holds an flock; the system
 * releases it when the process ends, even by a kill. look_through therefore takes a folder as left
 * behind when it gets the lock at once, and the size of the lock file tells whether the contents
 * are to be kept.
 */
#include "common/work_folder.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/aside.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"

#include <cstdlib>
#include <fcntl.h>
#include <functional>
#include <sys/file.h>
#include <unistd.h>

namespace ktl {

namespace {

constexpr const char *lock_suffix = ".lock";

// The folder goes first, because look_through finds folders by their lock files: after a kill in
// between, the rest can still be found.
void remove(const std::string &folder) {
    if (tvk_exists(folder))
        del_dir(folder);
    tvk_unlink(folder + lock_suffix);
}

// Accounts that share the parent cannot write into each other's folders.
std::string place_below(cstr parent) {
    // With the parent "/data", the host "scan" and the user "op" this is "/data/scan-op".
    return gen_path({parent.empty() ? cstr(KTL_ENV->path_tmp) : parent, host_name() + '-' + user_name()});
}

// Finds what ended programs left here, each with its lock.
void look_through(cstr folder,
                  const std::function<void(std::string left, unique_fd lock, bool kept)> &found) {
    for (const std::string &name : dir_list(folder, lock_suffix).value_or(std::vector<std::string>())) {
        const std::string file = gen_path({folder, name}),
                          left = file.substr(0, file.size() - std::strlen(lock_suffix));
        // LOCK_NB, since a living owner keeps its lock as long as it uses the folder. The file may
        // also be deleted between the opening and the lock; a lock on it would then protect
        // nothing.
        unique_fd lock(tvk_open(file, O_RDWR));
        struct stat st {};
        // Where files know no locks nobody can tell whether the folder is in use.
        if (!lock || ::flock(lock.get(), LOCK_EX | LOCK_NB) != 0 || !is_still_at(lock.get(), file)
            || ::fstat(lock.get(), &st) != 0)
            continue;
        // The lock is handed over while held, so no other program can take the folder during the
        // call.
        found(left, std::move(lock), st.st_size > 0);
    }
}

void sweep(cstr folder) {
    look_through(folder, [](const std::string &left, const unique_fd &, bool kept) {
        if (kept)
            LogPrint(1, "work_folder: WARNING nobody has saved what is in >%s<\n", left.c_str());
        else
            remove(left);
    });
}

} // namespace

std::future<void> remove_left_work_folders() {
    // The place is worked out here, on the caller's thread, and not in the task.
    return run_aside([place = place_below(nullptr)] {
        if (!tvk_exists(place))
            return;
        // rmdir takes only an empty folder, so the place stays while others have something in it.
        sweep(place);
        ::rmdir(place.c_str());
    });
}

work_folder::work_folder(cstr parent) {
    const std::string place = place_below(parent);
    // Another program may sweep or remove the place before the lock is taken.
    for (int tries = 0; tries < 100 && !lock_; tries++) {
        if (cre_dir(nullptr, place) != 0)
            break;
        if (tries == 0)
            sweep(place);
        // mkostemps writes the random name over the six X in `file`, so path_ can be cut from it
        // only afterwards.
        std::string file = gen_path({place, "XXXXXX"}) + lock_suffix;
        lock_.reset(::mkostemps(file.data(), int(std::strlen(lock_suffix)), O_CLOEXEC));
        path_ = file.substr(0, file.size() - std::strlen(lock_suffix));
        while (lock_ && ::flock(lock_.get(), LOCK_EX) != 0 && errno == EINTR) {
        }
        // A sweep may have locked and deleted the new file before it was locked here; the next
        // round then makes another.
        if (lock_ && !is_still_at(lock_.get(), file))
            lock_.reset();
    }
    if (!lock_ || ::mkdir(path_.c_str(), 0700) != 0)
        LogPrint(1, "work_folder: ERROR %d make >%s<\n", errno, path_.c_str());
}

std::vector<std::unique_ptr<work_folder>> work_folder::left_below(cstr parent) {
    std::vector<std::unique_ptr<work_folder>> folders;
    if (const std::string place = place_below(parent); tvk_exists(place))
        look_through(place, [&](std::string left, unique_fd lock, bool kept) {
            // A plain new, since make_unique cannot reach the private constructor.
            if (kept)
                folders.emplace_back(new work_folder(std::move(left), std::move(lock)));
        });
    return folders;
}

work_folder::~work_folder() {
    // For a kept folder only the lock is let go, when lock_ is destroyed; left_below can then take
    // it over.
    if (!lock_ || kept_)
        return;
    remove(path_);
    ::rmdir(tvk_split_path(path_).value_or("").c_str()); // when it was the last one
}

std::string work_folder::operator/(cstr name) const {
    return gen_path({path_, name});
}

bool work_folder::clear() const {
    return cre_dir(nullptr, path_) == 0 && del_dir_files(path_) == 0;
}

void work_folder::keep(bool on) {
    if (!lock_ || std::exchange(kept_, on) == on)
        return;
    // The mark is the size of the lock file, five bytes or none. It lies on the disk, so it still
    // counts after a kill.
    if (on ? ::pwrite(lock_.get(), "kept\n", 5, 0) != 5 : ::ftruncate(lock_.get(), 0) != 0)
        LogPrint(1, "work_folder: ERROR %d mark >%s<\n", errno, path_.c_str());
}

} // namespace ktl
