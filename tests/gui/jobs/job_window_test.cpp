/*
 * Works the job window through its pages and buttons and checks the job or template that it leaves
 * on disk. work() loads a job file, or starts a new job without one, lets a callback act as the
 * user and cancels what is still open. It leaves its findings in `loaded` and `job`, which a later
 * call overwrites. Most checks then read the definition folder of that job. Handlers for further
 * dialogs are set up before the click that opens them, since that click does not return until they
 * are answered.
 */
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/job-pages/variables/index_form.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_window.h"
#include "gui/signals/ktl_script_signal.h"
#include "img-list/img_list.h"
#include "job/index_test.h"
#include "job/job_definition.h"
#include "job/job_work.h"
#include "jobs_fixture.h"

#include <filesystem>
#include <fstream>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

// Adds the run of one job window to the fixture for jobs, along with shortcuts for its pages and
// fields.
class JobWindow : public jobs_test {
protected:
    // New jobs start from the book template unless a test sets another one before it calls work().
    JobWindow() { ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "book"); }

    // The response. The window is cancelled unless `act` has ended it.
    int work(cstr job_file, const std::function<void(GtkWidget *)> &act) {
        // Destroys the window when work() is left, so nothing may keep a pointer to it or to its
        // widgets.
        ktl::scoped_dialog scope(tvk_job_new());
        GtkWidget *window = scope.get();
        tvk_dialog_set_transient_parent(TVK_DIALOG(window), top(), true);
        gtk_widget_show(window);
        loaded = tvk_job_load_job(window, job_file, JOB_PAGE_JOB);
        // tvk_dialog_run blocks, so `act` is started by a timer that fires once its main loop is
        // running. Returning false keeps the timer from firing again.
        ktl::timer soon;
        soon.start(0, [&] {
            act(window);
            ktl_script_signal_send("signal-job-exit");
            return false;
        });
        int response = tvk_dialog_run(TVK_DIALOG(window));
        // Asked while the window still exists. Without a job file the path is empty, and so is
        // that of `job`.
        job = place_of(tvk_job_get_job_file(TVK_JOB(window)).value_or(""));
        return response;
    }

    static void turn_to(const std::string &page) {
        ktl_script_signal_send("signal-job-show-view-page", "tab=" + page);
    }

    // Label and name of the new variable are the same word. The page is turned to first, and New
    // is searched for within it because both index pages have such a button.
    static void add_variable(GtkWidget *window, const char *page, const char *name,
                             int element = INDEX_ELEMENT_TEXT) {
        turn_to(page);
        when_shown("TvkIndexEdit", [=](GtkWidget *editor) {
            tvk_dialog_combo_set_entry_by_id(find(editor, "element"), element);
            type_into(editor, "label", name);
            type_into(editor, "variable", name);
            click(editor, "Ok");
        });
        click(find(window, page), "New");
    }

    static bool can(GtkWidget *window, cstr button) { return gtk_widget_is_sensitive(find(window, button)); }

    // The first entry of the job page is the job name. With the book template the variables that a
    // test adds start at entry 3.
    static GtkWidget *name_field(GtkWidget *window) { return entries(find(window, "job"))[0]; }

    // Maps file names to texts, for comparing a folder before and after. A file that cannot be
    // read counts as empty.
    static std::map<std::string, std::string> contents(const std::string &dir) {
        std::map<std::string, std::string> files;
        for (const std::string &name : names_in(dir))
            files[name] = tvk_read_file_to_mem(gen_path({dir, name})).value_or("");
        return files;
    }

    // Makes a job from the current template with nothing filled in. It returns a copy, as the next
    // work() replaces the member.
    ktl::job_place create_job() {
        EXPECT_EQ(work(nullptr, [](GtkWidget *window) { click(window, "Create"); }), JOB_EXIT_CREATE);
        return job;
    }

    // What the last work() left: whether the job could be loaded, and where the job of its window
    // lies.
    int loaded = 0;
    ktl::job_place job;
};

TEST_F(JobWindow, ATabTakesTheClickAfterOneBesideTheFields) {
    work(nullptr, [](GtkWidget *window) {
        GtkWidget *page = gtk_widget_get_ancestor(find(window, "job-info"), GTK_TYPE_VIEWPORT);
        // Three pixels above the lower edge of the page, in the middle, where no field takes the
        // click. The next click on a tab must still turn the page.
        xdotool(pointer_to(page, page->allocation.width / 2, page->allocation.height - 3));
        xdotool({"click", "1"});
        settle();
        real_click(find(window, "Directories"));
        EXPECT_TRUE(wait_until([&] { return gtk_widget_get_mapped(find(window, "capture-path")); }));
    });
}

