// TvkKtl: the widget that fills the main window, with the open job, its pages and the scanner.
//
// Everything that it does is reached by named signals. Their handlers stand in one file for each theme, see
// commands.h. For the main thread.
#pragma once

#include "common/ktl_env.h"
#include "finalize/job_list.h"
#include "gui/scanning/window_scanner.h"
#include "gui/script/script.h"
#include "gui/toolkit/widget.h"

#include <optional>
#include <string>
#include <vector>

enum : int { KTL_MODE_NO_JOB = 0, KTL_MODE_VIEWER = 1, KTL_MODE_SCAN = 2 };

inline constexpr int KTL_REMOTE_PORT = 8117;

// Bits of global_prop.disable.
enum : std::uint32_t { KTL_DISABLE_MENU = 1, KTL_DISABLE_SETTINGS = 2, KTL_DISABLE_CTRL = 4 };

// What the main window's scans and settings need of the open scan tool. Whoever opens it fills this in.
struct ktl_scan_tool_link_t {
    // Puts its areas into the engine's lists. False, and the operator is told, when they cannot be used.
    std::function<bool(tvk_skv_scan_t *engine)> add_areas;
    // From the tool to tool_par_front, tool_par_back and tool_duplex, and the other way.
    std::function<void()> take_areas, show_areas;
    // The main window has scanned a sheet with its areas. The names that were typed there belong to it only.
    std::function<void()> sheet_scanned;
    // A scan of the main window is over.
    std::function<void()> scan_ended;
};

// The scanning side of the window.
struct scan_cb_t {
    ktl::weak<> capturepad, scantoolWin; // top windows, which the job's close destroys
    ktl_scan_tool_link_t tool;           // counts while scantoolWin lives
    std::string pad_hotkey_file, tool_hotkey_file;
    std::optional<std::string> tool_par_front, tool_par_back; // the tool's areas, also while it is closed
    int tool_duplex = 0;
    bool rescan = false; // the scanner delivers its last images again, with the present settings

    // Of the scan that runs
    bool batch = false;
    enum class placeholder { none, before, after } place_holder = placeholder::none;
    bool mode_pushed = false;                                     // the image manager's
    bool scanner_pushed = false;                                  // by a virtual rescan
    std::optional<std::chrono::steady_clock::time_point> vr_time; // when the virtual rescan started
};

struct TvkKtl {
    GtkVBox parent;
    struct {
        ktl::weak<> mainWin, hotkeyWin, finalizeWin;
        ktl::ref<GtkAccelGroup> accel_group;
        GtkWidget *menuBox, *toolbarBox, *sidebarBox, *settingsBox, *key_hbox;
        GtkWidget *ctrl, *settingsWin, *img_mng, *status;
        ktl::weak<> key_box, tool_widget, script_widget;
        std::unique_ptr<ktl_script_t> script; // of the sidebar
        bool keeps_sidebar = false;           // that of the command line, until the operator chooses a view
        std::optional<std::string> parbox_order;

        std::optional<ktl::window_scanner> scanner; // there from the construction on
        std::shared_ptr<hotkey_t> hotkey;           // null without mainWin
        scan_cb_t scan_cb;
        struct pushed_scanner {
            std::string id;
            int mode;
        };
        std::vector<pushed_scanner> scanner_stack;
        bool binds_stand_in = false; // the bound settings are those of a scanner that is to be popped again

        // The job. Its paths are none without one.
        int mode = KTL_MODE_NO_JOB;
        bool job_aktive = false; // it opened, and is not yet being closed
        std::optional<std::string> job_file, job_capture_path, job_files_path;
        std::string job_id, job_name;
        std::string hotkey_file;
        int image_pause = 0, batch_delay = 0, batch_start_delay = 0; // seconds
        int pause_image = 0, pause_batch = 0, pause_batch_start = 0; // in their place, for the next scan only
        int finalize_flags = 0;

        bool scanner_chosen = false; // by the operator, and not connected since
        bool job_changing = false;   // it is being opened, closed or connected, which may wait in a loop
        int job_commands = 0;        // those that hold a job_command
        std::vector<std::function<void()>> after_job_commands;
        bool exit_pending = false; // until they are through
        bool destroyed = false;    // and its children with it
        ktl::timer after_finalize;

        std::vector<finalize_row_t> queue_news; // jobs that have ended, and are not told of yet
        ktl::timer telling_news;
    } m;
};

GType tvk_ktl_get_type();
#define TVK_KTL(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_ktl_get_type(), TvkKtl)
#define TVK_IS_KTL(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_ktl_get_type())

// Without a window it has no title, no hotkeys and no accelerators.
GtkWidget *tvk_ktl_new(GtkWidget *mainWin);

void tvk_ktl_set_title(TvkKtl *ktl, bool hotkey_active);

// Builds the sidebar from a script, or for none hides it. 0; 1 when the script fails.
int tvk_ktl_set_sidebar(TvkKtl *ktl, cstr file);
// The same, in place of the view's until the operator chooses one.
void tvk_ktl_set_test_script(TvkKtl *ktl, cstr file);

// All of the following may run the main loop, and the window may be destroyed when they return: hold a
// ktl::ref, as every command does, and test m.destroyed before a child is touched.

// Closes the open job, then opens this one in KTL_MODE_VIEWER or KTL_MODE_SCAN. 0, also when there is no such
// file; 1 after the operator was told why not, for a job that is being finalized, and while the job is
// changing.
int tvk_ktl_open_job(TvkKtl *ktl, cstr job_file, int mode);
// Ends a scan and saves what belongs to the job. 0, also without one; 1, and nothing happens, while it is
// changing.
int tvk_ktl_close_job(TvkKtl *ktl);

// Asks, unless ktl_exit_quick is set, closes the job, destroys the widget and ends the main loops. 0, also
// when that has to wait for a change of the job; 1 when the operator said no.
int tvk_ktl_exit(TvkKtl *ktl);

// Binds the open job to the chosen scanner; in viewer mode only with `connect`. One that cannot be reached
// leaves viewer mode. 0; 1 without a job, during a scan, and when the operator declines to define an unknown
// scanner.
int tvk_ktl_scanner_setup(TvkKtl *ktl, bool connect);

// The scanner's settings and the scan tool's areas into the job; `with_defaults` also as those of a template.
// 0, also without a job; 1 when they cannot be written.
[[nodiscard]] int tvk_ktl_save_settings(TvkKtl *ktl, bool with_defaults);
