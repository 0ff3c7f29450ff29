// What the pointer draws, and what becomes of the areas.
#include "gui/scan-tool/scan_tool_parts.h"

#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "gui/script/messages.h"
#include "gui/script/module.h"
#include "img-list/tool_mask.h"

#include <algorithm>

namespace ktl::scan_tool {

namespace {

// Ties script signals to the areas that the operator draws in the two views of the scan tool. Each
// row of the tables pairs a signal with the kind of tool it stands for, and add_area_commands
// turns the rows into handlers. Choosing a tool goes to both views, while undo, removal and masks
// work on the active view alone. In the other direction choose and show_area_state send "1" or "0"
// back through the same signals, so what is shown follows the state.
struct area_tool {
    const char *signal;
    unsigned kind;
};

// One of these is chosen at a time.
constexpr area_tool pointer_tools[] = {
    {"signal-tool-move-image", TOOL_MOVE_IMAGE},  {"signal-tool-change", TOOL_CHANGE},
    {"signal-tool-remove-single", TOOL_REMOVE},   {"signal-tool-v-split", TOOL_VSPLIT},
    {"signal-tool-h-split", TOOL_HSPLIT},         {"signal-tool-ext-v-split", TOOL_EXT_VSPLIT},
    {"signal-tool-ext-h-split", TOOL_EXT_HSPLIT}, {"signal-tool-rectangle", TOOL_RECT}};
// These are areas that cover the sheet, and need no pointer.
constexpr area_tool auto_split{"signal-tool-asplit", TOOL_ASPLIT},
    entire_image{"signal-tool-entire-image", TOOL_ENTIRE_IMAGE};

tool_root_t &active_tools(TvkScanTool *tool) {
    return tvk_view_get_tool_root(tool->m.active_view);
}

bool has_area(TvkScanTool *tool, unsigned kind) {
    return std::ranges::count(active_tools(tool).model().areas, kind, &tool_area_t::kind);
}

void set_active_tool(TvkScanTool *tool, unsigned kind, bool on) {
    for (GtkWidget *view : tool->m.views)
        tvk_view_set_active_tool(view, kind, on);
}

// Hotkey lines name a tool without a message.
void choose(TvkScanTool *tool, const area_tool &chosen, cstr msg) {
    // An empty message counts as a choice. A "0" leaves the tool in the views as it is, but the
    // loop below still reports this signal as "1".
    if (msg.empty() || read_c_int(msg, 10).value_or(0))
        set_active_tool(tool, chosen.kind, true);
    // The match is by address, so chosen has to be an element of pointer_tools itself and not a
    // copy.
    for (const area_tool &each : pointer_tools)
        ktl_script_signal_update(each.signal, &each == &chosen ? "1" : "0");
}

// Without a name both saving and restoring use "default", so they meet in the same mask.
std::string mask_name(cstr msg) {
    return min_lex_split_msg_get_str(min_lex_split_msg(msg), "name", "default");
}

// Returns 1 only when writing failed. With no areas nothing is written, an older mask of that name
// stays, and the result is 0 as after a success.
int save_mask(TvkScanTool *tool, cstr msg) {
    const auto areas = tvk_view_get_save_str(tool->m.active_view);
    const auto capture = script_module_get_job_capture_path(SCRIPT_SLOT_TOOL);
    if (!areas || tool_misc_save_mask(capture, mask_name(msg), areas, TOOL_MASK_SCAN_TOOL) == 0)
        return 0;
    tvk_status_put(
        tool->m.statusWin,
        lingo_get_string("common", "ERROR: Write job file. Possible disk full or permission denied"),
        TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_ERROR);
    return 1;
}

void restore_mask(TvkScanTool *tool, cstr msg) {
    const auto capture = script_module_get_job_capture_path(SCRIPT_SLOT_TOOL);
    // When no mask can be loaded the areas in the view stay as they are.
    if (const auto areas = tool_misc_load_mask(capture, mask_name(msg), TOOL_MASK_SCAN_TOOL))
        tvk_view_set_save_str(tool->m.active_view, areas, 1);
}

} // namespace

void show_area_state(TvkScanTool *tool) {
    tool_selected(active_tools(tool));
    for (const area_tool &whole : {auto_split, entire_image})
        ktl_script_signal_update(whole.signal, has_area(tool, whole.kind) ? "1" : "0");
}

void add_area_commands(TvkScanTool *tool) {
    // The handlers keep a reference to the row, which holds because the table lives as long as the
    // program. The bare tool pointer holds because destroy removes the handlers of this tool.
    for (const area_tool &each : pointer_tools)
        add_command(tool, each.signal, [tool, &each](cstr msg) { choose(tool, each, msg); });
    // An "off" does nothing here: it does not take the split areas away again.
    add_command(tool, auto_split.signal, [tool](cstr msg) {
        if (script_signal_check_on_off(msg))
            set_active_tool(tool, auto_split.kind, true);
    });
    add_command(tool, entire_image.signal, [tool](cstr msg) {
        // With the area present "toggle" gives off, without it on. Otherwise "1" gives on, and "0"
        // or an empty text gives off.
        const bool on =
            msg == "toggle" ? !has_area(tool, entire_image.kind) : read_c_int(msg, 10).value_or(0) != 0;
        set_active_tool(tool, entire_image.kind, on);
    });

    for (auto [signal, handler_for] :
         {std::pair{"signal-tool-dup-rect-horizontal", &ktl_script_signal_dup_horizontal},
          {"signal-tool-dup-rect-vertical", ktl_script_signal_dup_vertical},
          {"signal-tool-remove-selected", ktl_script_signal_remove_selected},
          {"signal-tool-remove-all", ktl_script_signal_remove_all}})
        add_command(tool, signal, [tool, handler_for = handler_for](const script_signal_call_t &call) {
            // The handler is built anew at each call, since the active view may have changed since
            // the command was added.
            return handler_for(active_tools(tool))(call);
        });
    add_command(tool, "signal-tool-undo", [tool] { active_tools(tool).undo(); });
    add_command(tool, "signal-tool-save-mask", [tool](cstr msg) { return save_mask(tool, msg); });
    add_command(tool, "signal-tool-restore-mask", [tool](cstr msg) { restore_mask(tool, msg); });
    add_command(tool, "signal-tool-set-duplex-view", [tool](cstr msg) {
        if (!msg.none())
            tvk_scan_tool_set_duplex_view(tool, msg.view().starts_with('1'));
    });
}

} // namespace ktl::scan_tool
