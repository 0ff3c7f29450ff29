// Jobs whose disk or server is mounted right at the place to which they deliver.
#include "base/core/host.h"
#include "base/files/dir.h"
#include "base/process/aside.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "finalize/finalize_path.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-share/share.h"
#include "test-support/wait.h"

#include <filesystem>
#include <grp.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

// Gives each test a three-page job in a temporary folder and short calls to deliver it. The tests
// take the place of delivery away, by unmounting a share or switching it off, and compare what
// finalize_missing_path names with what running the job returns. The job is built from the path of
// root and must stay declared below it.
struct FinalizePath : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    scanned_job job{root.path(), 3};
    int outcome = 0;

    // Queues the job, builds its job file and runs it. An error of the building is returned at
    // once and nothing is run then. A test that must act between the two steps calls them itself.
    int finalize(const finalize_ticket_t &ticket = {}) {
        job.enqueue(ticket);
        const int result = finalize_create_job_file(job.id);
        return result ? result : finalize_exec_job_file(job.id, outcome);
    }
    // Empty when nothing is missing, else the path that cannot be reached.
    std::string missing() const { return finalize_missing_path(job.id); }
    // What `work` gives in a program of its own.
    static int in_child(const std::function<int()> &work) {
        // Changes of mounts and accounts stay in the child. It leaves by _exit, so it does not run
        // the destructors of the fixture, whose folders the parent still needs.
        const pid_t program = ::fork();
        if (program == 0)
            ::_exit(work());
        int status = 0;
        ::waitpid(program, &status, 0);
        // An exit status holds eight bits, so a result from 0 to 255 comes back as it is, while -1
        // from the work arrives as 255.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
};

TEST_F(FinalizePath, AServerThatIsOffIsMissingWhateverItsPlaceIs) {
    const struct {
        const char *what;
        std::function<void(const std::string &place)> deliver_to;
    } cases[] = {{"images", [&](auto &place) { job.definition.image_path = place + "/books/book"; }},
                 {"texts", [&](auto &place) { job.definition.text_files = {.on = true, .path = place}; }},
                 {"trace log", [&](auto &place) { job.definition.trace_log = {.on = true, .path = place}; }}};
    // The lambdas change the job of the fixture itself, so every round starts from this copy;
    // otherwise the paths of the round before would stay in the definition.
    const job_definition_t plain = job.definition;
    for (const auto &[what, deliver_to] : cases) {
        SCOPED_TRACE(what);
        share server;
        fs::create_directory(server / "books");
        job.definition = plain;
        deliver_to(server.path());
        job.save();
        // Delivering while the share is mounted leaves a note of the mount. The checks after
        // unmounting rest on it, until finalize_forget_mount takes it back.
        ASSERT_EQ(finalize(), 0);
        EXPECT_EQ(missing(), "");
        const file_tree delivered = read_tree(server.folder());
        EXPECT_FALSE(delivered.empty());
        server.behave("off"); // and still mounted
        EXPECT_NE(missing(), "");
        server.behave("");

        server.unmount();
        fs::create_directory(server / "books"); // as "Create it" may have left it one day
        // The place is now an ordinary folder on the local disk, and even books exists there.
        // Finding a folder is therefore not enough; the job must notice that the mount is gone.
        EXPECT_EQ(missing(), server.path());
        EXPECT_EQ(finalize({.delete_job = FINALIZE_THEN_DELETE}), FINALIZE_ERR_NO_DESTINATION);
        EXPECT_TRUE(read_tree(server.path()).empty());
        EXPECT_TRUE(fs::exists(job.image_of(1)));
        server.mount();
        EXPECT_EQ(finalize(), 0);
        EXPECT_EQ(read_tree(server.folder()).size(), delivered.size());

        server.unmount();
        finalize_forget_mount(server.path());
        EXPECT_EQ(missing(), "") << "the operator wants it so";
    }
}

TEST_F(FinalizePath, AServerThatAnswersNothingIsMissingWhereItIsMounted) {
    share server;
    job.definition.image_path = server / "book";
    job.save();
    job.enqueue();
    EXPECT_EQ(missing(), "");
    // With the note of the mount taken away, what is reported below can only come from the
    // server's silence. The answer is polled, as it need not change at once.
    finalize_forget_mount(server.path());
    server.behave("off");
    EXPECT_TRUE(wait_until([&] { return missing() == server.path(); }));
}

