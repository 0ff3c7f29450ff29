/*
 * Drives the commands that create, open, edit, finalize and delete jobs through signals, real keys
 * and key scripts, and checks the open job, its pages and its finalize status afterwards. The
 * tests share one fixture with a workstation whose first job is already open. Dialogs often come
 * up while a signal is still being sent, so a test sets its answers before it sends the signal,
 * and nested dialogs get theirs inside the handler of the outer one. Other users are imitated by
 * locks, marker files and removed job files. Scripts and keys run on after they are started, so
 * those tests wait for them to end before they look.
 */
#include "base/core/format.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "common/last_job.h"
#include "common/modes.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "img-list/page_info.h"
#include "job/job_files.h"
#include "test-gui/list_rows.h"
#include "test-ktl/workstation.h"

#include <filesystem>
#include <fstream>

using namespace ktl::test;

namespace {

class JobCommands : public gui_test {
protected:
    // The three members build on each other and must keep this order: the station is made first, m
    // refers into it, and first is read through m.
    std::optional<workstation> station{std::in_place, KTL_ENV->home + "/scans"};
    decltype(TvkKtl::m) &m = station->ktl->m;
    // A copy, because m.job_file changes or becomes empty as soon as a test opens, creates or
    // closes a job.
    std::string first = m.job_file.value();

    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }
};

TEST_F(JobCommands, ANewJobTakesThePlaceOfTheOpenOneUnlessCancelled) {
    station->scan(1);
    // A cancelled form must leave both the open job and its page as they were.
    answer_when_shown("TvkJob", "Cancel");
    ktl_script_signal_send("signal-ktl-job-create");
    EXPECT_EQ(m.job_file, first);
    EXPECT_EQ(station->pages(), "1");

    when_shown("TvkJob", [](GtkWidget *window) { real_click(find(window, "Create")); });
    ktl_script_signal_send("signal-ktl-job-create");
    EXPECT_NE(m.job_file, first);
    station->scan(2);
    EXPECT_EQ(station->pages(), "2");

    // The first job is chosen from the list with "Edit" and then opened as "Viewer", so the path,
    // the mode and the page must all be those of the chosen job. This browser is for choosing, so
    // it has no "Delete".
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        EXPECT_FALSE(find(browser, "Delete"));
        select_row(browser, ktl_job_split_job_id(first).value());
        answer_when_shown("TvkJob", "Viewer");
        click(browser, "Edit");
    });
    ktl_script_signal_send("signal-ktl-job-select", "open=1&edit=1");
    EXPECT_EQ(m.job_file, first);
    EXPECT_EQ(m.mode, KTL_MODE_VIEWER);
    EXPECT_EQ(station->pages(), "1");
}

TEST_F(JobCommands, TheLastJobIsThatOfWhoeverIsLoggedIn) {
    std::map<std::string, std::string> jobs;
    // The slash in the last name would split a path, so it shows that any name can be kept apart
    // from the others. The user is set before the job is made, because the job is remembered for
    // whoever is logged in then.
    for (const char *user : {"anna", "bert", "a/b"}) {
        modes_set_user(user);
        jobs[user] = station->new_job();
    }
    for (const auto &[user, job] : jobs)
        for (const char *signal : {"signal-ktl-job-load-last", "signal-ktl-job-load-last-quick"}) {
            modes_set_user(user);
            // Closing first makes sure that the job found open afterwards was opened by the signal
            // and is not left over from the round before.
            tvk_ktl_close_job(station->ktl.get());
            EXPECT_EQ(ktl_script_signal_send(signal), 0);
            EXPECT_EQ(m.job_file, job) << user << ' ' << signal;
        }
    // Nobody has opened a job under this name, so there is no last one and the browser comes up
    // instead.
    modes_set_user("nobody yet");
    bool has_chosen = false;
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        has_chosen = true;
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-load-last");
    EXPECT_TRUE(has_chosen);
}

