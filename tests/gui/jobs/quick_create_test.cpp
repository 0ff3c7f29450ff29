/*
 * Runs the quick creation of a job from a template, with its dialog and without, and checks the
 * files it leaves. A test that expects a dialog registers a handler first, because the creating
 * call returns only once the dialog has been answered. The result is 0 for a job that was made and
 * 1 for one that was cancelled or failed. After a success the tests find the job through the
 * record of the last one made; after a failure they check that folders and record are still empty.
 */
#include "common/global_prop.h"
#include "job/job_work.h"
#include "jobs_fixture.h"
#include "test-share/share.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace ktl::test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using QuickCreate = jobs_test;

TEST_F(QuickCreate, MakesTheJobThatWasNamed) {
    const std::string chosen = gen_path({KTL_ENV->home, "other disk"});
    std::filesystem::create_directory(chosen);
    when_shown("TvkJobName", [&chosen](GtkWidget *dialog) {
        EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(dialog)), "Create job with template  \"book\"");
        // The answer to the folder chooser has to be ready before the click that opens it.
        choose_when_asked(chosen);
        click(dialog, "Select capture directory");
        type(entries(dialog)[0], "faust");
        type(entries(dialog)[1], "Faust, a tragedy");
        type(find(dialog, "numbering-start"), "7");
        keep_screenshot(dialog, "job-name");
        click(dialog, "Ok");
    });
    // Taken before the creation, so a time copied from the template would be smaller and fail the
    // check below.
    const std::time_t start = std::time(nullptr);
    ASSERT_EQ(tvk_job_create_job_quick(top(), "book", 0), 0);

    ktl::job_place job = last_made();
    std::string dir = definition_of(job);
    // The definition lies below the chosen folder, in one named after the job id, and its last
    // part is the template id, not the typed name "faust".
    EXPECT_EQ(dir, gen_path({chosen, job.job_id, "job/book"}));
    EXPECT_EQ(text_in(dir, "job", "Job.JobId"), job.job_id);
    EXPECT_EQ(text_in(dir, "job", "Job.JobName"), "faust");
    EXPECT_GE(number_in(dir, "job", "Job.CreateTime"), start); // not that of its template
    EXPECT_EQ(text_in(dir, "job-index", "job_name"), "faust");
    EXPECT_EQ(text_in(dir, "job-index", "title"), "Faust, a tragedy");
    EXPECT_EQ(text_in(dir, "job-index", "finalize_path"), out);
    EXPECT_EQ(number_in(dir, "job-index", "numbering_offset"), 7);
    EXPECT_EQ(text_in(job.capture_path, "job/job-info", "job_id"), job.job_id);
    // The name went into the copy only; the template keeps its own.
    EXPECT_EQ(text_in(KTL_ENV->path_job_templates, "book/job-index", "job_name"), "book");
}

// The keys go to whatever has the focus, with no click into the entry. Were the proposed name not
// selected, "atlas" would be added to it and the comparison would fail.
TEST_F(QuickCreate, WhatIsTypedTakesThePlaceOfTheProposedName) {
    when_shown("TvkJobName", [](GtkWidget *dialog) {
        xdotool(pointer_to(dialog, 5, 5));
        xdotool({"type", "atlas"});
        xdotool({"key", "Return"});
    });
    ASSERT_EQ(tvk_job_create_job_quick(top(), "book", 0), 0);
    const ktl::job_place job = last_made();
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobName"), "atlas");
}

