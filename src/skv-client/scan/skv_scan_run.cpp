#include "skv-client/scan/skv_scan_run.h"

#include "base/core/log.h"
#include "base/text/trans.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/session/skv_request.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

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
    const auto wanted = [&] { return kind == delay::in_batch || !scan.batch_stop; };
    auto next = clock::now();
    for (int left = seconds; left > 0 && wanted(); left--) {
        skv_scan_call(scan, callback, left);
        next += 1s;
        do
            skv_scan_pause(scan,
                           std::min(std::chrono::ceil<std::chrono::milliseconds>(next - clock::now()), 20ms));
        while (clock::now() < next && wanted());
    }
}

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

// --- Parameters -------------------------------------------------------------------------------------------

void set_side(tvk_skv_scan_t &scan, int side) {
    scan.side = side;
    skv_set_side_id(scan.skv.get(), side);
}

// A scanner may refuse a setting, but none may get lost on the way: the page would be scanned with old ones.
int judge_par(const tvk_skv_scan_t &scan, cstr str, int code) {
    if (code)
        LogPrint(1, "_skv_scan_set_par: ERROR %d >%s<\n", code, str.c_str());
    // An HTTP status is an answer too, unless it says that the request was not passed on or not served.
    const bool lost = code == SKV_ERR_IN_USE || code == SKV_ERR_SESSION_ID
                      || (code > SKV_API_ERR && code < SKV_API_ERR + 100)
                      || (code >= SKV_API_ERR + 502 && code <= SKV_HTTP_STAT_REQUEST_TIMEOUT);
    return scan.pedantic || lost ? code : 0;
}

int apply_next(tvk_skv_scan_t &scan, tvk_skv_scan_par_t &list) {
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SET_PAR);
    scan.cur_par_info.reset();
    if (list.par_list.empty())
        return 0;
    if (list.par_cur >= list.par_list.size())
        list.par_cur = 0;
    const tvk_skv_scan_par_entry_t &entry = list.par_list[list.par_cur++];
    scan.cur_par_info = entry.par_info;
    set_side(scan, entry.side);
    return judge_par(scan, entry.par_str, skv_par_set(scan.skv.get(), entry.par_str));
}

// Up to the first that is refused.
int apply_all(tvk_skv_scan_t &scan, const tvk_skv_scan_par_t &list) {
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SET_PAR);
    set_side(scan, 0);
    for (const tvk_skv_scan_par_entry_t &entry : list.par_list)
        if (const int code = skv_par_set(scan.skv.get(), entry.par_str))
            return judge_par(scan, entry.par_str, code);
    return 0;
}

// What the PDF tools need to know: numbers of colour and compression, negative when they cannot be told.
struct pdf_class {
    int colormode, compr;
};

enum : int { JPEG = 1, PNM, TIFF, PDF, BMP, PNG };
enum : int { COMPR_NONE = 1, COMPR_G4, COMPR_JPEG };
enum : int { TRUECOLOR = 1, INDEXED8, GRAYSCALE, PHOTO, LINEART };

pdf_class classify(int fileformat, int colormode, int tiff_compr, int pdf_compr) {
    if (!fileformat || !colormode)
        return {-1, -1};
    const bool bilevel = colormode == PHOTO || colormode == LINEART;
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

    scan.settings.reset();
    std::string settings;
    const int code = skv_par_get_str_all(scan.skv.get(), settings);
    if (code && (settings.empty() || !skv_reply_counts(*scan.skv, code)))
        skv_scan_fail(scan, "check settings", code);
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
    scan.split_count = scan.split_mode == SPLIT_AUTO ? 2 : 1;
    scan.pdf_file = fileformat == PDF && scan.mode & SKV_MODE_KTL;
    scan.pdf_par = trans_id_str(PDF_PARS, colormode, "");
    const pdf_class pdf = classify(fileformat, colormode, tiff_compr, pdf_compr);
    scan.pdf_colormode = pdf.colormode;
    scan.pdf_compr = pdf.compr;
    scan.settings = std::move(settings);
    return code;
}

// --- Scan request -----------------------------------------------------------------------------------------

// A soft stop holds for the rest of the run, but breaks off only the request that it meets.
bool is_broken_off(const tvk_skv_scan_t &scan) {
    return scan.soft_stop && skv_get_stop(scan.skv.get());
}

// From here on a soft stop comes too late for this request. True when one broke it off.
bool end_scan_request(tvk_skv_scan_t &scan) {
    const std::lock_guard lock(scan.activeScanMutex);
    scan.scan_active = 0;
    const bool soft_stopped = is_broken_off(scan);
    // The images that the scanner has by now are still wanted.
    if (soft_stopped && !scan.stop.is_set())
        skv_set_stop(scan.skv.get(), 0);
    return soft_stopped;
}

