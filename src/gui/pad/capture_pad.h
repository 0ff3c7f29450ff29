// TvkCapturePad: quick scans without a job, shown side by side in one to four views.
//
// It fills the window of the program capture-pad, which saves the images as files, or a window of the main
// program, which takes them into its job. The owner sets scanner, folder, keys and menu, shows it, and calls
// tvk_capture_pad_setup last. For the main thread.
#pragma once

#include "common/work_folder.h"
#include "gui/pad/pad_dialog.h"
#include "gui/pad/pad_list.h"
#include "gui/pad/pad_session.h"
#include "gui/parameters/par_binding.h"
#include "gui/scanning/window_hotkeys.h"
#include "gui/signals/tvk_status.h"

struct TvkCapturePad {
    GtkVBox parent;
    struct {
        ktl::weak<> mainWin;
        ktl::ref<GtkAccelGroup> accel_group;
        GtkWidget *menu_box, *scan_ctrl, *ctrl, *ktl_ctrl, *settingsWin, *view_box, *status;
        bool standalone = true;

        std::vector<GtkWidget *> views; // row after row
        int displays_x = 0, displays_y = 0, direction = 0;
        GtkWidget *active_view = nullptr;
        bool displayFileName = false; // these two reach the views with the next grid
        status_func_t status_func;

        std::string session_name;
        pad_session_t session;
        pad_scanner_t address;
        std::string capture_path; // below it scans go, unless the session has them below its destination
        std::vector<std::unique_ptr<ktl::work_folder>> scan_folders; // those of the last scan
        std::unique_ptr<ktl::work_folder> viewer_folder;             // copies for the external viewer
        ktl::par_binding skv_par;
        std::optional<ktl::window_scanner> scanner; // both are there from the construction on
        std::optional<ktl::window_hotkeys> hotkeys;

        // The pages of the last scan. While it runs they fill the views in turn; afterwards the first are
        // shown.
        pad_list_t pad_list;
        pad_list_entry_t pad_list_entry; // the one that is coming
        std::size_t whole_sheets = 0;    // so many pages; those behind them go if the scan ends now
        std::shared_ptr<ktl::scanned_sheet> last_sheet; // of them
        int last_image_nr = 0;                          // for the scan thread
        std::atomic<bool> enable_batch = false;
        bool rescan = false;

        bool busy = false;      // a command waits in a loop, and no other may touch the pages or the scanner
        bool given_up = false;  // the operator closes the pad, knowing what is not saved
        bool destroyed = false; // and its children with it
    } m;
};

GType tvk_capture_pad_get_type();
#define TVK_CAPTURE_PAD(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_capture_pad_get_type(), TvkCapturePad)

// Gives `mainWin` its title and accelerators, and destroys it at the exit. Only a stand-alone pad keeps its
// scanner settings in the session and saves by itself; only the other kind has an editor for its keys.
GtkWidget *tvk_capture_pad_new(GtkWidget *mainWin, bool standalone);
// A file of the scripts folder with the item "pad-menu".
void tvk_capture_pad_set_menu(TvkCapturePad *pad, cstr menu);
// Also in the program's configuration; it is connected by the next set-up.
void tvk_capture_pad_set_scanner(TvkCapturePad *pad, const pad_scanner_t &scanner);
// With TVK_SCAN_CTRL_BATCH every page gets files of its own, named by the time.
void tvk_capture_pad_set_scan_ctrl_flag(TvkCapturePad *pad, bool set, unsigned mask);
// A button for a signal, which the owner handles.
GtkWidget *tvk_capture_pad_add_ctrl_cb(TvkCapturePad *pad, cstr icon, cstr tip, cstr signal);
// Handles a signal. It is refused during a scan, during another such command, and beside a hotkey program
// that did not send it. The pad's record outlasts the call.
void tvk_capture_pad_add_command(TvkCapturePad *pad, cstr signal, std::function<int()> command);
// Runs something like such a command, for the flags of a signal. 0 or 1 when it is refused.
int tvk_capture_pad_run(TvkCapturePad *pad, std::uint32_t flags, const std::function<int()> &command);
void tvk_capture_pad_init_hotkey(TvkCapturePad *pad, std::shared_ptr<hotkey_t> hotkey);

// One or two views each way, until the scanner's duplex and splitting settings ask for others. The pages
// stay.
void tvk_capture_pad_set_displays(TvkCapturePad *pad, int x, int y);

// With the names that were typed in the views.
pad_list_t &tvk_capture_pad_get_img_list(TvkCapturePad *pad);
// Forgets the pages that are marked as saved; the others move up into the views.
void tvk_capture_pad_del_saved_images(TvkCapturePad *pad);

// All of the following may run the main loop, and the pad may be destroyed when they return.

// Reads the session, connects the scanner and restores its settings. Without an answer from the scanner the
// pad still shows and saves its pages.
void tvk_capture_pad_setup(TvkCapturePad *pad);

// Saves as many pages as there are views, under names that the operator is asked for unless the session
// captures into its destination. With `show_msg` he is asked before a file is replaced, else a name that is
// taken gets a number; with `del` the saved pages go. Pages that are not saved stay, and he is told. 0, also
// for Cancel; 1 when something failed or was refused.
int tvk_capture_pad_copy(TvkCapturePad *pad, bool show_msg, bool del);

// Destroys the window, after this question or that about pages which are not saved. Without a question it
// does so at once, also during a scan. 0; 1 when the operator keeps it open.
int tvk_capture_pad_exit(TvkCapturePad *pad, cstr question);
