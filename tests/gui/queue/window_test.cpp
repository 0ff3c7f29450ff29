/*
 * Works the window of the finalize queue the way a user does, by clicks, menus, dialogs and script
 * signals, and compares what it shows and offers with what becomes of the jobs. The fixture puts
 * stub programs first in PATH and opens the window. A test then submits jobs, waits until a line
 * of the list shows an expected state, and acts at that moment. Jobs run beside the test, so
 * states are waited for, not read at once, and a job that must be caught halfway is held by a
 * script until the file "go" appears. Several tests destroy the window and open it again to see
 * what outlasts it.
 */
#include "queue_test.h"

#include "base/files/path.h"
#include "common/global_prop.h"
#include "finalize/exec.h"
#include "gui/queue/finalize_window.h"
#include "gui/queue/queue_list.h"
#include "gui/queue/request.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/main_thread.h"
#include "test-share/share.h"
#include "test-support/run_tool.h"

#include <filesystem>
#include <thread>

namespace {

using namespace ktl::test;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Lines of the list count from 0, in the order in which the window came to know the jobs. Tests
// that open a second window must store it in the member window, because list() and the helpers
// built on it search from there.
struct QueueWindow : queue_test {
    // Taken before SetUp changes the variable, so that the destructor can put it back for the next
    // test. PATH must be set, because a std::string can't be made from null.
    const std::string path = std::getenv("PATH");
    GtkWidget *window = nullptr;

    // These three only note how they were called. No test may reach the real ones.
    void SetUp() override {
        ::setenv("PATH", (env.home.path() + ':' + path).c_str(), 1);
        // A stub writes each argument in angle brackets, so "-h now" is noted as "<-h><now>" and
        // arguments can be told apart. The note is written under another name and then renamed, so
        // that whoever sees it sees all of it. The trial run proves that the stub can be executed,
        // and its note must go, or call_of() would take it for a call by the window.
        for (const char *name : {"systemctl", "shutdown", "xdg-open"}) {
            write_file(env.home / name, "#!/bin/sh\nprintf '<%s>' \"$@\" >$0.tmp && mv $0.tmp $0.called\n");
            fs::permissions(env.home / name, fs::perms::owner_all);
            ASSERT_EQ(run_tool({env.home / name}).status, 0);
            fs::remove(env.home / name + ".called");
        }
        // The stubs must be in place by now, since the window may start programs from its first
        // moment.
        window = gtk_widget_get_toplevel(finalize_init());
        settle();
    }
    ~QueueWindow() override { ::setenv("PATH", path.c_str(), 1); }

