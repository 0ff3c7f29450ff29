// Paths, folders, copies and the guarded calls of the file system.
#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "test-share/share.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/inotify.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>

using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;
namespace fs = std::filesystem;

namespace {

// What the log says about `work`.
std::string logged(const std::function<void()> &work) {
    // No log may be open before this call, since a second LogOpen changes nothing and the file
    // would not be created. The log is closed before it is read, and the text is copied out before
    // the folder goes away.
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    work();
    LogClose();
    return read_file(dir / "log");
}

bool contains(const std::string &text, const std::string &part) {
    return text.find(part) != std::string::npos;
}

fs::perms permissions(const std::string &path) {
    // Follows a link and reports the rights of the file behind it.
    return fs::status(path).permissions();
}

std::size_t entries(const temp_dir &dir) {
    // A folder that can't be listed throws here instead of passing for an empty one.
    return dir_list(dir.path()).value().size();
}

} // namespace

TEST(Path, JoinsParts) {
    // Separators at a joint are merged into one, and a backslash at the end of a part counts as a
    // separator too.
    EXPECT_EQ(gen_path({"/home/", "/scans/", "a.tif"}), "/home/scans/a.tif");
    EXPECT_EQ(gen_path({"/a", "b\\", "c"}), "/a/b/c");
    EXPECT_EQ(gen_path({"\\x"}), "/x");
    EXPECT_EQ(gen_path({"/"}), "/");
    EXPECT_EQ(gen_path({"/", "x"}), "/x");
    // A bare drive gets its slash, and one that has it already gets no second.
    EXPECT_EQ(gen_path({"C:"}), "C:/");
    EXPECT_EQ(gen_path({"C:/"}), "C:/");
    EXPECT_EQ(gen_path({"/a", "", "b"}), "/a") << "an empty part ends the list";
    EXPECT_EQ(gen_path({"/a", nullptr, "b"}), "/a");
    // The list ends at its very first part, so nothing is left to join.
    EXPECT_EQ(gen_path({"", "b"}), "");
}

TEST(Path, SplitsAtTheLastSeparator) {
    // An empty folder and none at all differ: "/b" has a separator with nothing before it, while
    // "b" has no separator. In the same way "a/" has a folder but no file.
    struct {
        const char *path;
        std::optional<std::string> dir, file;
    } cases[] = {
        {"/a/b.tif", "/a", "b.tif"}, {"a\\b", "a", "b"},        {"/b", "", "b"},
        {"b", std::nullopt, "b"},    {"a/", "a", std::nullopt}, {"", std::nullopt, std::nullopt},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(tvk_split_path(c.path), c.dir) << c.path;
        EXPECT_EQ(tvk_split_file_part(c.path), c.file) << c.path;
    }
    // Unlike tvk_split_file_part, this gives no name for /usr, which is an existing folder.
    EXPECT_EQ(tvk_split_file("/usr/no such file"), "no such file");
    EXPECT_EQ(tvk_split_file("/usr"), std::nullopt);
}

TEST(Path, ChangesExtensions) {
    // A dot that begins the name, or that stands in a folder above it, starts no extension.
    for (const char *same : {".profile", "/home/.profile", "dir.d/file", "a"})
        EXPECT_EQ(tvk_del_file_ext(same), same);
    EXPECT_EQ(tvk_del_file_ext("a.b.c"), "a.b");
    // These calls take the extension without its dot, whereas the list for tvk_if_ext has the
    // dots.
    EXPECT_EQ(tvk_del_cmp_file_ext("x.pdf", "pdf"), "x");
    EXPECT_EQ(tvk_del_cmp_file_ext("x.pdf", "tif"), "x.pdf");
    EXPECT_EQ(tvk_add_file_ext("x.pdf", "pdf"), "x.pdf");
    EXPECT_EQ(tvk_add_file_ext("x.tif", "pdf"), "x.tif.pdf");

    const std::string images[] = {".tif", ".jpg"};
    EXPECT_EQ(tvk_if_ext(images, "a.b.jpg"), 1);
    EXPECT_EQ(tvk_if_ext(images, "a.JPG"), 0);
    // A name that is nothing but the extension does not count as having it.
    EXPECT_EQ(tvk_if_ext(images, ".tif"), 0);
    // An empty list means no restriction, so any name fits.
    EXPECT_EQ(tvk_if_ext({}, "a"), 1);
}