TEST_F(JobCommands, OpenLastLeadsBackToTheOwnJobAfterARefusedOne) {
    const std::string own = station->new_job();
    {
        // The lock plays the colleague's program. It is held to the end of this block, so opening
        // is refused inside it and the job is free again when the keys are pressed below.
        const auto colleague = img_list_lock(ktl::job_capture_path(first));
        std::shared_ptr<std::string> said;
        when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
            select_row(browser, ktl_job_split_job_id(first).value());
            said = answer_when_shown("TvkMsg", "Ok");
            click(browser, "Open");
        });
        ktl_script_signal_send("signal-ktl-job-select");
        EXPECT_TRUE(wait_until([&] { return said->find("open in another program") != said->npos; }));
        // The own job was closed for the choice and the refused one did not open, so none is left.
        EXPECT_FALSE(m.job_aktive);
    }
    settle();
    xdotool(pointer_to(m.status, 5, 5));
    xdotool({"key", "ctrl+l"});
    ASSERT_TRUE(wait_until([&] { return m.job_aktive; }));
    // The refused job must not have been remembered as the last one.
    EXPECT_EQ(m.job_file, own);
}

TEST_F(JobCommands, ANameThatNoFileCanHaveIsToldUntilItIsMended) {
    // The template's image names normally use the job's name. Here they take the typed user name
    // instead, and the new job has to be made after the change to get them.
    const std::string file = KTL_ENV->path_job_templates + "/book/image-names", usual = "%s(job_name)-%04d";
    std::string names = read_file(file);
    write_file(file, names.replace(names.find(usual), usual.size(), "%s(user_name)-%04d"));
    station->new_job();
    station->scan(1);
    auto type_name = [&](const char *text) {
        type_into(m.img_mng, "user_name", text);
        ktl_script_signal_send("signal-img-mng-mark-all-images"); // stores it
    };
    // The double quote is what cannot stand in a file name. The message shows the whole name with
    // the page number, 0001 for the first page.
    type_name("5\" map");
    EXPECT_TRUE(station->is_told("cannot stand in a file name: 5\" map-0001.jpg"));
    type_name("5 inch map");
    EXPECT_TRUE(station->is_told("Ready"));
}

TEST_F(JobCommands, AKeyThatChangesTheJobGoesOnOnlyInTheRightOne) {
    // Each with a scan behind it, begun with `first` open, which holds sheet 1.
    const struct {
        const char *signal;
        const char *answer; // in the window that it opens
        const char *pages;  // of the job that is open then
        bool in_first;
    } cases[] = {{"signal-ktl-job-create-with-template\\\" \\\"template=book&debug=1", nullptr, "2", false},
                 {"signal-ktl-job-create", "Create", "2", false},
                 {"signal-ktl-job-create", "Cancel", "1", true},
                 {"signal-ktl-job-load-last", nullptr, "1 2", true}};
    for (const auto &each : cases) {
        SCOPED_TRACE(each.signal + std::string(each.answer ? each.answer : ""));
        // Every round starts with a fresh job holding sheet 1, and sheet 2 is laid on for the scan
        // at the end of the key. So "2" means a scan into another job, "1 2" one into the same job
        // and "1" that the key ended before the scan.
        first = station->new_job();
        station->scan(1);
        station->lay_on(2);
        const std::string file = KTL_ENV->home + "/keys";
        // The key has two steps, the signal of the case and then a scan. In the first case the
        // inserted text closes the quotes after the signal's name and opens new ones, so that
        // template=book&debug=1 becomes its message.
        write_file(file, ktl::format("version 1 app app_ktl hotkey \"\" 0xffc5 0x0 \"signal \\\"%s\\\";\" "
                                     "\"signal \\\"signal-ktl-single-scan\\\";\"",
                                     each.signal));
        ASSERT_EQ(hotkey_read_file(*m.hotkey, file, true), 0);
        if (each.answer)
            answer_when_shown("TvkJob", each.answer);
        hotkey_execute(*m.hotkey, *m.hotkey->list_key.at(0));
        ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        ASSERT_TRUE(station->wait_for_scan_end());
        EXPECT_EQ(station->pages(), each.pages);
        // With "Cancel" and with the last job, which is the one just made, the open job stays
        // first. The other two cases leave it for a new one.
        EXPECT_EQ(m.job_file == first, each.in_first);
    }
}