int scan_request(tvk_skv_scan_t &scan, bool &soft_stopped) {
    tvk_skv_t *skv = scan.skv.get();
    skv_scan_call(scan, SKV_SCAN_BEFORE_SCAN);
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCAN);
    // Not before the callbacks: a soft stop that kept the request from being sent would pass the image of the
    // scan before off as a new page.
    scan.scan_active = 1;

    int code;
    skv->images = 0;
    while ((code = skv_scan(skv)) == SKV_ERR_TIMEOUT && !scan.soft_stop) {
        LogPrint(1, "SCAN: %s\n", skv_err_str(code));
        if (skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCAN_AGAIN) != 0) {
            end_scan_request(scan);
            return code;
        }
        LogPrint(1, "SKV_SCRIPT: cmd_repeated\n");
        for (int turn = 0; turn < 20 && !scan.soft_stop && !scan.stop.wait_for(100ms); turn++) {
        }
        if (scan.soft_stop || scan.stop.is_set())
            break;
    }
    if (is_broken_off(scan))
        code = 0;
    if (code == 0)
        skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCANNED);
    const int images = skv->images; // the commands below have replies of their own
    skv_scan_call(scan, SKV_SCAN_AFTER_SCAN);

    soft_stopped = end_scan_request(scan);
    if (scan.stop.is_set())
        return code;
    if (soft_stopped && skv_firmware_version_cmp(skv_get_firmware_str(skv), "6.70") >= 0)
        skv_sendcmd(skv, "core+scanctl:stop");
    if (code == 0 && scan.flags & SKV_SCAN_REFRESH_VIEWER)
        skv_sendcmd(skv, "AppViewer+Viewer:ref");
    if (images > MOST_IMAGES) {
        LogPrint(1, "SCAN: ERROR %d images announced\n", images);
        return skv_scan_own_error(scan, SKV_API_ERR);
    }
    if (images > 0)
        scan.split_count = images;
    return code;
}

// --- Images -----------------------------------------------------------------------------------------------

void fetch_side(tvk_skv_scan_t &scan, tvk_skv_scan_par_t &list) {
    if (scan.mode & (SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_THUMBNAIL) && !list.par_list.empty())
        skv_scan_step(scan, "apply image parameter", [&] { return apply_next(scan, list); });
    skv_scan_ask(scan, SKV_SEQ_START_FUNC);
    skv_scan_fetch(scan);
    skv_scan_ask(scan, SKV_SEQ_END_FUNC);
}

void end_group(tvk_skv_scan_t &scan, bool more) {
    scan.ppm_cnt++;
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
    const std::size_t count = std::max<std::size_t>(list.par_list.size(), 1);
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
    return first == (scan.split_start_page == 1) ? 1 : 2;
}

// One scan with all its images. `scans` grows with each sheet that the scanner takes by itself.
void scan_images(tvk_skv_scan_t &scan, std::int64_t &scans) {
    const auto check_image = [&] { return skv_scan_check_image(scan); };
    int no_image = 0;
    do {
        // After a soft stop the half that the scanner holds is still asked for, but nobody is waited for.
        bool soft_stopped = false, gave_up = false;
        if (scan.mode & SKV_MODE_SCAN)
            skv_scan_step(scan, "scan", [&] {
                const int code = scan_request(scan, soft_stopped);
                gave_up = code == SKV_ERR_TIMEOUT && scan.soft_stop;
                return gave_up ? 0 : code;
            });
        if (gave_up)
            return;
        if (scan.split_mode == SPLIT_AUTO
            && skv_scan_probe(scan, "check image", check_image) == SKV_ERR_NO_IMAGE_AVAILABLE) {
            if (soft_stopped)
                return;
            if (++no_image == 1) {
                LogPrint(1, "_skv_scan_main: ERROR 33 continue\n");
                continue;
            }
            skv_scan_step(scan, "check image", check_image);
        }
        if (scan.mode & SKV_MODE_CONTINUOUS) {
            scan.cont_count++;
            if (scan.scan_mode == SCAN_CONTINUOUS) {
                if (skv_scan_probe(scan, "check image", check_image) == SKV_ERR_NO_IMAGE_AVAILABLE) {
                    LogPrint(1, "_skv_scan_main: scan_mode continuous end\n");
                    return;
                }
                if (scan.scan_count < 2)
                    scans++;
            }
        }
        scan.time = static_cast<std::uint32_t>(std::time(nullptr));
        scan.split_page = next_split_page(scan);
        fetch_groups(scan);
    } while (--scan.split_count > 0);
}

// --- Batches ----------------------------------------------------------------------------------------------

// False when a batch stop came first.
bool wait_for_scanner(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    skv->ExternalScanRequest = 0;
    while (!scan.batch_stop) {
        const int code = skv_scan_probe(scan, "events", [&] { return skv_events(skv); });
        if (skv->ExternalScanRequest)
            return true;
        skv_scan_pause(scan, code ? 500ms : 100ms);
    }
    return false;
}

