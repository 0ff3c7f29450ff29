/*
 * Builds copies of a folder as a power cut might leave it, by mixing at random what is there now
 * with what was last synced. It holds an open descriptor and the synced bytes of each file, and
 * the synced names of each folder. One callback of the disk_watch writes copies through cut and
 * leave, the other records in after what has reached the disk. Both work under busy_.
 */
#include "test-disk/power_cuts.h"

#include "base/files/dir.h"
#include "test-support/temp_dir.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace ktl::test {

namespace {

namespace fs = std::filesystem;

std::string contents(int written) { // which may be open for writing only
    const unique_fd file(::open(("/proc/self/fd/" + std::to_string(written)).c_str(), O_RDONLY | O_CLOEXEC));
    const int fd = file.get();
    struct stat st {};
    ::fstat(fd, &st);
    std::string bytes(std::size_t(st.st_size), '\0');
    bytes.resize(std::size_t(read_all_at(fd, bytes.data(), bytes.size(), 0)));
    return bytes;
}

} // namespace

power_cuts::power_cuts(fs::path folder, fs::path remains, int times)
    : folder_(std::move(folder)), remains_(std::move(remains)) {
    // Comes before the watch, so that no callback meets an empty state; so it needs no lock.
    note_all();
    watch_ = std::make_unique<disk_watch>([this, times](int) { cut(times); }, [this](int fd) { after(fd); });
}

void power_cuts::cut(int times) {
    const std::lock_guard lock(busy_);
    while (times-- > 0) {
        // The name is the count before the push: a first call with 3 leaves 0, 1 and 2, the next
        // one 3, 4 and 5.
        cuts_.push_back(remains_ / std::to_string(cuts_.size()));
        leave(folder_, cuts_.back());
    }
}

void power_cuts::settle() {
    const std::lock_guard lock(busy_);
    files_.clear();
    synced_names_.clear();
    note_all();
}

std::vector<std::string> power_cuts::end() {
    watch_.reset();
    return cuts_;
}

power_cuts::file &power_cuts::file_of(int fd) {
    struct stat st {};
    ::fstat(fd, &st);
    // A new entry has an empty `synced`: until note_file runs for it, none of its bytes count as
    // on disk.
    file &found = files_[st.st_ino];
    if (!found.fd) // opened anew, as a duplicate would hold its locks
        found.fd.reset(::open(("/proc/self/fd/" + std::to_string(fd)).c_str(), O_RDONLY | O_CLOEXEC));
    return found;
}

void power_cuts::note_file(int fd) {
    file_of(fd).synced = contents(fd);
}

void power_cuts::note_all() {
    synced_names_[folder_] = names_in(folder_);
    for (const auto &entry : fs::recursive_directory_iterator(folder_))
        if (entry.is_regular_file())
            note_file(unique_fd(::open(entry.path().c_str(), O_RDONLY | O_CLOEXEC)).get());
        else
            synced_names_[entry.path()] = names_in(entry.path());
}

power_cuts::names power_cuts::names_in(const fs::path &folder) {
    names found;
    for (const auto &entry : fs::directory_iterator(folder)) {
        if (tvk_is_lock_or_temp_file(entry.path().c_str()))
            continue;
        struct stat st {};
        const unique_fd fd(::open(entry.path().c_str(), O_RDONLY | O_CLOEXEC));
        // leave looks numbers up with files_.at, so each file needs its entry once a name refers
        // to it.
        if (::fstat(fd.get(), &st) == 0 && !S_ISDIR(st.st_mode))
            file_of(fd.get());
        found[entry.path().filename()] = S_ISDIR(st.st_mode) ? 0 : st.st_ino;
    }
    return found;
}

void power_cuts::after(int fd) {
    const std::lock_guard lock(busy_);
    struct stat st {};
    if (fd == disk_watch::whole_disk)
        return note_all();
    ::fstat(fd, &st);
    // A synced folder makes only its names durable, a synced file only its bytes.
    if (S_ISDIR(st.st_mode)) {
        const fs::path folder = fs::read_symlink("/proc/self/fd/" + std::to_string(fd));
        synced_names_[folder] = names_in(folder);
    } else {
        note_file(fd);
    }
}

void power_cuts::leave(const fs::path &folder, const fs::path &target) {
    fs::create_directories(target);
    const names now = fs::exists(folder) ? names_in(folder) : names();
    // The old names may include a file deleted since; its descriptor in files_ still gives the
    // bytes.
    for (const auto &[name, number] : random_() % 2 ? now : synced_names_[folder]) {
        if (!number) {
            leave(folder / name, target / name);
            continue;
        }
        const file &found = files_.at(number);
        std::string bytes = contents(found.fd.get());
        // Half the time none or all of the bytes, otherwise any length up to all. With "abcdef"
        // now, "ABCDEFGH" synced and 2 written, the copy holds "abCDEFGH"; with "A" synced, "ab".
        const std::size_t written =
            random_() % 2 ? random_() % 2 * bytes.size() : random_() % (bytes.size() + 1);
        if (written < bytes.size())
            bytes = bytes.substr(0, written) + found.synced.substr(std::min(written, found.synced.size()));
        write_file(target / name, bytes);
        struct stat st {};
        ::fstat(found.fd.get(), &st);
        const timespec times[] = {st.st_atim, st.st_mtim};
        ::utimensat(AT_FDCWD, (target / name).c_str(), times, 0);
    }
}

} // namespace ktl::test
