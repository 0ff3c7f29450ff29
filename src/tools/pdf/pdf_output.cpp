#include "tools/pdf/pdf_output.h"

#include "base/files/copy.h"
#include "base/files/misc_io.h"

bool pdf_output::open(const std::string &target) {
    // Replacing a file needs no right to write into it, but taking that right away protects it.
    if (tvk_exists(target) && tvk_access(target, W_OK) != 0)
        return false;
    file_.emplace(target);
    return file_->stream();
}

void pdf_output::open(ktl::unique_fd target) {
    fd_ = std::move(target);
}

int pdf_output::write(const void *data, std::size_t count) {
    constexpr std::size_t enough = 1 << 16;
    pending_.append(static_cast<const char *>(data), count);
    if (pending_.size() >= enough)
        flush();
    return static_cast<int>(count);
}

bool pdf_output::copy(int in, off_t offset, off_t size) {
    flush();
    if (!failed_ && !ktl::copy_fd_range(in, offset, size, fd()))
        failed_ = true;
    return !failed_;
}

bool pdf_output::commit() {
    flush();
    return !failed_ && (!file_ || !file_->commit(false));
}

void pdf_output::flush() {
    if (!failed_ && !ktl::write_all(fd(), pending_))
        failed_ = true;
    pending_.clear();
}
