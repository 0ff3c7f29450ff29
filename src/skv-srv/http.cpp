/*
 * Puts libmicrohttpd behind a plain handler function. begin_exchange creates an object for each
 * request from its raw target, the library hands it back to answer for the head, the body pieces
 * and the end, and end_exchange deletes it. The handler runs in the last of those calls and fills
 * the reply, which becomes either a copied text or a file sent from its open descriptor.
 * http_listen opens the sockets first, and http_serve then gives each to a daemon of its own.
 */
#include "http.h"

#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/min_lex.h"
#include "trace.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <microhttpd.h>
#include <netdb.h>
#include <optional>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>

namespace srv {

namespace {

constexpr std::size_t largest_form = 1'000'000;

// Set once; the threads use them until the process ends.
http_handler serve_request;
unsigned idle_limit; // seconds

// One request from its first line to the end of its reply.
struct exchange {
    http_request request;
    http_reply reply;
    // Tells the first call of answer from the later ones, which get the same arguments when there
    // is no body.
    bool head_read = false;
    // Goes from true to false when the body grows too large, and never back.
    bool is_form = false;
    // Set by a body of any type, also one that is dropped; it decides whether the connection is
    // closed after the reply.
    bool has_body = false;
};

// The numeric forms spare a name lookup for each request. Only the caller field gets the brackets,
// which keep the port apart from the colons of an IPv6 address.
void set_caller(http_request &request, MHD_Connection *connection) {
    const sockaddr *address =
        MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS)->client_addr;
    bool ipv6 = address->sa_family == AF_INET6;
    char host[NI_MAXHOST] = "", port[NI_MAXSERV] = "";
    ::getnameinfo(address, ipv6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in), host, sizeof host, port,
                  sizeof port, NI_NUMERICHOST | NI_NUMERICSERV);
    request.caller_host = host;
    request.caller = ktl::format(ipv6 ? "[%s]:%s" : "%s:%s", host, port);
}

// A missing header and an empty one look the same to the callers.
std::string header(MHD_Connection *connection, const char *name) {
    const char *value = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, name);
    return value ? value : "";
}

// Called with the first line of a request, before anything of it was decoded.
void *begin_exchange(void *, const char *target, MHD_Connection *connection) {
    auto current = std::make_unique<exchange>();
    std::string_view raw = target ? target : "";
    // "/a?b=1" has its mark at 2 and gives "/a" and "b=1". Without a "?" the mark is the length of
    // the target; left at npos, mark + 1 would wrap to 0 and make the whole target the query.
    std::size_t mark = std::min(raw.find('?'), raw.size());
    current->request.path = raw.substr(0, mark);
    current->request.query = raw.substr(std::min(mark + 1, raw.size()));
    set_caller(current->request, connection);
    // The library keeps the returned pointer as the context of the request.
    return current.release(); // end_exchange deletes it
}

struct byte_range {
    std::uint64_t first, size;
};

// The one range that a request asks for. Nothing when it asks for none, or for several: the whole file is a
// right answer to both. A size of 0 means that the range lies outside the file.
std::optional<byte_range> asked_range(MHD_Connection *connection, std::uint64_t file_size) {
    std::string text = header(connection, "Range");
    std::size_t dash = text.find('-');
    // The condition in If-Range is not evaluated; sending the whole file is right whether it holds
    // or not.
    if (!text.starts_with("bytes=") || dash == std::string::npos || !header(connection, "If-Range").empty())
        return std::nullopt;
    std::string_view from = std::string_view(text).substr(6, dash - 6),
                     to = std::string_view(text).substr(dash + 1);
    // Of "bytes=0-99,200-299" the second part is "99,200-299", which is no number, so several
    // ranges end up as none.
    auto first = ktl::parse_int<std::uint64_t>(from), last = ktl::parse_int<std::uint64_t>(to);
    if ((!first && !from.empty()) || (!last && !to.empty()) || (!first && !last)
        || (first && last && *last < *first))
        return std::nullopt;
    // For a file of 2000 bytes "bytes=-500" gives first 1500 and size 500. A larger number than
    // the file has gives all of it, and "bytes=-0" a size of 0.
    if (!first) { // the last bytes
        std::uint64_t size = std::min(*last, file_size);
        return byte_range{file_size - size, size};
    }
    // This also catches the empty file, for which file_size - 1 below would wrap around.
    if (*first >= file_size)
        return byte_range{0, 0};
    // The end is inclusive and is cut to the file: of 2000 bytes, both "bytes=500-" and
    // "bytes=500-9999" give 1500.
    return byte_range{*first, std::min(last.value_or(file_size - 1), file_size - 1) - *first + 1};
}

