// List files: their order under all changes, and what is left of them after kills, full disks and damage.
#include "list_fixture.h"

#include "base/core/file_io.h"
#include "base/process/child.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

using namespace ktl::test;

namespace {

// The trace named name + "-trace" must yield, byte for byte, the list file as it stands now, so
// call this only when no commit is open or half done. A failed ASSERT leaves just this helper; the
// calling test goes on.
void expect_trace_rebuilds(const std::string &name) {
    // Whatever an earlier call left under this name is removed first, so that an old copy cannot
    // pass for a fresh result.
    std::string rebuilt = name + "-rebuilt";
    ::unlink(rebuilt.c_str());
    ASSERT_EQ(tvk_file_list_re_construct(name + "-trace", rebuilt), 0);
    // Compared inside EXPECT_TRUE, a mismatch does not print two binary files into the test
    // output.
    EXPECT_TRUE(read_file(rebuilt) == read_file(name));
}

// Writes beyond the limit fail, as on a full disk.
class file_size_limit {
public:
    // A write past RLIMIT_FSIZE raises SIGXFSZ, which kills the process by default. With the
    // signal ignored, the write fails with EFBIG instead and the code under test sees an ordinary
    // error. The signal stays ignored after the object is gone.
    explicit file_size_limit(rlim_t bytes) {
        ::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &old_);
        // Only the soft limit is lowered. The hard one keeps its value, since an unprivileged
        // process could not raise it again in the destructor.
        rlimit limit{bytes, old_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~file_size_limit() { ::setrlimit(RLIMIT_FSIZE, &old_); }

private:
    rlimit old_{};
};

} // namespace

// Random changes go both to the list and to a plain vector that serves as the model; after each
// round the two must agree in texts, links and places. The fixed seed makes a failing round
// repeatable.
TEST_F(FileList, KeepsTheOrderThroughAllChanges) {
    struct item {
        // Slots stay with their entry when the order changes, so the model finds an entry by its
        // slot and never by its index.
        file_list_pos_t slot;
        std::string text;
    };
    auto list = create();
    std::vector<item> model;
    std::mt19937 random(1);
    // The limit must not be zero because of the modulo, hence the checks for an empty model before
    // each use.
    auto below = [&](std::size_t limit) { return std::size_t(random() % limit); };
    for (int round = 0; round < 300; round++) {
        // Taken before the first change, this is what the list must fall back to when the
        // transaction is aborted.
        auto before = model;
        // About three rounds in four run as a transaction. In the others each change stands on its
        // own, and the commit at the end must still return 0 though nothing was begun.
        bool transaction = random() % 4;
        if (transaction)
            file_list_begin(*list);
        for (int change = 0; change < 10; change++) {
            std::string text = std::to_string(random());
            std::size_t at = model.empty() ? 0 : below(model.size());
            bool front = random() % 2;
            // An empty list has no slot to insert at, delete, move or overwrite, so only append is
            // left for it.
            switch (model.empty() ? 0 : random() % 6) {
            case 0:
                model.push_back({file_list_append(*list, text), text});
                break;
            case 1:
                model.insert(model.begin(), {file_list_prepend(*list, text), text});
                break;
            case 2:
                // With front the new entry goes before the one at this index, otherwise behind it.
                // For at = 1 that is index 1 or index 2 of the vector.
                model.insert(model.begin() + long(at + !front),
                             {file_list_insert(*list, model[at].slot, front, text), text});
                break;
            case 3:
                EXPECT_EQ(file_list_del(*list, model[at].slot), 0);
                model.erase(model.begin() + long(at));
                break;
            case 4: {
                // The target is picked as a slot, because its index may shift once the moved entry
                // is erased from the model.
                file_list_pos_t target = model[below(model.size())].slot;
                item moved = model[at];
                EXPECT_EQ(file_list_move(*list, moved.slot, target, front), 0);
                // Moving an entry next to itself succeeds and changes nothing. The model has to
                // stop here, or it would erase the target before looking for it.
                if (target == moved.slot)
                    break;
                model.erase(model.begin() + long(at));
                // Searched only after the erase. With slots 1, 2, 3, moving 1 behind 3 first
                // leaves 2, 3; slot 3 is then at index 1, and inserting at index 2 gives 2, 3, 1.
                auto place = std::find_if(model.begin(), model.end(),
                                          [&](const item &other) { return other.slot == target; });
                model.insert(place + !front, moved);
                break;
            }
            case 5: // keeps its length
                // A text of another length could not be compared: outside a transaction it is cut
                // to the length the entry has, and inside one it cannot be read back before the
                // commit.
                text = std::string(model[at].text.size(), 'a' + char(random() % 26));
                EXPECT_EQ(file_list_set_data(*list, model[at].slot, text), int(text.size()));
                model[at].text = text;
                break;
            }
        }
        // A quarter of the transactions are dropped. Slots handed out in them are void, so the
        // whole model goes back, slots included.
        if (transaction && random() % 4 == 0) {
            file_list_abort(*list);
            model = before;
        } else {
            ASSERT_EQ(file_list_commit(*list), 0);
        }
        texts expected;
        for (const item &item : model)
            expected.push_back(item.text);
        // This call also checks the links in both directions, the counters and the chain of free
        // slots, so damage that leaves the texts right is found too.
        ASSERT_EQ(entries(*list), expected) << "round " << round;
        if (!model.empty()) {
            // Places count from 1 while the vector counts from 0, hence at + 1.
            std::size_t at = below(model.size());
            ASSERT_EQ(file_list_nth(*list, int(at) + 1), model[at].slot);
        }
    }
}

// A new list starts its trace with one whole transaction: a record of 8 bytes, a head write that
// holds the complete new file, and an end record. That is why a trace alone is enough to rebuild
// the list.
TEST_F(FileList, BeginsItsTraceWithTheCreation) {
    auto list = create(32, 10);
    auto records = tvk_log_file_read(list->trace);
    ASSERT_EQ(records.size(), 3u);
    EXPECT_EQ(records[0].data.size(), 8u);
    EXPECT_EQ(records[1].typ, LOG_WRITE_HEAD);
    EXPECT_EQ(records[1].data, read_file(name_));
    EXPECT_EQ(records[2].typ, LOG_END);
    // The head takes 48 bytes and its own data 10 more, so the first entry starts at 58.
    EXPECT_EQ(list->head.entry_start, 58);
    EXPECT_FALSE(file_exists(list->log));
    expect_trace_rebuilds(name_);
}

// A deleted slot goes to the free chain and is the next to be handed out, wherever the new entry
// stands in the order. Slot 2 comes back for "4", which is nevertheless last in the list.
TEST_F(FileList, UsesDeletedSlotsAgain) {
    auto list = create_with({"1", "2", "3"});
    EXPECT_EQ(file_list_del(*list, 2), 0);
    // Deleting a slot that is already free must fail, or it would enter the free chain twice.
    EXPECT_EQ(file_list_del(*list, 2), -1);
    EXPECT_EQ(file_list_append(*list, "4"), 2);
    EXPECT_EQ(entries(*list), (texts{"1", "3", "4"}));
    // head.count counts slots in the file, used and free together, so reusing slot 2 leaves it at
    // 3.
    EXPECT_EQ(list->head.count, 3);
}

TEST_F(FileList, CutsDataToItsPlace) {
    // Each entry has room for 4 bytes and the head for 3.
    auto list = create(4, 3);
    EXPECT_EQ(file_list_insert(*list, 7, true, "abcdef"), 1); // into an empty list, whatever the slot
    EXPECT_EQ(file_list_get_data(*list, 1), "abcd");
    // Behind slot 0 means at the start of the list. With the append further down the order becomes
    // 2, 1, 3, which the last two checks confirm.
    EXPECT_EQ(file_list_insert(*list, 0, false, "x"), 2);
    // The return value is the length of the text after the cut to the 4 bytes of room, not what
    // the entry keeps: entry 2 was made with one byte, so of "yz" only "y" can be read.
    EXPECT_EQ(file_list_set_data(*list, 2, "yz"), 2);
    EXPECT_EQ(file_list_get_data(*list, 2), "y");
    EXPECT_EQ(file_list_set_head_data(*list, "head"), 3);
    EXPECT_EQ(file_list_get_head_data(*list), "hea");
    // An entry without data is a valid entry with a slot of its own, but reading its data gives
    // nullopt and not an empty string.
    EXPECT_EQ(file_list_append(*list, ""), 3);
    EXPECT_EQ(file_list_get_data(*list, 3), std::nullopt);
    // Slot 0 stands for the list itself, so its successor is the first entry.
    EXPECT_EQ(file_list_next(*list, 0), 2);
    EXPECT_EQ(file_list_prev(*list, 3), 1);
}

// With no room for data, the entries lie directly one after the other, and the writes of head data
// and entry data have length zero. Within one transaction such a write starts at the same offset
// as its neighbour and must neither replace nor shorten it.
TEST_F(FileList, WritesOfNoLengthLeaveTheirNeighboursAlone) {
    auto list = create(0);
    file_list_begin(*list);
    for (int i = 0; i < 3; i++)
        file_list_append(*list, "cut to nothing");
    file_list_set_head_data(*list, "");
    file_list_set_data(*list, 1, "");
    EXPECT_EQ(file_list_commit(*list), 0);
    EXPECT_EQ(entries(*list).size(), 3u);
}

// Until the commit the changes are kept apart from the file: the list object reads its own pending
// writes, while the file stays the same to the last byte.
TEST_F(FileList, ShowsATransactionOnlyToItself) {
    auto list = create_with({"1", "2"});
    std::string before = read_file(name_);
    file_list_begin(*list);
    EXPECT_EQ(file_list_append(*list, "3"), 3);
    // The entry was made with one byte, the pending write has six.
    EXPECT_EQ(file_list_set_data(*list, 1, "longer"), 6);
    EXPECT_EQ(file_list_get_data(*list, 1), std::nullopt); // written with another length than the entry's
    EXPECT_EQ(file_list_get_data(*list, 3), "3");
    EXPECT_EQ(file_list_nth(*list, 3), 3);
    EXPECT_EQ(read_file(name_), before);
    file_list_abort(*list);
    // The abort has to take back the counters held in memory as well, not just the pending writes.
    EXPECT_EQ(file_list_used(*list), 2);
    EXPECT_EQ(file_list_nth(*list, 3), 0);
    EXPECT_EQ(entries(*list), (texts{"1", "2"}));
}

TEST_F(FileList, FailsWhenItsFileIsGoneOrReplaced) {
    auto list = create_with({"1"});
    file_list_begin(*list);
    file_list_append(*list, "2");
    ::unlink(name_.c_str());
    // Writing to the unlinked file would succeed on the open descriptor and be lost, so the commit
    // has to notice that the name no longer leads to it.
    EXPECT_NE(file_list_commit(*list), 0);
    EXPECT_EQ(file_list_append(*list, "2"), -1);
    EXPECT_EQ(file_list_nth(*list, 1), -1);
    EXPECT_EQ(file_list_open(name_), nullptr);

    list = create_with({"1"});
    file_list_begin(*list);
    file_list_append(*list, "2");
    // The replacement has the same bytes as the original. Only the identity of the file tells them
    // apart, and a comparison of contents would let the commit through.
    std::string other = read_file(name_);
    ::rename(name_.c_str(), (dir_ / "moved").c_str());
    write_file(name_, other);
    EXPECT_NE(file_list_commit(*list), 0);
    // The changes must not land in the file that took the name.
    EXPECT_EQ(read_file(name_), other);
}

// The trace is an extra: without it a commit still succeeds, and no new trace is begun, since one
// that starts in the middle could not rebuild the list.
TEST_F(FileList, GoesOnWithoutALostTrace) {
    auto list = create_with({"1"});
    ::unlink(list->trace.c_str());
    file_list_begin(*list);
    file_list_append(*list, "2");
    EXPECT_EQ(file_list_commit(*list), 0);
    EXPECT_EQ(entries(name_), (texts{"1", "2"}));
    EXPECT_FALSE(file_exists(list->trace));
}

// A commit is all or nothing wherever the disk is full: in the log, the trace or the list itself.
TEST_F(FileList, AFullDiskChangesNothing) {
    auto list = create_with({"1", "2", "3"});
    std::string old_list = read_file(name_), old_trace = read_file(list->trace);
    int failures = 0;
    // The loop has no upper bound; it ends with the first limit that lets the commit through.
    // Steps of 7 bytes make the failing write stop at many different offsets.
    for (rlim_t limit = 0;; limit += 7) {
        int result;
        {
            // The limit ends with this block, so that the checks below run without it.
            file_size_limit full(limit);
            file_list_begin(*list);
            file_list_append(*list, "4");
            // Changes succeed even at limit 0, as they are only collected here; the commit is the
            // first to write.
            EXPECT_EQ(file_list_del(*list, 1), 0);
            result = file_list_commit(*list);
        }
        // A log left behind by a failed commit would be carried out by the next open, although the
        // caller was told that the commit failed.
        ASSERT_FALSE(file_exists(list->log)) << limit;
        if (result == 0)
            break;
        failures++;
        ASSERT_EQ(read_file(name_), old_list) << limit;
        ASSERT_EQ(read_file(list->trace), old_trace) << limit;
        // The list object has to forget the failed transaction too, because the next turn of the
        // loop starts from the same three entries.
        ASSERT_EQ(file_list_used(*list), 3);
    }
    // Guards the test itself: were the limit without effect, the first commit would succeed and
    // nothing would have been tried.
    EXPECT_GT(failures, 10);
    EXPECT_EQ(entries(*list), (texts{"2", "3", "4"}));
    expect_trace_rebuilds(name_);

    // The trace is longer than the list and fails first; without it the list itself is the one that fails.
    ::unlink(list->trace.c_str());
    std::string big = read_file(name_);
    // Outside a transaction each append is committed by itself. They make the file long enough for
    // a limit that lies in its middle.
    for (int i = 0; i < 100; i++)
        file_list_append(*list, std::to_string(i));
    old_list = read_file(name_);
    // The log of two small writes fits below this limit. Slot 2 lies below it as well and slot 90
    // beyond it: with 24 + 32 bytes per entry they start at 104 and 5032, in a file of less than
    // 6000 bytes. One write can thus succeed before the other fails, and must be undone.
    file_size_limit full(old_list.size() / 2);
    file_list_begin(*list);
    EXPECT_GT(file_list_set_data(*list, 2, "x"), 0);
    EXPECT_GT(file_list_set_data(*list, 90, "x"), 0);
    EXPECT_NE(file_list_commit(*list), 0);
    EXPECT_EQ(read_file(name_), old_list);
    EXPECT_FALSE(file_exists(list->log));
}

// Every state that a kill can leave behind once the log is complete, and every one before.
TEST_F(FileList, FinishesAnInterruptedCommit) {
    // One real commit supplies all the pieces: list and trace before and after it, and from the
    // trace's growth the bytes of the transaction. From these the test builds by hand the states
    // in which a kill could leave the files.
    auto list = create_with({"1", "2"});
    const std::string old_list = read_file(name_), old_trace = read_file(list->trace);
    file_list_begin(*list);
    file_list_prepend(*list, "3");
    EXPECT_EQ(file_list_commit(*list), 0);
    const std::string new_list = read_file(name_), new_trace = read_file(list->trace);
    const std::string added = new_trace.substr(old_trace.size());
    // A transaction in the trace starts with 24 bytes, the last 8 of which hold the time. In the
    // log the start takes only 16 bytes, as the time is left out.
    constexpr std::size_t start = 16, start_with_time = 24;
    // The first 12 bytes are the same in both, the next four are zero in the log, and the records
    // follow from byte 24 of the trace's version.
    std::string log = added.substr(0, 12) + std::string(4, '\0') + added.substr(start_with_time);
    // Recovery has to stop at the transaction's own end and ignore what follows in the file.
    log += "the end of an older and longer log";
    // The length of the log without that tail. It comes to added.size() - 8, the transaction less
    // its time.
    const std::size_t log_end = start + added.size() - start_with_time;

    // Here the log is complete, so the commit counts and must be finished. The trace may hold
    // none, a part or the whole of the transaction; at the last cut it is all there and must not
    // be added a second time.
    for (std::size_t cut = 0; cut <= added.size(); cut++) {
        // Odd cuts leave the list untouched. Even ones tear it after 60 bytes, that is behind the
        // new 48-byte head and 12 bytes into the first entry.
        write_file(name_, cut % 2 ? old_list : new_list.substr(0, 60) + old_list.substr(60));
        write_file(list->trace, old_trace + added.substr(0, cut));
        write_file(list->log, log);
        // Opening the list by name is what carries out the log; the checks after it look at the
        // files this left.
        ASSERT_EQ(entries(name_), (texts{"3", "1", "2"})) << cut;
        ASSERT_EQ(read_file(name_), new_list);
        ASSERT_FALSE(file_exists(list->log));
        // Only the size is compared: the log holds no time, so the finished transaction may carry
        // another one than the original.
        ASSERT_EQ(read_file(list->trace).size(), new_trace.size()) << cut;
        expect_trace_rebuilds(name_);
    }
    // What is too long to be a torn transaction is left to whoever can read it.
    const std::string damaged = old_trace + std::string(1000, 'x');
    write_file(name_, old_list);
    write_file(list->trace, damaged);
    write_file(list->log, log);
    EXPECT_EQ(entries(name_), (texts{"3", "1", "2"}));
    EXPECT_TRUE(read_file(list->trace).starts_with(damaged));

    // A log cut short at any byte before its end, down to an empty file, means that the commit
    // never took place. List and trace are then still the old ones, and the log has to go without
    // having been applied.
    for (std::size_t cut = 0; cut < log_end; cut++) {
        write_file(name_, old_list);
        write_file(list->trace, old_trace);
        write_file(list->log, log.substr(0, cut));
        ASSERT_EQ(entries(name_), (texts{"1", "2"})) << cut;
        ASSERT_EQ(read_file(name_), old_list);
        ASSERT_FALSE(file_exists(list->log));
    }
}

// The child writes the number of each commit into all entries and reports it when the commit returned.
TEST_F(FileList, SurvivesKillsAtRandomMoments) {
    constexpr int rounds = 200, size = 20;
    // The returned list is dropped at once, so the parent holds nothing open when it forks. The
    // texts are as long as those the child writes, ten characters, so that each can be replaced in
    // place.
    create_with(texts(size, std::string(10, '0')));
    std::mt19937 random(7);
    int reported = 0;
    for (int round = 0; round < rounds; round++) {
        int report[2];
        ASSERT_EQ(::pipe(report), 0);
        pid_t child = ::fork();
        if (child == 0) {
            auto list = file_list_open(name_);
            // The child carries on from the number in the file. Opening it here also finishes or
            // drops what the previous kill interrupted.
            int number = list ? std::atoi(file_list_get_data(*list, file_list_first(*list))->c_str()) : -1;
            while (number >= 0) {
                char text[32];
                std::snprintf(text, sizeof text, "%010d", ++number);
                file_list_begin(*list);
                for (int place = 1; place <= size; place++)
                    file_list_set_data(*list, file_list_nth(*list, place), text);
                // Deleting, appending and moving change the links in each commit as well. All
                // entries hold the same text, so their order does not matter to the comparison
                // below, but a broken link does.
                bool changed =
                    file_list_del(*list, file_list_nth(*list, 1 + number % size)) == 0
                    && file_list_append(*list, text) > 0
                    && file_list_move(*list, file_list_first(*list), file_list_last(*list), true) == 0;
                // Reported only after the commit has returned: from then on the parent may insist
                // on that number.
                if (!changed || file_list_commit(*list) != 0
                    || !ktl::write_all(report[1], &number, sizeof number))
                    break;
            }
            ::_exit(1);
        }
        ::close(report[1]);
        int number = 0;
        // Waits for the first report, so the kill hits a child that is busy committing and not one
        // that is still starting.
        ASSERT_EQ(ktl::read_all(report[0], &number, sizeof number), ssize_t(sizeof number));
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 500));
        ::kill(child, SIGKILL);
        int status = 0;
        ::waitpid(child, &status, 0);
        // A child that ended by itself had a call fail, and that must not pass for a kill.
        EXPECT_TRUE(WIFSIGNALED(status));
        // Empties the pipe, so that `reported` is the last number the child managed to send.
        do
            reported = number;
        while (ktl::read_all(report[0], &number, sizeof number) == sizeof number);
        ::close(report[0]);