    GtkTreeView *list() const { return GTK_TREE_VIEW(find(window, "finalize-list")); }
    // Reads the model and not the screen, so a line scrolled out of sight counts too. For a line
    // that does not exist text stays null, which the tests expect to come back as an empty string.
    std::string cell(int line, int column) const {
        GtkTreeIter iter;
        gchar *text = nullptr;
        if (gtk_tree_model_iter_nth_child(gtk_tree_view_get_model(list()), &iter, nullptr, line))
            gtk_tree_model_get(gtk_tree_view_get_model(list()), &iter, column, &text, -1);
        // The model hands out a copy that the caller must free. The temporary owner lives to the
        // end of the statement, so str() has made its own copy before g_free runs.
        return cstr(std::unique_ptr<gchar, decltype(&g_free)>(text, g_free).get()).str();
    }
    // False means that the text did not appear in time, which is why callers assert it before they
    // go on to steps that depend on that state.
    bool until(int line, const std::string &text, int column = COL_STATUS_STR) const {
        return wait_until([&] { return cell(line, column) == text; });
    }
    // Setting the cursor also selects the line, and the buttons act on the selection. The tree
    // view does not take over the path, so it is freed here.
    void select(int line) const {
        GtkTreePath *place = gtk_tree_path_new_from_indices(line, -1);
        gtk_tree_view_set_cursor(list(), place, nullptr, FALSE);
        gtk_tree_path_free(place);
    }
    // Sums up the usable buttons in a short word, in the order of the names below. Those with S
    // give two letters, because Start and Show log would look alike: "StACSh" is Start, Abort,
    // Clear and Show log.
    std::string offered() const {
        std::string names;
        for (const char *name :
             {"Pause job", "Start job", "Abort job", "Remove job", "Clear list", "Show log", "Open"})
            if (gtk_widget_is_sensitive(find(window, name)))
                names += name[0] == 'S' ? std::string(name, 2) : std::string(name, 1);
        return names;
    }
    // Waits, because the program is started in the background. The words for a missing note make a
    // failed comparison readable.
    std::string call_of(const std::string &program) const {
        std::string note = env.home / program + ".called";
        return wait_until([&] { return fs::exists(note); }) ? read_file(note) : "never called";
    }
    // It stays at its second page until the file "go" exists.
    void submit_slow(scanned_job &slow) {
        // The seventh argument tells the page, counted from 0000. Other pages pass the test at
        // once, while 0000/0001 loops until "go" is there. A test that wants the job to finish
        // must write that file, and once it exists no later job is held.
        write_file(root / "batch",
                   "test $7 != 0000/0001 || until test -e " + root / "go" + "; do sleep 0.01; done");
        // The submission gets just the path of the job file, so the changed definition has to be
        // on disk first.
        slow.definition.finalize_batch = root / "batch";
        slow.save();
        ASSERT_EQ(tvk_finalize_job(window, slow.place.job_file, 0, false), 0);
    }
};

TEST_F(QueueWindow, ShowsProgressAndErrorsAndOffersWhatApplies) {
    // One job for each state: damaged fails for want of its second image, and waiting stays behind
    // the held job. The blank, semicolon and dollar sign in the last name would break a path that
    // went through a shell unquoted.
    scanned_job damaged(root / "b", 2), waiting(root / "c", 2), odd(root / "d; $x", 1);
    fs::remove(damaged.image_of(2));
    EXPECT_EQ(offered(), "C");
    keep_screenshot(window, "finalize-empty");
    odd.submit(); // as another program would
    ASSERT_TRUE(until(0, "Ready"));
    ASSERT_EQ(tvk_finalize_job(window, damaged.place.job_file, 0, false), 0);
    submit_slow(job);
    ASSERT_EQ(tvk_finalize_job(window, waiting.place.job_file, 0, false), 0);
    ASSERT_TRUE(until(2, "2/3", COL_IMAGE_TOTAL));
    EXPECT_EQ(cell(2, COL_ACTION_STR), "Execute job");
    EXPECT_THAT(visible_texts(window),
                HasSubstr(damaged.id + ": ERROR: The image of a page is missing or damaged"));
    // The words belong to a finished, a failed, a running and a waiting job, in this order. As
    // line is raised before the check, a failure message counts the lines from 1.
    for (int line = 0; const char *actions : {"RCShO", "RCSh", "PAC", "StARCSh"}) {
        select(line++);
        EXPECT_EQ(offered(), actions) << line;
    }
    keep_screenshot(window, "finalize-busy");

    select(0);
    real_click(find(window, "Open"));
    // A single pair of brackets shows that the folder arrived as one argument, with its special
    // characters unchanged.
    EXPECT_EQ(call_of("xdg-open"), '<' + odd.destination + '>');
    fs::remove_all(odd.destination);
    // The reply must be arranged before the click that brings up the message.
    answer("TvkMsg", "ERROR: path does not exist.", "Ok");
    click(window, "Open");

    // The waiting job is aborted first, so that it can't start when the running one is paused.
    select(3);
    click(window, "Abort job");
    select(2);
    click(window, "Pause job");
    // Written after the click on Pause. The other way round, the job could run to its end before
    // the pause reached it.
    write_file(root / "go", "");
    ASSERT_TRUE(until(2, "Pause"));
    EXPECT_EQ(offered(), "StACSh");
    click(window, "Start job");
    ASSERT_TRUE(until(2, "Ready"));
    EXPECT_EQ(cell(2, COL_IMAGE_PATH), job.destination);
    // The pause in the middle of the job has neither left out a delivered file nor added one.
    EXPECT_EQ(names_in(job.destination).size(), 4u);

    bool shown = false;
    when_shown("TvkShowFile", [&](GtkWidget *) { shown = true; });
    select(1);
    click(window, "Show log");
    ASSERT_TRUE(wait_until([&] { return shown; }));
    ASSERT_TRUE(wait_until([&] { return click(window, "Clear list"), cell(0, COL_JOBID).empty(); }));
    // The error text must leave together with the job it spoke of.
    EXPECT_THAT(visible_texts(window), testing::Not(HasSubstr("ERROR")));
}

TEST_F(QueueWindow, TheWholePathIsWithinReach) {
    job.submit();
    ASSERT_TRUE(until(0, "Ready"));
    GtkTreeViewColumn *column = gtk_tree_view_get_column(list(), 6);
    // The column is fetched by its number, so the title guards against a changed order of columns.
    ASSERT_STREQ(gtk_tree_view_column_get_title(column), "Image path");
    auto point = [&](int x, int y) {
        settle();
        xdotool(pointer_to(column->button, x, y));
    };
    // Drags the right edge of the header. With a width of 100 the button goes down at 99, the
    // pointer moves over 130 to 160, and a width of 150 is enough. The width is measured anew at
    // each call, so a second try aims at where the edge is then.
    auto widens = [&] {
        settle();
        const int width = gtk_tree_view_column_get_width(column);
        point(width - 1, 10);
        xdotool({"mousedown", "1"});
        point(width + 30, 10);
        point(width + 60, 10);
        settle();
        xdotool({"mouseup", "1"});
        return ktl::iterate_until([&] { return gtk_tree_view_column_get_width(column) >= width + 50; },
                                  std::chrono::seconds(2));
    };
    EXPECT_TRUE(widens() || widens()); // the columns may just have moved under the pointer

    // GTK shows a tooltip in a toplevel window of its own, which can linger unmapped with old
    // text, hence the check for mapped. The list is freed here, but the windows in it are not.
    auto tooltip = [] {
        g_autoptr(GList) windows = gtk_window_list_toplevels();
        for (GList *node = windows; node; node = node->next)
            if (cstr("gtk-tooltip") == gtk_widget_get_name(GTK_WIDGET(node->data))
                && gtk_widget_get_mapped(GTK_WIDGET(node->data)))
                return visible_texts(GTK_WIDGET(node->data));
        return std::string();
    };
    // The points count from the top of the column header, so 42 lies below it, on the first line.
    // The second, slightly different point gives GTK a movement within the line, which brings up
    // the tooltip.
    point(20, 42);
    point(22, 43);
    EXPECT_TRUE(wait_until([&] { return tooltip().find(job.destination) != std::string::npos; }))
        << tooltip();

    write_file(env.home / "xdg-open", "#!/bin/sh\nexit 3\n"); // as without a file manager
    select(0);
    click(window, "Open");
    EXPECT_TRUE(wait_until([&] {
        return visible_texts(window).find("No file manager opens the folder " + job.destination)
               != std::string::npos;
    }));
}

TEST_F(QueueWindow, NobodyIsToldToDeleteAJobWhosePagesMayBeInNoFile) {
    submit_slow(job);
    ASSERT_TRUE(until(0, "2/3", COL_IMAGE_TOTAL));
    // The job is held at its second page, so the first is already delivered. It vanishes between
    // its delivery and the end of the job.
    fs::remove(job.destination + "/book-0001.jpg");
    write_file(root / "go", "");
    ASSERT_TRUE(until(0, "Ready"));
    EXPECT_EQ(cell(0, COL_ACTION_STR), "File gone");
    EXPECT_THAT(visible_texts(window), HasSubstr("Ready. A delivered file has gone. The log names it"));
    keep_screenshot(window, "finalize-gone");

    scanned_job failed(root / "b", 2); // behind an upload that a power cut may have cut
    // The failed state is built by hand: the ticket notes an upload and the marker moves from job
    // to error, without a run.
    failed.enqueue();
    ASSERT_TRUE(finalize_note_in_ticket(failed.id, {{FINALIZE_KEY_UPLOADS, 1}}));
    ASSERT_TRUE(finalize_marker_move(failed.id, finalize_marker::job, finalize_marker::error));
    // A new window has to gather both jobs from what is stored, so the last checks also show that
    // "File gone" outlasts a restart.
    gtk_widget_destroy(window);
    window = gtk_widget_get_toplevel(finalize_init());
    ASSERT_TRUE(until(1, "Error"));
    EXPECT_EQ(cell(1, COL_ACTION_STR), "");
    EXPECT_EQ(cell(0, COL_ACTION_STR), "File gone");
}

TEST_F(QueueWindow, TellsWhereToLookWhenAnOutsideProgramHasFailed) {
    write_file(root / "batch", "exit 1");
    job.definition.finalize_batch = root / "batch";
    job.save();
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    ASSERT_TRUE(until(0, "Error"));
    EXPECT_THAT(visible_texts(window), HasSubstr("Its log tells why. Is there room"));
    keep_screenshot(window, "finalize-program");
}

TEST_F(QueueWindow, ThePopupMenuActsOnTheJobUnderThePointer) {
    // Without this the job would start by itself, and neither the state of Pause nor "Wait" could
    // be relied on.
    tvk_finalize_set_start_auto(finalize_init(), false);
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    settle();
    // Moving and clicking go into one call of xdotool, so nothing comes between them. No line is
    // selected beforehand; the place of the pointer decides.
    std::vector<std::string> words = pointer_to(GTK_WIDGET(list()), 100, 42);
    words.insert(words.end(), {"click", "3"});
    xdotool(words);
    // An open menu holds the GTK grab, which is how the test gets hold of it.
    ASSERT_TRUE(wait_until([] { return gtk_grab_get_current() && GTK_IS_MENU(gtk_grab_get_current()); }));
    GtkWidget *menu = gtk_grab_get_current();
    EXPECT_FALSE(gtk_widget_is_sensitive(find(menu, "Pause")));
    EXPECT_EQ(cell(0, COL_STATUS_STR), "Wait");
    gtk_menu_shell_activate_item(GTK_MENU_SHELL(menu), find(menu, "Start"), TRUE);
    EXPECT_TRUE(until(0, "Ready"));
}

TEST_F(QueueWindow, ThePropertiesSwitchTheAutomaticStartOff) {
    // Checks the state that the dialog opens with, flips it, and then presses the buttons in turn.
    // The expectation of one call thus proves what the call before has stored.
    auto edit = [&](bool expected, std::vector<const char *> buttons) {
        when_shown("TvkFinalizeProp", [=](GtkWidget *dialog) {
            keep_screenshot(dialog, "finalize-properties");
            GtkWidget *check = widgets_of(dialog, GTK_TYPE_CHECK_BUTTON).at(0);
            EXPECT_EQ(bool(gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(check))), expected);
            gtk_button_clicked(GTK_BUTTON(check));
            for (const char *button : buttons)
                click(dialog, button);
        });
        ktl_script_signal_send("signal-finalize-properties");
    };
    // Cancel drops the flip, so the next dialog still shows on. Default undoes the flip before Ok,
    // so on is stored again. The third flip is kept, and the new window below leaves its job
    // waiting.
    edit(true, {"Cancel"});
    edit(true, {"Default", "Ok"});
    edit(true, {"Ok"});
    gtk_widget_destroy(window);
    window = gtk_widget_get_toplevel(finalize_init());
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    EXPECT_EQ(cell(0, COL_STATUS_STR), "Wait");
    edit(false, {"Cancel"});
    // The switch concerns the automatic start alone; a start by hand still works.
    ktl_script_signal_send("signal-finalize-start");
    EXPECT_TRUE(until(0, "Ready"));
}