TEST(Path, KnowsDrivesAndSeparators) {
    EXPECT_EQ(tvk_path_get_drive("C:/x"), "C:");
    EXPECT_EQ(tvk_path_get_drive("//server/share"), "//server");
    EXPECT_EQ(tvk_path_get_drive("/x"), std::nullopt);
    EXPECT_EQ(tvk_path_get_drive("x"), std::nullopt);
    EXPECT_EQ(tvk_path_to_unix("a\\b/c"), "a/b/c");
    EXPECT_EQ(tvk_path_to_dos("a\\b/c"), "a\\b\\c");
}

TEST(Path, PicksTheFileOfTheNewestFittingFirmwareAndNearestDevice) {
    temp_dir dir;
    for (const char *version : {"005-000", "006-000", "007-000"})
        fs::create_directories(dir / "cfg" + "/" + version);
    std::string base = dir / "cfg";
    // Firmware 6-1 and device 10-2-1 stay the same throughout; only the files on the disk change
    // between the calls.
    auto pick = [&] { return gen_check_cfg_file_name(dir.path(), "cfg", 6, 1, 10, 2, 1, "par-check"); };

    write_file(base + "/007-000/010-002-01-par-check", "");
    EXPECT_EQ(pick(), std::nullopt) << "newer than the firmware";
    write_file(base + "/005-000/010-002-01-par-check", "");
    EXPECT_EQ(pick(), base + "/005-000/010-002-01-par-check");
    // The names run from the most general to the exact device, and each new file must win over the
    // ones before it. The first already beats the exact device in 005-000, so the firmware is
    // compared before the device.
    for (const char *name : {"000-000-00", "010-000-00", "010-002-00", "010-002-01"}) {
        std::string file = base + "/006-000/" + name + "-par-check";
        write_file(file, "");
        EXPECT_EQ(pick(), file);
    }
}

TEST(Folders, AreMadeWithAllAboveThem) {
    temp_dir dir;
    EXPECT_EQ(cre_dir(dir.path(), "a/b/c"), 0);
    EXPECT_TRUE(fs::is_directory(dir / "a/b/c"));
    EXPECT_EQ(cre_dir(dir.path(), "a/b/c"), 0);
    // Doubled separators, a single dot and a separator at the end add no folder of their own.
    EXPECT_EQ(cre_dir(nullptr, dir / "x//y/./z\\"), 0);
    EXPECT_TRUE(fs::is_directory(dir / "x/y/z"));
    // Below a base, the leading slashes do not turn the first part into a server name.
    EXPECT_EQ(cre_dir(dir.path(), "//jobs/1: a"), 0) << "stays below its base";
    EXPECT_TRUE(fs::is_directory(dir / "jobs/1: a"));
    // A backslash inside a name stays part of that name: splitting there would create "Ms 12" with
    // "3" in it, and a caller opening the path as given would find nothing.
    EXPECT_EQ(cre_dir(nullptr, dir / "Ms 12\\3/tiff"), 0);
    EXPECT_TRUE(fs::is_directory(dir / "Ms 12\\3/tiff")) << "the folder is where its caller will look";

    write_file(dir / "file", "");
    // A file in the way gives the same result as the last part and as a folder above it.
    EXPECT_EQ(cre_dir(dir.path(), "file"), 8);
    EXPECT_EQ(cre_dir(dir.path(), "file/below"), 8);
    // Paths that stop before naming a folder on a server are refused, each stage with its own
    // number.
    EXPECT_EQ(cre_dir(nullptr, "//"), 1);
    EXPECT_EQ(cre_dir(nullptr, "//server"), 2);
    EXPECT_EQ(cre_dir(nullptr, "//server/"), 3);
    EXPECT_EQ(cre_dir(nullptr, ""), 0);
}

TEST(Folders, MadeBySeveralAtOnceAreNoError) {
    temp_dir dir;
    std::atomic<int> failures = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([&] {
                // All threads make the same 50 paths, so one often finds a folder that another has
                // made since it looked. That has to count as success.
                for (int job = 0; job < 50; job++)
                    failures += cre_dir(dir.path(), std::to_string(job) + "/pages/raw") != 0;
            });
    }
    EXPECT_EQ(failures, 0);
}

