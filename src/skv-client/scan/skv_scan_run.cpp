/*
 * Carries out one scan job from start to clean-up and reports through the callback slots of
 * tvk_skv_scan_t. skv_scan_run calls run, which opens the session and repeats run_batch; a batch
 * sends settings, scan_images requests the sheets and fetch_groups collects their images. Steps go
 * through skv_scan_try or skv_scan_step, which gather warnings and let errors end the run. That
 * end is the exception skv_scan_end, thrown also on a stop or when a callback that is asked
 * returns non-zero. clean_up follows either way.
 */
#include "skv-client/scan/skv_scan_run.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/trans.h"
#include "base/text/tvk_text.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/session/skv_request.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace std::chrono_literals;

namespace {

// Indexed by callback id in log_call, so the rows must stand in the order of the ids.
constexpr const char *SLOT_NAMES[SKV_CALLBACKS] = {"SKV_BEFORE_IMAGE_FUNC",
                                                   "SKV_AFTER_IMAGE_FUNC",
                                                   "SKV_BEFORE_PREVIEW_FUNC",
                                                   "SKV_AFTER_PREVIEW_FUNC",
                                                   "SKV_BEFORE_THUMBNAIL_FUNC",
                                                   "SKV_AFTER_THUMBNAIL_FUNC",
                                                   "SKV_BEFORE_SPECIAL_FUNC",
                                                   "SKV_AFTER_SPECIAL_FUNC",
                                                   "SKV_ERROR_FUNC",
                                                   "SKV_STATUS_FUNC",
                                                   "SKV_START_FUNC",
                                                   "SKV_STOP_FUNC",
                                                   "SKV_SCAN_SEQ_START_FUNC",
                                                   "SKV_SCAN_SEQ_END_FUNC",
                                                   "SKV_INFO_FUNC",
                                                   "SKV_SEQ_START_FUNC",
                                                   "SKV_SEQ_END_FUNC",
                                                   "SKV_WARNING_FUNC",
                                                   "SKV_BATCH_DELAY_FUNC",
                                                   "SKV_BATCH_START_DELAY_FUNC",
                                                   "SKV_AFTER_CHECK_IMAGE_FUNC",
                                                   "SKV_AFTER_CHECK_PREVIEW_FUNC",
                                                   "SKV_AFTER_CHECK_THUMBNAIL_FUNC",
                                                   "SKV_PROGRESS_FUNC",
                                                   "SKV_SEQ_START_IMAGE_PAR",
                                                   "SKV_AFTER_INFO_FUNC",
                                                   "SKV_SET_PAR",
                                                   "SKV_SCAN_BEFORE_SCAN",
                                                   "SKV_SCAN_AFTER_SCAN"};

constexpr trans_str_id_t MODE_WORDS[] = {{"SCAN", SKV_MODE_SCAN},
                                         {"IMAGE", SKV_MODE_IMAGE},
                                         {"PREVIEW", SKV_MODE_PREVIEW},
                                         {"THUMBNAIL", SKV_MODE_THUMBNAIL},
                                         {"INFO", SKV_MODE_INFO},
                                         {"KTL", SKV_MODE_KTL},
                                         {"FIRST_PAR_SCAN", SKV_MODE_FIRST_PAR_SCAN},
                                         {"CHECK_THUMBNAIL", SKV_MODE_CHECK_THUMBNAIL},
                                         {"CHECK_PREVIEW", SKV_MODE_CHECK_PREVIEW},
                                         {"CHECK_IMAGE", SKV_MODE_CHECK_IMAGE},
                                         {"PROGRESS", SKV_MODE_PROGRESS},
                                         {"EVENTS", SKV_MODE_EVENTS},
                                         {"CONTINUOUS", SKV_MODE_CONTINUOUS}};

enum : int { SPLIT_OFF = 0, SPLIT_LEFT = 1, SPLIT_RIGHT = 2, SPLIT_AUTO = 3, SPLIT_MULTI = 4 };
constexpr int SCAN_CONTINUOUS = 5;
constexpr int MOST_IMAGES = 1000; // of one scan

void log_mode(unsigned mode) {
    std::string words;
    for (const trans_str_id_t &row : MODE_WORDS)
        if (mode & static_cast<unsigned>(row.id))
            words.append(" ").append(row.str);
    LogPrint(1, "_skv_scan_main: mode 0x%x%s\n", mode, words.c_str());
}

// False when a callback threw something: that must end neither the program nor what follows.
bool survive(const std::function<void()> &part) {
    // skv_scan_end is the ordinary way to end a run early, so it counts as true. False makes
    // skv_scan_run report SKV_API_ERR.
    try {
        part();
    } catch (const skv_scan_end &) {
    } catch (const std::exception &error) {
        LogPrint(1, "_skv_scan_main: ERROR %s\n", error.what());
        return false;
    }
    return true;
}

void end_if_stopped(const tvk_skv_scan_t &scan) {
    if (scan.stop.is_set())
        throw skv_scan_end();
}

enum class delay { in_batch, before_batch };

// Counts down the seconds to a callback. A batch stop ends the wait for a batch that will not come.
void wait_seconds(tvk_skv_scan_t &scan, int seconds, int callback, delay kind) {
    using clock = std::chrono::steady_clock;
    // A wait inside a batch goes on after a batch stop, because the present sheet still has images
    // to fetch.
    const auto wanted = [&] { return kind == delay::in_batch || !scan.batch_stop; };
    // The deadline moves on by whole seconds, so the time that callbacks take does not add up.
    // With seconds 3 the callback sees 3, 2 and 1, a second apart.
    auto next = clock::now();
    for (int left = seconds; left > 0 && wanted(); left--) {
        skv_scan_call(scan, callback, left);
        next += 1s;
        // A full stop wakes the pause itself, but a batch stop is noticed only between two pauses,
        // hence at most 20 ms for each.
        do
            skv_scan_pause(scan,
                           std::min(std::chrono::ceil<std::chrono::milliseconds>(next - clock::now()), 20ms));
        while (clock::now() < next && wanted());
    }
}

// Copies the session's status to the scan when a step fails, as later requests on that session may
// overwrite it. status_code is cleared first, so that a good step leaves no older code behind.
int try_step(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    scan.status_code = 0;
    const int code = step();
    if (code) {
        const tvk_skv_t &skv = *scan.skv;
        LogPrint(1, "_skv_scan_call: ERROR/WARNING %d >%s<\n", code, name);
        scan.status1 = skv.status1;
        scan.status2 = skv.status2;
        scan.status_code = skv.status_code;
        scan.status_typ = skv.status_typ;
    }
    return code;
}

// --- Warnings ---------------------------------------------------------------------------------------------

// All in one: whoever confirms them does so once a sheet.
void tell_warnings(tvk_skv_scan_t &scan) {
    if (scan.warnings.empty())
        return;
    // The code is that of the newest warning; the others are still in scan.warnings during the
    // call. The list is emptied before the result is judged, so that nothing is told twice when
    // the answer ends the run.
    const int result = skv_scan_call(scan, SKV_WARNING_FUNC, scan.warnings.back().code);
    scan.warnings.clear();
    if (result != 0)
        throw skv_scan_end();
}

std::string details_of(const tvk_skv_t &skv, int code) {
    if (code >= SKV_API_ERR && code != SKV_ERR_WARN_SCANNER) // not the scanner's own
        return "";
    std::string text;
    for (const auto &words : {skv.status1, skv.status2})
        if (const std::string line = tvk_str_trim(words.value_or("")); !line.empty())
            text += (text.empty() ? "" : "\n") + line;
    return text;
}

// --- The session ------------------------------------------------------------------------------------------

// While it lives no request opens the session anew by itself: it would go on with the settings, or the sheet,
// of whoever was there meanwhile.
class kept_session {
public:
    explicit kept_session(tvk_skv_t &skv) : skv_(skv), reopen_(std::exchange(skv.reopen, 0)) {}
    ~kept_session() { skv_.reopen = reopen_; }
    kept_session(const kept_session &) = delete;

private:
    tvk_skv_t &skv_;
    int reopen_;
};

// Asks the scanner who it is. Its address may belong to another one by now.
int identify(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    if (const int code = skv_info(skv))
        return code;
    // get_info works once: it is cleared after the first answer, so that later calls do not set
    // may_hold_half because of it. A failed skv_info leaves it set for the next try.
    scan.may_hold_half |= std::exchange(scan.get_info, 0) != 0; // at a new address
    if (!skv_is_other_device(scan.hardware, skv->info))
        return 0;
    LogPrint(1, "_skv_scan_main: ERROR scanner %s answers\n", skv->info.r_mac->c_str());
    // Marked as the client's own error, otherwise skv_scan_try would judge it by the err_typ of
    // the info request that went well.
    return skv_scan_own_error(scan, SKV_API_ERR_OTHER_SCANNER);
}

int open_anew(tvk_skv_scan_t &scan) {
    LogPrint(1, "_skv_scan_main: reopen\n");
    // The identity is checked before opening, so that another device gets no session. Without
    // known hardware there is nothing to compare.
    const int code = scan.hardware.empty() ? 0 : skv_scan_try(scan, "info", [&] { return identify(scan); });
    return code ? code : skv_scan_try(scan, "open", [&] { return skv_open(scan.skv.get()); });
}

// --- Parameters -------------------------------------------------------------------------------------------

void set_side(tvk_skv_scan_t &scan, int side) {
    scan.side = side;
    skv_set_side_id(scan.skv.get(), side);
}

// A scanner may find that a value does not suit it, or know no settings at all. After anything else the page
// would be scanned with those of somebody else.
int judge_par(const tvk_skv_scan_t &scan, cstr str, int code) {
    if (code)
        LogPrint(1, "_skv_scan_set_par: ERROR %d >%s<\n", code, str.c_str());
    const bool unknown_request =
        code == SKV_API_ERR + 404 || code == SKV_API_ERR + 405 || code == SKV_API_ERR + 501;
    const bool tolerated = skv_par_refused(code) || unknown_request || skv_reply_counts(*scan.skv, code);
    // pedantic returns the code as it came. Otherwise a tolerated one becomes 0 and the scan goes
    // on, as with SKV_API_ERR + 404.
    return scan.pedantic || !tolerated ? code : 0;
}

// In turn, from the first one again after the last.
const tvk_skv_scan_par_entry_t &next_entry(tvk_skv_scan_par_t &list) {
    // Checked on entry, so that a list that became shorter meanwhile is covered, too. Two entries
    // come as 0, 1, 0, 1. The list must not be empty, which the callers test.
    if (list.par_cur >= list.par_list.size())
        list.par_cur = 0;
    return list.par_list[list.par_cur++];
}

int apply(tvk_skv_scan_t &scan, const tvk_skv_scan_par_entry_t &entry) {
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SET_PAR);
    scan.cur_par_info = entry.par_info;
    set_side(scan, entry.side);
    return judge_par(scan, entry.par_str, skv_par_set(scan.skv.get(), entry.par_str));
}

