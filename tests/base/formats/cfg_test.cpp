/*
 * Takes configuration files through creating, opening, reading, writing, copying and deleting,
 * with a format that is just one number. The callbacks from the fixture share that number with the
 * test: a write puts it into the file, a read brings it back. Other tests let a second object, a
 * failing callback, a file size limit or a killed process get in the way, and check that the file
 * still holds whole, old or new, content.
 */
#include "base/formats/cfg.h"
#include "test-support/killed_writer.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>

using ktl::test::read_file;
using ktl::test::write_file;

class Cfg : public testing::Test {
protected:
    // Reads and writes one number.
    std::unique_ptr<cfg_t> make(int mode = 0) {
        std::unique_ptr<cfg_t> cfg = cfg_new(path, mode);
        cfg->lex = tvk_lex_new(nullptr, 0);
        // True means failure here. The text "torn" is no decimal token, so it sets the number to
        // -1 and the open ends with CFG_ERR_READ.
        cfg->read = [this](std::FILE *, tvk_lex_t &lex) {
            const tvk_token_t &token = tvk_next_token(lex);
            number = token.id == LEX_DECIMAL ? std::stoi(token.lexeme) : -1;
            return number < 0;
        };
        cfg->write = [this](std::FILE *stream) { return std::fprintf(stream, "%d\n", number) < 0; };
        return cfg;
    }
    // Counts whatever is in the directory, so a temporary or lock file left behind shows up as
    // well.
    long files() const { return std::distance(std::filesystem::directory_iterator(dir.path()), {}); }

    ktl::test::temp_dir dir;
    std::string path = dir / "scan.ktl-cfg";
    int number = 0;
};

TEST_F(Cfg, CreatesWritesAndReads) {
    auto cfg = make(255);
    EXPECT_EQ(cfg->path, dir.path());
    EXPECT_EQ(cfg->file, "scan.ktl-cfg");
    EXPECT_EQ(cfg->name, "scan");
    EXPECT_EQ(cfg_access(*cfg), 0);
    EXPECT_EQ(cfg_open(*cfg), CFG_ERR_FILE_NO_EXIST);

    cfg = make(255);
    EXPECT_EQ(cfg_create(*cfg), 0);
    number = 7;
    EXPECT_EQ(cfg_write(*cfg), 0);
    number = 8;
    EXPECT_EQ(cfg_write_as(*cfg, dir / "copy"), 0);
    EXPECT_EQ(cfg_close(*cfg), 0);
    EXPECT_EQ(read_file(path), "7\n");
    EXPECT_EQ(read_file(dir / "copy"), "8\n");
    EXPECT_EQ(files(), 2);

    cfg = make(255);
    EXPECT_EQ(cfg_open(*cfg), 0);
    EXPECT_EQ(number, 7);
    write_file(path, "9");
    EXPECT_EQ(cfg_read(*cfg), 0);
    EXPECT_EQ(number, 9);
    EXPECT_EQ(cfg_unlink(*cfg), 0);
    EXPECT_EQ(files(), 1);
}

TEST_F(Cfg, LeavesALockedFileAlone) {
    write_file(path, "5");
    auto holder = make(255);
    EXPECT_EQ(cfg_open(*holder), 0);
    auto other = make(255);
    EXPECT_EQ(cfg_open(*other), CFG_ERR_LOCKED);
    // An object whose open was refused cannot write either, but it may try to open again once the
    // holder has closed.
    EXPECT_EQ(cfg_write(*other), CFG_ERR_ERROR);
    EXPECT_EQ(cfg_create(*make(255)), CFG_ERR_LOCKED);
    EXPECT_EQ(read_file(path), "5");
    cfg_close(*holder);
    EXPECT_EQ(cfg_open(*other), 0);
}

