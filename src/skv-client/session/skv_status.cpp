// Status replies: lines of a key, a colon and values.
#include "skv-client/session/skv_request.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/meta_data.h"
#include "base/text/tvk_lex.h"
#include "base/text/tvk_text.h"

#include <algorithm>

namespace {

enum : int {
    END = 65535,
    WORD = LEX_NAME,
    ERROR = 20000,
    ID,
    OK,
    STATUS,
    SCANMODE,
    WAIT,
    DIRECT,
    SPLITTING,
    YES,
    NO,
    DEVICE_TYPE,
    DUPLEX,
    MASTER,
    SLAVE,
    NONE,
    FIRMWARE_VERSION,
    HOSTNAME,
    IP,
    IP2,
    NETMASK,
    GATEWAY,
    DHCP,
    LEFT,
    RIGHT,
    AUTO,
    OPTIONS,
    IMAGES = 20029,
    IMAGE_W,
    IMAGE_H,
    PREVIEW_W,
    PREVIEW_H,
    DEVICENAME,
    WARNING,
    DEVICE_CLASS = 20051,
    API_VERSION,
    DPI = 20054,
    PPI,
    PAGES,
    SIDE,
    BOTH,
    DOCUMENT = 20060,
    SCANNER = 20063,
    APP_GUI,
    SUB_DEVICE_TYPE,
    INFO,
    CRITICAL,
    LFP_VERSION,
    HP_VERSION,
    SC_VERSION,
    VIRTUAL_RESCAN
};

// The names of options and add-ons are the scanner's own; these are the ones that mean something here.
const tvk_keytab_t STATUS_TAB = {
    {"ERROR", ERROR},
    {"ID", ID},
    {"OK", OK},
    {"Status", STATUS},
    {"Scanmode", SCANMODE},
    {"Wait", WAIT},
    {"Direct", DIRECT},
    {"Splitting", SPLITTING},
    {"Yes", YES},
    {"No", NO},
    {"DeviceType", DEVICE_TYPE},
    {"duplex", DUPLEX},
    {"master", MASTER},
    {"slave", SLAVE},
    {"none", NONE},
    {"FirmwareVersion", FIRMWARE_VERSION},
    {"hostname", HOSTNAME},
    {"ip", IP},
    {"ip2", IP2},
    {"netmask", NETMASK},
    {"gateway", GATEWAY},
    {"dhcp", DHCP},
    {"left", LEFT},
    {"right", RIGHT},
    {"auto", AUTO},
    {"Options", OPTIONS},
    {"Images", IMAGES},
    {"image_w", IMAGE_W},
    {"image_h", IMAGE_H},
    {"preview_w", PREVIEW_W},
    {"preview_h", PREVIEW_H},
    {"devicename", DEVICENAME},
    {"WARNING", WARNING},
    {"DeviceClass", DEVICE_CLASS},
    {"APIVersion", API_VERSION},
    {"dpi", DPI},
    {"ppi", PPI},
    {"pages", PAGES},
    {"side", SIDE},
    {"both", BOTH},
    {"document", DOCUMENT},
    {"scanner", SCANNER},
    {"AppGui", APP_GUI},
    {"SubDeviceType", SUB_DEVICE_TYPE},
    {"INFO", INFO},
    {"CRITICAL", CRITICAL},
    {"QM_LFPVersion", LFP_VERSION},
    {"QM_HPVersion", HP_VERSION},
    {"QM_SCVersion", SC_VERSION},
    {"VirtualRescan", VIRTUAL_RESCAN},
};

// Scanner codes that are a call's result; others leave the general "warning" or "error".
constexpr int RESULT_CODES[] = {1,  2,  4,  7,  8,  9,  10,  11,  12,   14,   15,  16,
                                17, 18, 30, 33, 40, 44, 144, 180, 9997, 9998, 9999};

// --- The words of a line ----------------------------------------------------------------------------------

class line_reader {
public:
    explicit line_reader(std::string_view line) : rest_(line) {}

