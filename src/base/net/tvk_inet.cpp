/*
 * Carries one IPv4 TCP connection at a time for each tvk_inet_t, as a client that connects or as a
 * server that listens and accepts. Connecting and accepting first clear what an earlier connection
 * left, then put the new descriptor into the shared state, where tvk_inet_stop can reach it under
 * the mutex. The receive calls consume a view of one input buffer and fill it again once it is
 * empty; the send calls all end in one loop that copes with partial writes. Socket waits are cut
 * into short polls, so that a raised stop flag or a deadline brought forward takes effect while a
 * thread is waiting. Failures leave their code in `err`, and a stop takes precedence over the
 * errors that it causes itself.
 */
#include "base/net/tvk_inet.h"

#include "base/core/host.h"
#include "base/core/log.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <functional>
#include <future>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <utility>

using std::chrono::milliseconds;
using clock_type = std::chrono::steady_clock;

namespace {

// The most that one recv can take. The buffer is filled again only when nothing in it is left to
// hand out, so it never has to hold the remains of two receives.
constexpr std::size_t IN_SIZE = 64 * 1024;
// Sends collected by tvk_inet_snd_buf go out before their sum would pass this.
constexpr std::size_t OUT_SIZE = 8192;
constexpr std::size_t LINE_SIZE = 2047;
constexpr milliseconds SLICE{50}; // how late a raised stop flag is seen
// Leaves inet.deadline as the one limit, because wait_for takes the earlier of the two.
constexpr auto NO_LIMIT = clock_type::time_point::max();

// Counted over all connections of the process, and for data sockets only; listening sockets are in
// neither number.
std::atomic<int> sockets_opened;
std::atomic<int> sockets_closed;

} // namespace

struct tvk_inet_t::state {
    // Only the owner replaces the descriptors, and only under the mutex: a stopper never meets a foreign one.
    std::mutex mutex;
    ktl::unique_fd sock;
    ktl::unique_fd listener;

    // Allocated without being zeroed: only the part that recv has filled is ever read, through
    // `in`.
    std::unique_ptr<char[]> buffer = std::make_unique_for_overwrite<char[]>(IN_SIZE);
    // Points into `buffer`, so the next refill overwrites what an earlier view showed.
    std::string_view in;      // received, not handed out yet
    bool cr_was_last = false; // a line feed that arrives first belongs to the line before
    // Set when a line reached LINE_SIZE before its end was seen; the next tvk_inet_rec_line needs
    // it to tell a leftover line end from an empty line.
    bool line_was_cut = false;
    // Collected by tvk_inet_snd_buf and not sent yet; at most OUT_SIZE bytes.
    std::string out;
};

