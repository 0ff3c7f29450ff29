// A place for what a program makes in passing.
#pragma once

#include "base/core/file_io.h"

#include <future>
#include <memory>
#include <string>
#include <vector>

namespace ktl {

// For the start of a program: what killed ones left in the environment's temporary folder goes, beside the
// main thread, since it may be large.
std::future<void> remove_left_work_folders();

// A new folder below `parent`, or the environment's temporary one, in that of this machine and account. It
// goes with this object; after a kill the next one that is made there removes it, unless it is kept.
class work_folder {
public:
    explicit work_folder(cstr parent = nullptr);
    // Takes over those that programs left there, when they ended, with what nobody has saved. They stay until
    // they are not kept any more.
    static std::vector<std::unique_ptr<work_folder>> left_below(cstr parent);
    ~work_folder();
    work_folder(const work_folder &) = delete;

    const std::string &path() const { return path_; } // of no folder when it could not be made
    std::string operator/(cstr name) const;
    // Makes it an empty folder; false when that fails.
    [[nodiscard]] bool clear() const;
    // It holds, or holds no longer, what nobody has saved yet: then it stays.
    void keep(bool on);

private:
    work_folder(std::string path, unique_fd lock)
        : path_(std::move(path)), lock_(std::move(lock)), kept_(true) {}

    std::string path_;
    unique_fd lock_; // on a file beside the folder, which is not empty when the folder is kept
    bool kept_ = false;
};

} // namespace ktl
