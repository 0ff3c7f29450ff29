// A TIFF file that takes its target's place as a whole or not at all.
#pragma once

#include "base/core/file_io.h"
#include "base/files/atomic_file.h"
#include "image/tvk_img_check.h"

#include <string>

class tiff_output {
public:
    // `mode` is that of TIFFOpen. With "a" the new pages follow those of the target. A new file gets
    // `permissions` less the umask. The library goes back in a file, where the clients of some shares only
    // write on: for a target on another disk than `scratch`, the file is made in that folder first.
    tiff_output(cstr target, const std::string &mode, unsigned permissions = 0666, cstr scratch = nullptr);
    ~tiff_output();
    tiff_output(const tiff_output &) = delete;
    tiff_output &operator=(const tiff_output &) = delete;

    TIFF *tiff() const { return tiff_.get(); } // null when it cannot be made
    off_t size() const;
    // Call once, after the last directory was written. `to_disk` is that of atomic_file.
    [[nodiscard]] bool commit(bool to_disk = false);

private:
    // The library's view of the file. It writes in small pieces, which are gathered here.
    static tmsize_t read(thandle_t self, void *data, tmsize_t size);
    static tmsize_t write(thandle_t self, void *data, tmsize_t size);
    static toff_t seek(thandle_t self, toff_t offset, int whence);
    static int close(thandle_t self);
    static toff_t length(thandle_t self);
    bool flush();
    int fd() const { return scratch_ ? scratch_.get() : file_.fd(); }

    atomic_file file_;
    ktl::unique_fd scratch_; // of a file without a name
    off_t position_ = 0;
    off_t flushed_size_ = 0;
    std::string pending_;  // not written yet,
    off_t pending_at_ = 0; // for this place
    bool failed_ = false;
    bool given_up_ = false; // closing it still writes, but for nothing
    tiff_ptr tiff_;
};