namespace {

// Two threads may fail at once, one sending and one receiving.
int fail(tvk_inet_t &inet, int code) {
    // The field itself is a plain int, so the store goes through an atomic_ref to keep two
    // simultaneous failures from being a data race. The later store wins. Relaxed order is enough,
    // as no other data is published with the code.
    std::atomic_ref(inet.err).store(code, std::memory_order_relaxed);
    return code;
}

// --- Names ------------------------------------------------------------------------------------------------

struct lookup_result {
    int error = 0; // of getaddrinfo
    in_addr address{};
};

// Blocks for as long as the resolver takes. The other overload runs this one on its own thread to
// stay interruptible.
lookup_result look_up(const std::string &host) {
    lookup_result result;
    addrinfo hints{};
    // Restricting the answer to IPv4 is what makes the cast to sockaddr_in below valid.
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo *list = nullptr;
    result.error = ::getaddrinfo(host.c_str(), nullptr, &hints, &list);
    if (result.error == 0) {
        // Success means at least one entry. The first one is taken; further addresses of the host
        // are not tried.
        result.address = reinterpret_cast<sockaddr_in *>(list->ai_addr)->sin_addr;
        ::freeaddrinfo(list);
    }
    return result;
}

// The resolver cannot be interrupted, so it works on a thread that is left behind when nobody waits any more.
lookup_result look_up(const std::string &host, const std::function<bool()> &is_over) {
    // An address already in dotted form needs no name server, so it is answered here without
    // starting a thread.
    lookup_result dotted;
    if (::inet_pton(AF_INET, host.c_str(), &dotted.address) == 1)
        return dotted;
    // The task holds its own copy of the host, since the thread may outlive this call and the
    // caller's string. A future from a packaged_task does not block when destroyed, unlike one
    // from std::async, so giving up below really returns at once.
    std::packaged_task<lookup_result()> task([host] { return look_up(host); });
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    // Asks is_over after each 50 ms without an answer. Giving up yields a nonzero error, which
    // callers handle like any failed lookup.
    while (answer.wait_for(SLICE) != std::future_status::ready)
        if (is_over())
            return {EAI_INTR, {}};
    return answer.get();
}

// inet_ntop can fail only for an unknown family or too little room, and neither applies here, so
// the result is not null.
std::string to_dotted(in_addr address) {
    char text[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &address, text, sizeof text);
}

struct process_names {
    std::string login_name;
    std::string local_name;
};

// Written inside the call_once of find_names and only read afterwards. That is why the getters
// call find_names first and can then hand out references without a lock.
process_names found_names;

// True for the call that found them.
bool find_names() {
    // Threads that arrive while the names are being looked up wait here until they are complete.
    // `first` belongs to the call, so it turns true just for the one that ran the lambda.
    static std::once_flag once;
    bool first = false;
    std::call_once(once, [&first] {
        first = true;
        LogPrint(1, "tvk_inet_init: entry\n");

        found_names.login_name = ktl::user_name();
        if (found_names.login_name.empty())
            found_names.login_name = "unknow_login_name";
        found_names.local_name = ktl::host_name();
        LogPrint(1, "tvk_inet_init: local_name >%s<\n",
                 found_names.local_name.empty() ? "NULL" : found_names.local_name.c_str());
        LogPrint(1, "tvk_inet_init: hostname ->%s<-\n", found_names.local_name.c_str());
    });
    return first;
}

// --- Sockets ----------------------------------------------------------------------------------------------

sockaddr *generic(sockaddr_in &address) {
    return reinterpret_cast<sockaddr *>(&address);
}

sockaddr_in local_address(int sock) {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    if (::getsockname(sock, generic(address), &length) != 0)
        LogPrint(1, "tvk_inet_get_socket_addr: ERROR getsockname errno %d >%s<\n", errno,
                 std::strerror(errno));
    else
        LogPrint(1, "tvk_inet_get_socket_addr: ip 0x%08x %s\n", address.sin_addr.s_addr,
                 to_dotted(address.sin_addr).c_str());
    return address;
}

// For a connection that stands: they would also cut the time that the system gives to a connect.
void set_options(int sock) {
    // Results are not looked at: an option that the system refuses keeps its default and the
    // connection goes on. The 30 seconds for an idle peer come from 10 s of silence plus 4 probes
    // 5 s apart, 10 + 4 * 5; the last option sets the same 30000 ms for data that is not
    // acknowledged.
    const auto set = [sock](int level, int option, int value) {
        ::setsockopt(sock, level, option, &value, sizeof value);
    };
    // Small sends leave at once.
    set(IPPROTO_TCP, TCP_NODELAY, 1);
    // A peer that lost its power is noticed after 30 seconds, even when it still owes an acknowledgement.
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 10);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 5);
    set(IPPROTO_TCP, TCP_KEEPCNT, 4);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, 30000);
}

// Expects that start_anew has already closed an earlier data socket, so that each one counted as
// opened is also counted as closed. The lock keeps tvk_inet_stop from reading the descriptor while
// it changes.
void take_data_socket(tvk_inet_t &inet, ktl::unique_fd sock) {
    sockets_opened++;
    std::lock_guard lock(inet.s->mutex);
    inet.s->sock = std::move(sock);
}

// May be called repeatedly: a data socket is counted as closed only if there was one. Unread input
// and collected output stay as they are until start_anew.
void close_sockets(tvk_inet_t &inet, bool listener_too) {
    {
        std::lock_guard lock(inet.s->mutex);
        if (inet.s->sock)
            sockets_closed++;
        inet.s->sock.reset();
        if (listener_too)
            inet.s->listener.reset();
    }
    inet.connected = false;
    // Copied once, so that the three log lines agree even while other threads open and close
    // sockets: 5 opened and 3 closed give 2 open.
    const int opened = sockets_opened, closed = sockets_closed;
    LogPrint(1, "tvk_inet_debug: socket_new   = %d\n", opened);
    LogPrint(1, "tvk_inet_debug: socket_close = %d\n", closed);
    LogPrint(1, "tvk_inet_debug: socket_open  = %d\n", opened - closed);
}

// What is left from an earlier connection must not reach the next one.
void start_anew(tvk_inet_t &inet) {
    // Run at the start of a connect or an accept. The counters r_incnt and outcnt are left alone
    // and go on across connections, while incnt starts from zero.
    inet.err = INET_OK;
    inet.incnt = 0;
    inet.s->in = {};
    inet.s->cr_was_last = false;
    inet.s->line_was_cut = false;
    inet.s->out.clear();
    if (inet.s->sock) {
        LogPrint(1, "tvk_inet_debug: Info socket exist -> close\n");
        // The listening socket is kept, because tvk_inet_accept comes through here and needs it
        // right afterwards.
        close_sockets(inet, false);
    }
}

