/*
 * Fetches a scanner's settings over a session, reshapes them for the widgets and keeps up to
 * twelve results. fetch() opens the session, asks for the model, reads the settings and passes
 * them to prepare(); adjusting the program to the model is left to work_with(). The cached path
 * connects by dialog first and calls fetch() once that has succeeded. Waiting runs the main loop,
 * so the status widget is held weakly and the cache is touched before and after the waits, not
 * across them.
 */
#include "gui/scanners/skv_get_par.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/model_cfg.h"
#include "common/status_str.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/scanners/scanner_device.h"
#include "gui/scanners/skv_connect.h"
#include "gui/signals/signal_record.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

namespace {

// What the whole program follows while it works with a scanner.
struct scanner_model {
    std::optional<std::string> signal_file, model_file;
    bool virtual_rescan = false;

    // Also runs for a cached scanner, so the program follows the one asked for last. The calls
    // with null come before those with the model's own files, and a model without a signal file
    // gets the null call alone.
    void apply() const {
        ktl_script_signal_check_config_file(nullptr);
        model_cfg_read_file(nullptr);
        if (signal_file)
            ktl_script_signal_check_config_file(signal_file);
        model_cfg_read_file(model_file);
        global_prop.optVirtualRescan = virtual_rescan;
    }
};

struct scanner_settings {
    std::shared_ptr<skv_par_t> set;
    scanner_model model;
};

void put_status(GtkWidget *status, const tvk_skv_t &session, int code) {
    LogPrint(1, "skv_get_par: ERROR %d skv_get_par_all\n", code);
    std::string text;
    bool is_warning = status_get_str(code, text) == STATUS_WARNING;
    if (is_warning || code == SKV_ERR_ERR_SCANNER)
        text = skv_build_status_text(&session, text);
    unsigned flags =
        TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | (is_warning ? TVK_STATUS_WARNING : TVK_STATUS_ERROR);
    if (!status || TVK_IS_STATUS(status))
        tvk_status_put(status, text, flags);
    else
        tvk_status_msg_box(status, flags, text);
}

// Also gives the session its rule file. A scanner that does not tell what it is has the default model.
scanner_model ask_for_model(tvk_skv_t &session) {
    if (skv_info(&session) != 0) {
        LogPrint(1, "skv_get_par: ERROR get skv_info\n");
        session.par_check_file.reset(); // that of the scanner before
        return {};
    }
    const skv_info_t &info = session.info;
    skv_print_info(LogGetFd() ? LogGetFd() : stdout, info, "scanner-info:");
    auto model_file = [&info](const char *kind) {
        return gen_check_cfg_file_name(KTL_ENV->path_config, "Skarvel", info.firmware_major,
                                       info.firmware_minor, info.device_class, info.device_type,
                                       info.device_sub, kind);
    };
    if (const auto &rules = session.par_check_file = model_file("par-check"))
        LogPrint(1, "skv_get_par: par-check file found %p >%s<\n", rules->data(), rules->c_str());
    else
        LogPrint(1, "skv_get_par: par-check file not found\n");
    scanner_model model{model_file("signal-cfg"), model_file("model-cfg"), info.optVirtualRescan};
    LogPrint(1, "skv_get_par: skv_info OK\n");
    return model;
}

// A setting of the program, which is never sent to the scanner.
void add_own_setting(skv_par_t *set, const char *name, const char *description) {
    // Name and description make one line, as in "ktl_asplit_density 128 [range] 20 200". The flags
    // are cleared before 8 is set, so that it is the sole one. Both calls look the entry up by
    // name, which needs an active mode that shows it.
    skv_par_add_entry_from_str(set, ktl::format("%s %s", name, description), 4);
    skv_par_clr_entry_flags_by_name(set, name, ~0U);
    skv_par_set_entry_flags_by_name(set, name, 8);
}

constexpr const char *ANY_EDGE = "0 [range] 0 2000000000", *ON_OFF = "0 [enum] on off";
constexpr std::pair<const char *, const char *> asplit_settings[] = {
    {"ktl_asplit_density", "128 [range] 20 200"},
    {"ktl_asplit_min_size", "0 [range] 0 10000"},
    {"ktl_asplit_extra", "0 [range] 0 4000"},
    {"ktl_asplit_edge_top", ANY_EDGE},
    {"ktl_asplit_edge_bot", ANY_EDGE},
    {"ktl_asplit_edge_left", ANY_EDGE},
    {"ktl_asplit_edge_right", ANY_EDGE},
    {"ktl_asplit_color_red", ON_OFF},
    {"ktl_asplit_color_green", ON_OFF},
    {"ktl_asplit_color_blue", ON_OFF},
};

// Each value is a list of name:value pairs joined by "+": "photo" gets fileformat tiff and
// tiff_compr none.
constexpr std::pair<const char *, const char *> format_of_colormode[] = {
    {"truecolor", "fileformat:jpeg"},
    {"indexed8", "fileformat:tiff"},
    {"grayscale", "fileformat:jpeg"},
    {"photo", "fileformat:tiff+tiff_compr:none"},
    {"lineart", "fileformat:tiff+tiff_compr:g4"},
};

void record_change(const std::string &name, const std::string &value) {
    if (ktl_script_signal_get_record())
        ktl_script_signal_record_add("signal-script-settings-set", (name + ":" + value).substr(0, 137));
}

void prepare(skv_par_t *set) {
    if (skv_par_entry_t *duplex = skv_par_get_entry(set, "duplex"))
        duplex->modes |= 2;

    skv_par_set_active_mode(set, SKV_PAR_ALL_MODES); // or the new settings would not be found by name
    add_own_setting(set, "ktl_unit", "0 [enum] pixel inch mil cm mm");
    if (global_prop.asplit)
        for (auto [name, description] : asplit_settings)
            add_own_setting(set, name, description);
    // Back to mode 1 before the scanner's own entries are looked up below, so the lookups of
    // colormode and the formats run in that mode.
    skv_par_set_active_mode(set, 1);

    if (skv_par_entry_t *colormode = skv_par_get_entry(set, "colormode")) {
        skv_par_set_set_list(set, "colormode", "fileformat+tiff_compr+pdf_compr");
        for (auto [mode, format] : format_of_colormode)
            skv_par_entry_put_saved_par(colormode, mode, format);
    }
    for (auto [name, kept] :
         {std::pair("fileformat", "jpeg+pnm+tiff+bmp+pdf+png"), {"tiff_compr", "none+g4+jpeg+lzw"}})
        if (skv_par_entry_t *entry = skv_par_get_entry(set, name))
            skv_par_entry_remove_enums_except(entry, kept);

    if (std::FILE *log = LogGetFd())
        skv_par_print_file(set, log, SKV_PAR_ALL_MODES);
    LogPrint(1, "skv_get_par: return %p\n", set);
    // Set last, so that nothing prepare() does to the set itself can end up in a recording.
    set->callback = record_change;
}

scanner_settings fetch(ktl::weak<> status, cstr host, cstr proxy, tvk_skv_t *given) {
    // A given session must already belong to a shared_ptr, or shared_from_this() throws. The copy
    // keeps it alive while the main loop runs.
    std::shared_ptr<tvk_skv_t> session =
        given ? given->shared_from_this() : ktl::scanner_session(host, proxy);
    tvk_skv_t *skv = session.get();
    skv->home = KTL_ENV->path_skv;
    int code = 0;
    // False when the operator gave up. A warning is shown, and may still have come with a result.
    auto ask = [&](const char *what, const std::function<void()> &requests) {
        // `code` is filled by the request that runs inside. A nonzero code does not make the
        // result false: whether to go on is decided by skv->open and settings.set.
        bool is_whole = ktl::wait_for_scanner(status.get(), *skv, requests);
        if (is_whole && code) {
            LogPrint(1, "skv_get_par: ERROR %d %s\n", code, what);
            put_status(status.get(), *skv, code);
        }
        return is_whole;
    };

    scanner_settings settings;
    // Each step needs the one before. If the operator gives up during skv_open, the settings are
    // not asked for; if the session is not open afterwards, skv->open stops the chain after the
    // message was shown.
    const bool is_whole =
        ask("skv_open", [&] { code = skv_open(skv); }) && skv->open && ask("skv_par_get", [&] {
            settings.model = ask_for_model(*skv);
            code = skv_par_get_all_ext(skv, settings.set, 1);
        });
    if (!given) // also after a failure, or when the operator gave up: the scanner would stay in use
        ktl::wait_for_scanner(status.get(), *skv, [skv] { skv_close(skv); });
    if (!is_whole || !settings.set)
        return {};
    prepare(settings.set.get());
    return settings;
}

struct connection {
    std::string host, proxy, mac;
    scanner_settings settings;
};

constexpr std::size_t CACHE_SIZE = 12;
std::vector<connection> cache;
std::size_t used_last = 0; // makes room when the cache is full

std::shared_ptr<skv_par_t> work_with(const scanner_settings &settings) {
    if (settings.set)
        settings.model.apply();
    return settings.set;
}

} // namespace

