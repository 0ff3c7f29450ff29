// What a folder may hold after the power has failed.
#pragma once

#include "base/core/file_io.h"
#include "test-disk/disk_watch.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <vector>

namespace ktl::test {

// Cuts the power at every wait for the disk. What was not waited for until then is on disk or is not, as the
// dice fall, and of the changes to a file perhaps the first part.
class power_cuts {
public:
    // `times` at each wait. What remains of `folder` goes into numbered folders in `remains`.
    power_cuts(std::filesystem::path folder, std::filesystem::path remains, int times = 3);

    void cut(int times);
    // All that stands there now is on disk.
    void settle();
    std::size_t count() const { return cuts_.size(); }
    // There are no more; gives the folders that remained.
    std::vector<std::string> end();

private:
    struct file {
        unique_fd fd; // keeps the number from being given to another file
        std::string synced;
    };
    using names = std::map<std::string, ino_t>; // 0: a folder

    file &file_of(int fd);
    void note_file(int fd);
    void note_all();
    names names_in(const std::filesystem::path &folder);
    void after(int fd);
    void leave(const std::filesystem::path &folder, const std::filesystem::path &target);

    const std::filesystem::path folder_, remains_;
    std::mutex busy_;
    std::map<ino_t, file> files_;
    std::map<std::filesystem::path, names> synced_names_;
    std::vector<std::string> cuts_;
    std::mt19937 random_{1};
    std::unique_ptr<disk_watch> watch_;
};

} // namespace ktl::test