TEST_F(QueueWindow, ThePropertiesChangeNothingElseInTheirFile) {
    const std::string file = gen_path({KTL_ENV->path_user_cfg, "finalize.ktl-cfg"});
    // Reads the file from disk at each call, and -1 stands for a missing key, which no check
    // expects.
    auto number = [&](cstr key) { return ktl_cfg_id_get_int(&ktl_cfg_new(file, 0)->item, key, -1); };
    // In the first round the dialog is confirmed untouched and must leave the 0 that was written
    // while it was open. In the second the button is flipped, and 1 must be stored. The width
    // changes from 900 to 901, so a value left from the first round can't pass for the second.
    for (const bool is_changed : {false, true}) {
        when_shown("TvkFinalizeProp", [=](GtkWidget *dialog) {
            auto meanwhile = ktl_cfg_new(file, 0); // by a colleague, and by his program "finalize"
            ktl_cfg_id_set_int(&meanwhile->item, "FinalizeProperties.FinalizeAutoStart", 0);
            ktl_cfg_id_set_int(&meanwhile->item, "TvkKtlFinalize.width", 900 + is_changed);
            ASSERT_EQ(ktl_cfg_write(meanwhile.get()), 0);
            if (is_changed)
                gtk_button_clicked(GTK_BUTTON(widgets_of(dialog, GTK_TYPE_CHECK_BUTTON).at(0)));
            click(dialog, "Ok");
        });
        ktl_script_signal_send("signal-finalize-properties");
        EXPECT_EQ(number("FinalizeProperties.FinalizeAutoStart"), is_changed);
        EXPECT_EQ(number("TvkKtlFinalize.width"), 900 + is_changed);
    }
}