clock_type::time_point time_limit(int ms) {
    return clock_type::now() + milliseconds(ms);
}

enum class waited { ready, stopped, timeout, failed };

// Waits until fd is ready, in polls of at most SLICE. With 120 ms left the polls last 50, 50 and
// 20 ms. Flag and deadline are read again in each round, so changes made by another thread count
// even if nothing happens on the descriptor.
waited wait_for(const tvk_inet_t &inet, int fd, short events, clock_type::time_point limit) {
    for (;;) {
        if (inet.stop->is_set())
            return waited::stopped;
        // Rounded up, so that a timeout is not reported early: with 0.4 ms left the poll still
        // gets 1 ms.
        const auto left =
            std::chrono::ceil<milliseconds>(std::min(limit, inet.deadline.load()) - clock_type::now());
        // poll ignores a negative descriptor, so with fd -1 this merely passes the time until a
        // stop or the limit.
        pollfd item{fd, events, 0};
        // A limit that has already passed is clamped to 0, which still gives one look at the
        // descriptor. If it is ready, that wins over the timeout.
        const int count =
            ::poll(&item, 1, static_cast<int>(std::clamp(left, milliseconds(0), SLICE).count()));
        // Also true for an error or a hang-up on the descriptor. The caller's next recv, send or
        // getsockopt finds out which it is.
        if (count > 0)
            return waited::ready;
        // A signal that interrupts the poll is no failure; the time is checked and the wait goes
        // on.
        if (count < 0 && errno != EINTR)
            return waited::failed;
        if (left <= milliseconds(0))
            return waited::timeout;
    }
}

// Control characters become a letter escape or a backslash with two hex digits, such as \1b for
// byte 27. A backslash in the data and bytes from 128 up pass unchanged, so the text cannot be
// turned back into the exact data.
void log_data(const char *prefix, std::string_view data) {
    std::FILE *log = LogGetFd();
    if (!log)
        return;
    std::string text = prefix;
    text.reserve(data.size() + data.size() / 4 + 32);
    int column = 0;
    for (const char c : data) {
        static constexpr char hex[] = "0123456789abcdef";
        const auto byte = static_cast<unsigned char>(c);
        if (c == '\r')
            text += "\\r";
        else if (c == '\n')
            text += "\\n";
        else if (c == '\t')
            text += "\\t";
        else if (c == '\a')
            text += "\\a";
        else if (byte < 32)
            text.append({'\\', hex[byte >> 4], hex[byte & 15]});
        else
            text += c;
        // The column counts bytes of data, not the characters printed for them. The break comes
        // after byte 61 and then after every 62 more, at 123 and 185, because the counter returns
        // to 0 one byte after each break.
        if (++column == 61)
            text += "<-\n        ->";
        column %= 62;
    }
    text += "<-ENDDAT\n";
    // Written in one call, so that output of other threads does not land in the middle of the
    // block.
    std::fwrite(text.data(), 1, text.size(), log);
    std::fflush(log);
}

// --- Transfer ---------------------------------------------------------------------------------------------

