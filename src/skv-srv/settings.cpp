#include "settings.h"

#include "base/core/numbers.h"
#include "base/text/min_lex.h"
#include "session.h"
#include "state.h"
#include "trace.h"

#include <algorithm>
#include <optional>
#include <span>
#include <variant>

namespace srv {

namespace {

// Where a setting is kept: a text with this default, or a field.
using place = std::variant<const char *, std::int64_t settings_t::*, std::int64_t fill_t::*,
                           std::string fill_t::*, std::int64_t rectify_t::*>;

struct setting {
    const char *name;
    srv::place place;
    const char *values = nullptr; // how a client is told what it may set
};

constexpr std::size_t scan_settings = 102; // the first rows, which "settings" asks for

const setting all_settings[] = {
    {"docsize", "a4p", "[enum]"}, // see docsize_values
    {"autoformat_docsize", "maxl", "[enum] maxl a3plusl"},
    {"colormode", "truecolor", "[enum] truecolor indexed8 grayscale lineart photo"},
    {"splitting", "off", "[enum] off left right auto"},
    {"duplex", "off", "[enum] off on"},
    {"dpi_mode", "fixed", "[enum] fixed flexible"},
    {"dpi", "300", "[enum] 200 300 400 600"},
    {"docmode", "0", "[enum] 0 1 2 3 4 5 6"},
    {"speed", "1", "[enum]  1 2"},
    {"bright", "127", "[range] 0 255"},
    {"contr", "127", "[range] 0 255"},
    {"fileformat", "tiff", "[enum] jpeg pnm tiff bmp pdf"},
    {"pdf_compr", "jpeg", "[enum] none g4 jpeg"},
    {"tiff_compr", "g4", "[enum] none g4 jpeg deflate lzw"},
    {"jpeg_quality", "75", "[range] 25 100"},
    {"preview_jpeg_quality", "75", "[range] 25 100"},
    {"preview_scale", &settings_t::set_preview_scale, "[range] 1 64"},
    {"gamma", "17", "[range] 10 25"},
    {"scanmode", "direct", "[enum] direct wait alwaysready quick continuous"},
    {"autoformat_extra", "0", "[range] -300 300"},
    {"autoformat_density", "60", "[range] 20 80"},
    {"autoformat_maxskew", "0", "[range] 0 40"},
    {"splitting_startpage", "left", "[enum] left right"},
    {"rotation", &settings_t::set_rotation, "[enum] 0 90 180 270"},
    {"docoutput", "eject", "[enum] eject rewind hold"},
    {"mirror", "off", "[enum] off horizontal vertical"},
    {"xmp", "off", "[enum] on off"},
    {"safedrive", "off", "[enum] on off"},
    {"profile", "off", "[enum] on off"},
    {"aexp", "off", "[enum] off blackcut autoexp"},
    {"aexp_black", "10", "[range]  0 100"},
    {"black", "10", "[range]  0 100"},
    {"white", "10", "[range]  0 100"},
    {"dyn_bright", "on", "[enum] on off"},
    {"descreening", "10", "[range] 0 100"},
    {"gain_r", "0", "[range] -20 20"},
    {"gain_g", "0", "[range] -20 20"},
    {"gain_b", "0", "[range] -20 20"},
    {"user_d", "0", "[range]  0 180"},
    {"user_x", "-18000", "[range]  -18000 18000"},
    {"user_y", "-0", "[range] 0 1048576"},
    {"user_w", "36000", "[range] 0 36000"},
    {"user_h", "0", "[range] 0 1048576"},
    {"image_x", &settings_t::set_image_x, "[range] 0 43200"},
    {"image_y", &settings_t::set_image_y, "[range] 0 1048576"},
    {"image_w", &settings_t::set_image_w, "[range] 0 43200"},
    {"image_h", &settings_t::set_image_h, "[range] 0 1048576"},
    {"user_unit", "mil", "[enum] mm mil"},
    {"despeckle", "off", "[enum] 4x4p off"},
    {"stitchadaptive", "adaptive2d", "[enum] off adaptive1d adaptive2d"},
    {"paperfeeddelay", "1000", "[range] 0 5000"},
    {"edge_unit", "mm", "[enum] mm mil"},
    {"leading_edge", "0", "[range] 0 2000"},
    {"trailing_edge", "0", "[range] 0 15750"},
    {"right_edge", "0", "[range] 0 2000"},
    {"left_edge", "0", "[range] 0 2000"},
    {"sharpen", "2", "[range] -7 7"},
    {"invert", "off", "[enum] on off"},
    {"backlight", "50", "[range] 0 100"},
    {"light", "on", "[enum] on off"},
    {"ies", "off", "[enum] on off"},
    {"bfc_threshold", "0", "[range] 0 100"},
    {"bfc_topmargin", "0", "[range] 0 100"},
    {"bfc_bottommargin", "0", "[range] 0 100"},
    {"bfc_leftmargin", "0", "[range] 0 100"},
    {"bfc_rightmargin", "0", "[range] 0 100"},
    {"bfc_bcorr", "0", "[range] 0 100"},
    {"bfc_retouchshadow", "off", "[enum] off man auto"},
    {"bfc_retouchpattern", "auto", "[enum] auto black white"},
    {"bfc_leftcenter", "0", "[range] 0 100"},
    {"bfc_rightcenter", "0", "[range] 0 100"},
    {"bfc_surfaceproperties", "0", "[range] 0 100"},
    {"tr_removalmode", "off", "[enum] off on auto"},
    {"tr_removalleft", "1000", "[range] 300 4000"},
    {"tr_removalright", "1000", "[range] 300 4000"},
    {"tr_removalheight", "1500", "[range] 1000 3500"},
    {"tr_fillmode", "auto", "[enum] auto white black"},
    {"bidirectional", "off", "[enum] on off"},
    {"quality", "fast", "[enum] fast high anti_reflection repro"},
    {"docheight", "0", "[range] 0 200"},
    {"illumination", "default", "[enum] default top bottom anti_reflection 3d"},
    {"starttimeout", "1", "[range] 1 15"},
    {"pagelength", "0", "[range] 1 10000"},
    {"overlap", "0", "[range] 1 1000"},
    {"colorspace", "native", "[enum] native AdobeRGB sRGB"},
    {"3d_light", "default", "[range] -500 500"},
    {"hole_removal", "off", "[enum] on off"},
    {"edge_removal", "off", "[enum] on off"},
    {"edge_removal_density", "80", "[range] 0 255"},
    {"edge_removal_border", "24", "[range] 0 100"},
    {"edge_removal_hole_removal", "off", "[enum] on off"},
    {"edge_removal_hole_border", "0", "[range] 0  100"},
    {"edge_removal_hole_only", "true", "[enum] true false"},
    {"edge_removal_hole_fillmode", "black", "[enum] black white"},
    {"circle_thres", "2", "[range] 1 10"},
    {"extended_matching", "off", "[enum] on off"},
    {"paper_popping", "5", "[range] 1 10"},
    {"pause_after_scan", &settings_t::set_pause_after_scan, "[range] 0 20"},
    {"pause_before_preview", &settings_t::set_pause_before_preview, "[range] 0 20"},
    {"pause_before_image", &settings_t::set_pause_before_image, "[range] 0 20"},
    {"zum_test_range", "42", "[range] -100 100"},
    {"zum_test_enum", "DieAntwort", "[enum] DieAntwort emum1 enum2 enum3"},
    {"fill_x", &fill_t::x, "[range] 0 43200"},
    {"fill_y", &fill_t::y, "[range] 0 1048576"},
    {"fill_w", &fill_t::w, "[range] 0 43200"},
    {"fill_h", &fill_t::h, "[range] 0 1048576"},
    {"fill_color", &fill_t::color, "[enum] #000000"},
    {"fill_border_x", &settings_t::set_fill_border_x, "[range] 0 43200"},
    {"fill_border_y", &settings_t::set_fill_border_y, "[range] 0 1048576"},
    {"fill_border_w", &settings_t::set_fill_border_w, "[range] 0 43200"},
    {"fill_border_h", &settings_t::set_fill_border_h, "[range] 0 1048576"},
    {"import_image_list", "nil", "[string] nil"},
    // Set, but never described.
    {"rotation_mult", &settings_t::set_rotation_mult},
    {"image_magick_density", &settings_t::set_image_magick_density},
    {"rectify_x1", &rectify_t::x1},
    {"rectify_y1", &rectify_t::y1},
    {"rectify_x2", &rectify_t::x2},
    {"rectify_y2", &rectify_t::y2},
};

constexpr const char *docsizes_up_to_a0 =
    " user auto crop_deskew w36in w42in w48in maxl maxp maxpl maxpr a0l a0p a0pl a0pr";
constexpr const char *docsizes_from_a1 =
    " a1l a1p a1pl a1pr a2l a2p a2pl a2pr a3l a3p a3pl a3pr a4l a4p a4pl a4pr a5l a5p a5pl a5pr a6l"
    " a6p a6pl a6pr b0l b0p b0pl b0pr b1l b1p b1pl b1pr b2l b2p b2pl b2pr b3l b3p b3pl b3pr b4l b4p"
    " b4pl b4pr b5l b5p b5pl b5pr b6l b6p b6pl b6pr c0l c0p c0pl c0pr c1l c1p c1pl c1pr c2l c2p c2pl"
    " c2pr c3l c3p c3pl c3pr c4l c4p c4pl c4pr c5l c5p c5pl c5pr c6l c6p c6pl c6pr usal usap usapl"
    " usapr usbl usbp usbpl usbpr uscl uscp uscpl uscpr usdl usdp usdpl usdpr letl letp letpl letpr"
    " hletl hletp hletpl hletpr legl legp legpl legpr hlegl hlegp hlegpl hlegpr";

constexpr const char *image_settings_list[] = {
    "colormode",     "bright",     "contr",        "fileformat",
    "pdf_compr",     "tiff_compr", "jpeg_quality", "preview_jpeg_quality",
    "preview_scale", "gamma",      "mirror",       "xmp",
    "image_x",       "image_y",    "image_w",      "image_h",
    "despeckle",     "sharpen",    "3d_light",     "invert"};
constexpr const char *rescan_settings_list[] = {"rotation", "image_x", "image_y", "image_w", "image_h",
                                                "fill_x",   "fill_y",  "fill_w",  "fill_h"};

const setting *find_setting(std::string_view name) {
    auto found = std::ranges::find(all_settings, name, &setting::name);
    return found == std::end(all_settings) ? nullptr : found;
}

template <typename... Functions>
struct overloaded : Functions... {
    using Functions::operator()...;
};

// A table's settings are told by its first entry.
std::string stored_value(const setting &row, const settings_t &settings) {
    return std::visit(
        overloaded{
            [&](const char *) { return settings.text.at(row.name); },
            [&](std::int64_t settings_t::*field) { return std::to_string(settings.*field); },
            [&](std::int64_t fill_t::*field) { return std::to_string(settings.fill[0].*field); },
            [&](std::string fill_t::*field) { return settings.fill[0].*field; },
            [&](std::int64_t rectify_t::*field) { return std::to_string(settings.rectify[0].*field); }},
        row.place);
}

// Nothing in document mode 5, which has no sizes.
std::optional<std::string> docsize_values(const service_state &state) {
    const std::string &docmode = state.settings.text.at("docmode");
    std::string values = "[enum]";
    if (state.session_old_crop)
        return values + docsizes_up_to_a0 + docsizes_from_a1;
    if (docmode == "1")
        return values + " auto crop_deskew";
    if (docmode == "5")
        return std::nullopt;
    if (docmode == "6")
        return values + " auto crop_deskew maxl maxp a4p";
    return values + docsizes_up_to_a0 + " a1tl a1lt" + docsizes_from_a1
           + " h10in h20in h30in h40in h50in h60in";
}

// One line, or nothing for a setting that this device does not have.
std::string describe(std::string_view name, const service_state &state) {
    const setting *row = find_setting(name);
    if (!row || !row->values || (name == "dpi_mode" && !state.session_dpi_mode)
        || (name == "autoformat_maxskew" && !state.session_old_crop))
        return "";

    if (name == "colormode" && state.image_enhancement)
        return "colormode: none [enum] none\r\n";

    std::optional<std::string> values = row->values;
    if (name == "docsize")
        values = docsize_values(state);
    else if (name == "dpi" && state.settings.text.at("dpi_mode") == "flexible")
        values = "[range] 200 900";
    else if (name == "fileformat" && state.image_enhancement)
        values = "[enum] bmp";
    return values ? std::string(name) + ": " + stored_value(*row, state.settings) + " " + *values + "\r\n"
                  : "";
}

// The names that a request asks for: its own, or those of a whole list.
std::vector<std::string> asked_names(const std::vector<std::string> &pieces, bool image_enhancement) {
    std::string list = pieces.size() == 2 ? pieces[1] : "";
    if (list != "settings" && list != "image_settings") {
        if (!list.empty())
            trace("skvget >%s< found", list.c_str());
        return {pieces.begin() + 1, pieces.end()};
    }
    trace("skvget %s found", list.c_str());
    if (image_enhancement)
        return {std::begin(rescan_settings_list), std::end(rescan_settings_list)};
    if (list == "image_settings")
        return {std::begin(image_settings_list), std::end(image_settings_list)};
    std::vector<std::string> names;
    for (const setting &row : std::span(all_settings).first(scan_settings))
        names.emplace_back(row.name);
    return names;
}

std::int64_t to_number(std::string_view value) {
    return ktl::parse_int<std::int64_t>(value).value_or(0);
}

void store(const setting &row, const std::string &value, settings_t &settings) {
    fill_t no_entry; // takes what arrives when the table is full
    fill_t &fill =
        settings.set_fill_cnt < settings.fill.size() ? settings.fill[settings.set_fill_cnt] : no_entry;
    rectify_t &rectify = settings.rectify[settings.set_rectify_cnt];
    std::visit(overloaded{[&](const char *) { settings.text.at(row.name) = value; },
                          [&](std::int64_t settings_t::*field) { settings.*field = to_number(value); },
                          [&](std::int64_t fill_t::*field) { fill.*field = to_number(value); },
                          [&](std::string fill_t::*field) { fill.*field = value; },
                          [&](std::int64_t rectify_t::*field) { rectify.*field = to_number(value); }},
               row.place);
}

// Items that steer the tables instead of storing a value. False for any other name.
bool table_command(std::string_view name, settings_t &settings) {
    if (name == "fill_next") {
        settings.set_fill_cnt = std::min(settings.set_fill_cnt + 1, settings.fill.size());
    } else if (name == "rectify_next") {
        settings.set_rectify_cnt = std::min(settings.set_rectify_cnt + 1, settings.rectify.size() - 1);
    } else if (name == "rectify_reset") {
        settings.set_rectify_cnt = 0;
    } else if (name == "parameter_list") {
        settings.set_fill_cnt = settings.set_rectify_cnt = 0;
        settings.set_image_magick_density = 0;
    } else {
        return false;
    }
    return true;
}

bool is_one_of(std::string_view value, std::initializer_list<std::string_view> values) {
    return std::ranges::find(values, value) != values.end();
}

// The settings that switch the service's tests and its file format.
void follow_setting(std::string_view name, std::string_view value, service_state &state) {
    if (name == "splitting") {
        if (value != "auto")
            state.splitt_auto_test = 0;
        else if (state.splitt_auto_test == 0)
            state.splitt_auto_test = 1;
    } else if (name == "scanmode") {
        bool continuous = value == "continuous";
        if (!continuous || !state.session_continuous)
            state.continuous_test = 0;
        state.session_continuous = continuous;
        state.session_wait = value == "wait";
    } else if (name == "fileformat") {
        if (value == "bmp")
            state.image_extension = ".bmp";
        else if (value == "jpeg")
            state.image_extension = ".jpg";
        else if (value == "tiff")
            state.image_extension = ".tif";
    }
}

void set_item(const std::string &name, const std::string &value, service_state &state) {
    const setting *row = find_setting(name);
    bool is_command = table_command(name, state.settings);
    if (!row && !is_command) {
        trace("  Unknown setting %s %s", name.c_str(), value.c_str());
        return;
    }
    trace("  %-22s %s", name.c_str(), value.c_str());
    bool refused = (name == "duplex" && !is_one_of(value, {"on", "off"}))
                   || (name == "splitting" && !is_one_of(value, {"off", "left", "right", "auto"}));
    if (is_command || refused)
        return;
    store(*row, value, state.settings);
    follow_setting(name, value, state);
}

} // namespace

settings_t::settings_t() {
    for (const setting &row : all_settings)
        if (const char *const *start = std::get_if<const char *>(&row.place))
            text[row.name] = *start;
}

void reset_settings() {
    state_lock state;
    settings_t fresh, &old = state->settings;
    fresh.set_pause_after_scan = old.set_pause_after_scan;
    fresh.set_pause_before_preview = old.set_pause_before_preview;
    fresh.set_pause_before_image = old.set_pause_before_image;
    fresh.fill = old.fill;
    fresh.rectify = old.rectify;
    fresh.set_rectify_cnt = old.set_rectify_cnt;
    old = fresh;
    // Images that were prepared with the old settings must not be delivered any more.
    for (captured_image *image : {&state->image_front, &state->image_back}) {
        image->prepared = image->changes;
        image->prepare_anew();
    }
}

void skvget(http_reply &reply, const http_request &request) {
    trace("skvget entry >%s<", request.caller.c_str());
    std::vector<std::string> pieces = min_lex_split_str_by_sep(request.query, '+');
    if (!skvcheck_session(reply, request))
        return;

    state_lock state;
    if (!state->session_par_file.empty()) {
        reply.file(state->session_par_file, "text/plain");
        trace("skvget exit par file >%s<", state->session_par_file.c_str());
        return;
    }
    for (const std::string &name : asked_names(pieces, state->image_enhancement))
        reply.text(describe(name, *state));
    reply.text("Status: OK\r\n");
    trace("skvget exit");
}

void skvset_back(http_reply &reply, const http_request &request) {
    trace("skvset_back entry >%s<", request.caller.c_str());
    if (skvcheck_session(reply, request))
        status_ok(reply, "skvset_back");
}

void skvget_back(http_reply &reply, const http_request &request) {
    trace("skvget_back entry >%s<", request.caller.c_str());
    if (!skvcheck_session(reply, request))
        return;
    reply.file("./parameter.skv-par", "text/plain");
    trace("  Status OK");
    trace("skvget_back exit");
}

void skvset(http_reply &reply, const http_request &request) {
    trace("skvset entry >%s<", request.caller.c_str());
    std::vector<std::string> pieces = min_lex_split_str_by_sep(request.query, '+');
    if (!skvcheck_session(reply, request))
        return;

    state_lock state;
    state->image_front.changes++;
    state->image_back.changes++;
    for (const std::string &piece : std::span(pieces).subspan(1)) {
        std::vector<std::string> item = min_lex_split_str_by_sep(piece, ':');
        if (item.size() == 2)
            set_item(item[0], item[1], *state);
        else
            trace("  skvset WARNING nil");
    }
    status_ok(reply, "skvset");
}

} // namespace srv