        texts found = entries(name_);
        ASSERT_EQ(found.size(), std::size_t(size));
        ASSERT_EQ(found, texts(size, found[0])) << "half a commit in round " << round;
        int last = std::atoi(found[0].c_str());
        // The kill may fall between a commit and its report, so the file can be one ahead. It must
        // never be behind, as that would be a lost commit, nor further ahead.
        ASSERT_TRUE(last == reported || last == reported + 1) << last << " after " << reported;
        // The trace grows with each commit and a rebuild reads all of it, so this is done only now
        // and then and at the end.
        if (round % 20 == 0 || round == rounds - 1)
            expect_trace_rebuilds(name_);
    }
}

// The child creates the same list over and over, each time in place of the last one. Whenever it
// is killed, the name must lead either to no list or to a complete empty one that already has its
// trace.
TEST_F(FileList, IsWholeFromItsCreationOn) {
    std::mt19937 random(3);
    for (int round = 0; round < 100; round++) {
        pid_t child = ::fork();
        if (child == 0)
            for (;;)
                create();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // The kill may come before the very first creation is done, so a list need not be there.
        if (file_list_exist(name_)) {
            ASSERT_EQ(entries(name_), texts());
            ASSERT_TRUE(file_exists(name_ + "-trace"));
        }
    }
}

