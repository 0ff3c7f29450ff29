// Jobs that deliver into one folder.
#include "base/core/format.h"
#include "finalize/answers.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "img-list/page_work.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-images/images.h"
#include "test-share/share.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

// Checks what happens when a job delivers into a folder that another job or a person also uses:
// whose files stay, which result the loser gets and what becomes of the job that came first. A job
// is enqueued with a ticket, finalize_create_job_file makes its job file or refuses, and
// finalize_exec_job_file delivers. The tests move the markers between job, ready, paused and error
// by hand, which decides how a later create sees the other job. Both jobs live under one root and
// share a destination unless a test sets other paths.
struct Destination : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    scanned_job early{root.path(), 2}, late{root.path(), 2}; // both of the name "book"
    // Handed to finalize_exec_job_file, while the tests judge by the result that it returns.
    int outcome = 0;

    // Returns 0 or the error of the refusal. Nothing is delivered yet, so a test can still change
    // markers and folders before the delivery.
    static int build(const scanned_job &job, const finalize_ticket_t &ticket) {
        job.enqueue(ticket);
        return finalize_create_job_file(job.id);
    }
};

TEST_F(Destination, TheSecondOfTwoJobsOfOneNameFails) {
    early.enqueue({.merge = FINALIZE_MERGE_ALL});
    // Queued before early has delivered, so the conflict has to be found when the job file is
    // made, not when the job is queued.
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
    // While early is marked ready, the create for late does not meet it as a waiting job, just as
    // if it were queued elsewhere. The marker goes back to job before early is executed.
    finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
    ASSERT_EQ(build(late, ticket), 0);
    finalize_marker_move(early.id, finalize_marker::ready, finalize_marker::job);
    ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
    const file_tree delivered = read_tree(early.destination);
    // Both job files were made while the folder had no book, so only the delivery itself can
    // notice the other one. The images of late must survive although its ticket asks for deletion,
    // because they were not delivered.
    EXPECT_EQ(finalize_exec_job_file(late.id, outcome), 73);
    EXPECT_EQ(read_tree(early.destination), delivered);
    EXPECT_TRUE(fs::exists(late.image_of(1)));
}

TEST_F(Destination, AFinalizedJobWhoseFilesAreTakenCountsAsModified) {
    const share server("", {"-ignore-case"});
    // The page number follows the name, so page 1 of early is "Über-11" and that of late "x1" or
    // "über-11". The marker is the one early must have afterwards: modified if late will replace
    // or delete its files, else ready. The umlaut demands that case is compared beyond ASCII on
    // the share that ignores it.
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
        // Several cases use the same folder, and early has to deliver into it afresh each time.
        fs::remove_all(finalize_path + "/book");
        ASSERT_EQ(build(early, {}), 0);
        ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
        finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
        // late is built but not executed: the marker of early has to change as soon as the job
        // file exists.
        EXPECT_EQ(build(late, ticket), 0);
        EXPECT_TRUE(finalize_marker_exists(early.id, marker)) << what;
        // Otherwise the next case would start with the markers of this one.
        finalize_marker_remove(early.id, {marker});
        finalize_marker_remove(late.id, {finalize_marker::job});
    }
}

