/*
 * Tests a lock on a file that shows as two more files beside it, "-lock" and "-lock-ctrl". The
 * fixture gives each of its tests a directory with one file to lock. Lock objects, forked programs
 * and threads then compete for that file, and the tests look at the error of each attempt and at
 * the lock files that remain. The last test works on a shared disk instead.
 */
#include "base/files/tvk_lock.h"
#include "test-share/share.h"
#include "test-support/temp_dir.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

using ktl::test::file_exists;
using ktl::test::temp_dir;
using ktl::test::write_file;

class Lock : public testing::Test {
protected:
    Lock() { write_file(file, "shared"); }
    bool lock_files_exist() const { return file_exists(file + "-lock") || file_exists(file + "-lock-ctrl"); }

    // Has to stand before the file name, whose initializer uses it: members are set up in the
    // order of their declaration.
    temp_dir dir;
    std::string file = dir / "symbols";
};

TEST_F(Lock, ExcludesOthersUntilItIsReleased) {
    auto first = tvk_lock_file(file, 1);
    ASSERT_EQ(first->error, LOCK_ERR_NONE);
    EXPECT_NE(ktl::test::read_file(file + "-lock-ctrl").find("mode = 0x00000001\n"), std::string::npos);

    // Mode 0 is refused like mode 1 while another object holds the lock, and unlocking a refused
    // attempt must not take the holder's files away.
    for (unsigned mode : {1, 0}) {
        auto second = tvk_lock_file(file, mode);
        EXPECT_EQ(second->error, LOCK_ERR_LOCKED);
        EXPECT_EQ(tvk_lock_unlock_file(std::move(second)), LOCK_ERR_LOCKED);
    }
    EXPECT_TRUE(file_exists(file + "-lock"));
    EXPECT_TRUE(file_exists(file + "-lock-ctrl"));

    auto waiting = tvk_lock_file(file, 1);
    EXPECT_EQ(tvk_lock_unlock_file(std::move(first)), LOCK_ERR_NONE);
    EXPECT_FALSE(lock_files_exist());
    tvk_lock_file(*waiting, 1);
    EXPECT_EQ(waiting->error, LOCK_ERR_NONE);
}

TEST_F(Lock, NeedsAFileAndMakesNoneInModeZero) {
    EXPECT_EQ(tvk_lock_file(dir / "missing", 1)->error, LOCK_ERR_FILE_NO_EXIST);
    EXPECT_FALSE(file_exists(dir / "missing-lock"));
    auto free = tvk_lock_file(file, 0);
    EXPECT_TRUE(free->locked);
    EXPECT_FALSE(lock_files_exist());

    // Somebody who locks in earnest keeps the files that the other one never made.
    auto real = tvk_lock_file(file, 1);
    // The object from mode 0 made no lock files, so its end must leave those of the real holder in
    // place.
    free.reset();
    EXPECT_TRUE(file_exists(file + "-lock"));
    EXPECT_EQ(tvk_lock_file(nullptr, 1), nullptr);
}

TEST_F(Lock, TakesOverWhatADeadProgramLeft) {
    // Returns the raw wait status, which is 0 only after a normal exit with code 0. The child
    // leaves by ::_exit, so it neither returns into the test nor runs the fixture's destructor.
    auto run = [](const std::function<int()> &program) {
        pid_t pid = ::fork();
        if (pid == 0)
            ::_exit(program());
        int status = -1;
        ::waitpid(pid, &status, 0);
        return status;
    };
    // release() keeps the destructor from running, so the child ends with its lock files still
    // there.
    ASSERT_EQ(run([&] { return tvk_lock_file(file, 1).release()->error; }), 0);
    ASSERT_TRUE(file_exists(file + "-lock"));

    // The next one belongs to a user who may not write the first one's files.
    ::chmod((file + "-lock").c_str(), 0444);
    ::chmod(dir.path().c_str(), 0777);
    EXPECT_EQ(run([&] {
                  // Root may write any file, so it becomes user 65534 first; if that fails, -1
                  // makes the status differ from 0.
                  bool other = ::getuid() != 0 || ::setuid(65534) == 0;
                  return other ? tvk_lock_unlock_file(tvk_lock_file(file, 1)) : -1;
              }),
              0);
    EXPECT_FALSE(lock_files_exist());
}

// Every release removes the lock file under the feet of those who just opened it.
TEST_F(Lock, HasOneHolderInACrowd) {
    std::atomic<int> holders = 0, overlaps = 0;
    {
        std::vector<std::jthread> crowd;
        for (int i = 0; i < 4; i++)
            crowd.emplace_back([&] {
                for (int locked = 0; locked < 200;) {
                    auto lock = tvk_lock_file(file, 1);
                    if (lock->error)
                        continue;
                    // A thread that finds the count above 0 has met another holder. The count
                    // falls before the lock object goes at the end of the round, so a proper
                    // handover is not an overlap.
                    overlaps += holders++ != 0;
                    std::this_thread::yield();
                    holders--;
                    locked++;
                }
            });
    }
    EXPECT_EQ(overlaps, 0);
    EXPECT_FALSE(lock_files_exist());
}

TEST(LockShare, AFileSystemWithoutLocksHasNoHolder) {
    const ktl::test::share disk("", {"-no-locks"});
    write_file(disk / "symbols", "shared");
    for (int program = 0; program < 2; program++) {
        auto lock = tvk_lock_file(disk / "symbols", 1);
        EXPECT_EQ(lock->error, LOCK_ERR_NONE);
        EXPECT_TRUE(lock->locked);
    }
    EXPECT_FALSE(file_exists(disk / "symbols-lock"));
}