// A refused one keeps none of the others from the scanner.
int apply_all(tvk_skv_scan_t &scan, const tvk_skv_scan_par_t &list) {
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SET_PAR);
    set_side(scan, 0);
    for (const tvk_skv_scan_par_entry_t &entry : list.par_list)
        if (const int code = judge_par(scan, entry.par_str, skv_par_set(scan.skv.get(), entry.par_str)))
            return code;
    return 0;
}

// What the PDF tools need to know: numbers of colour and compression, negative when they cannot be told.
struct pdf_class {
    int colormode, compr;
};

// These three sets start at 1, so that 0 can stand for a setting that was not found. classify
// relies on it.
enum : int { JPEG = 1, PNM, TIFF, PDF, BMP, PNG };
enum : int { COMPR_NONE = 1, COMPR_G4, COMPR_JPEG };
enum : int { TRUECOLOR = 1, INDEXED8, GRAYSCALE, PHOTO, LINEART };

// Missing format or colour gives -1 twice, a TIFF without known compression -2, a PDF without one
// -3. Truecolor in a PDF with jpeg gives {1, 1}, lineart in an uncompressed TIFF {8, 0}.
pdf_class classify(int fileformat, int colormode, int tiff_compr, int pdf_compr) {
    if (!fileformat || !colormode)
        return {-1, -1};
    const bool bilevel = colormode == PHOTO || colormode == LINEART;
    // A JPEG holds no two-level pixels, so such an image is classed like a grayscale one.
    if (bilevel && fileformat == JPEG)
        return {0, 1};
    const int color = bilevel ? 8 : colormode == INDEXED8 ? 6 : colormode == TRUECOLOR ? 1 : 0;
    switch (fileformat) {
    case PDF:
        return pdf_compr ? pdf_class{color, pdf_compr != COMPR_NONE} : pdf_class{-3, -3};
    case TIFF:
        return tiff_compr ? pdf_class{color, tiff_compr != COMPR_NONE} : pdf_class{-2, -2};
    default:
        return {color, fileformat == JPEG};
    }
}

