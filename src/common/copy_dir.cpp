#include "common/copy_dir.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/misc_io.h"
#include "cfg/ktl_cfg.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <optional>
#include <string>
#include <sys/stat.h>
#include <vector>

namespace {

// What a folder holds. All names at once, since it changes while they are worked on. None with errno set when
// it cannot be read.
std::optional<std::vector<std::string>> names_in(const std::string &path) {
    std::vector<std::string> names;
    std::error_code error;
    std::filesystem::directory_iterator entry(path, error), end;
    for (; !error && entry != end; entry.increment(error))
        names.push_back(entry->path().filename().string());
    errno = error.value();
    return error ? std::nullopt : std::optional(std::move(names));
}

bool is_folder(const std::string &path) {
    struct stat status {};
    return tvk_stat(path, status) == 0 && S_ISDIR(status.st_mode);
}

// True when the folder is there, whoever made it.
bool make_folder(const std::string &path) {
    if (tvk_mkdir(path, 0777) == 0)
        return true;
    int cause = errno;
    if (is_folder(path))
        return true;
    ktl::report("_copy_dir: ERROR make dir %d  ->%s<-\n", cause, path.c_str());
    errno = cause;
    return false;
}

// Of the files in a job's definition only the settings of the signing programs can.
bool holds_password(const std::string &file) {
    if (!file.ends_with("/jsign-pdf") && !file.ends_with("/portable-signer"))
        return false;
    const auto settings = ktl_cfg_open_read(file);
    return settings && ktl_cfg_holds_secrets(*settings);
}

class tree_copy {
public:
    tree_copy(cstr dst, int flags, const ktl::stop_flag *stop) : flags_(flags), stop_(stop) {
        struct stat status {};
        if (tvk_stat(dst, status) == 0)
            inside_.push_back(status);
    }

    // True when everything arrived.
    bool copy(const std::string &src, const std::string &dst) {
        struct stat status {};
        std::optional<std::vector<std::string>> names = names_in(src);
        if (!names || tvk_stat(src, status) != 0) {
            note_cause();
            ktl::report("_copy_dir entry exit(1) %d(%s) src >%s<-\n", errno, std::strerror(errno),
                        src.c_str());
            return false;
        }
        auto is_same = [&](const struct stat &other) {
            return other.st_dev == status.st_dev && other.st_ino == status.st_ino;
        };
        if (std::ranges::any_of(inside_, is_same)) {
            ktl::report("_copy_dir: ERROR copy into itself ->%s<-\n", src.c_str());
            return false;
        }
        inside_.push_back(status);
        bool complete = copy_entries(*names, src + '/', dst + '/');
        inside_.pop_back();
        return complete;
    }

    // True when all copies are on the disk. Started together: one after the other takes many times as long,
    // and a sync of the whole disk waits for what others write too.
    bool sync() {
        for (const std::string &file : copies_)
            if (!is_stopped())
                ::sync_file_range(ktl::unique_fd(tvk_open(file, O_RDONLY)).get(), 0, 0,
                                  SYNC_FILE_RANGE_WRITE);
        for (const std::string &file : copies_) {
            if (is_stopped())
                return false;
            if (!ktl::sync_file(ktl::unique_fd(tvk_open(file, O_RDONLY)).get())) {
                note_cause();
                ktl::report("_copy_dir: ERROR write to disk %d  ->%s<-\n", errno, file.c_str());
                return false;
            }
        }
        for (const std::string &folder : folders_)
            ktl::sync_folder(folder);
        return true;
    }

    int cause() const { return cause_; }

private:
    bool is_stopped() const { return stop_ && stop_->is_set(); }
    void note_cause() { cause_ = cause_ ? cause_ : errno; }

    bool copy_entries(const std::vector<std::string> &names, const std::string &src, const std::string &dst) {
        bool complete = true;
        folders_.push_back(dst);
        for (const std::string &name : names) {
            if (is_stopped())
                return false;
            std::string from = src + name, to = dst + name;
            int result = 0;
            if (is_folder(from))
                result = make_folder(to) && copy(from, to) ? 0 : 1;
            else
                result = copy_file(from, to);
            if (result != 0)
                note_cause();
            complete = complete && result == 0;
            if (result < 0) {
                ktl::report("_copy_dir: ERROR copy file %d  ->%s<-\n", errno, from.c_str());
                break;
            }
        }
        return complete;
    }

    int copy_file(const std::string &from, const std::string &to) {
        if (flags_ & COPY_KEEP_EXISTING && tvk_exists(to))
            return 0;
        struct stat status {};
        if (tvk_stat(from, status) == 0 && !S_ISREG(status.st_mode)) {
            errno = ENOTSUP; // reading a pipe could wait for ever
            return -1;
        }
        copies_.push_back(to);
        return tvk_copy_file(from, to, flags_ | COPY_LAZY | (holds_password(from) ? COPY_SECRET : 0));
    }