    int id = END;
    std::string text;

    int next() {
        text.clear();
        id = state_ == key ? read_key() : state_ == values ? read_value() : read_field();
        return id;
    }
    // The next word when it is none of the known ones.
    std::optional<std::string> next_word() { return next() == WORD ? std::optional(text) : std::nullopt; }
    // The next word, known or not: a scanner may be called "Scanner".
    std::optional<std::string> next_name() { return next() != END ? std::optional(text) : std::nullopt; }

private:
    int read_key() {
        skip(" \t\v\f\a");
        const std::size_t colon = rest_.find(':');
        if (rest_.starts_with('#') || colon == rest_.npos) {
            rest_ = {};
            return END;
        }
        text = tvk_str_trim(std::string(rest_.substr(0, colon)));
        rest_.remove_prefix(colon + 1);
        state_ = values;
        return STATUS_TAB.find(text, true);
    }

    int read_value() {
        skip(" \t\r");
        if (rest_.empty())
            return END;
        const std::size_t end = std::min(rest_.find_first_of("\t ,:"), rest_.size());
        if (end < rest_.size() && rest_[end] == ':')
            state_ = fields;
        text = decode(rest_.substr(0, end), false);
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        return STATUS_TAB.find(text, true);
    }

    // Free text up to a colon that stands in no quotes.
    int read_field() {
        bool quoted = false;
        std::size_t end = 0;
        for (; end < rest_.size() && (quoted || rest_[end] != ':'); end++)
            quoted ^= rest_[end] == '"';
        text = decode(rest_.substr(0, end), true);
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        return text.empty() ? int{END} : int{WORD};
    }

    void skip(const char *blanks) {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(blanks), rest_.size()));
    }

    // "%41" is a byte, "%%" a percent sign.
    static std::string decode(std::string_view raw, bool drop_quotes) {
        std::string result;
        for (std::size_t i = 0; i < raw.size(); i++) {
            const auto digit = [&](std::size_t at) { return at < raw.size() ? ktl::hex_value(raw[at]) : -1; };
            if (raw[i] == '\r' || (drop_quotes && raw[i] == '"'))
                continue;
            if (raw[i] == '%' && digit(i + 1) >= 0 && digit(i + 2) >= 0) {
                result += static_cast<char>(digit(i + 1) * 16 + digit(i + 2));
                i += 2;
            } else {
                result += raw[i];
                i += raw.substr(i, 2) == "%%";
            }
        }
        return result;
    }

    enum { key, values, fields } state_ = key;
    std::string_view rest_;
};

int to_int(const std::string &text, int base = 10) {
    return ktl::read_c_int(text, base).value_or(0);
}

// --- What the keys mean -----------------------------------------------------------------------------------

void read_codes(tvk_skv_t &s, line_reader &line) {
    const auto code = line.next_word();
    if (!code) {
        s.err = SKV_API_ERR;
        return;
    }
    const int number = to_int(*code);
    if ((s.customer_flags & 1) && number == 148) {
        s.err_typ = s.err = s.status_typ = 0;
        LogPrint(1, "skv_parse_status: IGNORE ERROR 148 Exit\n");
        return;
    }
    s.status_code = number;
    if (std::ranges::find(RESULT_CODES, number) != std::end(RESULT_CODES))
        s.err = number;
    if (number == SKV_ERR_SESSION_ID)
        s.open = 0;
    s.status1 = line.next_word();
    s.status2 = line.next_word();
}

void read_status(tvk_skv_t &s, line_reader &line) {
    switch (line.next()) {
    case OK:
        s.status_typ = s.err_typ = s.err = 0;
        return;
    case ERROR:
    case CRITICAL:
        s.status_typ = s.err_typ = SKV_TYP_ERROR;
        s.err = SKV_ERR_ERR_SCANNER;
        break;
    case WARNING:
    case INFO:
        s.status_typ = s.err_typ = SKV_TYP_WARNING;
        s.err = SKV_ERR_WARN_SCANNER;
        break;
    default:
        LogPrint(1, "skv_parse_status: Unknown SKV_STATUS %d\n", line.id);
        s.err = SKV_API_ERR;
    }
    read_codes(s, line);
}

