#include "skv-client/session/skv_request.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "skv-client/session/http_req.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace {

constexpr std::size_t URL_SIZE = 2047;
constexpr const char *SERVER = "Skarvel Technology";

int mark_error(const skv_call_t &call, const char *text, int code) {
    LogSpeed(SPEED_ERROR, ktl::format("%s: %s", call.name, text));
    return code;
}

// --- The running request ----------------------------------------------------------------------------------

// Shows the request to skv_stop as long as it lives.
class running_request {
public:
    // Here, and only here, is decided what a stop request that is already there means for this call.
    running_request(tvk_skv_t &s, http_req_t &req, const skv_call_t &call) : s_(s) {
        bool heeds_stop = false;
        for (const skv_check_t &check : call.checks)
            heeds_stop |= check.needs == skv_check_t::no_stop;
        LogPrint(1, "tvk_skv_http_new_req: entry\n");
        std::lock_guard lock(s.reqMutex);
        if (!heeds_stop)
            s.reqStop->clear();
        stopped_ = s.reqStop->is_set();
        s.req = &req;
        s.function = call.function;
        LogPrint(1, "tvk_skv_http_new_req: exit\n");
    }
    ~running_request() {
        std::lock_guard lock(s_.reqMutex);
        s_.req = nullptr;
        s_.function = SKV_FUNCTION_NONE;
    }
    running_request(const running_request &) = delete;
    bool stopped() const { return stopped_; }

private:
    tvk_skv_t &s_;
    bool stopped_ = false;
};

// The call's result after a request that failed.
int tvk_http_to_skv(tvk_skv_t &s, const http_req_t &req) {
    static constexpr std::pair<int, int> CODES[] = {
        {HTTP_ERR_INET_INTERUPTED, SKV_API_ERR_INTERUPTED},
        {HTTP_ERR_INET_CONNECT, SKV_API_ERR_CONNECT},
        {HTTP_ERR_INET_CONNECT_TIMEOUT, SKV_API_ERR_CONNECT_TIMEOUT},
        {HTTP_ERR_INET_SOCKET, SKV_API_ERR_SOCKET},
        {HTTP_ERR_INET_UNKNOWN_HOST, SKV_API_ERR_UNKNOWN_HOST},
        {HTTP_ERR_INET_READ, SKV_API_ERR_TCPIP_READ},
        {HTTP_ERR_INET_READ_TIMEOUT, SKV_API_ERR_TCPIP_READ_TIMEOUT},
        {HTTP_ERR_INET_WRITE, SKV_API_ERR_TCPIP_WRITE},
        {HTTP_ERR_INET_WRITE_TIMEOUT, SKV_API_ERR_TCPIP_WRITE_TIMEOUT},
        {HTTP_ERR_INET_UNKNOWN, SKV_API_ERR_SOCKET},
        {HTTP_ERR_INTERUPTED, SKV_API_ERR_INTERUPTED},
        {HTTP_ERR_INVALID_HEAD, SKV_API_ERR_INVALID_HEAD},
        {HTTP_ERR_CONT_FILE_OPEN, SKV_API_ERR_FILE_OPEN},
        {HTTP_ERR_CONT_FILE_READ, SKV_API_ERR_FILE_OPEN},
        {HTTP_ERR_WRITE_FILE, SKV_API_ERR_WRITE_FILE},
        {HTTP_ERR_NO_STATUS, SKV_API_ERR_HTTP},
        {HTTP_ERR_INET_CLOSED, SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED},
        {HTTP_ERR_WRONG_SERVER, SKV_API_ERR_WRONG_SERVER},
        {HTTP_ERR_INVALID_LOCATION, SKV_API_ERR_INVALID_LOCATION},
        {408, SKV_HTTP_STAT_REQUEST_TIMEOUT},
    };
    const int err = req.http_err;
    LogPrint(1, "tvk_http_to_skv: code %d\n", err);
    s.status1.reset(); // of an earlier reply
    s.status2.reset();
    if (err == HTTP_ERR_WRONG_SERVER || err == 404)
        skv_set_status_str(&s, req.status_str);
    if (err == HTTP_ERR_SHORT_BODY)
        return s.function == SKV_FUNCTION_PREVIEW_TO_FILE || s.function == SKV_FUNCTION_PREVIEW_WITH_CB
                   ? SKV_API_ERR_TRANSFER_PREVIEW
                   : SKV_API_ERR_TRANSFER_IMAGE;
    for (const auto &[http_err, result] : CODES)
        if (err == http_err)
            return result;
    if (err >= 100)
        return SKV_API_ERR + err;
    LogPrint(1, "tvk_http_to_skv: unlisted error %d\n", err);
    return err;
}

