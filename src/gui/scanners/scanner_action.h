// What the device finder does to a scanner, each on a thread of its own. Free of widgets.
#pragma once

#include "common/ktl_scanner_cfg.h"
#include "gui/scanners/scanner_device.h"

#include <future>

namespace ktl {

class scanner_action {
public:
    enum kind_t { REFRESH, WAKE_UP, SHUT_DOWN, REBOOT, UPDATE };

    struct result_t {
        std::string status;                    // for the scanner's row
        std::optional<scanner_items> reported; // by a scanner that answered a refresh
    };

    // Starts it. `firmware` is the file of an update.
    scanner_action(kind_t kind, ktl_scanner_cfg_t scanner, std::string firmware = "");
    // Stops it and waits for its end, which takes no more than a moment.
    ~scanner_action();

    void stop();
    kind_t kind() const { return kind_; }
    const std::string &host() const { return scanner_.host; }
    // For the scanner's row, while it runs.
    std::string progress() const;
    // Null while it runs.
    const result_t *result() const;

private:
    result_t run();
    bool wake_up();
    bool command(int (*request)(tvk_skv_t *));
    bool update();

    const kind_t kind_;
    const ktl_scanner_cfg_t scanner_;
    const std::string firmware_;
    const std::shared_ptr<tvk_skv_t> skv_;
    stop_flag stop_; // the session's own is taken back by some requests
    std::shared_future<result_t> result_;
};

} // namespace ktl