TEST_F(JobWindow, CreatesAJobFromWhatItsPagesShow) {
    int response = work(nullptr, [&](GtkWidget *window) {
        // There is no job to go back into yet, so only Create can finish the window.
        EXPECT_FALSE(can(window, "Open"));
        type(name_field(window), "faust");
        type_into(window, "job-info", "first edition");
        // Showing each page once lets the window grow to the size that its largest page needs,
        // before the size is checked.
        for (const char *page :
             {"job", "scanner", "job_index", "page_index", "image_names", "hotkeys", "finalize", "properties",
              "directories", "function_list", "trace_log", "text_file"}) {
            turn_to(page);
            keep_screenshot(window, std::string("job-window-") + page);
        }
        EXPECT_LE(window->allocation.width, 1366);
        EXPECT_LE(window->allocation.height, 700);
        click(window, "enable-text-files");
        type_into(window, "text-entry", "%s(title)");
        turn_to("image_names");
        type_into(window, "image-path", "%s(finalize_path)/%s(author)");
        type_into(window, "numbering-start", "5");
        // The second entry of the list, which is stored as the backward order.
        gtk_combo_box_set_active(GTK_COMBO_BOX(find(window, "numbering-order")), 1);
        click(window, "Create");
    });
    ASSERT_EQ(response, JOB_EXIT_CREATE);
    std::string dir = definition_of(job);
    // The folder of the definition is named after the template, below the job folder in the
    // capture path.
    EXPECT_EQ(dir, gen_path({capture_root, job.job_id, "job/book"}));
    EXPECT_EQ(text_in(dir, "job", "Job.JobId"), job.job_id);
    EXPECT_EQ(text_in(dir, "job", "Job.JobName"), "faust");
    EXPECT_EQ(text_in(dir, "job", "Job.ShortInfo"), "first edition");
    EXPECT_EQ(text_in(dir, "job-index", "finalize_path"), out);
    EXPECT_EQ(number_in(dir, "job-index", "numbering_offset"), 5);
    job_definition_t definition = job_definition_read(dir).value();
    EXPECT_EQ(definition.image_path, "%s(finalize_path)/%s(author)");
    EXPECT_EQ(definition.numbering_order, "__numbering_order_backward__");
    EXPECT_TRUE(definition.text_files.on);
    EXPECT_EQ(definition.text_files.entry, "%s(title)");
    std::string script = contents(dir)["num-script"];
    // Generating the script again from the saved definition must give the same text. Otherwise the
    // window would have saved a script that does not match its own settings.
    ASSERT_EQ(job_definition_generate(dir), 0);
    EXPECT_EQ(contents(dir)["num-script"], script);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(JobWindow, NewVariablesGetFieldsAndNameTheFiles) {
    int response = work(nullptr, [&](GtkWidget *window) {
        type(name_field(window), "faust");
        add_variable(window, "job_index", "shelf");
        add_variable(window, "page_index", "chapter");
        turn_to("text_file");
        click(window, "enable-text-files");
        type_into(window, "text-file", "%s(shelf)-%s(chapter)-%d(page_number).txt");
        turn_to("job");
        std::vector<GtkWidget *> fields = entries(find(window, "job"));
        // Entries 0 to 2 belong to the variables of the template, so shelf is the fourth and
        // chapter the fifth.
        type(fields[3], "B12");
        type(fields[4], "preface");
        keep_screenshot(window, "job-window-variables");
        turn_to("text_file");
        // Set up before the Test button is pressed, because the window with the result comes up
        // during that click.
        when_shown("TvkJob.TvkIndexTest", [](GtkWidget *test) {
            keep_screenshot(test, "job-window-index-test");
            close_window(test);
        });
        click(find(window, "text_file"), "Test");
        click(window, "Create");
    });
    ASSERT_EQ(response, JOB_EXIT_CREATE);
    auto files = contents(definition_of(job));
    EXPECT_EQ(text_in(definition_of(job), "job-index", "job_name"), "faust");
    EXPECT_EQ(text_in(definition_of(job), "job-index", "shelf"), "B12");
    EXPECT_THAT(files["page-index"], HasSubstr("preface"));
    EXPECT_THAT(files["used-var"], HasSubstr("chapter"));
    EXPECT_EQ(number_in(definition_of(job), "job", "Job.PageIndexePresent"), 1);
}

TEST_F(JobWindow, TheIndexTestNamesPagesByTheFormsAndCounts) {
    work(nullptr, [&](GtkWidget *window) {
        type(name_field(window), "faust");
        add_variable(window, "page_index", "leaf", INDEX_ELEMENT_COUNTER);
        turn_to("job");
        // The counter has a check button on the job page. at() throws if there is none, where []
        // would read past the end.
        gtk_button_clicked(GTK_BUTTON(widgets(find(window, "job"), GTK_TYPE_CHECK_BUTTON).at(0)));
        turn_to("text_file");
        click(window, "enable-text-files");
        type_into(window, "text-file", "%s(job_name)-%d(leaf).txt");
        click(window, "Create");
    });
    index_test_t test = job_index_test(definition_of(job));
    EXPECT_EQ(test.double_name, std::nullopt);
    // The counter goes up by one from page to page, so the first name ends in 1 and the twentieth
    // in 20, and no name comes twice.
    EXPECT_THAT(test.texts, testing::AllOf(HasSubstr("/faust-1.txt"), HasSubstr("/faust-20.txt")));
}

TEST_F(JobWindow, AJobGetsTheNumberThatItsCounterShowed) {
    std::string book = ktl::job_template_path("book").value();
    work(nullptr, [&](GtkWidget *window) {
        add_variable(window, "job_index", "order", INDEX_ELEMENT_JOB_COUNTER);
        click(window, "Create");
    });
    // Puts the definition of the new job in place of the template, so that the jobs below come
    // with the counter too.
    ASSERT_TRUE(ktl::replace_folder(definition_of(job), book));
    int number = number_in(book, "job-index", "order");
    // Each round expects the next number. If the first job got n, the window must show n+1 and
    // then n+2, and the saved job must have just that, with or without the extra dialog.
    for (bool confirm : {false, true}) {
        number++;
        work(nullptr, [&](GtkWidget *window) {
            EXPECT_EQ(gtk_entry_get_text(GTK_ENTRY(entries(find(window, "job"))[3])), std::to_string(number));
            // Turning to the list of variables must not use up a number or change the one shown.
            turn_to("job_index");
            if (confirm) {
                turn_to("properties");
                gtk_button_clicked(GTK_BUTTON(widgets(find(window, "properties"), GTK_TYPE_CHECK_BUTTON)[0]));
                answer_when_shown("TvkJobName", "Ok");
            }
            click(window, "Create");
        });
        EXPECT_EQ(number_in(definition_of(job), "job-index", "order"), number) << confirm;
    }
}

TEST_F(JobWindow, OpenOptionsDoNotPushTheButtonsOffTheScreen) {
    work(nullptr, [&](GtkWidget *window) {
        turn_to("image_names");
        // The shortened ending fits a label with a small or a capital O. Clicking these buttons
        // opens all the option blocks at once.
        for (GtkWidget *button : widgets(find(window, "image_names"), GTK_TYPE_BUTTON))
            if (cstr(gtk_button_get_label(GTK_BUTTON(button))).view().ends_with("ptions"))
                gtk_button_clicked(GTK_BUTTON(button));
        GtkRequisition needed;
        // Asks for the size that the contents need. The allocation could still be the one from
        // before the blocks were opened.
        gtk_widget_size_request(window, &needed);
        EXPECT_LE(needed.height, 700);
        keep_screenshot(window, "job-window-options");
    });
}

TEST_F(JobWindow, TheFirstSaveLeavesAShippedDefinitionAsItWas) {
    auto without_layout = [](std::string text) { // the shipped files are written by hand
        // Drops a comment on the first line of a file, then the blanks, line ends and quotes, so
        // that only differences in content count. A text that does not begin with a comment loses
        // nothing here.
        text.erase(0, text.starts_with("/*") ? text.find('\n') : 0);
        std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '"'; });
        return text;
    };
    for (const char *templ_id : {"book", "default"}) {
        ktl::job_place made = make_job(templ_id);
        auto before = contents(definition_of(made));
        // Open saves the job before it closes the window, so this is the first save of a shipped
        // definition.
        ASSERT_EQ(work(made.job_file, [](GtkWidget *window) { click(window, "Open"); }), JOB_EXIT_SELECT);
        auto after = contents(definition_of(made));
        // at() throws for a file that is missing on either side, so a lost file cannot pass as an
        // empty one.
        for (const char *name :
             {"image-names", "image-names-parameter", "ktl-finalize", "functions", "settings",
              "job-index-script", "page-index-script", "index-strings", "num-script"})
            EXPECT_EQ(without_layout(after.at(name)), without_layout(before.at(name)))
                << templ_id << '/' << name;
    }
}