int check_settings(tvk_skv_scan_t &scan) {
    static constexpr trans_str_id_t SPLITTING[] = {{"off", SPLIT_OFF},
                                                   {"left", SPLIT_LEFT},
                                                   {"right", SPLIT_RIGHT},
                                                   {"auto", SPLIT_AUTO},
                                                   {"multi", SPLIT_MULTI}};
    static constexpr trans_str_id_t START_PAGES[] = {{"left", 1}, {"right", 2}};
    static constexpr trans_str_id_t SCAN_MODES[] = {
        {"direct", 1}, {"wait", 2}, {"alwaysready", 3}, {"quick", 4}, {"continuous", SCAN_CONTINUOUS}};
    static constexpr trans_str_id_t FORMATS[] = {{"jpeg", JPEG}, {"pnm", PNM}, {"tiff", TIFF},
                                                 {"pdf", PDF},   {"bmp", BMP}, {"png", PNG}};
    static constexpr trans_str_id_t COMPRESSIONS[] = {
        {"none", COMPR_NONE}, {"g4", COMPR_G4}, {"jpeg", COMPR_JPEG}};
    static constexpr trans_str_id_t COLORS[] = {{"truecolor", TRUECOLOR},
                                                {"indexed8", INDEXED8},
                                                {"grayscale", GRAYSCALE},
                                                {"photo", PHOTO},
                                                {"lineart", LINEART}};
    static constexpr trans_str_id_t PDF_PARS[] = {{"fileformat:tiff+tiff_compr:jpeg", TRUECOLOR},
                                                  {"fileformat:tiff+tiff_compr:jpeg", GRAYSCALE},
                                                  {"fileformat:tiff+tiff_compr:none", INDEXED8},
                                                  {"fileformat:tiff+tiff_compr:none", PHOTO},
                                                  {"fileformat:tiff+tiff_compr:g4", LINEART}};

    // Cleared first, so that a failure leaves no settings of an earlier sheet behind.
    scan.settings.reset();
    std::string settings;
    const int code = skv_par_get_str_all(scan.skv.get(), settings);
    // A non-zero code may still come with usable settings, and then they are read. Without any
    // text the code is made an error, even if it came as a warning.
    if (code && (settings.empty() || !skv_reply_counts(*scan.skv, code)))
        return skv_scan_own_error(scan, code);
    scan.split_start_page = 1;
    scan.split_mode = SPLIT_OFF;

    int fileformat = 0, colormode = 0, tiff_compr = 0, pdf_compr = 0;
    std::string name, value;
    for (std::string_view cursor = settings; skv_par_str_get_next(cursor, name, value);) {
        if (name == "splitting")
            scan.split_mode = trans_str_id(SPLITTING, value, scan.split_mode);
        else if (name == "splitting_startpage")
            scan.split_start_page = trans_str_id(START_PAGES, value, scan.split_start_page);
        else if (name == "scanmode")
            scan.scan_mode = trans_str_id(SCAN_MODES, value, 0);
        else if (name == "duplex" && (value == "on" || value == "off"))
            scan.double_side = value == "on";
        else if (name == "fileformat")
            fileformat = trans_str_id(FORMATS, value, fileformat);
        else if (name == "tiff_compr")
            tiff_compr = trans_str_id(COMPRESSIONS, value, tiff_compr);
        else if (name == "pdf_compr")
            pdf_compr = trans_str_id(COMPRESSIONS, value, pdf_compr);
        else if (name == "colormode")
            colormode = trans_str_id(COLORS, value, colormode);
    }
    // Only a scan request takes the scanner on to the other half.
    scan.split_count = scan.split_mode == SPLIT_AUTO && scan.mode & SKV_MODE_SCAN ? 2 : 1;
    scan.pdf_file = fileformat == PDF && scan.mode & SKV_MODE_KTL;
    scan.pdf_par = trans_id_str(PDF_PARS, colormode, "");
    const pdf_class pdf = classify(fileformat, colormode, tiff_compr, pdf_compr);
    scan.pdf_colormode = pdf.colormode;
    scan.pdf_compr = pdf.compr;
    scan.settings = std::move(settings);
    return code;
}