// Fills the empty input buffer with what has arrived, or arrives next. The count; 0 when stopped; -1.
int refill(tvk_inet_t &inet) {
    auto &s = *inet.s;
    // Fixed once for the whole call: a round that yields only a dropped line feed does not extend
    // the time. Without either option, inet.deadline still applies.
    const auto limit = inet.nonblock || inet.rec_limited ? time_limit(inet.rec_timeout) : NO_LIMIT;
    while (!inet.stop->is_set()) {
        // Tried before any wait, so data that is already there costs no poll. MSG_DONTWAIT is
        // needed because accepted sockets are in blocking mode, unlike those made for a connect.
        const ssize_t count = ::recv(s.sock.get(), s.buffer.get(), IN_SIZE, MSG_DONTWAIT);
        if (count > 0) {
            s.in = {s.buffer.get(), static_cast<std::size_t>(count)};
            // Counts every byte from the socket, even a line feed dropped below; r_incnt counts
            // only what can be handed out. After a CR at the end of one receive, a next one of
            // "\nab" adds 3 here and 2 there.
            inet.incnt += count;
            if (inet.verbose)
                log_data("RECEIVE ->", s.in);
            // The exchange stands first so that the flag is cleared by whatever arrives: only the
            // very next byte after the CR can belong to it.
            if (std::exchange(s.cr_was_last, false) && s.in.front() == '\n')
                s.in.remove_prefix(1);
            inet.r_incnt += s.in.size();
            // The line feed was all that came. Returning its count of 0 would look like a stop, so
            // receiving goes on.
            if (s.in.empty())
                continue;
            return static_cast<int>(s.in.size());
        }
        // tvk_inet_stop shuts the socket down, which makes recv return 0 as if the peer had
        // closed. Asking the flag first reports that as a stop.
        if (inet.stop->is_set())
            break;
        if (count == 0 && !inet.nonblock) {
            LogPrint(1, "tvk_rec: error !nonblock err=%d intop=%d\n", 0, 0);
            fail(inet, INET_CLOSED);
            return -1;
        }
        // Stays in force for any errno other than the two that merely mean "try again".
        auto result = waited::failed;
        if (count == 0) // always ready to read, but only the end of the time can come
            result = wait_for(inet, -1, 0, limit);
        else if (errno == EAGAIN || errno == EINTR)
            result = wait_for(inet, s.sock.get(), POLLIN, limit);
        // errno is that of recv, or of poll if the wait itself failed.
        if (result == waited::failed) {
            LogPrint(1, "tvk_rec: error read err=%d timeout=%d\n", errno, inet.rec_timeout);
            fail(inet, INET_RECEIVE_FAILED);
            return -1;
        }
        if (result == waited::timeout) {
            LogPrint(1, "tvk_rec: error timeout (default=%d)\n", inet.rec_timeout);
            fail(inet, INET_RECEIVE_TIMEOUT);
            return -1;
        }
    }
    LogPrint(1, "tvk_rec: error interupt\n");
    fail(inet, INET_STOPPED);
    return 0;
}

// Sends everything or returns a code. After a failure part of the data may already be with the
// system; outcnt tells how much was accepted.
int send_all(tvk_inet_t &inet, std::string_view data) {
    if (inet.verbose)
        log_data("SEND    ->", data);
    while (!data.empty()) {
        // MSG_NOSIGNAL turns a write to a closed connection into an error instead of a SIGPIPE,
        // which would by default end the process.
        const ssize_t count =
            ::send(inet.s->sock.get(), data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count > 0) {
            inet.outcnt += count;
            data.remove_prefix(count);
            continue;
        }
        auto result = waited::failed;
        // Each wait gets a new limit. With snd_timeout at 2000, a peer that takes a little every
        // 1.5 s does not time out, however long the whole transfer lasts, unless inet.deadline
        // passes.
        if (errno == EAGAIN || errno == EINTR)
            result = wait_for(inet, inet.s->sock.get(), POLLOUT, time_limit(inet.snd_timeout));
        // Must come before the check for failure: after the shutdown by tvk_inet_stop, send fails
        // with an ordinary error, and only the flag shows that it was a stop.
        if (result == waited::stopped || inet.stop->is_set()) {
            LogPrint(1, "_tvk_inet_snd: error interupted\n");
            return fail(inet, INET_STOPPED);
        }
        if (result == waited::timeout) {
            LogPrint(1, "_tvk_inet_snd: error timeout (default=%d)\n", inet.snd_timeout);
            return fail(inet, INET_SEND_TIMEOUT);
        }
        if (result == waited::failed) {
            LogPrint(1, "_tvk_inet_snd: error inet_write\n");
            return fail(inet, INET_SEND_FAILED);
        }
    }
    return INET_OK;
}

// --- Connecting -------------------------------------------------------------------------------------------

// The peer's address and a socket for it; a code of `err`.
int prepare_socket(tvk_inet_t &inet, sockaddr_in &peer) {
    if (inet.host.empty()) {
        LogPrint(1, "get_scocket_ipv4: ERROR no hostname\n");
        return INET_NO_HOST;
    }
    LogPrint(1, "get_scocket_ipv4: host >%s<\n", inet.host.c_str());
    // con_timeout does not cover the lookup; it ends early just for the stop flag or the deadline.
    // A deadline that passes here is reported as INET_UNKNOWN_HOST, while a stop is put right by
    // tvk_inet_connect.
    const auto [error, address] = look_up(
        inet.host, [&inet] { return inet.stop->is_set() || clock_type::now() >= inet.deadline.load(); });
    if (error != 0) {
        LogPrint(1, "get_scocket_ipv4: ERROR gethostbyname errno=%d\n", error);
        LogPrint(1, "%s\n", inet.host.c_str());
        LogPrint(1, "get_scocket_ipv4: ERROR unknown host\n");
        return INET_UNKNOWN_HOST;
    }
    // Nonblocking, so that connect returns at once and the waiting is done in wait_for, where it
    // can be stopped.
    ktl::unique_fd sock(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!sock) {
        LogPrint(1, "get_scocket_ipv4: ERROR can't get socket errno=%d\n", errno);
        return INET_NO_SOCKET;
    }
    LogPrint(1, "get_scocket_ipv4: exit socket=%d\n", sock.get());
    peer.sin_family = AF_INET;
    peer.sin_port = htons(static_cast<std::uint16_t>(inet.port));
    peer.sin_addr = address;
    // Handed over before the connect begins, so that tvk_inet_stop can already shut it down during
    // the attempt.
    take_data_socket(inet, std::move(sock));
    return INET_OK;
}

