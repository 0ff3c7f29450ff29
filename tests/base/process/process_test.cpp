// Starting programs, unique ids, and the end of a tool that nobody caught.
#include "base/core/except.h"
#include "base/process/tvk_execute.h"
#include "base/text/meta_data.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

using ktl::test::temp_dir;

TEST(Execute, StartsADetachedProgramAndLeavesNoZombie) {
    temp_dir dir;
    std::string pipe = dir / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // The shell gets the pipe as $0 and "a  b" as $1. The two blanks survive only if the words are
    // passed on without being split again.
    ASSERT_EQ(tvk_execute({"sh", "-c", "echo \"$$ $1\" > \"$0\"", pipe, "a  b"}), 0);
    std::string output = ktl::test::read_file(pipe); // waits for the writer
    pid_t pid = std::stoi(output);
    EXPECT_EQ(output, std::to_string(pid) + " a  b\n");
    // Signal 0 only asks whether the process exists. A zombie still does, so the loop ends only
    // once the process has been reaped.
    while (::kill(pid, 0) == 0)
        std::this_thread::yield();
}

TEST(Execute, ReportsWhatCannotStart) {
    EXPECT_EQ(tvk_execute({"no-such-program"}), -1);
    EXPECT_EQ(tvk_execute({}), -1);
    EXPECT_EQ(tvk_execute_wait({"sh", "-c", "exit 0"}), -1); // needs the exact path
    int status = 0;
    // tvk_execute_wait returns the id of a child that the caller must wait for itself.
    ASSERT_GT(::waitpid(tvk_execute_wait({"/bin/sh", "-c", "exit 3"}), &status, 0), 0);
    EXPECT_EQ(WEXITSTATUS(status), 3);
}

TEST(MetaData, EscapesForXml) {
    // \v and U+FFFE are not allowed in XML and are dropped.
    EXPECT_EQ(meta_data_xml_escape("a<b> &\v\uFFFE 'c' \"d\""),
              "a&lt;b&gt; &amp; &apos;c&apos; &quot;d&quot;");
}

TEST(MetaData, MakesUniqueIds) {
    std::set<std::string> ids;
    for (int i = 0; i < 1000; i++)
        ids.insert(meta_data_gen_uuid(nullptr));
    EXPECT_EQ(ids.size(), 1000u);
    unsigned low, mid, high;
    int length = 0;
    // %n is stored only if everything before it matched, so length stays 0 for an id of another
    // form. A full match gives 8 + 4 + 4 + 4 + 12 digits and 4 dashes, 36.
    std::sscanf(ids.begin()->c_str(), "%8X-%4X-1%3X-8000-001122334455%n", &low, &mid, &high, &length);
    EXPECT_EQ(length, 36) << *ids.begin();
    EXPECT_TRUE(meta_data_gen_uuid("0123456789ab").ends_with("-0123456789ab"));
}

TEST(ToolDeathTest, NeverPrintsIntoAFileThatItOpens) {
    auto open_a_file = [] { return ::open("/dev/null", O_RDONLY); };
    // open returns the lowest free descriptor, which would be 1 after the close, and prints would
    // then land in that file. A result above 2 shows that run_tool filled the gap first.
    EXPECT_EXIT((::close(1), ::_exit(ktl::run_tool(open_a_file) > 2 ? 0 : 1)), testing::ExitedWithCode(0),
                "");
}

TEST(ToolDeathTest, ReportsAnUnhandledExceptionAndAborts) {
    EXPECT_EQ(ktl::run_tool([] { return 4; }), 4);
    EXPECT_EXIT(ktl::run_tool([]() -> int { except_throwf(2, 1000, "no %s", "page"); }),
                testing::KilledBySignal(SIGABRT),
                "Unhandled exception:\n    no page\n    group=2, code=1000\n");
}
