// Whatever remains after a power cut, the book is there, and the next run finishes it.
#include "cfg/ktl_cfg.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "img-list/img_store.h"
#include "test-disk/power_cuts.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

// As the worker does.
int finalize(const std::string &id) {
    // A non-zero outcome means that an earlier run has already come to its end, so nothing is
    // built or run again and the result is 0. Otherwise an error in making the job file comes back
    // before anything is executed.
    int outcome = finalize_finished_outcome(id);
    const int built = outcome ? 0 : finalize_create_job_file(id);
    return outcome ? 0 : built ? built : finalize_exec_job_file(id, outcome);
}

TEST(PowerCut, LeavesTheCapturesOrTheWholeDelivery) {
    const environment env;
    const temp_dir root("/dev/shm"); // the cuts are made here, and need no disk
    const fs::path place = root / "place";
    for (auto [path, name] : {std::pair(&KTL_ENV->path_finalize_jobs, "finalize"),
                              {&KTL_ENV->path_job_files, "jobs"},
                              {&KTL_ENV->path_tmp, "tmp"}})
        fs::create_directories(*path = place / name);
    for (int delete_job : {FINALIZE_KEEP_JOB, FINALIZE_THEN_DELETE}) {
        SCOPED_TRACE(delete_job);
        scanned_job book(place / "work", 3);
        book.use_formats({"image"});
        book.enqueue();
        // This first run puts three pages into the destination, so the second has older files to
        // replace.
        ASSERT_EQ(finalize(book.id), 0);
        // The next delivery has a page less, and each of its pages is another.
        ASSERT_TRUE(img_store::open(book.place.capture_path)->remove(1));
        book.enqueue({.delete_job = delete_job});
        const file_tree captures = read_tree(book.in_capture("images"));
        // With page 1 gone, old pages 2 and 3 become 0001 and 0002. The request has no third page,
        // so 0003 stays as the first run left it, which was also page 3.
        const file_tree delivery = {{"book-0001.jpg", read_file(book.image_of(2))},
                                    {"book-0002.jpg", read_file(book.image_of(3))},
                                    {"book-0003.jpg", read_file(book.image_of(3))}}; // of the first run

        power_cuts cuts(place, root / "remains", 2);
        ASSERT_EQ(finalize(book.id), 0);
        cuts.cut(6);
        int were_captures = 0;
        for (const std::string &remains : cuts.end()) {
            // The remains take the very path of the old tree, because the paths in KTL_ENV and in
            // the book point into it.
            fs::remove_all(place);
            fs::rename(remains, place);
            const bool has_captures = read_tree(book.in_capture("images")) == captures;
            were_captures += has_captures;
            ASSERT_TRUE(has_captures || read_tree(book.destination) == delivery) << remains;

            // The test goes on in the same boot, while after a real cut there would be another.
            // The ticket therefore gets an earlier boot, so that its run counts as one that has
            // ended.
            const auto ticket = ktl_cfg_open(finalize_marker_path(book.id, finalize_marker::job), 0);
            ktl_cfg_id_set_str(&ticket->item, FINALIZE_KEY_MACHINE, "this-host earlier-boot-id");
            ASSERT_EQ(ktl_cfg_write(ticket.get()), 0);
            ASSERT_EQ(finalize(book.id), 0) << remains;
            ASSERT_EQ(names_in(book.destination).size(), delivery.size()) << remains;
            ASSERT_TRUE(read_tree(book.destination) == delivery) << remains;
            ASSERT_EQ(fs::exists(book.place.capture_path), delete_job == FINALIZE_KEEP_JOB) << remains;
        }
        // Zero would mean that no cut fell before the captures went, or that there were no remains
        // and the loop has checked nothing.
        EXPECT_GT(were_captures, 0);
        fs::remove_all(place / "work");
    }
}

TEST(PowerCut, WhatProgramsHaveMadeIsOnDiskBeforeTheCapturesMayGo) {
    const environment env;
    const temp_dir root("/dev/shm");
    const scanned_job book(root.path(), 1);
    const std::string made = book.destination + "/made";
    book.enqueue();
    book.write_command_file("start \"file-list\" call 0 0 \"" + made + "\" \"touch " + made
                            + "\" abort_lock delete_dir \"" + book.in_capture("images") + '"');
    bool is_on_disk = false;
    int outcome = 0;
    const disk_watch watch([](int) {},
                           [&](int what) {
                               // Once true it stays true: a sync of the whole disk counts from the
                               // moment when the program's file exists. Until then a ticket that
                               // can be read must not call the output complete.
                               is_on_disk |= what == disk_watch::whole_disk && fs::exists(made);
                               const auto ticket = finalize_read_ticket(book.id, finalize_marker::job);
                               EXPECT_TRUE(is_on_disk || !ticket || !ticket->output_complete);
                           });
    ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0);
    // Shows that the run came as far as delete_dir, so the order was really put to the test.
    EXPECT_FALSE(fs::exists(book.in_capture("images")));
}

} // namespace
