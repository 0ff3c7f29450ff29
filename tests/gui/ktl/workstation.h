// The main window with a job of the template "book", connected to a simulated scanner.
#pragma once

#include "gui/ktl/tvk_ktl.h"
#include "gui/signals/ktl_script_signal.h"
#include "test-support/skv_srv.h"

#include <string>

namespace ktl::test {

// Needs a screen and an environment. The job has no delays, and captures into a folder with an awkward name.
// It stays in the finalize queue, unless this workstation works that off.
class workstation {
public:
    explicit workstation(const std::string &capture_root, bool with_queue = false);
    ~workstation();

    // Opens another new one; the result is its file.
    std::string new_job();
    // From now on the scanner delivers a sheet that pages() shows as this number, from 1 to 99.
    void lay_on(int sheet);
    // Lays the sheet on, sends the signal and waits for the scan's end.
    void scan(int sheet, cstr signal = "signal-ktl-single-scan", cstr msg = nullptr);
    [[nodiscard]] bool wait_for_scan_end();
    // Starts one, and returns when it has brought so many pages.
    void start_batch(int pages);

    int page_count() const;
    // That the scanner was asked for.
    long scans();
    // The sheets of the open job, with blanks between them; "_" for a placeholder.
    std::string pages();
    // Waits for a text in the status line, where it may be gone again by now. The next call looks for later
    // ones.
    [[nodiscard]] bool is_told(const std::string &text);

    skv_srv scanner;
    GtkWidget *window;
    ref<TvkKtl> ktl;

private:
    std::string told_;
};

} // namespace ktl::test
