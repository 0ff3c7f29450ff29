// The process log: what a program that ended well, badly or is still running leaves in the file.
#include "base/core/log.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <pthread.h>
#include <regex.h>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

// The braces count repetitions because matches() compiles every pattern as an extended expression.
const std::string time_pattern = "[0-9]{2}:[0-9]{2}:[0-9]{2}:[0-9]{6}";
// The stamp has a fixed width of 25 characters: 15 for the time, 1 for the dash, 8 hex digits and
// 1 space. LinesOfManyThreadsStayWhole cuts it off by that number, so both must change together.
const std::string stamp_pattern = time_pattern + "-[0-9a-f]{8} ";
const std::string date_pattern = "[0-9]{4}-[0-9]{2}-[0-9]{2} ";

// std::regex does not compile without warnings here.
bool matches(const std::string &text, const std::string &pattern) {
    regex_t regex;
    // The anchors make the pattern cover the whole text, so a stray line before or after it fails
    // the match. Without REG_NEWLINE they hold only at the two ends of the text, not at each line.
    EXPECT_EQ(::regcomp(&regex, ("^" + pattern + "$").c_str(), REG_EXTENDED | REG_NOSUB), 0);
    bool matched = ::regexec(&regex, text.c_str(), 0, nullptr, 0) == 0;
    ::regfree(&regex);
    return matched;
}

// A final newline adds no empty line, and a last line without one still counts. The end mark,
// which has no newline, is therefore one line.
std::vector<std::string> lines_of(const std::string &text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    return lines;
}

// Like a destructor, it must not be left by an exception, and cancelling a thread is one.
void log_while_leaving() noexcept {
    // With glibc, a cancellation acting inside this call would unwind into the noexcept and end
    // the whole process. ACancelledThreadLeavesTheLogUsable relies on this to notice it.
    LogPrint(1, "busy\n");
}

} // namespace

TEST(Log, WritesStampedLinesBetweenHeaderAndEndMark) {
    temp_dir dir;
    std::string file = dir / "log";
    LogOpen(file, LOG_OPEN_NEW, "1.2");
    LogPrint(1, "page %d\n", 7);
    // The text is no format here: the percent sign must reach the file as it stands.
    l_print("100%s\n");
    // Level 0 adds neither stamp nor newline, so this and the bytes of the next call form the one
    // line "rawbytes".
    LogPrint(0, "raw");
    LogWrite("bytes\n", 1, 6);
    // Twenty bytes make one full row of 16, split by a dash after the eighth, and a row of the
    // remaining 4 that keeps its trailing space.
    LogPrintData(0, "0123456789abcdefghij", 20);
    LogSpeed(SPEED_URL, "skv_open");
    // A number without a name is logged as NONE, and a null text as a single space.
    LogSpeed(9, nullptr);
    EXPECT_EQ(LogGetFile(), file);
    // Text written straight to the stream has to land in order between the lines logged before and
    // after it.
    std::fputs("report\n", LogGetFd());
    LogPrint(0, "after the report\n");
    LogClose();
    LogPrint(1, "too late\n");

    EXPECT_TRUE(matches(read_file(file), "Start logging Version 1\\.2  " + date_pattern + time_pattern + "\n"
                                             + stamp_pattern + "page 7\n" + stamp_pattern + "100%s\n"
                                             + "rawbytes\n"
                                               "30 31 32 33 34 35 36 37 - 38 39 61 62 63 64 65 66\n"
                                               "67 68 69 6A \n"
                                               "SPEED_URL [0-9]+ \"skv_open\"\n"
                                               "NONE[0-9]+ \" \"\n"
                                               "report\n"
                                               "after the report\n"
                                               "End logging "
                                             + date_pattern + time_pattern + "\n________EOF________"))
        << read_file(file);
    EXPECT_EQ(LogGetFile(), std::nullopt);
    EXPECT_EQ(LogGetFd(), nullptr);
}

TEST(Log, ANewLogKeepsThePreviousOneUnderOld) {
    temp_dir dir;
    std::string file = dir / "log";
    write_file(file, "previous");
    // This older copy must give way: only one previous log is kept.
    write_file(file + ".old", "long ago");
    LogOpen(file, LOG_OPEN_NEW, "1");
    LogClose();
    EXPECT_EQ(read_file(file + ".old"), "previous");
    EXPECT_TRUE(read_file(file).starts_with("Start"));

    // The first log ends in its mark without a newline, so the appended header starts on the same
    // line, right behind it.
    std::string first = read_file(file);
    LogOpen(file, LOG_OPEN_APPEND, "2");
    LogClose();
    EXPECT_TRUE(read_file(file).starts_with(first + "Start logging Version 2"));
}

