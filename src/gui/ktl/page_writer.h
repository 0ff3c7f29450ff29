// Brings scanned pages into the job while the scanner goes on with the next ones.
//
// The scan thread collects the files of one sheet, and commits them when all have come. A thread of their own
// then waits until they are on disk, and hands them to the image manager in one call on the main loop. The
// scan is never more than one sheet ahead, and nothing is stored behind a lost one, where the gap would go
// unseen.
// All calls are for the scan thread.
#pragma once

#include "gui/scanning/window_scanner.h"

#include <future>
#include <vector>

namespace ktl::main_window {

class page_writer {
public:
    explicit page_writer(window_scanner &scanner) : scanner_(scanner) {}

    void add_image(const tvk_skv_scan_t &scan);
    void add_placeholder(const tvk_skv_scan_t &scan);
    // Of the image added last; `typ` is an IMG_DATA_.
    void add_file(const tvk_skv_scan_t &scan, const std::string &file, int typ);

    // All three wait for what was committed before, and are false when a sheet of this run was lost. The
    // operator has then been told, and the scan is stopped.
    [[nodiscard]] bool commit();
    [[nodiscard]] bool catch_up();
    bool end_run(); // drops what was not committed

    // The pages of the last commit, until they have been waited for.
    int on_their_way() const { return on_their_way_; }

private:
    struct sheet {
        struct step {
            const char *signal;
            std::string msg;
        };
        std::vector<step> steps;
        std::vector<std::string> files;
        int images = 0;
    };

    bool store(const sheet &pages);

    window_scanner &scanner_;
    sheet open_;
    std::future<bool> storing_;
    int on_their_way_ = 0;
    bool lost_ = false;
};

} // namespace ktl::main_window
