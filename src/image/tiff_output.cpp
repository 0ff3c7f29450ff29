/*
 * Hands libtiff callbacks that write into the file that will replace the target, or first into an
 * unlinked scratch file. The constructor picks one, copies the old content for appending and opens
 * the TIFF; the callbacks then share position_ and pending_, a run of consecutive bytes. commit
 * closes the TIFF, flushes, copies the scratch file over and replaces the target.
 */
#include "image/tiff_output.h"

#include "base/core/file_io.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

tiff_output::tiff_output(cstr target, const std::string &mode, unsigned permissions, cstr scratch)
    : file_(target, permissions) {
    // Replacing a file needs no right to write into it, but taking that right away protects it.
    if (!file_.stream() || (tvk_exists(target) && tvk_access(target, W_OK) != 0))
        return;
    struct stat there {
    }, here{};
    // fd() leads to the scratch file as soon as there is one; if mkostemp fails, the work goes on
    // in file_.
    if (!scratch.empty() && ::fstat(file_.fd(), &there) == 0 && tvk_stat(scratch, here) == 0
        && there.st_dev != here.st_dev) {
        std::string name = scratch.str() + "/tiff-XXXXXX";
        scratch_.reset(::mkostemp(name.data(), O_CLOEXEC));
        if (scratch_)
            ::unlink(name.c_str());
    }
    if (mode[0] == 'a') {
        ktl::unique_fd old(tvk_open(target, O_RDONLY));
        // A missing target is no error: appending then starts with an empty file. Other failures
        // leave tiff() null.
        if (old ? !ktl::copy_fd(old.get(), fd()) : errno != ENOENT)
            return;
        flushed_size_ = ::lseek(fd(), 0, SEEK_END);
    }
    tiff_.reset(TIFFClientOpen(target.c_str(), mode.c_str(), this, read, write, seek, close, length, nullptr,
                               nullptr));
}

tiff_output::~tiff_output() {
    // Closing can still call write, which from here on claims success and stores nothing.
    given_up_ = true;
    tiff_.reset();
}

off_t tiff_output::size() const {
    // After a jump back the buffer may lie inside the file: 5000 bytes flushed and 8 pending at 4
    // still make 5000.
    return std::max(flushed_size_, pending_at_ + static_cast<off_t>(pending_.size()));
}

bool tiff_output::commit(bool to_disk) {
    // Closing may put more into pending_, so it comes before flush.
    tiff_.reset();
    return flush() && !failed_ && (!scratch_ || ktl::copy_fd_range(scratch_.get(), 0, size(), file_.fd()))
           && !file_.commit(to_disk);
}

bool tiff_output::flush() {
    if (given_up_)
        return true;
    if (!ktl::write_all_at(fd(), pending_.data(), pending_.size(), pending_at_))
        failed_ = true;
    // Has to be taken before pending_at_ moves on, or the piece would count twice.
    flushed_size_ = size();
    pending_at_ += pending_.size();
    pending_.clear();
    return !failed_;
}

tmsize_t tiff_output::read(thandle_t self, void *data, tmsize_t size) {
    auto &out = *static_cast<tiff_output *>(self);
    if (!out.flush())
        return -1;
    ssize_t count = ktl::read_all_at(out.fd(), data, size, out.position_);
    out.position_ += std::max<ssize_t>(count, 0);
    return count;
}

tmsize_t tiff_output::write(thandle_t self, void *data, tmsize_t size) {
    constexpr tmsize_t enough = 1 << 20;
    auto &out = *static_cast<tiff_output *>(self);
    if (out.given_up_)
        return size;
    bool continues = out.position_ == out.pending_at_ + static_cast<off_t>(out.pending_.size());
    if (!continues || out.pending_.size() + size > enough) {
        if (!out.flush())
            return -1;
        out.pending_at_ = out.position_;
    }
    // A piece of 1 MiB or more goes straight to the file; pending_ is empty by then, so the order
    // of writes is kept.
    if (size < enough)
        out.pending_.append(static_cast<const char *>(data), size);
    else if (ktl::write_all_at(out.fd(), data, size, out.position_))
        out.flushed_size_ = std::max(out.flushed_size_, out.pending_at_ += size);
    else
        out.failed_ = true;
    out.position_ += size;
    return out.failed_ ? -1 : size;
}

toff_t tiff_output::seek(thandle_t self, toff_t offset, int whence) {
    auto &out = *static_cast<tiff_output *>(self);
    out.position_ = offset + (whence == SEEK_CUR ? out.position_ : whence == SEEK_END ? out.size() : 0);
    return out.position_;
}

int tiff_output::close(thandle_t) {
    return 0;
}

toff_t tiff_output::length(thandle_t self) {
    return static_cast<tiff_output *>(self)->size();
}