// --- The reply --------------------------------------------------------------------------------------------
//
// Each of these gives the request's error; s.err is what the scanner reported, or what it failed to report.

void begin_status(tvk_skv_t &s) {
    s.images = 0;
    s.status1.reset();
    s.status2.reset();
    s.status_code = 0;
    s.status_typ = SKV_TYP_WARNING;
}

// A text as it arrives, line by line.
class text_lines {
public:
    explicit text_lines(http_req_t &req) : req_(req) {}

    // None at the end, with the reason in `http_err`. What stands behind the last line end may be cut short:
    // it is a line only when everything has arrived.
    std::optional<std::string> next() {
        for (;;) {
            if (after_cr_ && at_ < text_.size())
                at_ += std::exchange(after_cr_, false) && text_[at_] == '\n';
            if (const std::size_t end = text_.find_first_of("\r\n", at_); end != text_.npos) {
                after_cr_ = text_[end] == '\r';
                const std::size_t start = std::exchange(at_, end + 1);
                return text_.substr(start, end - start);
            }
            text_.erase(0, std::exchange(at_, 0));
            // The connection may stay open now.
            req_.inet.rec_limited |= is_whole();
            std::string_view block;
            if (tvk_http_rec(req_, block) <= 0)
                return is_whole() && !text_.empty() ? std::optional(std::exchange(text_, {})) : std::nullopt;
            text_ += block;
            received_ += static_cast<std::int64_t>(block.size());
            if (received_ > HTTP_MOST_TEXT) {
                req_.http_err = HTTP_ERR_INET_READ;
                return std::nullopt;
            }
        }
    }

    // Whether a length was declared and has arrived.
    bool is_whole() const {
        const std::int64_t length = req_.resp.contentLength.value_or(0);
        return length > 0 && received_ >= length;
    }

private:
    http_req_t &req_;
    std::string text_;
    std::size_t at_ = 0;
    bool after_cr_ = false; // a line feed that comes next belongs to the line before
    std::int64_t received_ = 0;
};

int read_lines(tvk_skv_t &s, http_req_t &req, const skv_call_t &call) {
    req.inet.rec_timeout = 1000;
    begin_status(s);
    text_lines lines(req);
    while (const auto line = lines.next()) {
        if (line->empty()) {
            LogPrint(1, "skv_parse_status: continue\n");
            continue;
        }
        if (skv_parse_status_line(s, *line)) {
            LogPrint(1, "skv_parse_status: break\n");
            return HTTP_ERR_NONE;
        }
        if (const int result = call.on_line ? call.on_line(*line) : 0) {
            s.err = result == SKV_LAST_LINE ? 0 : result;
            return HTTP_ERR_NONE;
        }
    }
    const bool ended = req.http_err == HTTP_ERR_INET_CLOSED
                       || (lines.is_whole() && req.http_err == HTTP_ERR_INET_READ_TIMEOUT);
    if (!ended) {
        if (req.http_err == HTTP_ERR_INET_INTERUPTED)
            LogPrint(1, "skv_parse_status: transfer interupted\n");
        return req.http_err;
    }
    if (call.is_list && lines.is_whole()) {
        s.status_typ = s.err_typ = s.err = SKV_TYP_OK;
        return HTTP_ERR_NONE;
    }
    s.err = SKV_API_ERR_STATUS_MISSING;
    LogPrint(1, "skv_parse_status: exit err(3)=%d status missing\n", s.err);
    return HTTP_ERR_NONE;
}

int read_blocks(tvk_skv_t &s, http_req_t &req, const skv_call_t &call) {
    auto length = req.resp.contentLength;
    if (length == 0 && !call.any_type) // there is no empty image: the scanner did not know it yet
        length.reset();
    while (!length || s.tmp_size < *length) {
        std::string_view block;
        if (tvk_http_rec(req, block) <= 0) {
            if (req.http_err != HTTP_ERR_INET_CLOSED)
                return req.http_err;
            break;
        }
        if (length)
            block = block.substr(0, static_cast<std::size_t>(*length - s.tmp_size));
        s.tmp_size += static_cast<std::int64_t>(block.size());
        if (const int err = call.on_block(block))
            return err;
    }
    const bool complete = !length || s.tmp_size == *length || call.judges_length;
    return complete && (s.tmp_size > 0 || call.any_type) ? HTTP_ERR_NONE : HTTP_ERR_SHORT_BODY;
}