TEST(Folders, AreNotMadeWithoutTheRight) {
    temp_dir dir;
    fs::create_directory(dir / "ro");
    fs::permissions(dir / "ro", fs::perms(0555));
    // The other user must be able to enter this folder, or the calls would fail before they reach
    // "ro".
    fs::permissions(dir.path(), fs::perms(0755));
    write_file(dir / "log", "");
    fs::permissions(dir / "log", fs::perms(0666));
    // A process can't take back giving up its rights, so a child does it and the tests after this
    // one keep theirs.
    pid_t child = ::fork();
    if (child == 0) {
        // Rights never stop the superuser.
        if (::getuid() == 0 && ::setuid(65534) != 0)
            ::_exit(1);
        // Appending needs only the rights to the file itself. A new log would have to rename the
        // old one, which the other user may not do in this folder.
        LogOpen(dir / "log", LOG_OPEN_APPEND, "1");
        bool refused = cre_dir(nullptr, dir / "ro/x") == 10 && cre_dir(dir / "ro", "x") == 10;
        LogClose();
        ::_exit(refused ? 0 : 1);
    }
    // Stays nonzero if waiting fails, so a lost child does not pass for a success.
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(contains(read_file(dir / "log"), "->" + dir / "ro" + "<- ERROR 9.2 no write access\n"));
    EXPECT_TRUE(contains(read_file(dir / "log"), "ERROR 9.1 no write access\n"));
}

TEST(Folders, AreListed) {
    temp_dir dir;
    EXPECT_EQ(if_files_in_dir(dir.path()), 0);
    for (const char *name : {"a.tif", "b.tiff", "if", "c.tif"})
        write_file(dir / name, "");
    EXPECT_EQ(if_files_in_dir(dir.path()), 1);
    // The filter compares the end of the name: "b.tiff" ends differently, and "if" is shorter than
    // the filter.
    auto names = dir_list(dir.path(), ".tif").value();
    // The file system promises no order.
    std::ranges::sort(names);
    EXPECT_EQ(names, (std::vector<std::string>{"a.tif", "c.tif"}));
    EXPECT_EQ(entries(dir), 4u);
    // dir_list tells a missing folder from an empty one, while if_files_in_dir answers 0 for both.
    EXPECT_EQ(dir_list(dir / "missing"), std::nullopt);
    EXPECT_EQ(if_files_in_dir(dir / "missing"), 0);
}

TEST(Folders, KnowWhichOneLiesInAnother) {
    const temp_dir dir;
    // Stands for a file system that ignores case, as opposed to the temporary folder.
    const ktl::test::share share("", {"-ignore-case"});
    fs::create_directories(dir / "books/a");
    fs::create_directory_symlink(dir / "books", dir / "link");
    fs::create_directories(share / "Books/a");
    // The comparison goes by real folders and whole names. Links are followed even if the rest of
    // the path does not exist yet, ".." is resolved, and "books-2" is not in "books" merely
    // because the text begins alike. Case is ignored only where the file system ignores it.
    const struct {
        std::string folder, outer;
        bool lies_in;
    } cases[] = {
        {dir / "books/a", dir / "books", true},           {dir / "books/", dir / "books", true},
        {dir / "books", dir / "books/a", false},          {dir / "books-2", dir / "books", false},
        {dir / "link/new/page", dir / "books/new", true}, {dir / "books/../other", dir / "books", false},
        {dir / "other\\a", dir / "other", true},          {dir / "Books/a", dir / "books", false},
        {share / "BOOKS/a/new", share / "books", true},
    };
    for (const auto &[folder, outer, lies_in] : cases)
        EXPECT_EQ(tvk_lies_in(folder, outer), lies_in) << folder << " in " << outer;
    // The existing part is resolved, the missing rest is appended as it is, and the result ends in
    // a slash.
    EXPECT_EQ(tvk_real_folder(dir / "link/./new"), fs::canonical(dir / "books").string() + "/new/");
}

