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

enum : int { // the known words that stand as values
    END = 65535,
    WORD = LEX_NAME, // any other
    ERROR = 20000,
    OK = 20002,
    WAIT = 20005,
    YES = 20008,
    NO = 20009,
    MASTER = 20012,
    SLAVE = 20013,
    NONE = 20014,
    LEFT = 20022,
    RIGHT = 20023,
    AUTO = 20024,
    WARNING = 20035,
    BOTH = 20058,
    INFO = 20066,
    CRITICAL = 20067,
    VIRTUAL_RESCAN = 20071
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
    static int id_of(std::string_view word);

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
        return id_of(text);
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
        return id_of(text);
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

void read_splitting(tvk_skv_t &s, line_reader &line) {
    const int id = line.next();
    s.splitting = id == YES || id == AUTO ? 2 : id == LEFT ? 3 : id == RIGHT ? 4 : 1;
}

void read_duplex(tvk_skv_t &s, line_reader &line) {
    const int id = line.next();
    if (id == NONE || id == MASTER || id == SLAVE) {
        s.info.duplex = id == MASTER ? 1 : id == SLAVE ? 2 : 0;
    } else {
        LogPrint(1, "skv_parse_status: Unknown DUPLEX status %d\n", id);
        s.err = SKV_API_ERR;
    }
}

void read_document(tvk_skv_t &s, line_reader &line) {
    const int id = line.next();
    if (id == YES || id == NO)
        s.document = id == YES;
    else
        s.err = SKV_API_ERR;
}

void read_side(tvk_skv_t &s, line_reader &line) {
    s.side = line.next_word();
    if (!s.side)
        s.err = SKV_API_ERR;
}

void read_event(tvk_skv_t &s, line_reader &line) {
    if (const auto event = line.next_word()) {
        s.event_scanner = event;
        s.ExternalScanRequest = ktl::equal_ignoring_case(*event, "ExternalScanRequest");
    }
}

std::optional<std::string> expected(const char *name, std::optional<std::string> word,
                                    const char *kind = "id") {
    if (!word)
        LogPrint(1, "skv_parse_status: ERROR %s expected %s\n", name, kind);
    return word;
}

int expected_number(const char *name, line_reader &line) {
    return to_int(expected(name, line.next_word(), "int").value_or("0"));
}

void read_api_version(tvk_skv_t &s, line_reader &line) {
    skv_info_t &info = s.info;
    set_version(expected("APIVersion", line.next_word()), info.api_version, info.api_major, info.api_minor);
    info.rescan = tvk_str_float_cmp(info.api_version, 1.5F) > 0;
}

void read_firmware_version(tvk_skv_t &s, line_reader &line) {
    set_version(expected("firm_version", line.next_word()), s.info.firmware_version, s.info.firmware_major,
                s.info.firmware_minor);
}

constexpr int STATUS = 20003;

// The names of options and add-ons are the scanner's own; these are the words that mean something here.
constexpr struct {
    const char *text;
    int id;                                                  // also for the log
    void (*read)(tvk_skv_t &s, line_reader &line) = nullptr; // of a key: what it sets
    bool more = false;                                       // another key may follow it on the line
} WORDS[] = {
    {"ERROR", ERROR},
    {"OK", OK},
    {"Wait", WAIT},
    {"Direct", 20006},
    {"Yes", YES},
    {"No", NO},
    {"master", MASTER},
    {"slave", SLAVE},
    {"none", NONE},
    {"left", LEFT},
    {"right", RIGHT},
    {"auto", AUTO},
    {"WARNING", WARNING},
    {"both", BOTH},
    {"INFO", INFO},
    {"CRITICAL", CRITICAL},
    {"VirtualRescan", VIRTUAL_RESCAN},

    {"Status", STATUS, read_status},
    {"ID", 20001,
     [](auto &s, auto &line) {
         if (const auto id = line.next_name())
             skv_set_id(&s, id);
     }},
    {"Scanmode", 20004, [](auto &s, auto &line) { s.scanMode = line.next() == WAIT ? 1 : 2; }},
    {"Splitting", 20007, read_splitting},
    {"DeviceType", 20010,
     [](auto &s, auto &line) { s.info.device_type = expected_number("device type", line); }},
    {"duplex", 20011, read_duplex},
    {"FirmwareVersion", 20015, read_firmware_version},
    {"hostname", 20016,
     [](auto &s, auto &line) { set_hostname(s.info, expected("hostname", line.next_name())); }},
    {"ip", 20017, [](auto &s, auto &line) { s.info.r_ip = expected("ip", line.next_word()); }},
    {"ip2", 20018, [](auto &s, auto &line) { s.info.r_ip2 = expected("ip2", line.next_word()); }},
    {"netmask", 20019, [](auto &s, auto &line) { s.info.r_netmask = expected("netmask", line.next_word()); }},
    {"gateway", 20020, [](auto &s, auto &line) { s.info.r_gateway = expected("gateway", line.next_word()); }},
    {"dhcp", 20021, [](auto &s, auto &line) { s.dhcp = line.next() == YES; }},
    {"Options", 20025, [](auto &s, auto &line) { read_options(s.info, line); }},
    {"Images", 20029, [](auto &s, auto &line) { read_number(s, line, s.images, 10); }, true},
    {"image_w", 20030, [](auto &s, auto &line) { read_number(s, line, s.image_w, 0); }, true},
    {"image_h", 20031, [](auto &s, auto &line) { read_number(s, line, s.image_h, 0); }, true},
    {"preview_w", 20032, [](auto &s, auto &line) { read_number(s, line, s.preview_w, 10); }, true},
    {"preview_h", 20033, [](auto &s, auto &line) { read_number(s, line, s.preview_h, 10); }, true},
    {"devicename", 20034,
     [](auto &s, auto &line) { s.info.r_device_name = expected("devicename", line.next_name()); }},
    {"DeviceClass", 20051,
     [](auto &s, auto &line) { s.info.device_class = expected_number("device class", line); }},
    {"APIVersion", 20052, read_api_version, true},
    {"dpi", 20054, [](auto &s, auto &line) { read_resolution(s, line, s.image_dpi, s.preview_dpi); }, true},
    {"ppi", 20055, [](auto &s, auto &line) { read_resolution(s, line, s.image_ppi, s.preview_ppi); }, true},
    {"pages", 20056, read_pages, true},
    {"side", 20057, read_side, true},
    {"document", 20060, read_document},
    {"scanner", 20063, read_event},
    {"AppGui", 20064,
     [](auto &, auto &line) {
         LogPrint(1, "skv_parse_status: APPGUI >%s<\n", line.next_word().value_or("").c_str());
     }},
    {"SubDeviceType", 20065,
     [](auto &s, auto &line) { s.info.device_sub = expected_number("sub device type", line); }},
    {"QM_LFPVersion", 20068, [](auto &s, auto &line) { s.info.r_QM_LFPVersion = line.next_word(); }},
    {"QM_HPVersion", 20069, [](auto &s, auto &line) { s.info.r_QM_HPVersion = line.next_word(); }},
    {"QM_SCVersion", 20070, [](auto &s, auto &line) { s.info.r_QM_SCVersion = line.next_word(); }},
};

int line_reader::id_of(std::string_view word) {
    const auto *known = std::ranges::find_if(
        WORDS, [word](const auto &row) { return ktl::equal_ignoring_case(row.text, word); });
    return known != std::end(WORDS) ? known->id : int{WORD};
}

} // namespace

bool skv_parse_status_line(tvk_skv_t &s, const std::string &text) {
    LogPrint(1, "skv_parse_status_line: line ->%s<-\n", text.c_str());
    line_reader line(text);
    for (bool more = true; more && line.next() != END;) {
        const auto *key = std::ranges::find_if(WORDS, [&](const auto &row) { return row.id == line.id; });
        if (key == std::end(WORDS) || !key->read) {
            LogPrint(1, "skv_parse_status: unknown token %d ->%s<-\n", line.id, line.text.c_str());
            break;
        }
        key->read(s, line);
        if (key->id == STATUS)
            return true;
        more = key->more;
    }
    LogPrint(1, "skv_parse_status: exit ret=0\n");
    return false;
}