    int flags_;
    const ktl::stop_flag *stop_;
    std::vector<struct stat> inside_; // the destination, and the folders around the one being copied
    std::vector<std::string> copies_, folders_;
    int cause_ = 0; // the errno of what failed first
};

// Slashes at the end would make the system follow it.
std::optional<std::string> as_link(std::string path) {
    path.erase(path.find_last_not_of('/') + 1);
    struct stat status {};
    return ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode) ? std::optional(path)
                                                                          : std::nullopt;
}

bool remove_folder(const std::string &path, unsigned flags) {
    if (tvk_rmdir(path) == 0)
        return true;
    bool is_warning = flags & DEL_DIR_WARN;
    LogPrint(1, "_del_dir: %s delete dir %d  ->%s<-\n", is_warning ? "WARNING" : "ERROR", errno,
             path.c_str());
    return is_warning;
}

int delete_contents(const std::string &path, unsigned flags) {
    LogPrint(1, "_del_dir: entry len=%d ->%s<-\n", int(path.size()), path.c_str());
    std::optional<std::vector<std::string>> names = names_in(path);
    if (!names) {
        LogPrint(1, "_del_dir entry  exit(1) %d ->%s<-\n", errno, path.c_str());
        return 1;
    }
    for (const std::string &name : *names) {
        LogPrint(1, "_del_dir: d_name  >%s<>%s<\n", path.c_str(), name.c_str());
        std::string entry = path + '/' + name;
        struct stat status {};
        if (::lstat(entry.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) {
            // With a file left in it, the folder that stays is more than a warning.
            const bool is_emptied = delete_contents(entry, flags) == 0;
            if (!remove_folder(entry, is_emptied ? flags : 0))
                return 1;
        } else if (tvk_unlink(entry) != 0) {
            LogPrint(1, "_del_dir: ERROR unlink file %d  ->%s<-\n", errno, entry.c_str());
            return 1;
        }
    }
    LogPrint(1, "_del_dir: exit ->%s<-\n", path.c_str());
    return 0;
}

// The number of files that stand directly in the folder.
int prune(const std::string &path) {
    LogPrint(1, "_del_dir_empty: entry ->%s<-\n", path.c_str());
    std::optional<std::vector<std::string>> names = names_in(path);
    if (!names) {
        LogPrint(1, "_del_dir_empty entry  exit(1) %d ->%s<-\n", errno, path.c_str());
        return 1;
    }
    int files = 0;
    for (const std::string &name : *names) {
        std::string entry = path + '/' + name;
        struct stat status {};
        if (::lstat(entry.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
            files++;
        else if (prune(entry) == 0)
            tvk_rmdir(entry); // stays when a folder in it has files
    }
    LogPrint(1, "_del_dir_empty: exit ->%s<-\n", path.c_str());
    return files;
}

} // namespace

int copy_dir(cstr src, cstr dst, int flags, const ktl::stop_flag *stop) {
    tree_copy tree(dst, flags, stop);
    const bool done = tree.copy(src.str(), dst.str()) && tree.sync();
    errno = tree.cause();
    return done ? 0 : 1;
}

int del_dir_files(cstr path) {
    return delete_contents(path.str(), 0);
}

int del_dir(cstr path) {
    if (std::optional<std::string> link = as_link(path.str()))
        return tvk_unlink(link) == 0 ? 0 : -1;
    int error = delete_contents(path.str(), 0);
    if (error || tvk_rmdir(path) == 0)
        return error;
    LogPrint(1, "del_dir: ERROR delete ->%s<-\n", path.c_str());
    return -1;
}

int del_dir_ext(cstr path, unsigned flags) {
    if (flags & DEL_DIR_SELF && as_link(path.str()))
        return del_dir(path);
    if (delete_contents(path.str(), flags) != 0) {
        LogPrint(1, "del_dir_ext: ERROR(1) delete ->%s<-\n", path.c_str());
        return 1;
    }
    if (!(flags & DEL_DIR_SELF) || tvk_rmdir(path) == 0)
        return 0;
    if (flags & DEL_DIR_WARN) {
        LogPrint(1, "del_dir_ext: WARNING delete ->%s<-\n", path.c_str());
        return 0;
    }
    LogPrint(1, "del_dir_ext: ERROR(2) delete ->%s<-\n", path.c_str());
    return -1;
}

int del_dir_empty(cstr path) {
    prune(path.str());
    return 0;
}