// As the program "finalize" does, whose own settings lie in the same file.
TEST_F(QueueWindow, TheChoiceOfTheDialogOutlastsTheProgramAndTheCommandLineHoldsForOneRun) {
    gtk_widget_destroy(window);
    const std::string file = ktl_env_get(nullptr, "KTL_FINALIZE_CFG_FILE");
    ktl_env_cfg_close(nullptr);
    ktl_env_cfg_open(nullptr, "KTL_FINALIZE_CFG_FILE");
    // The wish is set before the window opens, as it would be from a command line. 0 holds the
    // start back for this run, while 1 leaves the decision to the stored choice.
    auto restart = [&](int wish) {
        finalize_prop.start_auto = wish;
        window = gtk_widget_get_toplevel(finalize_open_window());
    };
    auto choose_other = [] {
        when_shown("TvkFinalizeProp", [=](GtkWidget *dialog) {
            gtk_button_clicked(GTK_BUTTON(widgets_of(dialog, GTK_TYPE_CHECK_BUTTON).at(0)));
            click(dialog, "Ok");
        });
        ktl_script_signal_send("signal-finalize-properties");
    };
    auto starts = [&] {
        job.submit();
        settle();
        tvk_finalize_check_new_jobs(finalize_get_widget());
        tvk_finalize_start_jobs(finalize_get_widget());
        const bool started = cell(0, COL_STATUS_STR) != "Wait";
        EXPECT_TRUE(!started || until(0, "Ready"));
        ktl::iterate_until([] { return false; }, std::chrono::milliseconds(200)); // its worker is just ending
        select(0);
        click(window, "Remove job");
        return started;
    };
    restart(1);
    choose_other();
    gtk_widget_destroy(window);
    ktl_env_cfg_close(nullptr); // writes its settings
    // Opened afresh, the settings come from the file, as in a new run of the program.
    ktl_env_cfg_open(nullptr, "KTL_FINALIZE_CFG_FILE");
    restart(1);
    EXPECT_FALSE(starts()) << "switched off";
    choose_other();
    EXPECT_TRUE(starts()) << "and on again";
    gtk_widget_destroy(window);
    restart(0);
    EXPECT_FALSE(starts()) << "by the command line";
    gtk_widget_destroy(window);
    // The run before was held back by its wish alone. That this one starts shows that the 0 was
    // not stored.
    restart(1);
    EXPECT_TRUE(starts());
}