TEST_F(QuickCreate, ReturnConfirmsOnlyAValidNameAndNeverFromCancel) {
    when_shown("TvkJobName", [](GtkWidget *dialog) {
        GtkWidget *name = entries(dialog)[0];
        EXPECT_EQ(gtk_window_get_focus(GTK_WINDOW(dialog)), name);
        type(name, "");
        EXPECT_FALSE(gtk_widget_is_sensitive(find(dialog, "Ok")));
        // Sends the confirming signal directly, past the insensitive button. If an empty name got
        // through here, the call would return 0 and leave a job.
        g_signal_emit_by_name(dialog, "job-name-cr-create");
        type(name, "valid");
        settle();
        xdotool(pointer_to(name, 5, 5));
        // The name is valid by now, so only the focus on Cancel decides what Return does: the
        // result must be 1.
        gtk_widget_grab_focus(find(dialog, "Cancel"));
        xdotool({"key", "Return"});
    });
    EXPECT_EQ(tvk_job_create_job_quick(top(), "book", 0), 1);
    EXPECT_THAT(names_in(KTL_ENV->path_job_files), IsEmpty());
    EXPECT_THAT(names_in(capture_root), IsEmpty());

    // The counterpart: with the focus in the name entry and the proposed name untouched, Return
    // makes the job.
    when_shown("TvkJobName", [](GtkWidget *dialog) {
        real_click(entries(dialog)[0]);
        xdotool({"key", "Return"});
    });
    EXPECT_EQ(tvk_job_create_job_quick(top(), "book", 0), 0);
}

// The dialog can be skipped by the global switch or by the last argument, and the destination
// differs: the switch alone gives the finalize path itself, the argument adds a folder, here
// "default".
TEST_F(QuickCreate, WithoutDialogTheJobStillHasADestination) {
    global_prop.no_job_index_dialog = 1;
    ASSERT_EQ(tvk_job_create_job_quick(nullptr, "book", 0), 0);
    ktl::job_place silent = last_made();
    EXPECT_EQ(text_in(definition_of(silent), "job-index", "finalize_path"), out);

    ktl::job_place debug = make_job("default");
    EXPECT_NE(debug.job_id, silent.job_id);
    EXPECT_EQ(text_in(definition_of(debug), "job-index", "finalize_path"), out + "/default");
    EXPECT_EQ(text_in(definition_of(debug), "job", "Job.JobName"), "default");
}

TEST_F(QuickCreate, WithoutDialogTheJobHasANumberOfItsOwn) {
    const std::string templ = KTL_ENV->path_job_templates + "/book/", form = templ + "job-index-script";
    std::string fields = read_file(form);
    // The new item goes before the first cfg_entry. That text must be in the form, since inserting
    // at npos throws.
    write_file(form, fields.insert(fields.find("item cfg_entry"),
                                   "item cfg_job_counter { var = \"accession\"; typ = \"job_counter\"; }\n"));
    // The template now carries a value of its own, 7, which must not reach any job.
    write_file(templ + "job-index", read_file(templ + "job-index") + "int accession 7\n"); // of a real book
    // The counter holds the last number given out, so the first job gets 42.
    write_file(KTL_ENV->path_cfg_job_counter + "/accession", "int accession 41\n");
    std::vector<int> numbers;
    // Each round avoids the dialog in one way only: the first two by the last argument, the third
    // by the global switch. Both ways must draw from the same counter.
    for (int asks : {0, 0, 1}) {
        global_prop.no_job_index_dialog = asks;
        ASSERT_EQ(tvk_job_create_job_quick(nullptr, "book", !asks), 0);
        numbers.push_back(number_in(definition_of(last_made()), "job-index", "accession"));
    }
    EXPECT_THAT(numbers, ElementsAre(42, 43, 44));
}

// The stub put into the template lacks the function looked for, so finding it in the job shows
// that the script was generated and not copied.
TEST_F(QuickCreate, MakesTheScriptAnewSinceATemplateMayBeOlder) {
    write_file(KTL_ENV->path_job_templates + "/book/num-script", "init { }");
    EXPECT_THAT(read_file(definition_of(make_job()) + "/num-script"),
                testing::HasSubstr("__func_numbering_order__"));
}

TEST_F(QuickCreate, MakesNoFinalizePathInThePlaceOfAShareThatIsOff) {
    // The missing folder has to come first, because the one created in the second round stays.
    // Without it nothing may be made; with it the job gets its "book" folder.
    for (bool is_there : {false, true}) {
        if (is_there)
            std::filesystem::create_directory(out);
        make_job();
        EXPECT_EQ(std::filesystem::exists(out + "/book"), is_there);
    }
}