// Another program opens the list all the time and must not take a running commit for an interrupted one.
TEST_F(FileList, OpeningWaitsForARunningCommit) {
    // While a commit runs, its log lies beside the list just as after a kill. Opening must wait
    // for the writer; if it carried out or removed that log, entries would go missing or the
    // commit would fail.
    auto list = create_with({"0"});
    std::atomic<bool> done = false;
    std::jthread other([&] {
        while (!done)
            EXPECT_NE(file_list_open(name_), nullptr);
    });
    texts expected{"0"};
    for (int i = 1; i <= 1000; i++) {
        file_list_begin(*list);
        expected.push_back(std::to_string(i));
        file_list_append(*list, expected.back());
        EXPECT_EQ(file_list_commit(*list), 0);
    }
    // Has to be set before the join, since the other thread stops for nothing else.
    done = true;
    other.join();
    EXPECT_EQ(entries(*list), expected);
    expect_trace_rebuilds(name_);
}

TEST_F(FileList, CopiesAndMovesWithoutForeignLogs) {
    auto list = create_with({"1"});
    std::string old_list = read_file(name_), old_trace = read_file(list->trace);
    file_list_begin(*list);
    file_list_append(*list, "2");
    EXPECT_EQ(file_list_commit(*list), 0);
    std::string added = read_file(list->trace).substr(old_trace.size());
    // The same conversion as for the interrupted commit above: the trace's transaction without its
    // time is a complete log.
    std::string log = added.substr(0, 12) + std::string(4, '\0') + added.substr(24);

    // A stale log of some earlier list lies at the target; the source has a commit to finish.
    std::string target = dir_ / "target";
    // Old list, old trace and a complete log: the state right before the first write to trace and
    // list.
    auto interrupt = [&](const std::string &name) {
        write_file(name, old_list);
        write_file(name + "-trace", old_trace);
        write_file(name + "-log", log);
    };
    for (bool copy : {true, false}) {
        interrupt(name_);
        // Were this log still there after the copy, opening the target would apply it to a list it
        // does not belong to.
        write_file(target + "-log", log);
        EXPECT_EQ(copy ? file_list_copy(name_, target) : file_list_rename(name_, target), 0);
        EXPECT_EQ(entries(target), (texts{"1", "2"}));
        // A copy leaves its source in place, a rename does not.
        EXPECT_EQ(file_list_exist(name_), copy);
        EXPECT_FALSE(file_exists(name_ + "-log") || file_exists(target + "-log"));
        expect_trace_rebuilds(target);
        // Clears the target for the next turn.
        EXPECT_EQ(file_list_unlink(target), 0);
    }
    // Unlinking must take the log along. Otherwise the new, empty list created under the same name
    // would get the old transaction with its first open.
    interrupt(name_);
    EXPECT_EQ(file_list_unlink(name_), 0);
    EXPECT_FALSE(file_exists(name_ + "-log"));
    create();
    EXPECT_EQ(entries(name_), texts());
    // Source and target are the same file here. Clearing the target first would destroy the list.
    EXPECT_EQ(file_list_copy(name_, name_), 0);
    EXPECT_EQ(file_list_rename(name_, name_), 0);
    EXPECT_EQ(entries(name_), texts());

    EXPECT_EQ(file_list_backup(name_, true), 0);
    EXPECT_EQ(file_list_backup(name_, true), 0);
    EXPECT_EQ(file_list_backup(name_, false), 0);
    // The fourth call fails and adds no file. The three before it each leave one under a name of
    // its own, though they follow each other at once.
    EXPECT_EQ(file_list_backup(name_, false), 1);
    int backups = 0;
    for (const auto &file : std::filesystem::directory_iterator(dir_.path()))
        backups += file.path().string().ends_with("-bak");
    EXPECT_EQ(backups, 3);
}