// True when another batch follows.
bool run_batch(tvk_skv_scan_t &scan) {
    const auto next_scan_par = [&] { return apply_next(scan, scan.par_scan); };
    const auto settings = [&] { return check_settings(scan); };
    const std::vector<tvk_skv_scan_par_entry_t> &entries = scan.par_scan.par_list;

    if (scan.mode & SKV_MODE_EVENTS && !wait_for_scanner(scan))
        return false;
    scan.scan_count_start = 1;
    scan.scan_count_front = scan.scan_count_back = 0;
    skv_scan_ask(scan, SKV_GET_PAR);
    if (entries.size() == 1) {
        skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_SCANNED);
        skv_scan_step(scan, "apply scan parameter", next_scan_par);
    }
    skv_scan_step(scan, "check settings", settings);

    std::int64_t scans = std::max<std::int64_t>(static_cast<std::int64_t>(entries.size()), 1)
                         * std::max(scan.scan_count.load(), 1);
    scan.ppm_cnt = 0;
    scan.ppm_time = std::time(nullptr) + 60;
    if (entries.size() > 1)
        skv_scan_step(scan, "apply scan parameter", next_scan_par);
    if (!scan.par_list.par_list.empty())
        skv_scan_step(scan, "apply parameter list", [&] { return apply_all(scan, scan.par_list); });
    skv_scan_step(scan, "check settings", settings);

    skv_scan_ask(scan, SKV_SCAN_SEQ_START_FUNC);
    scan_images(scan, scans);
    skv_scan_ask(scan, SKV_SCAN_SEQ_END_FUNC);
    if (scans > 1)
        wait_seconds(scan, scan.batch_wait, SKV_BATCH_DELAY_FUNC, delay::before_batch);
    scan.scan_count_start = scan.cont_count_start = 0;
    return scans > 1;
}

void run(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    skv->http_verbose = scan.http_verbose;
    skv_scan_ask(scan, SKV_START_FUNC);
    skv_scan_ask(scan, SKV_STATUS_FUNC, SKV_STATUS_STARTED);
    if (scan.mode & SKV_MODE_PROGRESS)
        skv->progress_func = [&scan](tvk_skv_t &) { skv_scan_call(scan, SKV_PROGRESS_FUNC); };
    if (scan.get_info) {
        skv_scan_step(scan, "info", [&] { return skv_info(skv); });
        scan.get_info = 0;
    }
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
    while (!scan.batch_stop && run_batch(scan)) {
    }
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_DONE);
    if (scan.open_close) {
        if (const int code = skv_close(skv)) {
            LogPrint(1, "_skv_scan_main: ERROR %d close\n", code);
            scan.error = 0;
        }
    }
}

// Leaves the engine free for the next start. Gives what is still to be called.
skv_scan_callback_t clean_up(tvk_skv_scan_t &scan) {
    tvk_skv_t *skv = scan.skv.get();
    LogPrint(1, "_skv_scan_cleanup: entry\n");
    survive([&] { skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_CLEAN_UP); });
    skv_set_stop(skv, 0);
    skv_set_side_id(skv, 0); // the session may serve others, too
    if (scan.open_close)
        skv_close(skv);
    if (scan.mode & SKV_MODE_PROGRESS)
        skv->progress_func = nullptr;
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

int skv_scan_probe(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    const int code = try_step(scan, name, step);
    end_if_stopped(scan);
    return code;
}

void skv_scan_step(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step) {
    if (const int code = try_step(scan, name, step)) {
        if (code != SKV_ERR_WARN_SCANNER && scan.skv->err_typ != SKV_TYP_WARNING) {
            skv_scan_call(scan, SKV_ERROR_FUNC, code);
            throw skv_scan_end();
        }
        skv_scan_ask(scan, SKV_WARNING_FUNC, code);
    }
    end_if_stopped(scan);
}

void skv_scan_fail(tvk_skv_scan_t &scan, const char *name, int code) {
    try_step(scan, name, [code] { return code; });
    skv_scan_call(scan, SKV_ERROR_FUNC, code);
    throw skv_scan_end();
}

int skv_scan_own_error(tvk_skv_scan_t &scan, int code) {
    scan.skv->err_typ = SKV_TYP_CLIENT;
    return code;
}

void skv_scan_pause(tvk_skv_scan_t &scan, std::chrono::milliseconds time) {
    if (scan.stop.wait_for(time))
        throw skv_scan_end();
}

void skv_scan_reset_counters(tvk_skv_scan_t &scan) {
    scan.par_image.par_cur = scan.par_image_front.par_cur = scan.par_image_back.par_cur = 0;
    scan.settings.reset();
    scan.cur_par_info.reset();
    scan.image_count = scan.split_count = scan.double_side = 0;
}

void skv_scan_run(tvk_skv_scan_t &scan, int image_nr) {
    // The stop callback of the run before belongs to that run's pages.
    if (scan.previous.joinable())
        scan.previous.join();
    skv_scan_reset_counters(scan);
    if (image_nr >= 0)
        scan.image_nr = image_nr;
    if (!survive([&] { run(scan); }))
        survive([&] { skv_scan_call(scan, SKV_ERROR_FUNC, SKV_API_ERR); });
    const skv_scan_callback_t stop_func = clean_up(scan);
    log_call(SKV_STOP_FUNC, 0);
    if (stop_func)
        survive([&] { stop_func(scan); });
    scan.runs--;
}
