// The HTTP/1.0 client under the scanner's protocol: one request, one reply, one socket.
//
// Fill in the record and perform it once. Another thread ends it with tvk_inet_stop.
#pragma once

#include "base/core/cstr.h"
#include "base/net/tvk_inet.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Kept in `http_err`; from 201 on it is the status of a reply that was not 200.
enum : int {
    HTTP_ERR_NONE = 0,
    HTTP_ERR_INET_INTERUPTED = 2,
    HTTP_ERR_INET_CONNECT = 3,
    HTTP_ERR_INET_CONNECT_TIMEOUT = 4,
    HTTP_ERR_INET_SOCKET = 5,
    HTTP_ERR_INET_UNKNOWN_HOST = 6,
    HTTP_ERR_INET_READ = 7,
    HTTP_ERR_INET_READ_TIMEOUT = 8,
    HTTP_ERR_INET_WRITE = 9,
    HTTP_ERR_INET_WRITE_TIMEOUT = 10,
    HTTP_ERR_INET_UNKNOWN = 11,
    HTTP_ERR_INTERUPTED = 12,
    HTTP_ERR_INVALID_HEAD = 14,
    HTTP_ERR_CONT_FILE_OPEN = 16,
    HTTP_ERR_CONT_FILE_READ = 17,
    HTTP_ERR_WRITE_FILE = 19,
    HTTP_ERR_NO_STATUS = 46,  // the reply names no status
    HTTP_ERR_SHORT_BODY = 47, // it ended before it was complete
    HTTP_ERR_INET_CLOSED = 60,
    HTTP_ERR_WRONG_SERVER = 61,
    HTTP_ERR_INVALID_LOCATION = 63
};

int tvk_inet_err_to_http_err(int code);

inline constexpr std::int64_t HTTP_MOST_TEXT = 1 << 20; // of a head, or a text: what goes on never ends

// Once a program, before any request: what requests name as their "User-Agent".
void tvk_http_init(cstr user_agent);
void tvk_http_de_init();

struct http_url_t {
    std::string host;
    int port = 80;
    std::string resource; // with its "/"
    std::string par;      // the query, with its "?"
};

// The scheme is optional and means nothing. 0, or 41 when the text names no host.
int tvk_http_parse_url(cstr text, http_url_t &url);

struct http_content_t { // a piece of the request's body
    bool is_file = false;
    std::string text; // or the file's path
};

struct http_resp_t {
    int status = 0;
    std::optional<std::int64_t> contentLength;
    std::string location;
    std::string contentType; // without its parameters
    std::string server;
};

struct http_req_t {
    // A scanner that is switched off must not hold its caller for minutes.
    http_req_t() { inet.con_timeout = 4000; }

    tvk_inet_t inet{nullptr, 0};
    http_url_t url;
    std::string proxy_host;
    int proxy_port = 80;
    const char *type = "GET";
    std::vector<std::string> header; // further lines, without their ends
    std::vector<http_content_t> content;
    std::atomic<std::int64_t> *send_count = nullptr; // bytes sent of the current file
    std::string server;                              // a 404 of any other server is an error of its own

    // Reads the body of a reply with status 200. Its result becomes the request's error. `http_err` then is
    // HTTP_ERR_INVALID_HEAD when a line of the head made no sense.
    std::function<int(http_req_t &req)> proc;

    http_resp_t resp;
    std::string status_str; // after a 404: what was not found, or the other server's name
    int http_err = 0;
};

int tvk_http_set_url(http_req_t &req, cstr text);
int tvk_http_set_proxy(http_req_t &req, cstr text);

// Connects, sends, reads the reply and follows up to 20 redirects. 0 after a reply with status 200 that was
// read whole, else what it leaves in `http_err`.
int tvk_http_do_req(http_req_t &req);

// For `proc`: the count, or below 1 with the reason in `http_err`. HTTP_ERR_INET_CLOSED is a body's normal
// end.
int tvk_http_rec(http_req_t &req, std::string_view &data);

// Bytes that may not stay become "%" and two hexadecimal digits.
std::string percent_encode(std::string_view text, bool (*stays)(unsigned char));
// "name=value" with the value percent-encoded; the name alone for an empty value.
std::string skv_encode_querry(cstr name, cstr value);