// Each turn overwrites one 32-bit field of an otherwise sound head, with values below, above and
// far beyond its range. A single bad field is enough for the open to be refused.
TEST_F(FileList, RefusesADamagedHead) {
    create_with({"1", "2"});
    const std::string sound = read_file(name_);
    const struct {
        std::size_t field;
        std::int32_t value;
    } damages[] = {
        {8, 47},   {12, 1},          {12, -1}, {16, 0},  {20, 25}, {20, 1 << 30},
        {24, -1},  {24, 0x7fffffff}, {28, 3},  {28, -1}, {32, -1}, {32, 1},
        {32, 100}, {32, 0x7fffffff}, {36, 3},  {40, -1}, {44, 99},
    };
    for (auto [field, value] : damages) {
        std::string damaged = sound;
        std::memcpy(&damaged[field], &value, sizeof value);
        write_file(name_, damaged);
        EXPECT_EQ(file_list_open(name_), nullptr) << field << " " << value;
    }
    // One byte short of the 48 that a head takes.
    write_file(name_, sound.substr(0, 47));
    EXPECT_EQ(file_list_open(name_), nullptr);
    // The sound file opens again, which shows that the refusals came from the damage alone.
    write_file(name_, sound);
    EXPECT_NE(file_list_open(name_), nullptr);
}