TEST_F(JobWindow, LookingAtEveryPageAndSavingChangesNothing) {
    ktl::job_place made = create_job();
    auto before = contents(definition_of(made));
    // Changes the path for later jobs between saving and loading. The existing job must keep its
    // own path and must not write it back into the settings.
    ktl_env_cfg_set_str(nullptr, "KtlProperties.FinalizePath", out + "-of-later-jobs");
    int response = work(made.job_file, [&](GtkWidget *window) {
        for (const char *page :
             {"job_index", "page_index", "image_names", "hotkeys", "function_list", "trace_log", "job"})
            turn_to(page);
        close_window(window); // asks nothing
    });
    EXPECT_EQ(response, JOB_EXIT_CANCEL);
    response = work(made.job_file, [&](GtkWidget *window) {
        for (const char *page : {"job_index", "page_index", "image_names", "function_list"})
            turn_to(page);
        click(window, "Open");
    });
    EXPECT_EQ(response, JOB_EXIT_SELECT);
    // A file that was not there before is compared with an empty text. One that has gone is caught
    // by the count that follows.
    for (const auto &[name, text] : contents(definition_of(made)))
        EXPECT_EQ(text, before[name]) << name;
    EXPECT_EQ(names_in(definition_of(made)).size(), before.size());
    EXPECT_EQ(ktl_env_get_global_finalize_path(), out + "-of-later-jobs");
}

