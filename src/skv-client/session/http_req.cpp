/*
 * Carries a request record over its socket to a server or proxy and turns the outcome into one
 * result code. tvk_http_do_req runs exchange once per address: connect, send head and content,
 * then read_reply, which fills resp from the head and leaves the body of a reply with status 200
 * to the caller's proc. The proc pulls that body through tvk_http_rec. Socket errors, head errors,
 * file errors and reply statuses share the same int, so a 302 can steer the redirect loop and the
 * last value lands in http_err. tvk_http_init comes first, as it sets up the network layer.
 */
#include "skv-client/session/http_req.h"

#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>

namespace {

constexpr int REDIRECTS = 20;
constexpr std::size_t FILE_BLOCK = 8192;

std::string user_agent; // set before the first request

// Outside texts stand in the head: a line end in them must not add lines to it. Blanks stay, scanners expect
// them.
std::string without_controls(std::string_view text) {
    // "%" and bytes from 0x80 up stay as well, so a text that is already encoded is not encoded
    // twice. A carriage return with a line feed becomes "%0D%0A".
    return percent_encode(text, [](unsigned char c) { return c >= 0x20 && c != 0x7f; });
}

int set_inet_err(http_req_t &req) {
    return req.http_err = tvk_inet_err_to_http_err(req.inet.err);
}

// --- Sending ----------------------------------------------------------------------------------------------

std::string make_head(const http_req_t &req) {
    const http_url_t &url = req.url;
    std::string target = url.resource.empty() ? "/" : url.resource + url.par;
    if (!req.proxy_host.empty()) {
        const std::string port = url.port == 80 ? "" : ":" + std::to_string(url.port);
        target = "http://" + url.host + port + target;
    }
    // Asking with version 1.0 keeps chunked coding out of the reply, so the body can be passed on
    // as it arrives and may end with the connection.
    std::string head = std::string(req.type) + " " + without_controls(target) + " HTTP/1.0\r\n";
    if (!user_agent.empty())
        head += "User-Agent: " + user_agent + "\r\n";
    head += "Host: " + without_controls(url.host) + "\r\n";
    // These lines go out as they stand. No length is derived from the content, so a request with a
    // body has to bring its own Content-Length line here.
    for (const std::string &line : req.header)
        head += line + "\r\n";
    return head + "\r\n";
}

int send(http_req_t &req, std::string_view data) {
    return tvk_inet_snd(req.inet, data) < 0 ? set_inet_err(req) : HTTP_ERR_NONE;
}

// Streams the file block by block, so its size does not matter for memory. A stop is looked at
// before each block and gives HTTP_ERR_INTERUPTED, while a stop noticed by the socket layer
// arrives as HTTP_ERR_INET_INTERUPTED.
int send_file(http_req_t &req, cstr path) {
    const ktl::unique_fd file(tvk_open(path, O_RDONLY));
    if (!file)
        return HTTP_ERR_CONT_FILE_OPEN;
    if (req.send_count)
        *req.send_count = 0;
    char block[FILE_BLOCK];
    for (;;) {
        if (req.inet.stop->is_set())
            return HTTP_ERR_INTERUPTED;
        const ssize_t count = ktl::read_all(file.get(), block, sizeof block);
        if (count < 0)
            return HTTP_ERR_CONT_FILE_READ;
        // The end of the file is followed by a line end, as a multipart body needs before its next
        // boundary. A caller who announces the length must count these two bytes for each file;
        // send_count leaves them out.
        if (count == 0)
            return send(req, "\r\n");
        // Counted before the block is sent, so after a failed send the counter includes the block
        // that failed.
        if (req.send_count)
            *req.send_count += count;
        if (const int err = send(req, {block, static_cast<std::size_t>(count)}))
            return err;
    }
}

// Sends the head, then the pieces in their order. The error is tested before each piece, so a
// failed head or piece keeps the following ones from being sent.
int send_request(http_req_t &req) {
    int err = send(req, make_head(req));
    for (const http_content_t &part : req.content) {
        if (err)
            break;
        err = part.is_file ? send_file(req, part.text) : send(req, part.text);
    }
    return err;
}

// --- The reply's head -------------------------------------------------------------------------------------

// Headers that a reply may have and that mean nothing here.
constexpr std::string_view OTHER_HEADERS =
    " accept: accept-charset: accept-encoding: accept-language: accept-ranges: age: allow:"
    " authorization: cache-control: connection: content-encoding: content-language: content-location:"
    " content-md5: content-range: dav: date: depth: destination: etag: expect: expires: from: host:"
    " if: if-match: if-modified-since: if-none-match: if-range: if-unmodified-since: last-modified:"
    " lock-token: max-forwards: overwrite: pragma: proxy-authorization: range: referrer: retry-after:"
    " set-cookie: status-uri: te: timeout: trailer: transfer-encoding: update: user-agent: vary: via:"
    " www-authenticate: warning:";

// Takes "HTTP/1.1 200 OK" apart from the left: "HTTP" and "/" are cut off, "1.1" must end at a
// blank or tab, and the digits at the start of the trimmed rest give 200. The version only has to
// be there, its value is not looked at.
int parse_status_line(std::string_view line, http_resp_t &resp) {
    const auto fail = [](const char *reason) {
        LogPrint(1, "%s\n", reason);
        LogPrint(1, "tvk_http_resp: HTTP_ERR_INVALID_HEAD errror in head return\n");
        return HTTP_ERR_INVALID_HEAD;
    };
    if (!ktl::equal_ignoring_case(line.substr(0, 4), "HTTP"))
        return fail("PARSE_HTTP ERROR exit no HTTP");
    line.remove_prefix(4);
    if (line.empty())
        return fail("PARSE_HTTP ERROR exit no VERSION");
    if (line.front() != '/')
        return fail("PARSE_HTTP ERROR exit missing / ");
    line.remove_prefix(1);
    const std::size_t version = line.find_first_of(" \t");
    if (version == 0 || line.empty())
        return fail("PARSE_HTTP ERROR exit wrong VERSION");
    if (version == line.npos)
        return fail("PARSE_HTTP ERROR exit wrong VERSION number");
    const std::string status = tvk_str_trim(std::string(line.substr(version)));
    if (status.empty())
        return fail("PARSE_HTTP ERROR exit missing status code");
    // A status that is no number becomes 0. read_reply refuses that as HTTP_ERR_NO_STATUS, but
    // after it has read the rest of the head.
    resp.status = ktl::parse_int<int>(status.substr(0, status.find_first_not_of("0123456789"))).value_or(0);
    return HTTP_ERR_NONE;
}

// Stores the few headers that matter and accepts the others. An error from here does not end the
// reading of the head; read_reply notes it and goes on.
int parse_header_line(std::string_view line, http_resp_t &resp) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos) {
        LogPrint(1, "PARSE error ->%.*s<-\n", static_cast<int>(line.size()), line.data());
        return HTTP_ERR_INVALID_HEAD;
    }
    const std::string_view name = line.substr(0, colon);
    const std::string value = tvk_str_trim(std::string(line.substr(colon + 1)));
    if (value.empty()) {
        LogPrint(1, "PARSE error no missing paramter\n");
        return HTTP_ERR_INVALID_HEAD;
    }
    const auto is = [name](std::string_view known) { return ktl::equal_ignoring_case(name, known); };
    if (is("Content-Length")) {
        // A length that is negative or unreadable is passed over without an error, so a reader
        // finds it unset and must do without it.
        const auto length = ktl::parse_int<std::int64_t>(value);
        if (length && *length >= 0)
            resp.contentLength = length;
    } else if (is("Content-Type")) {
        resp.contentType = tvk_str_trim(value.substr(0, value.find(';')));
        LogPrint(1, "content type ->%s<-\n", resp.contentType.c_str());
    } else if (is("Location")) {
        resp.location = value;
        LogPrint(1, "Location ->%s<-\n", value.c_str());
        // Such an address has a scheme but no host. tvk_http_parse_url would report 41 for it, and
        // the redirect loop would take it for a resource of the same server.
        if (value.starts_with("http:///")) {
            LogPrint(1, "ERROR Invalid Location ->%s<-\n", value.c_str());
            return HTTP_ERR_INVALID_LOCATION;
        }
    } else if (is("Server")) {
        resp.server = value;
    } else if (OTHER_HEADERS.find(' ' + ktl::to_lower(name) + ':') == std::string_view::npos) {
        // The lookup above puts a blank before the name and a colon after it, so "age" matches as
        // a whole name and not as the end of "content-language:". An unknown header is logged and
        // otherwise ignored.
        LogPrint(1, "PARSE WARNING unknown  ->%.*s:<>%s<\n", static_cast<int>(name.size()), name.data(),
                 value.c_str());
    }
    return HTTP_ERR_NONE;
}