TEST_F(FinalizePath, SomeFilesMayHaveAServerOfTheirOwn) {
    share server;
    const fs::path masters = server.path();
    job.definition.image_path = masters.parent_path();
    // The share is a subfolder of the image folder. With a share at /x/srv the image folder is /x,
    // and the name srv/%d(page_number) puts page 1 at /x/srv/1.jpg, so only the name of the format
    // leads to the mount.
    job.definition.formats[0].name = masters.filename().string() + "/%d(page_number)";
    write_file(root / "script", "true");
    job.definition.finalize_batch = root / "script";
    job.use_formats({"image"});
    ASSERT_EQ(finalize(), 0);

    server.unmount();
    job.enqueue({.delete_job = FINALIZE_THEN_DELETE});
    EXPECT_EQ(missing(), "") << "it is not built, and may make other files than last time";
    ASSERT_EQ(finalize_create_job_file(job.id), 0);
    EXPECT_EQ(missing(), server.path());
    server.mount();
    EXPECT_EQ(missing(), "");
    // Where it returns before the end, a page script would count as having carried off what lies below it.
    int step = 0;
    // Unmounts the share at the first call and mounts it again at the eighth, so the server may be
    // back before the run is over. The run must fail all the same, and the scans must remain.
    auto go = [&](int, int) {
        if (++step == 1)
            server.unmount();
        if (step == 8)
            server.mount();
        return 0;
    };
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome, go), FINALIZE_ERR_NO_DESTINATION);
    EXPECT_TRUE(fs::exists(job.image_of(1)));
    if (step < 8)
        server.mount();
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 0);
    EXPECT_EQ(names_in(server.folder()), (std::vector<std::string>{"1.jpg", "2.jpg", "3.jpg"}));
}

TEST_F(FinalizePath, AServerBesideTheFolderOfTheBookIsOneOfItsOwnToo) {
    for (const bool is_link : {false, true}) {
        share server;
        const fs::path masters = server.path(), book = masters.parent_path() / "book";
        // Through the link, ".." leads to the folder above the link's target, not to root, where
        // the link lies. Shortening the path as text would look for the server in root and miss
        // the mount beside the book.
        if (is_link) {
            fs::create_directory(book);
            fs::create_directory_symlink(book, root / "link");
        }
        job.definition.image_path = is_link ? root / "link" : book.string();
        job.definition.formats[0].name = "../" + masters.filename().string() + "/%d(page_number)";
        job.use_formats({"image"});
        job.enqueue();
        ASSERT_EQ(finalize_create_job_file(job.id), 0);
        EXPECT_EQ(missing(), "");
        server.unmount();
        EXPECT_EQ(missing(), server.path()) << is_link;
    }
}

// The disk of all that the test makes is a mount on the way to the first of them.
TEST_F(FinalizePath, EachFolderBesideTheBooksIsLookedFor) {
    job.definition.image_path = root / "books/book";
    fs::create_directory(root / "books");
    fs::create_directory(root / "masters");
    fs::create_directory_symlink(root / "disk", root / "previews"); // which is off
    // From root/books/book two steps up end in root, so images go to root/masters and the other
    // single-page formats to root/previews. The broken link must be reported although masters is
    // there.
    for (image_files_info_t &format : job.definition.formats)
        if (!format.multipage)
            format.name = (format.prefix == "image" ? "../../masters/" : "../../previews/") + format.prefix
                          + "%d(page_number)";
    job.use_formats({"image", "preview"});
    // The first round asks before the folder of the book exists, the second after. The order
    // matters because the folder stays once it is made.
    for (const bool is_new : {true, false}) {
        if (!is_new)
            fs::create_directory(job.definition.image_path);
        job.enqueue();
        ASSERT_EQ(finalize_create_job_file(job.id), 0);
        EXPECT_EQ(missing(), root / "previews") << is_new;
    }
}

