// The scan tool beside the main window, whose scans are then cut into its areas.
#include "gui/ktl/commands.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/scan-tool/tvk_scan_tool.h"
#include "gui/script/module.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/tvk_status.h"

namespace ktl::main_window {

namespace {

// While the tool is open its areas make the pages, and its scans do not split.
void offer_splitting(const std::shared_ptr<skv_par_t> &par, bool offered) {
    // Null while no scanner is connected, when there is nothing to offer or hide.
    if (!par)
        return;
    skv_par_set_visible(par.get(), "splitting", offered);
    skv_par_do_update(par.get(), 1);
}

// The main window's settings change with its scanner.
void share_settings(TvkKtl *ktl, TvkScanTool *tool) {
    // Set while the virtual scanner is in use with another one waiting on the stack. The tool then
    // keeps the settings it has.
    if (ktl->m.binds_stand_in)
        return;
    // set_up_scanner stores the new settings in this slot before it sends the signal that leads
    // here.
    const std::shared_ptr<skv_par_t> par = script_module_get_skv_par(SCRIPT_SLOT_KTL);
    // The settings the tool had before get their splitting back; they would otherwise keep it
    // hidden after the tool has left them. Nothing is done when they are the same.
    if (const auto before = tool->m.skv_par.shared(); before != par)
        offer_splitting(before, true);
    offer_splitting(par, false);
    tvk_scan_tool_set_skv_par(tool, par);
}

// Copies the tool's areas into the engine's lists. On false nothing has been added, the operator
// has been told, and ktl_settings_set gives up the scan.
bool add_areas(TvkKtl *ktl, TvkScanTool *tool, tvk_skv_scan_t *engine) {
    const bool has_sheet = tvk_scan_tool_if_image_present(tool);
    if (!has_sheet || tvk_scan_tool_areas_are_stale(tool)) {
        // Over the tool, where it has to be done.
        gtk_window_present(GTK_WINDOW(ktl->m.scan_cb.scantoolWin.get()));
        tvk_status_put(
            tool->m.statusWin,
            has_sheet ? lingo_get_string(
                "scantool",
                "The resolution, format or rotation has changed. Scan a sheet in the scan tool first")
                      : lingo_get_string("scan_status", "ScanTool: no image present"),
            TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
        return false;
    }
    // By side, front and back areas go into lists of their own; otherwise all share one. Two front
    // areas and one back area make lists of 2 and 1, or a single list of 3.
    const bool by_side = tvk_scan_tool_is_schnipsel(tool);
    for (const std::string &line : tvk_scan_tool_get_parlist(tool, SCAN_TOOL_FRONT))
        (by_side ? skv_scan_add_par_image_front : skv_scan_add_par_image)(engine, line);
    for (const std::string &line : tvk_scan_tool_get_parlist(tool, SCAN_TOOL_BACK))
        (by_side ? skv_scan_add_par_image_back : skv_scan_add_par_image)(engine, line);
    return true;
}

// No areas are an empty text, which replaces those that the job has kept.
void take_areas(scan_cb_t &scan, TvkScanTool *tool) {
    scan.tool_par_front = tvk_scan_tool_get_save_str(tool, SCAN_TOOL_FRONT).value_or("");
    scan.tool_par_back = tvk_scan_tool_get_save_str(tool, SCAN_TOOL_BACK).value_or("");
    scan.tool_duplex = tool->m.duplex_view;
}

// The counterpart of take_areas: a tool that is opened again shows the areas and the view that the
// last one had.
void show_areas(const scan_cb_t &scan, TvkScanTool *tool) {
    tvk_scan_tool_set_save_str(tool, scan.tool_par_front, 1, SCAN_TOOL_FRONT);
    tvk_scan_tool_set_save_str(tool, scan.tool_par_back, 1, SCAN_TOOL_BACK);
    tvk_scan_tool_set_duplex_view(tool, scan.tool_duplex);
}

// Null when the scanner can deliver what the tool shows.
const char *why_not_to_save(TvkKtl *ktl, TvkScanTool *tool) {
    // The checks go from the general to the particular, since comparing the sheet has a meaning
    // only when the tool shows one.
    if (ktl->m.scan_cb.capturepad)
        return lingo_get_string("scantool", "Close the capture pad first");
    if (!tvk_scan_tool_if_image_present(tool))
        return lingo_get_string("scan_status", "No images available");
    if (!tvk_scan_tool_shows(tool, ktl->m.scanner->held_sheet()))
        return lingo_get_string(
            "scantool", "The scanner does not hold this sheet any more. Scan it again in the scan tool");
    return nullptr;
}

void save_images(TvkKtl *ktl, TvkScanTool *tool, std::uint32_t flags) {
    // Starting a scan can bring up messages, during which the window may be closed; the reference
    // keeps it valid until the return.
    const ref alive(ktl);
    if (is_busy(ktl, flags))
        return;
    if (const char *reason = why_not_to_save(ktl, tool))
        tvk_status_put(tool->m.statusWin, reason, TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
    else if (start_scan(ktl, {.physical = false}, flags) && !tool->m.destroyed)
        tvk_status_put(tool->m.statusWin, lingo_get_string("scan_status", "Save image/s"),
                       TVK_STATUS_DISPLAY | TVK_STATUS_WORK);
}

// Ties the two windows together in both directions. The main window reaches the tool through the
// hooks in scan.tool, which hold a plain pointer, so they may be called only while scantoolWin is
// set. The tool reaches back through its owner hook and the settings callbacks.
void link(TvkKtl *ktl, GtkWidget *window, TvkScanTool *tool) {
    scan_cb_t &scan = ktl->m.scan_cb;
    scan.scantoolWin = window;
    scan.tool = {.add_areas = std::bind_front(add_areas, ktl, tool),
                 .take_areas = [&scan, tool] { take_areas(scan, tool); },
                 .show_areas = [&scan, tool] { show_areas(scan, tool); },
                 .sheet_scanned = [tool] { tvk_scan_tool_drop_used_names(tool); },
                 .scan_ended =
                     [tool] {
                         tvk_status_put(tool->m.statusWin, lingo_get_string("scan_status", "Ready"),
                                        TVK_STATUS_DISPLAY | TVK_STATUS_IDLE | TVK_STATUS_ANIMATE_OFF);
                     }};
    tool->m.owner = {.save_images = std::bind_front(save_images, ktl, tool)};
    tvk_settings_set_func(tool->m.settingsWin, TVK_SETTINGS_LOAD_CB, std::bind_front(settings_load_cb, ktl));
    tvk_settings_set_func(tool->m.settingsWin, TVK_SETTINGS_SAVE_CB, std::bind_front(settings_save_cb, ktl));
    // Sent whenever a scanner has been set up, so the tool follows the main window to the new
    // settings.
    ktl_script_signal_add(window, "signal-script-settings-init", [ktl, tool] { share_settings(ktl, tool); });
    // The last chance to read the areas before the tool is gone. The handler holds a reference of
    // its own to the main window, which must still be there to receive them, and gives the
    // settings their splitting back.
    connect(window, "destroy", nullptr, [ktl = ref(ktl), tool] {
        take_areas(ktl->m.scan_cb, tool);
        offer_splitting(std::shared_ptr(tool->m.skv_par.shared()), true);
    });
}

void open_scan_tool(TvkKtl *ktl) {
    auto &m = ktl->m;
    // There is one tool per main window; a second call brings it to the front.
    if (m.scan_cb.scantoolWin)
        return gtk_window_present(GTK_WINDOW(m.scan_cb.scantoolWin.get()));
    if (m.mode != KTL_MODE_SCAN) // without a scanner there is nothing to draw on
        return;
    GtkWidget *window = tvk_scan_tool_top_new();
    gtk_widget_set_name(window, "TvkKtlTop.TvkScanTool");
    TvkScanTool *tool = tvk_scan_tool_top_get_scan_tool_win(window);
    // Linked before anything is filled in, so that the hooks and the cleanup are in place from the
    // start.
    link(ktl, window, tool);
    tvk_scan_tool_set_direction(tool, KTL_ENV->DisplayDirection != 0);
    tvk_tool_ctrl_set_flags(tool->m.tool_ctrl, true, TVK_TOOL_CTRL_KTL);
    tvk_tool_ctrl_set_flags(tool->m.tool_ctrl, false, TVK_TOOL_CTRL_EXT_HSPLIT);
    if (!m.scan_cb.tool_hotkey_file.empty())
        tool->m.hotkeys->set_file(m.scan_cb.tool_hotkey_file);
    // The tool gets the engine's address, so that both work with the same scanner.
    tvk_scan_tool_setup(tool, skv_scan_get_host(m.scanner->engine()),
                        skv_scan_get_proxy(m.scanner->engine()));
    // Called by hand, because the signal that normally leads here was sent before the tool was
    // listening.
    share_settings(ktl, tool);
    show_areas(m.scan_cb, tool);
    // Shown last, with settings and areas already in place.
    gtk_widget_show_all(window);
}

} // namespace

void add_scan_tool_commands(TvkKtl *ktl) {
    add_guarded_command(ktl, "signal-ktl-scantool", [ktl] { open_scan_tool(ktl); });
}

} // namespace ktl::main_window
