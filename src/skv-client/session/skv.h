// A scanner session: one scanner, its addresses, what it last answered, and every request of its protocol.
//
// Calls of several threads queue on the session's lock. A call gives 0, a code of the scanner (below 1000) or
// one of the client's own codes. When the scanner no longer knows the session's id, the call opens it anew
// and repeats itself once; but not a scan and what follows it, which would meet the settings and the sheet of
// somebody else.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Result codes that callers compare with; skv_err_str knows all of them.
enum : int {
    SKV_ERR_NONE = 0,
    SKV_ERR_IN_USE = 1,
    SKV_ERR_SESSION_ID = 2,
    SKV_ERR_STOP_PRESSED = 7,
    SKV_ERR_TIMEOUT = 8,
    SKV_ERR_WARMUP = 9,
    SKV_ERR_INVALID_SET = 10,
    SKV_ERR_WRONG_SET = 11,
    SKV_ERR_USER_DOCSIZE = 12,
    SKV_ERR_RCC_CONFLICT = 14,
    SKV_ERR_MECH_CCD = 20,
    SKV_ERR_MECH_FOCUS = 21,
    SKV_ERR_MECH_MIRROR = 22,
    SKV_ERR_CCD_HW = 23,
    SKV_ERR_FILEFORMAT = 30,
    SKV_ERR_NO_IMAGE_AVAILABLE = 33,
    SKV_WARN_SERVICE_WHITEBALANCE = 144, // low light
    SKV_WARN_NO_WHITE_BALANCE_DATA = 160,
    SKV_API_ERR = 1000,
    SKV_API_ERR_NO_ADDR = 1002,
    SKV_API_ERR_FILE_OPEN = 1003,
    SKV_API_ERR_TRANSFER_PREVIEW = 1007,
    SKV_API_ERR_TRANSFER_IMAGE = 1008,
    SKV_API_ERR_GET_PAR = 1009,
    SKV_API_ERR_CONNECT = 1012,
    SKV_API_ERR_UNKNOWN_HOST = 1013,
    SKV_API_ERR_TCPIP_WRITE = 1014,
    SKV_API_ERR_TCPIP_READ = 1015,
    SKV_API_ERR_SOCKET = 1016,
    SKV_API_ERR_INVALID_HEAD = 1019,
    SKV_API_ERR_WRITE_FILE = 1020,
    SKV_API_ERR_STAT_FILE = 1021,
    SKV_API_ERR_TCPIP_WRITE_TIMEOUT = 1022,
    SKV_API_ERR_TCPIP_READ_TIMEOUT = 1023,
    SKV_API_ERR_MEMORY = 1024,
    SKV_API_ERR_NULL_POINTER = 1029,
    SKV_API_ERR_CT_TEXT_REQUIRED = 1032,
    SKV_API_ERR_CT_IMAGE_REQUIRED = 1033,
    SKV_API_ERR_HTTP = 1034,
    SKV_API_ERR_CONNECT_TIMEOUT = 1035,
    SKV_API_ERR_INTERUPTED = 1037,
    SKV_API_ERR_NO_SESSION_ID = 1038,
    SKV_API_ERR_STATUS_MISSING = 1040,
    SKV_API_ERR_URL_TO_LONG = 1041,
    SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED = 1045,
    SKV_API_ERR_WRONG_SERVER = 1046,
    SKV_API_ERR_SET_PAR_TO_LONG = 1047,
    SKV_API_ERR_LOCK_FAILED = 1049,
    SKV_API_ERR_TIFF_TRUNCATED = 1051, // a warning: the file is there, but shorter than announced
    SKV_API_ERR_JPEG_TRUNCATED = 1052,
    SKV_API_ERR_INVALID_LOCATION = 1053,
    SKV_API_WARN_SETTINGS = 1057,         // the scanner works with others than were sent
    SKV_API_WARN_FEWER_LINES = 1058,      // than the scanner announced for this image
    SKV_API_ERR_OTHER_SCANNER = 1059,     // answers at this address
    SKV_API_ERR_LEFT_OPEN = 1060,         // an opening broke off before the session had an id
    SKV_HTTP_STAT_REQUEST_TIMEOUT = 1505, // other replies than 200 give 1000 plus their status
    SKV_ERR_WARN_SCANNER = 2000,
    SKV_ERR_ERR_SCANNER = 2001,
    SKV_ERR_NULL_POINTER = 2002
};

// Kinds of the last result.
enum : int { SKV_TYP_OK = 0, SKV_TYP_ERROR = 1, SKV_TYP_WARNING = 2, SKV_TYP_CLIENT = 3 };

