// The commands of the command line: each makes its requests in a session of its own.
#include "skv_tool.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/text/trans.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/parameters/skv_user_par.h"
#include "skv-client/session/http_req.h"

#include <chrono>
#include <cstdio>
#include <functional>
#include <string_view>

namespace {

constexpr std::chrono::milliseconds PAUSE(100); // between requests that a scanner may answer at once

using session_t = std::shared_ptr<tvk_skv_t>;

session_t new_session() {
    session_t s = skv_new_req();
    close_on_signal(s);
    return s;
}

// Recorded in the log, so that a script made of it finds the scanner.
session_t addressed_session(const skv_run_t &run) {
    session_t s = new_session();
    skv_set_host(s.get(), run.host);
    skv_set_proxy(s.get(), run.proxy);
    return s;
}

session_t slot_session(const skv_run_t &run) {
    session_t s = new_session();
    skv_add_host(s.get(), run.host, run.proxy, SKV_HOST);
    return s;
}

session_t with_side(session_t s, const skv_run_t &run) {
    skv_set_side_id(s.get(), run.side);
    return s;
}

bool has_host(const skv_run_t &run) {
    return !run.host.empty() || fail("ERROR missing ip\n");
}

// Tells which request failed, why, and what the scanner said about it.
bool failed(const session_t &s, const char *request, int result) {
    fail("ERROR %d: %s failed: %s\n", result, request, skv_err_str(result));
    for (const auto &status : {s->status1, s->status2})
        if (status)
            fail("%s\n", status->c_str());
    return false;
}

bool open(const session_t &s) {
    const int result = skv_open(s.get());
    if (result == 0)
        return true;
    failed(s, "open", result);
    if (s->open) // it was only a warning
        skv_close(s.get());
    return false;
}

// The same; `command` is how the log calls what is going on.
bool open_logged(const session_t &s, const char *command) {
    LogPrint(1, "%s: open scanner\n", command);
    const bool opened = open(s);
    if (!opened)
        LogPrint(1, "%s: error opening scanner\n%s\n", command,
                 skv_build_status_text(s.get(), command).c_str());
    return opened;
}

bool close(const session_t &s) {
    const int result = skv_close(s.get());
    return result == 0 || failed(s, "close", result);
}

bool set(const session_t &s, const std::string &par_str) {
    const int result = skv_par_set(s.get(), par_str);
    return result == 0 || failed(s, "set", result);
}

} // namespace

// --- The session ------------------------------------------------------------------------------------------

bool do_open_close(skv_run_t &run) {
    const session_t s = with_side(addressed_session(run), run);
    for (int i = 0; i < run.loops && open_logged(s, "do_open_close"); i++) {
        LogPrint(1, "do_open_close: close scanner\n");
        if (!close(s)) {
            LogPrint(1, "do_open_close: error closeing scanner\n%s\n",
                     skv_build_status_text(s.get(), "do_open_close").c_str());
            break;
        }
    }
    return true;
}

bool do_close(skv_run_t &run) {
    const session_t s = with_side(addressed_session(run), run);
    for (int i = 0; i < run.loops; i++) {
        LogPrint(1, "do_close: open scanner\n");
        s->open = 1;
        skv_set_id(s.get(), " ");
        LogPrint(1, "do_close: close scanner\n");
        if (!close(s)) {
            LogPrint(1, "do_close: error closeing scanner\n%s\n%s\n",
                     skv_build_status_text(s.get(), "do_close").c_str(), skv_err_str(s->err));
            break;
        }
    }
    return true;
}

bool do_open(skv_run_t &run) {
    const session_t s = with_side(addressed_session(run), run);
    for (int i = 0; i < run.loops && open_logged(s, "do_open"); i++) {
    }
    return true;
}

// --- The device -------------------------------------------------------------------------------------------

bool do_shutdown(skv_run_t &run) {
    if (!has_host(run))
        return usage(run);
    const session_t s = with_side(slot_session(run), run);
    if (!open(s))
        return true;
    if (const int result = skv_shutdown(s.get()))
        failed(s, "shutdown", result);
    close(s);
    return true;
}

