// A network share as real ones behave: it hangs, goes away, and forgets locks. share_fs.cpp tells all it
// does.
#pragma once

#include "test-support/temp_dir.h"

#include <string>
#include <sys/types.h>
#include <vector>

namespace ktl::test {

class share {
public:
    // A mount of `folder`, which the server keeps; two of them are the mounts of two machines. Without a
    // /dev/fuse that opens the test is skipped; where the mount fails in spite of it, it fails. `options`:
    // "-locks" or "-no-locks", "-ignore-case", "-type=" and that of the mount.
    explicit share(const std::string &folder, const std::vector<std::string> &options = {});
    // Of a folder of its own.
    share() : share("") {}
    ~share();
    share(const share &) = delete;

    const std::string &path() const { return path_; }
    std::string operator/(std::string_view name) const { return path_ + '/' + std::string(name); }
    // The same folder on the server, where the test can always look.
    const std::string &folder() const { return folder_; }

    // From now on, for all mounts of the folder: any words of share_fs.cpp, such as "hang". "" behaves well.
    void behave(const std::string &words) const { write_file(folder_ + ".mode", words); }
    // Also for those who have files open there, as when a cable is pulled for good. An empty folder of this
    // machine is left in its place.
    void unmount();
    // Again.
    void mount();

private:
    const temp_dir place_{"/dev/shm"};
    const std::string folder_, path_;
    const std::vector<std::string> options_;
    pid_t server_ = 0;
};

} // namespace ktl::test
