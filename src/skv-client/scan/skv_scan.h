// The scan engine: runs a scan job in a thread of its own and reports every step.
//
// Set it up, start it, and read its record in the callbacks, which run in the scan thread. While a scan runs
// every setter gives SKV_SCAN_BUSY and changes nothing. Without an engine a call gives SKV_SCAN_NULL.
//
// A sheet is one thing: scanned with the settings that were asked for, and all its images fetched, in one
// session. SKV_SCAN_SEQ_START_FUNC begins it. SKV_SCAN_SEQ_END_FUNC says that all its images have come, or
// that nothing was taken; a run that ends before has lost the sheet.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "skv-client/session/skv.h"

#include <atomic>
#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <variant>
#include <vector>

enum : int {
    SKV_SCAN_OK = 0,
    SKV_SCAN_BUSY = 100,
    SKV_SCAN_NULL = 101,
    SKV_SCAN_NO_HOST = 102,
    SKV_SCAN_NO_DIR = 103,
    SKV_SCAN_NO_SLOT = 104
};

// What a run does.
enum : unsigned {
    SKV_MODE_SCAN = 0x1,
    SKV_MODE_IMAGE = 0x2,
    SKV_MODE_PREVIEW = 0x4,
    SKV_MODE_THUMBNAIL = 0x8,
    SKV_MODE_INFO = 0x20,
    SKV_MODE_KTL = 0x40,
    SKV_MODE_FIRST_PAR_SCAN = 0x80,
    SKV_MODE_CHECK_THUMBNAIL = 0x100,
    SKV_MODE_CHECK_PREVIEW = 0x200,
    SKV_MODE_CHECK_IMAGE = 0x400,
    SKV_MODE_PROGRESS = 0x800,
    SKV_MODE_EVENTS = 0x1000,
    SKV_MODE_CONTINUOUS = 0x2000
};

// Callback slots.
enum : int {
    SKV_BEFORE_IMAGE_FUNC,
    SKV_AFTER_IMAGE_FUNC,
    SKV_BEFORE_PREVIEW_FUNC,
    SKV_AFTER_PREVIEW_FUNC,
    SKV_BEFORE_THUMBNAIL_FUNC,
    SKV_AFTER_THUMBNAIL_FUNC,
    SKV_BEFORE_SPECIAL_FUNC,
    SKV_AFTER_SPECIAL_FUNC,
    SKV_ERROR_FUNC,
    SKV_STATUS_FUNC,
    SKV_START_FUNC,
    SKV_STOP_FUNC,
    SKV_SCAN_SEQ_START_FUNC,
    SKV_SCAN_SEQ_END_FUNC,
    SKV_INFO_FUNC,
    SKV_SEQ_START_FUNC,
    SKV_SEQ_END_FUNC,
    SKV_WARNING_FUNC,
    SKV_BATCH_DELAY_FUNC,
    SKV_BATCH_START_DELAY_FUNC,
    SKV_AFTER_CHECK_IMAGE_FUNC,
    SKV_AFTER_CHECK_PREVIEW_FUNC,
    SKV_AFTER_CHECK_THUMBNAIL_FUNC,
    SKV_PROGRESS_FUNC,
    SKV_SEQ_START_IMAGE_PAR,
    SKV_AFTER_INFO_FUNC,
    SKV_GET_PAR,
    SKV_SCAN_BEFORE_SCAN,
    SKV_SCAN_AFTER_SCAN,
    SKV_CALLBACKS
};

// What SKV_STATUS_FUNC finds in `status`. Each transfer has the next number for its end.
enum : int {
    SKV_STATUS_SCANNED = 0, // also when the parameters of a single scan are next
    SKV_STATUS_STARTED = 1,
    SKV_STATUS_OPEN = 2,
    SKV_STATUS_SET_PAR = 3,
    SKV_STATUS_SCAN = 4,
    SKV_STATUS_THUMBNAIL = 6,
    SKV_STATUS_PREVIEW = 8,
    SKV_STATUS_IMAGE = 10, // or the PDF file
    SKV_STATUS_DONE = 12,
    SKV_STATUS_CLEAN_UP = 13,
    SKV_STATUS_SCAN_AGAIN = 15, // the scanner timed out: most likely it waits for its start button
    SKV_STATUS_CONFIRM_1 = 16,  // for the operator to confirm; this engine sends neither of them
    SKV_STATUS_CONFIRM_2 = 17,
    SKV_STATUS_CHECK_THUMBNAIL = 18,
    SKV_STATUS_CHECK_PREVIEW = 19,
    SKV_STATUS_CHECK_IMAGE = 20
};

// For skv_scan_set_flags.
enum : unsigned { SKV_SCAN_REFRESH_VIEWER = 0x1 }; // that of the scanner, after each scan

struct tvk_skv_scan_t;
// A non-zero result of most callbacks ends the scan. SKV_WARNING_FUNC comes once for all warnings of a sheet,
// behind its end.
using skv_scan_callback_t = std::function<int(tvk_skv_scan_t &scan)>;

struct tvk_skv_scan_par_entry_t {
    int side = 0; // 1 back
    std::string par_str;
    std::optional<std::string> par_info; // lines for the page's info file
};

