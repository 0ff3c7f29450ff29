/*
 * Runs the job browser on jobs that were brought into a certain state through their files, and
 * checks which rows and buttons it shows and what choice it returns. The state comes from marker
 * files, the job's own data and its capture folder, which a test sets up before browse() or
 * changes while the browser is open. browse() plays the user in a callback and returns the result
 * of the dialog. The later tests turn on user management, which is global, and must turn it off
 * again.
 */
#include "common/global_prop.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/jobs/job_browser.h"
#include "gui/jobs/job_pages.h"
#include "gui/signals/modes_check.h"
#include "img-list/img_list.h"
#include "jobs_fixture.h"

#include <filesystem>
#include <fstream>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// Policies that are handed on to choose_job. With `deleting` the list starts with the finalized
// jobs and has the rest after Show all, and Delete is the one button that the tests find usable.
constexpr std::uint32_t selecting = 959, deleting = 2593;

// Keeps no state of its own. The helpers work on the files of a job and on an open browser.
class JobBrowser : public jobs_test {
protected:
    // Closes the browser, unless `act` has ended it.
    ktl::job_choice browse(std::uint32_t policy, const std::function<void(GtkWidget *)> &act) {
        // Registered before choose_job, which returns only when the dialog has ended. Capturing by
        // reference works because browse() is still running at that time.
        when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
            act(browser);
            close_window(browser);
        });
        // The trace log is passed as the page so that a test can tell whether the browser kept it
        // or chose another one.
        return ktl::choose_job(top(), policy, JOB_PAGE_TRACE_LOG);
    }

    // The marker is the mere existence of a file. The temporary stream creates it empty and closes
    // it at the end of the statement.
    static void mark(const ktl::job_place &job, finalize_marker marker) {
        std::ofstream(finalize_marker_path(job.job_id, marker));
    }

    // Replaces the whole file of the job by a short one, so other values in it are gone. The image
    // count of 412 is the figure that turns up in the row of a healthy job.
    static void last_closed_by(const ktl::job_place &job, int version) {
        std::ofstream(job.capture_path + "/job/job")
            << "version=0\ngroup Job {\n int ImageCount 412\n int KtlVersionId " << version << "\n}\n";
    }

    // Gives the usable buttons in the fixed order of this list, each with a semicolon. A button
    // that is missing or greyed out is left out, so an empty text means that nothing can be done.
    static std::string offered(GtkWidget *browser) {
        std::string names;
        for (std::string name :
             {"Open", "Edit", "Convert", "Locate", "Finalize job", "Finalize/Delete", "Delete"})
            if (GtkWidget *button = find(browser, name); button && gtk_widget_is_sensitive(button))
                names += name + ';';
        return names;
    }
};

TEST_F(JobBrowser, OffersWhatFitsEachJob) {
    const std::string all = "Open;Edit;Finalize job;Finalize/Delete;Delete;";
    const struct {
        // Damages a fresh job. `shown` must then appear in its row, and `buttons` is what
        // offered() gives once it is selected.
        std::function<void(const ktl::job_place &)> spoil;
        std::string shown, buttons;
    } cases[] = {
        {[](auto &job) { last_closed_by(job, 600); }, "|412|", all},
        {[](auto &job) { last_closed_by(job, 510); }, "Created with an older KTL version.", all},
        {[](auto &job) { last_closed_by(job, 660); }, "Created with a newer KTL version.", "Delete;"},
        {[](auto &job) { fs::remove_all(job.capture_path); }, "capture path not found", "Locate;Delete;"},
        {[](auto &job) { fs::resize_file(job.job_file, 0); }, "Corrupt job file", "Locate;Delete;"},
        {[](auto &job) { fs::remove(job.capture_path + "/job/job-dir-info"); }, "Missing job dir", "Delete;"},
        {[](auto &job) { mark(job, finalize_marker::job); }, finalize_get_status_str(FINALIZE_RUNNING), ""},
        {[](auto &job) { mark(job, finalize_marker::paused); }, finalize_get_status_str(FINALIZE_PAUSE), ""}};
    std::vector<ktl::job_place> jobs;
    // emplace_back returns a reference that holds until the vector grows again, which is long
    // enough as the job is spoiled at once.
    for (const auto &each : cases)
        each.spoil(jobs.emplace_back(make_job()));

    browse(selecting, [&](GtkWidget *browser) {
        std::vector<std::string> rows = list_rows(browser);
        // A failed ASSERT leaves only this callback, and browse() still closes the window. The
        // check protects the access to rows[i] below.
        ASSERT_EQ(rows.size(), jobs.size());
        // With no row selected no button is usable.
        EXPECT_EQ(offered(browser), "");
        for (std::size_t i = 0; i < jobs.size(); i++) {
            EXPECT_THAT(rows[i], HasSubstr(cases[i].shown));
            select_row(browser, jobs[i].job_id);
            EXPECT_EQ(offered(browser), cases[i].buttons) << cases[i].shown;
        }
        // select_row goes by text in the row, so this finds the job whose capture path is missing.
        select_row(browser, "not found");
        keep_screenshot(browser, "job-browser");
    });
}