std::string http_time(std::time_t time) {
    std::tm utc{};
    ::gmtime_r(&time, &utc);
    // strftime takes the names of days and months from the locale, which has to stay "C" for the
    // English names that HTTP prescribes.
    std::array<char, 64> text;
    return {text.data(), std::strftime(text.data(), text.size(), "%a, %d %b %Y %H:%M:%S GMT", &utc)};
}

using mhd_response = std::unique_ptr<MHD_Response, decltype(&MHD_destroy_response)>;

// The bytes are copied because the response may outlive the string, such as the temporary one that
// file_response passes.
mhd_response text_response(const std::string &body) {
    return {
        MHD_create_response_from_buffer(body.size(), const_cast<char *>(body.data()), MHD_RESPMEM_MUST_COPY),
        MHD_destroy_response};
}

// The file goes from its descriptor to the socket inside the kernel.
mhd_response file_response(MHD_Connection *connection, http_reply &reply) {
    auto range = asked_range(connection, reply.file_size);
    // The descriptor stays in the reply here and is closed with it.
    if (range && range->size == 0) {
        reply.status = MHD_HTTP_RANGE_NOT_SATISFIABLE;
        mhd_response response = text_response("");
        MHD_add_response_header(response.get(), "Content-Range",
                                ktl::format("bytes */%ju", std::uintmax_t(reply.file_size)).c_str());
        return response;
    }
    byte_range part = range.value_or(byte_range{0, reply.file_size});
    // The response owns the descriptor from here on and closes it when it is destroyed.
    mhd_response response(
        MHD_create_response_from_fd_at_offset64(part.size, reply.file_fd.release(), part.first),
        MHD_destroy_response);
    MHD_add_response_header(response.get(), "Accept-Ranges", "bytes");
    MHD_add_response_header(response.get(), "Last-Modified", http_time(reply.file_time).c_str());
    if (range) {
        // Replaces the status of the handler. The last position is inclusive: 500 bytes from 1500
        // on are "bytes 1500-1999/2000".
        reply.status = MHD_HTTP_PARTIAL_CONTENT;
        MHD_add_response_header(response.get(), "Content-Range",
                                ktl::format("bytes %ju-%ju/%ju", std::uintmax_t(part.first),
                                            std::uintmax_t(part.first + part.size - 1),
                                            std::uintmax_t(reply.file_size))
                                    .c_str());
    }
    return response;
}

// Called once for the head of a request, once for every piece of its body, and once at its end.
MHD_Result answer(void *, MHD_Connection *connection, const char *, const char *, const char *,
                  const char *body, std::size_t *body_size, void **context) {
    auto &current = *static_cast<exchange *>(*context);
    // No reply is queued in the first call; returning MHD_YES lets the library go on to the body.
    if (!current.head_read) {
        current.head_read = true;
        current.request.user_agent = header(connection, "User-Agent");
        // A browser may leave these headers out when the address is not localhost, but all say Mozilla.
        current.request.from_browser = !header(connection, "Origin").empty()
                                       || !header(connection, "Sec-Fetch-Site").empty()
                                       || current.request.user_agent.starts_with("Mozilla/");
        current.request.referer = header(connection, "Referer");
        current.request.socket =
            MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
        current.is_form = header(connection, "Content-Type").starts_with("application/x-www-form-urlencoded");
        return MHD_YES;
    }
    if (*body_size) {
        current.has_body = true;
        // One piece too many ends the collecting for good and empties the form. The rest of the
        // body is still taken and dropped, and the handler then runs with an empty form. Setting
        // the size to 0 tells the library that the piece is used up.
        current.is_form = current.is_form && current.request.form.size() + *body_size <= largest_form;
        if (current.is_form)
            current.request.form.append(body, *body_size);
        else
            current.request.form.clear();
        *body_size = 0;
        return MHD_YES;
    }

    // A scan may wait for its button, and a client take its time over an image.
    MHD_set_connection_option(connection, MHD_CONNECTION_OPTION_TIMEOUT, 0U);
    serve_request(current.reply, current.request);
    // Has to be worked out before file_response, which takes the descriptor out of the reply. A
    // file of no bytes does not count as empty and keeps its content type.
    const bool is_empty = !current.reply.file_fd && current.reply.body.empty();
    mhd_response response =
        current.reply.file_fd ? file_response(connection, current.reply) : text_response(current.reply.body);
    if (!is_empty) // clients read a text to its status line
        MHD_add_response_header(response.get(), "Content-Type", current.reply.content_type.c_str());
    if (current.has_body)
        MHD_add_response_header(response.get(), "Connection", "close"); // see close_gently
    // The queue holds a reference of its own, so the response may be released here before it is
    // sent.
    return MHD_queue_response(connection, unsigned(current.reply.status), response.get());
}

