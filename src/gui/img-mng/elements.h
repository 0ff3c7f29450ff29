// The elements "scan_thread" and "img_mng", with which a GUI script scans into a job by itself: the first
// sends a signal for every step of the scan transaction, the second takes them.
#pragma once

#include "gui/script/exec.h"

#include <cstdint>

// The user data of these signals; it lasts as long as the send.
struct ktl_script_img_mng_msg_t {
    enum class answer { none, done, failed };
    answer ready = answer::none; // set by the receiver; a failure ends the scan
    const char *name = nullptr;  // the file
    int format = 0, split_count = 0, split_page = 0, side = 0;
    std::uint32_t scan_time = 0;
    int typ = 0, action = 0; // as in img-list/img_store.h
    int thread = 0;          // 1 from a scan thread
};

// What a script variable of the type "ktl-job-t" points to.
struct ktl_job_t {
    std::optional<std::string> host, proxy; // of its scanner
    std::string settings;                   // of the last scan
};

GtkWidget *tvk_img_mng_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent);
GtkWidget *tvk_scan_thread_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent);