TEST_F(JobBrowser, OpeningAFinalizedJobMarksItModified) {
    ktl::job_place other = make_job(), job = make_job();
    for (const ktl::job_place &each : {other, job})
        mark(each, finalize_marker::ready);
    // As after an import that an older program made.
    ASSERT_EQ(tvk_job_update_job_file(definition_of(job), other.job_id, nullptr, nullptr), 0);

    ktl::job_choice choice = browse(selecting, [&](GtkWidget *browser) {
        select_row(browser, job.capture_path);
        click(browser, "Open");
    });
    EXPECT_EQ(choice.response, int(TVK_JOB_BROWSER_BUTTON_OPEN));
    EXPECT_EQ(choice.job_file, job.job_file);
    EXPECT_EQ(choice.page, JOB_PAGE_TRACE_LOG);
    // The job that was opened loses its finalized state, found by its own id and not by the one in
    // its definition. The other job stays ready.
    EXPECT_EQ(finalize_get_status(job.job_id), FINALIZE_MODIFIED);
    EXPECT_EQ(finalize_get_status(other.job_id), FINALIZE_READY);
}

TEST_F(JobBrowser, AnOlderJobGoesThroughTheJobWindow) {
    ktl::job_place job = make_job();
    last_closed_by(job, 510);
    ktl::job_choice choice = browse(selecting, [&](GtkWidget *browser) {
        select_row(browser, job.job_id);
        // No leaves the browser open with the row still selected, so the second click can ask
        // again.
        for (const char *answer : {"No", "Yes"}) {
            answer_when_shown("TvkYesNo", answer);
            click(browser, "Open");
        }
    });
    // Open was clicked, but a job from an older version is answered with Edit and the job page in
    // place of the page that was asked for.
    EXPECT_EQ(choice.response, int(TVK_JOB_BROWSER_BUTTON_EDIT));
    EXPECT_EQ(choice.page, JOB_PAGE_JOB);
}

TEST_F(JobBrowser, FollowsTheQueue) {
    ktl::job_place running = make_job(), deleted = make_job(), vanished = make_job();
    mark(running, finalize_marker::job);
    browse(selecting, [&](GtkWidget *browser) {
        // Selected while still running, when no button is usable. The selection has to survive the
        // updates of the list.
        select_row(browser, running.job_id);
        finalize_marker_move(running.job_id, finalize_marker::job, finalize_marker::ready);
        mark(deleted, finalize_marker::deleted2);
        fs::remove(vanished.job_file);
        // Both conditions are needed: the deleted and the vanished job leave the list, and the
        // buttons come alive for the selected one after its marker has changed.
        EXPECT_TRUE(wait_until([&] { return list_rows(browser).size() == 1 && !offered(browser).empty(); }));
        EXPECT_THAT(list_rows(browser), ElementsAre(HasSubstr(finalize_get_status_str(FINALIZE_READY))));
    });
}

TEST_F(JobBrowser, DeletesSeveralAfterOneQuestion) {
    ktl::job_place done = make_job(), running = make_job(), lost = make_job(), kept = make_job();
    mark(done, finalize_marker::ready);
    mark(running, finalize_marker::job);
    fs::remove_all(lost.capture_path);
    browse(deleting, [&](GtkWidget *browser) {
        // Of the four jobs only the finalized one is listed at first.
        EXPECT_THAT(list_rows(browser), ElementsAre(HasSubstr(done.job_id)));
        click(browser, "Show all");
        for (const ktl::job_place &job : {done, running, lost})
            select_row(browser, job.job_id);
        EXPECT_EQ(offered(browser), "Delete;");
        // Both answers are set up before the click, since the question and the message come up
        // during it. The returned handles hold the texts for the checks afterwards.
        auto question = answer_when_shown("TvkYesNo", "Yes");
        auto said = answer_when_shown("TvkMsg", "Ok");
        click(browser, "Delete");
        EXPECT_THAT(*question, HasSubstr("book, pages: 0\n" + lost.job_id + ", pages not found"));
        EXPECT_THAT(*said, HasSubstr("INFO: Finalize is running"));
        // Only the lost job goes at once. The finalized one stays listed because its deletion is
        // left to the queue, the running one because it was refused, and the fourth was not
        // selected.
        EXPECT_EQ(list_rows(browser).size(), 3u);
    });
    // The finalized job gets a ticket that asks for deletion and nothing else, while the running
    // one gets none.
    EXPECT_EQ(finalize_read_ticket(done.job_id, finalize_marker::ticket).value().delete_job,
              FINALIZE_ONLY_DELETE);
    EXPECT_FALSE(finalize_marker_exists(running.job_id, finalize_marker::ticket));
    EXPECT_FALSE(fs::exists(lost.job_file));
    EXPECT_EQ(finalize_get_status(kept.job_id), 0);
}