// Some clients send a little more than they declared. Closing a socket with unread bytes resets the
// connection, which can take the reply from the client's hands, so the rest is read first.
void close_gently(int socket) {
    ::shutdown(socket, SHUT_WR);
    // Only the sending side is shut, so the client sees the end of the reply while its bytes are
    // still read. The loop ends when the client closes, on an error, or after one second without
    // data.
    char rest[4096];
    pollfd readable{socket, POLLIN, 0};
    while (::poll(&readable, 1, 1000) > 0 && ::recv(socket, rest, sizeof rest, MSG_DONTWAIT) > 0) {
    }
}

void end_exchange(void *, MHD_Connection *connection, void **context, MHD_RequestTerminationCode reason) {
    std::unique_ptr<exchange> current(static_cast<exchange *>(std::exchange(*context, nullptr)));
    if (!current)
        return;
    // Brings back the limit that answer switched off, for the wait until the next request on this
    // connection.
    MHD_set_connection_option(connection, MHD_CONNECTION_OPTION_TIMEOUT, idle_limit);
    if (reason != MHD_REQUEST_TERMINATED_COMPLETED_OK)
        trace("%s: the client hung up", current->request.path.c_str());
    else if (current->has_body)
        close_gently(current->request.socket);
    // Runs after a hang-up as well, and while the exchange still exists. After a request with a
    // body it comes behind close_gently, so it may be late by the time that took.
    if (current->reply.when_sent)
        current->reply.when_sent();
}

} // namespace

// Repeated calls add up in the body.
void http_reply::text(std::string_view lines) {
    content_type = "text/plain";
    body += lines;
}

void http_reply::file(const std::string &path, const char *type) {
    // O_NONBLOCK keeps the opening of a named pipe from waiting for a writer; reading a regular
    // file is not changed by it.
    ktl::unique_fd fd(tvk_open(path, O_RDONLY | O_NONBLOCK));
    if (!fd && errno != ENOENT && errno != ENOTDIR) {
        status = errno == EACCES ? MHD_HTTP_FORBIDDEN : MHD_HTTP_INTERNAL_SERVER_ERROR;
        body = ktl::format("%d %s\n", status, std::strerror(errno));
        return;
    }
    struct stat info {};
    // Looks at the opened descriptor and not at the name again, so type, size and time belong to
    // the very file that is sent. Directories and devices are answered like missing files.
    if (!fd || ::fstat(fd.get(), &info) != 0 || !S_ISREG(info.st_mode))
        return not_found();
    content_type = type;
    file_fd = std::move(fd);
    file_size = std::uint64_t(info.st_size);
    file_time = info.st_mtime;
}

void http_reply::not_found() {
    status = MHD_HTTP_NOT_FOUND;
    body = "404 not found\n";
}