TEST_F(JobWindow, EachNewJobGetsItsOwnDocumentId) {
    // The two jobs are made alike, so their scripts can differ only in what is given out anew for
    // each job.
    EXPECT_NE(contents(definition_of(create_job()))["num-script"],
              contents(definition_of(create_job()))["num-script"]);
}

TEST_F(JobWindow, FaultyEntriesBarTheButtonsAndReturn) {
    work(make_job().job_file, [&](GtkWidget *window) {
        turn_to("image_names");
        // The name in the path is not a known variable. The message names the field, and the fault
        // must hold while other pages are edited.
        type_into(window, "image-path", "%s(no_such_name)");
        EXPECT_THAT(visible_texts(window), HasSubstr("Image path: "));
        turn_to("job");
        type(name_field(window), "still valid");
        turn_to("image_names");
        for (const char *button : {"Open", "Create", "Start finalize job", "Viewer", "Save as templ."})
            EXPECT_FALSE(can(window, button)) << button;
        // Reaches the window without a button, so greying out Create is not enough. The count of
        // capture folders at the end shows that no job was made.
        g_signal_emit_by_name(window, "job-cr-create");
        type_into(window, "image-path", "%s(finalize_path)");
        EXPECT_TRUE(can(window, "Open"));
        turn_to("job");
        // An empty job name is a fault as well, even after the path has been put right.
        type(name_field(window), "");
        EXPECT_FALSE(can(window, "Open"));
        EXPECT_FALSE(can(window, "Create"));

        // No keeps the window open with its changes, and work() ends it afterwards.
        auto said = answer_when_shown("TvkYesNo", "No");
        close_window(window);
        EXPECT_THAT(*said, HasSubstr("Discard changes"));
    });
    EXPECT_EQ(names_in(capture_root).size(), 1u);
}

TEST_F(JobWindow, AskedBeforeAJobsNewFinalizePathIsDropped) {
    work(make_job().job_file, [&](GtkWidget *window) {
        turn_to("directories");
        GtkComboBox *paths = GTK_COMBO_BOX(find(window, "image-path-list"));
        const int before = gtk_combo_box_get_active(paths);
        click(gtk_widget_get_parent(GTK_WIDGET(paths)), "Default");
        // The rest proves nothing unless Default has picked another path than the job had.
        ASSERT_NE(gtk_combo_box_get_active(paths), before);
        auto said = answer_when_shown("TvkYesNo", "No");
        click(window, "Cancel");
        EXPECT_THAT(*said, HasSubstr("Discard changes"));
    });
}

