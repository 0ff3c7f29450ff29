// What a job's folder may hold after the power has failed.
#include "base/core/file_io.h"
#include "base/files/dir.h"
#include "test-disk/disk_watch.h"
#include "test-pages/capture_folder.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <mutex>
#include <random>

using namespace ktl::test;
namespace fs = std::filesystem;

namespace {

// Cuts the power at every wait for the disk. What was not waited for until then is on disk or is not, as the
// dice fall, and of the changes to a file perhaps the first part.
class power_cuts {
public:
    power_cuts(fs::path job, fs::path remains) : job_(std::move(job)), remains_(std::move(remains)) {
        for (const auto &entry : fs::recursive_directory_iterator(job_))
            if (entry.is_regular_file())
                note_file(ktl::unique_fd(::open(entry.path().c_str(), O_RDONLY)).get());
            else
                synced_names_[entry.path()] = names_in(entry.path());
        synced_names_[job_] = names_in(job_);
    }

    void cut(int times) {
        const std::lock_guard lock(busy_);
        while (times-- > 0) {
            cuts_.push_back(remains_ / std::to_string(cuts_.size()));
            leave(job_, cuts_.back());
        }
    }

    std::size_t count() const { return cuts_.size(); }
    // There are no more; gives the folders that remained.
    std::vector<std::string> end() {
        watch_.reset();
        return cuts_;
    }

private:
    struct file {
        ktl::unique_fd fd; // keeps the number from being given to another file
        std::string synced;
    };
    using names = std::map<std::string, ino_t>; // 0: a folder

    file &file_of(int fd) {
        struct stat st {};
        ::fstat(fd, &st);
        file &found = files_[st.st_ino];
        if (!found.fd) // opened anew, as a duplicate would hold its locks
            found.fd.reset(::open(("/proc/self/fd/" + std::to_string(fd)).c_str(), O_RDONLY));
        return found;
    }

    static std::string contents(int fd) {
        struct stat st {};
        ::fstat(fd, &st);
        std::string bytes(std::size_t(st.st_size), '\0');
        bytes.resize(std::size_t(ktl::read_all_at(fd, bytes.data(), bytes.size(), 0)));
        return bytes;
    }

    void note_file(int fd) { file_of(fd).synced = contents(fd); }

    names names_in(const fs::path &folder) {
        names found;
        for (const auto &entry : fs::directory_iterator(folder)) {
            if (tvk_is_lock_or_temp_file(entry.path().c_str()))
                continue;
            struct stat st {};
            const ktl::unique_fd fd(::open(entry.path().c_str(), O_RDONLY));
            if (::fstat(fd.get(), &st) == 0 && !S_ISDIR(st.st_mode))
                file_of(fd.get());
            found[entry.path().filename()] = S_ISDIR(st.st_mode) ? 0 : st.st_ino;
        }
        return found;
    }

    void after(int fd) {
        const std::lock_guard lock(busy_);
        struct stat st {};
        ::fstat(fd, &st);
        if (S_ISDIR(st.st_mode)) {
            const fs::path folder = fs::read_symlink("/proc/self/fd/" + std::to_string(fd));
            synced_names_[folder] = names_in(folder);
        } else {
            note_file(fd);
        }
    }

    void leave(const fs::path &folder, const fs::path &target) {
        fs::create_directories(target);
        const names now = names_in(folder);
        for (const auto &[name, number] : random_() % 2 ? now : synced_names_[folder]) {
            if (!number) {
                leave(folder / name, target / name);
                continue;
            }
            const file &found = files_.at(number);
            std::string bytes = contents(found.fd.get());
            const std::size_t written =
                random_() % 2 ? random_() % 2 * bytes.size() : random_() % (bytes.size() + 1);
            if (written < bytes.size())
                bytes =
                    bytes.substr(0, written) + found.synced.substr(std::min(written, found.synced.size()));
            write_file(target / name, bytes);
        }
    }

    const fs::path job_, remains_;
    std::mutex busy_;
    std::map<ino_t, file> files_;
    std::map<fs::path, names> synced_names_;
    std::vector<std::string> cuts_;
    std::mt19937 random_{1};
    std::unique_ptr<disk_watch> watch_ =
        std::make_unique<disk_watch>([this](int) { cut(3); }, [this](int fd) { after(fd); });
};

// Image, preview and info file belong together.
bool is_whole(const img_store &store, int place) {
    const std::string word = read_file(store.file(place, IMG_DATA_IMAGE));
    return !word.empty() && read_file(store.file(place, IMG_DATA_PREVIEW)) == word
           && read_file(store.file(place, IMG_DATA_INFO)).find('"' + word + '"') != std::string::npos;
}

TEST(PowerCut, LeavesThePagesAsTheyWereOrAsTheyBecome) {
    const capture_folder job(plain_script, "/dev/shm"); // the cuts are made here, and need no disk
    std::unique_ptr<img_store> store = img_store::open(job.capture);
    for (const char *word : {"a", "b", "c"})
        ASSERT_TRUE(store_page(*store, job.page(word)));
    auto scan = [&](const char *word, int mode, int place) {
        img_page_data_t page = job.page(word);
        return [&store, page, mode, place] { return store_page(*store, page, mode, place) > 0; };
    };
    const std::pair<const char *, std::function<bool()>> steps[] = {
        {"append", scan("d", IMG_MODE_APPEND, 0)},
        {"insert", scan("e", IMG_MODE_INSERT, 2)},
        {"replace", scan("f", IMG_MODE_REPLACE, 2)},
        {"rescan", scan("g", IMG_MODE_VIRTUAL_RESCAN, 2)},
        {"undo", [&] { return store->undo_rescan(2, false).has_value(); }},
        {"delete", [&] { return store->remove(2); }},
        {"put back", [&] { return store->insert_deleted(1); }}};
    for (const auto &[name, step] : steps) {
        SCOPED_TRACE(name);
        const std::string old = words_of(*store);
        power_cuts cuts(job.capture, job.folder / name);
        ASSERT_TRUE(step());
        const std::size_t during = cuts.count();
        cuts.cut(8); // what was reported as done stays
        const std::vector<std::string> remains = cuts.end();
        int was_old = 0;
        for (std::size_t i = 0; i < remains.size(); i++) {
            const std::string &capture = remains[i];
            const bool lost_list = i >= during && i % 2; // its trace has everything, too
            if (lost_list)
                fs::remove(capture + "/file-list");
            const std::unique_ptr<img_store> found = img_store::open(capture);
            ASSERT_TRUE(found && found->was_rebuilt() == lost_list) << capture;
            const std::string words = words_of(*found);
            was_old += words == old;
            EXPECT_TRUE(words == words_of(*store) || (words == old && i < during)) << capture << " " << words;
            for (int place = 1; place <= found->count(); place++)
                EXPECT_TRUE(is_whole(*found, place)) << capture << " " << place;
        }
        EXPECT_GT(was_old, 0);
    }
}

} // namespace