bool do_info(skv_run_t &run) {
    if (!has_host(run))
        return false;
    const session_t s = with_side(slot_session(run), run);
    if (const int result = skv_info(s.get()))
        failed(s, "info", result);
    else
        skv_print_info(stdout, s->info, nullptr);
    return true;
}

bool do_move_doc(skv_run_t &run) {
    const bool eject = run.texts[0] == "eject";
    if (!eject && run.texts[0] != "rewind")
        return usage(run);
    if (skv_do_move_doc(run.host, run.proxy, eject) != 0)
        fail("ERROR movedoc %s failed\n", run.texts[0].c_str());
    return true;
}

namespace {

bool upload(skv_run_t &run, int (*request)(tvk_skv_t *, cstr)) {
    const std::string &file = run.texts[0];
    if (file.empty())
        return usage(run);
    if (!has_host(run))
        return true;
    const session_t s = slot_session(run);
    if (const int result = request(s.get(), file))
        failed(s, ("upload file >" + file + "<").c_str(), result);
    return true;
}

} // namespace

bool do_upload(skv_run_t &run) {
    return upload(run, skv_upload);
}

bool do_cfg_upload(skv_run_t &run) {
    return upload(run, skv_cfg_upload);
}

bool do_events(skv_run_t &run) {
    if (!has_host(run))
        return false;
    const session_t s = slot_session(run);
    if (!open(s))
        return false;
    dbg_printf("do event q = quit\n");
    int result = 0;
    while ((result = skv_events(s.get())) == 0 && !std::ferror(stdout)) {
        std::printf("LINUX_TODO: %s:%d %s\n", "main-skv", 736, "Abbruch der while schleife implementieren");
        s->reqStop->wait_for(PAUSE);
    }
    if (result != 0)
        failed(s, "events", result);
    close(s);
    return true;
}

// --- Scans and images -------------------------------------------------------------------------------------

namespace {

bool scan(const session_t &s) {
    int result = 0;
    while ((result = skv_scan(s.get())) == SKV_ERR_TIMEOUT) {
        std::printf("%s\n", skv_err_str(result));
        s->reqStop->wait_for(PAUSE);
    }
    std::printf("%s\n", skv_err_str(result));
    const bool scanned = result == 0 || s->err_typ == SKV_TYP_WARNING;
    if (scanned)
        std::printf("Scan Status ok\n");
    return scanned;
}

// Makes the requests in an open session of their own, and prints the first failure.
bool in_session(const skv_run_t &run, const std::function<int(const session_t &s)> &requests) {
    if (!has_host(run))
        return false;
    const session_t s = with_side(addressed_session(run), run);
    int result = skv_open(s.get());
    if (result == 0)
        result = requests(s);
    // Also after a failure: a scanner that is left open refuses everybody else.
    const int closed = skv_close(s.get());
    if (result == 0)
        result = closed;
    if (result != 0)
        std::printf("ERROR %d: %s\n", result, skv_err_str(result));
    return result == 0;
}

// Onto standard output, where nothing else may stand.
int mem_image_receive_proc(std::string_view block) {
    return ktl::write_all(STDOUT_FILENO, block) ? 0 : int{HTTP_ERR_WRITE_FILE};
}

} // namespace

bool do_scan(skv_run_t &run) {
    if (!has_host(run))
        return false;
    const session_t s = with_side(slot_session(run), run);
    if (!open(s))
        return false;
    if (!run.par_str.empty())
        set(s, run.par_str);
    scan(s);
    if (const int result = skv_close(s.get())) {
        std::printf("ERROR %d: %s\n%s\n", result, skv_err_str(result),
                    skv_build_status_text(s.get(), "do_open_close").c_str());
        return false;
    }
    return true;
}

bool do_scan_to_mem(skv_run_t &run) {
    const session_t s = with_side(addressed_session(run), run);
    if (!open(s))
        return false;
    std::string settings;
    const bool known = skv_par_get_str_all(s.get(), settings) == 0;
    std::fflush(stdout);
    if (const int result = skv_image_with_cb(s.get(), mem_image_receive_proc))
        failed(s, "scan-to-mem", result);
    LogPrint(1, "mem_image_receive_proc: receiving %lld bytes\n", static_cast<long long>(s->image_size));
    if (known)
        set(s, settings);
    close(s);
    return true;
}

