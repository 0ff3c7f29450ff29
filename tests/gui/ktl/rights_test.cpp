// What an operator cannot do, whichever way the command comes.
#include "test-ktl/workstation.h"

#include "finalize/ticket.h"
#include "gui/img-mng/img_mng.h"
#include "gui/jobs/job_window.h"
#include "gui/queue/request.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_record.h"
#include "gui/toolkit/main_thread.h"
#include "gui/users/user_file.h"
#include "job/job_files.h"
#include "test-gui/gui_test.h"
#include "test-gui/list_rows.h"

#include <filesystem>
#include <gdk/gdkkeysyms.h>
#include <gmock/gmock.h>

using namespace ktl::test;

namespace {

// Logs an operator in with chosen rights missing, then tries to reach the forbidden command by
// signals, keys, buttons and windows.
class Operator : public gui_test {
protected:
    // User management, mode and user are global, so they are reset here; otherwise later tests
    // would run with an operator's rights.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        modes_set_mode(0);
        modes_enable_user_management(false);
        modes_deinit();
        gui_test::TearDown();
    }

    // These rights are the supervisor's alone.
    void log_in_without(std::initializer_list<std::string> rights) {
        // Builds one group for each right, with a mask that leaves out the operator. An empty list
        // takes nothing away, which is how the tests give the rights back.
        std::string list;
        for (const std::string &right : rights)
            list += "group \"" + right + "\" {\nuint mask 1\n}\n";
        std::filesystem::create_directories(KTL_ENV->path_all_cfg);
        write_file(KTL_ENV->file_dst_modes_list, "group \"UserMode\" {\n" + list + "}\n");
        write_file(KTL_ENV->file_dst_user_list, "group UserList { int enable 1 }");
        modes_enable_user_management(true);
        // Reads the lists again, so both files must be written before. The mode and the user are
        // set afterwards, and the signal tells the open windows to follow the new rights.
        modes_reinit();
        modes_set_mode(1u << MODES_STORAGE_OPERATOR);
        modes_set_user("olga");
        ktl_script_signal_send("signal-script-user-changed");
    }
    // Asks about the job that was open when the test began, even if another is open now.
    bool is_queued() const { return finalize_active(ktl_job_split_job_id(job)); }

    std::optional<workstation> station{env.home.path()};
    decltype(TvkKtl::m) &m = station->ktl->m;
    // A copy, because the field it comes from is empty once the job has been closed.
    const std::string job = m.job_file.value();
};

TEST_F(Operator, WhoMayFinalizeDeletesNoJobThatWay) {
    // Either missing right must be enough to refuse all three signals; a refused signal returns 1.
    for (const char *missing : {"EnableFinalize", "DeleteJob"}) { // the queue deletes
        log_in_without({missing});
        for (const char *signal :
             {"signal-ktl-job-delete", "signal-ktl-job-browser-delete", "signal-ktl-finalize-and-delete"})
            ASSERT_EQ(ktl_script_signal_send(signal), 1) << signal;
    }
    // Set before the signal that opens the window. The Cancel is needed to close the window again.
    when_shown("TvkJob", [](GtkWidget *window) {
        EXPECT_FALSE(gtk_widget_is_sensitive(find(window, "Delete")));
        click(window, "Cancel");
    });
    ktl_script_signal_send("signal-ktl-job-edit");

    // The same deletion by a direct call and with the job closed: it must be refused there too,
    // with a message that needs its answer.
    tvk_ktl_close_job(station->ktl.get());
    answer_when_shown("TvkMsg", "Ok");
    EXPECT_EQ(tvk_delete_job2(station->window, job), FINALIZE_REQUEST_REFUSED);
    EXPECT_FALSE(is_queued());
}

TEST_F(Operator, NoSignalLeadsPastAMissingRight) {
    log_in_without({"EnableFinalize", "ChangeTemplate"});
    // The message and the hotkey flag imitate a key that carries a parameter; neither may get
    // round the check. The job must stay open and out of the queue.
    for (const char *signal : {"signal-ktl-finalize", "signal-ktl-finalize-merge",
                               "signal-ktl-finalize-and-delete", "signal-ktl-finalize-marked",
                               "signal-ktl-finalize-marked-normal", "signal-ktl-finalize-without-placeholder",
                               "signal-ktl-save-template-settings", "signal-ktl-load-template-settings"})
        ASSERT_EQ(ktl_script_signal_send(signal, "debug", {.flags = SIGNAL_FROM_HOTKEY}), 1) << signal;
    EXPECT_FALSE(is_queued());
    EXPECT_EQ(m.job_file, job);
}

