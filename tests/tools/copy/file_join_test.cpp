/*
 * Runs file-join on small files in a temporary directory and compares exit status and destination
 * bytes with what the order of arguments demands. The first test takes one destination through
 * successive joins, so an expectation there can depend on what the step before left behind. The
 * second starts with "old" in the destination, runs commands that must fail, and checks at its end
 * that the old content is still there.
 */
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

TEST(file_join, joins_in_the_given_order) {
    temp_dir dir;
    write_file(dir / "a", "first ");
    write_file(dir / "b c", "second ");
    std::string out = dir / "out";
    EXPECT_EQ(run_tool({"file-join", "-src-path", dir.path(), "-dst-file", out, "b c", "a", "a"}).status, 0);
    EXPECT_EQ(read_file(out), "second first first ");
    // The words file has a # line, an option and a quoted name with a space. The extra argument
    // "dropped" on the command line names no file, yet the run must succeed without it.
    write_file(dir / "words", "# pages\n-dst-file " + out + "\n" + dir / "a" + " \"" + dir / "b c" + "\"\n");
    tool_result result = run_tool({"file-join", "@", dir / "words", "dropped"});
    EXPECT_EQ(result.status, 0) << result.output;
    EXPECT_EQ(read_file(out), "first second ");
    EXPECT_EQ(run_tool({"file-join", "-dst-file", out, out, dir / "a"}).status,
              0); // it may be its own source
    EXPECT_EQ(read_file(out), "first second first ");
    EXPECT_EQ(run_tool({"file-join", "-dst-file", out}).status, 0);
    EXPECT_EQ(read_file(out), "");
    EXPECT_FALSE(file_exists(out + ".tmp"));
}

TEST(file_join, fails_without_damage) {
    temp_dir dir;
    write_file(dir / "a", std::string(20'000, 'a'));
    write_file(dir / "out", "old");
    std::filesystem::create_directories(dir / "folder/inside");
    std::string long_name(300, 'x');

    EXPECT_EQ(run_tool({"file-join", "-dst-file", dir / "out", dir / "a", dir / "missing"}).status, 1);
    EXPECT_EQ(read_file(dir / "out.tmp"), read_file(dir / "a")); // as far as it came
    // Uses the partial file of the failed run before as a source. This must fail too and leave
    // that file in place.
    EXPECT_EQ(run_tool({"file-join", "-dst-file", dir / "out", dir / "a", dir / "out.tmp"}).status, 1);
    EXPECT_TRUE(file_exists(dir / "out.tmp"));

    const std::vector<std::string> commands[] = {
        {"file-join"},
        {"file-join", "-h"},
        {"file-join", dir / "a"}, // no destination
        {"file-join", "@"},
        {"file-join", "@", dir / "missing"},
        {"file-join", "-dst-file", dir / "out", dir / "folder"}, // read error
        {"file-join", "-dst-file", dir / "folder", dir / "a"},   // cannot be renamed
        {"file-join", "-dst-file", dir / long_name, dir / "a"},
        {"file-join", "-src-path", dir.path(), "-dst-file", dir / "out", long_name},
    };
    for (const auto &command : commands) {
        tool_result result = run_tool(command);
        EXPECT_EQ(result.status, 1) << result.output;
    }
    // The disk has room for 8 kilobytes, less than the 20,000 bytes of a, so writing must fail
    // partway.
    EXPECT_EQ(run_tool_on_full_disk(8, {"file-join", "-dst-file", dir / "out", dir / "a"}).status, 1);
    EXPECT_FALSE(file_exists(dir / "out.tmp"));
    EXPECT_EQ(read_file(dir / "out"), "old");
}

} // namespace
