// What the files of the scan tool share.
#pragma once

#include "gui/scan-tool/tvk_scan_tool.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/view/view.h"

namespace ktl::scan_tool {

inline GtkWidget *view_of(const TvkScanTool *tool, int side) {
    return tool->m.views[side == SCAN_TOOL_BACK];
}

// ktl::add_command with the tool's status line.
void add_command(TvkScanTool *tool, cstr signal, script_signal_func_t func);

void add_scan_commands(TvkScanTool *tool);
void add_area_commands(TvkScanTool *tool);

// Lets the buttons and menu entries follow the areas of the active view.
void show_area_state(TvkScanTool *tool);

} // namespace ktl::scan_tool
