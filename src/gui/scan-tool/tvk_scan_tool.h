// TvkScanTool: the operator scans a sheet into a view and draws the areas that are to be cut from every scan.
//
// It has a scan engine of its own for that look at the whole sheet; the scans with the areas are its owner's,
// who asks it for their parameter lines. Its commands are the "signal-tool-" signals. For the main thread.
#pragma once

#include "common/work_folder.h"
#include "gui/parameters/par_binding.h"
#include "gui/scanning/window_hotkeys.h"
#include "gui/scanning/window_scanner.h"
#include "gui/toolkit/widget.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

enum : int { SCAN_TOOL_FRONT = 0, SCAN_TOOL_BACK = 1 }; // any other side counts as the front

// What the tool needs of the window that scans with its areas.
struct scan_tool_owner_t {
    // Takes the sheet that the scanner holds once more, with the areas. `flags` are those of the signal.
    // Without this the tool shows the areas in its own view.
    std::function<void(std::uint32_t flags)> save_images;
};

struct TvkScanTool {
    GtkVBox parent;
    struct {
        ktl::weak<> mainWin;
        ktl::ref<GtkAccelGroup> accel_group;
        GtkWidget *tool_ctrl, *settingsWin, *key_hbox, *tool_status, *statusWin;
        std::array<GtkWidget *, 2> views;                          // by side
        std::array<std::shared_ptr<ktl::scanned_sheet>, 2> sheets; // that they show
        std::array<std::string, 2> used_names;                     // for the images that were cut from them
        GtkWidget *active_view; // the one that zooms, and whose areas are edited, undone and kept

        scan_tool_owner_t owner;
        std::optional<ktl::window_scanner> scanner; // there from the construction on
        std::optional<ktl::window_hotkeys> hotkeys;
        ktl::work_folder folder; // of the sheets, as long as they are shown

        ktl::par_binding skv_par;
        bool rescan = false;      // the scanner delivers the sheet that it holds
        bool duplex_on = false;   // the setting
        bool duplex_view = false; // the back has areas of its own; else it gets those of the front, mirrored
        // The size, place and turn of the latest scan, whose settings may change before its sheet is shown.
        std::string scanned_frame;
        std::string sheet_frame; // of the sheet shown
        bool destroyed = false;
    } m;
};

GType tvk_scan_tool_get_type();
#define TVK_SCAN_TOOL(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_scan_tool_get_type(), TvkScanTool)

// For the window that it will lie in, which gets its keys and its title.
GtkWidget *tvk_scan_tool_new(GtkWidget *mainWin);
// Names its scanner, also in the title. The pointer then changes areas.
void tvk_scan_tool_setup(TvkScanTool *tool, cstr host, cstr proxy);
// The settings of its scans, which it shares with its owner; null for none.
void tvk_scan_tool_set_skv_par(TvkScanTool *tool, std::shared_ptr<skv_par_t> par);
// Stays off for a scanner that has no second side.
void tvk_scan_tool_set_duplex_view(TvkScanTool *tool, bool on);
// 1 gives the pages from right to left.
void tvk_scan_tool_set_direction(TvkScanTool *tool, int direction);
// The keyboard goes to the name of the active view's image.
void tvk_scan_tool_set_focus(TvkScanTool *tool);

// The areas of a side as a text; none without areas. With flag 1 loading them can be undone.
std::optional<std::string> tvk_scan_tool_get_save_str(TvkScanTool *tool, int side);
void tvk_scan_tool_set_save_str(TvkScanTool *tool, cstr save_str, unsigned flags, int side);
// The engine's line for each page that results on this side.
std::vector<std::string> tvk_scan_tool_get_parlist(TvkScanTool *tool, int side);
// Both sides are scanned, and the areas of the front serve the back too.
bool tvk_scan_tool_is_schnipsel(TvkScanTool *tool);
// Every view on the screen holds a sheet, and none is about to get another.
bool tvk_scan_tool_if_image_present(TvkScanTool *tool);
// They show this one.
bool tvk_scan_tool_shows(TvkScanTool *tool, const std::shared_ptr<ktl::scanned_sheet> &sheet);
// The names that the last lines had go, unless others were typed since.
void tvk_scan_tool_drop_used_names(TvkScanTool *tool);
// The lines count in pixels of the sheet shown: after a change of its resolution, format or rotation they
// would cut elsewhere.
bool tvk_scan_tool_areas_are_stale(TvkScanTool *tool);

// Asks, then destroys its window. 0; 1 when the operator said no.
int tvk_scan_tool_exit(TvkScanTool *tool);

// TvkScanToolTop: the window around one tool. Its close button asks as tvk_scan_tool_exit does.
GType tvk_scan_tool_top_get_type();
GtkWidget *tvk_scan_tool_top_new();
TvkScanTool *tvk_scan_tool_top_get_scan_tool_win(GtkWidget *window);
