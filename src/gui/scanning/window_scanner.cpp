/*
 * Runs one window's scans: start() prepares the engine and launches its thread, whose callbacks
 * come back here. They follow the current sheet in sheet_, put messages in the status line and
 * pass work on widgets to the main thread through post(). The stop callback posts finish(), which
 * frees the window for the next scan and calls `stopped`. The token running_ exists from start()
 * to finish(), and posted work is dropped once it is gone. What sheet_ and lost_page_ hold at the
 * end decides whether the operator is told to scan again.
 */
#include "gui/scanning/window_scanner.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "common/model_cfg.h"
#include "common/modes.h"
#include "common/status_str.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

#include <map>

using namespace std::chrono_literals;

namespace ktl {

namespace {

constexpr unsigned info = TVK_STATUS_DISPLAY | TVK_STATUS_INFO;
constexpr unsigned popup = TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK;

// The one that a scanner holds, by its address. On the main thread.
std::shared_ptr<scanned_sheet> &sheet_at(const std::string &host) {
    // Static, so that all windows with the same address share one entry. References into a
    // std::map stay valid when others are added, which lets callers assign through the result.
    static std::map<std::string, std::shared_ptr<scanned_sheet>> sheets;
    std::shared_ptr<scanned_sheet> &sheet = sheets[host];
    if (!sheet)
        sheet = std::make_shared<scanned_sheet>();
    return sheet;
}

std::string host_of(const tvk_skv_scan_t &scan) {
    return skv_scan_get_host(&scan).value_or("");
}

} // namespace

window_scanner::window_scanner(GtkWidget *status, std::uint32_t running_bit, cstr prefix)
    : status_(status), running_bit_(running_bit) {
    skv_scan_set_customer_flags(engine(), KTL_ENV ? KTL_ENV->skv_customer_flags : 0);
    skv_scan_set_pedantic(engine(), global_prop.pedantic);
    skv_scan_set_prefix(engine(), prefix);
    set_reporting_callbacks();
    set_sheet_callbacks();
}

window_scanner::~window_scanner() {
    stopped = nullptr; // its owner is half gone
    // The callbacks hold `this` and the thread uses the engine, so the thread must have ended
    // before the engine is freed.
    stop_and_wait();
    skv_scan_free(engine_);
}

void window_scanner::set_reporting_callbacks() {
    auto set = [this](int slot, skv_scan_callback_t callback) {
        skv_scan_set_callback(engine(), slot, std::move(callback));
    };
    set(SKV_STATUS_FUNC, [this](tvk_skv_scan_t &scan) { return report_status(scan); });
    set(SKV_WARNING_FUNC, [this](tvk_skv_scan_t &scan) {
        const std::string text = skv_scan_warnings_text(scan, status_text);
        LogPrint(1, "scan_warning_func: code %d %s\n", scan.error.load(), text.c_str());
        tell(text, popup | TVK_STATUS_WARNING);
        return 0;
    });
    set(SKV_ERROR_FUNC, [this](tvk_skv_scan_t &scan) {
        post([] {
            signal_hotkey_set_stop();
            ktl_script_signal_file_test_stop();
        });
        // When finish_work fails, the error is not reported here; the lost page shows up in the
        // advice that finish() adds to "Ready".
        lost_page_ = !finish_work();
        if (!lost_page_)
            report_error(scan);
        return 0;
    });
    for (auto [slot, code] : {std::pair{SKV_BATCH_DELAY_FUNC, STATUS_BATCH_DELAY},
                              {SKV_BATCH_START_DELAY_FUNC, STATUS_BATCH_START_DELAY}})
        set(slot, [this, code = code](tvk_skv_scan_t &scan) {
            tell(status_format(status_text(code), scan.status), info);
            return 0;
        });
    set(SKV_STOP_FUNC, [this](tvk_skv_scan_t &) {
        // finish_work stands first so that it is called in any case; the second operand keeps a
        // loss that the error callback has already found.
        lost_page_ = !finish_work() || lost_page_;
        // The thread does not wait for this, so that whoever waits for the thread never waits for himself.
        post([this] { finish_after_input(); });
        return 0;
    });
}

void window_scanner::set_sheet_callbacks() {
    // Sets the engine's error and returns the same code, since the assignment yields its value.
    const auto refuse = [](tvk_skv_scan_t &scan) { return scan.error = SKV_API_ERR_INTERUPTED; };
    skv_scan_set_callback(engine(), SKV_GET_PAR,
                          [this](tvk_skv_scan_t &scan) { return wait_while_paused(scan); });
    skv_scan_set_callback(engine(), SKV_SCAN_SEQ_START_FUNC, [=, this](tvk_skv_scan_t &scan) {
        if (!begin_sheet(scan))
            return refuse(scan);
        // Without the scan bit no page is waited for, so the sheet counts as taken from the start.
        // Otherwise report_status moves it from awaited to taken.
        sheet_ = scan.mode & SKV_MODE_SCAN ? sheet::awaited : sheet::taken;
        if (sheet_ == sheet::awaited) // it may be another one from now on, though nobody can tell yet
            post_to_main_thread([host = host_of(scan)] {
                // A new object with the old contents: whoever kept the earlier pointer can see
                // that it is no longer the current one, while is_for_job keeps its value until a
                // page is really scanned.
                sheet_at(host) = std::make_shared<scanned_sheet>(*sheet_at(host));
            });
        return 0;
    });
    skv_scan_set_callback(engine(), SKV_SCAN_SEQ_END_FUNC, [=, this](tvk_skv_scan_t &scan) {
        if (!end_sheet(scan))
            return refuse(scan);
        // Reached only when end_sheet accepted the sheet. After a refusal sheet_ stays set, and
        // the operator is asked to repeat it.
        sheet_ = sheet::none;
        return 0;
    });
}

int window_scanner::wait_while_paused(tvk_skv_scan_t &scan) {
    if (!paused_)
        return 0;
    LogPrint(1, "SCAN_CB: scan_status_func: Pause\n");
    tell(lingo_get_string("scan_status", "Pause scan"), info); // over what the last sheet said
    // A gentle stop lets a single scan bring its page.
    const auto is_over = [&scan] { return scan.batch_stop && scan.scan_count > SCAN_COUNT_SINGLE; };
    // The wait on the stop flag is also the sleep, so a full stop ends the pause at once, while a
    // resume or a batch stop is noticed within about 50 ms.
    while (paused_ && !is_over() && !global_prop.ktl_exit && !scan.stop.wait_for(50ms)) {
    }
    return is_over() || scan.stop.is_set();
}

int window_scanner::report_status(tvk_skv_scan_t &scan) {
    const int status = scan.status;
    if (status == SKV_STATUS_SCANNED && sheet_ == sheet::awaited) {
        sheet_ = sheet::taken;
        // Uses post_to_main_thread and not post(), as the lambda holds only copies: the mark is
        // set even if the run has ended by then.
        post_to_main_thread([host = host_of(scan), is_for_job = running_bit_ == GLOBAL_SCAN_KTL] {
            sheet_at(host)->is_for_job = is_for_job;
        });
    }
    const bool scanner_is_slow = status == SKV_STATUS_SCAN_AGAIN,
               needs_operator = status == SKV_STATUS_CONFIRM_1 || status == SKV_STATUS_CONFIRM_2;
    // The confirm states carry the popup flag, so tell() holds the scanning thread until the
    // operator has answered.
    tell(status_text(tvk_skv_scan_to_ktl_stat(status)), scanner_is_slow ? info
                                                        : needs_operator
                                                            ? popup | TVK_STATUS_INFO
                                                            : TVK_STATUS_DISPLAY | TVK_STATUS_WORK);
    return 0;
}

void window_scanner::report_error(const tvk_skv_scan_t &scan) {
    const int code = scan.error;
    std::string text = status_text(code);
    LogPrint(1, "scan_error_func: code %d %s\n", code, text.c_str());
    // Leaves without a box and without advice; finish() still adds the advice to "Ready".
    if (code == SKV_API_ERR_INTERUPTED || code == SKV_ERR_STOP_PRESSED) // no news to confirm
        return tell(text, info);
    if (code == SKV_ERR_ERR_SCANNER)
        text = skv_scan_build_status_text(&scan, text);
    if (const std::string advice = what_to_repeat(); !advice.empty())
        text += '\n' + advice;
    tell(text, popup | TVK_STATUS_ERROR);
}

// For the operator, when a run has ended before all was stored that it scanned.
std::string window_scanner::what_to_repeat() const {
    if (sheet_ == sheet::none && !lost_page_)
        return "";
    // The scanner may have waited for its start button only. And behind a lost sheet none is stored.
    const bool is_doubtful =
        lost_page_ || (sheet_ == sheet::awaited && engine_->scan_count > SCAN_COUNT_SINGLE);
    // A page already taken, or a single scan still awaited, gives "This sheet". A batch that ended
    // while awaiting the next page gives the wording about missing sheets, because nobody knows
    // whether that page was drawn in.
    return is_doubtful ? lingo_get_string("scan_status", "Sheets that are missing must be scanned again")
                       : lingo_get_string("scan_status", "This sheet must be scanned again");
}

void window_scanner::post(std::function<void()> func) {
    // Holds a weak copy of the run's token. When finish() has reset running_, or a later start()
    // has replaced it, the function is dropped instead of touching a scanner that may be gone or
    // busy with another run.
    post_to_main_thread([run = run_, func = std::move(func)] {
        if (!run.expired())
            func();
    });
}

// With the popup flag this blocks its caller until the box is confirmed, so it must not be called
// that way on the main thread, whose loop has to show the box.
void window_scanner::tell(cstr text, unsigned flags) {
    tvk_status_put(status_, text, flags & ~TVK_STATUS_POPUP_OK);
    if (!(flags & TVK_STATUS_POPUP_OK))
        return;
    // The box has no loop of its own: a close of the window from inside that loop could never end the scan.
    auto confirmed = std::make_shared<stop_flag>();
    post([this, text = text.str(), flags, confirmed] {
        GtkWindow *box =
            GTK_WINDOW(tvk_status_msg_box(nullptr, flags, text, [confirmed] { confirmed->set(); }));
        gtk_window_set_transient_for(box, window_of(status_));
        gtk_window_set_destroy_with_parent(box, TRUE);
        gtk_window_set_modal(box, TRUE);
    });
    // ending_ is set by stop_and_wait(); without that test the main thread would wait for this
    // thread, and this thread for a box that nobody confirms.
    while (!ending_ && !global_prop.ktl_exit && !confirmed->wait_for(20ms)) {
    }
    tvk_status_put(status_, "", TVK_STATUS_DISPLAY); // it has been read
}

void window_scanner::on_main(int slot, skv_scan_callback_t callback) {
    skv_scan_set_callback(engine(), slot, [callback = std::move(callback)](tvk_skv_scan_t &scan) {
        // The engine's thread waits here for the result, which is why the references may be
        // captured. Without a result the scan is told that it was interrupted.
        return on_main_thread([&] { return callback(scan); }).value_or(SKV_API_ERR_INTERUPTED);
    });
}

bool window_scanner::refuses(std::uint32_t flags) const {
    // Busy means that this scanner runs or that any global flag except GLOBAL_HOTKEY is set, so a
    // scan in another window, with its own running bit, counts as well.
    return misc_check_scan_hotkey_active(status_, is_running() || global_flags.flags & ~GLOBAL_HOTKEY, flags);
}

std::shared_ptr<scanned_sheet> window_scanner::held_sheet() const {
    return sheet_at(host_of(*engine_));
}

void window_scanner::set_address(cstr host, cstr proxy) {
    skv_scan_set_host(engine(), host.c_str());
    skv_scan_set_proxy(engine(), proxy.c_str());
}

void window_scanner::set_page_info(cstr application) {
    // Cleared first, so that a value whose symbol is now empty does not linger from an earlier
    // page.
    skv_scan_clr_info(engine());
    if (std::string id = ktl_env_get(nullptr, "WORKSTATION_ID"); !id.empty())
        skv_scan_set_info(engine(), "workstation_id", id);
    if (std::string time = ktl_env_get(nullptr, "JOB_CREATE_TIME"); !time.empty())
        skv_scan_set_info(engine(), "job_create_time", read_c_int(time, 10).value_or(0));
    skv_scan_set_info(engine(), "application", application.str() + " " + KTL_ENV->version);
    skv_scan_set_info(engine(), "ktl_capture_user", modes_get_user());
}

bool window_scanner::start(unsigned mode, int scan_count) {
    if (is_running())
        return false;
    skv_scan_set_scan_count(engine(), scan_count);
    (model_cfg.refresh_scanner_viewer ? skv_scan_set_flags : skv_scan_clr_flags)(engine(),
                                                                                 SKV_SCAN_REFRESH_VIEWER);
    const ktl_scanner_cfg_t scanner =
        ktl_scanner_cfg_read_file(nullptr, ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, ""));
    // The configured hardware addresses belong to the configured host only. For any other address
    // they are cleared, so that none are left from an earlier start.
    if (scanner.host == skv_scan_get_host(engine()))
        skv_scan_set_hardware(engine(), {scanner.mac, scanner.mac2});
    else
        skv_scan_set_hardware(engine(), {});
    // Has to come before the two resets below, since what_to_repeat() reads the state of the last
    // run.
    if (!what_to_repeat().empty()) // it would still stand there when that sheet is in the job
        tvk_status_put(status_, "", TVK_STATUS_DISPLAY);
    sheet_ = sheet::none;
    lost_page_ = false;
    remark.clear();
    // Set before the thread starts, because its callbacks may post at once and copy run_ when they
    // do.
    run_ = running_ = std::make_shared<char>();
    if (int error = skv_scan_start(engine(), 0, mode)) {
        // Takes back the token, so the failed try does not count as a run and whatever was posted
        // for it is dropped.
        running_.reset();
        LogPrint(1, "scan_ctrl_cb: Error starting scan thread (%d)\n", error);
        tvk_status_put(status_, lingo_get_string("scan_status", "Error starting scan thread"),
                       popup | TVK_STATUS_ERROR);
        return false;
    }
    global_flags.flags |= running_bit_;
    ktl_script_change_state("state-scan-active");
    tvk_status_put(status_, nullptr, TVK_STATUS_ANIMATE_ON);
    if (started)
        started();
    return true;
}