std::vector<ktl::unique_fd> http_listen(const std::string &address, std::string &error) {
    // The last colon separates the port: "[::1]:8080" gives "[::1]" and "8080", and ":80" an empty
    // host.
    std::size_t colon = address.rfind(':');
    if (colon == std::string::npos) {
        error = "no port in address \"" + address + "\"";
        return {};
    }
    std::string host = address.substr(0, colon), port = address.substr(colon + 1);
    if (host.starts_with('[') && host.ends_with(']'))
        host = host.substr(1, host.size() - 2);

    // Refuses service names such as "http" and numbers above 65535. Port 0 passes and lets the
    // kernel choose one.
    if (!ktl::parse_int<std::uint16_t>(port)) {
        error = "address \"" + address + "\": invalid port";
        return {};
    }

    addrinfo wanted{};
    // With a null host AI_PASSIVE yields the wildcard addresses, so the service listens on all
    // interfaces.
    wanted.ai_flags = AI_PASSIVE | AI_NUMERICSERV;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    int failure = ::getaddrinfo(host.empty() ? nullptr : host.c_str(), port.c_str(), &wanted, &found);
    std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> guard(found, ::freeaddrinfo);
    if (failure) {
        error = "address \"" + address + "\": " + ::gai_strerror(failure);
        return {};
    }

    std::vector<ktl::unique_fd> sockets;
    int on = 1;
    for (const addrinfo *each = found; each; each = each->ai_next) {
        ktl::unique_fd fd(::socket(each->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (fd) {
            ::setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
            // Without this the IPv6 wildcard socket would claim the port for IPv4 too, and the two
            // could not be bound side by side.
            if (each->ai_family == AF_INET6)
                ::setsockopt(fd.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
        }
        if (fd && ::bind(fd.get(), each->ai_addr, each->ai_addrlen) == 0
            && ::listen(fd.get(), SOMAXCONN) == 0) {
            sockets.push_back(std::move(fd));
        } else if (errno != EAFNOSUPPORT && errno != EADDRNOTAVAIL) { // a machine without IPv6 is no failure
            // One address that fails for another reason, such as a port in use, fails the whole
            // call; the sockets opened before it are closed with the vector.
            error = "address \"" + address + "\": " + std::strerror(errno);
            return {};
        }
    }
    if (sockets.empty())
        error = "address \"" + address + "\": " + std::strerror(errno);
    return sockets;
}

bool http_serve(std::vector<ktl::unique_fd> sockets, http_handler handler, unsigned idle_seconds) {
    // Both are set before the first daemon starts, because callers already queued on a socket may
    // be served at once.
    serve_request = handler;
    idle_limit = idle_seconds;
    for (ktl::unique_fd &socket : sockets) {
        // Each connection gets a thread, which is why the handler may block. The -1 makes the
        // library lenient with clients that do not keep strictly to HTTP.
        MHD_Daemon *daemon = MHD_start_daemon(
            MHD_USE_THREAD_PER_CONNECTION | MHD_USE_POLL_INTERNAL_THREAD, 0, nullptr, nullptr, answer,
            nullptr, MHD_OPTION_CONNECTION_TIMEOUT, idle_limit, MHD_OPTION_LISTEN_SOCKET, socket.get(),
            MHD_OPTION_STRICT_FOR_CLIENT, -1, MHD_OPTION_URI_LOG_CALLBACK, begin_exchange, nullptr,
            MHD_OPTION_NOTIFY_COMPLETED, end_exchange, nullptr, MHD_OPTION_END);
        // Daemons started for earlier sockets go on running after this failure.
        if (!daemon)
            return false;
        socket.release(); // the daemon's own now
    }
    return true;
}

std::string percent_decode(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); i++) {
        if (text[i] != '%') {
            decoded += text[i];
            continue;
        }
        auto byte = ktl::parse_int<unsigned char>(text.substr(i + 1, 2), 16);
        // The length test catches an escape cut short at the end: in "a%4" the one digit would
        // parse, but i + 2 is 3, the size of the text.
        if (!byte || i + 2 >= text.size())
            return "";
        decoded += char(*byte);
        i += 2;
    }
    return decoded;
}

std::vector<std::pair<std::string, std::string>> parse_form(const std::string &form) {
    std::vector<std::pair<std::string, std::string>> fields;
    for (std::string &field : min_lex_split_str_by_sep(form, '&')) {
        if (field.empty())
            continue;
        // Done before decoding, so that a plus sign sent as "%2B" survives.
        std::ranges::replace(field, '+', ' ');
        // A field without "=" becomes a name with an empty value; "a=b=c" gives "a" and "b=c".
        // Repeated names are all kept, in their order.
        std::size_t equals = std::min(field.find('='), field.size());
        fields.emplace_back(
            percent_decode(std::string_view(field).substr(0, equals)),
            percent_decode(std::string_view(field).substr(std::min(equals + 1, field.size()))));
    }
    return fields;
}

const char *http_library_version() {
    return MHD_get_version();
}

} // namespace srv