TEST_F(JobCommands, AFileOfSignalsEndsAtTheStepThatFails) {
    station->scan(1);
    const std::string file = KTL_ENV->home + "/signals", page = "signal-ktl-single-scan\n";
    // Plays a file of signals to its end. The file may be through while its last scan is still
    // running, so the wait also asks for the flags to be clear.
    auto play = [&](const std::string &text) {
        write_file(file, text);
        ASSERT_EQ(ktl_script_signal_file_test(file), 0);
        ASSERT_TRUE(wait_until([] { return !ktl_script_signal_file_test_active() && !global_flags.flags; }));
    };
    answer_when_shown("TvkMsg", "Ok");
    // The template does not exist, so no other job opens and the scan in the next line must not go
    // into the old one.
    play("signal-ktl-job-create-with-template template=missing&debug=1\n" + page);
    EXPECT_EQ(station->pages(), "1");
    EXPECT_TRUE(find(m.status, "The steps end here: no other job is open"));
    // Two good steps both run. Sheet 1 is still on the scanner, so it is added twice.
    play(page + page);
    EXPECT_EQ(station->pages(), "1 1 1");

    // Without this picture the scan fails, and the placeholder of the following step must not be
    // added either.
    std::filesystem::remove(station->scanner.folder() / "image.jpg");
    answer_when_shown("TvkMsg", "Ok");
    play(page + "signal-img-mng-append-placeholder\n");
    EXPECT_EQ(station->pages(), "1 1 1");
}

TEST_F(JobCommands, ABatchHasTheImageDelayOfItsJobAndOneNameForOnePage) {
    // The first scan runs with a delay of 1. If the batch kept what the scan left in the engine,
    // the check below would find 1 and not the job's 0.
    m.image_pause = 1;
    station->scan(1);
    m.image_pause = 0;
    // With copying on, a typed name would pass on to further pages. The batch begins in replace
    // mode on page 1, which keeps "Plate 7", while every page after it must have an empty name.
    tvk_img_mng_set_user_name_copy(m.img_mng, true);
    type_into(m.img_mng, "user_name", "Plate 7");
    ktl_script_signal_send("signal-img-mng-set-replace-mode", "on");
    station->lay_on(2);
    station->start_batch(2);
    EXPECT_EQ(m.scanner->engine()->image_wait, 0);
    ktl_script_signal_send("signal-batch-stop");
    ASSERT_TRUE(station->wait_for_scan_end());
    const auto &store = *ktl::img_mng::manager(m.img_mng).m.store;
    // Places count from 1.
    for (int place = 1; place <= station->page_count(); place++)
        EXPECT_EQ(page_info_get(store.file(place, IMG_DATA_INFO), "user_name"), place == 1 ? "Plate 7" : "");
}

TEST_F(JobCommands, AHotkeyTypedInTheJobWindowIsAskedAboutAtCancel) {
    std::shared_ptr<std::string> question;
    when_shown("TvkJob", [&](GtkWidget *window) {
        ktl_script_signal_send("signal-job-show-view-page", "tab=hotkeys");
        settle();
        real_click(find(window, "key"));
        xdotool({"key", "F9"});
        // The form can only ask about the hotkey once the key has arrived in the field, so
        // "Cancel" waits for it.
        ASSERT_TRUE(
            wait_until([&] { return cstr(gtk_entry_get_text(GTK_ENTRY(find(window, "key")))) == "F9"; }));
        question = answer_when_shown("TvkYesNo", "Yes");
        click(window, "Cancel");
    });
    ktl_script_signal_send("signal-ktl-job-edit");
    // The pointer is set only in the handler, so it being there proves that the window came up.
    ASSERT_TRUE(question);
    EXPECT_NE(question->find("Discard changes"), std::string::npos);
}

TEST_F(JobCommands, StopEndsAKeyWhoseOwnDialogIsOpen) {
    station->lay_on(1);
    // The stop comes while the script waits in its first step. The operator can still finish the
    // form, and "Create" does make the job, but the scan of the second step is dropped.
    when_shown("TvkJob", [](GtkWidget *window) {
        ktl_script_signal_send("signal-stop");
        real_click(find(window, "Create"));
    });
    signal_hotkey_execute_str("signal \"signal-ktl-job-create\"; signal \"signal-ktl-single-scan\";");
    // The new job must be fully open before the script is looked at. Settling after that gives a
    // scan that should not happen the time to show itself.
    ASSERT_TRUE(wait_until([&] { return m.job_file && m.job_file != first && !m.job_changing; }));
    settle();
    EXPECT_FALSE(signal_hotkey_running());
    EXPECT_EQ(station->pages(), "");
}

