// The control bars: rows of buttons that send named signals, which their owner handles.
//
// Flags choose the buttons; one that is switched off stays hidden through every show-all. For the main
// thread.
#pragma once

#include "skv-client/parameters/skv_par.h"

#include <cstdint>
#include <functional>
#include <gtk/gtk.h>

// ---- What all bars have

// Switches the buttons of these bits on or off.
void tvk_ctrl_bar_set_flags(GtkWidget *bar, bool set, std::uint32_t flags);
// The set that the duplex and rescan toggles and the scan mode follow; null for none.
void tvk_ctrl_bar_set_skv_par(GtkWidget *bar, std::shared_ptr<skv_par_t> par);

enum : int { TVK_CTRL_APP_KTL = 0, TVK_CTRL_APP_PAD = 2 };

// ---- Starting and stopping scans

enum : std::uint32_t {
    TVK_SCAN_CTRL_SINGLE = 0x1,
    TVK_SCAN_CTRL_BATCH = 0x2,
    TVK_SCAN_CTRL_SCAN_MODE = 0x4,
    TVK_SCAN_CTRL_STOP = 0x8,
    TVK_SCAN_CTRL_CAPTUREPAD = 0x10,
    TVK_SCAN_CTRL_SCAN_TOOL = 0x20,
    TVK_SCAN_CTRL_RESCAN = 0x40,
    TVK_SCAN_CTRL_KTL = 0x80,
    TVK_SCAN_CTRL_SCAN_STOP = 0x800
};
GType tvk_scan_ctrl_get_type();
// At "signal-script-settings-init" it binds itself to the set in the slot of its program.
GtkWidget *tvk_scan_ctrl_new(std::uint32_t flags);
// For the capture pad, batch, single and rescan send the "signal-pad-" signals.
void tvk_scan_ctrl_set_app(GtkWidget *bar, int app);
inline constexpr auto &tvk_scan_ctrl_set_flags = tvk_ctrl_bar_set_flags;
inline constexpr auto &tvk_scan_ctrl_set_skv_par = tvk_ctrl_bar_set_skv_par;

// ---- The pages of the job

enum : std::uint32_t {
    TVK_IMG_CTRL_INSERT = 0x1,
    TVK_IMG_CTRL_REPLACE = 0x2,
    TVK_IMG_CTRL_DELETE = 0x4,
    TVK_IMG_CTRL_INSERT_DELETED = 0x8,
    TVK_IMG_CTRL_SAVE = 0x10,
    TVK_IMG_CTRL_WINDOW = 0x40
};
GType tvk_img_ctrl_get_type();
GtkWidget *tvk_img_ctrl_new(std::uint32_t flags);
inline constexpr auto &tvk_img_ctrl_set_flags = tvk_ctrl_bar_set_flags;

// ---- Jobs and the program

enum : std::uint32_t {
    TVK_KTL_CTRL_JOB_CREATE = 0x1, // needs the right "EnableJobWidget"
    TVK_KTL_CTRL_HELP = 0x2,
    TVK_KTL_CTRL_EXIT = 0x4,
    TVK_KTL_CTRL_PROPERTIES = 0x8, // "EnableParameterBox"
    TVK_KTL_CTRL_FINALIZE = 0x10,  // "Finalize"
    TVK_KTL_CTRL_HOTKEY = 0x40,
    TVK_KTL_CTRL_JOB_CREATE_TEMPLATE = 0x100,
    TVK_KTL_CTRL_JOB_CREATE_QUICK = 0x200,
    TVK_KTL_CTRL_JOB_SELECT = 0x400
};
GType tvk_ktl_ctrl_get_type();
GtkWidget *tvk_ktl_ctrl_new(std::uint32_t flags);
// For the capture pad the buttons lead to its session dialog, settings, help, about box and exit.
void tvk_ktl_ctrl_set_app(GtkWidget *bar, int app);
inline constexpr auto &tvk_ktl_ctrl_set_flags = tvk_ctrl_bar_set_flags;

// ---- The scan tool

enum : std::uint32_t {
    TVK_TOOL_CTRL_SINGLE = 0x1,
    TVK_TOOL_CTRL_STOP = 0x2,
    TVK_TOOL_CTRL_SINGLE_RESCAN = 0x4,
    TVK_TOOL_CTRL_RESCAN = 0x8,
    TVK_TOOL_CTRL_MOVE = 0x10,
    TVK_TOOL_CTRL_CHANGE = 0x20,
    TVK_TOOL_CTRL_DESTROY = 0x40,
    TVK_TOOL_CTRL_DESTROY_ALL = 0x80,
    TVK_TOOL_CTRL_VSPLIT = 0x200,
    TVK_TOOL_CTRL_HSPLIT = 0x400,
    TVK_TOOL_CTRL_ASPLIT = 0x800, // there only with `global_prop.asplit`
    TVK_TOOL_CTRL_EXT_VSPLIT = 0x1000,
    TVK_TOOL_CTRL_EXT_HSPLIT = 0x2000,
    TVK_TOOL_CTRL_RECT = 0x4000,
    TVK_TOOL_CTRL_INFO = 0x8000,
    TVK_TOOL_CTRL_HELP = 0x10000,
    TVK_TOOL_CTRL_EXIT = 0x20000,
    TVK_TOOL_CTRL_KTL = 0x40000,
    TVK_TOOL_CTRL_HOTKEY_EDIT = 0x80000,
    TVK_TOOL_CTRL_ENTIRE_IMAGE = 0x100000 // always shown
};
GType tvk_tool_ctrl_get_type();
GtkWidget *tvk_tool_ctrl_new(std::uint32_t flags);
inline constexpr auto &tvk_tool_ctrl_set_flags = tvk_ctrl_bar_set_flags;
inline constexpr auto &tvk_tool_ctrl_set_skv_par = tvk_ctrl_bar_set_skv_par;
// Clicks the buttons of these bits, shown or not.
void tvk_tool_ctrl_touch_button(GtkWidget *bar, std::uint32_t buttons);

// ---- The three bars of the main window, side by side

enum : int { TVK_CTRL_SCAN = 1, TVK_CTRL_IMG = 2, TVK_CTRL_KTL = 3 };
GType tvk_ctrl_get_type();
// At first only the last bar is shown.
GtkWidget *tvk_ctrl_new();
// Null for another number; the calls below then do nothing.
GtkWidget *tvk_ctrl_get_bar(GtkWidget *ctrl, int win);
void tvk_ctrl_set_flags(GtkWidget *ctrl, int win, bool set, std::uint32_t flags);
void tvk_ctrl_set_ctrl_visible(GtkWidget *ctrl, int win, bool visible);
void tvk_ctrl_set_app(GtkWidget *ctrl, int app);