// Leaves the socket open when it fails; tvk_inet_connect closes it.
int connect_socket(tvk_inet_t &inet, sockaddr_in &peer) {
    const int sock = inet.s->sock.get();
    LogPrint(1, "tvk_inet_connect: try connect\n");
    LogPrint(1, "tvk_inet_connect: Host >%s:%d<\n", inet.host.c_str(), inet.port);
    int error = ::connect(sock, generic(peer), sizeof peer) == 0 ? 0 : errno;
    // The attempt has not failed but is under way, and its outcome is collected below.
    if (error == EINPROGRESS || error == EAGAIN || error == EINTR) {
        LogPrint(1, "tvk_inet_connect: EAGAIN try select\n");
        // With con_timeout 0 the system's own limit ends the attempt, which then shows up as an
        // error of the socket.
        switch (wait_for(inet, sock, POLLOUT, inet.con_timeout ? time_limit(inet.con_timeout) : NO_LIMIT)) {
        case waited::stopped:
            LogPrint(1, "tvk_inet_connect: req stopped\n");
            return INET_STOPPED;
        case waited::timeout:
            LogPrint(1, "tvk_inet_connect: select timeout -> exit\n");
            return INET_CONNECT_TIMEOUT;
        case waited::failed:
            LogPrint(1, "tvk_inet_connect: select error errno %d:%d -> exit\n", errno, inet.con_timeout);
            return INET_CONNECT_FAILED;
        case waited::ready:
            // Being writable only says that the attempt is over. SO_ERROR replaces `error` with
            // the outcome, 0 for success, so the check below serves immediate and delayed results
            // alike.
            socklen_t length = sizeof error;
            ::getsockopt(sock, SOL_SOCKET, SO_ERROR, &error, &length);
        }
    }
    if (error != 0) {
        LogPrint(1, "tvk_inet_connect: connect err %d %s\n", error, std::strerror(error));
        LogPrint(1, "tvk_inet_connect: error connect err=%d timeout=%d retry=%d -> exit \n", error,
                 inet.con_timeout, 0);
        return INET_CONNECT_FAILED;
    }
    return INET_OK;
}

} // namespace

// --- The process ------------------------------------------------------------------------------------------

int tvk_inet_init() {
    if (!find_names())
        LogPrint(1, "tvk_inet_init: tvk_inet_init_ok ready \n");
    return 0;
}

const std::string &tvk_inet_get_login_name() {
    find_names();
    return found_names.login_name;
}

const std::string &tvk_inet_get_local_name() {
    find_names();
    return found_names.local_name;
}

// The first call uses the lookup that cannot be interrupted, and other threads calling meanwhile
// wait for it. The result is kept for the life of the process, also the empty string after a
// failed lookup.
const std::string &tvk_inet_get_local_ip() {
    static const std::string ip = [] {
        auto [error, address] = look_up(tvk_inet_get_local_name());
        return error == 0 ? to_dotted(address) : "";
    }();
    return ip;
}

// The flag is the only thing that ends the wait early; there is no time limit of its own.
std::optional<std::string> tvk_inet_get_ip(cstr host, const ktl::stop_flag &stop) {
    const auto [error, address] = look_up(host.str(), [&stop] { return stop.is_set(); });
    return error == 0 ? std::optional(to_dotted(address)) : std::nullopt;
}

