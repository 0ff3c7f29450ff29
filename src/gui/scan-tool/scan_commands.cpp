// The tool's own scans, which end in its views.
#include "gui/scan-tool/scan_tool_parts.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/settings/tvk_settings.h"

using namespace std::chrono_literals;

namespace ktl::scan_tool {

namespace {

// A view reads its files again when it is zoomed, so they leave the names that the next scan writes to.
view_page_t sheet_files(const TvkScanTool *tool, int side) {
    // For the back this gives "back.preview" and "back.image" in the tool's folder; any other side
    // counts as the front.
    const std::string stem = tool->m.folder / (side == SCAN_TOOL_BACK ? "back" : "front");
    return {stem + ".preview", stem + ".image"};
}

// The settings that decide which spot of the sheet a pixel shows.
std::string chosen_frame(TvkScanTool *tool) {
    // Holds the bare values in a fixed order, so 300 dpi with a rotation of 90 and nothing else
    // set gives "300+90+". It serves only to be compared with another such text, and a missing
    // setting adds nothing.
    std::string frame;
    for (const char *name : {"dpi", "docsize", "rotation", "mirror", "user_x", "user_y", "user_w", "user_h"})
        if (const skv_par_entry_t *setting = tool->m.skv_par.entry(name, SKV_PAR_ALL_MODES))
            frame += setting->par + "+";
    return frame;
}

// Runs up to twice for a side, first for the preview and then for the image. It moves the engine's
// file to the name the view reads and then shows it. If the move fails it returns 1 and leaves the
// view and the remembered sheet untouched.
int show_sheet(TvkScanTool *tool, const tvk_skv_scan_t &scan, bool is_image) {
    view_page_t page = sheet_files(tool, scan.side);
    const std::string &file = is_image ? scan.tmp_image : scan.tmp_preview;
    if (tvk_rename(file, is_image ? page.image : page.preview) != 0) {
        LogPrint(1, "tool_scan_cb: ERROR rename >%s<\n", file.c_str());
        return 1;
    }
    // At preview time a file under the image name can only be from an earlier scan, so the page
    // goes out without it.
    if (is_image)
        LogPrint(1, "tool_scan_cb: after_image_func: pw=%d ph=%d iw=%d ih=%d\n", scan.preview_width,
                 scan.preview_height, scan.image_width, scan.image_height);
    else
        page.image.clear();
    // The preview too is shown with the size of the image, not with its own.
    page.width = scan.image_width;
    page.height = scan.image_height;
    // Takes the frame noted at the start of the scan, not the present one: settings changed while
    // the sheet was running must still make its areas stale.
    tool->m.sheet_frame = tool->m.scanned_frame;
    tool->m.sheets[scan.side == SCAN_TOOL_BACK] = tool->m.scanner->held_sheet();
    tvk_view_show(view_of(tool, scan.side), page);
    return 0;
}

// The scanner has to exist before this. The two callbacks that show a sheet go through on_main,
// the others are set on the engine itself.
void set_engine_callbacks(TvkScanTool *tool) {
    window_scanner &scanner = *tool->m.scanner;
    scanner.on_main(SKV_AFTER_PREVIEW_FUNC,
                    [tool](tvk_skv_scan_t &scan) { return show_sheet(tool, scan, false); });
    scanner.on_main(SKV_AFTER_IMAGE_FUNC,
                    [tool](tvk_skv_scan_t &scan) { return show_sheet(tool, scan, true); });
    skv_scan_set_callback(scanner.engine(), SKV_INFO_FUNC, [](tvk_skv_scan_t &scan) {
        tvk_unlink(scan.tmp_info);
        return 0;
    });
    skv_scan_set_callback(scanner.engine(), SKV_SEQ_START_FUNC, [tool](tvk_skv_scan_t &scan) {
        // The preview of the sheet before must not stand for one that comes without.
        tvk_unlink(sheet_files(tool, scan.side).preview);
        // Resets the count and returns 0 in one step.
        return scan.image_count = 0;
    });
    // Whoever waits for the end of the scan may use the areas at once, and they refer to the sheet shown.
    skv_scan_set_callback(scanner.engine(), SKV_SEQ_END_FUNC, [tool](tvk_skv_scan_t &scan) {
        // Looks every 5 ms until the view has finished. A program exit or a stop request ends the
        // wait early, so a busy view cannot hold up either.
        while (tvk_view_busy(view_of(tool, scan.side)) && !global_prop.ktl_exit && !scan.stop.wait_for(5ms)) {
        }
        return scan.image_count = 0;
    });
}

// Without areas it scans the plain sheet, with them it makes the pages. A refusal comes first, so
// that the parameters of the engine are not touched then.
void start_scan(TvkScanTool *tool, bool with_areas, std::uint32_t flags) {
    auto &m = tool->m;
    if (m.scanner->refuses(flags))
        return;
    tvk_skv_scan_t *engine = m.scanner->engine();
    // Otherwise the area lines of the last scan would be used again beside the new ones.
    skv_scan_del_par_all(engine);
    const std::string settings = tvk_settings_get_par_str(m.settingsWin).value_or("");
    std::string changes = "splitting:off"; // the areas make the pages
    if (with_areas) {
        LogPrint(1, "tool_scan_cb: settings_set with settingsWin: scan >%s<\n", settings.c_str());
        int count = 0;
        // Building the list also notes the name in use, which tvk_scan_tool_drop_used_names
        // compares later.
        for (const std::string &line : tvk_scan_tool_get_parlist(tool, SCAN_TOOL_FRONT)) {
            LogPrint(1, "tool_scan_cb: settings_set: list(%d) >%s<\n", ++count, line.c_str());
            skv_scan_add_par_image_front(engine, line);
        }
    } else {
        // With duplex off the changes read
        // "splitting:off+image_x:0+image_y:0+image_w:0+image_h:0+duplex:off".
        changes += "+image_x:0+image_y:0+image_w:0+image_h:0";
        if (!m.duplex_on)
            changes += "+duplex:off";
    }
    skv_scan_add_par_scan(engine, skv_par_str_change_settings(settings, changes));
    // Has to be set before the start, because show_sheet copies it as soon as a sheet arrives.
    m.scanned_frame = chosen_frame(tool);
    m.scanner->start(SCAN_MODE_PAGE | (m.rescan ? 0 : unsigned(SKV_MODE_SCAN)), SCAN_COUNT_SINGLE);
}

void save_images(TvkScanTool *tool, std::uint32_t flags) {
    // A copy, so the function outlives the call and the log line even if the owner replaces it
    // meanwhile. Without an owner's function the tool scans by itself, with the areas.
    const auto by_owner = tool->m.owner.save_images;
    by_owner ? by_owner(flags) : start_scan(tool, true, flags);
    LogPrint(1, "tool: tool_ctrl_cb_single_rescan: external %d exit\n", bool(by_owner));
}

void follow_scanner(TvkScanTool *tool) {
    const ktl_scanner_cfg_t scanner =
        ktl_scanner_cfg_read_file(nullptr, ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, "0000000000"));
    // A scanner without a host leaves the address and the window title as they were.
    if (!scanner.host.empty())
        tvk_scan_tool_setup(tool, scanner.host, cstr(scanner.proxy).not_empty());
}

} // namespace