TEST_F(QueueWindow, ShowsTheQueueOfAnotherProgramAndRefusesToSteerIt) {
    scanned_job second(root / "b", 2);
    const std::string host = KTL_ENV->path_finalize_jobs + "/job-list-host";
    tvk_finalize_set_start_auto(finalize_get_widget(), false);
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    ASSERT_EQ(tvk_finalize_job(window, second.place.job_file, 0, false), 0);
    finalize_marker_move(second.id, finalize_marker::job, finalize_marker::error); // its run has failed there
    // This file names the computer that works off the queue. From here on the window just watches.
    write_file(host, "scanner-2\n");
    ASSERT_TRUE(until(1, "Error"));
    EXPECT_THAT(visible_texts(window), HasSubstr("The finalize queue runs on the computer scanner-2."));
    select(0);
    // Start stays on offer because it leads to the question about taking over; Show log changes
    // nothing in the queue.
    EXPECT_EQ(offered(), "StSh");
    select(1);
    EXPECT_EQ(offered(), "StSh");
    // Asked for while the queue belongs to the other computer. The last check sees that the
    // finished job after the takeover does not bring it about.
    ktl_script_signal_send("signal-finalize-hibernation-after-finalize", "1");
    keep_screenshot(window, "finalize-watching");

    answer("TvkYesNo", "Take it over?", "No");
    click(window, "Start job");
    EXPECT_EQ(cell(0, COL_STATUS_STR), "Wait");
    answer("TvkYesNo", "Take it over?", "Yes");
    click(window, "Start job");
    EXPECT_TRUE(until(0, "Ready"));
    EXPECT_FALSE(fs::exists(env.home / "systemctl.called"));
}