// What a scanner tells about itself. Texts are none until the scanner named them.
struct skv_info_t {
    int on = 0;
    std::optional<std::string> r_ip, r_ip2, r_hostname, r_netmask, r_gateway, r_device_name, r_mac, r_modell;
    std::optional<std::string> firmware_version, api_version, uuid;
    std::vector<std::string> option_list;
    int firmware_major = 0, firmware_minor = 0;
    int api_major = 0, api_minor = 0;
    int rescan = 0;
    int device_type = 0, device_class = 0, device_sub = 0;
    bool optVirtualRescan = false;
    std::uint32_t duplex = 0; // 0 none, 1 master, 2 slave
    std::optional<std::string> r_QM_LFPVersion, r_QM_HPVersion, r_QM_SCVersion;
};

struct http_req_t;

// Host slots: the scanner itself, the simulated scanner on this machine, and four for callers.
enum : int { SKV_HOST = 0, SKV_HOST_VIRTUAL = 1, SKV_HOST_USER01 = 2, SKV_HOSTS = 6 };

struct skv_scanner_t {
    std::optional<std::string> host; // name or address, ":" port
    std::optional<std::string> proxy;
    std::optional<std::string> id; // given by the scanner on open
    // Of a session that the scanner may still count as open; empty when the id never arrived.
    std::optional<std::string> unclosed;
};

struct tvk_skv_t : std::enable_shared_from_this<tvk_skv_t> {
    tvk_skv_t();
    ~tvk_skv_t();

    int host_id = SKV_HOST;
    skv_scanner_t scanner[SKV_HOSTS];
    skv_info_t info;
    std::atomic<int> open{0};    // 1 while the scanner knows this session
    int reopen = 1;              // open anew once when it no longer does
    bool renewed = false;        // that has happened since the last scan, whose images are lost with it
    unsigned policy = 0;         // 0x1 asks for images without watermark
    unsigned customer_flags = 0; // 0x1 ignores the scanner's code 148
    int http_verbose = 0;
    // For the whole reply to open, get, set, reset, sendcmd, options and info; then the call gives 1023.
    std::chrono::milliseconds reply_limit = std::chrono::seconds(30);
    std::optional<std::string> home;           // where the default rule file lies
    std::optional<std::string> par_check_file; // the rule file of this scanner

    // The last reply.
    int err_typ = 0;
    int err = 0;
    int status_code = 0;
    int status_typ = 0; // 0 ok, 1 error, 2 warning
    std::optional<std::string> status1, status2;
    int images = 0; // announced by the last scan
    std::optional<std::string> side;
    int pages = 0; // 1 both, 2 left, 3 right
    std::optional<std::string> pages_str;
    int splitting = 0; // 1 none, 2 on, 3 left, 4 right
    int scanMode = 0;  // 1 wait
    int dhcp = 0;
    int document = 0;
    std::optional<std::string> event_scanner;
    int ExternalScanRequest = 0;

    int side_id = 0; // 0 front, 1 back: the side that requests mean

    // The last transfers.
    std::int64_t tmp_size = 0;
    std::int64_t preview_size = 0, image_size = 0;
    int preview_w = 0, preview_h = 0, preview_dpi = 0, preview_ppi = 0;
    int image_w = 0, image_h = 0, image_dpi = 0, image_ppi = 0;
    int imgType = 0;      // format number of the file received last
    int receive_time = 0; // seconds
    int check_tiff_truncated = 0;
    int patch_bmp_file_size = 0;
    std::atomic<std::int64_t> send_count{0}; // bytes of a running upload

    std::function<void(tvk_skv_t &)> progress_func; // after every block of an image

    std::mutex skvMutex; // held by the running call; take it through skv_request_lock
    std::shared_ptr<ktl::stop_flag> reqStop = std::make_shared<ktl::stop_flag>();

    std::mutex reqMutex;       // guards the two below
    http_req_t *req = nullptr; // of the running call
    int function = 0;          // code of the running call

    bool record = false; // collect the calls as script lines
    std::vector<std::string> record_list;
};

// Once a program, before any session; the text names the program to scanners.
void skv_init(cstr user_agent);
void skv_de_init();

void skv_req_debug_info(); // logs how many sessions there are

std::shared_ptr<tvk_skv_t> skv_new_req();
// The same hosts, ids and information; null when a stop ended the wait for the session.
std::shared_ptr<tvk_skv_t> skv_dup_req(tvk_skv_t *s);

// Hosts. An empty text clears.
int skv_set_host(tvk_skv_t *s, cstr host); // of slot 0
int skv_set_proxy(tvk_skv_t *s, cstr proxy);
int skv_add_host(tvk_skv_t *s, cstr host, cstr proxy, int slot);
int skv_change_host(tvk_skv_t *s, int slot);
std::optional<std::string> skv_get_host(const tvk_skv_t *s); // of the current slot
std::optional<std::string> skv_get_proxy(const tvk_skv_t *s);
std::optional<std::string> skv_get_id(const tvk_skv_t *s);
void skv_set_id(tvk_skv_t *s, cstr id);
int skv_str_to_host_id(cstr name); // -1 unknown
const char *skv_host_id_to_str(int slot, const char *fallback);