int wrong_content(tvk_skv_t &s, int code) {
    s.err = code;
    s.err_typ = SKV_TYP_CLIENT;
    return HTTP_ERR_NONE;
}

// Without a type, only its first bytes tell an image from a status reply.
int read_untyped(tvk_skv_t &s, http_req_t &req, const skv_call_t &call) {
    constexpr std::string_view STATUS = "Status:";
    constexpr std::size_t MOST_STATUS = 65536;
    std::string start;
    bool is_image = false;
    skv_call_t sorting = call;
    sorting.on_block = [&](std::string_view block) -> int {
        if (is_image)
            return call.on_block(block);
        start += block;
        is_image = !start.starts_with(STATUS) && !STATUS.starts_with(start);
        return is_image ? call.on_block(start) : start.size() > MOST_STATUS ? HTTP_ERR_INET_READ : 0;
    };
    if (const int err = read_blocks(s, req, sorting); err || is_image)
        return err;
    begin_status(s);
    if (!skv_parse_status_line(s, start.substr(0, start.find('\n'))))
        return HTTP_ERR_SHORT_BODY;
    return s.err ? HTTP_ERR_NONE : wrong_content(s, SKV_API_ERR_CT_IMAGE_REQUIRED);
}

int read_reply(tvk_skv_t &s, http_req_t &req, const skv_call_t &call) {
    const std::string type = ktl::to_lower(req.resp.contentType);
    if (call.content_type)
        *call.content_type = req.resp.contentType;
    if (call.on_block) {
        if (call.any_type || type.empty() || type.starts_with("image") || type.starts_with("application")) {
            LogPrint(1, "tvk_http_resp: try contentype not found, continue\n");
            return type.empty() && !call.any_type ? read_untyped(s, req, call) : read_blocks(s, req, call);
        }
        LogPrint(1, "skv_image_recive_proc: ERROR Content-type %s not allowed\n", type.c_str());
    }
    if (req.http_err)
        return req.http_err;

    const bool is_text = type.empty() || type == "text/plain";
    if (is_text) {
        if (const int err = read_lines(s, req, call))
            return err;
        // What comes without a type may be an empty reply, which means that all is well.
        if (type.empty() && !call.on_line && s.err == SKV_API_ERR_STATUS_MISSING)
            s.err = 0;
    }
    // Simulated scanners answer some requests with a page. That will do unless something was to be delivered.
    if (s.err == 0 && (call.on_block || (call.on_line && !is_text)))
        return wrong_content(s, call.on_block ? SKV_API_ERR_CT_IMAGE_REQUIRED : SKV_API_ERR_CT_TEXT_REQUIRED);
    return HTTP_ERR_NONE;
}

// --- One call ---------------------------------------------------------------------------------------------

// A scanner answers these at once, and programs make them where nobody can press stop. The others last as
// long as the mechanics, the operator or the data need.
bool is_time_limited(int function) {
    static constexpr int LIMITED[] = {SKV_FUNCTION_OPEN,
                                      SKV_FUNCTION_RESET,
                                      SKV_FUNCTION_SENDCMD,
                                      SKV_FUNCTION_INFO,
                                      SKV_FUNCTION_INFO_DOCUMENT,
                                      SKV_FUNCTION_CHOPT,
                                      SKV_FUNCTION_CHOPT_RAW,
                                      SKV_FUNCTION_SRV_CHOPT_RAW,
                                      SKV_FUNCTION_PAR_SET,
                                      SKV_FUNCTION_PAR_ENTRY_EMIT,
                                      SKV_FUNCTION_PAR_GET,
                                      SKV_FUNCTION_PAR_REFRESH,
                                      SKV_FUNCTION_PAR_ENTRY_REFRESH,
                                      SKV_FUNCTION_PAR_GET_STR_ALL,
                                      SKV_FUNCTION_GET_ALL};
    return std::ranges::count(LIMITED, function) > 0;
}

std::string url_of(const tvk_skv_t &s, const skv_call_t &call) {
    const skv_scanner_t &scanner = s.scanner[s.host_id];
    return scanner.host.value_or("") + call.path
           + (call.after_id ? scanner.id.value_or("") + *call.after_id : "");
}