std::optional<std::string> receive_line(http_req_t &req) {
    auto line = tvk_inet_rec_line(req.inet);
    req.http_err = line ? HTTP_ERR_NONE : tvk_inet_err_to_http_err(req.inet.err);
    // Ends a head that never stops: past 1048576 the line is dropped and the caller sees a read
    // error, although the socket itself reported none.
    if (line && req.inet.incnt > HTTP_MOST_TEXT) {
        req.http_err = HTTP_ERR_INET_READ;
        line.reset();
    }
    return line;
}

int read_reply(http_req_t &req) {
    http_resp_t &resp = req.resp;
    const auto status_line = receive_line(req);
    if (!status_line) {
        LogPrint(1, "tvk_http_resp: ERRNO(%d:%d)\n", req.inet.err, req.http_err);
        return req.http_err;
    }
    if (const int err = parse_status_line(*status_line, resp))
        return err;

    // A bad line is remembered instead of returned at once, so the head is read to its empty line
    // and the body starts where proc expects it. Of several bad lines the last one's code remains.
    int head_err = HTTP_ERR_NONE;
    for (;;) {
        const auto line = receive_line(req);
        if (!line)
            return req.http_err;
        if (line->empty())
            break;
        if (const int err = parse_header_line(*line, resp))
            head_err = err;
    }

    if (resp.status < 100 || resp.status > 599)
        return HTTP_ERR_NO_STATUS;
    // The server names are compared when both are known. A mismatch replaces the 404, since then
    // the address leads to some other device rather than to a missing page.
    if (resp.status == 404) {
        if (!req.server.empty() && !resp.server.empty()
            && !ktl::equal_ignoring_case(req.server, resp.server)) {
            LogPrint(1, "tvk_http_resp: Wrong server >%s<\n", resp.server.c_str());
            req.status_str = resp.server;
            return HTTP_ERR_WRONG_SERVER;
        }
        req.status_str = req.url.resource;
    }
    // Returning this code instead of 302 keeps tvk_http_do_req from following a redirect that
    // leads nowhere.
    if (resp.status == 302 && (resp.location.empty() || head_err == HTTP_ERR_INVALID_LOCATION))
        return HTTP_ERR_INVALID_LOCATION;
    // A page about an error, or about where to look instead, is not what was asked for.
    if (resp.status != 200)
        return resp.status;
    // Set before the call so that proc can see a complaint about the head; the first tvk_http_rec
    // overwrites it. A proc that returns 0 thereby forgives the bad line, while without a proc the
    // complaint is the result.
    req.http_err = head_err;
    const int err = req.proc ? req.proc(req) : head_err;
    if (err)
        LogPrint(1, "tvk_http_resp: req->proc return ERROR %u\n", static_cast<unsigned>(err));
    return err;
}

