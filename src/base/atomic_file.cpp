#include "base/atomic_file.h"

#include "base/file_io.h"

#include <cerrno>
#include <fcntl.h>
#include <random>
#include <sys/stat.h>

namespace {

std::error_code last_error() {
    return {errno ? errno : EIO, std::generic_category()};
}

std::string random_suffix() {
    static const char letters[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    std::string suffix = ".";
    for (int i = 0; i < 8; i++)
        suffix += letters[random() % 36];
    return suffix + ".tmp";
}

// A rename is durable only when the folder that holds the name is.
void sync_folder(const std::string &path) {
    std::size_t slash = path.rfind('/');
    std::string folder = slash == std::string::npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
    ktl::unique_fd fd(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (fd)
        ::fsync(fd.get());
}

} // namespace

atomic_file::atomic_file(cstr target, unsigned mode) : target_(target.str()) {
    // A link keeps pointing at the file that it names: that file is the one to replace.
    if (char *real = ::realpath(target_.c_str(), nullptr)) {
        target_ = real;
        std::free(real);
    }
    struct stat old {};
    bool exists = ::stat(target_.c_str(), &old) == 0;
    int fd = -1;
    for (int tries = 0; tries < 100 && fd < 0; tries++) {
        temporary_ = target_ + random_suffix();
        fd = ::open(temporary_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, exists ? 0600 : mode);
        if (fd < 0 && errno != EEXIST)
            break;
    }
    if (fd < 0) {
        error_ = last_error();
        temporary_.clear();
        return;
    }
    if (exists) {
        // Owner first, since changing it clears mode bits. Keeping a foreign owner is not always allowed.
        if (::fchown(fd, old.st_uid, old.st_gid) != 0)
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

std::error_code atomic_file::commit() {
    if (!stream_)
        return error_ ? error_ : std::make_error_code(std::errc::bad_file_descriptor);
    errno = 0;
    bool written = !std::ferror(stream_) && std::fflush(stream_) == 0 && ::fsync(::fileno(stream_)) == 0;
    if (!written)
        error_ = last_error();
    if (std::fclose(std::exchange(stream_, nullptr)) != 0 && !error_)
        error_ = last_error();
    if (!error_ && ::rename(temporary_.c_str(), target_.c_str()) != 0)
        error_ = last_error();
    if (error_) {
        discard();
        return error_;
    }
    temporary_.clear();
    sync_folder(target_);
    return {};
}

void atomic_file::discard() {
    if (stream_)
        std::fclose(std::exchange(stream_, nullptr));
    if (!temporary_.empty())
        ::unlink(temporary_.c_str());
    temporary_.clear();
}
