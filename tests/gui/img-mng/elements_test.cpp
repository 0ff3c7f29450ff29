/*
 * Runs image manager widgets that stand inside interface scripts, as an operator's window would
 * hold them, and checks what reaches the job on disk. One group builds a page form directly and
 * passes page settings through it. Another loads a script that joins a manager to a scan thread by
 * signal names, with a scanner server that belongs to the test; signals start a scan, and its end
 * is seen through a change of the script state. The last test puts a form beside each page and
 * follows a typed value into the names of other pages.
 */
#include "manager_fixture.h"

#include "gui/fields/register.h"
#include "gui/img-mng/elements.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/img-mng/register.h"
#include "gui/script/register.h"
#include "gui/script/tvk_script.h"
#include "skv-client/parameters/skv_par.h"
#include "test-support/scripted_scanner.h"
#include "test-support/skv_srv.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

// The manager and the scan thread are joined by nothing but signals: the thread is told the names
// under which to send the steps of a page, and the manager listens to those of the img-mng family.
// Both report to "status". The job and the settings come in through the two variables at the top,
// which the tests fill.
constexpr const char *scanning_script = R"(
version 1
no_check
variable "ktl-job-t" "job";
variable "skv-par-t" "settings";
item vbox "root" {
  item img_mng "pages" { signal_status = "status"; }
  item scan_thread "scanner" {
    var_ktl_job = "job";
    var_skv_par = "settings";
    signal_status = "status";
    signal_begin = "img-mng-signal-begin";
    signal_new_image = "img-mng-signal-new-image";
    signal_data = "img-mng-signal-data";
    signal_commit = "img-mng-signal-commit";
    signal_abort = "img-mng-signal-abort";
  }
}
)";

class PageForm : public gui_test {};

// The page already holds "past" for the day while the field's format is "today", so the two
// sources compete. With IMG_CMD_PAGE and IMG_CMD_JOB the stored "past" must win; with
// IMG_CMD_NEW_JOB the result must be "today".
TEST_F(PageForm, OnlyANewJobGetsTheDateOfToday) {
    ktl::register_script();
    ktl::register_fields();
    write_file(env.home / "form", R"(version 1 no_check variable "ktl-cfg-t" "ktl-cfg-img-event";
        item vbox "img_event_vbox" { item cfg_box "img_event_cfg_box" { ktl_cfg = "ktl-cfg-img-event";
          signal_set_cfg = "signal-img-event-set-cfg"; signal_get_cfg = "signal-img-event-get-cfg";
          signal_set_group0 = "signal-img-event-set-group0";
          item cfg_date "day" { var = "day"; group = "persistent"; format = "today"; } } })");
    for (auto [values, date] :
         {std::pair{IMG_CMD_PAGE, "past"}, {IMG_CMD_JOB, "past"}, {IMG_CMD_NEW_JOB, "today"}}) {
        auto page = ktl_cfg_new(env.home / "page", 0);
        ktl_cfg_id_set_str(&page->item, "T.persistent.day", "past");
        GtkWidget *form = tvk_img_cmd_new();
        // The kind of values is set before the script is loaded, so it is known when the fields
        // are made.
        tvk_img_cmd_set_init(form, values);
        ASSERT_EQ(tvk_img_cmd_set_script(form, env.home / "form", "T"), 1);
        tvk_img_cmd_get_cfg(form, page.get());
        tvk_img_cmd_set_cfg(form, page.get()); // as after the edit of another field
        EXPECT_EQ(ktl_cfg_id_get_str(&page->item, "T.persistent.day", ""), date) << values;
        gtk_widget_destroy(show(form));
    }
}

class Elements : public manager_fixture {
protected:
    // The order matters: the elements are registered before the script that names them is read,
    // the listeners stand before a signal can be missed, and the job variable is set before
    // "signal-setup" makes the script use it.
    void SetUp() override {
        ktl::register_script();
        ktl::register_img_mng();
        write_tiff(scanner.folder() / "image.tif", {.width = 248, .height = 350});
        write_jpeg(scanner.folder() / "preview.jpg", {.width = 248, .height = 350});
        script = show(tvk_script_from_mem(scanning_script, "root", nullptr));
        manager = find(script, "TvkImgMng");
        // Status texts are collected line by line here, whereas show_manager() of the fixture
        // keeps the last one. A test can therefore look for a message that others have followed.
        ktl_script_signal_add(top(), "status", [this](const script_signal_call_t &call) {
            said += static_cast<ktl_script_status_msg_t *>(call.user_data)->ptr + std::string("\n");
        });
        // Counts the returns to the ready state. The fixture's constructor had already set that
        // state before this listener existed, so its change is not counted.
        ktl_script_signal_add(top(), "signal-script-state-changed", [this] {
            scans += ktl_script_signal_get_current_state() == SCRIPT_SIGNAL_STATE_SCAN_READY;
        });
        tvk_script_var_set(script, "ktl-job-t", "job", &scan_job);
        ktl_script_signal_send("signal-setup");
        ASSERT_TRUE(open(job.capture));
    }
    // The count is not reset between scans, so this tells the end of the first scan in a test and
    // would return at once for a second.
    [[nodiscard]] bool scan_ended() {
        return wait_until([&] { return scans > 0; });
    }