TEST(Log, AFullLogBecomesTheOldOneWhileTheProgramRuns) {
    temp_dir dir;
    std::string file = dir / "log";
    write_file(file + ".old", "long ago");
    LogOpen(file, LOG_OPEN_NEW, "1.2");
    // Taken before the log changes files and used after it: the pointer must stay valid and then
    // lead to the new file.
    std::FILE *stream = LogGetFd();
    // 256 blocks of 1,048,576 bytes make 268,435,456, the size at which the next line is expected
    // in a fresh file.
    const std::string mebibyte(1 << 20, 'x');
    for (int i = 0; i < 256; i++)
        LogWrite(mebibyte.data(), 1, mebibyte.size());
    LogPrint(0, "a new week\n");
    std::fputs("a long report\n", stream); // kept since the log was opened
    LogClose();

    EXPECT_GE(std::filesystem::file_size(file + ".old"), 256u << 20);
    std::vector<std::string> lines = lines_of(read_file(file));
    // The header, the two texts, the end line and the mark.
    ASSERT_EQ(lines.size(), 5u);
    EXPECT_TRUE(lines[0].starts_with("Start logging Version 1.2  ")) << lines[0];
    EXPECT_EQ(lines[1], "a new week");
    EXPECT_EQ(lines[2], "a long report");
    EXPECT_EQ(LogCheckCrash(file), 0);
}

TEST(Log, MirrorsToStandardOutputOnlyWhileOpen) {
    testing::internal::CaptureStdout();
    LogPrint(1, "early\n");
    // Adds the system line to the header. It is read while opening and is switched off again below
    // so that later tests get the plain header.
    LogSetSystemLine(true);
    LogOpen(nullptr, LOG_OPEN_STDOUT, "3");
    LogSetSystemLine(false);
    // Goes through the same standard output as the mirror, so the order of the two pieces shows
    // that they share it.
    std::printf("printed, ");
    LogPrint(0, "logged\n");
    LogClose();
    LogPrint(1, "late\n");
    EXPECT_TRUE(matches(testing::internal::GetCapturedStdout(),
                        "Start logging Version 3  [^\n]*\n\nLinux or unknown\n\nprinted, logged\nEnd "
                        "logging [^\n]*\n"));
}

TEST(Log, ASecondOpenIsNotedAndChangesNothing) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    LogOpen(dir / "other", LOG_OPEN_NEW, "1");
    LogClose();
    EXPECT_FALSE(file_exists(dir / "other"));
    // The note goes to the log that is already open. The slash binds tighter than the plus, so the
    // path is complete before the texts are joined.
    EXPECT_NE(
        read_file(dir / "log").find("LogOpen: 0x00000002 >" + dir / "other" + "< already open -> return\n"),
        std::string::npos);
}

TEST(Log, AFileThatCannotBeOpenedLeavesTheMirror) {
    testing::internal::CaptureStderr();
    LogOpen("/no/such/folder/log", LOG_OPEN_NEW | LOG_OPEN_STDERR, "1");
    LogPrint(0, "still here\n");
    LogClose();
    EXPECT_NE(testing::internal::GetCapturedStderr().find("still here\n"), std::string::npos);
}

TEST(Log, LinesOfManyThreadsStayWhole) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    {
        // The inner scope joins the threads, so the log is not closed before their last line.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 8; thread++)
            threads.emplace_back([thread] {
                // Thread 0 writes empty texts, thread 3 writes 300 times "d", and so on: length
                // and letter together show whether a line was mixed with another.
                for (int i = 0; i < 500; i++)
                    LogPrint(1, "%s\n", std::string(std::size_t(thread * 100), char('a' + thread)).c_str());
            });
    }
    LogClose();
    std::vector<std::string> lines = lines_of(read_file(dir / "log"));
    // 4000 lines of the threads plus the header, the end line and the mark, which the loop below
    // skips.
    ASSERT_EQ(lines.size(), 8u * 500 + 3);
    for (std::size_t i = 1; i + 2 < lines.size(); i++) {
        std::string text = lines[i].substr(25);
        EXPECT_EQ(text.size() % 100, 0u);
        // For the empty texts of thread 0 the set of letters is empty too, and the search finds
        // nothing, as wanted.
        EXPECT_EQ(text.find_first_not_of(text.substr(0, 1)), std::string::npos);
    }
}