// Scanners may round a number.
bool is_same_value(const std::string &a, const std::string &b) {
    const auto number = ktl::parse_double(a), other = ktl::parse_double(b);
    // One percent of the first value is allowed, so the wanted one goes first: for 300, 297 passes
    // (3 * 100 <= 300) and 296 does not (400 > 300). A wanted 0 must be met exactly. Unless both
    // are numbers, they are compared as text.
    return number && other ? std::abs(*number - *other) * 100 <= std::abs(*number)
                           : ktl::equal_ignoring_case(a, b);
}

// A refused value is no reason not to scan, but a book with the wrong resolution has to be scanned again.
void compare_settings(tvk_skv_scan_t &scan, const tvk_skv_scan_par_entry_t *entry) {
    std::string sent = entry ? entry->par_str : "", details;
    // What is sent later goes in front: "dpi:300" from the entry and "dpi:200" from the list
    // become "dpi:200+dpi:300".
    for (const tvk_skv_scan_par_entry_t &later : scan.par_list.par_list)
        sent = later.par_str + '+' + sent;
    for (const char *name : {"dpi", "colormode", "docsize", "user_w", "user_h", "fileformat"}) {
        const auto wanted = skv_par_str_get_par(sent, name), real = skv_par_str_get_par(scan.settings, name);
        // With a docsize other than user, or none, a difference in user_w or user_h would be a
        // false alarm.
        const bool counts =
            !std::string_view(name).starts_with("user_")
            || ktl::equal_ignoring_case(skv_par_str_get_par(sent, "docsize").value_or(""), "user");
        if (counts && wanted && real && !is_same_value(*wanted, *real))
            details += std::string(details.empty() ? "" : "\n") + name + ": " + *wanted + " -> " + *real;
    }
    if (!details.empty())
        skv_scan_warn(scan, SKV_API_WARN_SETTINGS, details);
}

// All that the scanner must know before it takes a sheet. The code of the first step that failed.
int send_settings(tvk_skv_scan_t &scan, const tvk_skv_scan_par_entry_t *entry) {
    // The first failure stays in code and turns the steps after it into nothing.
    int code = 0;
    const auto step = [&](const char *name, const std::function<int()> &part) {
        if (code == 0)
            code = skv_scan_try(scan, name, part);
    };
    // entry is null exactly when par_scan is empty; run_batch sees to that. The first use below
    // relies on it without a test.
    const auto apply_entry = [&] { return apply(scan, *entry); };
    // That half would come as the first of this sheet. The scanner drops it when it is told not to split.
    const bool splits = entry && skv_par_str_get_par(entry->par_str, "splitting") == "auto";
    if (splits && scan.may_hold_half && scan.mode & SKV_MODE_SCAN)
        step("drop the other half",
             [&] { return judge_par(scan, "splitting:off", skv_par_set(scan.skv.get(), "splitting:off")); });
    // A single entry is sent before the first check, one out of several after it. par_list follows
    // in both cases, the order that compare_settings assumes.
    const bool is_only_one = scan.par_scan.par_list.size() == 1;
    if (is_only_one)
        step("apply scan parameter", apply_entry);
    step("check settings", [&] { return check_settings(scan); });
    if (entry && !is_only_one)
        step("apply scan parameter", apply_entry);
    if (!scan.par_list.par_list.empty())
        step("apply parameter list", [&] { return apply_all(scan, scan.par_list); });
    // Read again after the last change, because split_count, double_side and the settings compared
    // below must describe what the scanner now has.
    step("check settings", [&] { return check_settings(scan); });
    if (code == 0)
        compare_settings(scan, entry);
    return code;
}