TEST_F(Cfg, AFailedWriteKeepsTheOldFile) {
    write_file(path, "5");
    auto cfg = make();
    EXPECT_EQ(cfg_open(*cfg), 0);
    // fputs succeeds, so this callback returns true and thereby reports a failure after "half" has
    // already gone to the stream.
    auto write = std::exchange(cfg->write, [](std::FILE *stream) { return std::fputs("half", stream) >= 0; });
    EXPECT_EQ(cfg_write(*cfg), CFG_ERR_WRITE);
    EXPECT_EQ(cfg_write_as(*cfg, dir / "no/folder"), CFG_ERR_OPEN_TMP_FILE);

    // Stands for a full disk: writes beyond the limit fail.
    cfg = make();
    EXPECT_EQ(cfg_open(*cfg), 0);
    cfg->write = [](std::FILE *stream) {
        // Makes 1000 * 11 = 11000 bytes, well over the limit of 4096. The callback ignores the
        // failed writes and returns 0, so cfg_write has to notice them on the stream itself.
        for (int i = 0; i < 1000; i++)
            std::fputs("0123456789\n", stream);
        return 0;
    };
    ::signal(SIGXFSZ, SIG_IGN);
    rlimit old_limit{};
    getrlimit(RLIMIT_FSIZE, &old_limit);
    // Only the soft limit drops. The hard limit stays, or an ordinary user could not raise the
    // soft one again afterwards.
    rlimit small{4096, old_limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_EQ(cfg_write(*cfg), CFG_ERR_WRITE);
    setrlimit(RLIMIT_FSIZE, &old_limit);

    EXPECT_EQ(read_file(path), "5");
    EXPECT_EQ(files(), 1);
    cfg->write = write;
    EXPECT_EQ(cfg_write(*cfg), 0);
}

TEST_F(Cfg, NeverWritesBackWhatItCouldNotRead) {
    write_file(path, "torn");
    auto cfg = make();
    EXPECT_EQ(cfg_open(*cfg), CFG_ERR_READ);
    // After a failed read the number is -1; writing it would replace content that nobody has seen.
    EXPECT_EQ(cfg_write(*cfg), CFG_ERR_ERROR);
    EXPECT_EQ(read_file(path), "torn");

    write_file(path, "5");
    cfg = make();
    EXPECT_EQ(cfg_close(*cfg), CFG_ERR_NOT_OPEN);
    EXPECT_EQ(cfg_write(*cfg), CFG_ERR_ERROR);
    EXPECT_EQ(cfg_open(*make()), 0);
}

TEST_F(Cfg, AKilledWriterLeavesAWholeFile) {
    // Long enough to reach the disk in several pieces.
    auto write_long = [](int number) {
        // Takes the number by value, as the callback outlives this call. Each line has 8 digits
        // and a line break, so a file is 2000 * 9 = 18000 bytes.
        return [number](std::FILE *stream) {
            for (int i = 0; i < 2000; i++)
                std::fprintf(stream, "%d\n", 10000000 + number);
            return 0;
        };
    };
    auto cfg = make(255);
    ASSERT_EQ(cfg_create(*cfg), 0);
    cfg->write = write_long(0);
    ASSERT_EQ(cfg_write(*cfg), 0);
    cfg.reset();

    for (int round = 1; round <= 200; round++) {
        ASSERT_TRUE(ktl::test::kill_while_writing([&](const auto &ready) {
            auto writer = make(255);
            // The lock of the writer killed before must not be in the way.
            if (cfg_open(*writer) != 0)
                return;
            ready();
            // Round 200 starts at 2000000, which gives lines from 12000000 on: still 8 digits, so
            // the size checked below stays the same.
            int number = round * 10000;
            do
                writer->write = write_long(number++);
            while (cfg_write(*writer) == 0);
        }));

        std::string text = read_file(path);
        ASSERT_EQ(text.size(), 2000u * 9);
        // One write repeats one number, so different first and last lines would mean a mixture of
        // two writes.
        ASSERT_EQ(text.substr(0, 9), text.substr(text.size() - 9));
    }
    // The file started with 10000000. A larger number proves that some killed writer had replaced
    // it, and that the rounds did not just look at the first file.
    EXPECT_GT(std::stoi(read_file(path)), 10000000);
}
