// The thread behind the connection dialog: one attempt to reach a scanner, or to wake it.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/session/skv.h"

#include <thread>

class connect_thread_t {
public:
    enum job_t { CONNECT = 1, WAKE_UP = 2 }; // the second goes on until the scanner answers or it is stopped
    enum status_t { FAILED = 1, RUNNING = 2, CONNECTED = 3, INVALID_MAC = 4 };

    // Starts it.
    connect_thread_t(job_t job, cstr host, cstr proxy, cstr mac);
    // Stops it and waits for its end, which takes no more than a moment.
    ~connect_thread_t();

    status_t status() const { return status_; }
    // Once it has ended: the result of the last query, 0 when there was none, and the session with its reply.
    int error() const { return error_; }
    const tvk_skv_t &session() const { return *skv_; }

private:
    status_t connect();
    status_t wake_up(const std::string &mac);
    void log(int step, status_t status) const;

    std::shared_ptr<tvk_skv_t> skv_;
    int error_ = 0;
    std::atomic<status_t> status_ = RUNNING;
    std::jthread thread_;
};