// --- Scan request -----------------------------------------------------------------------------------------

// After any stop. The running sheet still comes, but nobody is waited for.
bool is_stopping(const tvk_skv_scan_t &scan) {
    return scan.batch_stop || scan.stop.is_set();
}

// Asks until the scanner has scanned, or will not. A session that it forgot before it took anything is no
// loss: `renew` opens a new one and sends the settings again; empty when a part of the sheet is there.
int ask_for_scan(tvk_skv_scan_t &scan, const std::function<int()> &renew) {
    tvk_skv_t *skv = scan.skv.get();
    // renewed allows one new session per attempt, otherwise a scanner that keeps forgetting it
    // would hold the loop for ever. It is cleared after the wait, during which a session may run
    // out again.
    for (bool renewed = false;;) {
        skv->images = 0;
        int code = skv_scan(skv);
        if (code == SKV_ERR_SESSION_ID && renew && !renewed) {
            code = renew();
            renewed = true;
            if (code == 0)
                continue;
        }
        // Anything but a timeout ends the loop: success, an error or the code of a failed renew.
        if (code != SKV_ERR_TIMEOUT)
            return code;
        LogPrint(1, "SCAN: %s\n", skv_err_str(code));
        if (is_stopping(scan) || skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCAN_AGAIN) != 0)
            return code;
        // Up to 20 times 100 ms, so about 2 seconds between attempts. Either stop cuts this short,
        // and the timeout is returned.
        for (int turn = 0; turn < 20 && !is_stopping(scan) && !scan.stop.wait_for(100ms); turn++) {
        }
        if (is_stopping(scan))
            return code;
        LogPrint(1, "SKV_SCRIPT: cmd_repeated\n");
        renewed = false;
    }
}

int scan_request(tvk_skv_scan_t &scan, const std::function<int()> &renew) {
    tvk_skv_t *skv = scan.skv.get();
    skv_scan_call(scan, SKV_SCAN_BEFORE_SCAN);
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCAN);
    scan.scan_active = 1;
    const int code = ask_for_scan(scan, renew);
    // This and the number of images are read before report runs, since its callbacks and commands
    // may use the same session.
    const bool scanned = skv_reply_counts(*skv, code);
    const int images = skv->images;
    const auto report = [&] {
        if (scanned)
            skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCANNED);
        skv_scan_call(scan, SKV_SCAN_AFTER_SCAN);
        scan.scan_active = 0;
        if (scan.stop.is_set())
            return;
        // Later replies may name the number again, for the same sheet.
        if (scanned && renew && images > 0)
            scan.split_count = images;
        // split_count already holds the number from the reply. With 2 the stop command is held
        // back until the next request, when scan_images has counted down to 1.
        if (scan.soft_stop && (!scanned || scan.split_count <= 1)
            && skv_firmware_version_cmp(skv_get_firmware_str(skv), "6.70") >= 0)
            skv_sendcmd(skv, "core+scanctl:stop");
        if (scanned && scan.flags & SKV_SCAN_REFRESH_VIEWER)
            skv_sendcmd(skv, "AppViewer+Viewer:ref");
    };
    skv_keeping_result(*skv, report);
    // Checked after report, so that SKV_SCAN_AFTER_SCAN has been called and scan_active is 0
    // before the error goes out.
    if (images > MOST_IMAGES) {
        LogPrint(1, "SCAN: ERROR %d images announced\n", images);
        return skv_scan_own_error(scan, SKV_API_ERR);
    }
    return code;
}

// --- Images -----------------------------------------------------------------------------------------------

void fetch_side(tvk_skv_scan_t &scan, tvk_skv_scan_par_t &list) {
    // next_entry must not see an empty list; the settings then stay as they are. apply also sets
    // the entry's own side, which replaces the one that fetch_groups chose.
    if (scan.mode & (SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_THUMBNAIL) && !list.par_list.empty())
        skv_scan_step(scan, "apply image parameter", [&] { return apply(scan, next_entry(list)); });
    skv_scan_ask(scan, SKV_SEQ_START_FUNC);
    skv_scan_fetch(scan);
    skv_scan_ask(scan, SKV_SEQ_END_FUNC);
}

void end_group(tvk_skv_scan_t &scan, bool more) {
    scan.ppm_cnt++;
    // ppm_time is the end of the present minute. The first group after it logs the count and
    // starts a new minute from now, so a long gap gives one log line, not one for each minute.
    if (const std::time_t now = std::time(nullptr); now >= scan.ppm_time) {
        LogPrint(1, "page_per_minute = %d\n", scan.ppm_cnt);
        scan.ppm_cnt = 0;
        scan.ppm_time = now + 60;
    }
    scan.image_par_set++;
    if (more)
        wait_seconds(scan, scan.image_wait, SKV_BATCH_DELAY_FUNC, delay::in_batch);
}