std::optional<std::string> tvk_inet_get_local_ip_for(cstr peer) {
    // Cuts off a port: "host:8080" becomes "host". Without a colon, find gives npos and the whole
    // text is kept.
    const auto [error, address] = look_up(std::string(peer.view().substr(0, peer.view().find(':'))));
    // Connecting a datagram socket only chooses the route, so any port will do.
    sockaddr_in target{.sin_family = AF_INET, .sin_port = htons(80), .sin_addr = address};
    const ktl::unique_fd sock(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // The lookup error is tested first, so no connect is tried with an address that was not found.
    // A socket that could not be made needs no check of its own, as connect then fails.
    if (error != 0 || ::connect(sock.get(), generic(target), sizeof target) != 0)
        return std::nullopt;
    // The connect has bound the socket to the source address of the chosen route, and that is what
    // is read back.
    return to_dotted(local_address(sock.get()).sin_addr);
}

// --- One connection ---------------------------------------------------------------------------------------

tvk_inet_t::tvk_inet_t(cstr host, int port)
    : host(host.c_str()), port(port), stop(std::make_shared<ktl::stop_flag>()), s(std::make_unique<state>()) {
    find_names();
    LogPrint(1, "tvk_inet_new: %p\n", static_cast<void *>(this));
}

tvk_inet_t::~tvk_inet_t() {
    // A listener without a data socket must be closed as well, as on a server between two callers.
    if (s->sock || s->listener)
        tvk_inet_close(*this);
    LogPrint(1, "tvk_inet_free: %p\n", static_cast<void *>(this));
}

int tvk_inet_connect(tvk_inet_t &inet) {
    LogPrint(1, "tvk_inet_connect: entry\n");
    // A flag still up from an earlier stop refuses the connect at once. Nothing in the functions
    // here lowers it.
    if (inet.stop->is_set()) {
        LogPrint(1, "tvk_inet_connect: interupted %p:%d\n", static_cast<void *>(&inet), 1);
        return fail(inet, INET_STOPPED);
    }
    start_anew(inet);

    sockaddr_in peer{};
    int code = prepare_socket(inet, peer);
    if (code != INET_OK) {
        LogPrint(1, "tvk_inet_connect: ERROR can't get socket\n");
        // An interrupted lookup comes back as an unknown host, so the flag decides which code is
        // reported.
        return fail(inet, inet.stop->is_set() ? INET_STOPPED : code);
    }
    code = connect_socket(inet, peer);
    if (code != INET_OK) {
        close_sockets(inet, true);
        return fail(inet, inet.stop->is_set() ? INET_STOPPED : code);
    }

    const int sock = inet.s->sock.get();
    set_options(sock);
    LogPrint(1, "tvk_inet_connect: connected socket %d \n", sock);
    inet.connected = true;
    inet.local_name = tvk_inet_get_local_name();
    inet.local_ip = to_dotted(local_address(sock).sin_addr);
    inet.peer_ip = to_dotted(peer.sin_addr);
    LogPrint(1, "tvk_inet_connect: local_ip   %s\n", inet.local_ip.c_str());
    return INET_OK;
}

int tvk_inet_listen(tvk_inet_t &inet, int port) {
    inet.err = INET_OK;
    if (inet.stop->is_set()) {
        LogPrint(1, "tvk_inet_listen: interupted %p:%d\n", static_cast<void *>(&inet), 1);
        return fail(inet, INET_STOPPED);
    }
    // Held locally until it really listens: each early return closes it and leaves an earlier
    // listener in place. It is nonblocking so that accept4 cannot hang when a caller disappears
    // after the poll.
    ktl::unique_fd listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!listener) {
        LogPrint(1, "tvk_inet_listen: data socket failed\n");
        return fail(inet, INET_NO_SOCKET);
    }
    // Lets a restarted server bind its port while old connections on it are still in TIME_WAIT.
    const int on = 1;
    ::setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    if (::bind(listener.get(), generic(address), sizeof address) != 0) {
        LogPrint(1, "tvk_inet_listen: bind failed\n");
        return fail(inet, INET_LISTEN_FAILED);
    }
    if (::listen(listener.get(), 1) != 0) {
        LogPrint(1, "tvk_inet_listen: listen failed\n");
        return fail(inet, INET_LISTEN_FAILED);
    }
    address = local_address(listener.get());
    inet.local_ip = to_dotted(address.sin_addr);
    inet.listen_port = ntohs(address.sin_port);
    // The second port number is in network byte order: on a little-endian machine 8080 is logged
    // as 8080:36895.
    LogPrint(1, "tvk_inet_listen: ip %s  port %d:%d socket %d\n", inet.local_ip.c_str(), port,
             address.sin_port, listener.get());
    std::lock_guard lock(inet.s->mutex);
    inet.s->listener = std::move(listener);
    return INET_OK;
}