TEST_F(JobWindow, AJobThatCannotBeReadCannotBeSavedOver) {
    for (const char *file : {"index-strings", "functions", "job-index", "job"}) {
        ktl::job_place damaged = make_job();
        // Appends a group that is never closed, so the file can no longer be parsed although its
        // beginning is intact.
        std::ofstream(gen_path({definition_of(damaged), file}), std::ios::app)
            << "group broken {\n string \"";
        messages.clear();
        // Damage to the job index also brings up a message box, which would wait for an answer. It
        // is expected for this file alone.
        if (cstr(file) == "job-index")
            answer_when_shown("TvkMsg", "Ok");
        work(damaged.job_file, [&](GtkWidget *window) {
            for (const char *button : {"Open", "Create", "Start finalize job", "Delete", "Save as templ."})
                EXPECT_FALSE(can(window, button)) << file << ' ' << button;
        });
        EXPECT_FALSE(loaded) << file;
        // The window must not keep the path of a job that it could not read, or a later save would
        // write over it.
        EXPECT_EQ(job.job_file, "") << file;
    }
}

TEST_F(JobWindow, AJobInTheQueueIsNotLoaded) {
    ktl::job_place queued = make_job();
    // An empty ticket marker is enough for the job to count as queued.
    std::ofstream(finalize_marker_path(queued.job_id, finalize_marker::ticket));
    auto said = answer_when_shown("TvkMsg", "Ok");
    // The window falls back to a new job, which can still be created.
    work(queued.job_file, [](GtkWidget *window) { EXPECT_TRUE(can(window, "Create")); });
    EXPECT_FALSE(loaded);
    EXPECT_THAT(*said, HasSubstr("Finalize is running"));
}

TEST_F(JobWindow, NobodyElseOpensTheJobThatItShows) {
    ktl::job_place made = make_job();
    // Tries to take the lock and gives it back at the end of the expression, so asking does not
    // block the window.
    auto is_free = [&] { return img_list_lock(made.capture_path)->error != LOCK_ERR_LOCKED; };
    {
        // Held for this block only. The same job has to load once the lock is gone.
        auto colleague = img_list_lock(made.capture_path);
        auto said = answer_when_shown("TvkMsg", "Ok");
        work(made.job_file, [](GtkWidget *window) { EXPECT_FALSE(can(window, "Open")); });
        EXPECT_FALSE(loaded);
        EXPECT_THAT(*said, HasSubstr("open in another program"));
    }
    work(made.job_file, [&](GtkWidget *window) {
        EXPECT_FALSE(is_free());
        when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
            EXPECT_TRUE(is_free()); // it may delete that job
            close_window(browser);
        });
        click(window, "Browse and load job file/s");
        // The browser was closed without a choice, so the window goes on with its job and must
        // have locked it again.
        EXPECT_FALSE(is_free());
    });
    EXPECT_TRUE(is_free());
}

TEST_F(JobWindow, ASaveDoesNotMakeALostCaptureFolderAnew) {
    ktl::job_place made = make_job();
    int response = work(made.job_file, [&](GtkWidget *window) {
        // Done while the window is open, after the job was loaded without trouble.
        fs::remove_all(made.capture_path); // or its disk went off
        click(window, "Open");
    });
    // The failed save leaves the window open, and it is work() that cancels it. Just one message
    // may appear.
    EXPECT_EQ(response, JOB_EXIT_CANCEL);
    EXPECT_THAT(messages, ElementsAre(HasSubstr(made.capture_path + " does")));
    EXPECT_FALSE(fs::exists(made.capture_path));
}

TEST_F(JobWindow, AFailedSaveKeepsTheWindowAndTheOldDefinition) {
    ktl::job_place old = make_job();
    auto before = contents(definition_of(old));
    // A plain file takes the place where the save wants to make a folder, which makes the save
    // fail before the old definition is replaced.
    std::ofstream(old.capture_path + "/job/.book.new"); // where the new one is put together
    int response = work(old.job_file, [&](GtkWidget *window) {
        type(name_field(window), "renamed");
        click(window, "Open");
    });
    EXPECT_EQ(response, JOB_EXIT_CANCEL);
    EXPECT_THAT(messages, ElementsAre("ERROR: copy job templates to capture dir"));
    // The new name must not have reached any file, as a definition that is half old and half new
    // would be worse than a failed save.
    EXPECT_EQ(contents(definition_of(old)), before);
}