TEST(Copy, ReplacesKeepsOrAppends) {
    temp_dir dir;
    std::string src = dir / "src", dst = dir / "dst";
    const std::string page(3'000'000, 'p');
    write_file(src, page);
    write_file(dst, "old");
    EXPECT_EQ(tvk_copy_file(src, dst, COPY_KEEP_EXISTING), 0);
    EXPECT_EQ(read_file(dst), "old");
    EXPECT_EQ(tvk_copy_file(src, dst, COPY_APPEND), 0);
    // Compared outside EXPECT_EQ so that a failure does not print millions of characters.
    EXPECT_TRUE(read_file(dst) == "old" + page);
    EXPECT_EQ(tvk_copy_file(src, dst, 0), 0);
    EXPECT_TRUE(read_file(dst) == page);
    EXPECT_EQ(permissions(dst), fs::perms(0600));

    EXPECT_EQ(tvk_copy_mem_to_file("ab", dst, 0), 0);
    EXPECT_EQ(tvk_copy_mem_to_file("cd", dst, COPY_APPEND), 0);
    EXPECT_EQ(read_file(dst), "abcd");
    EXPECT_EQ(entries(dir), 2u) << "no temporary file is left";
}

TEST(Copy, OfAFileToItselfNeitherLosesNorGrowsIt) {
    temp_dir dir;
    std::string file = dir / "file";
    write_file(file, "page");
    fs::create_symlink(file, dir / "link");
    fs::create_hard_link(file, dir / "twin");
    // The link and the twin have other paths than the file, so comparing names is not enough to
    // see that source and target are the same.
    for (const std::string &same : {file, dir / "link", dir / "twin"}) {
        EXPECT_EQ(tvk_copy_file(file, same, 0), 0);
        // Refused, because reading from the file while adding to its end would feed the copy with
        // its own output.
        EXPECT_EQ(tvk_copy_file(file, same, COPY_APPEND), -1);
        EXPECT_EQ(read_file(file), "page");
    }
}

TEST(Copy, ReplacesALinkAndLeavesTheFileBehindIt) {
    temp_dir dir;
    write_file(dir / "original", "original");
    write_file(dir / "new", "new");
    fs::create_symlink(dir / "original", dir / "page");
    // The link itself is replaced by a file; writing through it would overwrite the original.
    EXPECT_EQ(tvk_copy_file(dir / "new", dir / "page", 0), 0);
    EXPECT_EQ(read_file(dir / "page"), "new");
    EXPECT_EQ(read_file(dir / "original"), "original");
}

