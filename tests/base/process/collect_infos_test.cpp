/*
 * Runs the collector's main function inside the test, with an argument list built by run, and
 * checks its exit code and what it writes. One test compares a whole output file, and the others
 * expect exit code 1 for bad input, bad arguments and output that cannot be written.
 */
#include "base/process/collect_infos.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <gtest/gtest.h>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

int run(std::vector<std::string> words) {
    // The program name goes in before the pointers are taken, as inserting moves the strings.
    words.insert(words.begin(), "collect-infos");
    std::vector<char *> argv;
    for (std::string &word : words)
        argv.push_back(word.data());
    return main_collect_infos(int(argv.size()), argv.data());
}

} // namespace

TEST(CollectInfos, CopiesTaggedBlocksWithLineMarkers) {
    temp_dir dir;
    std::filesystem::create_directory(dir / "src");
    std::filesystem::create_directory(dir / "src/deeper.src");
    std::string source = dir / "src/a.src", out = dir / "out";
    write_file(source, "x\n@info: one\n{ a { b }\n}\n@info: two {c}\n");
    write_file(dir / "src/b.inc", "@info: {no}");
    write_file(dir / "src/c.src", "nothing here\n");
    EXPECT_EQ(run({"-tag", "@info:", "-out", out, "-include", "x.h", "-ext", ".src;.txt", dir / "src"}), 0);
    EXPECT_EQ(read_file(out), "#include <x.h>\n"
                              "\n# 2 \""
                                  + source
                                  + "\" 1\n a { b }\n"
                                    "\n# 5 \""
                                  + source
                                  + "\" 1\nc"
                                    "\n# 6 \""
                                  + source + "\" 2\n");
}

TEST(CollectInfos, FailsOnWhatItCannotCollect) {
    temp_dir dir;
    std::string open = dir / "open", out = dir / "out";
    write_file(open, "TAG\n{ {a}\n");
    testing::internal::CaptureStdout();
    EXPECT_EQ(run({"-tag", "TAG", "-out", out, open}), 1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "ERROR missing '}'. In " + open + " Start at line 2\n");
    EXPECT_EQ(run({"-tag", "TAG", dir / "missing"}), 1);
    EXPECT_EQ(run({"-out", dir / "no/folder", "-tag", "TAG"}), 1);
    // /dev/full can be opened, but every write to it fails.
    EXPECT_EQ(run({"-out", "/dev/full", "-tag", "TAG", "-include", "x.h"}), 1);
    EXPECT_EQ(run({open}), 1);
    EXPECT_EQ(run({"-tag"}), 1);
    EXPECT_EQ(run({}), 1);
}

TEST(CollectInfos, FailsWhenStandardOutputIsFull) {
    // EXPECT_EXIT runs this in a child process, so the test's own stdout stays intact.
    auto print_to_full_disk = [] {
        if (std::freopen("/dev/full", "w", stdout))
            std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // as in every tool
        std::_Exit(run({"-tag", "TAG", "-include", "x.h"}));
    };
    EXPECT_EXIT(print_to_full_disk(), testing::ExitedWithCode(1), "");
}