// The host name ends with the model's name, a dash and the network card's number, which later name files:
// other characters than these make no id.
void set_hostname(skv_info_t &info, const std::optional<std::string> &name) {
    constexpr std::size_t MAC_SIZE = 12;
    info.r_hostname = name;
    info.r_mac.reset();
    info.r_modell.reset();
    info.uuid.reset();
    const bool is_id = name && std::ranges::all_of(*name, [](char c) {
                           return ktl::is_letter(c) || ktl::is_digit(c) || c == '-' || c == '_';
                       });
    if (!name || name->size() < MAC_SIZE + 2 || !is_id) {
        LogPrint(1, "skv_parse_status: WARNING hostname to short\n");
        return;
    }
    info.r_mac = name->substr(name->size() - MAC_SIZE);
    info.r_modell = name->substr(0, name->size() - MAC_SIZE - 1);
    info.uuid = meta_data_gen_uuid(info.r_mac);
}

void set_version(const std::optional<std::string> &text, std::optional<std::string> &version, int &major,
                 int &minor) {
    version = text;
    std::tie(major, minor) = skv_split_major_minor(text);
}

void read_options(skv_info_t &info, line_reader &line) {
    info.option_list.clear();
    while (line.next() != END) {
        info.option_list.push_back(line.text);
        info.optVirtualRescan |= line.id == VIRTUAL_RESCAN;
    }
}

// A number, or an error that the reply's "Status:" line overrides.
bool read_number(tvk_skv_t &s, line_reader &line, int &value, int base) {
    const auto word = line.next_word();
    if (word)
        value = to_int(*word, base);
    else
        s.err = SKV_API_ERR;
    return word.has_value();
}

void read_resolution(tvk_skv_t &s, line_reader &line, int &image, int &preview) {
    if (!read_number(s, line, s.function == SKV_FUNCTION_CHECK_PREVIEW ? preview : image, 0))
        LogPrint(1, "skv_parse_status: ERROR DPI expecting numeric\n");
}

void read_pages(tvk_skv_t &s, line_reader &line) {
    const int id = line.next();
    if (id != LEFT && id != RIGHT && id != BOTH)
        LogPrint(1, "skv_parse_status: PAGES unknown id\n");
    s.pages = id == RIGHT ? 3 : id == LEFT ? 2 : 1;
    s.pages_str = id == RIGHT ? "right" : id == LEFT ? "left" : "both";
}

enum class after { next_key, end_of_line, end_of_reply };