struct tvk_skv_scan_par_t {
    std::vector<tvk_skv_scan_par_entry_t> par_list;
    std::size_t par_cur = 0; // next to apply
};

struct skv_scan_warning_t {
    int code = 0;
    std::string details; // the scanner's own words, or the settings concerned
    bool operator==(const skv_scan_warning_t &) const = default;
};

struct skv_scan_info_item_t {
    std::string name;
    std::variant<int, std::string> value;
};

struct tvk_skv_scan_t : std::enable_shared_from_this<tvk_skv_scan_t> {
    ~tvk_skv_scan_t();

    std::shared_ptr<tvk_skv_t> skv;
    int open_close = 0; // the session is the engine's own: opened and closed by each run

    // For callbacks and status displays.
    std::atomic<int> active{0};      // from a successful start to the end of the clean-up
    std::atomic<int> scan_active{0}; // a scan request runs
    std::atomic<int> status{0};
    std::atomic<int> error{0};      // the last one that was reported
    std::atomic<int> error_stop{0}; // 1037 after a hard stop, also when no step failed by it
    std::atomic<int> status_typ{0}, status_code{0};
    std::optional<std::string> status1, status2;
    std::vector<skv_scan_warning_t> warnings; // for SKV_WARNING_FUNC
    std::vector<int> told;                    // codes of warnings that come once a run

    std::atomic<unsigned> mode{0};
    std::atomic<int> scan_count{0};

    tvk_skv_scan_par_t par_scan, par_list, par_image, par_image_front, par_image_back;
    std::optional<std::string> cur_par_info;

    int image_nr = 0; // of the next file
    int split_start_page = 0;
    int split_mode = 0; // 0 off, 1 left, 2 right, 3 auto, 4 multi
    int scan_mode = 0;  // 0 none, 1 direct, 2 wait, 3 always ready, 4 quick, 5 continuous
    int image_par_set = 0;
    int image_count = 0;
    int scan_count_start = 0, scan_count_front = 0, scan_count_back = 0;
    int cont_count_start = 0, cont_count = 0;
    int split_count = 0;
    int split_page = 0; // 0 not split, 1 left, 2 right
    // The scanner may still have the other half of a sheet that was broken off, also in a new session.
    bool may_hold_half = false;
    int side = 0;
    int format = 0;
    std::uint32_t time = 0; // of the sheet

    unsigned capture_dir_flags = 0; // kinds of file that go there; the others go to tmp_dir
    std::optional<std::string> capture_dir;
    std::optional<std::string> tmp_dir = "./";
    std::optional<std::string> tmp_prefix;
    std::string tmp_image, tmp_preview, tmp_thumbnail, tmp_info, tmp_special; // the last files
    std::optional<std::string> rescan_image;

    int image_wait = 0, batch_wait = 0, batch_start_wait = 0; // seconds
    int ppm_cnt = 0;
    std::time_t ppm_time = 0;

    std::optional<std::string> settings; // all of the scanner's, as read before the scan
    int get_info = 1;
    std::vector<std::string> hardware; // addresses of the scanner that is meant; another one is not used
    int pdf_file = 0;
    std::string pdf_par;
    std::int64_t image_size = 0, preview_size = 0, thumbnail_size = 0;
    int image_width = 0, image_height = 0, image_dpi = 0, image_ppi = 0, image_transfer_time = 0;
    int preview_width = 0, preview_height = 0, preview_dpi = 0, preview_ppi = 0, preview_transfer_time = 0;
    int thumbnail_width = 0, thumbnail_height = 0, thumbnail_dpi = 0, thumbnail_ppi = 0,
        thumbnail_transfer_time = 0;
    int pdf_transfer_time = 0;
    std::vector<skv_scan_info_item_t> info;
    int double_side = 0;
    int starts = 0;
    int pdf_colormode = 0, pdf_compr = 0;
    int http_verbose = 0;
    int pedantic = 0; // a setting that the scanner refuses ends the scan
    unsigned flags = 0;

    skv_scan_callback_t callback[SKV_CALLBACKS];

    ktl::stop_flag stop; // a hard stop: raised until the next start, it ends every wait of the run
    std::atomic<bool> soft_stop{false}, batch_stop{false};

    ktl::busy_flag activeMutex; // taken from the start to the clean-up
    // Orders the stops against a start, the end of a scan request and the clean-up.
    std::mutex activeScanMutex;
    std::atomic<int> runs{0}; // whose stop callback has not returned
    std::jthread thread;      // of the latest run
    std::jthread previous;    // which that one joins before it begins
};

// With `skv` it is shared; else the engine has a session of its own.
std::shared_ptr<tvk_skv_scan_t> skv_scan_new(cstr host, cstr proxy, std::shared_ptr<tvk_skv_t> skv);
// Stops a running scan and waits for its last callback: 0, or 1 when that takes more than 10 s or when a
// callback asks. The thread then keeps the record alive.
int skv_scan_free(std::shared_ptr<tvk_skv_scan_t> scan);

