// What the two halves of the device finder share: the list, and the expert's actions on scanners.
#pragma once

#include "base/text/lingo.h"
#include "common/work_folder.h"
#include "gui/dialog/list_view.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/scanners/scanner_action.h"
#include "gui/toolkit/tvk_status_line.h"

struct TvkDeviceFinder {
    TvkDialog parent;
    struct {
        ktl::list_view list;
        GtkWidget *button_undo;
        ktl::work_folder removed;                   // the last scanner, for "Undo"
        std::vector<GtkWidget *> for_one, for_some; // buttons that need so many selected rows
        bool standalone;
        std::optional<std::string> id; // of the scanner chosen

        GtkWidget *label_firmware;
        TvkStatusLine *status;
        std::string firmware;
        std::map<std::string, ktl::scanner_action> actions; // those that run, by scanner id
        ktl::timer action_timer;
        ktl::weak<> parbox;
    } m;
};

namespace ktl::finder {

enum column_t : int {
    COL_SCANNER_ID,
    COL_NAME,
    COL_HOST,
    COL_IP2,
    COL_PROXY,
    COL_GATEWAY,
    COL_NETMASK,
    COL_MAC,
    COL_MAC2,
    COL_ONOFF, // "On" or "Off" after a refresh
    COL_STATUS,
    COL_DEVICE_NAME,
    COL_FIRMWARE_VERSION,
    COL_HOSTNAME,
    COL_LFP_VERSION,
    COL_HP_VERSION,
    COL_SC_VERSION,
    COL_QUICK_SELECT,
    COLUMNS
};

// Brings the row up to date with the definition.
void show_scanner(TvkDeviceFinder *self, list_view::row row, const ktl_scanner_cfg_t &scanner);

// The firmware label, the status line, and the second and third row of buttons.
void add_expert_actions(TvkDeviceFinder *self);
// Asks what runs on the selected scanners to end.
void stop_selected(TvkDeviceFinder *self);

} // namespace ktl::finder