TEST_F(Operator, ASupervisorMayLendHisRightForOneFinalize) {
    station->scan(1);
    // With this setting a refused command offers a login instead of just being refused.
    ktl_env_cfg_set_int(nullptr, "KtlProperties.ModesCheckLogin", 1);
    log_in_without({"EnableFinalize", "Finalize"});
    // The round without a supervisor comes first, since the successful one queues and closes the
    // job.
    for (const bool comes : {false, true}) {
        when_shown("TvkLogin", [comes](GtkWidget *login) {
            if (comes) {
                // Stands for the supervisor's login. The window is closed by Cancel in both
                // rounds, so the mode found afterwards decides.
                modes_set_mode(1u << MODES_STORAGE_SUPERVISOR);
                modes_set_user("vera");
            } else {
                // When nobody came, a message follows the Cancel and waits for an answer, which
                // must be arranged before the click.
                answer_when_shown("TvkMsg", "Ok");
            }
            click(login, "Cancel");
        });
        ktl_script_signal_send("signal-ktl-finalize", nullptr, {.flags = SIGNAL_FROM_HOTKEY});
        EXPECT_EQ(is_queued(), comes);
        // A queued job is closed, a refused one stays open.
        EXPECT_EQ(m.job_aktive, !comes);
        // The right holds for this one command: afterwards the operator is back, with his own mode
        // and name.
        EXPECT_FALSE(modes_is_supervisor());
        EXPECT_EQ(modes_get_user(), "olga");
    }
    const auto ticket = finalize_read_ticket(ktl_job_split_job_id(job), finalize_marker::ticket);
    EXPECT_EQ(ticket.value().ktl_user, "olga") << "files would not have the names that the screen showed";
}

TEST_F(Operator, ButtonAndKeyOfFinalizeOfferTheLogin) {
    station->scan(1);
    ktl_env_cfg_set_int(nullptr, "KtlProperties.ModesCheckLogin", 1);
    log_in_without({"EnableFinalize"});
    // Three ways to the same command: the button, the key and the job window. As the login is
    // cancelled, the job stays open for the next way.
    const std::function<void()> ways[] = {
        [&] { real_click(find(m.ctrl, "Finalize job")); },
        [&] {
            // The pointer goes onto the main window first, so that the key arrives there.
            xdotool(pointer_to(m.status, 5, 5));
            xdotool({"key", "ctrl+j"}); // that of the menu's entry
        },
        [] {
            when_shown("TvkJob", [](GtkWidget *form) { click(form, "Start finalize job"); });
            ktl_script_signal_send("signal-ktl-job-edit");
        }};
    for (const auto &press : ways) {
        bool asked = false;
        when_shown("TvkLogin", [&](GtkWidget *login) {
            asked = true;
            answer_when_shown("TvkMsg", "Ok");
            click(login, "Cancel");
        });
        press();
        // Waits for both, as the job must be open again or still before the queue is checked.
        ASSERT_TRUE(wait_until([&] { return asked && m.job_aktive; }));
        EXPECT_FALSE(is_queued());
    }
}

TEST_F(Operator, ARightNamedAfterACommandHoldsInEveryWindow) {
    station->scan(1);
    ktl_script_signal_send("signal-ktl-scantool");
    GtkWidget *tool = m.scan_cb.scantoolWin.get();
    // Buttons of two windows, looked up once: they have to change while their windows stay open.
    const std::pair<GtkWidget *, const char *> buttons[] = {
        {find(m.ctrl, "Delete image"), "signal-img-mng-delete-image"},
        {find(m.ctrl, "Replace mode"), "signal-img-mng-toggle-replace-mode"},
        {find(tool, "Single scan"), "signal-tool-single-scan"},
        {find(tool, "Scan rectangles"), "signal-tool-rectangle"}};
    for (const auto &[button, signal] : buttons) {
        EXPECT_TRUE(gtk_widget_is_sensitive(button)) << signal;
        // The name of a signal serves as the name of a right. Taking it away must grey the button,
        // and the empty list makes it usable again for the next pair.
        log_in_without({signal});
        EXPECT_FALSE(gtk_widget_is_sensitive(button)) << signal;
        log_in_without({});
    }
}

TEST_F(Operator, AKeyDeletesNoPageWithoutTheRight) {
    station->scan(1);
    log_in_without({"signal-img-mng-delete-image"});
    // Binds F11 to a small hotkey program, so the deletion comes from the hotkey language and not
    // from the signal that the right is named after.
    hotkey_set_key(*m.scanner->hotkey, GDK_KEY_F11, 0, "ctrl img delete;", "Delete", nullptr);
    settle();
    xdotool(pointer_to(m.status, 5, 5));
    xdotool({"key", "F11"});
    EXPECT_TRUE(station->is_told("You have no right to this command"));
    EXPECT_EQ(station->page_count(), 1);
}

