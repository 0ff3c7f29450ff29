// The shared helpers that carry everything else: child processes, whole-file replacement, numbers.
#include "base/atomic_file.h"
#include "base/child.h"
#include "base/format.h"
#include "base/numbers.h"
#include "test-support/temp_dir.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

using namespace ktl;
using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

TEST(Child, PassesArgumentsUnreadAndKeepsStreamsApart) {
    std::string output, error;
    // The shell takes "x" as $0 and prints the other three arguments, each followed by "|".
    // "$HOME" arrives unexpanded, and the empty argument shows as the second "|" at the end.
    child_result result =
        run_child({"sh", "-c", "printf '%s|' \"$@\"; echo bad >&2; exit 3", "x", "$HOME", "a b", ""},
                  [&](std::string_view bytes, child_stream from) {
                      (from == child_stream::output ? output : error) += bytes;
                  });
    EXPECT_EQ(result.status, 3);
    EXPECT_EQ(result.error, 0);
    EXPECT_EQ(output, "$HOME|a b||");
    EXPECT_EQ(error, "bad\n");
}

TEST(Child, ReadsEverythingOfALargeOutput) {
    // Far more than a pipe holds, so the output must be read while the program runs; it arrives in
    // many pieces, whose sizes are added up.
    std::size_t bytes = 0;
    child_result result = run_child({"head", "-c", "5000000", "/dev/zero"},
                                    [&](std::string_view piece, child_stream) { bytes += piece.size(); });
    EXPECT_TRUE(result.ok());
    EXPECT_EQ(bytes, 5000000u);
}

TEST(Child, ReportsAProgramThatCannotStart) {
    EXPECT_EQ(run_child({"/no/such/program"}).error, ENOENT);
    EXPECT_EQ(run_child({"/"}).error, EACCES);
}

TEST(Child, DoesNotWaitForWhatTheProgramLeftRunning) {
    auto start = std::chrono::steady_clock::now();
    // The sleep inherits the output of the shell. Waiting for the end of that output instead of
    // the end of the shell would take 30 seconds.
    EXPECT_TRUE(run_child({"sh", "-c", "sleep 30 & exit 0"}).ok());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(Child, StopsWithEverythingThatItStarted) {
    temp_dir dir;
    stop_flag stop;
    std::jthread stopper([&] {
        // The file appears only after the trap is set; a signal before that would end the shell at
        // once.
        while (!std::filesystem::exists(dir / "ready"))
            std::this_thread::yield();
        stop.set();
    });
    // Deaf to SIGTERM, so only the second signal ends it.
    child_result result = run_child(
        {"sh", "-c", "trap '' TERM; touch " + dir / "ready" + "; while :; do sleep 0.1; done"}, {}, &stop);
    EXPECT_TRUE(result.stopped);
    // Death by a signal is given as 128 plus its number, as shells do: 128 + 9 = 137.
    EXPECT_EQ(result.status, 128 + SIGKILL);
}

TEST(AtomicFile, ReplacesOnCommitOnlyAndKeepsThePermissions) {
    temp_dir dir;
    std::string path = dir / "settings";
    write_file(path, "old");
    ::chmod(path.c_str(), 0640);
    {
        // Goes out of scope without a commit, which must drop the new content.
        atomic_file file(path);
        std::fputs("half", file.stream());
    }
    EXPECT_EQ(read_file(path), "old");
    {
        atomic_file file(path);
        std::fputs("new", file.stream());
        // A commit returns false when it worked.
        EXPECT_FALSE(file.commit());
    }
    EXPECT_EQ(read_file(path), "new");
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0640));
    // Only the file itself may be there, so the temporary one is gone after the abandoned write as
    // well as after the commit.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
}

TEST(AtomicFile, AFailedWriteKeepsTheOldFile) {
    temp_dir dir;
    std::string path = dir / "settings";
    write_file(path, "old");
    // Stands for a full disk: writes beyond the limit fail.
    ::signal(SIGXFSZ, SIG_IGN);
    rlimit old_limit{};
    getrlimit(RLIMIT_FSIZE, &old_limit);
    rlimit small{4096, old_limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    {
        atomic_file file(path);
        std::fputs(std::string(10000, 'x').c_str(), file.stream());
        // 10000 bytes exceed the limit of 4096. The caller did not look at fputs, so the commit
        // has to report the failure.
        EXPECT_TRUE(file.commit());
    }
    setrlimit(RLIMIT_FSIZE, &old_limit);
    EXPECT_EQ(read_file(path), "old");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
}

TEST(Numbers, AreWholeTextsOrNothing) {
    EXPECT_EQ(parse_int<int>("-12"), -12);
    EXPECT_EQ(parse_int<int>("12x"), std::nullopt);
    EXPECT_EQ(parse_int<int>(""), std::nullopt);
    // One more than the largest 32-bit int: out of range gives nothing, not a wrapped or clipped
    // number.
    EXPECT_EQ(parse_int<int>("2147483648"), std::nullopt);
    EXPECT_EQ(parse_int<unsigned>("ff", 16), 255u);
    EXPECT_EQ(parse_double("1.5"), 1.5);
    EXPECT_EQ(parse_double("nan"), std::nullopt);
    EXPECT_EQ(format_double(1.5), "1.500000");
    // Infinity has no digits to print and becomes "0".
    EXPECT_EQ(format_double(1.0 / 0.0), "0");
}