// Stopping, from any thread: ends the running call, and waits and further calls until it is taken back.
void skv_set_stop(tvk_skv_t *s, int on);
int skv_get_stop(const tvk_skv_t *s);
int skv_stop(tvk_skv_t *s);

// The session's lock, for several inner calls in a row. False when a stop ended the wait.
class skv_request_lock {
public:
    explicit skv_request_lock(tvk_skv_t *s, std::source_location at = std::source_location::current());
    ~skv_request_lock();
    skv_request_lock(const skv_request_lock &) = delete;
    explicit operator bool() const { return lock_.owns_lock(); }

private:
    tvk_skv_t *s_;
    std::source_location at_;
    std::unique_lock<std::mutex> lock_;
};

// The scanner session and the scan.
int skv_open(tvk_skv_t *s); // `open` is also set after a warning that came with an id
int skv_close(tvk_skv_t *s);
int skv_scan(tvk_skv_t *s);
int skv_sendcmd(tvk_skv_t *s, cstr command);
int skv_reset(tvk_skv_t *s, cstr what);

// Transfers. The file holds the whole image, or the call fails.
int skv_image_to_file(tvk_skv_t *s, cstr file);
int skv_preview_to_file(tvk_skv_t *s, cstr file);
// To a receiver of the caller: each block of the body as it arrives; a result other than 0 ends the transfer
// and is the request's error.
using skv_receive_func = std::function<int(std::string_view block)>;
int skv_image_with_cb(tvk_skv_t *s, const skv_receive_func &receive);
int skv_preview_with_cb(tvk_skv_t *s, const skv_receive_func &receive);

// Questions.
int skv_info(tvk_skv_t *s); // fills s->info
int skv_info_document(tvk_skv_t *s, int &yes);
int skv_check_document(tvk_skv_t *s, int &yes);
int skv_check_scan(tvk_skv_t *s);
int skv_check_image(tvk_skv_t *s);
int skv_check_preview(tvk_skv_t *s);
int skv_events(tvk_skv_t *s);

// Options of the scanner and of the simulated scanner.
int skv_chopt(tvk_skv_t *s, cstr options);
int skv_chopt_raw(tvk_skv_t *s, cstr call, cstr value);
int skv_srv_chopt_raw(tvk_skv_t *s, cstr name, cstr value);
int skv_srv_chopt_fmt(tvk_skv_t *s, const std::vector<std::pair<std::string, std::string>> &options);

// The device.
int skv_reboot(tvk_skv_t *s);
int skv_shutdown(tvk_skv_t *s);
int skv_move_doc(tvk_skv_t *s, int eject);
int skv_do_move_doc(cstr host, cstr proxy, int eject); // with a session of its own; 0 or 1
int skv_upload(tvk_skv_t *s, cstr file);
int skv_cfg_upload(tvk_skv_t *s, cstr file);
int skv_firmware_upload(tvk_skv_t *s, cstr file);

// Information records.
void skv_refresh_info(tvk_skv_t *s, std::vector<skv_info_t> &list);
void skv_print_info(std::FILE *fp, const skv_info_t &info, cstr prefix);
int skv_info_if_option(const skv_info_t &info, cstr name);
// Whether another device answers than the one whose hardware addresses are stored. Only texts of twelve
// hexadecimal digits can tell.
bool skv_is_other_device(const std::vector<std::string> &stored, const skv_info_t &answering);

// Small accessors with an answer for a missing session.
const char *skv_get_status1(const tvk_skv_t *s);
const char *skv_get_status2(const tvk_skv_t *s);
int skv_get_err_typ(const tvk_skv_t *s);
const char *skv_get_firmware_str(const tvk_skv_t *s);
int skv_set_side_id(tvk_skv_t *s, int side);
int skv_set_status_str(tvk_skv_t *s, cstr text);
std::string skv_build_status_text(const tvk_skv_t *s, cstr title);
const char *skv_get_version_str();

std::pair<int, int> skv_split_major_minor(cstr text);
int skv_firmware_version_cmp(cstr a, cstr b); // negative, 0, positive; -2 without a text

const char *skv_err_str(int code);
void skv_print_err(const tvk_skv_t *s);
void skv_print_err_str(int code);
void skv_print_function(int code);

// One line that the skv tool can replay; to the log, and to the session's list while it records.
[[gnu::format(printf, 2, 3)]] int skv_script_record(tvk_skv_t *s, const char *format, ...);
void skv_set_record(tvk_skv_t *s, int on);