TEST_F(Operator, WhoMayNotEditJobsCanStillRenameOneWhoseNameIsTaken) {
    station->scan(1);
    // A folder with a file in it already has the name that the job would get, so finalizing has to
    // ask what to do.
    const std::string book = KTL_ENV->home + "/images/book/book";
    std::filesystem::create_directories(book);
    write_file(book + "/earlier", "page");
    // Without the right to create jobs the answer "Edit" leads nowhere, and the job stays as it
    // was.
    log_in_without({"signal-ktl-job-edit", "signal-ktl-job-create"});
    answer_when_shown("TvkAsk", "Edit");
    ktl_script_signal_send("signal-ktl-finalize");
    EXPECT_EQ(m.job_file, job);

    // Now just the right to edit is missing, and "Edit" must open the form with the job page alone
    // usable.
    log_in_without({"signal-ktl-job-edit"});
    // Cancel comes first, because the renamed job goes into the queue and closes.
    for (const bool renames : {false, true}) {
        answer_when_shown("TvkAsk", "Edit");
        when_shown("TvkJob", [renames](GtkWidget *form) {
            GtkWidget *page = find(form, "job");
            EXPECT_TRUE(gtk_widget_get_mapped(page) && gtk_widget_is_sensitive(page));
            // Asking for another page by signal must not make it usable.
            for (const char *other : {"scanner", "image_names", "hotkeys", "finalize", "directories"}) {
                ktl_script_signal_send("signal-job-show-view-page", "tab=" + std::string(other));
                EXPECT_FALSE(gtk_widget_is_sensitive(find(form, other))) << other;
            }
            ktl_script_signal_send("signal-job-show-view-page", "tab=job");
            // Puts the focus into the name field, which is then reached as the focused widget of
            // the window.
            tvk_job_set_job_page_focus(TVK_JOB(form));
            if (renames)
                gtk_entry_set_text(GTK_ENTRY(gtk_window_get_focus(GTK_WINDOW(form))), "atlas");
            click(form, renames ? "Start finalize job" : "Cancel");
        });
        ktl_script_signal_send("signal-ktl-finalize");
        EXPECT_EQ(is_queued(), renames);
        EXPECT_EQ(m.job_file.has_value(), !renames);
    }
    // The new name decides the folder; the taken one is left alone.
    EXPECT_TRUE(std::filesystem::exists(KTL_ENV->home + "/images/book/atlas"));
}

TEST_F(Operator, AGreyButtonTellsThatTheRightIsMissing) {
    log_in_without({"Hotkeys", "signal-ktl-job-create"});
    for (const char *signal : {"signal-ktl-edit-hotkey", "signal-script-record"})
        EXPECT_EQ(ktl_script_signal_send(signal), 1) << signal;
    // The refused record command must not have started a recording.
    EXPECT_FALSE(ktl_script_signal_get_record());
    for (const char *text : {"Edit hotkey file", "Select job template. (Quick Select Combo)"}) {
        GtkWidget *control = find(station->window, text);
        ASSERT_TRUE(control) << text;
        EXPECT_FALSE(gtk_widget_is_sensitive(control));
        settle();
        // A tooltip needs movement over the control, hence two positions inside it.
        xdotool(pointer_to(control, 4, 4));
        xdotool(pointer_to(control, 8, 8));
        GtkWidget *tooltip = nullptr;
        // Other windows may show the same text, so the window must be visible, contain the text
        // and have the name that GTK gives to tooltips.
        EXPECT_TRUE(wait_until([&] {
            g_autoptr(GList) windows = gtk_window_list_toplevels();
            for (GList *window = windows; window; window = window->next)
                if (gtk_widget_get_visible(GTK_WIDGET(window->data))
                    && visible_texts(GTK_WIDGET(window->data)).find(text) != std::string::npos
                    && cstr(gtk_widget_get_name(GTK_WIDGET(window->data))) == "gtk-tooltip")
                    tooltip = GTK_WIDGET(window->data);
            return tooltip != nullptr;
        })) << text;
        ASSERT_TRUE(tooltip);
        // Besides its usual text the tooltip gives the reason why the control is grey.
        EXPECT_THAT(visible_texts(tooltip), testing::HasSubstr("You have no right to this command"));
    }
}

