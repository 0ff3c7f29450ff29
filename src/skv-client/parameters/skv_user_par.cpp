/*
 * Finds a scanner's scan area by measuring two documents: the largest one, for its pixels, and one
 * of five inches, for the pixels per inch. skv_get_user_par turns these into limits in mm, mil or
 * pixels. Each size comes from a check request or, if the scanner does not know that request, from
 * a real scan, and is read from the session's image_w and image_h. The session must be open while
 * measuring and is closed before the result is judged. Another function builds the name of a
 * settings file from model and firmware.
 */
#include "skv-client/parameters/skv_user_par.h"

#include "base/core/log.h"
#include "base/text/trans.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>
#include <cstdlib>

namespace {

struct size {
    int w, h;
};

int fail(const char *text, int code) {
    LogSpeed(SPEED_ERROR, text);
    return code;
}

// Asks how large the document would be. False without a size.
bool measure(tvk_skv_t &s, bool by_scanning, size &result) {
    // Cleared so that the size from an earlier measurement cannot pass for a new one.
    s.image_w = s.image_h = 0;
    const int code = by_scanning ? skv_do_check_par_scan(&s) : skv_check_scan(&s);
    result = {s.image_w, s.image_h};
    return code == 0 && result.w > 0 && result.h > 0;
}

// The largest document, and what the scanner makes of five inches.
bool measure_all(tvk_skv_t &s, bool by_scanning, bool mil, size &largest, size &five_inches) {
    skv_par_set(&s, "docsize:maxl");
    // A failure may come from the colour mode, so the largest size gets a second try in grayscale,
    // which then also holds for the five inches.
    if (!measure(s, by_scanning, largest)) {
        skv_par_set(&s, "colormode:grayscale");
        if (!measure(s, by_scanning, largest))
            return false;
    }
    // 5000 mil and 127 mm are both five inches. The user size is selected last, once its area has
    // been set.
    for (const char *par :
         {"user_x:0", "user_y:0", mil ? "user_unit:mil" : "user_unit:mm", mil ? "user_w:5000" : "user_w:127",
          mil ? "user_h:5000" : "user_h:127", "docsize:user"})
        skv_par_set(&s, par);
    return measure(s, by_scanning, five_inches);
}

int get_rotation(tvk_skv_t &s) {
    std::shared_ptr<skv_par_t> set;
    skv_par_get_all(&s, set, 0);
    if (!set)
        return 0;
    const std::string value = skv_par_get_par(set.get(), "rotation").value_or("");
    // Anything but the three turns, including a missing setting, counts as 0.
    return value == "90" || value == "180" || value == "270" ? std::atoi(value.c_str()) : 0;
}

// Converting a double too large for an int is undefined, so huge results from a tiny resolution
// are capped first.
int truncate(double value) {
    return static_cast<int>(std::min(value, 1e9));
}

} // namespace

int skv_do_check_par_scan(tvk_skv_t *s) {
    static constexpr trans_str_id_t REASONS[] = {{"scanner in use", SKV_ERR_IN_USE},
                                                 {"invalid session id", SKV_ERR_SESSION_ID},
                                                 {"stop pressed", SKV_ERR_STOP_PRESSED},
                                                 {"err timout", SKV_ERR_TIMEOUT},
                                                 {"err warmup", SKV_ERR_WARMUP},
                                                 {"invalid user docsize", SKV_ERR_USER_DOCSIZE},
                                                 {"mechanical error ccd", SKV_ERR_MECH_CCD},
                                                 {"mechanical error focus", SKV_ERR_MECH_FOCUS},
                                                 {"mechanical error mirromirror", SKV_ERR_MECH_MIRROR},
                                                 {"error ccd hardware", SKV_ERR_CCD_HW},
                                                 {"scan interupted", SKV_API_ERR_INTERUPTED}};
    const int code = skv_scan(s);
    if (code == 0)
        return 0;
    if (const char *reason = trans_id_str(REASONS, code, nullptr))
        LogPrint(1, "skv_scan_do_check_scan_par: %s\n", reason);
    else
        LogPrint(1, "skv_scan_do_check_scan_par: default case %d\n", code);
    // Callers only learn that the scan failed, as the session's own code goes no further than the
    // log.
    return 1;
}