// Who looks waits a few seconds at most, and without an answer the job would never start.
TEST_F(FinalizePath, AServerIsNotAskedAboutEachPage) {
    share server;
    scanned_job book(root.path(), 120, "large");
    book.definition.image_path = server / "book";
    // Each page gets a folder of its own, 1/image to 120/image, all below one mount. Asking the
    // slowed server about each would add up to 120 waits.
    book.definition.formats[0].name = "%d(page_number)/image";
    book.use_formats({"image"});
    book.enqueue();
    ASSERT_EQ(finalize_create_job_file(book.id), 0);
    server.behave("slow=50");
    EXPECT_EQ(ktl::ask_aside([id = book.id] { return finalize_missing_path(id); }), "");
}

TEST_F(FinalizePath, TheTextsOfEachBookMayHaveNewFolders) {
    share server;
    fs::create_directory_symlink(root / "disk", root / "link");
    const std::pair<std::string, std::string> cases[] = {
        {root.path(), ""}, {root / "link", root / "link"}, {server.path(), server.path()}};
    server.behave("off"); // and nobody has delivered there
    // Below root the folder of the job does not exist yet, which is no obstacle as it can be made.
    // A broken link and a silent server are reported at the store itself, not at the folder below
    // it.
    for (const auto &[store, wanted] : cases) {
        job.definition.text_files = {.on = true, .path = store + "/%s(job_name)/alto", .entry = "text"};
        job.save();
        job.enqueue({.delete_job = FINALIZE_THEN_DELETE});
        EXPECT_TRUE(wait_until([&] { return missing() == wanted; })) << missing();
    }
    job.definition.text_files.path = root / "%s(job_name)/alto";
    job.save();
    EXPECT_EQ(finalize({.delete_job = FINALIZE_THEN_DELETE}), 0);
    EXPECT_EQ(read_tree(root / "book/alto").size(), 3);
}

TEST_F(FinalizePath, AServerOfTheTextsThatGoesInTheMidstIsWaitedFor) {
    for (const int merge : {0, int(FINALIZE_MERGE_ALL)}) {
        share server;
        job.definition.image_path = job.out + '/' + std::to_string(merge);
        job.definition.text_files = {.on = true, .path = server.path(), .entry = "text"};
        job.save();
        job.enqueue({.merge = merge});
        ASSERT_EQ(finalize_create_job_file(job.id), 0);
        // The share goes when page 2 is reported. The second run takes up the same job file
        // without building it again and must end with one text for each of the three pages.
        auto go = [&](int, int page) {
            if (page == 2)
                server.unmount();
            return 0;
        };
        EXPECT_EQ(finalize_exec_job_file(job.id, outcome, go), FINALIZE_ERR_NO_DESTINATION);
        server.mount();
        EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 0) << read_file(job.in_capture("log/exec.log"));
        EXPECT_EQ(read_tree(server.folder()).size(), 3);
    }
}

TEST_F(FinalizePath, AJobIsPausedHereAndGoesOnWhereThePathIsAPlainFolder) {
    share server;
    job.definition.image_path = server / "book";
    job.save();
    job.enqueue();
    ASSERT_EQ(finalize_create_job_file(job.id), 0);
    ASSERT_EQ(finalize_exec_job_file(job.id, outcome,
                                     [](int, int page) { return page == 1 ? FINALIZE_PAUSED : 0; }),
              FINALIZE_PAUSED);
    server.unmount();
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome), FINALIZE_ERR_NO_DESTINATION);
    // The server's own disk, on the server.
    fs::copy(server.folder(), server.path(), fs::copy_options::recursive);
    // The notes of mounts are kept in a file for each host. Once this one bears another name, the
    // path passes for a plain folder here and the paused job can go on.
    const std::string notes = KTL_ENV->path_finalize_jobs + "/mounts-";
    fs::rename(notes + ktl::host_name(), notes + "another-host");
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 0) << read_file(job.in_capture("log/exec.log"));
}

TEST_F(FinalizePath, AFolderThatIsBoundToAnotherIsAMountToo) {
    constexpr int not_allowed = 2;
    const int result = in_child([&] {
        // The new namespace is made private from the root down, else the bind mount could spread
        // outside the child.
        if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
            return not_allowed;
        fs::create_directory(root / "disk");
        fs::create_directory(job.out);
        const bool is_delivered =
            ::mount((root / "disk").c_str(), job.out.c_str(), nullptr, MS_BIND, nullptr) == 0
            && finalize() == 0 && missing().empty();
        ::umount2(job.out.c_str(), MNT_DETACH);
        return is_delivered && missing() == job.out ? 0 : 1;
    });
    if (result == not_allowed)
        GTEST_SKIP() << "only the superuser binds folders";
    EXPECT_EQ(result, 0);
}