int exchange(http_req_t &req) {
    // Each round starts with an empty reply, else the Location or length of a redirect would be
    // taken for part of the next answer.
    req.resp = {};
    // Only the connection goes to the proxy. The url keeps naming the real server, which make_head
    // needs for the target and the Host line.
    req.inet.host = req.proxy_host.empty() ? req.url.host : req.proxy_host;
    req.inet.port = req.proxy_host.empty() ? req.url.port : req.proxy_port;
    const int err = tvk_inet_connect(req.inet) == INET_OK ? send_request(req) : set_inet_err(req);
    if (err)
        LogPrint(1, "tvk_http_do_req: %s %d exit\n", __FILE__, __LINE__);
    return err ? err : read_reply(req);
}

} // namespace

int tvk_inet_err_to_http_err(int code) {
    static constexpr std::pair<int, int> CODES[] = {{INET_OK, HTTP_ERR_NONE},
                                                    {INET_STOPPED, HTTP_ERR_INET_INTERUPTED},
                                                    {INET_NO_SOCKET, HTTP_ERR_INET_SOCKET},
                                                    {INET_CONNECT_FAILED, HTTP_ERR_INET_CONNECT},
                                                    {INET_CONNECT_TIMEOUT, HTTP_ERR_INET_CONNECT_TIMEOUT},
                                                    {INET_UNKNOWN_HOST, HTTP_ERR_INET_UNKNOWN_HOST},
                                                    {INET_RECEIVE_FAILED, HTTP_ERR_INET_READ},
                                                    {INET_RECEIVE_TIMEOUT, HTTP_ERR_INET_READ_TIMEOUT},
                                                    {INET_SEND_FAILED, HTTP_ERR_INET_WRITE},
                                                    {INET_SEND_TIMEOUT, HTTP_ERR_INET_WRITE_TIMEOUT},
                                                    {INET_CLOSED, HTTP_ERR_INET_CLOSED}};
    // Searches the pairs by their first member. A code without a row becomes
    // HTTP_ERR_INET_UNKNOWN, so a new socket error needs a row here to be told apart.
    const auto *known = std::ranges::find(CODES, code, &std::pair<int, int>::first);
    return known != std::end(CODES) ? known->second : int{HTTP_ERR_INET_UNKNOWN};
}