    // Declared ahead of scan_job, whose initializer asks it for the host; members are built in the
    // order of declaration.
    skv_srv scanner;
    ktl_job_t scan_job{.host = scanner.host()};
    GtkWidget *script = nullptr;
    int scans = 0;
};

TEST_F(Elements, AScriptScansIntoTheJob) {
    ktl_script_signal_send("signal-single-scan");
    ktl_script_signal_send("signal-single-scan"); // refused: one scan runs
    ASSERT_TRUE(scan_ended() && drawn());
    ASSERT_EQ(store().count(), 1) << said;
    // One scanned page brings three files: the image, its preview and the information about it.
    EXPECT_EQ(store().entry(1).flag, IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW | IMG_FLAG_INFO);
    EXPECT_EQ(page_info_get(store().file(1, IMG_DATA_INFO), "scanner_address"), scanner.host());
    EXPECT_TRUE(tvk_view_if_image_present(view(0)));

    // The switch travels as an integer inside the user_data pointer. The append signal after it
    // carries no data, and the mode is still replace.
    EXPECT_EQ(ktl_script_signal_send("img-mng-signal-replace", nullptr, {.user_data = GINT_TO_POINTER(1)}),
              1);
    EXPECT_EQ(ktl_script_signal_send("img-mng-signal-append"), 1);
    EXPECT_EQ(tvk_img_mng_get_mode(manager), IMG_MODE_REPLACE);
    // Sent like this, the steps lack the message structure that comes with a step of the scan
    // thread, so the manager must get along without it and answer 0.
    for (const char *step : {"begin", "new-image", "data", "commit", "abort"}) // as a hotkey sends them
        EXPECT_EQ(ktl_script_signal_send(std::string("img-mng-signal-") + step), 0);
}

TEST_F(Elements, ABatchEndsWhenItsPagesCannotBeStored) {
    // A plain file takes the name of the images folder, so storing the first page fails.
    write_file(job.capture + "/images", "not a folder");
    ktl_script_signal_send("signal-batch-scan");
    ASSERT_TRUE(scan_ended());
    EXPECT_THAT(said, HasSubstr("was not stored"));
    EXPECT_EQ(store().count(), 0);
    // The failed page must not leave its transaction open, or the manager would stay busy for
    // whoever comes next.
    EXPECT_FALSE(tvk_img_mng_trans_aktiv(manager));
}

// The stop is sent while the image file of a page is being handed over, which is after the page
// was begun and before it was committed. The manager must still come out without an open
// transaction.
TEST_F(Elements, AStopInTheMiddleOfAPageFreesTheManager) {
    ktl_script_signal_add(top(), "img-mng-signal-data", [](const script_signal_call_t &call) {
        // The signal comes for other files of the page too, so the type picks out the image.
        if (static_cast<ktl_script_img_mng_msg_t *>(call.user_data)->typ == IMG_DATA_IMAGE)
            ktl_script_signal_send("signal-scan-stop");
    });
    ktl_script_signal_send("signal-batch-scan");
    ASSERT_TRUE(scan_ended());
    EXPECT_FALSE(tvk_img_mng_trans_aktiv(manager));
}