void fetch_groups(tvk_skv_scan_t &scan) {
    const bool by_image = !scan.par_image.par_list.empty();
    tvk_skv_scan_par_t &list = by_image ? scan.par_image : scan.par_image_front;
    // Without image parameters there is still one group to fetch. The front list sets the number
    // and the back list goes round by itself: 2 front entries and 1 back entry give front 1, back
    // 1, front 2, back 1 on a duplex sheet.
    const std::size_t count = std::max<std::size_t>(list.par_list.size(), 1);
    // Starts anew for each sheet, at 1 with front parameters and 0 without; end_group counts on
    // from there. With par_image it runs on.
    if (!by_image)
        scan.image_par_set = !list.par_list.empty();
    set_side(scan, 0);
    for (std::size_t i = 1; i <= count; i++) {
        fetch_side(scan, list);
        if (!by_image && scan.double_side) {
            set_side(scan, 1);
            fetch_side(scan, scan.par_image_back);
        }
        set_side(scan, 0);
        end_group(scan, i < count);
    }
}

// Which half of an automatically split scan comes next.
int next_split_page(const tvk_skv_scan_t &scan) {
    if (scan.split_mode != SPLIT_AUTO)
        return 0;
    const bool first = scan.split_count == 2;
    // split_count is 2 before the first half and 1 before the second. Start page 1 gives 1, 2 and
    // start page 2 gives 2, 1: for its second half false == false, so 1.
    return first == (scan.split_start_page == 1) ? 1 : 2;
}

// One sheet with all its images; none when nothing was taken. `scans` grows with each sheet that the scanner
// takes by itself.
void scan_images(tvk_skv_scan_t &scan, std::int64_t &scans, const std::function<int()> &renew) {
    const auto check_image = [&] { return skv_scan_check_image(scan); };
    bool taken = false;
    int no_image = 0;
    scan.time = 0;
    do {
        if (scan.mode & SKV_MODE_SCAN) {
            bool gave_up = false;
            // Set before the request: if that throws, a half must be taken to be waiting still.
            scan.may_hold_half = true;
            skv_scan_step(scan, "scan", [&] {
                const int code = scan_request(scan, taken ? nullptr : renew);
                // A timeout after a batch stop. Before anything was taken it is a quiet end, so
                // the step gets 0; with a part of the sheet already there it is an error.
                gave_up = code == SKV_ERR_TIMEOUT && scan.batch_stop && !scan.stop.is_set();
                if (!gave_up)
                    return code;
                return taken ? skv_scan_own_error(scan, SKV_API_ERR_INTERUPTED) : 0;
            });
            if (gave_up)
                return;
            scan.may_hold_half = scan.split_count > 1;
        }
        taken = true;
        if (scan.split_mode == SPLIT_AUTO
            && skv_scan_probe(scan, "check image", check_image) == SKV_ERR_NO_IMAGE_AVAILABLE) {
            // One turn without an image is passed over; continue goes to the loop condition, so it
            // still counts down split_count. At the second the check is repeated as a step, so
            // that the code reaches the error callback and ends the run.
            if (++no_image == 1) {
                LogPrint(1, "_skv_scan_main: ERROR 33 continue\n");
                continue;
            }
            if (scan.mode & SKV_MODE_CONTINUOUS && scan.scan_mode == SCAN_CONTINUOUS) // the feeder is empty
                return;
            skv_scan_step(scan, "check image", check_image);
        }
        if (scan.mode & SKV_MODE_CONTINUOUS) {
            scan.cont_count++;
            if (scan.scan_mode == SCAN_CONTINUOUS) {
                if (skv_scan_probe(scan, "check image", check_image) == SKV_ERR_NO_IMAGE_AVAILABLE) {
                    LogPrint(1, "_skv_scan_main: scan_mode continuous end\n");
                    return;
                }
                // Without a set number of scans a sheet from the feeder adds one: with at most one
                // scan parameter, scans goes from 1 to 2 and another batch follows. An empty
                // feeder has returned above, scans stays 1 and the series ends.
                if (scan.scan_count < 2)
                    scans++;
            }
        }
        // Taken with the first images and then kept, so that both halves of a sheet carry the same
        // time.
        if (!scan.time)
            scan.time = static_cast<std::uint32_t>(std::time(nullptr));
        scan.split_page = next_split_page(scan);
        fetch_groups(scan);
    } while (--scan.split_count > 0);
}

// --- Batches ----------------------------------------------------------------------------------------------

// False when a batch stop came first.
bool wait_for_scanner(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    // A request left over from before must not start this batch.
    skv->ExternalScanRequest = 0;
    while (!scan.batch_stop) {
        const int code = skv_scan_probe(scan, "events", [&] { return skv_events(skv); });
        if (skv->ExternalScanRequest)
            return true;
        if (code == SKV_ERR_SESSION_ID)
            skv_scan_step(scan, "reopen", [&] { return open_anew(scan); });
        // Codes other than a lost session are not errors here; the scanner is just asked less
        // often after them.
        skv_scan_pause(scan, code ? 500ms : 100ms);
    }
    return false;
}