void add_scan_commands(TvkScanTool *tool) {
    using call_t = const script_signal_call_t &;
    // Comes before the commands, so no scan can start without its callbacks.
    set_engine_callbacks(tool);
    add_command(tool, "signal-tool-single-scan",
                [tool](call_t call) { start_scan(tool, false, call.flags); });
    add_command(tool, "signal-tool-save-images-to-ktl",
                [tool](call_t call) { save_images(tool, call.flags); });
    add_command(tool, "signal-stop", [tool] { tool->m.scanner->stop(); });
    add_command(tool, "signal-tool-scan-stop", [tool] { tool->m.scanner->soft_stop(); });
    add_command(tool, "signal-script-scanner-changed", [tool] { follow_scanner(tool); });
}

} // namespace ktl::scan_tool

// True when the frame has changed since the sheet was scanned and there are areas it could harm: a
// sheet from 300 dpi, now set to 600, counts only if something is drawn on it. Areas on the back
// count only while duplex is on.
bool tvk_scan_tool_areas_are_stale(TvkScanTool *tool) {
    using namespace ktl::scan_tool;
    return tool->m.sheet_frame != chosen_frame(tool)
           && (tvk_scan_tool_get_save_str(tool, SCAN_TOOL_FRONT)
               || (tool->m.duplex_on && tvk_scan_tool_get_save_str(tool, SCAN_TOOL_BACK)));
}
