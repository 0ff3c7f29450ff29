// Where a document goes: into a file that takes its target's place when it is whole, or to a descriptor.
#pragma once

#include "base/core/file_io.h"
#include "base/files/atomic_file.h"

#include <cstddef>
#include <optional>
#include <string>
#include <sys/types.h>

class pdf_output {
public:
    [[nodiscard]] bool open(const std::string &target);
    void open(ktl::unique_fd target);

    // Failures are remembered, here and below.
    int write(const void *data, std::size_t count);
    // A part of a file, which does not pass through this program. False when it is not there or not written.
    [[nodiscard]] bool copy(int in, off_t offset, off_t size);
    bool failed() const { return failed_; }

    // Call once. False when anything was not written; the target is then as it was.
    [[nodiscard]] bool commit();

private:
    int fd() const { return file_ ? file_->fd() : fd_.get(); }
    void flush();

    std::optional<atomic_file> file_;
    ktl::unique_fd fd_;
    std::string pending_;
    bool failed_ = false;
};