// A file that is open there stays in its folder when it is deleted, as on NFS and NTFS.
// As the file manager of a desktop mounts them.
TEST_F(Destination, AShareOnWhichFilesAreOnlyWrittenOnwardGetsEveryFormat) {
    const share server;
    write_tiff(root / "scan.tif", {.bits = 8, .compression = 5});
    early.import_page(root / "scan.tif");
    // Imported twice, which together with the two pages of the fixture makes four.
    early.import_page(root / "scan.tif");
    {
        // Entry 4 gets a turned copy as a virtual rescan. The block closes the store before the
        // job is built from the same capture.
        const std::unique_ptr<img_store> store = img_store::open(early.place.capture_path);
        prepared_pages turned = prepare_rescan(store->capture(), store->entry(4), {}, 90, {});
        ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, 4, turned.pages, img_store::origin::copy), 4);
    }
    std::vector<std::string> formats;
    for (image_files_info_t &format : early.definition.formats) {
        // Without the number the pages of one format would all have the same name. A multipage
        // format makes one file and needs only its prefix, which also keeps the formats apart.
        format.name = format.prefix + (format.multipage ? "" : "-%d(page_number)");
        if (format.flags & IMAGE_FORMAT_BUILTIN)
            formats.push_back(format.prefix);
    }
    early.definition.image_path = server.path() + "/book";
    early.use_formats(formats);
    // Set only now, so that it affects the build and the delivery.
    server.behave("onward");
    ASSERT_EQ(build(early, {}), 0);
    EXPECT_EQ(finalize_exec_job_file(early.id, outcome), 0) << read_file(early.in_capture("log/exec.log"));
    // Five formats with a file for each of the 4 pages and three with one file for the whole book:
    // 23 names.
    EXPECT_EQ(names_in(server / "book").size(), 5 * 4 + 3u);
}

TEST_F(Destination, CapturesOnAShareAreDeletedWhole) {
    const share server;
    for (int mode : {FINALIZE_ONLY_DELETE, FINALIZE_THEN_DELETE})
        for (const char *behaviour : {"", "nosync", "clock=180"}) {
            // Set before the capture is made, so the capture is written, read and deleted under
            // the same behaviour. The folder is named after mode and behaviour, which keeps the
            // six rounds apart.
            server.behave(behaviour);
            const scanned_job book(server / (std::to_string(mode) + behaviour), 2);
            ASSERT_EQ(build(book, {.delete_job = mode}), 0) << behaviour;
            EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0) << behaviour;
            EXPECT_FALSE(fs::exists(book.place.capture_path) || fs::exists(book.place.job_file)) << behaviour;
        }
}

TEST_F(Destination, AJobOvertakenInItsPauseKeepsItsFiles) {
    // The two paths differ as text but lead to the same folder, so comparing the strings would
    // miss the paused job.
    fs::create_directory_symlink(early.out, root / "link");
    early.definition.image_path = root / "link/book";
    early.save();
    ASSERT_EQ(build(late, {.merge = FINALIZE_MERGE_ALL}), 0);
    finalize_marker_move(late.id, finalize_marker::job, finalize_marker::paused);
    // late has delivered nothing so far, so no file stands in the way. The result is 37 and not 73
    // because a paused job still claims the folder.
    EXPECT_EQ(build(early, {.merge = FINALIZE_MERGE_ALL}), 37);
}