std::string skv_check_par_gen_filename(const tvk_skv_t *s, cstr dir) {
    // Both texts come from the network: a path in them would lead elsewhere.
    const auto name_part = [](const std::optional<std::string> &text, const char *otherwise) {
        return text && text->find('/') == text->npos ? *text : std::string(otherwise);
    };
    constexpr std::size_t MAC = 12;
    std::string model = name_part(s->info.r_hostname, "DUMMY-############");
    // Cuts the last twelve characters, and a shorter name becomes empty. Without any information
    // the file is called "DUMMY-000.ktl-par".
    model.resize(model.size() - std::min(model.size(), MAC));
    return (dir.none() ? "" : dir.str() + "/") + model + name_part(s->info.firmware_version, "000")
           + ".ktl-par";
}

int skv_get_user_par(cstr host, cstr proxy, int unit, skv_user_par_t &out) {
    LogSpeed(SPEED_ENTRY, "skv_get_user_par");
    LogPrint(1, "skv_get_user_par: entry\n");
    if (host.empty())
        return fail("skv_get_user_par: ERROR no host", 1);
    const auto s = skv_new_req();
    skv_add_host(s.get(), host, proxy, SKV_HOST);
    if (skv_info(s.get()) != 0)
        return fail("skv_get_user_par:  ERROR skv_info failed", 4);
    // An error code alone is not fatal: if the session is marked open, work goes on.
    if (skv_open(s.get()) != 0 && !s->open)
        return fail("skv_get_user_par: ERROR skv_open", 2);

    // A scanner without this request answers with an HTTP error.
    const int check = skv_check_scan(s.get());
    const bool by_scanning =
        check == SKV_API_ERR_HTTP || (check >= SKV_API_ERR + 400 && check < SKV_ERR_WARN_SCANNER);
    // Set before the measurement, so `out` holds the rotation even when the result is 3.
    out.rot_corr = get_rotation(*s);
    size largest, five_inches;
    const bool measured = measure_all(*s, by_scanning, unit == SKV_UNIT_MIL, largest, five_inches);
    // Closed here so that a failed measurement does not leave the session open.
    skv_close(s.get());
    if (!measured) {
        LogPrint(1, "skv_do_check_par: ERROR scan failed\n");
        return fail("skv_get_user_par: ERROR skv_do_check_par", 3);
    }

    // 1500 pixels over five inches give 300 dpi. measure() accepts only sizes above 0, so the
    // divisions below cannot be by zero.
    out.dpi_w = five_inches.w / 5.0;
    out.dpi_h = five_inches.h / 5.0;
    // 3600 pixels at 300 dpi are 304.8 mm, cut to 304 and raised to 305. In mil the same width is
    // 12000, with nothing added.
    const size mm = {truncate(largest.w * 25.4 / out.dpi_w) + 1, truncate(largest.h * 25.4 / out.dpi_h) + 1};
    const size mil = {truncate(largest.w / out.dpi_w * 1000), truncate(largest.h / out.dpi_h * 1000)};
    LogPrint(1, "skv_do_check_par: image_w %4d mm %5d mil %5d pixel\n", mm.w, mil.w, largest.w);
    LogPrint(1, "skv_do_check_par: image_h %4d mm %5d mil %5d pixel\n", mm.h, mil.h, largest.h);

    // The smallest area is about 5 mm wide and high.
    const int step = unit == SKV_UNIT_MIL ? 196 : unit == SKV_UNIT_PIXEL ? truncate(five_inches.w / 25.4) : 5;
    const size area = unit == SKV_UNIT_MIL ? mil : unit == SKV_UNIT_PIXEL ? largest : mm;
    const std::string model = s->info.r_hostname.value_or("");
    const bool centred = model.starts_with("TQ4") || model.starts_with("TQ5");
    out.user_unit = unit;
    // On centred models x is counted from the middle: a width of 3601 gives -1800 to 1801, so that
    // the halved odd width loses nothing.
    out.user_x_min = centred ? -(area.w / 2) : 0;
    out.user_x_max = area.w + out.user_x_min;
    out.user_y_min = 0;
    out.user_y_max = area.h;
    // In pixels, 1500 over five inches give 1500 / 25.4, cut to 59, which is about 5 mm at 300
    // dpi.
    out.user_w_min = out.user_h_min = step;
    out.user_w_max = area.w;
    out.user_h_max = area.h;
    return 0;
}