TEST(Copy, AFailureLeavesTheTargetAsItWas) {
    temp_dir dir;
    std::string src = dir / "src", dst = dir / "dst";
    write_file(src, std::string(100'000, 'p'));
    write_file(dst, "old");
    fs::create_symlink(dst, dir / "link");
    // Stands for a full disk: writes beyond the limit fail.
    ::signal(SIGXFSZ, SIG_IGN);
    rlimit old_limit{};
    getrlimit(RLIMIT_FSIZE, &old_limit);
    // Half of the 100,000 bytes fit, so each copy fails midway and not at the start. The hard
    // limit stays as it was, because an ordinary user could not raise it again.
    rlimit small{50'000, old_limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // The results are collected first and checked once the limit is lifted. A failed append has to
    // cut the file back to "old", and one to a file that did not exist must not leave it behind.
    int results[] = {tvk_copy_file(src, dst, 0),
                     tvk_copy_file(src, dst, COPY_APPEND),
                     tvk_copy_file(src, dir / "link", 0),
                     tvk_copy_file(src, dir / "new", COPY_APPEND),
                     tvk_copy_mem_to_file(std::string(100'000, 'm'), dst, 0),
                     tvk_copy_mem_to_file(std::string(100'000, 'm'), dst, COPY_APPEND)};
    setrlimit(RLIMIT_FSIZE, &old_limit);
    for (int result : results)
        EXPECT_EQ(result, 1);
    EXPECT_EQ(read_file(dst), "old");

    // The result tells the two kinds of failure apart: -1 when source or target can't be opened, 1
    // when the copying itself fails.
    EXPECT_EQ(tvk_copy_file(dir / "missing", dst, 0), -1);
    EXPECT_EQ(tvk_copy_file(dir.path(), dst, 0), 1) << "a folder cannot be read";
    EXPECT_EQ(tvk_copy_file(src, dir / "no/dst", 0), -1);
    EXPECT_EQ(tvk_copy_file(nullptr, dst, 0), -1);
    EXPECT_EQ(read_file(dst), "old");
    EXPECT_TRUE(fs::is_symlink(dir / "link"));
    // Only the source, the target and the link: neither "new" nor a temporary file remains.
    EXPECT_EQ(entries(dir), 3u);
}

TEST(Copy, ReachesFileSystemsThatRefuseToChangePermissions) {
    temp_dir dir;
    write_file(dir / "src", "page");
    auto copy_to_share = [&] {
        // The filter loads the number of the system call. If it is fchmod, the next statement
        // answers with EPERM; otherwise the jump skips one statement and lets the call through.
        sock_filter refuse_chmod[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fchmod, 0, 1),
                                      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                                      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
        sock_fprog filter{std::size(refuse_chmod), refuse_chmod};
        ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        // The assertion leaves only this lambda, so the check of the copied text still runs after
        // the join.
        ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
        EXPECT_EQ(tvk_copy_file(dir / "src", dir / "dst", 0), 0);
    };
    std::thread(copy_to_share).join(); // the filter ends with its thread
    EXPECT_EQ(read_file(dir / "dst"), "page");
}

TEST(Copy, TakesFilesThatTheKernelDoesNotCopy) {
    temp_dir dir;
    // Files in /proc report a size of 0 and produce their text while being read, so a copy that
    // went by the size would be empty.
    EXPECT_EQ(tvk_copy_file("/proc/self/status", dir / "status", 0), 0);
    EXPECT_TRUE(contains(read_file(dir / "status"), "Pid:"));
}

TEST(FileSystem, DescriptorsStayOutOfChildren) {
    ktl::unique_fd fd(tvk_open("/dev/null", O_RDONLY));
    ktl::unique_file file(tvk_fopen("/dev/null", "r"));
    // The flag closes the descriptor when a child starts another program, which would otherwise
    // inherit it.
    EXPECT_EQ(::fcntl(fd.get(), F_GETFD), FD_CLOEXEC);
    EXPECT_EQ(::fcntl(::fileno(file.get()), F_GETFD), FD_CLOEXEC);
}

TEST(FileSystem, RemovalReportsOnlyRealFailures) {
    temp_dir dir;
    write_file(dir / "file", "");
    testing::internal::CaptureStderr();
    std::string log = logged([&] {
        EXPECT_EQ(tvk_unlink(dir / "file"), 0);
        // The file is already gone, which is what the caller wanted, so it is no failure.
        EXPECT_EQ(tvk_unlink(dir / "file"), 0);
        EXPECT_EQ(tvk_unlink(dir.path()), -1);
        // Writing the message must not disturb errno, which the caller may still want to read.
        EXPECT_EQ(errno, EISDIR);
    });
    std::string line = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(line.starts_with("tvk_unlink: files_test.cpp:")) << line;
    EXPECT_TRUE(line.ends_with(" ERROR  errno 21 >" + dir.path() + "<>Is a directory<\n")) << line;
    // The same line, with its newline, goes to standard error and to the log.
    EXPECT_TRUE(contains(log, line));
}

TEST(FileSystem, ReportsTheCallersPlace) {
    testing::internal::CaptureStderr();
    tvk_error("no %s");
    // Has to stay directly below the call, whose line it computes.
    int line = __LINE__ - 1;
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "ERROR: files_test.cpp:" + std::to_string(line) + " no %s\n");
}

TEST(FileSystem, FindsBadCharactersInPaths) {
    struct {
        // A colon is valid only as the second character, as after a drive letter, so "a:b" passes
        // and "ab:c" does not. Positions count from 1, which leaves 0 to mean that nothing was
        // found.
        const char *path;
        int bad; // 0: valid
    } cases[] = {{"C:/x", 0}, {"a:b", 0}, {"", 0}, {"ab:c", 3}, {":a", 1}, {"a?b", 2}, {"a\n", 2}};
    for (const auto &c : cases) {
        int pos = 0;
        EXPECT_EQ(tvk_is_path_valid(c.path, &pos), c.bad == 0) << c.path;
        EXPECT_EQ(pos, c.bad) << c.path;
    }
    // Null is not valid, and the position may be left out.
    EXPECT_EQ(tvk_is_path_valid(nullptr), 0);
}

TEST(FileSystem, LogsWhatCanBeDoneWithAFile) {
    temp_dir dir;
    std::string file = dir / "file";
    write_file(file, "");
    std::string log = logged([&] {
        EXPECT_EQ(tvk_file_check("save", file), 0);
        // A null path is only noted in the log; the result is the same as for a file that exists.
        EXPECT_EQ(tvk_file_check(nullptr, nullptr), 0);
        misc_io_print_access(file);
        misc_io_print_access(dir / "missing");
    });
    EXPECT_TRUE(contains(log, " save: file: >" + file + "< exist\n"));
    EXPECT_TRUE(contains(log, " save: file: >" + file + "< read access\n"));
    EXPECT_TRUE(contains(log, " tvk_file_check:: ERROR: null ptr\n"));
    EXPECT_TRUE(contains(log, " misc_io_print_access: " + file + " W_OK\n"));
    EXPECT_TRUE(contains(log, " misc_io_print_access: " + dir / "missing" + " F_OK failed\n"));
}

TEST(Move, CrossesFileSystemsAndKeepsTheSourceWhenItFails) {
    // /dev/shm normally lies in memory, apart from the usual temporary folder. A rename can't
    // cross that border, so the move has to copy the file and then remove the source.
    temp_dir here, there("/dev/shm");
    // Far enough back that a copy which received the current time would be noticed.
    const auto long_ago = fs::file_time_type::clock::now() - std::chrono::hours(1000);
    write_file(here / "a", "page");
    fs::permissions(here / "a", fs::perms(0640));
    fs::last_write_time(here / "a", long_ago);
    write_file(there / "c", "old");
    EXPECT_EQ(tvk_move_file(here / "a", here / "b"), 0);
    // A move onto itself must not end in removing the only file.
    EXPECT_EQ(tvk_move_file(here / "b", here / "b"), 0);
    EXPECT_EQ(tvk_move_file(here / "a", there / "c"), -1);
    EXPECT_EQ(errno, ENOENT);
    // The failing moves come before the one that works, so the target still holds "old" and the
    // source is there for the last move.
    EXPECT_EQ(tvk_move_file(here / "b", there / "missing/c"), -1);
    EXPECT_EQ(tvk_move_file(here / "b", there.path()), -1);
    EXPECT_EQ(read_file(there / "c"), "old");

    EXPECT_EQ(tvk_move_file(here / "b", there / "c"), 0);
    EXPECT_TRUE(fs::is_empty(here.path()));
    EXPECT_EQ(read_file(there / "c"), "page");
    EXPECT_EQ(fs::status(there / "c").permissions(), fs::perms(0640));
    // The file system at the target may store times less finely, hence the tolerance.
    EXPECT_LT(std::chrono::abs(fs::last_write_time(there / "c") - long_ago), std::chrono::seconds(2));
}

TEST(Folders, TheListOfStoredFilesLeavesOutWhatAKillLeavesBehind) {
    temp_dir dir;
    write_file(dir / "job.tmp", "only a file that replaces another gets a temporary name");
    // Nonblocking, so that the read below fails instead of waiting forever if no rename took
    // place.
    ktl::unique_fd watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ::inotify_add_watch(watch.get(), dir.path().c_str(), IN_MOVED_FROM);
    // The commit renames the temporary file to its final name. The watch reports the name that was
    // moved away, so the test need not know how such names are built.
    ASSERT_FALSE(atomic_file(dir / "job.tmp").commit());
    alignas(inotify_event) char event[4096];
    ASSERT_GT(::read(watch.get(), event, sizeof event), 0);
    // The name follows the fixed part of the event and ends in a null byte.
    const std::string temporary = event + sizeof(inotify_event);

    // Creates again what a killed program would leave: the temporary file and the two lock files.
    for (const std::string &name : std::vector<std::string>{temporary, "job.tmp-lock", "job.tmp-lock-ctrl"})
        write_file(dir / name, "");
    // The stored file stays in the list although its own name ends in ".tmp", so the ending alone
    // must not decide.
    EXPECT_EQ(dir_list_stored(dir.path()), std::vector<std::string>{"job.tmp"});
    EXPECT_EQ(dir_list_stored(dir / "missing"), std::nullopt);
}