TEST_F(FinalizePath, TheFolderOfABookIsForTheGroupOfTheFolderAbove) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root has two accounts at hand";
    constexpr unsigned colleague = 65534, group = 100;
    fs::create_directory(job.out);
    ASSERT_EQ(::chown(job.out.c_str(), 0, group), 0);
    ASSERT_EQ(ktl::make_shared_folder(job.out + "/shelf/book"), 0);
    for (const char *folder : {"/shelf", "/shelf/book"}) {
        struct stat status {};
        ASSERT_EQ(::stat((job.out + folder).c_str(), &status), 0);
        EXPECT_EQ(status.st_gid, group) << folder;
    }

    // So that another account, which has asked for them, can read the files.
    const auto group_of = [](const std::string &file) {
        // Where stat fails, -1 becomes the largest unsigned number, which is not the wanted group,
        // so an absent file fails the comparison.
        struct stat status {};
        return ::stat(file.c_str(), &status) == 0 ? status.st_gid : -1;
    };
    // Taken before the delivery, to show below that the scan keeps its group. Were a delivered
    // file a hard link to the scan, a change of group would reach both.
    const gid_t own = group_of(job.image_of(1));
    job.definition.text_files = {.on = true, .path = job.out + "/texts", .entry = "text"};
    job.definition.trace_log = {.on = true, .path = job.out + "/index", .entry = "entry"};
    job.save();
    ASSERT_EQ(finalize(), 0);
    const file_tree delivered = read_tree(job.out);
    EXPECT_EQ(delivered.size(), 8u) << "three pages with their texts, a PDF file and a trace log";
    for (const auto &[file, bytes] : delivered)
        EXPECT_EQ(group_of(job.out + '/' + file), group) << file;
    EXPECT_EQ(group_of(job.image_of(1)), own);

    // Another account may be unable to reach the programs.
    for (const std::string program : {"ktl-copy", "folpdf", "file-join"})
        fs::copy(KTL_BIN_DIR "/" + program, env.home / program);
    const std::string path = env.home.path() + ':' + std::getenv("PATH");

    // Where it may not write all the same, the job says so.
    for (const std::string &top : {root.path(), env.home.path()}) {
        // All but the place of delivery goes to the colleague, so that a refusal comes from there.
        // lchown changes a link and not its target, and the top folder needs a call of its own
        // because the iterator does not yield it.
        for (const auto &entry : fs::recursive_directory_iterator(top))
            if (!entry.path().string().starts_with(job.out)) {
                ASSERT_EQ(::lchown(entry.path().c_str(), colleague, colleague), 0);
            }
        ASSERT_EQ(::chown(top.c_str(), colleague, colleague), 0);
    }
    const auto finalize_as_colleague = [&] {
        return in_child([&] {
            // The groups go first and the user last: without root's user ID the process could no
            // longer change its groups.
            return ::setgroups(0, nullptr) == 0 && ::setresgid(colleague, colleague, colleague) == 0
                           && ::setresuid(colleague, colleague, colleague) == 0
                           && ::setenv("PATH", path.c_str(), 1) == 0
                       ? finalize()
                       : -1;
        });
    };
    EXPECT_EQ(finalize_as_colleague(), FINALIZE_ERR_NO_ACCESS) << read_file(job.in_capture("log/exec.log"));

    // He may not give files to that group, and the log does not say so for each page.
    for (const char *folder : {"", "/book", "/texts", "/index"})
        ASSERT_EQ(::chmod((job.out + folder).c_str(), 0777), 0);
    EXPECT_EQ(finalize_as_colleague(), 0);
    const std::string log = read_file(job.in_capture("log/exec.log")),
                      refusal = "keeps the account's own group";
    EXPECT_NE(log.find(refusal), log.npos);
    // First and last place are equal only if the message occurs once. Without any message both
    // would be npos, which the line before rules out.
    EXPECT_EQ(log.find(refusal), log.rfind(refusal));
}

} // namespace
