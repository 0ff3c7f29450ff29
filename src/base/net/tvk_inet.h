// One IPv4 connection, client or server side, with buffers, time limits and a stop flag.
//
// One thread connects, sends and receives. Any other thread may raise the stop flag or call tvk_inet_stop,
// which ends every wait at once; the descriptor is closed by its own thread. One other thread may send while
// the first receives.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"
#include "base/core/flags.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

// Kept in `err`.
enum : int {
    INET_OK = 0,
    INET_STOPPED = 1,
    INET_LISTEN_FAILED = 1, // shares its number with a stop
    INET_NO_SOCKET = 2,
    INET_CONNECT_FAILED = 3,
    INET_CONNECT_TIMEOUT = 4,
    INET_UNKNOWN_HOST = 5,
    INET_RECEIVE_FAILED = 6,
    INET_RECEIVE_TIMEOUT = 7,
    INET_SEND_FAILED = 8,
    INET_SEND_TIMEOUT = 9,
    INET_SELECT_FAILED = 10,
    INET_NO_HOST = 12,
    INET_CLOSED = 14 // by the peer: the normal end of a body
};

class tvk_inet_t {
public:
    tvk_inet_t(cstr host, int port);
    ~tvk_inet_t(); // closes
    tvk_inet_t(const tvk_inet_t &) = delete;

    std::string host;
    int port;
    int err = 0;
    // Raised by others to end this connection's waits; may be shared with other connections and loops. Never
    // null.
    std::shared_ptr<ktl::stop_flag> stop;
    bool verbose = false; // every byte goes to the process log
    // Off: a receive lasts as long as the peer needs, with keep-alive against one that died. On: rec_timeout
    // holds, also for a peer that closed.
    bool nonblock = false;
    // rec_timeout holds without nonblock; a closed peer is still told at once.
    bool rec_limited = false;
    int rec_timeout = 2000; // milliseconds
    int snd_timeout = 2000; // without any progress
    int con_timeout = 0;    // 0: as long as the system tries. An accept waits ten times as long, or 40 s
    // No wait lasts longer than until then. Other threads may bring it forward.
    std::atomic<std::chrono::steady_clock::time_point> deadline =
        std::chrono::steady_clock::time_point::max();
    bool connected = false;
    std::string local_name;
    std::string local_ip; // dotted address of this side of the connection
    std::string peer_ip;
    int listen_port = 0;      // the one bound
    std::int64_t incnt = 0;   // bytes received since the connect
    std::int64_t r_incnt = 0; // since tvk_inet_reset_incnt
    std::int64_t outcnt = 0;

    struct state; // descriptors and buffers
    std::unique_ptr<state> s;
};

// The process's login name, host name and that host's address, found once.
int tvk_inet_init();
const std::string &tvk_inet_get_login_name();
const std::string &tvk_inet_get_local_name();
const std::string &tvk_inet_get_local_ip(); // the first call may wait for a name server
// Of this machine's addresses, the one under which `peer` ("host" or "host:port") reaches it; the one above
// is often 127.0.0.1. Nothing is sent to the peer. None when it is unknown or there is no way to it.
std::optional<std::string> tvk_inet_get_local_ip_for(cstr peer);
// The dotted address of a host; none when it is unknown, or `stop` is raised while a name server is asked.
std::optional<std::string> tvk_inet_get_ip(cstr host, const ktl::stop_flag &stop);

// Each gives INET_OK or the code it leaves in `err`.
int tvk_inet_connect(tvk_inet_t &inet);
int tvk_inet_listen(tvk_inet_t &inet, int port); // port 0 lets the system choose
// Waits for a caller; with `wait` without time limit. The listening socket stays open, unless no caller came.
int tvk_inet_accept(tvk_inet_t &inet, bool wait);
int tvk_inet_close(tvk_inet_t &inet);
// Ends the accepted or connected socket only; a server goes on listening.
int tvk_inet_close_data(tvk_inet_t &inet);
// From any thread: raises the stop flag and shuts the connection down.
int tvk_inet_stop(tvk_inet_t &inet);

// Receiving. Below 1 means failure, with the reason in `err`: 0 when stopped, else -1.
int tvk_inet_rec_byte(tvk_inet_t &inet, char &byte);            // 1 or the failure
std::optional<std::string> tvk_inet_rec_line(tvk_inet_t &inet); // ended by CR, LF, CR LF or 2047 characters
// Waits for all `size` bytes. Fewer when receiving fails on the way; the failure when none came.
int tvk_inet_rec_buf(tvk_inet_t &inet, char *buf, int size);
// Everything that is waiting, or arrives next; valid until the next receive. The count or the failure.
int tvk_inet_rec(tvk_inet_t &inet, std::string_view &data);
// Counts from the bytes not handed out yet.
std::int64_t tvk_inet_reset_incnt(tvk_inet_t &inet);

// Sending. A closed peer is a failure, never a signal.
std::int64_t tvk_inet_snd(tvk_inet_t &inet, std::string_view data); // the bytes sent, or -1
int tvk_inet_snd_buf(tvk_inet_t &inet, std::string_view data);      // collects; INET_OK or the code in `err`
int tvk_inet_snd_flush(tvk_inet_t &inet);
void tvk_inet_snd_clear(tvk_inet_t &inet);