std::shared_ptr<skv_par_t> skv_get_par(GtkWidget *status, cstr host, cstr proxy, tvk_skv_t *skv) {
    return work_with(fetch(status, host, proxy, skv));
}

std::shared_ptr<skv_par_t> ktl::read_scanner_settings(GtkWidget *status, cstr host, cstr proxy) {
    return fetch(status, host, proxy, nullptr).set;
}

std::shared_ptr<skv_par_t> ktl_connect_get_skv_par(GtkWidget *status, cstr host, cstr proxy, cstr mac,
                                                   std::string &new_mac, tvk_skv_t *skv) {
    if (host.none())
        return nullptr;
    connection wanted{host.str(), proxy.str()};
    for (std::size_t i = 0; i < cache.size(); i++) {
        const connection &known = cache[i];
        // An empty proxy on either side matches any: an entry kept for host A through proxy P also
        // serves a call for A without one.
        if (known.host == wanted.host
            && (known.proxy.empty() || proxy.empty() || known.proxy == wanted.proxy)) {
            used_last = i;
            new_mac = known.mac;
            return work_with(known.settings);
        }
    }

    // Taken before the dialog runs the main loop, in which `status` may be destroyed; fetch() gets
    // this one and not the bare pointer.
    ktl::weak widget(status);
    std::optional<std::string> reported_mac = tvk_try_skv_connect(status, wanted.host, wanted.proxy, mac);
    new_mac = wanted.mac = reported_mac.value_or("");
    if (reported_mac)
        wanted.settings = fetch(widget, wanted.host, wanted.proxy, skv);
    // A failure is not kept, so the next call connects anew.
    if (!wanted.settings.set)
        return nullptr;
    // The place is chosen after the waits, as the cache may have grown or been cleared meanwhile.
    // When all 12 are taken the new one replaces the entry used last: after a hit at index 3 it
    // goes to index 3 and the other eleven stay.
    if (cache.size() < CACHE_SIZE) {
        used_last = cache.size();
        cache.emplace_back();
    }
    cache[used_last] = wanted;
    return work_with(wanted.settings);
}

void ktl_connect_clear_cache() {
    // used_last can keep its value: the next scanner is appended, which sets it again.
    cache.clear();
}
