// Page lists, traces and logs with a wrong byte: they must hide no image on disk, and the job goes on.
#include "img-list/img_store.h"
#include "test-pages/capture_folder.h"

#include <array>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>

using namespace ktl::test;
namespace fs = std::filesystem;

namespace {

// SetUp builds a job with a long history and keeps its list files in two states: `sound`, and
// `next` with one page more. A test damages a copy of these bytes, and `problem` puts them into a
// fresh copy of the job, opens it, compares the pages and goes on working on it.
class Damage : public testing::Test {
protected:
    // The files of a list. One that is empty is not there.
    struct list_files {
        std::string list, trace, log;
    };

    void SetUp() override {
        std::unique_ptr<img_store> store = img_store::open(job.capture);
        // The words go in with one call of add, which makes them one transaction; it returns 0
        // when it fails.
        auto put = [&](std::initializer_list<const char *> sheet, int mode, int place) {
            std::vector<img_page_data_t> pages;
            for (const char *word : sheet)
                pages.push_back(job.page(word));
            return store->add(mode, place, pages, img_store::origin::import) > 0;
        };
        const img_page_data_t placeholder{{.typ = IMG_DATA_PLACEHOLDER}};
        // All that an operator does to pages, so that the list has free slots, links in all directions and
        // saved versions.
        const std::function<bool()> steps[] = {
            [&] {
                return put({"a", "b", "c", "d", "e"}, IMG_MODE_APPEND, 0);
            },
            [&] { return store_page(*store, placeholder, IMG_MODE_INSERT, 3) == 3; },
            [&] {
                return put({"l", "r"}, IMG_MODE_VIRTUAL_RESCAN, 2);
            },
            [&] { return store->remove(1); },
            [&] { return store->insert_deleted(4); },
            [&] { return put({"D"}, IMG_MODE_VIRTUAL_RESCAN, 6); },
            [&] { return put({"DD"}, IMG_MODE_VIRTUAL_RESCAN, 6); },
            [&] { return store->remove(5); },
            [&] { return put({"f"}, IMG_MODE_INSERT, 2); },
            [&] { return put({"g"}, IMG_MODE_REPLACE, 2); },
            [&] { return store->remove(6) && store->insert_deleted(2); },
            [&] { return store->undo_rescan(2, false).has_value(); },
            [&] { return store->remove(3); },
            [&] { return store->remove(5); }};
        // The steps lead from "a b c d e" to "l D r _ e". The number in a message is the index of
        // the step that failed.
        for (const auto &step : steps) {
            ASSERT_TRUE(step()) << &step - steps;
            // As after a kill: the deleted page is still in the trash.
            const std::string copy = job.folder / "copy";
            fs::copy(job.capture, copy, fs::copy_options::recursive);
            const std::unique_ptr<img_store> killed = img_store::open(copy);
            ASSERT_TRUE(killed && !killed->was_rebuilt() && !killed->newer_images()) << &step - steps;
            EXPECT_EQ(words_of(*killed), words_of(*store)) << &step - steps;
            fs::remove_all(copy);
        }
        words = words_of(*store);
        pages = shown(*store);
        const std::string list = store->list()->list;
        sound = {read_file(list), read_file(list + "-trace")};
        // `next` has "z" at place 2. The folder is saved only after that, so it holds the files of
        // "z" even when the older `sound` list is put into it.
        ASSERT_TRUE(put({"z"}, IMG_MODE_INSERT, 2));
        next = {read_file(list), read_file(list + "-trace")};
        fs::copy(job.capture, saved, fs::copy_options::recursive);
    }

    // What the pages show, by their ids.
    static std::map<std::string, std::string> shown(const img_store &store) {
        // The texts of two pages with the same id are joined here, so that a doubled id shows up
        // as a wrong word.
        std::map<std::string, std::string> found;
        for (int place = 1; place <= store.count(); place++)
            if (const img_list_entry_t &page = store.entry(place);
                page.flag & IMG_FLAG_IMAGE && !(page.flag & IMG_FLAG_PLACEHOLDER)
                && file_exists(store.file(place, IMG_DATA_IMAGE)))
                found[page.image.str()] += read_file(store.file(place, IMG_DATA_IMAGE));
        return found;
    }

    void put_files(const list_files &files) {
        fs::remove_all(job.capture);
        // Links take the place of copies, as this runs once for each damaged byte.
        fs::copy(saved, job.capture, fs::copy_options::recursive | fs::copy_options::create_hard_links);
        const std::string list = job.capture + "/file-list";
        for (const auto &[name, bytes] :
             {std::pair(list, &files.list), {list + "-trace", &files.trace}, {list + "-log", &files.log}}) {
            // The name is still a link to the saved file. Writing to it without removing it first
            // would change the saved copy for all later cases.
            fs::remove(name);
            if (!bytes->empty())
                write_file(name, *bytes);
        }
    }