TEST_F(JobCommands, WorkOnPagesIsFinishedBeforeTheJobCloses) {
    station->scan(1);
    ASSERT_EQ(ktl_script_signal_send("signal-img-mng-duplicate-image"), 0);
    // The job is opened again straight after the signal, with no wait for the duplicate. Both
    // pages must be there, so the work has to be finished before the job closes.
    ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), first, KTL_MODE_VIEWER), 0);
    EXPECT_EQ(station->pages(), "1 1");
}

// As when the session ends.
TEST_F(JobCommands, AnExitWithoutQuestionsFinishesThePageAndKeepsItsTypedName) {
    station->scan(1);
    // Kept before the exit, since the pages are read back from the disk when the job is no longer
    // open.
    const std::string capture = m.job_capture_path.value();
    ASSERT_EQ(ktl_script_signal_send("signal-img-mng-cmd", "rotate=90"), 0);
    type_into(m.img_mng, "user_name", "title page");
    ktl_script_signal_send("signal-exit");
    // The exit has ended the main loops. They are opened again for what follows in this process.
    ktl::reopen_main_loops();
    const auto pages = img_store::open(capture);
    ASSERT_TRUE(pages && pages->has(1));
    // Neither the rotation nor the name was waited for or stored by the test. Version 1 shows that
    // the rotation was finished, and the name that the field was stored on the way out.
    EXPECT_EQ(pages->entry(1).image_version, 1);
    EXPECT_EQ(page_info_get(pages->file(1, IMG_DATA_INFO), "user_name"), "title page");
}

TEST_F(JobCommands, AJobThatWentToTheQueueStaysClosed) {
    station->scan(1);
    when_shown("TvkJob", [](GtkWidget *window) {
        EXPECT_TRUE(gtk_widget_get_mapped(find(window, "image-path")));
        // The edit window would normally give the job back when it closes. This job is in the
        // queue by then, so none may be open afterwards.
        click(window, "Start finalize job");
    });
    ktl_script_signal_send("signal-ktl-job-edit", "image_names");
    EXPECT_TRUE(finalize_active(ktl_job_split_job_id(first)));
    EXPECT_EQ(m.job_file, std::nullopt);

    std::string second = station->new_job();
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        click(browser, "Show all");
        select_row(browser, ktl_job_split_job_id(second).value());
        // The answer is set before "Delete", which asks for confirmation. The deleted job is the
        // open one, so closing the browser has nothing to return to.
        answer_when_shown("TvkYesNo", "Yes");
        click(browser, "Delete");
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-browser-delete");
    EXPECT_EQ(m.job_file, std::nullopt);
}

TEST_F(JobCommands, WhatAColleagueHasDoneWithTheJobIsSaid) {
    const std::string id = ktl_job_split_job_id(first).value();
    const std::string ticket = finalize_marker_path(id, finalize_marker::ticket);
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        // The ticket appears while the browser is open, as if another computer had started to
        // finalize the job. Closing the browser would reopen the job, and that is when it must be
        // noticed.
        std::ofstream(ticket).put(' ');
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-select");
    EXPECT_FALSE(m.job_aktive);
    EXPECT_TRUE(station->is_told("The job is being finalized"));

    // Makes the first job the last opened one again, so that the edit command is about this job
    // and has to refuse it with 1.
    ktl::set_last_job(ktl::last_opened, first);
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-job-edit"), 1); // and no form for a new one
    EXPECT_TRUE(station->is_told("The job is being finalized"));

    std::filesystem::remove(ticket);
    {
        // The same command with another obstacle: the ticket is gone, but the pages are locked
        // until the end of this block.
        const auto colleague = img_list_lock(ktl::job_capture_path(first));
        const auto said = answer_when_shown("TvkMsg", "Ok");
        ktl_script_signal_send("signal-ktl-job-edit");
        EXPECT_NE(said->find("open in another program"), std::string::npos);
    }
    ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), first, KTL_MODE_SCAN), 0);
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        // The job is open again, and its file vanishes while the browser is up. Returning to it
        // then has to say so.
        std::filesystem::remove(first);
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-select");
    EXPECT_TRUE(station->is_told("The job has been deleted"));
}