int make_request(tvk_skv_t &s, const skv_call_t &call) {
    if (const int err = skv_check_needs(s, call))
        return err;
    const skv_scanner_t &scanner = s.scanner[s.host_id];
    const std::string url = url_of(s, call);
    if (url.size() > URL_SIZE) {
        LogSpeed(SPEED_ERROR,
                 call.url_to_long ? call.url_to_long : ktl::format("%s: url to long", call.name));
        return SKV_API_ERR_URL_TO_LONG;
    }
    if (!call.script.empty())
        skv_script_record(&s, "SKV_SCRIPT: %s\n", call.script.c_str());
    LogPrint(1, "%s%s ->%s<-\n", call.name, call.url_text, url.c_str());
    LogSpeed(SPEED_URL, url);

    http_req_t req;
    req.server = SERVER;
    req.inet.verbose = s.http_verbose != 0;
    if (is_time_limited(call.function))
        req.inet.deadline = std::chrono::steady_clock::now() + s.reply_limit;
    if (tvk_http_set_url(req, url) != 0)
        return mark_error(call, "no host", SKV_API_ERR_NO_ADDR);
    if (scanner.proxy)
        tvk_http_set_proxy(req, scanner.proxy);
    req.proc = [&](http_req_t &) { return read_reply(s, req, call); };
    if (const int err = call.prepare ? call.prepare(req) : 0)
        return err;

    const running_request running(s, req, call);
    if (running.stopped())
        return mark_error(call, "request stopped", SKV_API_ERR_INTERUPTED);
    s.err = 0;
    if (call.on_block)
        s.tmp_size = 0;
    const bool failed = tvk_http_do_req(req) != HTTP_ERR_NONE;
    const int result = failed ? tvk_http_to_skv(s, req) : s.err;
    if (failed)
        LogPrint(1, "%s: ERROR %d:%d\n", call.name, result, req.http_err);
    LogSpeed(SPEED_EXIT, call.name);
    return result;
}

} // namespace

int skv_check_needs(const tvk_skv_t &s, const skv_call_t &call) {
    const skv_scanner_t &scanner = s.scanner[s.host_id];
    for (const skv_check_t &check : call.checks) {
        if ((check.needs == skv_check_t::host && !scanner.host)
            || (check.needs == skv_check_t::id && !scanner.id)
            || (check.needs == skv_check_t::sheet && s.renewed)
            || (check.needs == skv_check_t::no_stop && s.reqStop->is_set()))
            return mark_error(call, check.text, check.code);
    }
    return 0;
}

int skv_perform(tvk_skv_t &s, const skv_call_t &call) {
    LogSpeed(SPEED_ENTRY, call.name);
    s.err_typ = SKV_TYP_CLIENT;
    return s.err = make_request(s, call);
}

bool skv_reply_counts(const tvk_skv_t &s, int code) {
    return code == 0 || (code == s.err && s.err_typ == SKV_TYP_WARNING);
}

void skv_keeping_result(tvk_skv_t &s, const std::function<void()> &more) {
    const skv_result_t result = skv_result(s);
    more();
    skv_result(s) = result;
}

std::size_t skv_url_room(const tvk_skv_t &s, const skv_call_t &call) {
    return URL_SIZE - std::min(URL_SIZE, url_of(s, call).size());
}

int skv_locked(tvk_skv_t *s, const std::function<int()> &calls, std::source_location at) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    const skv_request_lock lock(s, at);
    return lock ? calls() : SKV_API_ERR_LOCK_FAILED;
}

int skv_locked_reopen(tvk_skv_t *s, const char *name, const std::function<int()> &calls,
                      std::source_location at) {
    return skv_locked(
        s,
        [&] {
            const int result = calls();
            if (result != SKV_ERR_SESSION_ID || !s->reopen)
                return result;
            LogPrint(1, "%s: reopen\n", name);
            if (const int err = skv_open_locked(*s); !s->open) {
                LogPrint(1, "%s: reopen failed\n", name);
                return err;
            }
            s->renewed = true;
            return calls();
        },
        at);
}

int skv_request(tvk_skv_t *s, const skv_call_t &call, std::source_location at) {
    const auto perform = [&] { return skv_perform(*s, call); };
    return call.after_id ? skv_locked_reopen(s, call.name, perform, at) : skv_locked(s, perform, at);
}

const char *skv_back(const tvk_skv_t &s) {
    return s.side_id == 1 ? "-back" : "";
}