TEST_F(JobWindow, TakesOverWhatWasConfirmed) {
    int response = work(nullptr, [&](GtkWidget *window) {
        turn_to("properties");
        // Switches all properties on, among them the one that asks for the job name before a job
        // is made.
        for (GtkWidget *check : widgets(find(window, "properties"), GTK_TYPE_CHECK_BUTTON))
            gtk_button_clicked(GTK_BUTTON(check));
        // Cancel in this dialog returns to the window with nothing created, so Create can be
        // pressed again.
        answer_when_shown("TvkJobName", "Cancel");
        click(window, "Create");
        EXPECT_THAT(names_in(capture_root), IsEmpty());
        when_shown("TvkJobName", [](GtkWidget *dialog) {
            // The values typed here take the place of those on the pages, both for the name and
            // for the start of the numbering.
            type(entries(dialog)[0], "confirmed");
            type_into(dialog, "numbering-start", "9");
            click(dialog, "Ok");
        });
        click(window, "Create");
    });
    ASSERT_EQ(response, JOB_EXIT_CREATE);
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobName"), "confirmed");
    EXPECT_EQ(number_in(definition_of(job), "job-index", "numbering_offset"), 9);
    EXPECT_EQ(number_in(definition_of(job), "job-properties", "JobProperties.ConfirmJobName"), 1);
}

TEST_F(JobWindow, SavesATemplateAndLeavesItsJobAlone) {
    ktl::job_place made = create_job();
    // The file with the id, the name and the template of the job. It must be the same after the
    // template was saved and the job opened.
    std::string identity = contents(definition_of(made))["job"];
    work(made.job_file, [&](GtkWidget *window) {
        when_shown("TvkFileNameSelect", [](GtkWidget *dialog) {
            type_into(dialog, "name", "atlas");
            click(dialog, "Save");
        });
        click(window, "Save as templ.");
        click(window, "Open");
    });
    EXPECT_EQ(contents(definition_of(made))["job"], identity);
    std::string atlas = ktl::job_template_path("atlas").value();
    EXPECT_EQ(text_in(atlas, "job", "Job.JobTemplateId"), "atlas");
    // The page values in the template go under its own name, not under that of the template that
    // the job came from.
    EXPECT_THAT(contents(atlas)["page-index"], HasSubstr("atlas"));

    work(nullptr, [&](GtkWidget *window) {
        when_shown("TvkJobTemplBrowser", [](GtkWidget *browser) {
            select_row(browser, "atlas");
            click(browser, "Select");
        });
        click(window, "Change");
        click(window, "Create");
    });
    // The new job takes its folder name from the chosen template, and the choice is remembered for
    // the next new job.
    EXPECT_EQ(definition_of(job), job.capture_path + "/job/atlas");
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "TvkJob.JobTemplateId", ""), "atlas");
}

TEST_F(JobWindow, WhatWasSavedAsATemplateIsNotAskedAbout) {
    for (const bool is_new : {true, false}) {
        // For a new window the path is empty. The job made for the other round is a temporary, but
        // its path lasts until work() has returned.
        work(is_new ? "" : make_job().job_file, [&](GtkWidget *window) {
            type(name_field(window), "faust");
            when_shown("TvkFileNameSelect", [&](GtkWidget *dialog) {
                // Different names, so the second round does not meet the template of the first and
                // its question about overwriting.
                type_into(dialog, "name", is_new ? "atlas" : "maps");
                click(dialog, "Save");
            });
            click(window, "Save as templ.");
            if (!is_new) // the job itself would lose its new name
                answer_when_shown("TvkYesNo", "Yes");
            click(window, "Cancel");
        });
    }
}

