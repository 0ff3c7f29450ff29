// Jobs that deliver into one folder.
#include "finalize/create.h"
#include "finalize/destination.h"
#include "finalize/exec.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-share/share.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

struct Destination : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    scanned_job early{root.path(), 2}, late{root.path(), 2}; // both of the name "book"
    int outcome = 0;

    static int build(const scanned_job &job, const finalize_ticket_t &ticket) {
        job.enqueue(ticket);
        return finalize_create_job_file(job.id);
    }
};

TEST_F(Destination, TheSecondOfTwoJobsOfOneNameFails) {
    early.enqueue({.merge = FINALIZE_MERGE_ALL});
    late.enqueue({.merge = FINALIZE_MERGE_ALL});
    ASSERT_EQ(finalize_create_job_file(early.id), 0);
    ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
    finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
    EXPECT_EQ(finalize_create_job_file(late.id), 73);
}

// The queue of one workstation does not know the jobs of another.
TEST_F(Destination, TheSlowerOfTwoWorkstationsLeavesTheBookOfTheOther) {
    const finalize_ticket_t ticket{.delete_job = FINALIZE_THEN_DELETE, .merge = FINALIZE_MERGE_ALL};
    ASSERT_EQ(build(early, ticket), 0);
    finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
    ASSERT_EQ(build(late, ticket), 0);
    finalize_marker_move(early.id, finalize_marker::ready, finalize_marker::job);
    ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
    const file_tree delivered = read_tree(early.destination);
    EXPECT_EQ(finalize_exec_job_file(late.id, outcome), 73);
    EXPECT_EQ(read_tree(early.destination), delivered);
    EXPECT_TRUE(fs::exists(late.image_of(1)));
}

TEST_F(Destination, AFinalizedJobWhoseFilesAreTakenCountsAsModified) {
    const share server("", {"-ignore-case"});
    const struct {
        const char *what;
        finalize_ticket_t ticket;
        const char *name; // of the late job's pages
        std::string finalize_path;
        finalize_marker marker;
    } cases[] = {
        {"the same names", {}, "Über-1", early.out, finalize_marker::modified},
        {"other names", {}, "x", early.out, finalize_marker::ready},
        {"other names, after the folder is emptied",
         {.del_dst_dir = 1},
         "x",
         early.out,
         finalize_marker::modified},
        {"merged", {.merge = FINALIZE_MERGE_ALL}, "x", early.out, finalize_marker::ready},
        {"names that differ in case", {}, "über-1", early.out, finalize_marker::ready},
        {"the same on a share that ignores it", {}, "über-1", server.path(), finalize_marker::modified},
    };
    for (const auto &[what, ticket, name, finalize_path, marker] : cases) {
        for (auto [job, page] : {std::pair(&early, "Über-1"), {&late, name}}) {
            job->definition.image_path = finalize_path + "/book";
            job->definition.formats[0].name = page + std::string("%d(page_number)");
            job->use_formats({"image"});
        }
        fs::remove_all(finalize_path + "/book");
        ASSERT_EQ(build(early, {}), 0);
        ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
        finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
        EXPECT_EQ(build(late, ticket), 0);
        EXPECT_TRUE(finalize_marker_exists(early.id, marker)) << what;
        finalize_marker_remove(early.id, {marker});
    }
}

// A file that is open there stays in its folder when it is deleted, as on NFS and NTFS.
TEST_F(Destination, CapturesOnAShareAreDeletedWhole) {
    const share server;
    for (int mode : {FINALIZE_ONLY_DELETE, FINALIZE_THEN_DELETE})
        for (const char *behaviour : {"", "nosync", "clock=180"}) {
            server.behave(behaviour);
            const scanned_job book(server / (std::to_string(mode) + behaviour), 2);
            ASSERT_EQ(build(book, {.delete_job = mode}), 0) << behaviour;
            EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0) << behaviour;
            EXPECT_FALSE(fs::exists(book.place.capture_path) || fs::exists(book.place.job_file)) << behaviour;
        }
}

TEST_F(Destination, AJobOvertakenInItsPauseKeepsItsFiles) {
    fs::create_directory_symlink(early.out, root / "link");
    early.definition.image_path = root / "link/book";
    early.save();
    ASSERT_EQ(build(late, {.merge = FINALIZE_MERGE_ALL}), 0);
    finalize_marker_move(late.id, finalize_marker::job, finalize_marker::paused);
    EXPECT_EQ(build(early, {.merge = FINALIZE_MERGE_ALL}), 37);
}

TEST_F(Destination, AJobDoesNotOvertakeOneThatWouldHarmItsFiles) {
    const struct {
        const char *what;
        finalize_ticket_t ticket;
        bool is_built;
        const char *folder; // of the early job, below the finalize path
        int result;
    } cases[] = {{"paused before its first file", {.merge = FINALIZE_MERGE_ALL}, true, "/book", 37},
                 {"looks itself when it is built", {.merge = FINALIZE_MERGE_ALL}, false, "/book", 0},
                 {"may overwrite", {}, false, "/book", 37},
                 {"other files", {.merge = FINALIZE_MERGE_ALL}, true, "/book/volume 3", 0},
                 {"is to empty the folder above", {.del_dst_dir = 1}, false, "/book/..", 37},
                 {"beside it", {.del_dst_dir = 1}, false, "/atlas", 0}};
    for (const auto &[what, ticket, is_built, folder, result] : cases) {
        early.definition.image_path = early.out + folder;
        early.save();
        early.enqueue(ticket);
        if (is_built) {
            ASSERT_EQ(finalize_create_job_file(early.id), 0) << what;
        }
        ASSERT_TRUE(finalize_marker_move(early.id, finalize_marker::job, finalize_marker::paused));
        EXPECT_EQ(build(late, {.merge = FINALIZE_MERGE_ALL}), result) << what;
        finalize_marker_remove(early.id, {finalize_marker::paused});
    }
}

TEST_F(Destination, ImagesAndTextsAreMergedApart) {
    early.definition.text_files = {.on = true, .path = root / "texts"};
    early.save();
    fs::create_directories(early.destination);
    fs::create_directories(root / "texts");
    const std::string image = early.destination + "/book-0001.jpg", text = root / "texts/book-0001.txt";
    const std::tuple<int, std::string, int> cases[] = {{0, image, 0},
                                                       {0, text, 0},
                                                       {FINALIZE_MERGE_ALL, image, 73},
                                                       {FINALIZE_MERGE_ALL, text, 73},
                                                       {FINALIZE_MERGE_IMAGES, image, 73},
                                                       {FINALIZE_MERGE_IMAGES, text, 0},
                                                       {FINALIZE_MERGE_TEXTS, image, 0},
                                                       {FINALIZE_MERGE_TEXTS, text, 73}};
    for (const auto &[merge, file, result] : cases) {
        write_file(file, "earlier");
        EXPECT_EQ(build(early, {.merge = merge}), result) << merge << file;
        fs::remove(file);
    }
}

TEST_F(Destination, AJobWithoutAnyOutputFails) {
    early.use_formats({});
    EXPECT_EQ(build(early, {}), 13);
    early.definition.finalize_batch = "/bin/true";
    early.save();
    EXPECT_EQ(build(early, {}), 0);
    EXPECT_EQ(build(early, {.delete_job = FINALIZE_THEN_DELETE}), 13);
}

} // namespace