// A damaged size may lie within the range of the format and still claim far more than the file
// has. Reading such an entry must fail without first filling a buffer of the claimed size.
TEST_F(FileList, DamagedSizesTakeNoMemory) {
    create_with({"1"});
    std::string damaged = read_file(name_);
    // Head, entry header and data add up to 0x7fffff00, just within 31 bits, so the sum does not
    // overflow and the head is still accepted.
    const std::int32_t huge = 0x7fffff00 - 48 - 24;
    std::memcpy(&damaged[24], &huge, sizeof huge);     // the size of every entry's data
    std::memcpy(&damaged[48 + 4], &huge, sizeof huge); // that of the first one
    write_file(name_, damaged);
    auto list = file_list_open(name_);
    ASSERT_NE(list, nullptr);
    auto peak_megabytes = [] {
        rusage used{};
        ::getrusage(RUSAGE_SELF, &used);
        // Linux gives ru_maxrss in kilobytes. It is the peak of the whole process and never falls,
        // so only its growth since `before` says something.
        return used.ru_maxrss / 1024;
    };
    const long before = peak_megabytes();
    file_list_begin(*list); // keeps the file open, so that headers are soon read in blocks
    for (int read = 0; read < 10; read++)
        EXPECT_EQ(file_list_get_data(*list, 1), std::nullopt);
    EXPECT_LT(peak_megabytes(), before + 500);
}