int tvk_inet_accept(tvk_inet_t &inet, bool wait) {
    // Closes the socket of the previous caller, so one tvk_inet_t serves callers one after
    // another.
    start_anew(inet);
    LogPrint(1, "tvk_inet_accept: try accept %p\n", static_cast<void *>(&inet));
    const int listener = inet.s->listener.get();
    const int unit = inet.con_timeout ? inet.con_timeout : 4000;
    // con_timeout 500 gives 5 s, and 0 gives 4000 * 10 ms = 40 s. The limit is set before the
    // loop, so callers that vanish again do not prolong it.
    const auto limit = wait ? NO_LIMIT : clock_type::now() + unit * milliseconds(10);
    for (;;) {
        // Without a listening socket the call fails here instead of waiting for nobody.
        const auto result = listener < 0 ? waited::failed : wait_for(inet, listener, POLLIN, limit);
        if (result == waited::stopped)
            LogPrint(1, "tvk_inet_accept: req interupted(2) %p:%d\n", static_cast<void *>(&inet), 1);
        else if (result == waited::timeout)
            LogPrint(1, "tvk_inet_accept: select timeout -> exit\n");
        else if (result == waited::failed)
            LogPrint(1, "tvk_inet_accept: select error err %d -> exit\n", errno);
        if (result != waited::ready) {
            // The listener goes too, so after a stop, a timeout or a failed wait tvk_inet_listen
            // is needed again. A failing accept4 further down leaves it open.
            close_sockets(inet, true);
            return fail(inet, result == waited::stopped   ? INET_STOPPED
                              : result == waited::timeout ? INET_CONNECT_TIMEOUT
                                                          : INET_SELECT_FAILED);
        }

        LogPrint(1, "tvk_inet_accept: select ok\n");
        LogPrint(1, "tvk_inet_accept: wait for accept\n");
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        ktl::unique_fd sock(::accept4(listener, generic(peer), &length, SOCK_CLOEXEC));
        if (sock) {
            inet.local_ip = to_dotted(local_address(sock.get()).sin_addr);
            inet.peer_ip = to_dotted(peer.sin_addr);
            set_options(sock.get());
            take_data_socket(inet, std::move(sock));
            inet.connected = true;
            LogPrint(1, "tvk_inet_accept: accept ok\n");
            return INET_OK;
        }
        // The caller may have given up between the two calls.
        if (errno != EAGAIN && errno != ECONNABORTED && errno != EINTR) {
            LogPrint(1, "tvk_inet_accept: accept failed\n");
            return fail(inet, INET_LISTEN_FAILED);
        }
    }
}

int tvk_inet_close(tvk_inet_t &inet) {
    void *self = &inet;
    LogPrint(1, "tvk_inet_close: %p socket %d listen %d\n", self, inet.s->sock.get(), inet.s->listener.get());
    close_sockets(inet, true);
    LogPrint(1, "tvk_inet_close: %p exit\n", self);
    return INET_OK;
}

int tvk_inet_close_data(tvk_inet_t &inet) {
    close_sockets(inet, false);
    return INET_OK;
}

int tvk_inet_stop(tvk_inet_t &inet) {
    // Raised before the shutdown, because refill and send_all look at the flag when their call
    // fails. In the other order they could report a closed peer or a failed send.
    inet.stop->set();
    // Shutting down ends a running poll at once instead of at the end of its slice. The descriptor
    // stays allocated, so its number cannot pass to another file while the owner still uses it.
    std::lock_guard lock(inet.s->mutex);
    ::shutdown(inet.s->sock.get(), SHUT_RDWR);
    ::shutdown(inet.s->listener.get(), SHUT_RDWR);
    return INET_OK;
}

int tvk_inet_rec(tvk_inet_t &inet, std::string_view &data) {
    data = {};
    if (inet.s->in.empty()) {
        const int result = refill(inet);
        if (result <= 0) {
            LogPrint(1, "tvk_inet_rec: return %d\n", result);
            return result;
        }
    }
    // Hands over the view without copying and marks the buffer as used up, so the next receive of
    // any kind may overwrite these bytes.
    data = std::exchange(inet.s->in, {});
    return static_cast<int>(data.size());
}

// Takes from the same view as the other receive calls, so they can be mixed freely. On failure
// `byte` is left as it was.
int tvk_inet_rec_byte(tvk_inet_t &inet, char &byte) {
    if (inet.s->in.empty()) {
        const int result = refill(inet);
        if (result <= 0) {
            LogPrint(1, "tvk_inet_rec_byte: return %d\n", result);
            return result;
        }
    }
    byte = inet.s->in.front();
    inet.s->in.remove_prefix(1);
    return 1;
}

