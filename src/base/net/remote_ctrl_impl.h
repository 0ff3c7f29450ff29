// What an endpoint is made of, for its own two source files.
#pragma once

#include "base/net/remote_ctrl.h"
#include "base/net/tvk_inet.h"

#include <mutex>
#include <thread>
#include <vector>

class remote_ctrl_t {
public:
    remote_ctrl_t(cstr host, int port, bool server) : server(server), port(port), inet(host, port) {}
    ~remote_ctrl_t() {
        remote_ctrl_stop(*this);
        if (thread.joinable())
            thread.join();
    }

    const bool server;
    std::atomic<int> port;
    std::atomic<int> bound_port{0};
    std::atomic<bool> verbose{false};

    // Installed before the start.
    void *stop_obj = nullptr;
    remote_ctrl_set_func stop_func;
    std::function<void(int, cstr)> error_func;
    std::function<void()> enter, leave;
    remote_ctrl_set_dispatch set;
    remote_ctrl_get_dispatch get;
    std::function<bool(const std::string &)> allowed;

    std::mutex obj_mutex; // never held during a call
    std::vector<std::shared_ptr<remote_ctrl_entry_t>> obj_list;

    std::mutex control_mutex; // lets a stop meet either the whole start or none of it
    ktl::busy_flag running;
    std::thread thread;

    tvk_inet_t inet; // received from by the thread alone
    std::mutex send_mutex;
    bool connected = false; // others may send; changes under the mutex
};

namespace ktl {

// Holds the program's lock, if it has one, while its functions are called.
class remote_call {
public:
    explicit remote_call(remote_ctrl_t &rc);
    ~remote_call();
    remote_call(const remote_call &) = delete;

private:
    remote_ctrl_t &rc_;
};

void remote_report_error(remote_ctrl_t &rc, int code, cstr text);

// An error as a statement; the keyword is "error" for the peer's program, else "ERROR".
std::string remote_error_text(const char *keyword, cstr text, int code);

// Reads the statements of a connection and acts on them until it ends or the endpoint stops.
void remote_read_statements(remote_ctrl_t &rc);

} // namespace ktl