bool do_image(skv_run_t &run) {
    return in_session(run, [](const session_t &s) { return skv_image_to_file(s.get(), "./image.dat"); });
}

bool do_preview(skv_run_t &run) {
    return in_session(run, [](const session_t &s) { return skv_preview_to_file(s.get(), "./preview.dat"); });
}

bool do_test(skv_run_t &run) {
    return in_session(run, [](const session_t &s) {
        int result = skv_par_set(s.get(), "splitting:auto");
        for (int preview = 1; preview <= 6 && result == 0; preview++) {
            if (preview % 3 == 1 && !scan(s))
                return 1;
            result = skv_preview_to_file(s.get(), "./preview-0" + std::to_string(preview) + ".jpg");
        }
        return result;
    });
}

namespace {

// Asks in a session of its own, and prints the answer's figures as debug output.
bool check(skv_run_t &run, const char *name, int (*request)(tvk_skv_t *),
           std::initializer_list<std::pair<const char *, int tvk_skv_t::*>> figures) {
    if (!has_host(run))
        return usage(run);
    const session_t s = with_side(addressed_session(run), run);
    int result = skv_open(s.get());
    if (result == 0)
        result = request(s.get());
    if (result != 0)
        failed(s, name, result);
    else
        for (const auto &[figure, value] : figures)
            dbg_printf("%-13s%u\n", figure, static_cast<unsigned>((*s).*value));
    skv_close(s.get());
    return result == 0 || usage(run);
}

} // namespace

bool do_check_scan(skv_run_t &run) {
    return check(run, "check-scan", skv_check_scan,
                 {{"image_w", &tvk_skv_t::image_w}, {"image_h", &tvk_skv_t::image_h}});
}

bool do_check_image(skv_run_t &run) {
    return check(run, "check-image", skv_check_image,
                 {{"image_w", &tvk_skv_t::image_w},
                  {"image_h", &tvk_skv_t::image_h},
                  {"ppi", &tvk_skv_t::image_ppi},
                  {"dpi", &tvk_skv_t::image_dpi},
                  {"pages", &tvk_skv_t::pages}});
}

bool do_check_preview(skv_run_t &run) {
    return check(run, "check-preview", skv_check_preview,
                 {{"preview_w", &tvk_skv_t::preview_w},
                  {"preview_h", &tvk_skv_t::preview_h},
                  {"ppi", &tvk_skv_t::preview_ppi},
                  {"dpi", &tvk_skv_t::preview_dpi},
                  {"pages", &tvk_skv_t::pages}});
}

// --- Settings ---------------------------------------------------------------------------------------------

namespace {

using get_set_func = int (*)(tvk_skv_t *, std::shared_ptr<skv_par_t> &, int);

// The scanner's settings under their rules; null after a failure.
std::shared_ptr<skv_par_t> get_set(const session_t &s, get_set_func request) {
    std::shared_ptr<skv_par_t> set;
    if (open(s))
        if (const int result = request(s.get(), set, 1))
            failed(s, "get settings", result);
    close(s);
    return set;
}

std::shared_ptr<skv_par_t> get_set(const skv_run_t &run) {
    return get_set(with_side(addressed_session(run), run),
                   run.rescan ? skv_par_get_image_all : skv_par_get_all);
}

void print_set(const skv_par_t &set) {
    skv_par_print_file(&set, stdout, SKV_PAR_ALL_MODES);
}

// The values of all settings. False after a failure.
bool get_str(const skv_run_t &run, std::string &settings) {
    const session_t s = with_side(addressed_session(run), run);
    if (!open(s))
        return false;
    const int result =
        run.rescan ? skv_par_get_str_image_all(s.get(), settings) : skv_par_get_str_all(s.get(), settings);
    if (result != 0)
        failed(s, "get settings", result);
    skv_close(s.get());
    return result == 0;
}

bool send_settings(const skv_run_t &run, const std::string &par_str) {
    const session_t s = addressed_session(run);
    const bool done = open(s) && set(s, par_str);
    skv_close(s.get());
    return done;
}

} // namespace

