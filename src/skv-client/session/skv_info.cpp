// Information records, small accessors, and the names of codes.
#include "skv-client/session/skv_request.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/trans.h"

#include <algorithm>

void skv_refresh_info(tvk_skv_t *s, std::vector<skv_info_t> &list) {
    for (skv_info_t &info : list) {
        skv_set_host(s, info.r_ip);
        const bool answered = skv_info(s) == 0;
        if (answered)
            info = s->info;
        info.on = answered;
    }
}

void skv_print_info(std::FILE *fp, const skv_info_t &info, cstr prefix) {
    const auto line = [&](const std::string &text) {
        std::fprintf(fp, "%s%s\n", prefix.c_str(), text.c_str());
    };
    const auto text = [&](const char *name, const std::optional<std::string> &value) {
        if (value)
            line(ktl::format("    %-16s%s", name, value->c_str()));
    };
    const auto number = [&](const char *name, int value) { line(ktl::format("    %-14s %d", name, value)); };

    line(" ---------------- Scanner Info -----------");
    text("hostname", info.r_hostname);
    text("firmware", info.firmware_version);
    text("api_version", info.api_version);
    text("r_mac", info.r_mac);
    text("r_ip", info.r_ip);
    text("r_ip2", info.r_ip2);
    text("r_netmask", info.r_netmask);
    text("r_gateway", info.r_gateway);
    text("r_device_name", info.r_device_name);
    text("QM_LFPVersion", info.r_QM_LFPVersion);
    text("QM_HPVersion", info.r_QM_HPVersion);
    text("QM_SCVersion", info.r_QM_SCVersion);
    number("firmware_major", info.firmware_major);
    number("firmware_minor", info.firmware_minor);
    number("api_major", info.api_major);
    number("api_minor", info.api_minor);
    number("device_type", info.device_type);
    number("device_class", info.device_class);
    number("device_sub", info.device_sub);
    line(info.rescan ? "    virtual rescan yes" : "    virtual rescan no");
    text("duplex", info.duplex == 1 ? "master" : info.duplex == 2 ? "slave" : "none");
    line(info.optVirtualRescan ? "    virtual rescan yes" : "    virtual rescan  no");
    line(" ---------------- Option List -----------");
    for (const std::string &option : info.option_list)
        line("    " + option);
}

int skv_info_if_option(const skv_info_t &info, cstr name) {
    return !name.none() && std::ranges::any_of(info.option_list, [name](const std::string &option) {
        return ktl::equal_ignoring_case(option, name.view());
    });
}

bool skv_is_other_device(const std::vector<std::string> &stored, const skv_info_t &answering) {
    const auto is_address = [](const std::string &text) {
        return text.size() == 12
               && std::ranges::all_of(text, [](char digit) { return ktl::hex_value(digit) >= 0; });
    };
    const std::string mac = answering.r_mac.value_or("");
    return is_address(mac) && std::ranges::any_of(stored, is_address)
           && std::ranges::none_of(
               stored, [&](const std::string &own) { return ktl::equal_ignoring_case(own, mac); });
}

// --- Accessors --------------------------------------------------------------------------------------------

const char *skv_get_status1(const tvk_skv_t *s) {
    return !s ? "skv_get_status1: NULL PTR" : s->status1 ? s->status1->c_str() : "";
}

const char *skv_get_status2(const tvk_skv_t *s) {
    return !s ? "skv_get_status2: NULL PTR" : s->status2 ? s->status2->c_str() : "";
}

int skv_get_err_typ(const tvk_skv_t *s) {
    return s ? s->err_typ : int{SKV_TYP_ERROR};
}

const char *skv_get_firmware_str(const tvk_skv_t *s) {
    return s && s->info.firmware_version ? s->info.firmware_version->c_str() : "0.0";
}

int skv_set_side_id(tvk_skv_t *s, int side) {
    if (!s)
        return 1;
    s->side_id = side;
    skv_script_record(s, "SKV_SCRIPT: %s\n", side == 1 ? "back" : "front");
    return 0;
}

int skv_set_status_str(tvk_skv_t *s, cstr text) {
    if (!s || text.none())
        return 2004;
    if (!s->status1)
        s->status1 = text.str();
    else if (!s->status2)
        s->status2 = text.str();
    return 0;
}

