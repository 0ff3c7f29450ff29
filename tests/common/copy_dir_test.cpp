/*
 * Runs the copy and delete functions on a small tree on disk and checks both the result and what
 * is left in the folders. A failure somewhere below makes a copy return 1, but the files that can
 * be copied still arrive. Tests that drop root rights or limit file sizes do so in a child process
 * through EXPECT_EXIT, because such changes would otherwise stay in force for the tests that
 * follow.
 */
#include "common/copy_dir.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

namespace fs = std::filesystem;
using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::write_file;

class CopyDir : public testing::Test {
protected:
    CopyDir() {
        fs::create_directories(src + "/a/b");
        fs::create_directories(dst);
        write_file(src + "/a/b/page", "image");
        write_file(src + "/list", "new");
    }

    // Must come before src and dst, which are built from it. All three are ready before the
    // constructor body runs.
    ktl::test::temp_dir dir;
    std::string src = dir / "src", dst = dir / "dst";
};

TEST_F(CopyDir, CopiesEverythingAndKeepsWhatItIsToldTo) {
    write_file(dst + "/list", "own");
    // Only the file that exists is kept; the page, which dst lacks, is still copied.
    EXPECT_EQ(copy_dir(src, dst, COPY_KEEP_EXISTING), 0);
    EXPECT_EQ(read_file(dst + "/a/b/page"), "image");
    EXPECT_EQ(read_file(dst + "/list"), "own");
    EXPECT_EQ(copy_dir(src, dst, 0), 0);
    EXPECT_EQ(read_file(dst + "/list"), "new");
    EXPECT_EQ(copy_dir(dir / "missing", dst, 0), 1);
}

TEST_F(CopyDir, AFileWithAPasswordStaysWithItsAccount) {
    // This mask leaves the group bits alone, so 0660 and 0600 can be told apart. It holds for the
    // whole process and is put back at the end.
    const mode_t before = ::umask(002);
    auto mode_of_copy = [&](const char *settings, int flags) {
        write_file(src + "/jsign-pdf", std::string("group JSignPDF { ") + settings + " }");
        EXPECT_EQ(copy_dir(src, dst, flags), 0);
        struct stat status {};
        EXPECT_EQ(::stat((dst + "/jsign-pdf").c_str(), &status), 0);
        return status.st_mode & 0777;
    };
    EXPECT_EQ(mode_of_copy("int jsign_pdf_active 1", 0), 0660u);
    // The copy from the line above is still there with 0660, so the mode of an existing file has
    // to be narrowed too. COPY_SHARED makes no exception for a file with a crypt entry.
    for (int flags : {0, int(COPY_SHARED)})
        EXPECT_EQ(mode_of_copy("crypt jsign_pdf_passwd \"abc\"", flags), 0600u);
    ::umask(before);
}

TEST_F(CopyDir, TellsOfAnyFailureBelow) {
    // A file that cannot be read, one that cannot be written, a folder that cannot be made, a pipe.
    fs::create_directory(src + "/bad");
    // A link to nothing cannot be opened even by root, whom file permissions would not stop.
    fs::create_symlink("nowhere", src + "/bad/link");
    EXPECT_EQ(copy_dir(src, dst, 0), 1);
    EXPECT_EQ(read_file(dst + "/a/b/page"), "image");
    EXPECT_EQ(read_file(dst + "/list"), "new");
    fs::remove_all(src + "/bad");

    fs::remove_all(dst);
    // A folder stands where the file page should go; further down, a file stands where the folder
    // a should go.
    fs::create_directories(dst + "/a/b/page");
    EXPECT_EQ(copy_dir(src, dst, 0), 1);
    fs::remove_all(dst + "/a");
    write_file(dst + "/a", "in the way");
    EXPECT_EQ(copy_dir(src, dst, 0), 1);
    fs::remove(dst + "/a");

    // A plain open of a pipe waits for a writer, so a copy that tried to read it would hang here.
    ASSERT_EQ(::mkfifo((src + "/a/pipe").c_str(), 0600), 0);
    EXPECT_EQ(copy_dir(src, dst, 0), 1);
}

TEST_F(CopyDir, EndsWhenTheCopyWouldHoldItself) {
    EXPECT_EQ(copy_dir(src, src, 0), 1);
    fs::create_directories(src + "/a/log");
    // The target lies inside the source, so a copy without a check would keep finding what it had
    // just made.
    EXPECT_EQ(copy_dir(src, src + "/a/log", 0), 1);
    fs::remove_all(src + "/a/log");
    // The link leads from src/a back to src, so following it would go through a/up/a/up without
    // end. The rest of the tree must still be copied.
    fs::create_directory_symlink("..", src + "/a/up");
    EXPECT_EQ(copy_dir(src, dst, 0), 1);
    EXPECT_EQ(read_file(dst + "/a/b/page"), "image");
    EXPECT_EQ(read_file(src + "/list"), "new");
}

