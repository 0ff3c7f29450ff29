// The older virtual rescan, in which the simulated scanner on this machine works a page over, and the signals
// with which it and recorded programs fill the engine's lists.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/core/report.h"
#include "common/global_prop.h"
#include "gui/img-mng/img_mng.h"
#include "gui/settings/tvk_settings.h"

namespace ktl::main_window {

namespace {

// Which of a view's areas.
enum : unsigned { image_areas = 1, list_areas = 2 };

// Makes the simulated scanner the window's until end_virtual_rescan. False when it cannot be reached.
bool switch_scanner(TvkKtl *ktl) {
    auto &m = ktl->m;
    if (tvk_ktl_save_settings(ktl, false) != 0) // it starts from them, and the real one comes back with them
        LogPrint(1, "virtual_rescan: the present settings are lost\n");
    ktl_script_signal_send("signal-cmd", "record-try");
    ktl_script_signal_send("signal-ktl-cmd", "push-scanner");
    // Set before the switch is tried, so that end_virtual_rescan pops the real scanner again also
    // when the simulated one can't be used.
    m.scan_cb.scanner_pushed = true;
    use_scanner(ktl, VIRTUAL_SCANNER_ID, false);
    // Switching may run the main loop, so the window is tested before its mode. Any mode but
    // KTL_MODE_SCAN counts as a failed switch.
    return !m.destroyed && m.mode == KTL_MODE_SCAN;
}

// Gives 1 when it refuses or the preparations fail, 0 when there is no scan mode or no image to
// work on, and otherwise the result of the signal that starts the scan.
int confirm(TvkKtl *ktl, const script_signal_call_t &call) {
    auto &m = ktl->m;
    if (m.scanner->is_running() || m.scan_cb.scanner_pushed || m.job_changing) {
        LogPrint(1, "virtual_rescan_confirm: %s\n", m.scanner->is_running() ? "Busy" : "Locked");
        return 1;
    }
    if (m.mode != KTL_MODE_SCAN || !tvk_img_mng_tools_present(m.img_mng))
        return 0;
    // Image, lists and areas are copied before the switch, while the real scanner's settings are
    // still bound. Afterwards they go to the engine line by line.
    const auto image = tvk_img_mng_get_current_image_file_name(m.img_mng);
    const auto lines = tvk_img_mng_get_parlist(m.img_mng, list_areas),
               areas = tvk_img_mng_get_parlist(m.img_mng, image_areas);
    int result = 1;
    if (switch_scanner(ktl) && push_store_mode(ktl, "virtual_rescan")) {
        // The reset comes first, since the signals after it fill the engine's lists again.
        ktl_script_signal_send("signal-skv-scan-reset");
        ktl_script_signal_send("signal-ktl-set-rescan-image", image);
        ktl_script_signal_send("signal-skv-scan-add-par-scan", tvk_settings_get_par_str(m.settingsWin));
        ktl_script_signal_send("signal-skv-scan-add-par-list",
                               "parameter; settings \"parameter_list:reset\";");
        for (const std::string &line : lines)
            ktl_script_signal_send("signal-skv-scan-add-par-list", line);
        for (const std::string &line : areas)
            ktl_script_signal_send("signal-skv-scan-add-par-image", line);
        // Source, parent, data and flags of the confirmed call are handed on, so the start looks
        // as if its first sender had sent it.
        result = ktl_script_signal_send(
            "signal-ktl-virtual-rescan", call.msg,
            {.src = call.src, .parent = call.parent, .user_data = call.user_data, .flags = call.flags});
    }
    // A scan that runs still needs the pushed scanner. Preparations are undone here just when no
    // scan came of them.
    if (!m.destroyed && !m.scanner->is_running())
        end_scan_preparations(ktl);
    return result;
}

void start(TvkKtl *ktl) {
    auto &m = ktl->m;
    m.scanner->set_page_info("Ketterly"); // without the name that the last scan copied
    if (m.mode == KTL_MODE_SCAN && !m.job_changing
        && m.scanner->start(SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_INFO, SCAN_COUNT_SINGLE))
        m.scan_cb.vr_time = std::chrono::steady_clock::now();
}

} // namespace

// Without a start time and a pushed scanner it returns at once, so it does no harm after an
// ordinary scan. With a pushed scanner alone, the preparations ended before a start and the
// scanner is simply popped. The exchange clears the start time, so a run is reported once.
void end_virtual_rescan(TvkKtl *ktl) {
    scan_cb_t &scan = ktl->m.scan_cb;
    if (const auto started = std::exchange(scan.vr_time, std::nullopt)) {
        // Sent before the pop, while the simulated scanner's settings are still the bound ones.
        ktl_script_signal_send(
            "signal-script-settings-set",
            "fill_x:0+fill_y:0+fill_w:0+fill_h:0+image_x:0+image_y:0+image_w:0+image_h:0+rotation:0"
            "+parameter_list:reset");
        // In milliseconds: a run of 2.5 seconds is reported as 2500.000000.
        report(
            "VIRTULA_RESCAN: runtime %lf\n",
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - *started).count());
    } else if (!scan.scanner_pushed) {
        return;
    }
    ktl_script_signal_send("signal-ktl-cmd", "pop-scanner");
    scan.scanner_pushed = false;
}

// The handlers keep the engine's plain pointer, so the engine has to outlive them. The signals
// that fill its lists are there in any case; the two that run the rescan need old_vr.
void add_virtual_rescan_commands(TvkKtl *ktl) {
    tvk_skv_scan_t *engine = ktl->m.scanner->engine();
    for (auto [signal, set] : {std::pair{"signal-ktl-set-rescan-image", &skv_scan_set_rescan_image},
                               {"signal-skv-scan-add-par-scan", skv_scan_add_par_scan},
                               {"signal-skv-scan-add-par-list", skv_scan_add_par_list},
                               {"signal-skv-scan-add-par-image", skv_scan_add_par_image}})
        add_command(ktl, signal, [engine, set = set](cstr msg) { set(engine, msg); });
    add_command(ktl, "signal-skv-scan-reset", [engine] { skv_scan_reset(engine); });
    if (!global_prop.old_vr)
        return;
    add_command(ktl, "signal-ktl-virtual-rescan-confirm",
                [ktl](const script_signal_call_t &call) { return confirm(ktl, call); });
    add_guarded_command(ktl, "signal-ktl-virtual-rescan", [ktl] { start(ktl); });
}

} // namespace ktl::main_window