TEST_F(QueueWindow, HibernatesAfterTheLastJobOnly) {
    scanned_job last(root / "b", 2);
    ktl_script_signal_send("signal-finalize-hibernation-after-finalize", "1");
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    submit_slow(last);
    // The second job is held at its last page with the first one behind it, the moment at which
    // hibernating after any job would show.
    ASSERT_TRUE(until(1, "2/2", COL_IMAGE_TOTAL));
    EXPECT_FALSE(fs::exists(env.home / "systemctl.called"));
    write_file(root / "go", "");
    EXPECT_EQ(call_of("systemctl"), "<hibernate>");
}

TEST_F(QueueWindow, PowersOffUnlessSomebodyTouchesTheQueue) {
    std::string exit_message;
    ktl_script_signal_add(window, "signal-ktl-exit", [&](cstr msg) { exit_message = msg.str(); });
    // The handler is set up before the cause, since the box may open while the cause is still
    // running.
    auto expect_box = [](const char *text, const std::function<void()> &cause) {
        bool seen = false;
        when_shown("TvkEdit", [&](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), HasSubstr(text));
            click(box, "Ok");
            seen = true;
        });
        cause();
        ASSERT_TRUE(wait_until([&] { return seen; }));
    };
    auto arm = [] { ktl_script_signal_send("signal-finalize-shutdown-after-finalize", "1"); };

    expect_box("Please close all applications.", arm);
    submit_slow(job);
    select(0);
    expect_box("Shutdown after finalize was deactivated.", [&] { click(window, "Abort job"); });
    // The file "go" is not written in this test, so the job can end here just because Abort also
    // stops the script that holds it.
    ASSERT_TRUE(wait_until([&] { return !finalize_active(job.id); }));
    // Gives a wrongly sent exit the chance to arrive before its absence is checked.
    settle();
    EXPECT_EQ(exit_message, "");

    expect_box("Please close all applications.", arm);
    // A deletion counts as work for the queue too: when it is done, the shutdown that was asked
    // for follows.
    ASSERT_EQ(tvk_delete_job2(window, job.place.job_file), 0);
    EXPECT_EQ(call_of("shutdown"), "<-h><now>");
    EXPECT_TRUE(wait_until([&] { return exit_message == "quick"; }));
    EXPECT_EQ(cell(0, COL_STATUS_STR), "Deleted");
}

TEST_F(QueueWindow, StaysWhenTheSystemRefusesToShutDown) {
    write_file(env.home / "shutdown", "#!/bin/sh\necho Access denied >&2\nexit 1\n");
    bool ends = false;
    ktl_script_signal_add(window, "signal-ktl-exit", [&] { ends = true; });
    when_shown("TvkEdit", [](GtkWidget *box) { click(box, "Ok"); });
    ktl_script_signal_send("signal-finalize-shutdown-after-finalize", "1");
    std::string told;
    when_shown("TvkMsg", [&](GtkWidget *box) {
        // The text is taken before the box closes and its widgets are gone.
        told = visible_texts(box);
        close_window(box);
    });
    ASSERT_EQ(tvk_finalize_job(window, job.place.job_file, 0, false), 0);
    ASSERT_TRUE(wait_until([&] { return !told.empty(); }));
    EXPECT_THAT(told, HasSubstr("The system refused to shut down.\nAccess denied"));
    EXPECT_FALSE(ends);
}