// True when another batch follows.
bool run_batch(tvk_skv_scan_t &scan) {
    if (scan.mode & SKV_MODE_EVENTS && !wait_for_scanner(scan))
        return false;
    scan.scan_count_start = 1;
    scan.scan_count_front = scan.scan_count_back = 0;
    // Called before the lists are read, so that what the callback changes in them counts for this
    // batch.
    skv_scan_ask(scan, SKV_GET_PAR);

    tvk_skv_scan_par_t &list = scan.par_scan;
    const auto entries = static_cast<std::int64_t>(list.par_list.size());
    // renew still uses this pointer while scan_images runs, so par_scan must not be changed until
    // that returns.
    const tvk_skv_scan_par_entry_t *entry = entries ? &next_entry(list) : nullptr;
    const auto renew = [&] {
        const int code = open_anew(scan);
        scan.may_hold_half = true; // somebody else's
        return code ? code : send_settings(scan, entry);
    };
    if (entries == 1)
        skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCANNED);
    skv_scan_step(scan, "settings", [&] {
        const int code = send_settings(scan, entry);
        return code == SKV_ERR_SESSION_ID ? renew() : code;
    });
    // Each factor is at least 1: 3 entries and scan_count 2 give 6. Above 1 another batch follows
    // unless a batch stop is set. The 64 bits keep the product of large counts from overflowing.
    std::int64_t scans = std::max<std::int64_t>(entries, 1) * std::max(scan.scan_count.load(), 1);
    scan.ppm_cnt = 0;
    scan.ppm_time = std::time(nullptr) + 60;

    skv_scan_ask(scan, SKV_SCAN_SEQ_START_FUNC);
    scan_images(scan, scans, renew);
    skv_scan_ask(scan, SKV_SCAN_SEQ_END_FUNC);
    if (scans > 1 && !scan.batch_stop) {
        tell_warnings(scan);
        wait_seconds(scan, scan.batch_wait, SKV_BATCH_DELAY_FUNC, delay::before_batch);
    }
    // scan_count_start becomes 1 again in the next batch, but cont_count_start is set in run and
    // so marks the first batch alone.
    scan.scan_count_start = scan.cont_count_start = 0;
    return scans > 1 && !scan.batch_stop;
}

void run(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    const kept_session kept(*skv);
    skv->http_verbose = scan.http_verbose;
    skv_scan_ask(scan, SKV_START_FUNC);
    skv_scan_ask(scan, SKV_STATUS_FUNC, SKV_STATUS_STARTED);
    // Holds a reference to scan, so clean_up has to take it out again. It tests the same mode bit,
    // which must therefore not change during the run.
    if (scan.mode & SKV_MODE_PROGRESS)
        skv->progress_func = [&scan](tvk_skv_t &) { skv_scan_call(scan, SKV_PROGRESS_FUNC); };
    if (scan.get_info || !scan.hardware.empty())
        skv_scan_step(scan, "info", [&] { return identify(scan); });
    if (skv->info.optVirtualRescan && scan.rescan_image && !(scan.mode & SKV_MODE_SCAN))
        skv_scan_step(scan, "rescan image", [&] {
            return skv_srv_chopt_fmt(
                skv, {{"imageFront", *scan.rescan_image}, {"pathJobTemp", scan.tmp_dir.value_or("")}});
        });
    log_mode(scan.mode);
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_OPEN);
    if (scan.open_close)
        skv_scan_step(scan, "open", [&] { return skv_open(skv); });
    if (scan.scan_count > 1)
        wait_seconds(scan, scan.batch_start_wait, SKV_BATCH_START_DELAY_FUNC, delay::before_batch);

    scan.cont_count_start = 1;
    scan.cont_count = 0;
    // A single scan is carried out even if a batch stop is already set; a series is then not
    // begun.
    const bool is_single = scan.scan_count < 2;
    if (is_single || !scan.batch_stop)
        while (run_batch(scan)) {
        }
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_DONE);
    if (scan.open_close) {
        // A close that fails is logged and leaves error at 0. After an exception this is not
        // reached, and the close in clean_up is the one that counts.
        if (const int code = skv_close(skv)) {
            LogPrint(1, "_skv_scan_main: ERROR %d close\n", code);
            scan.error = 0;
        }
    }
    tell_warnings(scan); // now, so that nobody waits for the scanner until they are read
}

// Leaves the engine free for the next start. Gives what is still to be called.
skv_scan_callback_t clean_up(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    LogPrint(1, "_skv_scan_cleanup: entry\n");
    // An exception from this callback must not skip what follows, or active would stay set and
    // activeMutex held.
    survive([&] { skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_CLEAN_UP); });
    skv_set_stop(skv, 0);
    skv_set_side_id(skv, 0); // the session may serve others, too
    if (scan.open_close)
        skv_close(skv);
    if (scan.mode & SKV_MODE_PROGRESS)
        skv->progress_func = nullptr;
    // Copied while the run still owns the engine: once active is 0 the next start may put its own
    // callback into the slot.
    skv_scan_callback_t stop_func = scan.callback[SKV_STOP_FUNC];

    const std::lock_guard lock(scan.activeScanMutex);
    if (skv_get_stop(skv)) // raised during the clean-up
        skv_set_stop(skv, 0);
    scan.scan_active = 0; // a callback may have left the scan request with an exception
    scan.active = 0;
    scan.activeMutex.release();
    return stop_func;
}