TEST_F(JobBrowser, AFolderThatDoesNotBearTheJobIdStays) {
    ktl::job_place job = make_job();
    const std::string documents = KTL_ENV->home + "/Documents";
    // The folder now has a name that is not the job id, and the job file is rewritten to point to
    // it. Such a folder may hold more than the job.
    fs::rename(job.capture_path, documents);
    ASSERT_EQ(tvk_job_write_ktl_job(documents, job.job_file), 0);
    browse(selecting, [&](GtkWidget *browser) {
        select_row(browser, documents);
        auto question = answer_when_shown("TvkYesNo", "Yes");
        click(browser, "Delete");
        EXPECT_THAT(*question, HasSubstr("without the folder " + documents));
        EXPECT_THAT(list_rows(browser), testing::IsEmpty());
    });
    // The job is gone from the list and its job file is deleted, yet the folder keeps its contents
    // and nothing was put into the queue.
    EXPECT_TRUE(fs::exists(documents + "/job/job-info"));
    EXPECT_FALSE(fs::exists(job.job_file));
    EXPECT_EQ(finalize_active(job.job_id), 0);
}

TEST_F(JobBrowser, NoWayLeadsPastTheRights) {
    ktl::job_place first = make_job();
    make_job();
    modes_enable_user_management(true);
    modes_set_enable_modes(true); // and nobody is logged in
    ktl::job_choice choice = browse(1471, [&](GtkWidget *browser) {
        select_row(browser, first.job_id);
        EXPECT_EQ(offered(browser), "Open;");
        // Activating a row does not go through a button, so its greyed state alone could not stop
        // it. The dialog still ends as cancelled.
        g_signal_emit_by_name(find(browser, "list"), "row-activated", nullptr, nullptr);
    });
    EXPECT_EQ(choice.response, JOB_BROWSER_EXIT_CANCEL);
    browse(deleting, [&](GtkWidget *browser) {
        click(browser, "Show all");
        // Selects both jobs at once, as rights have to be checked for a multiple selection too.
        gtk_tree_selection_select_all(gtk_tree_view_get_selection(GTK_TREE_VIEW(find(browser, "list"))));
        EXPECT_EQ(offered(browser), "");
    });
    // The modes are global and would otherwise be in force for the tests that follow.
    modes_enable_user_management(false);
    modes_deinit();
}

class JobBrowserRights : public JobBrowser {
protected:
    // With mode 1 one may edit jobs, with 4 not.
    JobBrowserRights() {
        // The folder has to be made first, as a stream does not create missing folders. The list
        // is then in place before user management is switched on.
        fs::create_directories(fs::path(KTL_ENV->file_dst_modes_list).parent_path());
        std::ofstream(KTL_ENV->file_dst_modes_list)
            << "group UserMode { group \"signal-ktl-job-edit\" { uint mask 1 } }";
        modes_enable_user_management(true);
        modes_set_enable_modes(true);
    }
    // Undoes the constructor, and does so even when a test stops at an ASSERT.
    ~JobBrowserRights() override {
        modes_set_mode(0);
        modes_enable_user_management(false);
        modes_deinit();
    }
};

