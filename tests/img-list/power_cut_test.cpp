// What a job's folder may hold after the power has failed.
#include "base/files/copy.h"
#include "img-name/page_path.h"
#include "test-disk/power_cuts.h"
#include "test-pages/capture_folder.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>

using namespace ktl::test;
namespace fs = std::filesystem;

namespace {

// Image, preview and info file belong together.
bool is_whole(const img_store &store, int place) {
    // `page` writes the same word into all three files, so files of different pages or versions
    // give themselves away here. An empty image does not count as whole.
    const std::string word = read_file(store.file(place, IMG_DATA_IMAGE));
    return !word.empty() && read_file(store.file(place, IMG_DATA_PREVIEW)) == word
           && read_file(store.file(place, IMG_DATA_INFO)).find('"' + word + '"') != std::string::npos;
}

TEST(PowerCut, AFileIsOnItsNewDiskBeforeItLeavesTheOld) {
    // The two folders are meant to lie on different file systems, where a move is a copy followed
    // by a removal. The source must still exist when the watch reports the new file.
    const temp_dir here, there("/dev/shm");
    write_file(here / "page", "page");
    bool is_safe = false;
    const disk_watch watch([](int) {}, [&](int) { is_safe |= file_exists(here / "page"); });
    ASSERT_EQ(tvk_move_file(here / "page", there / "page"), 0);
    EXPECT_TRUE(is_safe);
}

TEST(PowerCut, APagesFilesAreOnDiskBeforeTheListNamesThem) {
    const capture_folder job(plain_script, "/dev/shm");
    const std::unique_ptr<img_store> store = img_store::open(job.capture);
    // Files are known by their inodes, since a page file may be synced under one name and renamed
    // afterwards; the inode stays the same.
    std::set<ino_t> synced;
    struct stat file {};
    const disk_watch watch([&](int fd) { synced.insert(::fstat(fd, &file) == 0 ? file.st_ino : 0); },
                           [](int) {});
    for (int action : {IMG_ACTION_MOVE, IMG_ACTION_IN_PLACE}) {
        ASSERT_TRUE(store->begin(IMG_MODE_APPEND, 0) && store->new_image(0));
        // `new_image` has already taken an id, so the current page is next_id - 1. For the move
        // the source is a file of its own, in place it is the final file itself.
        const std::string image = job.capture + "/images/" + page_id(store->head().next_id - 1),
                          source = action == IMG_ACTION_MOVE ? job.file("a") : image;
        write_file(source, "a");
        ASSERT_TRUE(store->put_data({.file = source, .action = action}) && store->commit());
        ASSERT_EQ(::stat(image.c_str(), &file), 0);
        EXPECT_TRUE(synced.contains(file.st_ino)) << action;
    }
}

TEST(PowerCut, LeavesThePagesAsTheyWereOrAsTheyBecome) {
    const capture_folder job(plain_script, "/dev/shm"); // the cuts are made here, and need no disk
    std::unique_ptr<img_store> store = img_store::open(job.capture);
    for (const char *word : {"a", "b", "c"})
        ASSERT_TRUE(store_page(*store, job.page(word)));
    // The files of the page are made right here, when the table of steps is built, and thus before
    // any cut is recorded. Only the transaction itself runs under watch.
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
        // Remains before this index come from the time of the step and may show the old or the new
        // pages. Those from here on must show the new ones, because the step had reported success.
        const std::size_t during = cuts.count();
        cuts.cut(8); // what was reported as done stays
        const std::vector<std::string> remains = cuts.end();
        int was_old = 0;
        for (std::size_t i = 0; i < remains.size(); i++) {
            const std::string &capture = remains[i];
            // Every second one of the late remains loses its list and has to be rebuilt from the
            // trace; the others must open without a rebuild.
            const bool lost_list = i >= during && i % 2; // its trace has everything, too
            if (lost_list)
                fs::remove(capture + "/file-list");
            const std::unique_ptr<img_store> found = img_store::open(capture);
            ASSERT_TRUE(found && found->was_rebuilt() == lost_list) << capture;
            const std::string words = words_of(*found);
            was_old += words == old;
            // A rebuilt list may have a deleted page again, at its end.
            EXPECT_TRUE(words == words_of(*store) || (words == old && i < during)
                        || (lost_list && words.starts_with(words_of(*store) + ' ')))
                << capture << " " << words;
            // With a rebuilt list only the places that the store has are checked, not a deleted
            // page that may follow them.
            for (int place = 1; place <= (lost_list ? store->count() : found->count()); place++)
                EXPECT_TRUE(is_whole(*found, place)) << capture << " " << place;
        }
        // Without a cut that still shows the old pages the test would have missed the moments
        // before the change took effect.
        EXPECT_GT(was_old, 0);
    }
}

} // namespace