void log_call(int id, int code) {
    LogPrint(1, "_skv_scan_callback: entry %s:code=%d:typ=%d\n", SLOT_NAMES[id], code, id);
}

} // namespace

// The code is stored before the call, as the callback gets only scan and has to read it there. An
// empty slot gives 0, which skv_scan_ask takes as leave to go on. After a stop the error becomes
// SKV_ERR_STOP_PRESSED, whatever the step returned.
int skv_scan_call(tvk_skv_scan_t &scan, int id, int code) {
    log_call(id, code);
    if (id == SKV_ERROR_FUNC)
        scan.error = scan.stop.is_set() ? SKV_ERR_STOP_PRESSED : code;
    else if (id == SKV_WARNING_FUNC)
        scan.error = code;
    else if (id == SKV_STATUS_FUNC || id == SKV_BATCH_DELAY_FUNC || id == SKV_BATCH_START_DELAY_FUNC)
        scan.status = code;
    return scan.callback[id] ? scan.callback[id](scan) : 0;
}

void skv_scan_ask(tvk_skv_scan_t &scan, int id, int code) {
    if (skv_scan_call(scan, id, code) != 0)
        throw skv_scan_end();
}

// For codes that the caller judges itself: no warning is noted and no error callback made. A stop
// still throws, so a loop around a probe cannot miss it.
int skv_scan_probe(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    const int code = try_step(scan, name, step);
    end_if_stopped(scan);
    return code;
}

void skv_scan_warn(tvk_skv_scan_t &scan, int code, const std::string &details) {
    constexpr int ONCE_A_RUN[] = {SKV_WARN_SERVICE_WHITEBALANCE, SKV_WARN_NO_WHITE_BALANCE_DATA,
                                  SKV_API_WARN_SETTINGS};
    const int number = code == SKV_ERR_WARN_SCANNER ? scan.skv->status_code : code;
    const bool is_lasting = std::ranges::count(ONCE_A_RUN, number) > 0;
    const skv_scan_warning_t warning{code, details};
    // An equal warning is kept once until tell_warnings empties the list, and may return with a
    // later sheet. Lasting ones stay in told, which tell_warnings does not touch.
    if (std::ranges::count(scan.warnings, warning) > 0
        || (is_lasting && std::ranges::count(scan.told, number) > 0))
        return;
    scan.warnings.push_back(warning);
    if (is_lasting)
        scan.told.push_back(number);
}

int skv_scan_try(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    const int code = try_step(scan, name, step);
    // An error goes back before the stop is looked at, so that skv_scan_step still calls
    // SKV_ERROR_FUNC, where the stop shows as SKV_ERR_STOP_PRESSED. With end_if_stopped first that
    // report would be lost.
    if (code && scan.skv->err_typ != SKV_TYP_WARNING)
        return code;
    if (code)
        skv_scan_warn(scan, code, details_of(*scan.skv, code));
    end_if_stopped(scan);
    return 0;
}

// Steps may be nested, as in send_settings: the inner ones return their code through skv_scan_try
// and the outer one reports it, so an error is reported once.
void skv_scan_step(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    if (const int code = skv_scan_try(scan, name, step)) {
        skv_scan_call(scan, SKV_ERROR_FUNC, code);
        throw skv_scan_end();
    }
}

int skv_scan_own_error(tvk_skv_scan_t &scan, int code) {
    // err_typ still tells of the last reply. Left alone, it could make skv_scan_try take this code
    // for a warning and go on.
    scan.skv->err_typ = SKV_TYP_CLIENT;
    return code;
}

void skv_scan_pause(tvk_skv_scan_t &scan, std::chrono::milliseconds time) {
    // A stop ends the wait at once, so waits during a run belong here and not in a plain sleep.
    if (scan.stop.wait_for(time))
        throw skv_scan_end();
}

void skv_scan_reset_counters(tvk_skv_scan_t &scan) {
    // The image lists start from their first entry again; par_scan.par_cur is left as it is.
    scan.par_image.par_cur = scan.par_image_front.par_cur = scan.par_image_back.par_cur = 0;
    scan.settings.reset();
    scan.cur_par_info.reset();
    scan.warnings.clear();
    scan.told.clear();
    scan.image_count = scan.split_count = scan.double_side = 0;
}

void skv_scan_run(tvk_skv_scan_t &scan, int image_nr) {
    // The stop callback of the run before belongs to that run's pages.
    if (scan.previous.joinable())
        scan.previous.join();
    // Only after the join, because the stop callback of the run before may still read these
    // values.
    skv_scan_reset_counters(scan);
    if (image_nr >= 0)
        scan.image_nr = image_nr;
    // The error callback may throw as well, and clean_up has to run in any case.
    if (!survive([&] { run(scan); }))
        survive([&] { skv_scan_call(scan, SKV_ERROR_FUNC, SKV_API_ERR); });
    // The returned copy is called, not the slot: the engine is free by then, and skv_scan_call
    // might find the function of the next run there.
    const skv_scan_callback_t stop_func = clean_up(scan);
    log_call(SKV_STOP_FUNC, 0);
    if (stop_func)
        survive([&] { stop_func(scan); });
    // Counted down last, so that runs includes this run until its stop callback has returned.
    scan.runs--;
}