bool do_set_par(skv_run_t &run) {
    if (run.texts[0].empty() || run.texts[1].empty())
        return usage(run);
    return send_settings(run, run.texts[0] + ":" + run.texts[1]);
}

bool do_set_par_str(skv_run_t &run) {
    if (run.texts[0].empty())
        return fail("ERROR not string\n");
    return send_settings(run, run.texts[0]);
}

bool do_set_par_str_single(skv_run_t &run) {
    if (run.texts[0].empty())
        return fail("ERROR not string\n");
    const session_t s = addressed_session(run);
    if (!open(s))
        return false;
    for (const std::string &item : skv_par_str_split(run.texts[0]))
        set(s, item); // the next ones may still be right
    skv_close(s.get());
    return true;
}

bool do_get_par(skv_run_t &run) {
    const auto set = get_set(run);
    if (set)
        print_set(*set);
    return set != nullptr;
}

bool do_get_par_str(skv_run_t &run) {
    const auto set = get_set(run);
    if (!set)
        return false;
    const std::string str = run.set_list.empty() ? skv_par_gen_str(set.get())
                                                 : skv_par_gen_str_from_set_list(set.get(), run.set_list);
    dbg_printf("\n%s\n", str.empty() ? "No Par string" : str.c_str());
    return true;
}

bool do_get_scan_parstr(skv_run_t &run) {
    std::string settings;
    if (!get_str(run, settings))
        return false;
    dbg_printf("scan-parstr ->%s<-\n", settings.c_str());
    return true;
}

bool do_get_scan_parstr_single(skv_run_t &run) {
    std::string settings;
    if (!get_str(run, settings))
        return false;
    for (const std::string &item : skv_par_str_split(settings))
        dbg_printf("setting >%s<\n", item.c_str());
    return true;
}

bool do_par_check(skv_run_t &run) {
    if (!has_host(run))
        return false;
    const auto set = get_set(slot_session(run), skv_par_get_all_ext);
    if (set)
        print_set(*set);
    return set != nullptr;
}

bool do_collect_settings(skv_run_t &run) {
    const std::string &file = run.texts[0];
    if (!has_host(run))
        return false;
    std::shared_ptr<skv_par_t> known;
    if (skv_par_parse_file(known, file, 0, SKV_PAR_ALL_MODES) != 0)
        return fail("ERROR do_collect_settings read file >%s<\n", file.c_str());
    const auto set = get_set(slot_session(run), skv_par_get_all_ext);
    if (!set)
        return false;
    for (const auto &entry : known->list)
        if (!skv_par_get_entry_ext(set.get(), entry->set, SKV_PAR_ALL_MODES))
            set->list.push_back(skv_par_dup_entry(set.get(), *entry));
    print_set(*set);
    return true;
}

bool do_user_par(skv_run_t &run) {
    static constexpr trans_str_id_t UNITS[] = {{"mil", SKV_UNIT_MIL}, {"mm", 1}, {"pixel", SKV_UNIT_PIXEL}};
    skv_user_par_t par;
    if (const int result = skv_get_user_par(run.host, run.proxy, trans_str_id(UNITS, run.texts[0], 0), par)) {
        fail("ERROR %d: userpar failed\n", result);
        return usage(run);
    }
    std::printf("user_unit = %s\n", trans_id_str(UNITS, par.user_unit, "mm"));
    std::printf("user_x_min = %d\nuser_x_max = %d\n", par.user_x_min, par.user_x_max);
    std::printf("user_y_min = %d\nuser_y_max = %d\n", par.user_y_min, par.user_y_max);
    std::printf("user_w_min = %d\nuser_w_max = %d\n", par.user_w_min, par.user_w_max);
    std::printf("user_h_min = %d\nuser_h_max = %d\n", par.user_h_min, par.user_h_max);
    return true;
}