// A key that was pressed during the scan has to meet it running, however late the main loop gets to it.
void window_scanner::finish_after_input() {
    // Posts itself again behind the waiting input until none is left. The chain ends by itself if
    // stop_and_wait() has called finish() meanwhile, as post() then drops it.
    if (gdk_events_pending())
        post([this] { finish_after_input(); });
    else
        finish();
}

void window_scanner::finish() {
    // Comes first, so that everything still queued for this run is dropped, a second finish()
    // included. The flag too is cleared before the state changes to ready, so what that change
    // sets off does not find this run's bit.
    running_.reset();
    paused_ = false;
    global_flags.flags &= ~running_bit_;
    std::string text = lingo_get_string("scan_status", "Ready");
    std::string advice = what_to_repeat();
    // Advice to scan again goes before the remark. The line reads, for example, "Ready. This sheet
    // must be scanned again" as a warning, or plain "Ready" as idle.
    if (advice.empty())
        advice = remark;
    if (!advice.empty())
        text += ". " + advice;
    tvk_status_put(status_, text,
                   TVK_STATUS_DISPLAY | TVK_STATUS_ANIMATE_OFF
                       | (advice.empty() ? TVK_STATUS_IDLE : TVK_STATUS_WARNING));
    ktl_script_change_state("state-scan-ready");
    // Called through a local copy and as the last step: the call may destroy this object and the
    // member with it.
    if (const auto then = stopped) // which may end the owner
        then();
}

void window_scanner::stop() {
    skv_scan_stop(engine());
    signal_hotkey_stop_others(); // "signal-stop" ends all of them
}

void window_scanner::soft_stop() {
    skv_scan_soft_stop(engine());
    signal_hotkey_set_stop();
}

// Unlike the two stops above, this leaves the hotkey programs running.
void window_scanner::batch_stop() {
    skv_scan_batch_stop(engine());
}

void window_scanner::stop_and_wait() {
    if (!running_)
        return;
    LogPrint(1, "wait for scan thread exit\n");
    // A counter and not a flag, because the main loop runs during the wait and may lead into this
    // function again.
    ending_++;
    // Again every second: the request that closes the session may hang too.
    do
        skv_scan_stop(engine());
    while (!iterate_until([this] { return engine_->runs == 0; }, 1s));
    ending_--;
    // The posted finish() may have run inside the wait. If not, it is done here, and the queued
    // one is dropped because its token has expired.
    if (running_)
        finish();
}

} // namespace ktl