// Returns at once: 0, or 1 when the system has no thread left. A negative number keeps counting files.
int skv_scan_start(tvk_skv_scan_t *scan, int image_nr, unsigned mode);
// Also from callbacks. They do nothing unless a run is active.
int skv_scan_stop(tvk_skv_scan_t *scan); // now
// After this sheet; at once while the run waits for one. A single scan that has just begun still brings it.
int skv_scan_batch_stop(tvk_skv_scan_t *scan);
int skv_scan_soft_stop(tvk_skv_scan_t *scan); // the same, and the scanner is told to take in no more

int skv_scan_busy(const tvk_skv_scan_t *scan);
// Keeps scans from starting until skv_scan_unlock.
int skv_scan_lock(tvk_skv_scan_t *scan);
int skv_scan_unlock(tvk_skv_scan_t *scan);

// Both make the folder: SKV_SCAN_NO_DIR without one, and when it cannot be made.
int skv_scan_set_capture_dir(tvk_skv_scan_t *scan, cstr dir, unsigned flags);
int skv_scan_set_tmp_dir(tvk_skv_scan_t *scan, cstr dir);
int skv_scan_set_prefix(tvk_skv_scan_t *scan, cstr prefix);
int skv_scan_set_rescan_image(tvk_skv_scan_t *scan, cstr file);
int skv_scan_set_image_wait(tvk_skv_scan_t *scan, int seconds);
int skv_scan_set_batch_wait(tvk_skv_scan_t *scan, int seconds);
int skv_scan_set_batch_start_wait(tvk_skv_scan_t *scan, int seconds);
int skv_scan_set_http_verbose(tvk_skv_scan_t *scan, int on);
int skv_scan_set_pedantic(tvk_skv_scan_t *scan, int on);
int skv_scan_set_flags(tvk_skv_scan_t *scan, unsigned mask);
int skv_scan_clr_flags(tvk_skv_scan_t *scan, unsigned mask);
int skv_scan_set_customer_flags(tvk_skv_scan_t *scan, unsigned flags);
int skv_scan_set_double_side(tvk_skv_scan_t *scan, int on);
int skv_scan_set_host(tvk_skv_scan_t *scan, cstr host);
int skv_scan_set_proxy(tvk_skv_scan_t *scan, cstr proxy);
int skv_scan_add_host(tvk_skv_scan_t *scan, cstr host, cstr proxy, int slot);
int skv_scan_change_host(tvk_skv_scan_t *scan, int slot);
int skv_scan_set_skv(tvk_skv_scan_t *scan, std::shared_ptr<tvk_skv_t> skv);
// Compared with what answers whenever a session is opened. Other texts than twelve hexadecimal digits count
// as not known.
int skv_scan_set_hardware(tvk_skv_scan_t *scan, std::vector<std::string> addresses);
int skv_scan_set_callback(tvk_skv_scan_t *scan, int id, skv_scan_callback_t callback);
// A further line for every info file.
int skv_scan_set_info(tvk_skv_scan_t *scan, cstr name, int value);
int skv_scan_set_info(tvk_skv_scan_t *scan, cstr name, cstr value);
int skv_scan_clr_info(tvk_skv_scan_t *scan);
int skv_scan_init(tvk_skv_scan_t *scan);                  // what a start resets
int skv_scan_reset(tvk_skv_scan_t *scan);                 // the scanner's settings and all parameter lists
int skv_scan_set_scan_count(tvk_skv_scan_t *scan, int n); // also while a scan runs
std::optional<std::string> skv_scan_get_host(const tvk_skv_scan_t *scan);
std::optional<std::string> skv_scan_get_proxy(const tvk_skv_scan_t *scan);
std::string skv_scan_build_status_text(const tvk_skv_scan_t *scan, cstr title);
// For SKV_WARNING_FUNC: each warning with its title and details.
std::string skv_scan_warnings_text(const tvk_skv_scan_t &scan, std::string (*title)(int code));

// Parameter lists of the engine. A text is a parameter string, or a "parameter" line that also names the side
// and lines for the page's info file.
int skv_scan_add_par_scan(tvk_skv_scan_t *scan, cstr str);        // one a batch, in turn
int skv_scan_add_par_list(tvk_skv_scan_t *scan, cstr str);        // all before each batch
int skv_scan_add_par_image(tvk_skv_scan_t *scan, cstr str);       // one an image group
int skv_scan_add_par_image_front(tvk_skv_scan_t *scan, cstr str); // the same, for two-sided scans
int skv_scan_add_par_image_back(tvk_skv_scan_t *scan, cstr str);
int skv_scan_del_par_scan(tvk_skv_scan_t *scan);
int skv_scan_del_par_list(tvk_skv_scan_t *scan);
int skv_scan_del_par_image(tvk_skv_scan_t *scan);
int skv_scan_del_par_image_front(tvk_skv_scan_t *scan);
int skv_scan_del_par_image_back(tvk_skv_scan_t *scan);
int skv_scan_del_par_all(tvk_skv_scan_t *scan);

// The lists themselves, for use inside callbacks.
int skv_scan_par_add_par_str(tvk_skv_scan_par_t *list, cstr str, int side);
void skv_scan_par_del_par_strings(tvk_skv_scan_par_t *list);
