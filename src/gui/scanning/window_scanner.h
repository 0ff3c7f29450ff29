// A scan engine that belongs to a window: the main window, the capture pad or the scan tool.
//
// It tells the operator of progress, delays, warnings and errors, and of a sheet that has to be scanned
// again; it switches the program's state and its bit of global_flags, and ends the engine without a hang. The
// owner adds what becomes of the pages:
//
//     m.scanner.emplace(m.status, GLOBAL_SCAN_PAD, "capture-pad-");
//     m.scanner->on_main(SKV_AFTER_IMAGE_FUNC, [self](tvk_skv_scan_t &scan) { return show(self, scan); });
//     if (!m.scanner->refuses(flags)) { ...fill the engine's lists...; m.scanner->start(mode, 0); }
//
// and calls stop_and_wait() first thing in its "destroy". For the main thread, unless said otherwise.
#pragma once

#include "gui/signals/hotkey.h"
#include "skv-client/scan/skv_scan.h"

#include <atomic>
#include <functional>
#include <memory>

namespace ktl {

// Image, preview and info file of the page that the scanner holds, all checked. Add SKV_MODE_SCAN for a new
// one.
inline constexpr unsigned SCAN_MODE_PAGE = SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_INFO | SKV_MODE_KTL
                                           | SKV_MODE_CHECK_PREVIEW | SKV_MODE_CHECK_IMAGE;
inline constexpr int SCAN_COUNT_SINGLE = 0, SCAN_COUNT_BATCH = 100000;

// The modes of a parameter set: all settings, and those that a rescan can still change.
enum : unsigned { SCAN_SETTINGS = 1, RESCAN_SETTINGS = 2 };

// A sheet that this program has had scanned. Its scanner delivers it again until there is a newer one.
struct scanned_sheet {
    bool is_for_job = true; // scanned for one, or its pages have gone there
};

class window_scanner {
public:
    // `running_bit` is the owner's GLOBAL_SCAN_ bit; `prefix` begins the names of the engine's files.
    window_scanner(GtkWidget *status, std::uint32_t running_bit, cstr prefix);
    ~window_scanner();
    window_scanner(const window_scanner &) = delete;

    tvk_skv_scan_t *engine() const { return engine_.get(); }
    // The window's keys, if it has any.
    std::shared_ptr<hotkey_t> hotkey;

    // Once a run each, on the main thread. When `stopped` comes the scanner is free again, so it may ask and
    // wait.
    std::function<void()> started, stopped;
    // On the scan thread when the run ends, before an error is told: waits for the owner's work beside the
    // scan. False when that failed and said so; the engine's error, most likely the same, is then left out.
    std::function<bool()> finish_work = [] { return true; };
    // On the scan thread too, for each sheet: before it is scanned, and when all its images have come. False
    // ends the scan without the sheet.
    std::function<bool(tvk_skv_scan_t &)> begin_sheet = [](auto &) { return true; }, end_sheet = begin_sheet;
    // A slot of the engine that runs on the main thread while the scan waits; it ends the scan when the
    // program ends first. It must not wait for the operator, nor run a loop in another way. Slots for the
    // scan thread are set at the engine. Start, stop, status, warning, error, the delays and those for a
    // whole sheet are taken.
    void on_main(int slot, skv_scan_callback_t callback);
    // For the scan thread: shows a text, and with TVK_STATUS_POPUP_OK waits until it is confirmed or the
    // owner ends the scan.
    void tell(cstr text, unsigned flags);

    // From the start until `stopped`.
    bool is_running() const { return running_ || ending_; }
    // The guard of every command that must not run beside a scan, of whichever window, or a hotkey program,
    // with the flags of its signal. The operator is told why; the main loop may run meanwhile.
    bool refuses(std::uint32_t flags) const;

    // What a rescan would deliver, never null: the same one until a window asks this scanner for a new sheet.
    std::shared_ptr<scanned_sheet> held_sheet() const;
    // For the operator, beside the "Ready" of the run that has been started.
    std::string remark;

    void set_address(cstr host, cstr proxy);
    // Replaces the lines for the info files by workstation, user and this program's name.
    void set_page_info(cstr application);
    // False, and the operator is told, when it did not start.
    bool start(unsigned mode, int scan_count);
    // Holds the scan before its next sheet, where a session that lapses meanwhile costs nothing. Ends with
    // the run.
    void set_paused(bool paused) { paused_ = paused; }

    // Both end the hotkey commands too, and return at once.
    void stop();
    void soft_stop(); // the images that the scanner has still come
    // Ends after the sheet that is being scanned.
    void batch_stop();
    // Stops, and runs the main loop until `stopped` has come. Hold a reference to the owner.
    void stop_and_wait();

private:
    void set_reporting_callbacks();
    void set_sheet_callbacks();
    int wait_while_paused(tvk_skv_scan_t &scan);
    int report_status(tvk_skv_scan_t &scan);
    void report_error(const tvk_skv_scan_t &scan);
    std::string what_to_repeat() const;
    void post(std::function<void()> func);
    void finish_after_input();
    void finish();

    GtkWidget *const status_;
    const std::uint32_t running_bit_;
    const std::shared_ptr<tvk_skv_scan_t> engine_ = skv_scan_new(nullptr, nullptr, nullptr);
    std::shared_ptr<void> running_; // what a run posted counts for as long as this lives
    std::weak_ptr<void> run_;       // the same, for the scan thread
    std::atomic<int> ending_ = 0;
    std::atomic<bool> paused_ = false;
    enum class sheet { none, awaited, taken }; // by the scanner; none also when all its images have come
    std::atomic<sheet> sheet_ = sheet::none;
    std::atomic<bool> lost_page_ = false; // finish_work failed
};

} // namespace ktl
