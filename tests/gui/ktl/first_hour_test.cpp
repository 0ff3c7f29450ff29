// What the main window tells somebody who has never seen it, from the first page to the finished files.
#include "test-ktl/workstation.h"

#include "base/process/child.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/img-mng/img_view.h"
#include "gui/queue/finalize_window.h"
#include "gui/signals/register.h"
#include "gui/view/view_parts.h"
#include "job/job_files.h"
#include "test-gui/gui_test.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

class FirstHour : public gui_test {
protected:
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // What stands in the place of a page.
    std::string hint(std::size_t view) {
        // A view loads its image in its own time, so the text is read only when it is no longer
        // busy. A view with an image gives the empty string, which lets a test tell "page shown"
        // from "hint shown".
        const auto &cells = ktl::img_mng::manager(m.img_mng).m.cells;
        GtkWidget *shown = tvk_img_view_get_view(cells.at(view));
        EXPECT_TRUE(wait_until([=] { return !tvk_view_busy(shown); }));
        return tvk_view_if_image_present(shown) ? "" : TVK_VIEW(shown)->m.draw->m.text;
    }

    std::optional<workstation> station{std::in_place, env.home.path(), true};
    // Refers into the first workstation. A test that replaces the station has to go through
    // station->ktl->m from then on.
    decltype(TvkKtl::m) &m = station->ktl->m;
};

TEST_F(FirstHour, AViewWithoutAPageSaysWhatComesNext) {
    EXPECT_EQ(hint(0), "F5 scans the first page");
    xdotool(pointer_to(m.status, 5, 5));
    xdotool({"key", "F5"});
    // The key arrives some time after xdotool returns, so the test waits first for the page to
    // appear and then for the scan to end.
    ASSERT_TRUE(wait_until([&] { return station->page_count() == 1; }) && station->wait_for_scan_end());
    EXPECT_EQ(hint(0), "");
    EXPECT_EQ(hint(1), "F5 scans the next page");

    // The same job opened as a viewer cannot scan, so the empty second view names the way to a
    // scanner and no longer F5.
    ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), m.job_file, KTL_MODE_VIEWER), 0);
    EXPECT_THAT(hint(1), HasSubstr("Scan > Choose scanner"));
    tvk_ktl_close_job(station->ktl.get());
    for (std::size_t view : {0, 1})
        EXPECT_EQ(hint(view), "Job > New begins a book");
    keep_screenshot(station->window, "first-hour-no-job");
}

TEST_F(FirstHour, TheSidebarStaysAsItWasLeft) {
    // Open means that the button is found. Since jobs and clicks rebuild the window step by step,
    // it settles first.
    auto is_open = [&] {
        settle();
        return find(m.sidebarBox, "Single scan") != nullptr;
    };
    EXPECT_TRUE(is_open());
    // The first click closes the sidebar and the second opens it again. Each state has to outlast
    // both a new job and a finalized one.
    for (bool open : {false, true}) {
        real_click(find(m.sidebarBox, "Open/Close Sidebar"));
        EXPECT_EQ(is_open(), open);
        station->new_job();
        EXPECT_EQ(is_open(), open);
        ktl_script_signal_send("signal-ktl-finalize");
        EXPECT_EQ(is_open(), open);
    }
}

TEST_F(FirstHour, AFinalizedJobTellsWhereItsFilesAre) {
    const std::string id = ktl_job_split_job_id(m.job_file).value();
    station->scan(1);
    xdotool(pointer_to(m.status, 5, 5));
    xdotool({"key", "ctrl+j"});
    ASSERT_TRUE(station->is_told("The files of job " + id + " are in "));
    // The folder is read from the ticket of the finished job, and the status line must name the
    // same one.
    const std::string folder = finalize_read_ticket(id, finalize_marker::ready).value().image_path;
    EXPECT_TRUE(station->is_told(folder));
    EXPECT_FALSE(std::filesystem::is_empty(folder));

    // The scans of the next job would hide the news about the last one.
    station->new_job();
    station->scan(1);
    const std::string failing = ktl_job_split_job_id(m.job_file).value();
    // The first job's files already have these names in the folder, so merging fails with a double
    // file name.
    ktl_script_signal_send("signal-ktl-finalize-merge"); // with the files of the same names
    station->new_job();
    // The batch is running when the failure arrives. Its news must be held back until the batch
    // stops, so the wait for the error status comes before the look at the status line.
    station->start_batch(1);
    ASSERT_TRUE(wait_until([&] { return finalize_get_status(failing) == FINALIZE_ERROR; }));
    settle();
    EXPECT_EQ(visible_texts(m.status).find(failing), std::string::npos);
    ktl_script_signal_send("signal-batch-stop");
    const std::string failure = "Job " + failing + " is not finalized. ERROR: double file name";
    EXPECT_TRUE(station->is_told(failure));

    // The next good end takes nothing away.
    const std::string next = ktl_job_split_job_id(m.job_file).value();
    // Without the old files the names are free and this job ends well. The status then shows the
    // good news first, three spaces, and the failure that nobody has acknowledged yet.
    std::filesystem::remove_all(folder);
    ktl_script_signal_send("signal-ktl-finalize");
    EXPECT_TRUE(station->is_told("The files of job " + next + " are in " + folder + "   " + failure));
    // An idle text has a lower claim than the failure, so "Ready" must not replace it, nor may the
    // change of user clear it.
    tvk_status_put(m.status, "Ready", TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
    ktl_script_signal_send("signal-script-user-changed"); // whoever asked for it may come back now
    EXPECT_TRUE(station->is_told(failure));
}

TEST_F(FirstHour, TheQueueStartsAsAnIconAndComesWhenCalled) {
    start_window_manager();
    // The first station was made without a window manager. A new one is needed for its windows to
    // be managed, and for the queue to start as an icon.
    station.reset();
    station.emplace(env.home.path(), true);
    GtkWidget *queue = gtk_widget_get_toplevel(finalize_get_widget());
    // Asks the X server and not GTK whether a window of exactly this title is visible, as an
    // iconified window may still count as shown for GTK. The search fails when it finds none.
    auto is_on_screen = [] {
        return ktl::run_child({"xdotool", "search", "--onlyvisible", "--name", "^Finalize$"}).ok();
    };
    // The window manager comes to a click when it has placed all new windows: then the keyboard stays here.
    real_click(station->ktl->m.status);
    ASSERT_TRUE(wait_until([&] { return gtk_window_is_active(GTK_WINDOW(station->window)); }));
    EXPECT_FALSE(is_on_screen());
    xdotool({"key", "alt+u"});
    EXPECT_TRUE(wait_until([&] { return is_on_screen() && gtk_window_is_active(GTK_WINDOW(queue)); }));
    // Shared with the handler, which holds its own copy of the pointer, so the text is valid
    // whenever the question comes.
    const auto question = std::make_shared<std::string>();
    when_shown("TvkYesNo", [=](GtkWidget *box) {
        *question = visible_texts(box);
        click(box, "No");
    });
    // Closing the queue's window would end the program, so it asks first, and "No" leaves
    // everything running.
    close_window(queue);
    EXPECT_THAT(*question, HasSubstr("This ends the whole program"));
}

} // namespace