std::string skv_build_status_text(const tvk_skv_t *s, cstr title) {
    return title.str() + "\n\n" + skv_get_status1(s) + "\n" + skv_get_status2(s);
}

const char *skv_get_version_str() {
    return "1.00";
}

std::pair<int, int> skv_split_major_minor(cstr text) {
    std::string_view rest = text.view();
    const auto next_number = [&rest] {
        constexpr const char *DIGITS = "0123456789";
        rest.remove_prefix(std::min(rest.find_first_of(DIGITS), rest.size()));
        std::string_view run = rest.substr(0, rest.find_first_not_of(DIGITS));
        rest.remove_prefix(run.size());
        int value = 0;
        for (const char digit : run.substr(0, 8))
            value = value * 10 + (digit - '0');
        return value;
    };
    const int major = next_number();
    return {major, next_number()};
}

int skv_firmware_version_cmp(cstr a, cstr b) {
    if (a.none() || b.none())
        return -2;
    const auto order = skv_split_major_minor(a) <=> skv_split_major_minor(b);
    return order < 0 ? -1 : order > 0;
}

// --- Names of codes ---------------------------------------------------------------------------------------

namespace {

constexpr trans_str_id_t ERR_NAMES[] = {
    {"SKV_ERR_NONE", 0},
    {"SKV_ERR_IN_USE", 1},
    {"SKV_ERR_SESSION_ID", 2},
    {"SKV_ERR_INVALID_PASSWORD", 4},
    {"SKV_ERR_PCI_HW", 5},
    {"SKV_ERR_STOP_PRESSED", 7},
    {"SKV_ERR_TIMEOUT", 8},
    {"SKV_ERR_WARMUP", 9},
    {"SKV_ERR_INVALID_SET", 10},
    {"SKV_ERR_WRONG_SET", 11},
    {"SKV_ERR_USER_DOCSIZE", 12},
    {"SKV_ERR_NO_SCAN", 13},
    {"SKV_ERR_RCC_CONFLICT", 14},
    {"SKV_ERR_PICK_DOC", 15},
    {"SKV_ERR_SENSOR_POT", 16},
    {"SKV_ERR_SENSOR_PIT", 17},
    {"SKV_ERR_PAPERJAM", 18},
    {"SKV_ERR_BUFFEROVERFLOW", 19},
    {"SKV_ERR_MECH_CCD", 20},
    {"SKV_ERR_MECH_FOCUS", 21},
    {"SKV_ERR_MECH_MIRROR", 22},
    {"SKV_ERR_CCD_HW", 23},
    {"SKV_ERR_FILEFORMAT", 30},
    {"SKV_ERR_NO_IMAGE_AVAILABLE", 33},
    {"SKV_ERR_SERVICE_FOCUS", 40},
    {"SKV_ERR_SERVICE_WHITEBALANCE", 44},
    {"SKV_WARN_SERVICE_WHITEBALANCE", 144},
    {"SKV_WARN_NO_WHITE_BALANCE_DATA", 160},
    {"SKV_WARN_AUTOB_DESKEW", 180},
    {"SKV_API_ERR", 1000},
    {"SKV_API_ERR_NO_ADDR", 1002},
    {"SKV_API_ERR_FILE_OPEN", 1003},
    {"SKV_API_ERR_CLOSE", 1005},
    {"SKV_API_ERR_START_SCAN", 1006},
    {"SKV_API_ERR_TRANSFER_PREVIEW", 1007},
    {"SKV_API_ERR_TRANSFER_IMAGE", 1008},
    {"SKV_API_ERR_GET_PAR", 1009},
    {"SKV_API_ERR_CONNECT", 1012},
    {"SKV_API_ERR_UNKNOWN_HOST", 1013},
    {"SKV_API_ERR_TCPIP_WRITE", 1014},
    {"SKV_API_ERR_TCPIP_READ", 1015},
    {"SKV_API_ERR_SOCKET", 1016},
    {"SKV_API_ERR_TCPIP_WRITE_TO", 1017},
    {"SKV_API_ERR_TCPIP_READ_TO", 1018},
    {"SKV_API_ERR_INVALID_HEAD", 1019},
    {"SKV_API_ERR_WRITE_FILE", 1020},
    {"SKV_API_ERR_STAT_FILE", 1021},
    {"SKV_API_ERR_TCPIP_WRITE_TIMEOUT", 1022},
    {"SKV_API_ERR_TCPIP_READ_TIMEOUT", 1023},
    {"SKV_API_ERR_MEMORY", 1024},
    {"SKV_API_ERR_NO_TEST_IMAGE_NAME", 1026},
    {"SKV_API_ERR_NO_PREVIEW_NAME", 1027},
    {"SKV_API_ERR_NO_IMAGE_NAME", 1028},
    {"SKV_API_ERR_NULL_POINTER", 1029},
    {"SKV_API_ERR_UNKNOWN", 1030},
    {"SKV_API_ERR_INIT", 1031},
    {"SKV_API_ERR_CT_TEXT_REQUIRED", 1032},
    {"SKV_API_ERR_CT_IMAGE_REQUIRED", 1033},
    {"SKV_API_ERR_HTTP", 1034},
    {"SKV_API_ERR_CONNECT_TIMEOUT", 1035},
    {"SKV_API_ERR_INTERUPTED", 1037},
    {"SKV_API_ERR_NO_SESSION_ID", 1038},
    {"SKV_API_ERR_CT_REQUIRED", 1039},
    {"SKV_API_ERR_STATUS_MISSING", 1040},
    {"SKV_API_ERR_URL_TO_LONG", 1041},
    {"SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED", 1045},
    {"SKV_API_ERR_WRONG_SERVER", 1046},
    {"SKV_API_ERR_SET_PAR_TO_LONG", 1047},
    {"SKV_API_ERR_LOCK_FAILED", 1049},
    {"SKV_API_ERR_INVALID_LOCATION", 1053},
    {"SKV_API_ERR_DISK_FULL", 1054},
    {"SKV_API_ERR_WRONG_HOST_ID", 1055},
    {"SKV_API_ERR_OPTIONS", 1056},
    {"SKV_API_WARN_SETTINGS", SKV_API_WARN_SETTINGS},
    {"SKV_API_WARN_FEWER_LINES", SKV_API_WARN_FEWER_LINES},
    {"SKV_API_ERR_OTHER_SCANNER", SKV_API_ERR_OTHER_SCANNER},
    {"SKV_API_ERR_LEFT_OPEN", SKV_API_ERR_LEFT_OPEN},
    {"SKV_HTTP_STAT_OK", 1200},
    {"SKV_HTTP_STAT_CREATED", 1201},
    {"SKV_HTTP_STAT_ACCEPTED", 1202},
    {"SKV_HTTP_STAT_NO_CONTENT", 1204},
    {"SKV_HTTP_STAT_MOVED_PER", 1301},
    {"SKV_HTTP_STAT_MOVED_TMP", 1302},
    {"SKV_HTTP_STAT_NOT_MODIFIED", 1304},
    {"SKV_HTTP_STAT_BAD_REQUEST", 1400},
    {"SKV_HTTP_STAT_UNAUTHORIZED", 1401},
    {"SKV_HTTP_STAT_FORBIDDEN", 1403},
    {"SKV_HTTP_STAT_NOT_FOUND", 1404},
    {"SKV_HTTP_STAT_INT_SERV_ERR", 1500},
    {"SKV_HTTP_STAT_NOT_IMPLEMENTED", 1501},
    {"SKV_HTTP_STAT_BAD_GATEWAY", 1502},
    {"SKV_HTTP_STAT_SERVICE_UNAVAIL", 1503},
    {"SKV_HTTP_STAT_GATEWAY_TIMEOUT", 1504},
    {"SKV_HTTP_STAT_REQUEST_TIMEOUT", 1505},
    {"SKV_ERR_WARN_SCANNER", 2000},
    {"SKV_ERR_ERR_SCANNER", 2001},
    {"SKV_ERR_NULL_POINTER", 2002},
    {"SKV_ERR_INTERNAL_ERROR", 9999},
};

constexpr trans_str_id_t FUNCTION_NAMES[] = {
    {"SKV_FUNCTION_NONE", SKV_FUNCTION_NONE},
    {"SKV_FUNCTION_CHECK_DOCUMENT", SKV_FUNCTION_CHECK_DOCUMENT},
    {"SKV_FUNCTION_CHECK_SCAN", SKV_FUNCTION_CHECK_SCAN},
    {"SKV_FUNCTION_CHECK_IMAGE", SKV_FUNCTION_CHECK_IMAGE},
    {"SKV_FUNCTION_CHECK_PREVIEW", SKV_FUNCTION_CHECK_PREVIEW},
    {"SKV_FUNCTION_CHOPT", SKV_FUNCTION_CHOPT},
    {"SKV_FUNCTION_CHOPT_RAW", SKV_FUNCTION_CHOPT_RAW},
    {"SKV_FUNCTION_SRV_CHOPT", SKV_FUNCTION_SRV_CHOPT},
    {"SKV_FUNCTION_SRV_CHOPT_RAW", SKV_FUNCTION_SRV_CHOPT_RAW},
    {"SKV_FUNCTION_CLOSE", SKV_FUNCTION_CLOSE},
    {"SKV_FUNCTION_ERR_RESET", SKV_FUNCTION_ERR_RESET},
    {"SKV_FUNCTION_IMAGE_TO_FILE", SKV_FUNCTION_IMAGE_TO_FILE},
    {"SKV_FUNCTION_PREVIEW_TO_FILE", SKV_FUNCTION_PREVIEW_TO_FILE},
    {"SKV_FUNCTION_IMAGE_WITH_CB", SKV_FUNCTION_IMAGE_WITH_CB},
    {"SKV_FUNCTION_PREVIEW_WITH_CB", SKV_FUNCTION_PREVIEW_WITH_CB},
    {"SKV_FUNCTION_INFO", SKV_FUNCTION_INFO},
    {"SKV_FUNCTION_INFO_DOCUMENT", SKV_FUNCTION_INFO_DOCUMENT},
    {"SKV_FUNCTION_MOVE_DOC", SKV_FUNCTION_MOVE_DOC},
    {"SKV_FUNCTION_OPEN", SKV_FUNCTION_OPEN},
    {"SKV_FUNCTION_PAR_SET", SKV_FUNCTION_PAR_SET},
    {"SKV_FUNCTION_PAR_GET", SKV_FUNCTION_PAR_GET},
    {"SKV_FUNCTION_PAR_REFRESH", SKV_FUNCTION_PAR_REFRESH},
    {"SKV_FUNCTION_PAR_GET_STR_ALL", SKV_FUNCTION_PAR_GET_STR_ALL},
    {"SKV_FUNCTION_GET_ALL", SKV_FUNCTION_GET_ALL},
    {"SKV_FUNCTION_SCAN", SKV_FUNCTION_SCAN},
    {"SKV_FUNCTION_SHUTDOWN", SKV_FUNCTION_SHUTDOWN},
    {"SKV_FUNCTION_UPLOAD", SKV_FUNCTION_UPLOAD},
    {"SKV_FUNCTION_WAIT", SKV_FUNCTION_WAIT},
    {"SKV_FUNCTION_IOSHOW", SKV_FUNCTION_IOSHOW},
    {"SKV_FUNCTION_GET_CONTENT", SKV_FUNCTION_GET_CONTENT},
    {"SKV_FUNCTION_REBOOT", SKV_FUNCTION_REBOOT},
};

} // namespace

const char *skv_err_str(int code) {
    return trans_id_str(ERR_NAMES, code, "SKV_API_UNKNOWN_CODE");
}

void skv_print_err(const tvk_skv_t *s) {
    if (!s)
        return;
    std::printf("->ERROR(%d) >%s<\n", s->err, skv_err_str(s->err));
    std::printf("->          %s\n", skv_get_status1(s));
    std::printf("->          %s\n", skv_get_status2(s));
}

void skv_print_err_str(int code) {
    std::printf("ERROR(%d) %s\n", code, skv_err_str(code));
}

void skv_print_function(int code) {
    if (const char *name = trans_id_str(FUNCTION_NAMES, code, nullptr))
        std::printf("%s\n", name);
}
