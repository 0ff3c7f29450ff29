#include "gui/scanners/scanner_action.h"

#include "base/core/format.h"
#include "base/text/lingo.h"

using namespace std::chrono_literals;

namespace ktl {

scanner_action::scanner_action(kind_t kind, ktl_scanner_cfg_t scanner, std::string firmware)
    : kind_(kind),
      scanner_(std::move(scanner)),
      firmware_(std::move(firmware)),
      skv_(scanner_session(scanner_.host, scanner_.proxy)),
      result_(std::async(std::launch::async, [this] { return run(); })) {}

scanner_action::~scanner_action() {
    while (!result()) { // a request that was just beginning may have missed the stop
        stop();
        result_.wait_for(100ms);
    }
}

void scanner_action::stop() {
    stop_.set();
    skv_set_stop(skv_.get(), 1);
}

const scanner_action::result_t *scanner_action::result() const {
    return result_.wait_for(0ms) == std::future_status::ready ? &result_.get() : nullptr;
}

std::string scanner_action::progress() const {
    constexpr lingo_text texts[] = {
        lingo_text("device-finder", "Refresh"), lingo_text("device-finder", "Wait for wakeup"),
        lingo_text("device-finder", "Shutdown"), lingo_text("device-finder", "Reboot"),
        lingo_text("device-finder", "Upload firmware")};
    long long sent = skv_->send_count;
    const char *text = texts[kind_].str();
    return kind_ == UPDATE && sent ? format("%s %lld", text, sent) : text;
}

scanner_action::result_t scanner_action::run() {
    switch (kind_) {
    case REFRESH:
        return {"", describe_scanner(*skv_)};
    case WAKE_UP:
        return {wake_up() ? lingo_get_string("device-finder", "Wakeup success")
                          : lingo_get_string("device-finder", "Wakeup timeout, try again")};
    case SHUT_DOWN:
        return {command(skv_shutdown) ? "" : lingo_get_string("device-finder", "Shutdown failed")};
    case REBOOT:
        return {command(skv_reboot) ? lingo_get_string("device-finder", "Reboot")
                                    : lingo_get_string("device-finder", "Reboot failed")};
    default:
        return {update() ? lingo_get_string("device-finder", "Upload firmware success")
                         : lingo_get_string("device-finder", "Upload firmware failed")};
    }
}

bool scanner_action::wake_up() {
    for (const std::string &mac : {scanner_.mac, scanner_.mac2})
        if (!mac.empty())
            wake_scanner(scanner_.host, mac);
    for (int query = 0; query < 120; query++) {
        if (skv_info(skv_.get()) == 0)
            return true;
        if (stop_.wait_for(1s))
            break;
    }
    return false;
}

// A scanner that goes down may never answer, so only its refusal counts as a failure.
bool scanner_action::command(int (*request)(tvk_skv_t *)) {
    skv_open(skv_.get());
    if (!skv_->open)
        return false;
    bool is_refused = stop_.is_set() || (request(skv_.get()) != 0 && skv_->err_typ == SKV_TYP_ERROR);
    skv_close(skv_.get());
    return !is_refused;
}

bool scanner_action::update() {
    auto upload = [this](const std::string &host) {
        skv_set_host(skv_.get(), host);
        if (!stop_.is_set())
            skv_chopt(skv_.get(), "none+update+reboot");
        return !stop_.is_set() && skv_firmware_upload(skv_.get(), firmware_) == 0;
    };
    bool second_has_it = scanner_.ip2.empty() || upload(scanner_.ip2);
    return upload(scanner_.host) && second_has_it;
}

} // namespace ktl