TEST_F(JobWindow, WhoWouldReplaceAColleaguesNewerTemplateIsTold) {
    const std::string atlas = KTL_ENV->path_job_templates + "/atlas";
    // Copies the files of the template but no subfolders, as fs::copy does without further
    // options.
    fs::copy(KTL_ENV->path_job_templates + "/book", atlas);
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "atlas");
    work(nullptr, [&](GtkWidget *window) {
        // Changes the template after the window has read it, which is how a change by somebody
        // else is noticed.
        write_file(atlas + "/finalize-script", "by a colleague");
        for (const char *question : {"Somebody else", "File exist"}) { // the second time it is his own
            when_shown("TvkFileNameSelect", [=](GtkWidget *dialog) {
                type_into(dialog, "name", "atlas");
                // Set up from within the file dialog, since Save brings up this question while
                // that dialog is still open.
                when_shown("TvkAsk", [=](GtkWidget *asked) {
                    EXPECT_THAT(visible_texts(asked), HasSubstr(question));
                    click(asked, "Overwrite");
                });
                click(dialog, "Save");
            });
            click(window, "Save as templ.");
        }
        click(window, "Cancel");
    });
}

TEST_F(JobWindow, ATemplateTakesNoNumberFromTheJobsThatItIsFor) {
    work(create_job().job_file, [&](GtkWidget *window) {
        // The job counter is added to an existing job, from which the template is then saved.
        add_variable(window, "job_index", "serial", INDEX_ELEMENT_JOB_COUNTER);
        when_shown("TvkFileNameSelect", [](GtkWidget *dialog) {
            type_into(dialog, "name", "atlas");
            click(dialog, "Save");
        });
        click(window, "Save as templ.");
        click(window, "Open");
    });
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "atlas");
    // The first job made from the template gets 0 and the next one 1. Saving the template must not
    // have used up a number.
    for (int serial : {0, 1}) {
        work(nullptr, [&](GtkWidget *window) { click(window, "Create"); });
        EXPECT_EQ(number_in(definition_of(job), "job-index", "serial"), serial);
    }
}

TEST_F(JobWindow, ATemplateKeepsItsPageValuesWhateverItsName) {
    work(nullptr, [&](GtkWidget *window) {
        add_variable(window, "page_index", "chapter");
        turn_to("job");
        type(entries(find(window, "job"))[3], "preface");
        when_shown("TvkFileNameSelect", [](GtkWidget *dialog) {
            type_into(dialog, "name", "job"); // every job has a file of that name beside its definition
            // The name job is refused because the definition folder of a new job would collide
            // with that file.
            EXPECT_FALSE(can(dialog, "Save"));
            // A name with a space and a dot is allowed, and the page values must be found under it
            // again.
            type_into(dialog, "name", "Vol. 1");
            click(dialog, "Save");
        });
        click(window, "Save as templ.");
    });
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "Vol. 1");
    work(nullptr, [&](GtkWidget *window) {
        EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(entries(find(window, "job"))[3])), "preface");
        answer_when_shown("TvkJobTemplBrowser", "Cancel"); // asks nothing
        click(window, "Change");
    });
}

TEST_F(JobWindow, WhoseTemplateAColleagueHasRemovedIsToldAndGetsTheDefaultOne) {
    // There is no template of this name, as if it had been removed since it was last used.
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "atlas");
    const auto told = answer_when_shown("TvkMsg", "Ok");
    create_job();
    EXPECT_THAT(*told, HasSubstr("\"atlas\" is no longer there"));
    // The fallback is default and not book, which the fixture had set before.
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobTemplateId"), "default");
    create_job(); // and not again
}

TEST_F(JobWindow, AJobFromACopiedTemplateStaysWithTheNameThatItsPagesUse) {
    // The copied files still name book as their template, while the folder is called maps.
    fs::copy(KTL_ENV->path_job_templates + "/book", KTL_ENV->path_job_templates + "/maps");
    ktl::job_place made = make_job("maps");
    EXPECT_EQ(work(made.job_file, [](GtkWidget *window) { click(window, "Open"); }), JOB_EXIT_SELECT);
    // The save keeps the folder of the definition as it is and does not rename it after the
    // template named inside.
    EXPECT_EQ(definition_of(made), made.capture_path + "/job/maps");
}

TEST_F(JobWindow, TemplatesThatLackSomethingStillGiveAJob) {
    // Opening the stream empties the file, so the template no longer says its own name. The job
    // then gets it from the folder.
    std::ofstream(KTL_ENV->path_job_templates + "/book/job") << "version=0\n";
    EXPECT_EQ(fs::path(definition_of(create_job())).filename(), "book");
    // Not even the default template is left, yet a job can be made with the name that was typed.
    fs::remove_all(KTL_ENV->path_job_templates);
    answer_when_shown("TvkMsg", "Ok"); // that the one in use is gone
    work(nullptr, [&](GtkWidget *window) {
        type(name_field(window), "bare");
        click(window, "Create");
    });
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobName"), "bare");
}