// Copies across as many refills as it takes. Asked for 10 with 4 waiting, it takes those 4 and
// then 6 of the next 20, and 14 stay for the next call. A size of 0 returns 0 without receiving or
// setting `err`, so that 0 is not a stop.
int tvk_inet_rec_buf(tvk_inet_t &inet, char *buf, int size) {
    int done = 0;
    while (done < size) {
        if (inet.s->in.empty())
            if (const int result = refill(inet); result <= 0)
                return done > 0 ? done : result;
        const std::size_t part = inet.s->in.copy(buf + done, size - done);
        inet.s->in.remove_prefix(part);
        done += static_cast<int>(part);
    }
    return done;
}

std::optional<std::string> tvk_inet_rec_line(tvk_inet_t &inet) {
    auto &s = *inet.s;
    std::string line;
    // The end of a line that was cut exactly there is no line of its own.
    bool rest_of_cut = std::exchange(s.line_was_cut, false);
    for (;;) {
        // Checked in each round, since refill's 0 leads back here through `continue`; it also
        // stops a caller that still has lines in the buffer.
        if (inet.stop->is_set()) {
            LogPrint(1, "tvk_inet_rec_line: interupted %p:%d\n", static_cast<void *>(&inet), 1);
            fail(inet, INET_STOPPED);
            return std::nullopt;
        }
        if (s.in.empty()) {
            const int result = refill(inet);
            if (result < 0) {
                LogPrint(1, "tvk_inet_rec_line: read error\n");
                return std::nullopt;
            }
            if (result == 0) {
                LogPrint(1, "tvk_inet_rec_line: stat==0 continue\n");
                continue;
            }
        }

        const std::size_t end = std::min(s.in.find_first_of("\r\n"), s.in.size());
        // At least 1 character of room is left here, because a line that reaches LINE_SIZE returns
        // just below.
        const std::size_t part = std::min(end, LINE_SIZE - line.size());
        line += s.in.substr(0, part);
        s.in.remove_prefix(part);
        // Returned without looking for its end. A line of 2050 characters arrives as 2047 and then
        // 3; one of exactly 2047 leaves just its line end behind.
        if (line.size() == LINE_SIZE) {
            s.line_was_cut = true;
            return line;
        }
        // No line end so far, so the part is kept and more is received.
        if (s.in.empty())
            continue;

        const bool cr = s.in.front() == '\r';
        s.in.remove_prefix(1);
        // Whether a line feed follows is not known yet, and waiting for it could block on a peer
        // that sent a lone CR. The line is returned now and refill drops the line feed if it comes
        // first.
        if (cr && s.in.empty())
            s.cr_was_last = true;
        else if (cr && s.in.front() == '\n')
            s.in.remove_prefix(1);
        // An empty line right after a cut is the leftover end and is skipped once; the loop then
        // reads the real next line. Any other empty line is returned as such.
        if (!line.empty() || !std::exchange(rest_of_cut, false))
            return line;
    }
}

std::int64_t tvk_inet_reset_incnt(tvk_inet_t &inet) {
    // refill has already counted the bytes that still wait in the buffer, so the new count has to
    // include them: with 300 unread bytes it starts at 300, not 0.
    return inet.r_incnt = static_cast<std::int64_t>(inet.s->in.size());
}

std::int64_t tvk_inet_snd(tvk_inet_t &inet, std::string_view data) {
    // What tvk_inet_snd_buf collected goes first, or the peer would get the data out of order.
    if (tvk_inet_snd_flush(inet) != INET_OK || send_all(inet, data) != INET_OK)
        return -1;
    return static_cast<std::int64_t>(data.size());
}

int tvk_inet_snd_buf(tvk_inet_t &inet, std::string_view data) {
    auto &out = inet.s->out;
    // With 8000 bytes waiting, 500 more would pass 8192: the 8000 are sent and the 500 start a new
    // collection. Data larger than OUT_SIZE by itself is sent directly, after the flush has kept
    // the order.
    if (out.size() + data.size() > OUT_SIZE) {
        if (const int code = tvk_inet_snd_flush(inet); code != INET_OK)
            return code;
        if (data.size() > OUT_SIZE)
            return send_all(inet, data);
    }
    // Nothing is sent yet, so a broken connection shows only at a later call that sends.
    out += data;
    return INET_OK;
}

int tvk_inet_snd_flush(tvk_inet_t &inet) {
    // Emptied before sending, so a failed flush does not keep its data. A part may already have
    // gone out, and a second flush would send it twice.
    const std::string pending = std::exchange(inet.s->out, {});
    return pending.empty() ? INET_OK : send_all(inet, pending);
}

void tvk_inet_snd_clear(tvk_inet_t &inet) {
    inet.s->out.clear();
}