TEST_F(FileList, DamagedEntriesEndNoWalkAndCostNoOthers) {
    auto list = create_with({"1", "2", "3", "4", "5", "6", "7"});
    std::FILE *null = std::fopen("/dev/null", "w");
    // Counts the visits of one walk. The function ends the walk after limit + 1 visits, so a walk
    // that runs in circles fails the check and does not hang the test.
    auto visit = [&](int limit) {
        int visited = 0;
        (void)file_list_foreach(*list, 0, [&](file_list_t &, file_list_pos_t) { return ++visited > limit; });
        return visited;
    };
    auto third = file_list_read_entry(*list, 3).value();
    auto damaged = third;
    // The chain now runs 1, 2, 3, 1 and so on. A walk may make as many steps as the list has
    // entries, here seven, and then has to give up.
    damaged.next = 1; // round and round
    file_list_write_entry(*list, 3, damaged);
    EXPECT_LE(visit(100), 7);
    EXPECT_EQ(file_list_foreach(*list, 0, [](file_list_t &, file_list_pos_t) { return 0; }), -1)
        << "seven visits, but not the seven entries";
    EXPECT_LE(file_list_test(*list), 7);
    // For these two calls it is enough that they return.
    file_list_calc_nth(*list);
    file_list_debug_links(*list, null, false);
    damaged = third;
    // A link to a slot far outside the file ends the walk after the third entry, and the total
    // then counts as unknown, which calc_nth gives as 0.
    damaged.next = 0x7fffffff;
    file_list_write_entry(*list, 3, damaged);
    EXPECT_EQ(file_list_calc_nth(*list), 0);
    EXPECT_EQ(visit(100), 3);
    damaged = third;
    // A bad size spoils the data of this entry alone. Its links are sound, so the walk still
    // reaches all seven.
    damaged.size = 0x7fffffff;
    file_list_write_entry(*list, 3, damaged);
    EXPECT_EQ(file_list_get_data(*list, 3), std::nullopt);
    EXPECT_EQ(visit(100), 7);
    file_list_write_entry(*list, 3, third);

    // Taking slot 4 from this free chain would overwrite an entry in use. The append must see that
    // it is not marked as deleted, give up the chain and add slot 8 at the end.
    list->head.free = 4; // a live one
    file_list_write_head(*list);
    EXPECT_EQ(file_list_append(*list, "8"), 8);
    EXPECT_EQ(entries(*list), (texts{"1", "2", "3", "4", "5", "6", "7", "8"}));
    std::fclose(null);
}

