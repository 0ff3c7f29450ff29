#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "gui/img-mng/img_mng.h"
#include "gui/signals/register.h"
#include "job/job_files.h"
#include "test-gui/list_rows.h"
#include "test-ktl/workstation.h"

#include <fstream>

using namespace ktl::test;

namespace {

class JobCommands : public gui_test {
protected:
    std::optional<workstation> station{std::in_place, KTL_ENV->home + "/scans"};
    decltype(TvkKtl::m) &m = station->ktl->m;
    std::string first = m.job_file.value();

    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }
};

TEST_F(JobCommands, ANewJobTakesThePlaceOfTheOpenOneUnlessCancelled) {
    station->scan(1);
    answer_when_shown("TvkJob", "Cancel");
    ktl_script_signal_send("signal-ktl-job-create");
    EXPECT_EQ(m.job_file, first);
    EXPECT_EQ(station->pages(), "1");

    when_shown("TvkJob", [](GtkWidget *window) { real_click(find(window, "Create")); });
    ktl_script_signal_send("signal-ktl-job-create");
    EXPECT_NE(m.job_file, first);
    station->scan(2);
    EXPECT_EQ(station->pages(), "2");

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

TEST_F(JobCommands, WorkOnPagesIsFinishedBeforeTheJobCloses) {
    station->scan(1);
    ASSERT_EQ(ktl_script_signal_send("signal-img-mng-duplicate-image"), 0);
    ASSERT_EQ(tvk_ktl_open_job(station->ktl.get(), first, KTL_MODE_VIEWER), 0);
    EXPECT_EQ(station->pages(), "1 1");
}

TEST_F(JobCommands, AJobThatWentToTheQueueStaysClosed) {
    station->scan(1);
    when_shown("TvkJob", [](GtkWidget *window) {
        EXPECT_TRUE(gtk_widget_get_mapped(find(window, "image-path")));
        click(window, "Start finalize job");
    });
    ktl_script_signal_send("signal-ktl-job-edit", "image_names");
    EXPECT_TRUE(finalize_active(ktl_job_split_job_id(first)));
    EXPECT_EQ(m.job_file, std::nullopt);

    std::string second = station->new_job();
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
        click(browser, "Show all");
        select_row(browser, ktl_job_split_job_id(second).value());
        answer_when_shown("TvkYesNo", "Yes");
        click(browser, "Delete");
        click(browser, "Close");
    });
    ktl_script_signal_send("signal-ktl-job-browser-delete");
    EXPECT_EQ(m.job_file, std::nullopt);
}

TEST_F(JobCommands, AFinalizedJobThatCanTakePagesAgainCountsAsModified) {
    const std::string id = ktl_job_split_job_id(first).value();
    when_shown("TvkJobBrowser", [&](GtkWidget *browser) {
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
    std::ofstream(finalize_marker_path(id, finalize_marker::ready));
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
        tvk_img_mng_finish_work(m.img_mng);
        EXPECT_EQ(finalize_get_status(id), status) << "step " << number;
        number++;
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
    EXPECT_NE(
        ktl_cfg_get_str_from_file(ktl::job_template_path("atlas"), "settings", "Ktl.SettingsDefault", ""),
        "");
    ktl_script_signal_send("signal-ktl-job-create-with-template", "template=atlas&debug=1");
    EXPECT_EQ(tvk_split_file_part(m.job_files_path), "atlas");
}

} // namespace
