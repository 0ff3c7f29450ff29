#include "base/files/atomic_file.h"

#include "base/core/file_io.h"
#include "base/files/misc_io.h"

#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <random>
#include <sys/stat.h>

namespace {

std::error_code last_error() {
    return {errno ? errno : EIO, std::generic_category()};
}

// A dot, the target's name, cut where the system would not take a longer one, and a random end.
std::string temporary_name(const std::string &target) {
    static const char letters[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    std::string suffix = ".xxxxxxxx.tmp";
    for (int i = 1; i <= 8; i++)
        suffix[i] = letters[random() % 36];
    std::size_t name = target.rfind('/') + 1; // npos + 1 is 0
    return target.substr(0, name) + '.' + target.substr(name, NAME_MAX - 1 - suffix.size()) + suffix;
}

// The first name beside the target with which `use` does not fail; empty, with errno set, when none works.
template <typename Use>
std::string try_names(const std::string &target, Use use) {
    for (int tries = 0; tries < 100; tries++) {
        std::string name = temporary_name(target);
        if (use(name.c_str()) >= 0)
            return name;
        if (errno != EEXIST)
            break;
    }
    return {};
}

// The way to an open file that has no name.
constexpr const char *descriptor_links = "/proc/self/fd/";

} // namespace

std::string atomic_file_target(cstr temporary_name) {
    std::string_view name = temporary_name.view();
    const std::size_t end = std::string_view(".xxxxxxxx.tmp").size();
    return name.size() > 1 + end && name.starts_with('.') && name.ends_with(".tmp")
                   && name[name.size() - end] == '.'
               ? std::string(name.substr(1, name.size() - 1 - end))
               : "";
}

atomic_file::atomic_file(cstr target, unsigned mode, bool replace_link) : target_(target.str()) {
    if (char *real = replace_link ? nullptr : ::realpath(target_.c_str(), nullptr)) {
        target_ = real;
        std::free(real);
    }
    struct stat old {};
    bool exists = ::lstat(target_.c_str(), &old) == 0 && !S_ISLNK(old.st_mode);
    if (exists && !S_ISREG(old.st_mode)) {
        // Renaming over a device such as /dev/null would take it away from everybody.
        error_ = std::make_error_code(S_ISDIR(old.st_mode) ? std::errc::is_a_directory
                                                           : std::errc::operation_not_supported);
        return;
    }
    if (exists)
        mode = 0600;
    // Without a name until it is whole, so that a killed program leaves nothing behind.
    int fd = -1;
    std::string folder = target_.substr(0, target_.rfind('/') + 1);
    if (::access(descriptor_links, X_OK) == 0)
        fd = ::open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
    if (fd < 0) // some network file systems cannot do that
        temporary_ = try_names(target_, [&](const char *name) {
            return fd = ::open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        });
    if (fd < 0) {
        error_ = last_error();
        return;
    }
    if (exists) {
        // Owner first, since changing it clears mode bits. Only the superuser may keep a foreign owner, but
        // the members of a group keep sharing the file.
        if (::fchown(fd, old.st_uid, old.st_gid) != 0 && ::fchown(fd, uid_t(-1), old.st_gid) != 0)
            errno = 0;
        ::fchmod(fd, old.st_mode & 07777);
    }
    stream_ = ::fdopen(fd, "w+");
    if (!stream_) {
        error_ = last_error();
        ::close(fd);
        discard();
    }
}

atomic_file::~atomic_file() {
    discard();
}

int atomic_file::fd() const {
    return stream_ ? ::fileno(stream_) : -1;
}

std::error_code atomic_file::commit(bool to_disk) {
    if (!stream_)
        return error_ ? error_ : std::make_error_code(std::errc::bad_file_descriptor);
    errno = 0;
    bool written =
        !std::ferror(stream_) && std::fflush(stream_) == 0 && (!to_disk || ktl::sync_file(::fileno(stream_)));
    if (!written)
        error_ = last_error();
    if (!error_ && temporary_.empty()) {
        std::string file = descriptor_links + std::to_string(fd());
        auto link = [&](const char *name) {
            return ::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
        };
        // A new file gets its own name at once, so that a kill cannot leave it under another.
        temporary_ = link(target_.c_str()) == 0 ? target_ : try_names(target_, link);
        if (temporary_.empty())
            error_ = last_error();
    }
    if (std::fclose(std::exchange(stream_, nullptr)) != 0 && !error_)
        error_ = last_error();
    if (!error_ && temporary_ != target_ && tvk_rename(temporary_, target_) != 0)
        error_ = last_error();
    if (error_) {
        discard();
        return error_;
    }
    temporary_.clear();
    if (to_disk)
        ktl::sync_folder(target_);
    return {};
}

void atomic_file::discard() {
    if (stream_)
        std::fclose(std::exchange(stream_, nullptr));
    if (!temporary_.empty())
        ::unlink(temporary_.c_str());
    temporary_.clear();
}