TEST_F(JobBrowserRights, AJobThatNeedsConvertingIsEditedOnlyWithTheRightTo) {
    // The type is spelled out because the second entry is a plain brace list and the button
    // constants have to become int. Mode 1 is within the mask of 1, mode 4 is not.
    for (auto [mode, after_open, after_convert] :
         {std::tuple<mask_t, int, int>{1, TVK_JOB_BROWSER_BUTTON_EDIT, TVK_JOB_BROWSER_BUTTON_EDIT},
          {4, TVK_JOB_BROWSER_BUTTON_OPEN, JOB_BROWSER_EXIT_CANCEL}}) {
        modes_set_mode(mode);
        ktl::job_place older = make_job();
        last_closed_by(older, 510);
        // Without this file the definition is incomplete, which shows later who completed it.
        fs::remove(definition_of(older) + "/num-script");
        EXPECT_EQ(browse(selecting,
                         [&](GtkWidget *browser) {
                             select_row(browser, older.job_id);
                             answer_when_shown("TvkYesNo", "Yes");
                             click(browser, "Open");
                         })
                      .response,
                  after_open);
        // With mode 4 the job was opened directly and the file made on the way. With mode 1 the
        // job goes to the job window, which has not run here, so the file is still missing.
        EXPECT_EQ(fs::exists(definition_of(older) + "/num-script"), mode == 4);

        // Now a job in the old format, with its lists beside the images and a job file of names
        // and values. The mode is part of the id, old1 or old4, to keep the two rounds apart.
        const std::string id = "old" + std::to_string(mode), old_capture = capture_root + "/" + id;
        fs::create_directories(old_capture);
        for (std::string list : {".file-list", ".file-list-trace"})
            std::ofstream(old_capture + "/" + id + list) << "list";
        std::ofstream(KTL_ENV->path_job_files + "/" + id + ".skv-ktl-job")
            << "version 1\nstring JOB_PATH = \"" << old_capture << "\"\nstring JOB_NAME = \"" << id << "\"\n";
        // The folder searched for old job files is made the same as that of the current ones,
        // where the file above was written.
        KTL_ENV->path_500_job_files = KTL_ENV->path_job_files;
        EXPECT_EQ(browse(selecting,
                         [&](GtkWidget *browser) {
                             click(browser, "Show all");
                             select_row(browser, id);
                             click(browser, "Convert");
                             // Without the right to edit the browser stays open after converting,
                             // and the job can then be opened from it. As the test picks nothing
                             // more, the result is a cancel.
                             if (mode == 4) {
                                 select_row(browser, id);
                                 EXPECT_THAT(offered(browser), HasSubstr("Open;"));
                             }
                         })
                      .response,
                  after_convert);
    }
}

TEST_F(JobBrowserRights, ARefusedFinalizeLeadsToTheJobWindowOnlyWithTheRightToEdit) {
    ktl::job_place job = make_job();
    // Holds the lock of the image list until the test ends, as another program would. This is why
    // finalizing is refused.
    auto open_elsewhere = img_list_lock(job.capture_path);
    for (auto [mode, response] :
         {std::pair<mask_t, int>{1, TVK_JOB_BROWSER_BUTTON_EDIT}, {4, JOB_BROWSER_EXIT_CANCEL}}) {
        modes_set_mode(mode);
        ktl::job_choice choice = browse(selecting, [&](GtkWidget *browser) {
            select_row(browser, job.job_id);
            answer_when_shown("TvkMsg", "Ok");
            click(browser, "Finalize job");
        });
        // The refusal leads to the job window with mode 1. With mode 4 the browser stays and is
        // closed by browse().
        EXPECT_EQ(choice.response, response);
    }
}

TEST_F(JobBrowser, FindsAJobThatWasMoved) {
    ktl::job_place job = make_job();
    std::string elsewhere = KTL_ENV->home + "/elsewhere", moved = elsewhere + '/' + job.job_id;
    // Moves the folder above the job, so the path in the job file leads nowhere while the job
    // itself is whole.
    fs::rename(capture_root, elsewhere);
    std::string delivery = gen_path({out, job.job_id}); // of a job whose images go by its id
    fs::create_directories(delivery);
    browse(selecting, [&](GtkWidget *browser) {
        select_row(browser, job.job_id);
        // Two wrong folders: one that has the job inside it but another name, and one that bears
        // the job id but holds no job. Neither the name nor the content is enough alone.
        for (auto [folder, refusal] : {std::pair(elsewhere, "Job id doesn't match"),
                                       std::pair(delivery, "This is not the folder of a job")}) {
            choose_when_asked(folder);
            auto said = answer_when_shown("TvkMsg", "Ok");
            click(browser, "Locate");
            EXPECT_THAT(*said, HasSubstr(refusal));
        }
        // The browser is still open after both refusals, and the right folder makes the job usable
        // without a restart.
        choose_when_asked(moved);
        click(browser, "Locate");
        EXPECT_THAT(offered(browser), HasSubstr("Open"));
    });
    EXPECT_EQ(ktl::job_capture_path(job.job_file), moved);
    // Also for the queue, where a ticket may have waited for the old folder.
    ASSERT_EQ(finalize_submit({job.job_id, job.capture_path, job.job_file}), finalize_submitted::queued);
    EXPECT_EQ(finalize_read_ticket(job.job_id, finalize_marker::ticket).value().capture_path, moved);
}

} // namespace
