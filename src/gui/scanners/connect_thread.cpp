#include "gui/scanners/connect_thread.h"

#include "base/core/log.h"
#include "base/core/report.h"
#include "gui/scanners/scanner_device.h"

#include <system_error>

namespace {

constexpr std::chrono::milliseconds PAUSE(500);

} // namespace

connect_thread_t::connect_thread_t(job_t job, cstr host, cstr proxy, cstr mac)
    : skv_(ktl::scanner_session(host, proxy)) {
    try {
        thread_ = std::jthread([this, job, mac = mac.str()] {
            LogPrint(1, "skv_connect_thread(0) start\n");
            status_t status = job == CONNECT ? connect() : wake_up(mac);
            log(job, status);
            log(3, status);
            status_ = status;
        });
        LogPrint(1, "skv_connect_thread_start: create thread OK\n");
    } catch (const std::system_error &) {
        status_ = FAILED;
        ktl::report("skv_connect_thread_start: create thread FAILED\n");
    }
}

connect_thread_t::~connect_thread_t() {
    if (status_ == RUNNING)
        LogPrint(1, "tvk_skv_connect_cancel: wait for thread ends\n");
    skv_set_stop(skv_.get(), 1);
}

void connect_thread_t::log(int step, status_t status) const {
    LogPrint(1, "skv_connect_thread(%d) error=%d status=%d typ=%d\n", step, error_, status, skv_->err_typ);
}

connect_thread_t::status_t connect_thread_t::connect() {
    if ((error_ = skv_info(skv_.get())))
        return FAILED;
    skv_->reqStop->wait_for(PAUSE);
    return CONNECTED;
}

connect_thread_t::status_t connect_thread_t::wake_up(const std::string &mac) {
    if (mac.size() != 12) {
        LogPrint(1, "skv_connect_thread: mac len != 12\n");
        return INVALID_MAC;
    }
    if (mac.find_first_not_of("0123456789abcdefABCDEF") != mac.npos) {
        LogPrint(1, "skv_connect_thread: invalid char\n");
        LogPrint(1, "skv_connect_thread: status= %d\n", INVALID_MAC);
        return INVALID_MAC;
    }
    std::optional<std::string> host = skv_get_host(skv_.get());
    LogPrint(1, "skv_connect_thread wakeonlan(1) >%s<\n", mac.c_str());
    ktl::wake_scanner(host, mac);
    while (!skv_get_stop(skv_.get())) {
        LogPrint(1, "skv_connect_thread wakeonlan(2) trial %d >%s<\n", -1, mac.c_str());
        ktl::wake_scanner(host, mac);
        if ((error_ = skv_info(skv_.get())) == 0)
            return CONNECTED;
        skv_->reqStop->wait_for(PAUSE);
    }
    return FAILED;
}
