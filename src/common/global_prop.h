// Switches of the running program, set from its command line and settings and read all over the system.
//
// They hold their defaults from the start. What other threads watch is atomic; the rest is set before they
// run.
#pragma once

#include "base/core/cstr.h"

#include <atomic>
#include <cstdint>
#include <string>

struct global_prop_t {
    // The program
    std::atomic<int> ktl_exit = 0;       // it is ending: every wait ends
    std::atomic<int> ktl_exit_quick = 0; // and without the usual questions
    std::atomic<int> exit_confirmed = 0; // the operator wants to leave; what is open is being closed
    std::atomic<int> lua_stop = 0;       // stops the running Lua script
    int tvk_mode = 0;                    // bits of the maker's service modes
    int pedantic = 0;                    // strict checks
    int error_collection_mode = 0;       // go on after errors and collect them
    int old_user_cfg = 0;                // settings below the data home, not in the user's own folder

    // Windows
    std::string workspace = "01";
    // By name; empty where the user chose none.
    std::string path_user_view, path_user_icon, path_user_theme, path_user_language;
    double dialog_scale = 1.0;
    int icon_w = 24, icon_h = 24;
    std::uint32_t disable = 0; // of the main window: 1 menu, 2 settings, 4 control bar
    int sidebar_in_ktl = 0;
    int display_image_extensions = 0;
    int edip_user_script = 0; // the user's own scripts: for the scanner's panel
    int gtk_user_script = 0;  // and for windows

    // Jobs
    int numbering_offset_in_job_page = 0;
    int numbering_offset_in_job_name = 1; // fields of the job name dialog
    int capture_path_in_job_name = 1;
    int finalize_path_in_job_name = 1;
    int no_job_index_dialog = 0;

    // Finalize
    int finalize_widget = 1; // the main program has its own queue
    int finalize_start_auto = 1;
    int no_ask = 0;
    bool unattended = false; // and nobody sits at the screen: see signal_test.h

    // Scanner and images
    int scanner_wakeup = 0;
    int optVirtualRescan = 0;
    int old_vr = 0;          // virtual rescans by the simulated scanner
    int rotation_mult = 100; // angles in image commands are multiples of 1/100 degree

    // Tests
    int batch_scan_test = 0;
    int signal_test = 0;
    int asplit = 0; // offers the automatic split

    // Set by options of the command line, which older start scripts may pass; nothing reads them.
    int file_with_scanner_id = 0;
    int asplit_deskew = 0;
    std::uint32_t asplit_flags = 0;
    int test_scan = 0;
    int finalize_unix_test = 0;
    int enter_leave_debug = 0;
    int debug_signal_mutex = 0;

    // Neither set nor read.
    std::atomic<int> ktl_stop = 0, workspace_hide = 0;
    int set_popup_on_click = 1, set_popup_check_open = 0;
    int use_virtual_rescan_timer = 0;
};
extern global_prop_t global_prop;

// None gives "00".
void global_set_workspace(cstr name);

// What goes on now. Any thread sets and clears its bit with |= and &=.
enum : std::uint32_t {
    GLOBAL_SCAN_KTL = 1,
    GLOBAL_SCAN_PAD = 2,
    GLOBAL_SCAN_TOOL = 4,
    GLOBAL_HOTKEY = 8 // a hotkey program runs
};
struct global_flags_t {
    std::atomic<std::uint32_t> flags = 0;
};
extern global_flags_t global_flags;