TEST_F(Elements, SendsItsSettingsAndGoesOnAfterAWarning) {
    scripted_scanner warning;
    for (const char *path :
         {"/cgi/skvinfo", "/cgi/set", "/cgi/get", "/cgi/check", "/cgi/sendcmd", "/cgi/skvclose"})
        warning.on(path, text_reply("Status: OK\r\n"));
    warning.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
    // The scan command answers with a warning in place of OK. The page must be fetched and stored
    // all the same, and the text must reach the operator.
    warning.on("/cgi/scan", text_reply("Status: WARNING 140: Lamp is cold\r\n"));
    for (const char *path : {"/cgi/preview", "/cgi/image"})
        warning.on(path, body_reply("image/jpeg", read_file(scanner.folder() / "preview.jpg")));
    scan_job.host = warning.host();
    // Setup is sent a second time because SetUp() had already sent it with the host of the other
    // scanner.
    ktl_script_signal_send("signal-setup");
    const auto settings = std::make_shared<skv_par_t>();
    // Of this line, the name and the current value go to the scanner: it becomes "dpi:400" in the
    // job, and the request is "/cgi/set?1+dpi:400", where 1 is the ID that skvopen gave.
    skv_par_add_entry_from_str(settings.get(), "dpi: 400 [enum] 300 400", 1);
    tvk_script_var_set(script, "skv-par-t", "settings", settings.get());

    ktl_script_signal_send("signal-single-scan");
    ASSERT_TRUE(scan_ended());
    EXPECT_EQ(scan_job.settings, "dpi:400");
    EXPECT_THAT(warning.targets(), testing::Contains("/cgi/set?1+dpi:400"));
    EXPECT_THAT(said, HasSubstr("Lamp is cold"));
    EXPECT_EQ(store().count(), 1) << said;
}

TEST_F(Elements, TheScriptMayGoInTheMiddleOfABatch) {
    // Linux keeps one entry in this folder for each thread of the process, so the count falls back
    // to its old value once the scan thread has ended.
    auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
    const auto before = threads();
    ktl_script_signal_send("signal-batch-scan");
    // Waits until two pages at least are stored and a further one is open, so that the script is
    // destroyed in the middle of a page.
    ASSERT_TRUE(wait_until([&] { return store().count() > 1 && tvk_img_mng_trans_aktiv(manager); }));
    gtk_widget_destroy(script);
    said.clear();
    // With the script gone, this signal must start nothing: no status may arrive, and the number
    // of threads must go back.
    ktl_script_signal_send("signal-single-scan");
    EXPECT_TRUE(wait_until([&] { return threads() <= before; }));
    EXPECT_EQ(said, "");
    // Opened anew from the folder, the job still has the pages that were stored before the script
    // went.
    EXPECT_GT(img_store::open(job.capture)->count(), 1);
}

using PageIndexForm = manager_fixture;

// The manager stands on page 3 of 3 with two cells, so cells 0 and 1 show pages 2 and 3. Typing
// "B" as the chapter of page 2 carries over to page 3, which becomes "B/2", the second page of
// that chapter. Page 1 keeps "A".
TEST_F(PageIndexForm, StoresIntoItsOwnPageAndRenamesTheOthers) {
    ktl::register_script();
    ktl::register_fields();
    // Both scripts must lie in the job folder before start_with() opens the job.
    write_file(job.capture + "/job/t/num-script", chapter_script);
    write_file(job.capture + "/job/t/page-index-script", R"(
        version 1
        no_check
        variable "ktl-cfg-t" "ktl-cfg-img-event";
        item vbox "img_event_vbox" {
          top = 1;
          item cfg_box "img_event_cfg_box" {
            orientation = 2;
            signal_set_cfg = "signal-img-event-set-cfg";
            signal_get_cfg = "signal-img-event-get-cfg";
            signal_changed = "signal-img-event-changed";
            signal_set_group0 = "signal-img-event-set-group0";
            ktl_cfg = "ktl-cfg-img-event";
            label_x = 140;
            entry_x = 100;
            item cfg_entry "Chapter" { label = "Chapter"; var = "chapter"; group = "persistent"; typ = "str"; }
          }
        })");
    start_with({"a", "b", "c"});
    auto field = [&](std::size_t cell) {
        return GTK_ENTRY(find(find(self().m.cells[cell], "TvkImgCmd"), "GtkEntry"));
    };
    for (GtkWidget *cell : self().m.cells)
        click(cell, "Open/Close");
    // Names are worked out apart from the edit, so the test waits until they have caught up to
    // page 3 before it types and again before it reads.
    ASSERT_TRUE(wait_until([&] { return self().m.names->has_caught_up(3); }));
    gtk_entry_set_text(field(0), "B");
    ASSERT_TRUE(wait_until([&] { return self().m.names->has_caught_up(3); }));
    EXPECT_STREQ(gtk_entry_get_text(field(1)), "B");
    EXPECT_EQ(tvk_img_mng_get_current_display_name(manager), "B/2");
    tvk_img_mng_move_pos1(manager);
    EXPECT_STREQ(gtk_entry_get_text(field(0)), "A");
    ASSERT_TRUE(drawn());
    keep_screenshot(top(), "img-mng-form");
}

} // namespace