// What follows the last whole transaction in a trace is ignored, here 40 zero bytes. If the
// rebuild fails, the target must keep what it held before.
TEST_F(FileList, RebuildsOnlyFromWholeTransactions) {
    auto list = create_with({"1"});
    std::string rebuilt = dir_ / "rebuilt";
    write_file(list->trace, read_file(list->trace) + std::string(40, '\0'));
    expect_trace_rebuilds(name_);

    write_file(rebuilt, "precious");
    write_file(dir_ / "empty", "");
    EXPECT_EQ(tvk_file_list_re_construct(dir_ / "empty", rebuilt), 1);
    EXPECT_EQ(tvk_file_list_re_construct(dir_ / "missing", rebuilt), 1);
    {
        // A list with one entry needs at least 48 + 24 bytes, so it cannot be written within 60.
        file_size_limit full(60);
        EXPECT_EQ(tvk_file_list_re_construct(list->trace, rebuilt), 1);
    }
    EXPECT_EQ(read_file(rebuilt), "precious");
}

// The list remembers the last place it found, and a search goes on from there. The function set
// here is called once for each step forward, with the slot before and the slot reached. As the
// entries were appended in order, slot and place are the same number at first.
TEST_F(FileList, WalksEachPlaceOnce) {
    auto list = create_with(texts(1000, "x"));
    std::vector<std::pair<file_list_pos_t, file_list_pos_t>> steps;
    file_list_set_nth_func(*list, [&](file_list_t &list, file_list_pos_t previous, file_list_pos_t slot) {
        steps.emplace_back(previous, slot);
        // A step may look around and read.
        EXPECT_EQ(file_list_nth(list, int(slot)), slot);
        EXPECT_EQ(file_list_get_data(list, slot), "x");
    });
    // Three steps lead to place 3. Going back to 1 is no step and is not reported, and place 5
    // then adds just 3 to 4 and 4 to 5. Places 0 and 1001 do not exist and cause no step.
    EXPECT_EQ(file_list_nth(*list, 3), 3);
    EXPECT_EQ(file_list_nth(*list, 1), 1);
    EXPECT_EQ(file_list_nth(*list, 5), 5);
    EXPECT_EQ(file_list_nth(*list, 0), 0);
    EXPECT_EQ(file_list_nth(*list, 1001), 0);
    EXPECT_EQ(steps, (decltype(steps){{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 5}}));

    // Puts the cursor right before the given slot, so that slots 4 and 5 are walked, and reported,
    // once more.
    file_list_set_nth_by_pos(*list, 4);
    EXPECT_EQ(list->nth.nth, 3);
    steps.clear();
    EXPECT_EQ(file_list_nth(*list, 5), 5);
    EXPECT_EQ(steps, (decltype(steps){{3, 4}, {4, 5}}));
    file_list_set_nth_by_pos(*list, 900); // lies beyond the cursor
    EXPECT_EQ(list->nth.nth, 5);
    file_list_set_nth_by_pos(*list, 1);
    EXPECT_EQ(list->nth.nth, 0);

    steps.clear();
    // Counting visits the whole list from its start and so reports a step for each entry, whatever
    // the cursor held.
    EXPECT_EQ(file_list_calc_nth(*list), 1000);
    EXPECT_EQ(steps.size(), 1000u);
    file_list_set_nth_func(*list, nullptr);
    EXPECT_EQ(file_list_del(*list, 1), 0);
    // Deleting the first entry moves the others up by one place. A cursor that was not corrected
    // would still give the old slots.
    EXPECT_EQ(file_list_nth(*list, 1), 2);

    texts visited;
    EXPECT_EQ(file_list_foreach(*list, 998,
                                [&](file_list_t &list, file_list_pos_t slot) {
                                    visited.push_back(std::to_string(slot));
                                    // The function deletes the very entry it was called for, so
                                    // the walk has to know the next slot before the call.
                                    return file_list_del(list, slot);
                                }),
              0);
    EXPECT_EQ(visited, (texts{"999", "1000"}));
    // Any result other than 0 from the function ends the walk, which then returns -1.
    EXPECT_EQ(file_list_foreach(*list, 0, [](file_list_t &, file_list_pos_t) { return 1; }), -1);
    EXPECT_EQ(entries(*list).size(), 997u);
}