// From a computer that sees neither its pages nor their lock.
TEST_F(JobCommands, AnOpenJobThatAColleagueTakesOffTheListIsBackWhenItIsFinalized) {
    // Read while the job file is there. The same answer after finalizing shows that the file is
    // back and still leads to the same pages.
    const std::optional<std::string> capture = ktl::job_capture_path(first);
    // The file goes away once before a direct finalize and once while the edit window is open,
    // because the two ways must both restore it.
    for (bool is_edited : {false, true}) {
        if (is_edited) {
            when_shown("TvkJob", [&](GtkWidget *window) {
                std::filesystem::remove(first);
                click(window, "Start finalize job");
            });
            ktl_script_signal_send("signal-ktl-job-edit");
        } else {
            std::filesystem::remove(first);
            ktl_script_signal_send("signal-ktl-finalize");
        }
        const std::string id = ktl_job_split_job_id(first).value();
        EXPECT_TRUE(finalize_active(id)) << is_edited;
        EXPECT_EQ(ktl::job_capture_path(first), capture);
        // Takes the job out of the queue again, so that it can be opened and the second round
        // starts like the first.
        finalize_marker_remove(id, {finalize_marker::ticket, finalize_marker::job});
        ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), first, KTL_MODE_SCAN), 0);
    }
}

TEST_F(JobCommands, HotkeysThatAreNotSavedKeepTheJobOpen) {
    station->scan(1);
    const std::string name = gtk_widget_get_name(station->window) + std::string(".TvkKtlHotkey");
    for (const char *signal : {"signal-ktl-finalize", "signal-ktl-job-select", "signal-ktl-job-edit",
                               "signal-ktl-job-create-quick"}) {
        // The editor should survive each "No", so it is opened in the first round and made anew
        // only if a signal has closed it. The script handed to it counts as a change that is not
        // saved.
        if (!m.hotkeyWin) {
            when_shown(name, [](GtkWidget *) {});
            ktl_script_signal_send("signal-ktl-edit-hotkey", "ctrl scan single;");
            settle();
        }
        // All four signals would close the job, and with it the editor. "No" to the question must
        // stop them before either is touched.
        const auto question = answer_when_shown("TvkYesNo", "No");
        ktl_script_signal_send(signal);
        EXPECT_NE(question->find("Discard changes"), std::string::npos) << signal;
        EXPECT_TRUE(m.hotkeyWin) << signal;
        EXPECT_EQ(m.job_file, first) << signal;
    }
    // With "Yes" the same signal goes through: the change is thrown away, the editor closes and
    // the job is in the queue.
    answer_when_shown("TvkYesNo", "Yes");
    ktl_script_signal_send("signal-ktl-finalize");
    EXPECT_FALSE(m.hotkeyWin);
    EXPECT_TRUE(finalize_active(ktl_job_split_job_id(first)));
}

TEST_F(JobCommands, AFinalizedJobThatCanTakePagesAgainCountsAsModified) {
    const std::string id = ktl_job_split_job_id(first).value();
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        // An empty marker says that the job was finalized meanwhile. When the browser closes, the
        // job comes back in a mode that can add pages, and therefore its status turns to modified.
        std::ofstream(finalize_marker_path(id, finalize_marker::ready)); // while the browser is open
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-select");
    EXPECT_EQ(m.job_file, first);
    EXPECT_EQ(finalize_get_status(id), FINALIZE_MODIFIED);
}

