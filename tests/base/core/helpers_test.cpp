// The shared helpers that carry everything else: child processes, whole-file replacement, numbers.
#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/files/atomic_file.h"
#include "base/process/child.h"
#include "test-support/temp_dir.h"
#include "test-support/wait.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <grp.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

using namespace ktl;
using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::wait_until;
using ktl::test::write_file;
using ktl::test::written_file;

// "x" becomes $0, so "$@" holds the three texts after it, and printf repeats its format for each.
// "$HOME" has to arrive unexpanded, and the empty argument accounts for the last bar.
TEST(Child, PassesArgumentsUnreadAndKeepsStreamsApart) {
    std::string output, error;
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

// Far more than a pipe holds, so the child can finish only if its output is read while it runs.
TEST(Child, ReadsEverythingOfALargeOutput) {
    std::size_t bytes = 0;
    child_result result = run_child({"head", "-c", "5000000", "/dev/zero"},
                                    [&](std::string_view piece, child_stream) { bytes += piece.size(); });
    EXPECT_TRUE(result.ok());
    EXPECT_EQ(bytes, 5000000u);
}

// The error is the errno of the failed start. A directory exists but cannot be executed, which
// gives EACCES.
TEST(Child, ReportsAProgramThatCannotStart) {
    EXPECT_EQ(run_child({"/no/such/program"}).error, ENOENT);
    EXPECT_EQ(run_child({"/"}).error, EACCES);
}

// When SIGCHLD is ignored the kernel discards the status of ended children, and a plain wait finds
// none. The failure must still be seen as 1.
TEST(Child, FailsAlsoWhereEndedChildrenAreIgnored) {
    ::signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(run_child({"false"}).status, 1);
}

TEST(Child, FailsAtOnceWhateverVariablesTheUserHas) {
    ::setenv("mark", "", 1); // the name that the search for what a call has left uses itself
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(run_child({"false"}).status, 1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
    ::unsetenv("mark");
}

// Without a "#!" line the kernel refuses to execute the file, so a shell has to run it. The script
// returns its number of arguments: "a b" must stay one, which makes 2.
TEST(Child, RunsAScriptThatNamesNoShell) {
    temp_dir dir;
    write_file(dir / "script", "exit $#");
    ::chmod((dir / "script").c_str(), 0700);
    EXPECT_EQ(run_child({dir / "script", "a b", "c"}).status, 2);
}

TEST(Child, CannotAskOnTheTerminal) {
    int terminal = -1;
    // The forked program gets a terminal of its own to control it, whatever the tests were started
    // from. The shell below must fail to open /dev/tty; if it could, it would wait for an answer
    // that nobody types.
    const pid_t program = ::forkpty(&terminal, nullptr, nullptr, nullptr);
    if (program == 0)
        ::_exit(run_child({"sh", "-c", "read answer </dev/tty"}).status);
    int status = 0;
    ASSERT_EQ(::waitpid(program, &status, 0), program);
    EXPECT_EQ(WEXITSTATUS(status), 2);
    ::close(terminal);
}

// What a call leaves running: deaf to SIGTERM, and as a rule in a session of its own.
class LeftRunning : public testing::Test {
protected:
    // Ends what a failed expectation may have left. The test with runs() matters: an empty pid
    // file reads as 0, and a kill of 0 would hit the process group of the tests themselves.
    ~LeftRunning() {
        if (runs())
            ::kill(pid(), SIGKILL);
    }
    pid_t pid() const { return std::atoi(written_file(file_).c_str()); }
    bool runs() const { // an ended one that nobody has waited for has no program
        return std::filesystem::exists(file_)
               && std::filesystem::exists("/proc/" + std::to_string(pid()) + "/exe");
    }

    const temp_dir dir_;
    const std::string file_ = dir_ / "pid";
    // The inner shell ignores SIGTERM before it writes its pid, then loops for ever. The outer one
    // runs `end` only once that file has content, so when a call returns, its leftover is surely
    // running and deaf. `starter` is put in front of the inner shell and decides how far it is
    // detached.
    std::vector<std::string> call(const std::string &end, const std::string &starter = "setsid") const {
        return {"sh", "-c",
                starter + " sh -c 'trap \"\" TERM; echo $$ >" + file_
                    + "; while :; do sleep 0.1; done' & until test -s " + file_ + "; do sleep 0.01; done; "
                    + end};
    }
};

TEST_F(LeftRunning, GoesOnAfterACallThatEndedWell) {
    EXPECT_TRUE(run_child(call("exit 0")).ok());
    // A failed call ends what it left running, but must not touch the leftover of the call before
    // it.
    EXPECT_EQ(run_child({"false"}).status, 1);
    EXPECT_TRUE(runs()) << "it is none of the later call";
}

TEST_F(LeftRunning, EndsWithACallThatFailed) {
    EXPECT_TRUE(run_child({"true"}).ok()); // what guards it is used again
    for (const char *starter :
         {"setsid", "timeout 100 env -i"}) { // the second takes the mark of the call away
        // Each starter hides the process in another way: setsid moves it to a new session but
        // keeps its environment, while env -i empties the environment and leaves it in its
        // session.
        EXPECT_EQ(run_child(call("exit 3", starter)).status, 3);
        EXPECT_FALSE(runs()) << starter;
        // The next round would otherwise find the old pid and not wait for its own process.
        std::filesystem::remove(file_);
    }
}

// The background group waits until the parent of its shell has ended, and only then prints. If its
// output had no reader left, a write would end it with SIGPIPE before "d" reaches the file. The
// pause gives a reader that leaves after the first line time to do so.
TEST_F(LeftRunning, MayPrintAlsoWhenThisProgramHasEnded) {
    const pid_t program = ::fork();
    if (program == 0)
        ::_exit(run_child({"sh", "-c",
                           "{ tail --pid=$PPID -f /dev/null; echo a; sleep 0.2; echo b; echo c >&2; echo d >"
                               + file_ + "; } &"})
                    .status);
    int status = -1;
    ::waitpid(program, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(written_file(file_), "d\n");
}

// A leftover in the session of the call is reported in left_running; one in a session of its own
// is not. In the third case an ended but uncollected child stays behind in the old session, and
// that must not count as running.
TEST_F(LeftRunning, IsToldUntilItsEndUnlessItHasASessionOfItsOwn) {
    const std::pair<const char *, bool> cases[] = {
        {"timeout 100", true},
        {"setsid", false},
        {"sh -c 'true & exec setsid \"$@\"' sh", false}, // which never collects the first
    };
    for (const auto &[starter, is_told] : cases) {
        SCOPED_TRACE(starter);
        const child_result result = run_child(call("exit 0", starter));
        ASSERT_TRUE(result.ok() && runs());
        auto is_left = [&] { return result.left_running && is_left_running(result.left_running); };
        if (is_told) {
            EXPECT_TRUE(is_left());
            ::kill(pid(), SIGKILL);
        }
        // For a reported process this waits until its kill shows. The others are still alive here,
        // and are killed only afterwards, so that the answer cannot come from their end.
        EXPECT_TRUE(wait_until([&] { return !is_left(); }));
        ::kill(pid(), SIGKILL);
        std::filesystem::remove(file_);
    }
}

TEST_F(LeftRunning, EndsWithACallThatIsStopped) {
    stop_flag stop;
    // Reads the pid file first, so that the stop meets a call whose leftover has started.
    std::jthread stopper([&] {
        written_file(file_);
        stop.set();
    });
    const child_result result = run_child(call("sleep 100"), {}, &stop);
    EXPECT_TRUE(result.stopped);
    // The status follows the shell's convention for a program ended by a signal, 128 + 15 = 143.
    // The leftover ignores that signal, so SIGTERM alone cannot have ended it.
    EXPECT_EQ(result.status, 128 + SIGTERM);
    EXPECT_FALSE(runs());
}

// SIGKILL cannot be caught, so the program that made the call has no chance to clean up; its
// children have to end all the same. This happens without anybody to wait for, hence the polling.
TEST_F(LeftRunning, EndsWithAProgramThatIsKilled) {
    const pid_t program = ::fork();
    if (program == 0)
        ::_exit(run_child(call("sleep 100")).status);
    written_file(file_);
    ::kill(program, SIGKILL);
    ::waitpid(program, nullptr, 0);
    EXPECT_TRUE(wait_until([this] { return !runs(); }));
}

// "yes" never stops writing, so a loop that reads until the pipe is empty before it looks at the
// flag would not return.
TEST(Child, StopsAProgramThatWritesFasterThanItIsRead) {
    stop_flag stop;
    child_result result = run_child(
        {"yes"},
        [&](std::string_view, child_stream) {
            stop.set();
            std::this_thread::sleep_for(std::chrono::milliseconds(20)); // time to fill the pipe again
        },
        &stop);
    EXPECT_TRUE(result.stopped);
}

TEST(Child, ReturnsWhenDescriptorsRunOut) {
    // The lowest free descriptor. A limit of next + spare leaves about `spare` more to open, so
    // the loop moves the shortage through the steps of a start. Each round must either work or
    // report EMFILE, and must not hang.
    int next = ::dup(0);
    ::close(next);
    rlimit old_limit{};
    getrlimit(RLIMIT_NOFILE, &old_limit);
    for (int spare = 0; spare <= 12; spare++) {
        // Only the soft limit is lowered; the hard one stays, so the old value can be restored.
        rlimit few{rlim_t(next + spare), old_limit.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        child_result result = run_child({"true"});
        EXPECT_TRUE(result.ok() || result.error == EMFILE) << spare;
    }
    setrlimit(RLIMIT_NOFILE, &old_limit);
}

TEST(AtomicFile, ReplacesOnCommitOnlyAndKeepsThePermissions) {
    temp_dir dir;
    std::string path = dir / "settings";
    write_file(path, "old");
    ::chmod(path.c_str(), 0640);
    {
        // Leaves the scope without a commit, which must drop the new text.
        atomic_file file(path);
        std::fputs("half", file.stream());
    }
    EXPECT_EQ(read_file(path), "old");
    {
        atomic_file file(path);
        std::fputs("new", file.stream());
        // commit() returns an error, so false is success.
        EXPECT_FALSE(file.commit());
    }
    EXPECT_EQ(read_file(path), "new");
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0640));
    // The settings are the only entry: no temporary file stays beside them.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
}

// 255 bytes is the usual limit for a file name on Linux, so a temporary name made by adding to
// this one would be too long. Nothing is written, and the commit still creates an empty file.
TEST(AtomicFile, TakesTheLongestName) {
    temp_dir dir;
    std::string path = dir / std::string(255, 'n');
    atomic_file file(path);
    ASSERT_TRUE(file.stream()) << file.error().message();
    EXPECT_FALSE(file.commit());
    EXPECT_EQ(read_file(path), "");
}

TEST(AtomicFile, StaysSharedWhenAMemberOfItsGroupWritesIt) {
    if (::getuid() != 0)
        GTEST_SKIP() << "only the superuser can become somebody else";
    constexpr gid_t operators = 1600;
    constexpr uid_t anna = 1500;
    temp_dir dir;
    std::string path = dir / "settings";
    write_file(path, "old");
    ASSERT_EQ(::chown(path.c_str(), 0, operators), 0);
    ASSERT_EQ(::chmod(path.c_str(), 0664), 0);
    // Replacing a file needs write permission for its directory, not just for the file.
    ASSERT_EQ(::chmod(dir.path().c_str(), 0777), 0);
    pid_t child = ::fork();
    if (child == 0) {
        // The user comes last, because after it the right to change groups is gone. The main group
        // becomes anna's own and `operators` only an additional one, so a new file does not get
        // the shared group by itself.
        if (::setgroups(1, &operators) != 0 || ::setgid(anna) != 0 || ::setuid(anna) != 0)
            ::_exit(1);
        ::_exit(atomic_file(path).commit() ? 1 : 0);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    struct stat now {};
    EXPECT_EQ(::stat(path.c_str(), &now), 0);
    // The owner changes because a new file takes the place of the old one; group and mode have to
    // be carried over.
    EXPECT_EQ(now.st_uid, anna);
    EXPECT_EQ(now.st_gid, operators);
    EXPECT_EQ(now.st_mode & 0777, 0664u);
}

TEST(AtomicFile, LeavesNothingWhenTheProgramIsKilled) {
    temp_dir dir;
    pid_t child = ::fork();
    if (child == 0) {
        atomic_file file(dir / "book.pdf");
        std::fputs("half", file.stream());
        // Moves the text out of the stream's buffer, so that there is real data to lose. After the
        // SIGKILL no destructor runs to remove anything.
        std::fflush(file.stream());
        ::kill(::getpid(), SIGKILL);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));
}

// With SIGXFSZ ignored, a write beyond the limit returns an error instead of ending the tests.
// 10000 bytes do not fit into 4096, and since a stream may hold the failure back, commit() has to
// report it and leave the old file in place.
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
        EXPECT_TRUE(file.commit());
    }
    setrlimit(RLIMIT_FSIZE, &old_limit);
    EXPECT_EQ(read_file(path), "old");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
}

// Text left over, empty text and a value out of range all give nothing; 2147483648 is one more
// than a 32-bit int holds. "nan" is refused, and infinity is written as "0", so the output stays a
// plain number.
TEST(Numbers, AreWholeTextsOrNothing) {
    EXPECT_EQ(parse_int<int>("-12"), -12);
    EXPECT_EQ(parse_int<int>("12x"), std::nullopt);
    EXPECT_EQ(parse_int<int>(""), std::nullopt);
    EXPECT_EQ(parse_int<int>("2147483648"), std::nullopt);
    EXPECT_EQ(parse_int<unsigned>("ff", 16), 255u);
    EXPECT_EQ(parse_double("1.5"), 1.5);
    EXPECT_EQ(parse_double("nan"), std::nullopt);
    EXPECT_EQ(format_double(1.5), "1.500000");
    EXPECT_EQ(format_double(1.0 / 0.0), "0");
}