TEST_F(Operator, TheTitleAndThePagesShowTheNameOfWhoeverIsLoggedIn) {
    log_in_without({});
    const std::string file = KTL_ENV->path_job_templates + "/book/image-names", old = "%s(job_name)-%04d";
    std::string names = read_file(file);
    // Done before the new job, which takes its names from the template. If the old pattern were
    // not in the file, replace() would throw and the test would fail here.
    write_file(file, names.replace(names.find(old), old.size(), "%s(ktl_login_name)-%04d"));
    station->new_job();
    station->scan(1);
    // The same page gets a new display name when the user changes: "olga-0001.jpg" becomes
    // "vera-0001.jpg" without another scan.
    for (const char *user : {"olga", "vera"}) {
        modes_set_user(user);
        ktl_script_signal_send("signal-script-user-changed");
        EXPECT_EQ(tvk_img_mng_get_current_display_name(m.img_mng), user + std::string("-0001.jpg"));
        EXPECT_THAT(gtk_window_get_title(GTK_WINDOW(station->window)), testing::EndsWith(user));
    }
}

TEST_F(Operator, WhoLogsOutHasHisJobInTheQueueFirst) {
    log_in_without({});
    station->scan(1);
    bool was_asked = false;
    when_shown("TvkLogin", [&](GtkWidget *window) {
        // The ticket must exist before the login opens, and under the name of the one who leaves.
        // Without a ticket the comparison is made with an empty name and fails.
        const auto ticket = finalize_read_ticket(ktl_job_split_job_id(job), finalize_marker::ticket);
        EXPECT_EQ(ticket ? ticket->ktl_user : "", "olga");
        was_asked = true;
        // Gives the login a valid mode, so that closing the window is enough to go on.
        modes_set_mode(1u << MODES_STORAGE_OPERATOR);
        close_window(window);
    });
    // Starts page work that the finalize has to wait for. The logout is posted before the finalize
    // is sent, so that it arrives during this wait.
    ASSERT_EQ(ktl_script_signal_send("signal-img-mng-duplicate-image"), 0);
    ktl::post_to_main_thread([] { ktl_script_signal_send("signal-ktl-logout"); }); // before the page is there
    ktl_script_signal_send("signal-ktl-finalize");
    EXPECT_TRUE(wait_until([&] { return was_asked; }));
}

TEST_F(Operator, WhoGoesOnInAnotherOnesBookFindsItAsHisLast) {
    log_in_without({});
    modes_set_user("vera");
    // One job for each user: "hers" belongs to vera, and "book", which stays open, to olga.
    const std::string hers = station->new_job();
    modes_set_user("olga");
    const std::string book = station->new_job();
    const auto users = ktl_cfg_new(KTL_ENV->file_dst_user_list, 0);
    // Vera must be in the user list, or "Ok" in the login could not let her in.
    user_file_put(*users, {"vera", USER_OPERATOR});
    ASSERT_EQ(ktl_cfg_write(users.get()), 0);
    // In the first round vera sees the open book but scans nothing, so her last job is still her
    // own. In the second she adds a page, and the book becomes her last.
    for (const std::string &last : {hers, book}) {
        answer_when_shown("TvkLogin", "Ok");
        ktl_script_signal_send("signal-ktl-logout");
        ASSERT_EQ(modes_get_user(), "vera");
        if (last == book) // else she has only seen it
            station->scan(1);
        tvk_ktl_close_job(station->ktl.get());
        settle();
        xdotool(pointer_to(m.status, 5, 5));
        // The key opens the last job of whoever is logged in.
        xdotool({"key", "ctrl+l"});
        ASSERT_TRUE(wait_until([&] { return m.job_aktive; }));
        EXPECT_EQ(m.job_file, last);
        // Back to olga with the book open, as the next logout expects it.
        modes_set_user("olga");
        ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), book, KTL_MODE_SCAN), 0);
    }
}

TEST_F(Operator, WhoLogsOutEndsTheBatchAfterItsSheet) {
    log_in_without({});
    when_shown("TvkLogin", [this](GtkWidget *window) {
        // Nothing here stops the scanner, so the batch can only end because the logout has stopped
        // it.
        EXPECT_TRUE(station->wait_for_scan_end());
        modes_set_mode(1u << MODES_STORAGE_OPERATOR);
        close_window(window);
    });
    station->start_batch(2);
    ktl_script_signal_send("signal-ktl-logout");
    // The logout signal has returned by now, so this number is final and serves as the base for
    // the second part.
    const int pages = station->page_count();
    EXPECT_GE(pages, 2);

    // A key's program may be a batch as well.
    when_shown("TvkLogin", [](GtkWidget *window) {
        // The key's program must have ended too, not merely the scan it was in.
        EXPECT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        modes_set_mode(1u << MODES_STORAGE_OPERATOR);
        close_window(window);
    });
    signal_hotkey_execute_str("repeat; signal \"signal-ktl-single-scan\"; until 1000;");
    // The logout has to fall into the running program, so this waits for the first page that it
    // scans.
    EXPECT_TRUE(wait_until([&] { return station->page_count() > pages; }));
    ktl_script_signal_send("signal-ktl-logout");
}

} // namespace