TEST_F(JobWindow, AJobWithoutValuesAndHotkeysIsCompleted) {
    ktl::job_place bare = make_job();
    // Both files are taken away after the job was made, as if its definition had never had them.
    for (const char *file : {"job-index", "ktl-hotkeys"})
        fs::remove(gen_path({definition_of(bare), file}));
    // Gives the job file a name while the job index is missing. The save must fill the variable
    // job_name from it.
    ASSERT_EQ(tvk_job_update_job_file(definition_of(bare), nullptr, "atlas", nullptr), 0);
    EXPECT_EQ(work(bare.job_file, [](GtkWidget *window) { click(window, "Open"); }), JOB_EXIT_SELECT);
    EXPECT_EQ(text_in(definition_of(bare), "job-index", "job_name"), "atlas");
    EXPECT_TRUE(fs::exists(definition_of(bare) + "/ktl-hotkeys"));
}

TEST_F(JobWindow, RepairsAFaultyOrderOfPages) {
    // Gives the finalize page the place 0, which cannot hold together with the places of the other
    // pages.
    ktl_env_cfg_set_int(nullptr, "TvkJob.JobPageFinalize", 0);
    work(nullptr, [](GtkWidget *) {});
    // Opening the window is enough to store a proper order. The default of -1 would show a setting
    // that is missing.
    EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "TvkJob.JobPageFinalize", -1), 10);
    EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "TvkJob.JobPageCaptureDirectory", -1), 2);
}

TEST_F(JobWindow, BrowsesExportsAndImports) {
    global_prop.tvk_mode = 0x80;
    ktl::job_place original = make_job();
    std::ofstream(original.capture_path + "/page") << "pixels";
    std::string stick = KTL_ENV->home + "/stick";
    fs::create_directory(stick);
    work(nullptr, [&](GtkWidget *window) {
        when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
            // Edit in the browser loads the job into the window, and this is the job that is
            // exported next.
            select_row(browser, original.job_id);
            click(browser, "Edit");
        });
        click(window, "Browse");
        choose_when_asked(stick);
        click(window, "Export job");
        // The export puts the job into a folder named after the workstation, so that is where the
        // import has to look. The second answer is the folder that the copy goes to.
        choose_when_asked(
            gen_path({gen_path({stick, ktl_env_get(nullptr, "WORKSTATION_ID")}), original.job_id}));
        choose_when_asked(capture_root);
        auto said = answer_when_shown("TvkMsg", "Ok");
        click(window, "Import job");
        EXPECT_THAT(*said, HasSubstr("finalize path " + out + "/book does not exist here"));
    });
    // The original is still there, so the copy needs an id of its own, in its path as well as in
    // its definition.
    EXPECT_NE(job.job_id, original.job_id);
    EXPECT_EQ(tvk_read_file_to_mem(job.capture_path + "/page"), "pixels");
    EXPECT_EQ(text_in(definition_of(job), "job", "Job.JobId"), job.job_id);
}

TEST_F(JobWindow, AJobThatComesBackIsNotTakenForTheFinalizedOneThatLeft) {
    global_prop.tvk_mode = 0x80;
    fs::create_directory(out);
    ktl::job_place original = make_job();
    // Marks the job as finalized before it leaves. The marker stays behind when its folder is
    // moved and its job file deleted.
    std::ofstream(finalize_marker_path(original.job_id, finalize_marker::ready));
    std::string stick = KTL_ENV->home + "/stick";
    fs::rename(capture_root, stick);
    fs::remove(original.job_file);
    work(nullptr, [&](GtkWidget *window) {
        // The job is taken in where it lies: the second answer is the folder that already contains
        // it.
        choose_when_asked(gen_path({stick, original.job_id}));
        choose_when_asked(stick);
        click(window, "Import job");
    });
    // No job here uses the id any more, so it is kept. That makes the old marker apply to it
    // again, and the status must become modified instead of ready.
    EXPECT_EQ(job.job_id, original.job_id);
    EXPECT_EQ(finalize_get_status(job.job_id), FINALIZE_MODIFIED);
}

} // namespace