TEST_F(JobCommands, InTheViewerOnlyAChangeMakesAFinalizedJobModified) {
    station->scan(1);
    station->scan(2);
    ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), first, KTL_MODE_VIEWER), 0);
    const std::string id = ktl_job_split_job_id(first).value();
    // Marks the job as finalized after it was opened in the viewer, where opening or looking alone
    // must not change the status.
    std::ofstream(finalize_marker_path(id, finalize_marker::ready));
    // Returns the signal as a step to be run later, so that the table can hold it beside the
    // status expected after it.
    auto send = [](const char *signal, cstr msg = nullptr) {
        return [signal, msg] { ktl_script_signal_send(signal, msg); };
    };
    const std::pair<int, std::function<void()>> steps[] = {
        {FINALIZE_READY, [&] { station->pages(); }}, // looks at each
        {FINALIZE_READY, send("signal-img-mng-mark-all-images")},
        {FINALIZE_MODIFIED, send("signal-img-mng-duplicate-image")},
        {FINALIZE_MODIFIED, send("signal-img-mng-cmd", "rotate=90")},
        {FINALIZE_MODIFIED, send("signal-ktl-virtual-rescan-undo")},
        {FINALIZE_MODIFIED,
         [&] {
             answer_when_shown("TvkYesNo", "Yes");
             ktl_script_signal_send("signal-img-mng-delete-image");
         }},
        {FINALIZE_MODIFIED, send("signal-img-mng-insert-deleted")},
        {FINALIZE_MODIFIED, [&] {
             type_into(m.img_mng, "user_name", "title page"); // stored when the job closes
             tvk_ktl_close_job(station->ktl.get());
         }}};
    for (int number = 0; const auto &[status, step] : steps) {
        step();
        // Work on images may go on after the signal returns, and the status is right only when it
        // is done.
        tvk_img_mng_finish_work(m.img_mng);
        EXPECT_EQ(finalize_get_status(id), status) << "step " << number;
        number++;
        // Puts the job back to ready, so that the next step has to cause the change itself and
        // cannot pass on the mark of the one before.
        if (status == FINALIZE_MODIFIED)
            finalize_marker_move(id, finalize_marker::modified, finalize_marker::ready);
    }
}

TEST_F(JobCommands, TheOpenJobBecomesATemplateWithItsSettings) {
    when_shown("TvkFileNameSelect", [](GtkWidget *dialog) {
        type_into(dialog, "name", "atlas");
        click(dialog, "Save");
    });
    ktl_script_signal_send("signal-ktl-job-create-template");
    // The new template has to carry the settings of the open job. An empty string would mean that
    // the entry is missing.
    EXPECT_NE(
        ktl_cfg_get_str_from_file(ktl::job_template_path("atlas"), "settings", "Ktl.SettingsDefault", ""),
        "");
    // A job made from it then takes its files from the folder "atlas", which shows that the
    // template can be used and not only stored.
    ktl_script_signal_send("signal-ktl-job-create-with-template", "template=atlas&debug=1");
    EXPECT_EQ(tvk_split_file_part(m.job_files_path), "atlas");
}

TEST_F(JobCommands, EscapeEndsAKeyWhoseOwnDialogItReaches) {
    const auto escape = [](GtkWidget *window) {
        // The pointer is put into the window first, so that Escape goes to this one and not to the
        // main window.
        xdotool(pointer_to(window, 5, 5));
        xdotool({"key", "Escape"});
        settle();
    };
    station->scan(1);
    station->lay_on(2);
    // Escape reaches the dialog that the key itself has opened. The question is still answered,
    // but the key is over: page 1 stays, and sheet 2 is not scanned although it lies ready.
    when_shown("TvkYesNo", [&](GtkWidget *question) {
        escape(question);
        click(question, "No");
    });
    signal_hotkey_execute_str("signal \"signal-img-mng-delete-image\"; signal \"signal-ktl-single-scan\";");
    ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
    settle();
    EXPECT_EQ(station->pages(), "1");

    // Here it only closes what the operator opened from that dialog.
    when_shown("TvkJob", [&](GtkWidget *window) {
        // This browser is opened by a click in the form and not by the key. Escape closes just the
        // browser, so "Create" still works and the key goes on to scan sheet 2 into the new job.
        when_shown("TvkJobTemplBrowser", escape);
        click(window, "Change");
        click(window, "Create");
    });
    signal_hotkey_execute_str("signal \"signal-ktl-job-create\"; signal \"signal-ktl-single-scan\";");
    ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
    ASSERT_TRUE(station->wait_for_scan_end());
    EXPECT_NE(m.job_file, first);
    EXPECT_EQ(station->pages(), "2");
}

} // namespace