TEST_F(FileList, ToolDrivesAList) {
    auto run = [&](std::string words) {
        std::string output;
        // The words become part of the shell's script and are split there, while directory and
        // program come in as $1 and $2 and may contain spaces. The second "sh" is $0.
        auto result = ktl::run_child(
            {"sh", "-c", "cd \"$1\" && \"$2\" " + words, "sh", dir_.path(), KTL_BIN_DIR "/ktl-test"},
            [&](std::string_view text, ktl::child_stream) { output += text; });
        // Exit status and output in one string, so a check for a leading "0" or "1" is a check of
        // the status.
        return std::to_string(result.status) + output;
    };
    auto has = [](const std::string &output, const char *text) {
        return output.find(text) != std::string::npos;
    };
    std::string output = run("file-list -log -create list append one append two -list list");
    EXPECT_TRUE(has(output, "entry->data:  ->one<\nentry->data:  ->two<\n\nfile->list 2 elements\n"))
        << output;
    // "one" has slot 1, so "zero" goes before it and "half" behind it. The append after -nocommit
    // must leave no mark in the file.
    run("file-list -file list -log -before insert 1 zero -after insert 1 half -nocommit append never");
    EXPECT_EQ(entries(name_), (texts{"zero", "one", "half", "two"}));
    // Works on a list rebuilt from the trace. Moving slot 1 to slot 3 puts "one" behind "zero",
    // where it already stood, and deleting slot 2 removes "two".
    run("file-list -create-from-trace list-trace copy move 1 3 del 2");
    EXPECT_EQ(entries(dir_ / "copy"), (texts{"zero", "one", "half"}));
    // A command that fails within the tool prints the help and still ends with status 0. An
    // unknown or missing tool name ends with 1.
    output = run("file-list -file list del 0");
    EXPECT_TRUE(output.starts_with("0") && has(output, "list options [-verbose]")) << output;
    EXPECT_TRUE(run("nonsense").starts_with("1"));
    EXPECT_TRUE(run("").starts_with("1"));
}