    // Empty when every page is there and the job can be worked on.
    std::string problem(const list_files &files, bool in_order) {
        put_files(files);
        std::unique_ptr<img_store> store = img_store::open(job.capture);
        if (!store)
            return "not opened";
        // An id that is not found gives an empty word in the comparison below, and so counts as
        // lost, too.
        auto now = shown(*store);
        for (const auto &[id, word] : pages)
            if (now[id] != word)
                return "lost " + word + " of " + words_of(*store);
        // More pages may follow, because the files of "z" are on disk though the `sound` list does
        // not name them.
        if (in_order && !words_of(*store).starts_with(words))
            return "order " + words_of(*store);
        std::string before = words_of(*store);
        // The old store has to go first, since a job can be open only once at a time.
        auto reopened = [&] {
            store.reset();
            store = img_store::open(job.capture);
            return store && !store->was_rebuilt() ? words_of(*store) : "not reopened";
        };
        if (!store_page(*store, job.page("new")) || reopened() != before + " new")
            return "adding a page to " + before + " gives " + (store ? words_of(*store) : "nothing");
        // With "l D r _ e new" these calls give "r _ l e new". The second removal pushes "D" out
        // of the trash, then "l" comes back at place 3, so that the count falls by one in all.
        const int count = store->count();
        if (!store->remove(2) || !store->remove(1) || !store->insert_deleted(3)
            || store->count() != count - 1)
            return "no changes";
        before = words_of(*store);
        return reopened() == before ? "" : "after changes " + before + " became " + reopened();
    }

    // The folder is in memory, since it is built anew for each byte that is tried.
    capture_folder job{plain_script, "/dev/shm"};
    const std::string saved = job.folder / "saved";
    std::string words;
    std::map<std::string, std::string> pages;
    list_files sound, next;
};

// Bytes of the head and of the first records, which hold numbers, links and ids. Names make up the rest.
std::vector<std::size_t> telling_bytes(const std::string &bytes) {
    // Takes the offsets 0 to 115, then 500 to 575, 780 to 855 and so on, that is the first 76 of
    // every 280 bytes up to the end.
    std::vector<std::size_t> found;
    for (std::size_t at = 0; at < bytes.size(); at++)
        if (at < 116 || (at >= 500 && (at - 500) % 280 < 76))
            found.push_back(at);
    return found;
}

std::vector<std::size_t> every(std::size_t step, const std::string &bytes) {
    std::vector<std::size_t> found;
    for (std::size_t at = 0; at < bytes.size(); at += step)
        found.push_back(at);
    return found;
}

TEST_F(Damage, OneWrongByteHidesNoImage) {
    // The log of a commit that a kill broke off, which is in the trace as well, there with its time.
    const std::string plain_start("\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16);
    // The trace of `next` is that of `sound` with one commit more behind it. From this commit the
    // first 16 bytes are exchanged for `plain_start`, and the 8 bytes after them, which only the
    // trace has, are left out.
    const std::string log = plain_start + next.trace.substr(sound.trace.size() + plain_start.size() + 8);
    // A list or trace that is damaged and alone may lose the order, though no page. The log, once
    // it is carried out, puts "z" at place 2. These cases therefore do not compare the order.
    const struct {
        const char *name;
        list_files files;
        std::string list_files::*damaged;
        std::vector<std::size_t> places;
        bool keeps_order;
    } cases[] = {
        {"list", sound, &list_files::list, telling_bytes(sound.list), true},
        {"list without a trace", {sound.list}, &list_files::list, every(29, sound.list), false},
        {"trace", sound, &list_files::trace, every(211, sound.trace), true},
        {"trace without a list", {"", sound.trace}, &list_files::trace, every(101, sound.trace), false},
        {"log", {sound.list, sound.trace, log}, &list_files::log, every(13, log), false}};
    for (const auto &c : cases)
        for (std::size_t at : c.places) {
            list_files files = c.files;
            // The offset picks the bits, for example 29 % 4 = 1 gives 4. The steps of `every` are
            // all odd, so successive offsets go through all four patterns, and none of them leaves
            // the byte as it was.
            const int flipped = std::array{1, 4, 0x80, 0xff}[at % 4];
            char &byte = (files.*c.damaged)[at];
            byte = char(byte ^ flipped);
            EXPECT_EQ(problem(files, c.keeps_order), "") << c.name << ", byte " << at << " ^ " << flipped;
        }
}

// The order needs only the way forward.
TEST_F(Damage, AWrongLinkBackOrATraceThatEndsEarlyCostsNoOrder) {
    // `last` lies in the head of the list. `back` is the link to the previous entry in the first
    // record, which comes right behind the two heads.
    const std::size_t last = offsetof(file_list_head_t, last), back = sizeof(file_list_head_t)
                                                                      + sizeof(img_list_head_t)
                                                                      + offsetof(file_list_entry_t, prev);
    for (const std::string &trace : {std::string(), sound.trace.substr(0, sound.trace.size() / 2)})
        for (std::size_t at : {last, back}) {
            list_files files{sound.list, trace};
            files.list[at] = char(files.list[at] ^ 1);
            EXPECT_EQ(problem(files, true), "") << at << ' ' << trace.size();
        }
}

// The list goes back to the time before "z" and before both rescans of page 1, while the trace and
// the images are newer. From "l D r _ e" in `words` the expected text becomes "newest z D r _ e".
TEST_F(Damage, AListFromABackupNeverUndoesNewerRescans) {
    const list_files backup = sound;
    put_files(next);
    {
        // This store is closed at the end of the block, before the list is exchanged.
        const std::unique_ptr<img_store> store = img_store::open(job.capture);
        for (const char *word : {"newer", "newest"})
            ASSERT_TRUE(store_page(*store, job.page(word), IMG_MODE_VIRTUAL_RESCAN, 1));
    }
    const std::string list = job.capture + "/file-list";
    write_file(list, backup.list); // its trace stayed
    const std::unique_ptr<img_store> store = img_store::open(job.capture);
    EXPECT_TRUE(store->was_rebuilt());
    EXPECT_EQ(words_of(*store), "newest z" + words.substr(words.find(' ')));
}

} // namespace