TEST_F(QuickCreate, AsksBeforeItCapturesInThePlaceOfADiskThatIsOff) {
    make_job();
    const auto create = [&](const char *answer) {
        when_shown("TvkJobName", [=, this](GtkWidget *dialog) {
            // Registered from inside the first dialog, before the Ok that brings up the question.
            // The question must name the capture root, so that the user sees which folder is
            // meant.
            when_shown("TvkAsk", [=, this](GtkWidget *box) {
                EXPECT_NE(visible_texts(box).find(capture_root), std::string::npos);
                click(box, answer);
            });
            click(dialog, "Ok");
        });
        return tvk_job_create_job_quick(top(), "book", 0);
    };
    // Tries a capture root that is gone and one that is there but empty, as a mount point is
    // without its disk. Cancel must leave either without a new folder.
    for (bool has_mount_point : {false, true}) {
        std::filesystem::remove_all(capture_root);
        if (has_mount_point)
            std::filesystem::create_directory(capture_root);
        EXPECT_EQ(create("Cancel"), 1);
        EXPECT_THAT(names_in(capture_root), IsEmpty());
    }
    // The empty folder from the last round is still there; agreeing to the question is enough to
    // go on.
    EXPECT_EQ(create("Create job"), 0);
}

TEST_F(QuickCreate, LeavesTheFolderOfAJobWindowAlone) {
    const ktl::work_folder window;
    std::ofstream(window.path() + "/mine") << "edited";
    // Listed while the window's folder exists, so the comparison at the end shows that making a
    // job leaves no temporary folder behind and removes none.
    std::vector<std::string> before = names_in(KTL_ENV->path_tmp);
    make_job();
    EXPECT_THAT(names_in(window.path()), ElementsAre("mine"));
    EXPECT_EQ(names_in(KTL_ENV->path_tmp), before);
}

TEST_F(QuickCreate, AFailureLeavesNoJob) {
    // The second id would lead back to an existing template if it were simply joined to the
    // template folder, and still has to be refused.
    for (const char *id : {"missing", "../job-templates/book"})
        EXPECT_EQ(tvk_job_create_job_quick(nullptr, id, 1), 1) << id;
    // Its definition takes the place of a file that every job needs.
    std::filesystem::rename(KTL_ENV->path_job_templates + "/book", KTL_ENV->path_job_templates + "/job-info");
    // A definition goes to job/ plus the template id, here job/job-info, which is also the path of
    // the file holding the job id. The failure thus comes after the template was found, and must
    // still leave nothing behind.
    EXPECT_EQ(tvk_job_create_job_quick(nullptr, "job-info", 1), 1);
    // One message for each of the three failures.
    EXPECT_EQ(messages.size(), 3u);
    EXPECT_THAT(names_in(KTL_ENV->path_job_files), IsEmpty());
    EXPECT_THAT(names_in(capture_root), IsEmpty());
    EXPECT_EQ(ktl::last_job(ktl::last_made_quickly), std::nullopt);
}

// Has to come before jobs_test among the bases, so that TMPDIR points to the share before the
// fixture is built. The disk, being a member, is ready before the constructor body uses its path,
// and outlasts the fixture, which is destroyed first.
struct share_without_locks {
    share_without_locks() { ::setenv("TMPDIR", disk.path().c_str(), 1); }
    ~share_without_locks() { ::unsetenv("TMPDIR"); }
    const share disk{"", {"-no-locks"}};
};

// With the home and the captures there.
class WithoutLocks : share_without_locks, public jobs_test {};

TEST_F(WithoutLocks, AJobIsMadeAsEverywhere) {
    const ktl::job_place job = make_job();
    // The lack of locks must not even cause a message, though the job itself is made.
    EXPECT_THAT(messages, IsEmpty());
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobId"), job.job_id);
}

} // namespace