after apply_key(tvk_skv_t &s, int key, line_reader &line) {
    skv_info_t &info = s.info;
    const bool is_name = key == HOSTNAME || key == DEVICENAME;
    const auto word = [&](const char *name, const char *kind = "id") {
        auto result = is_name ? line.next_name() : line.next_word();
        if (!result)
            LogPrint(1, "skv_parse_status: ERROR %s expected %s\n", name, kind);
        return result;
    };
    const auto number = [&](const char *name) { return to_int(word(name, "int").value_or("0")); };
    switch (key) {
    case STATUS:
        read_status(s, line);
        return after::end_of_reply;

    case IMAGES:
        read_number(s, line, s.images, 10);
        return after::next_key;
    case IMAGE_W:
        read_number(s, line, s.image_w, 0);
        return after::next_key;
    case IMAGE_H:
        read_number(s, line, s.image_h, 0);
        return after::next_key;
    case PREVIEW_W:
        read_number(s, line, s.preview_w, 10);
        return after::next_key;
    case PREVIEW_H:
        read_number(s, line, s.preview_h, 10);
        return after::next_key;
    case DPI:
        read_resolution(s, line, s.image_dpi, s.preview_dpi);
        return after::next_key;
    case PPI:
        read_resolution(s, line, s.image_ppi, s.preview_ppi);
        return after::next_key;
    case PAGES:
        read_pages(s, line);
        return after::next_key;
    case SIDE:
        s.side = line.next_word();
        if (!s.side)
            s.err = SKV_API_ERR;
        return after::next_key;
    case API_VERSION:
        set_version(word("APIVersion"), info.api_version, info.api_major, info.api_minor);
        info.rescan = tvk_str_float_cmp(info.api_version, 1.5F) > 0;
        return after::next_key;

    case ID:
        if (const auto id = line.next_name())
            skv_set_id(&s, id);
        break;
    case SCANMODE:
        s.scanMode = line.next() == WAIT ? 1 : 2;
        break;
    case SPLITTING:
        line.next();
        s.splitting = line.id == YES || line.id == AUTO ? 2 : line.id == LEFT ? 3 : line.id == RIGHT ? 4 : 1;
        break;
    case DHCP:
        s.dhcp = line.next() == YES;
        break;
    case DEVICE_TYPE:
        info.device_type = number("device type");
        break;
    case SUB_DEVICE_TYPE:
        info.device_sub = number("sub device type");
        break;
    case DEVICE_CLASS:
        info.device_class = number("device class");
        break;
    case DUPLEX:
        line.next();
        if (line.id == NONE || line.id == MASTER || line.id == SLAVE) {
            info.duplex = line.id == MASTER ? 1 : line.id == SLAVE ? 2 : 0;
        } else {
            LogPrint(1, "skv_parse_status: Unknown DUPLEX status %d\n", line.id);
            s.err = SKV_API_ERR;
        }
        break;
    case DOCUMENT:
        line.next();
        if (line.id == YES || line.id == NO)
            s.document = line.id == YES;
        else
            s.err = SKV_API_ERR;
        break;
    case FIRMWARE_VERSION:
        set_version(word("firm_version"), info.firmware_version, info.firmware_major, info.firmware_minor);
        break;
    case HOSTNAME:
        set_hostname(info, word("hostname"));
        break;
    case IP:
        info.r_ip = word("ip");
        break;
    case IP2:
        info.r_ip2 = word("ip2");
        break;
    case NETMASK:
        info.r_netmask = word("netmask");
        break;
    case GATEWAY:
        info.r_gateway = word("gateway");
        break;
    case DEVICENAME:
        info.r_device_name = word("devicename");
        break;
    case LFP_VERSION:
        info.r_QM_LFPVersion = line.next_word();
        break;
    case HP_VERSION:
        info.r_QM_HPVersion = line.next_word();
        break;
    case SC_VERSION:
        info.r_QM_SCVersion = line.next_word();
        break;
    case OPTIONS:
        read_options(info, line);
        break;
    case SCANNER:
        if (const auto event = line.next_word()) {
            s.event_scanner = event;
            s.ExternalScanRequest = ktl::equal_ignoring_case(*event, "ExternalScanRequest");
        }
        break;
    case APP_GUI:
        LogPrint(1, "skv_parse_status: APPGUI >%s<\n", line.next_word().value_or("").c_str());
        break;
    default:
        LogPrint(1, "skv_parse_status: unknown token %d ->%s<-\n", key, line.text.c_str());
    }
    return after::end_of_line;
}

} // namespace

bool skv_parse_status_line(tvk_skv_t &s, const std::string &text) {
    LogPrint(1, "skv_parse_status_line: line ->%s<-\n", text.c_str());
    line_reader line(text);
    auto next = after::next_key;
    while (next == after::next_key && line.next() != END)
        next = apply_key(s, line.id, line);
    if (next != after::end_of_reply)
        LogPrint(1, "skv_parse_status: exit ret=0\n");
    return next == after::end_of_reply;
}
