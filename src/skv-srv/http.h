// An HTTP server as the scanner protocol needs it: raw targets, short text replies, and files sent from disk.
//
// Every connection has a thread of its own, so a handler may take its time.
#pragma once

#include "base/core/file_io.h"

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace srv {

struct http_request {
    std::string path;
    std::string query;       // what follows the "?", as the client sent it
    std::string caller;      // "127.0.0.1:50312" or "[::1]:50312"
    std::string caller_host; // the same without port and brackets
    std::string user_agent;
    bool from_browser = false; // where any web page can make it send this
    std::string referer;       // that page, when it is told
    int socket = -1;           // as long as the request is answered
    std::string form;          // the body, when it is an encoded form of up to 1 MB
};

struct http_reply {
    int status = 200;
    std::string content_type = "text/plain; charset=utf-8";
    std::string body;
    std::function<void()> when_sent; // called when the reply is out, or the client gone

    // Appends to a plain text reply.
    void text(std::string_view lines);
    // The whole reply is this file, opened here: what happens to its name later does not matter. A missing
    // file is answered with status 404, one that may not be read with 403.
    void file(const std::string &path, const char *type);
    void not_found();

    ktl::unique_fd file_fd;
    std::uint64_t file_size = 0;
    std::time_t file_time = 0;
};

using http_handler = void (*)(http_reply &, const http_request &);

// The sockets of an address in host:port form. Without a host there are two, one for each version of IP,
// so that callers over IPv4 keep their plain addresses. None, with the reason in `error`, when the address
// cannot be used. Callers are queued from here on.
std::vector<ktl::unique_fd> http_listen(const std::string &address, std::string &error);

// Answers every request with `handler`, in the background, until the process ends. False when that fails.
// A connection that sends no request for `idle_seconds` is closed, since their number is limited.
bool http_serve(std::vector<ktl::unique_fd> sockets, http_handler handler, unsigned idle_seconds);

// "a=1&b" as decoded names and values.
std::vector<std::pair<std::string, std::string>> parse_form(const std::string &form);
// Every "%" with two hexadecimal digits becomes that byte; a malformed escape makes the whole text empty.
std::string percent_decode(std::string_view text);

const char *http_library_version();

} // namespace srv
