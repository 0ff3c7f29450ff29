// A place for a list file, and its entries as texts.
#pragma once

#include "base/list-file/file_list.h"
#include "test-support/temp_dir.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <set>

namespace ktl::test {

using texts = std::vector<std::string>;

// In memory where there is such a place: thousands of commits would otherwise wait for the disk.
class FileList : public testing::Test {
protected:
    // Sets TMPDIR in its constructor and has no other use. Members are initialized in the order of
    // their declaration, so it must stay before dir_, and dir_ before name_, which is built from
    // it.
    struct place {
        place() {
            if (::access("/dev/shm", W_OK) == 0)
                ::setenv("TMPDIR", "/dev/shm", 1);
        }
    };
    place in_memory_;
    temp_dir dir_;
    std::string name_ = dir_ / "list";

    // The order of the sizes is the reverse of file_list_create's, because tests seldom need head
    // data.
    std::unique_ptr<file_list_t> create(int data_size = 32, int head_data_size = 0) {
        return file_list_create(name_, head_data_size, data_size);
    }
    // All entries go into a single transaction. In the new list they get the slots 1, 2, 3 and so
    // on in the order given, which many tests rely on.
    std::unique_ptr<file_list_t> create_with(const texts &entries) {
        auto list = create();
        file_list_begin(*list);
        for (const std::string &text : entries)
            file_list_append(*list, text);
        EXPECT_EQ(file_list_commit(*list), 0);
        return list;
    }
};

// The entries in list order, after a test of every link.
inline texts entries(file_list_t &list) {
    texts result;
    // Collects used and free slots alike. A slot found twice means a loop or a slot in both
    // chains, and at the end the two chains together must make up head.count.
    std::set<file_list_pos_t> seen;
    file_list_pos_t previous = 0;
    for (file_list_pos_t slot = file_list_first(list); slot; slot = file_list_next(list, slot)) {
        auto entry = file_list_read_entry(list, slot);
        if (!entry || !seen.insert(slot).second) {
            ADD_FAILURE() << "broken chain at " << slot;
            return result;
        }
        EXPECT_EQ(entry->pos, slot);
        EXPECT_EQ(entry->prev, previous);
        // Entries without data give nullopt and are listed as empty texts, so they still count.
        result.push_back(file_list_get_data(list, slot).value_or(""));
        previous = slot;
    }
    EXPECT_EQ(file_list_last(list), previous);
    EXPECT_EQ(file_list_used(list), int(result.size()));
    // Free slots are marked as deleted and are only readable with this set. The loop below leaves
    // by break and not by return, so that the setting is taken back in either case.
    list.read_deleted = true;
    for (file_list_pos_t slot = list.head.free; slot;) {
        auto entry = file_list_read_entry(list, slot);
        if (!entry || !(entry->flag & FILE_LIST_DELETED) || !seen.insert(slot).second) {
            ADD_FAILURE() << "broken free chain at " << slot;
            break;
        }
        slot = entry->free;
    }
    list.read_deleted = false;
    EXPECT_EQ(int(seen.size()), list.head.count);
    return result;
}

// Opening by name first finishes or drops an interrupted commit, so this shows the list as any
// other program would find it, and may change the files on disk.
inline texts entries(const std::string &name) {
    auto list = file_list_open(name);
    if (list)
        return entries(*list);
    ADD_FAILURE() << "cannot open " << name;
    return {};
}

} // namespace ktl::test
