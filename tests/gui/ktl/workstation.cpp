/*
 * Runs a KTL main window against a simulated scanner, so that tests can work it by signals and
 * read the outcome as plain numbers. The constructor registers the handlers, builds the window,
 * lays on sheet 1, selects the scanner and opens a job. A sheet's number travels as the width of
 * its JPEG: lay_on() writes it, a scan brings it into the job, and pages() reads it back. Status
 * texts gather in told_, which is_told() uses up from the front.
 */
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "gui/dialog/register.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/ktl/register.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/script/register.h"
#include "gui/signals/register.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/register.h"
#include "gui/toolkit/tvk_top.h"
#include "image/tvk_img_check.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"

#include <algorithm>

namespace ktl::test {

namespace {

// Added to a sheet's number to give its width in pixels: sheet 7 is 107 wide, and pages() takes
// 100 off again.
constexpr int narrowest_sheet = 100;

} // namespace

workstation::workstation(const std::string &capture_root, bool with_queue) {
    ktl_script_signal_all_free();
    for (auto add : {register_toolkit, register_signals, register_script, register_dialog, register_ktl})
        add();
    global_prop.finalize_widget = with_queue;
    global_prop.sidebar_in_ktl = 1;
    ktl_env_cfg_set_str(nullptr, "KtlProperties.CapturePath", capture_root + "/R&D 50%25");
    window = tvk_top_new(1280, 720);
    ktl = ref(TVK_KTL(tvk_ktl_new(window)));
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(ktl.get()));
    gtk_widget_show_all(window);
    // Each change of a visible status label is appended to told_, so a message that has been
    // replaced by the time is_told() looks is still found.
    for (GtkWidget *label : visible_widgets(ktl->m.status))
        if (GTK_IS_LABEL(label))
            connect(label, "notify::label", label,
                    [this, label] { told_ += gtk_label_get_text(GTK_LABEL(label)) + std::string("\n"); });
    lay_on(1);
    ktl_script_signal_send("signal-ktl-scanner-select", "ScannerAddress=" + scanner.host());
    new_job();
}

workstation::~workstation() {
    const int quick = global_prop.ktl_exit_quick; // a test that wants no questions at the end has set it
    reopen_main_loops();
    // The value read above goes back before the window is destroyed, whatever reopen_main_loops()
    // has made of it. The reset at the end keeps it from the next test.
    global_prop.ktl_exit_quick = quick;
    gtk_widget_destroy(window);
    ktl_connect_clear_cache();
    global_prop.ktl_exit_quick = 0;
}

std::string workstation::new_job() {
    ktl_script_signal_send("signal-ktl-job-create-with-template", "template=book&debug=1");
    ktl_script_signal_send("signal-script-settings-set", "fileformat:jpeg");
    ktl->m.image_pause = ktl->m.batch_delay = ktl->m.batch_start_delay = 0;
    return ktl->m.job_file.value();
}

void workstation::lay_on(int sheet) {
    for (const char *name : {"image.jpg", "preview.jpg"})
        write_jpeg(scanner.folder() / name, {.width = narrowest_sheet + sheet, .height = 140});
}

bool workstation::wait_for_scan_end() {
    return wait_until([this] { return !ktl->m.scanner->is_running(); });
}

void workstation::scan(int sheet, cstr signal, cstr msg) {
    lay_on(sheet);
    ktl_script_signal_send(signal, msg);
    EXPECT_TRUE(wait_for_scan_end());
}

void workstation::start_batch(int pages) {
    // Taken before the signal goes out, so that pages already in the job do not count: with 2
    // pages, start_batch(3) waits for 5.
    const int wanted = page_count() + pages;
    ktl_script_signal_send("signal-ktl-batch-scan");
    EXPECT_TRUE(wait_until([&] { return page_count() >= wanted; }));
}

int workstation::page_count() const {
    return tvk_img_mng_get_images(ktl->m.img_mng);
}

long workstation::scans() {
    return std::ranges::count_if(
        scanner.lines(), [](const std::string &line) { return line.find("skvscan entry") != line.npos; });
}

bool workstation::is_told(const std::string &text) {
    std::size_t place = 0;
    const bool came = wait_until([&] { return (place = told_.find(text)) != told_.npos; });
    // Drops the text up to the end of the match, so the same words must come anew to be found
    // again. Without a match nothing is erased.
    told_.erase(0, came ? place + text.size() : 0);
    return came;
}

std::string workstation::pages() {
    GtkWidget *manager = ktl->m.img_mng;
    const int current = img_mng::manager(manager).m.current;
    std::string sheets;
    for (int pos = 0; pos < page_count(); pos++) {
        tvk_img_mng_move_goto(manager, pos);
        int width = 0;
        if (tvk_img_mng_get_current_image_format(manager) != IMG_TYPE_PLACEHOLDER) {
            EXPECT_TRUE(gdk_pixbuf_get_file_info(
                tvk_img_mng_get_current_image_file_name(manager).value().c_str(), &width, nullptr));
        }
        sheets.append(pos ? " " : "").append(width ? std::to_string(width - narrowest_sheet) : "_");
    }
    // m.current counts from 1 and the goto from 0, hence the minus one. The loop has moved through
    // the pages, and the test's own page must be current again.
    tvk_img_mng_move_goto(manager, current - 1);
    return sheets;
}

} // namespace ktl::test
