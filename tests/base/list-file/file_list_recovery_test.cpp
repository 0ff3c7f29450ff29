// List files that several objects change, or whose trace or log is lost or damaged.
#include "list_fixture.h"

#include "base/core/log.h"
#include "base/files/tvk_lock.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

using namespace ktl::test;

// A disk that fails as long as this names a file: the program's calls for it come here.
static std::string unreadable;
// Defined in the program itself, this takes the place of the library's stat. Calls for other paths
// go on to fstatat, which gives the same answer for AT_FDCWD and flags of 0.
extern "C" int stat(const char *path, struct stat *status) noexcept {
    errno = EIO;
    return path == unreadable ? -1 : ::fstatat(AT_FDCWD, path, status, 0);
}

namespace {

// Builds a log record as raw bytes in the order of this machine: 4 for the type, 8 for the offset,
// 4 for the length, then the data. Without data that makes 16 bytes.
std::string record(std::uint32_t typ, std::int64_t offs = 0, const std::string &data = "") {
    auto bytes = [](auto number) { return std::string(reinterpret_cast<char *>(&number), sizeof number); };
    return bytes(typ) + bytes(offs) + bytes(std::int32_t(data.size())) + data;
}

TEST_F(FileList, ADamagedTraceLeavesTheListAlone) {
    auto list = create();
    std::vector<std::size_t> ends; // of the transactions in the trace
    for (const char *text : {"a", "b", "c"}) {
        file_list_begin(*list);
        file_list_append(*list, text);
        ASSERT_EQ(file_list_commit(*list), 0);
        // The size after a commit is where this transaction ends and the next one starts.
        ends.push_back(read_file(list->trace).size());
    }
    const std::string trace = read_file(list->trace), sound = read_file(name_);
    // The length follows the type and the offset, hence 4 + 8 = 12. The damage below hits its
    // third byte, which on a little-endian machine stands for steps of 65536.
    constexpr std::size_t start_size = 24, end_size = 16, length_at = 12;
    const struct {
        std::size_t at;
        char byte;
    } cases[] = {
        {0, 77},
        {ends[0] + start_size, 77},
        {ends[0] + start_size, LOG_START},
        {ends[0] + start_size, LOG_END},
        {ends[0] + start_size + length_at + 2, 1}, // longer than the file, like a cut
        {ends[1] - end_size, LOG_WRITE_DATA},
        {ends[1] + start_size, 77},
    };
    for (const auto &c : cases) {
        // Each case damages one byte of a fresh copy. The list must remain as it was, even where
        // whole transactions come before the damage.
        write_file(list->trace, std::string(trace).replace(c.at, 1, 1, c.byte));
        EXPECT_EQ(tvk_file_list_re_construct(list->trace, name_), FILE_LIST_TRACE_DAMAGED) << c.at;
        EXPECT_TRUE(read_file(name_) == sound) << c.at;
    }
    // Cuts the trace at every byte of the third transaction. An incomplete end is not treated as
    // damage: the list is built anew from the two transactions before it.
    for (std::size_t size = ends[1]; size < ends[2]; size++) {
        write_file(list->trace, trace.substr(0, size));
        ::unlink(name_.c_str());
        ASSERT_EQ(tvk_file_list_re_construct(list->trace, name_), 0) << size;
        EXPECT_EQ(entries(name_), (texts{"a", "b"}));
    }
}

TEST_F(FileList, DropsALogThatWritesBeyondAllNumbers) {
    auto list = create_with({"a"});
    // The offset plus 4096 bytes would overflow 64 bits. Opening the list must drop this log,
    // although it has a start and an end, and keep the entry.
    write_file(list->log, record(LOG_START) + record(LOG_WRITE_DATA, INT64_MAX, std::string(4096, 'x'))
                              + record(LOG_END));
    EXPECT_EQ(entries(name_), texts{"a"});
    EXPECT_FALSE(file_exists(list->log));
}

TEST_F(FileList, GivesUpOnADiskThatKeepsFailing) {
    auto list = create_with({"a"});
    file_list_begin(*list);
    file_list_append(*list, "b");
    // From here on stat fails for the list, so it can neither be opened again nor take the commit
    // of the transaction that is already under way.
    unreadable = name_;
    EXPECT_FALSE(file_list_open(name_));
    EXPECT_NE(file_list_commit(*list), 0);
    unreadable = name_ + "-lock";
    EXPECT_EQ(tvk_lock_file(name_, 1)->error, LOCK_ERR_OPEN_LOCK_FILE);
    unreadable = "";
    EXPECT_EQ(entries(name_), texts{"a"});
}

TEST_F(FileList, OfTwoTransactionsAtOnceTheLaterFails) {
    // One change keeps the number of entries and the other adds one, with and without a trace; the
    // later commit has to notice both.
    const struct {
        bool has_trace;
        int (*change)(file_list_t &);
        texts result;
    } cases[] = {
        {true, [](file_list_t &list) { return file_list_set_data(list, 1, "A"); }, {"A", "second"}},
        {false, [](file_list_t &list) { return file_list_append(list, "b"); }, {"a", "b", "second"}},
    };
    for (const auto &c : cases) {
        auto first = create_with({"a"}), second = file_list_open(name_);
        if (!c.has_trace)
            ::unlink(first->trace.c_str());
        file_list_begin(*first);
        // Both start from the same state. The first commit wins, the second returns 1 and loses
        // its entry. The same object can then begin again, and its new entry lands behind the
        // change of the first.
        file_list_begin(*second);
        c.change(*first);
        file_list_append(*second, "lost");
        EXPECT_EQ(file_list_commit(*first), 0);
        EXPECT_EQ(file_list_commit(*second), 1);

        file_list_begin(*second);
        file_list_append(*second, "second");
        EXPECT_EQ(file_list_commit(*second), 0);
        EXPECT_EQ(entries(name_), c.result);
    }
}

TEST_F(FileList, IsCopiedAndMovedWithoutItsTrace) {
    ::unlink(create_with({"a"})->trace.c_str());
    const std::string copy = dir_ / "copy", moved = dir_ / "moved";
    for (const std::string &target : {copy, moved})
        file_list_create(target, 0, 8);
    EXPECT_EQ(file_list_backup(name_, true), 0);
    // Comes before the renaming, after which the source no longer has its old name.
    EXPECT_EQ(file_list_copy(name_, copy), 0);
    EXPECT_EQ(file_list_rename(name_, moved), 0);
    for (const std::string &target : {copy, moved}) {
        EXPECT_EQ(entries(target), texts{"a"});
        EXPECT_FALSE(file_exists(target + "-trace"));
    }
}

TEST_F(FileList, AShorterWriteLiesOverTheOneBefore) {
    auto list = create();
    file_list_begin(*list);
    // Writes "ab" over the first two characters of "12345678" and leaves the rest, which gives
    // "ab345678".
    file_list_set_data(*list, file_list_append(*list, "12345678"), "ab");
    EXPECT_EQ(file_list_del(*list, file_list_append(*list, "a long one")), 0);
    // Deleting has to clear the slot: written over the old text, this would read "shortg one".
    file_list_append(*list, "short"); // in the same slot
    EXPECT_EQ(entries(*list), (texts{"ab345678", "short"}));
    EXPECT_EQ(file_list_commit(*list), 0);
    EXPECT_EQ(entries(name_), (texts{"ab345678", "short"}));
}

TEST_F(FileList, CallsFromAWalkAreNotLogged) {
    auto list = create_with({"a", "b"});
    LogOpen(dir_ / "log", LOG_OPEN_NEW, "test");
    const std::string before = read_file(dir_ / "log");
    // The walk itself may be logged or not before this point, but reading the slots from its
    // callback must leave the log unchanged.
    EXPECT_EQ(file_list_foreach(*list, 0,
                                [](file_list_t &walked, file_list_pos_t slot) {
                                    return !file_list_get_data(walked, slot);
                                }),
              0);
    EXPECT_EQ(read_file(dir_ / "log"), before);
    LogClose();
}

} // namespace