int tvk_http_parse_url(cstr text, http_url_t &url) {
    url = {};
    std::string_view rest = text.view();
    // Only a scheme at the beginning: the query may hold an address, too.
    const std::size_t scheme = rest.find("://");
    if (scheme != rest.npos && rest.find_first_of("/?") == scheme + 1)
        rest.remove_prefix(scheme + 3);

    const std::string_view authority = rest.substr(0, rest.find_first_of("/?"));
    rest.remove_prefix(authority.size());
    const std::size_t colon = authority.find(':');
    url.host = authority.substr(0, colon);
    if (colon != authority.npos)
        url.port = ktl::read_c_int(std::string(authority.substr(authority.rfind(':') + 1)), 10).value_or(80);

    // Without a query, find gives npos, and substr would throw for a start beyond the end. Limited
    // to the size, it yields an empty par.
    const std::size_t query = std::min(rest.find('?'), rest.size());
    url.resource = rest.substr(0, query);
    url.par = rest.substr(query);
    if (!url.host.empty())
        return 0;
    url.host = "localhost";
    LogPrint(1, "tvk_http_parse_url: ERROR(4) no host\n");
    return 41;
}

void tvk_http_init(cstr agent) {
    // Writing to a connection that the other side has closed would otherwise end the whole
    // process. With the signal ignored the write fails with an error instead. This holds for the
    // entire program.
    std::signal(SIGPIPE, SIG_IGN);
    tvk_inet_init();
    user_agent = agent.str();
}

void tvk_http_de_init() {
    LogPrint(1, "tvk_http_de_init:\n");
    user_agent.clear();
}

int tvk_http_set_url(http_req_t &req, cstr text) {
    return tvk_http_parse_url(text, req.url);
}

int tvk_http_set_proxy(http_req_t &req, cstr text) {
    // Parsed into a record of its own, so a text without a host returns 41 and leaves the former
    // proxy in place.
    http_url_t url;
    if (const int err = tvk_http_parse_url(text, url))
        return err;
    req.proxy_host = url.host;
    req.proxy_port = url.port;
    return 0;
}

// Repeats the exchange while it yields 302, with the same method, header lines and content each
// time. Afterwards req.url names the address that was asked last.
int tvk_http_do_req(http_req_t &req) {
    for (int redirects = 0;; redirects++) {
        req.http_err = exchange(req);
        if (req.http_err != 302)
            break;
        // The count starts at 0, so 20 redirects are followed and a 302 to the 21st request stays
        // as the result.
        if (redirects == REDIRECTS) {
            LogPrint(1, "tvk_http_do_req: max redirect reached\n");
            break;
        }
        LogPrint(1, "tvk_http_do_req: redirect set new url >%s<\n", req.resp.location.c_str());
        // Copied first because parsing overwrites host and port even when it fails. A Location of
        // "/new?x" gives 41, takes over resource and query, and gets the old server back.
        const http_url_t old = req.url;
        if (tvk_http_parse_url(req.resp.location, req.url) != 0) {
            // Another resource of the same server.
            req.url.host = old.host;
            req.url.port = old.port;
        }
    }
    tvk_inet_close(req.inet);
    if (req.resp.status)
        LogPrint(1, "tvk_http_do_req: %s %d final exit status code %d\n", __FILE__, __LINE__,
                 req.resp.status);
    return req.http_err;
}

int tvk_http_rec(http_req_t &req, std::string_view &data) {
    const int count = tvk_inet_rec(req.inet, data);
    req.http_err = count > 0 ? HTTP_ERR_NONE : tvk_inet_err_to_http_err(req.inet.err);
    return count;
}

std::string percent_encode(std::string_view text, bool (*stays)(unsigned char)) {
    std::string result;
    // The unsigned type matters for the format: byte 0xE4 becomes "%E4", whereas a negative char
    // would print more digits.
    for (const unsigned char c : text)
        result += stays(c) ? std::string(1, static_cast<char>(c)) : ktl::format("%%%02X", c);
    return result;
}

std::string skv_encode_querry(cstr name, cstr value) {
    // These are the unreserved characters of a URL. A "&" or "=" inside the value is encoded and
    // cannot split the query, and a blank becomes "%20". The name is taken as it is.
    const auto stays = [](unsigned char c) {
        return ktl::is_letter(c) || ktl::is_digit(c) || c == '-' || c == '.' || c == '_' || c == '~';
    };
    return value.empty() ? name.str() : name.str() + "=" + percent_encode(value.view(), stays);
}