TEST_F(CopyDir, DeletesLinksButNotWhatTheyNameTo) {
    fs::create_directory_symlink(src, dst + "/link");
    fs::create_directories(dst + "/x/y");
    // Without DEL_DIR_SELF the folder is emptied but stays. The link in it goes, while the files
    // in src behind it remain.
    EXPECT_EQ(del_dir_ext(dst, 0), 0);
    EXPECT_TRUE(fs::is_empty(dst));
    EXPECT_EQ(del_dir_ext(dst, DEL_DIR_SELF), 0);
    EXPECT_FALSE(file_exists(dst));
    EXPECT_EQ(read_file(src + "/list"), "new");
    EXPECT_EQ(del_dir_files(src), 0);
    EXPECT_TRUE(fs::is_empty(src));
    EXPECT_EQ(del_dir(src), 0);
    EXPECT_EQ(del_dir(src), 1);
}

TEST_F(CopyDir, AFileThatStaysInAFolderIsAnErrorAndAnEmptyFolderAWarning) {
    const std::string locked = src + "/a";
    // When run as root, the folders are given to user 65534, because the child process becomes
    // that user and must be able to delete in them.
    for (const std::string &folder : {dir.path(), src, locked, locked + "/b"})
        ASSERT_TRUE(::getuid() != 0 || ::chown(folder.c_str(), 65534, 65534) == 0);
    // Mode 0500 takes away the right to write, so entries of this folder can be read but not
    // removed.
    const auto lock = [&](bool on) { ASSERT_EQ(::chmod(locked.c_str(), on ? 0500 : 0700), 0); };
    lock(true); // what is in it stays
    // Root would ignore the folder's mode, so the child gives up its rights first. That cannot be
    // undone, hence the separate process. Exit code 2 tells a failed setup from the results 0 and
    // 1 of the deletion.
    const auto delete_as_somebody = [&] {
        if (::getuid() == 0 && ::setuid(65534) != 0)
            ::_exit(2);
        ::_exit(del_dir_ext(src, DEL_DIR_WARN));
    };
    // Only the empty folder b is left behind, which is just a warning and gives 0. With the file
    // page added below, the same call gives 1.
    EXPECT_EXIT(delete_as_somebody(), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(fs::is_empty(locked + "/b"));
    lock(false);
    write_file(locked + "/page", "image");
    lock(true);
    EXPECT_EXIT(delete_as_somebody(), testing::ExitedWithCode(1), "");
    // Gives the right to write back, so that the temporary folder can be removed afterwards.
    lock(false);
}

TEST_F(CopyDir, PrunesFoldersWithoutFiles) {
    // The outer folders become empty only once the inner ones are gone, so the deletion has to
    // work from the inside out.
    fs::create_directories(src + "/empty/empty/empty");
    del_dir_empty(src);
    EXPECT_FALSE(file_exists(src + "/empty"));
    EXPECT_EQ(read_file(src + "/a/b/page"), "image");
    EXPECT_EQ(read_file(src + "/list"), "new");
}

TEST_F(CopyDir, TellsOfAFullDisk) {
    write_file(src + "/a/b/page", std::string(200'000, 'x'));
    const auto copy_with_little_room = [&] {
        // By default this signal ends the process. Ignored, it lets the write fail with an error
        // that the copy can report.
        std::signal(SIGXFSZ, SIG_IGN);
        // The page has 200,000 bytes and hits the limit halfway, while the short list still fits.
        // The cut page must not stay in dst.
        const rlimit room{100'000, 100'000};
        ::setrlimit(RLIMIT_FSIZE, &room);
        ::_exit(copy_dir(src, dst, 0));
    };
    EXPECT_EXIT(copy_with_little_room(), testing::ExitedWithCode(1), "");
    EXPECT_EQ(read_file(dst + "/list"), "new");
    EXPECT_FALSE(file_exists(dst + "/a/b/page"));
}

TEST_F(CopyDir, EndsWhenItIsStopped) {
    ktl::stop_flag stop;
    // Set before the copy begins, so not even the first entry may appear in dst.
    stop.set();
    EXPECT_EQ(copy_dir(src, dst, 0, &stop), 1);
    EXPECT_TRUE(fs::is_empty(dst));
}

TEST_F(CopyDir, DeletingALinkLeavesItsFolder) {
    const std::string link = dir / "link";
    fs::create_directory_symlink(src, link);
    // With a slash at the end, the system would resolve the path to the folder behind the link,
    // yet it is the link that must go.
    EXPECT_EQ(del_dir(link + "/"), 0);
    EXPECT_FALSE(fs::is_symlink(link));
    fs::create_directory_symlink(src, link);
    EXPECT_EQ(del_dir_ext(link, DEL_DIR_SELF), 0);
    EXPECT_FALSE(fs::is_symlink(link));
    EXPECT_EQ(read_file(src + "/a/b/page"), "image");
}