TEST(Log, ACancelledThreadLeavesTheLogUsable) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    for (int i = 0; i < 50; i++) {
        pthread_t thread{};
        std::atomic<bool> started = false;
        pthread_create(
            &thread, nullptr,
            [](void *flag) -> void * {
                for (;;) {
                    log_while_leaving();
                    *static_cast<std::atomic<bool> *>(flag) = true;
                    // Gives the cancellation a place to act, since the logging call itself must
                    // not be one.
                    pthread_testcancel();
                }
            },
            &started);
        // Waits for the first logged line, so that the cancellation arrives while the thread is
        // busy logging.
        while (!started)
            std::this_thread::yield();
        pthread_cancel(thread);
        pthread_join(thread, nullptr);
        // Would hang if the cancelled thread had left a lock of the log held.
        LogPrint(1, "next\n");
    }
    LogClose();
    EXPECT_EQ(LogCheckCrash(dir / "log"), 0);
}

TEST(Log, AKilledRunIsACrashAndItsLogHoldsTheLastLine) {
    temp_dir dir;
    std::string file = dir / "log";
    // The child sends one byte once its line is logged, so the parent neither checks nor kills too
    // early.
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    pid_t child = ::fork();
    if (child == 0) {
        LogOpen(file, LOG_OPEN_NEW, "1");
        // SIGKILL lets nothing be flushed, so the end of this long line is found only if LogPrint
        // had already passed it to the kernel.
        LogPrint(1, "%s last\n", std::string(6000, 'x').c_str());
        ::write(ready[1], "", 1);
        for (;;)
            ::pause();
    }
    char byte = 0;
    ASSERT_EQ(::read(ready[0], &byte, 1), 1);
    // The file has no end mark yet, just as after the kill; only the living writer makes the
    // difference.
    EXPECT_EQ(LogCheckCrash(file), 0) << "a running program has not crashed";
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
    EXPECT_EQ(LogCheckCrash(file), 1);
    EXPECT_TRUE(read_file(file).ends_with("x last\n"));
    ::close(ready[0]);
    ::close(ready[1]);
}

TEST(Log, OnlyALogWithoutItsMarkAtTheVeryEndIsACrash) {
    temp_dir dir;
    const std::string mark = "________EOF________";
    // The mark has 19 characters. A log of 38 characters without it is a crash, one of 37 is too
    // short to be judged, and a single newline after the mark already counts as a missing mark.
    struct {
        std::string contents;
        int crashed;
    } cases[] = {
        {std::string(19, '-') + mark, 0},
        {std::string(19, '-') + mark + "\n", 1},
        {std::string(38, '-'), 1},
        {std::string(37, '-'), 0},
    };
    for (const auto &c : cases) {
        write_file(dir / "log", c.contents);
        EXPECT_EQ(LogCheckCrash(dir / "log"), c.crashed) << c.contents;
    }
    EXPECT_EQ(LogCheckCrash(dir / "missing"), 0);
    EXPECT_EQ(LogCheckCrash(dir.path()), 0);
}

TEST(Log, DebugLinesAppearOnlyWhenSwitchedOn) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(dbg_printf("off\n"), 0);
    dbg_printf_on(1);
    EXPECT_EQ(dbg_printf("on\n"), 3);
    // The switch outlives the test, so it is put back.
    dbg_printf_on(0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "on\n");
}

TEST(SeparateLog, StampsByItsFlags) {
    temp_dir dir;
    std::string file = dir / "job.log";
    write_file(file, "previous");
    auto log = tvk_log_open(file, "5", TVK_LOG_TIME | TVK_LOG_THREAD | TVK_LOG_HEADER);
    ASSERT_TRUE(log);
    tvk_log_print(log.get(), "page %d\n", 1);
    // Unlike tvk_log_print, this writes the thread but no time, even with TVK_LOG_TIME set.
    tvk_log_puts(log.get(), "100%s\n");
    // Closes the file before it is read. No end line or mark follows, unlike in the process log.
    log.reset();
    EXPECT_TRUE(matches(read_file(file), "Start logging Version 5  [^\n]*\n" + time_pattern
                                             + " -[0-9a-f]{8} page 1\n-[0-9a-f]{8} 100%s\n"))
        << read_file(file);
    EXPECT_EQ(read_file(file + ".old"), "previous");

    EXPECT_FALSE(tvk_log_open("/no/such/folder/log", "5", 0));
    EXPECT_FALSE(tvk_log_open(nullptr, "5", 0));
    tvk_log_print(nullptr, "nowhere\n");
}