TEST_F(Destination, ImagesAndTextsAreMergedApart) {
    early.definition.text_files = {.on = true, .path = root / "texts"};
    early.save();
    fs::create_directories(early.destination);
    fs::create_directories(root / "texts");
    const std::string image = early.destination + "/book-0001.jpg", text = root / "texts/book-0001.txt";
    // A single foreign file lies there in each case. It stops a merge only if it has a name of the
    // kind that is merged: with FINALIZE_MERGE_IMAGES the image gives 73 and the text 0. Without a
    // merge neither stops the build.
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

// Which may have deleted its captures since.
TEST_F(Destination, AnAnswerHoldsOnlyUntilAnotherJobDelivers) {
    for (const finalize_ticket_t &answer : {finalize_ticket_t{.del_dst_dir = 1}, finalize_ticket_t{}})
        for (bool is_built : {false, true}) {
            SCOPED_TRACE(ktl::format("%s, %d", answer.del_dst_dir ? "Delete" : "Overwrite", is_built));
            fs::create_directories(late.destination);
            finalize_ticket_t ticket = answer;
            // What the user saw when answering: the folder, its number of files and its moment.
            // From the second round on the files of early are already there, so delivering the
            // same names again leaves the count as it was.
            ticket.shown = {.images = late.destination,
                            .files = finalize_contents(late.destination).files,
                            .images_moment = finalize_moment(late.destination)};
            late.enqueue(ticket);
            if (is_built) {
                ASSERT_EQ(finalize_create_job_file(late.id), 0);
            }
            // Keeps late from counting as a waiting job while early is built and delivered.
            finalize_marker_move(late.id, finalize_marker::job, finalize_marker::error);
            ASSERT_EQ(build(early, {}), 0);
            ASSERT_EQ(finalize_exec_job_file(early.id, outcome), 0);
            finalize_marker_move(early.id, finalize_marker::job, finalize_marker::ready);
            finalize_marker_move(late.id, finalize_marker::error, finalize_marker::job);
            const file_tree delivered = read_tree(late.destination);
            const int built = finalize_create_job_file(late.id);
            // The job may be refused at either step, but it has to be this error, and the checks
            // below want the folder and the marker of early untouched.
            EXPECT_EQ(built ? built : finalize_exec_job_file(late.id, outcome), FINALIZE_ERR_DELIVERED_SINCE);
            EXPECT_TRUE(read_tree(late.destination) == delivered);
            EXPECT_TRUE(finalize_marker_exists(early.id, finalize_marker::ready))
                << "its files are all there";
        }
}

TEST_F(Destination, WhatCameWhileTheClockWasAheadIsNoNews) {
    const share server;
    const std::string folder = late.definition.image_path = server / "book", file = folder + "/book-0001.jpg";
    late.save();
    for (const finalize_ticket_t &answer : {finalize_ticket_t{.del_dst_dir = 1}, finalize_ticket_t{}})
        for (const bool is_changed : {false, true}) {
            SCOPED_TRACE(ktl::format("%s, %d", answer.del_dst_dir ? "Delete" : "Overwrite", is_changed));
            fs::create_directories(folder);
            server.behave("clock=3600");
            // Both files get times that lie ahead of the clock as it is once the behaviour is
            // reset, so they look newer than the answer although they were shown.
            write_file(file, "earlier");
            write_file(folder + "/book-0002.jpg", "earlier");
            server.behave("");
            finalize_ticket_t ticket = answer;
            ticket.shown = {.images = folder, .files = 2, .images_moment = finalize_moment(folder)};
            if (is_changed) {
                // The count stays at 2, and the new file is older than its neighbour from the fast
                // clock. Neither the count nor the newest time gives the change away.
                fs::remove(file);
                write_file(file, "later");
            }
            const int built = build(late, ticket);
            EXPECT_EQ(built ? built : finalize_exec_job_file(late.id, outcome),
                      is_changed ? FINALIZE_ERR_DELIVERED_SINCE : 0);
            // A changed file must survive the refusal. In the other rounds "later" was never
            // written.
            EXPECT_EQ(read_file(file) == "later", is_changed);
            fs::remove_all(folder);
            fs::remove_all(late.in_capture("log"));
        }
}

TEST_F(Destination, AnAnswerCountsForTheFolderAndTheFilesThatWereShown) {
    fs::create_directories(late.destination);
    for (const char *name : {"/book-0001.jpg", "/note"})
        write_file(late.destination + name, "somebody's");
    // On some shares a queue that is killed while it looks at their clock leaves this.
    write_file(late.destination + "/.question.1a2b3c4d.tmp", "");
    // Three files lie there, but the case "as shown" passes with 2: the leftover of the queue does
    // not count.
    const file_tree before = read_tree(late.destination);
    const std::int64_t newest = finalize_contents(late.destination).newest;
    // Each refusal has one cause. "A newer one" claims 3 files where 2 count, so only the time,
    // one below the newest, can refuse it. The case that succeeds has to be last, because it
    // changes the folder that the others compare with.
    const std::tuple<const char *, std::string, int, int, std::int64_t, int> cases[] = {
        {"another folder, to be emptied", "/yesterday", 1, 2, newest, 73},
        {"another folder", "/yesterday", 0, 0, 0, 73},
        {"more files than shown", late.destination, 1, 1, newest, FINALIZE_ERR_DELIVERED_SINCE},
        {"a newer one", late.destination, 1, 3, newest - 1, FINALIZE_ERR_DELIVERED_SINCE},
        {"as shown", late.destination, 1, 2, newest, 0}};
    for (const auto &[what, folder, empties, files, time, wanted] : cases) {
        int result = build(late, {.del_dst_dir = empties,
                                  .shown = {.images = folder, .files = files, .images_moment = time}});
        if (result == 0)
            result = finalize_exec_job_file(late.id, outcome);
        EXPECT_EQ(result, wanted) << what;
        EXPECT_EQ(read_tree(late.destination) == before, wanted != 0) << what;
    }
}

// Or a merge that was paused would replace what came meanwhile.
TEST_F(Destination, AMergeThatResumesTakesOnlyFilesThatItHasMade) {
    late.definition.formats[0].name = "%d(page_number)";
    late.use_formats({"image"});
    // Nothing foreign, then a file in place of the page already made, then one under the name of a
    // page still to come.
    for (const char *foreign : {"", "/1.jpg", "/2.jpg"}) {
        fs::remove_all(late.destination);
        ASSERT_EQ(build(late, {.merge = FINALIZE_MERGE_ALL}), 0);
        // Pauses after page 1, when 1.jpg is already delivered and 2.jpg is not.
        ASSERT_EQ(finalize_exec_job_file(late.id, outcome,
                                         [](int, int page) { return page == 1 ? FINALIZE_PAUSED : 0; }),
                  FINALIZE_PAUSED);
        ASSERT_TRUE(fs::exists(late.destination + "/1.jpg"));
        if (*foreign)
            write_file(late.destination + foreign, "of a colleague");
        // Goes on without the callback and so runs to the end. Its own 1.jpg must not stop it, but
        // a 1.jpg that somebody has since overwritten must.
        EXPECT_EQ(finalize_exec_job_file(late.id, outcome), *foreign ? 73 : 0) << foreign;
        EXPECT_TRUE(!*foreign || read_file(late.destination + foreign) == "of a colleague");
    }
}

TEST_F(Destination, OnlyWhatAJobAddsToTheChosenFolderHasToBeAPlainName) {
    const std::string mounted = root / "smb-share:server=nas,share=Archive's disk";
    // The colon, the equals signs, the comma and the apostrophe are accepted in the chosen folder,
    // while a question mark in the added name gives 67. A double quote is refused even in the
    // chosen folder, with 70.
    const std::tuple<std::string, std::string, int> cases[] = {
        {mounted, "book", 0}, {mounted, "who?", 67}, {root / "a\"b", "book", 70}};
    std::vector<std::string> formats;
    for (image_files_info_t &format : late.definition.formats) {
        format.name = format.prefix + (format.multipage ? "" : "-%d(page_number)");
        if (format.flags & IMAGE_FORMAT_BUILTIN)
            formats.push_back(format.prefix);
    }
    late.use_formats(formats);
    for (const auto &[chosen, name, result] : cases) {
        fs::create_directories(chosen);
        late.set_value("finalize_path", chosen);
        late.definition.image_path = chosen + '/' + name;
        // Log, texts and every builtin format go below the chosen folder, so its odd characters
        // pass through each kind of output.
        late.definition.trace_log = {.on = true, .path = chosen};
        late.definition.text_files = {.on = true, .path = chosen};
        late.save();
        EXPECT_EQ(build(late, {}), result) << chosen << name;
        // Only a job that was accepted is executed; a refused one has no delivery to check.
        EXPECT_TRUE(result || finalize_exec_job_file(late.id, outcome) == 0)
            << read_file(late.in_capture("log/exec.log"));
    }
}

TEST_F(Destination, AJobWithoutAnyOutputFails) {
    early.use_formats({});
    EXPECT_EQ(build(early, {}), 13);
    // A batch counts as output, so the job may now do without formats.
    early.definition.finalize_batch = "/bin/true";
    early.save();
    EXPECT_EQ(build(early, {}), 0);
    // Not if the capture is deleted afterwards: a batch alone does not show that the pages were
    // kept anywhere.
    EXPECT_EQ(build(early, {.delete_job = FINALIZE_THEN_DELETE}), 13);
}

} // namespace