TEST_F(QueueWindow, ClosingAsksAndLeavesTheJobToTheNextStart) {
    submit_slow(job);
    ASSERT_TRUE(until(0, "2/3", COL_IMAGE_TOTAL));
    bool asks = false;
    when_shown("TvkYesNo", [&](GtkWidget *box) {
        asks = true;
        click(box, "No");
    });
    global_flags.flags = GLOBAL_SCAN_KTL; // a sheet would be lost
    answer("TvkMsg", "Scan active", "Ok");
    close_window(window);
    global_flags.flags = 0;
    // During a scan the window refuses outright, without the question, so the handler above is
    // still waiting for the next attempt.
    ASSERT_FALSE(asks);
    close_window(window);
    EXPECT_TRUE(asks);
    ASSERT_TRUE(finalize_get_widget());
    answer("TvkYesNo", "Exit Y/N ?", "Yes");
    close_window(window);
    ASSERT_FALSE(finalize_get_widget());

    // Not before the old window is gone, or the job could have ended there. The log then shows
    // that the new start took up the broken run.
    write_file(root / "go", "");
    window = gtk_widget_get_toplevel(finalize_init());
    EXPECT_TRUE(until(0, "Ready"));
    EXPECT_THAT(read_file(job.in_capture("log/exec.log")), HasSubstr("RECOVERY finalize_exec_move"));
}

TEST_F(QueueWindow, AHomeWhoseServerHangsDoesNotHoldTheWindow) {
    using clock = std::chrono::steady_clock;
    const share home;
    KTL_ENV->path_finalize_jobs = home.path();
    // Runs the main loop in slices of 50 ms while the server hangs for 4 s, and keeps the longest
    // one. If the loop waited for the server from 0.1 s on, that slice would last 3.9 s and fail
    // the limit of 2 s.
    auto draws_on = [&] {
        const clock::time_point end = clock::now() + std::chrono::seconds(4);
        home.behave("hang");
        // Another thread revives the server, as this one may be the one that hangs. It is joined
        // when the lambda ends, so the server answers again before a second try.
        const std::jthread server([&] {
            std::this_thread::sleep_until(end);
            home.behave("");
        });
        clock::duration longest{};
        for (clock::time_point last = clock::now(), now; last < end; last = now) {
            ktl::iterate_until([] { return false; }, std::chrono::milliseconds(50));
            now = clock::now();
            longest = std::max(longest, now - last);
        }
        return longest < std::chrono::seconds(2);
    };
    // The first look may have begun just before.
    EXPECT_TRUE(draws_on() || draws_on());
}

TEST_F(QueueWindow, TheProgramOfItsOwnWorksOffTheTickets) {
    // With its own window gone, this process can't take the ticket that is meant for the separate
    // program.
    gtk_widget_destroy(window);
    job.submit();
    // An unknown option ends the program without an error and without touching the queue.
    EXPECT_EQ(run_tool({"finalize", "-unknown"}).status, 0);
    EXPECT_TRUE(finalize_marker_exists(job.id, finalize_marker::ticket));

    // As after a crash, about which nobody must be asked.
    write_file(ktl_env_get(nullptr, "FINALIZE_LOG_FILE"), std::string(100, '.'));
    // The flag and the output are declared before the thread, which uses both, and so outlive it.
    ktl::stop_flag stop;
    std::string output;
    std::jthread program([&] {
        ktl::run_child(
            {KTL_BIN_DIR "/finalize", "-list", "any", "-shutdown"},
            [&](std::string_view bytes, ktl::child_stream) { output += bytes; }, &stop);
    });
    // The option -shutdown is expected to end in a call of systemctl, not of shutdown. The call
    // comes after the last job, so the program may be stopped now.
    EXPECT_EQ(call_of("systemctl"), "<hibernate>");
    stop.set();
    // The thread appends to output, so it must have ended before the text is read.
    program.join();
    EXPECT_EQ(finalize_get_status(job.id), FINALIZE_READY);
    EXPECT_EQ(output, "");
}

} // namespace
