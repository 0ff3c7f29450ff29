// What the main program does around its window.
#include "base/core/log.h"
#include "base/process/tvk_execute.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/ticket.h"
#include "gui/ktl/program/command_line.h"
#include "gui/ktl/program/ktl_main.h"
#include "gui/ktl/program/previous_templates.h"
#include "gui/ktl/program/rescan_service.h"
#include "gui/ktl/register.h"
#include "gui/scanning/window_commands.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/main_thread.h"
#include "test-gui/gui_test.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::ElementsAre;
namespace fs = std::filesystem;

namespace {

// Gives the tests a command line made of words and files in prepared folders.
class MainProgram : public gui_test {
protected:
    // Closes the log even when a failed assertion has ended the test early.
    ~MainProgram() override { LogClose(); }

    // The words are taken by value because the reader wants writable characters; they live until
    // the call returns. Some options show in the returned choices, others in global_prop. An empty
    // result means that the program should not go on.
    static std::optional<ktl::start_choices> read(std::vector<std::string> words) {
        std::vector<char *> argv;
        for (std::string &word : words)
            argv.push_back(word.data());
        return ktl::read_command_line(argv, "test");
    }
    static void put(const std::string &folder, const std::string &name, const std::string &text) {
        fs::create_directories(folder);
        write_file(folder + "/" + name, text);
    }
};

TEST_F(MainProgram, WordsCountInTheirOrder) {
    // The scale applies to what follows it or was set before it in different ways: a size given
    // after the scale stays 36, a size given before it becomes 36 * 1.5 = 54.
    read({"-dialog-scale", "1.5", "-icon-size", "36x36"});
    EXPECT_EQ(global_prop.icon_w, 36);
    read({"-icon-size", "36x36", "-dialog-scale", "1.5"});
    EXPECT_EQ(global_prop.icon_w, 54);
    read({"-icon-size", "0x0"}); // which no picture can have
    EXPECT_EQ(global_prop.icon_w, 54);
    // An unknown word is passed over, and "host" is used up as the value of -client. In the next
    // line -client takes "-job" as its value, "a" is then unknown, and the last -job has no value
    // left, so there is no job.
    EXPECT_EQ(read({"unknown", "-client", "host", "-job", "a"})->job, "a");
    EXPECT_FALSE(read({"-client", "-job", "a", "-job"})->job);
    // The printing ends the reading, so the -no-ask behind it has no effect. The output file must
    // be named before it.
    EXPECT_FALSE(read({"-out-file", env.home / "list", "-print-signal-list", "-no-ask"}));
    EXPECT_FALSE(global_prop.no_ask);
    EXPECT_THAT(read_file(env.home / "list"), testing::HasSubstr("signal-ktl-single-scan"));
}

TEST_F(MainProgram, OlderTemplatesComeOnceAndOnlyWhenAllOfThemDid) {
    const ktl_env_t &e = *KTL_ENV;
    put(e.path_560_job_templates + "/a", "job", "5.60");
    put(e.path_560_job_templates + "/mine", "jsign-pdf", "5.60");
    put(e.path_500_job_templates + "/b", "job", "5.00");
    put(e.path_job_templates + "/mine", "job", "own");
    fs::create_directories(e.path_560_settings_files);
    // A link that leads nowhere cannot be copied. The attempt fails and must not count as done.
    fs::create_symlink("nowhere", e.path_560_settings_files + "/broken");
    EXPECT_FALSE(copy_previous_templates(true));

    fs::remove(e.path_560_settings_files + "/broken");
    // The failed attempt may have copied this one already. Without it, the successful removal
    // further down proves that the second attempt copied it.
    fs::remove_all(e.path_job_templates + "/a");
    EXPECT_TRUE(copy_previous_templates(true));
    EXPECT_TRUE(fs::remove_all(e.path_job_templates + "/a"));
    // With true a finished copy is not repeated, so a template that the user has deleted stays
    // away; it still reports success. With false it is copied again.
    EXPECT_TRUE(copy_previous_templates(true));
    EXPECT_FALSE(file_exists(e.path_job_templates + "/a"));
    EXPECT_TRUE(copy_previous_templates(false));
    EXPECT_EQ(read_file(e.path_job_templates + "/a/job"), "5.60");
    EXPECT_FALSE(file_exists(e.path_job_templates + "/mine/jsign-pdf")); // it would sign now
    // The 5.00 templates are not taken when there are 5.60 ones.
    EXPECT_FALSE(file_exists(e.path_job_templates + "/b"));
}

TEST_F(MainProgram, TheRescanServiceIsLoggedToItsLastWord) {
    LogOpen(env.home / "log", LOG_OPEN_NEW, "test");
    // Stands in for the service: it prints its first and fourth argument, something on the error
    // output, and a last word without a line end.
    write_file(env.home / "service", "#!/bin/sh\necho \"$1 $4\"; echo bad >&2; printf last\n");
    fs::permissions(env.home / "service", fs::perms::owner_all);
    ktl::rescan_service service;
    // Without the old rescan nothing is started, so a missing program is no error; with it the
    // same call returns 1.
    EXPECT_EQ(service.start(env.home / "missing", free_port(), "convert"), 0);
    global_prop.old_vr = 1;
    EXPECT_EQ(service.start(env.home / "missing", free_port(), "convert"), 1);
    ASSERT_EQ(service.start(env.home / "service", free_port(), "my convert"), 0);
    ASSERT_TRUE(wait_until([&] { return !service.is_running(); }));
    // "my convert" arrives as one argument in spite of its blank. The error output has its own
    // prefix, and ">last<" shows that an unfinished line is logged when the program ends.
    for (const char *line : {"skv-srv: >-port my convert\n<", "skv-srv-err: >bad\n<", "skv-srv: >last<"})
        EXPECT_THAT(read_file(env.home / "log"), testing::HasSubstr(line));
}

TEST_F(MainProgram, ClosingTheLoginLetsNobodyIn) {
    ktl::register_ktl();
    write_file(KTL_ENV->file_dst_user_list, "group UserList { int enable 1 }");
    modes_enable_user_management(true);
    modes_reinit();
    modes_set_mode(1u << MODES_STORAGE_SUPERVISOR); // as "allwaysReady" in the account's options does
    global_prop.finalize_widget = 0;
    // Closing the first login must bring up a second one, not the program. The handler for the
    // second is set before the first is closed, and it leaves by the exit signal.
    when_shown("TvkLogin", [](GtkWidget *login) {
        when_shown("TvkLogin", [](GtkWidget *) { ktl_script_signal_send("signal-exit"); });
        close_window(login);
    });
    ktl::start_choices choices;
    choices.maker_mode = true;
    // The callback is called once the program is past the login, so reaching it is the failure.
    ktl_main(choices, [](auto &) { ADD_FAILURE() << "the program runs without a login"; });
    // The exit has ended the main loops; they must be opened again for whatever runs next in this
    // process.
    ktl::reopen_main_loops();
    modes_enable_user_management(false);
}

TEST_F(MainProgram, TellsAtItsStartOfTheJobsThatHaveFailedWithoutIt) {
    ktl::register_ktl();
    for (const char *id : {"1", "2"}) {
        ASSERT_EQ(finalize_submit({.jobid = id}), finalize_submitted::queued);
        // Moves the ticket to the error state by hand, so that the failure exists before the
        // program starts.
        ASSERT_TRUE(finalize_marker_move(id, finalize_marker::ticket, finalize_marker::error));
    }
    // Looks through all toplevel windows, since the message may stand in a different one with and
    // without the queue widget. The list is freed here, the windows are not.
    auto is_told = [] {
        std::string texts;
        g_autoptr(GList) windows = gtk_window_list_toplevels();
        for (GList *node = windows; node; node = node->next)
            texts += visible_texts(GTK_WIDGET(node->data));
        return texts.find("Jobs with a problem: 2   Job 2 is not finalized.") != std::string::npos;
    };
    ktl::start_choices choices;
    choices.maker_mode = true;
    for (const int has_queue : {1, 0}) {
        global_prop.finalize_widget = has_queue;
        ktl_main(choices, [&](auto &) { EXPECT_TRUE(wait_until(is_told)) << has_queue; });
        ktl::reopen_main_loops();
        // The first round has set the exit flag; the second could not run with it.
        global_prop.ktl_exit = 0;
    }
}

TEST_F(MainProgram, SavesBothLogs) {
    write_file(env.home / "run.log", "before\n");
    // Opening a new log moves the existing one aside, so "before" becomes the content of the old
    // log, which is saved next to the chosen file with ".old" added.
    LogOpen(env.home / "run.log", LOG_OPEN_NEW, "test");
    choose_when_asked(env.home / "mine.log");
    ktl::save_log_files(top());
    EXPECT_THAT(read_file(env.home / "mine.log"), testing::EndsWith("Saved by user\n"));
    EXPECT_EQ(read_file(env.home / "mine.log.old"), "before\nSaved by user\n");
}

TEST(ViewerCommand, TakesTheFileAsOneWord) {
    // The file name replaces the placeholder after the command has been split, so its blanks do
    // not divide it and its "%n" is not read as a format. Without a placeholder it is added as the
    // last word, and a blank command gives no words.
    EXPECT_THAT(ktl::command_for_file("xpdf \"%%s\" -q", "a %n b"), ElementsAre("xpdf", "a %n b", "-q"));
    EXPECT_THAT(ktl::command_for_file("\"my viewer\" -q", "a b"), ElementsAre("my viewer", "-q", "a b"));
    EXPECT_THAT(ktl::command_for_file(" ", "a"), ElementsAre());

    temp_dir folder;
    const std::string browsed = folder / "my viewer";
    // The path must exist: a command that names an existing file is taken whole, although it has a
    // blank and no quotes.
    ASSERT_EQ(::symlink("/bin/true", browsed.c_str()), 0);
    EXPECT_THAT(ktl::command_for_file(browsed, "a"), ElementsAre(browsed, "a"));
}

} // namespace
