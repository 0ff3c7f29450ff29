// The pad's commands other than scanning and saving.
#include "gui/pad/pad_parts.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/image_viewer.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/scanning/window_commands.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/slow_work.h"
#include "image/tvk_img_check.h"

namespace ktl::pad {

namespace {

// The last step of both commands that can change the scanner. A dialog may have run the main loop
// before, hence the look at `destroyed`; it can still be read because tvk_capture_pad_run holds a
// reference to the pad. No scanner, as after Cancel, is no error.
int set_up_with(TvkCapturePad *pad, const std::optional<pad_scanner_t> &scanner) {
    if (scanner && !pad->m.destroyed) {
        tvk_capture_pad_set_scanner(pad, *scanner);
        tvk_capture_pad_setup(pad);
    }
    return 0;
}

// Empty when the configured id has no entry among the scanners; set_up_with then leaves the pad as
// it is.
std::optional<pad_scanner_t> scanner_of_program() {
    const std::string id = ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, "0000000000");
    return ktl_scanner_cfg_exist(nullptr, id) ? std::optional(as_listed({.id = id})) : std::nullopt;
}

// The viewer gets copies, since it may be an editor.
int open_in_external_viewer(TvkCapturePad *pad) {
    auto give_up = [pad](const char *why) {
        show_message(pad, "dlg_info", why);
        return 1;
    };
    if (pad->m.pad_list.empty())
        return give_up(lingo_get_string("img_mng", "No image available"));
    // Made at the first use and kept in the pad, so that the copies are still there when this
    // function has returned and the viewer has them open. Later calls use the same folder and the
    // same names.
    auto &folder = pad->m.viewer_folder;
    if (!folder)
        folder = std::make_unique<work_folder>();
    // Goes through a copy of the list, because the main loop runs during each file copy and a
    // change to the pad's own list would break the iteration. The extension comes from the image's
    // format: a third page becomes external-viewer-03 with that extension.
    for (int n = 0; const pad_list_entry_t &page : pad_list_t(pad->m.pad_list)) {
        const std::string copy =
            *folder
            / format("external-viewer-%02d.%s", ++n, tvk_get_img_ext(tvk_read_img_format(page.image)));
        int error = 0;
        run_beside_main_loop([&] { error = tvk_copy_file(page.image, copy, COPY_LAZY); });
        if (error)
            return give_up(lingo_get_string("img_mng", "Error copy image file"));
        if (!open_in_image_viewer(pad->m.session.image_viewer, copy))
            return give_up(lingo_get_string("img_mng", "No external image viewer"));
    }
    return 0;
}

int open_settings(TvkCapturePad *pad) {
    if (!modes_may_send("signal-ktl-settings")) // it is the same window
        return 1;
    tvk_settings_parbox(pad->m.settingsWin, nullptr, true);
    return 0;
}

} // namespace

// Without the checks of tvk_capture_pad_run, so a command added this way is not turned away by
// `busy`.
void add_command(TvkCapturePad *pad, cstr signal, script_signal_func_t func) {
    ktl::add_command(pad, tvk_default_status_func(pad->m.status), signal, std::move(func));
}

// Two ways of registering are mixed here on purpose: what touches pages, scanner or settings goes
// through tvk_capture_pad_add_command and waits its turn, while the help, the log and the like use
// the plain add_command and stay available beside a running command.
void add_program_commands(TvkCapturePad *pad) {
    auto &m = pad->m;
    GtkWidget *widget = GTK_WIDGET(pad);
    tvk_capture_pad_add_command(pad, "signal-pad-setup", [pad, widget, &m] {
        return set_up_with(pad, edit_session(widget, m.session_name, m.address));
    });
    tvk_capture_pad_add_command(pad, "signal-script-scanner-changed",
                                [pad] { return set_up_with(pad, scanner_of_program()); });
    tvk_capture_pad_add_command(pad, "signal-pad-external-viewer",
                                [pad] { return open_in_external_viewer(pad); });
    for (const char *signal : {"signal-pad-properties", "signal-pad-settings"})
        tvk_capture_pad_add_command(pad, signal, [pad] { return open_settings(pad); });
    tvk_capture_pad_add_command(pad, "signal-pad-exit", [pad] {
        return tvk_capture_pad_exit(pad, lingo_get_string("common", "Close Capture Pad Y/N ?"));
    });
    // No question, and no check of `busy`: the exit of the whole program closes the pad even while
    // a command waits in its loop, where signal-pad-exit would be refused.
    add_command(pad, "signal-exit", [pad] { return tvk_capture_pad_exit(pad, nullptr); });
    add_command(pad, "signal-pad-about", [widget] { tvk_about(widget); });
    add_command(pad, "signal-pad-save-log", [widget] { save_log_files(widget); });
    add_command(pad, "signal-pad-help", [widget] {
        show_pdf(widget, tvk_path_to_unix(gen_path({KTL_ENV->path_docu, "Ketterly Manual.pdf"})));
    });
    // The active view is looked up when a signal arrives, since it changes after this
    // registration.
    add_view_signals(widget, m.status, "signal-pad-", [&m] { return m.active_view; });
    add_key_signals(widget, "signal-pad-", *m.scanner, m.status, m.settingsWin);
    if (m.standalone)
        return;
    ktl_script_signal_properties_list_add(
        {.signal = "signal-pad-edit-hotkey", .icon = "hotkey", .states = SCRIPT_SIGNAL_STATE_SCAN_READY});
    add_command(pad, "signal-pad-edit-hotkey",
                [widget, &m] { m.hotkeys->edit(widget, "TvkCapturepadHotkey"); });
}

} // namespace ktl::pad

// The handler owns the command. It passes on the flags of each single call, by which the scanner
// decides whether to refuse it.
void tvk_capture_pad_add_command(TvkCapturePad *pad, cstr signal, std::function<int()> command) {
    ktl::pad::add_command(pad, signal, [pad, command = std::move(command)](const script_signal_call_t &call) {
        return tvk_capture_pad_run(pad, call.flags, command);
    });
}

int tvk_capture_pad_run(TvkCapturePad *pad, std::uint32_t flags, const std::function<int()> &command) {
    auto &m = pad->m;
    // Held until the end, because the command may destroy the pad and `busy` lies in its record.
    // It is declared before `busy` below, so it is released after it.
    const ktl::ref alive(pad);
    if (m.busy) {
        LogPrint(1, "capture pad: busy, command refused\n");
        return 1;
    }
    // Checked before the flag is raised, so a refused call leaves no trace. This refusal gives 0,
    // that of a busy pad 1.
    if (m.scanner->refuses(flags))
        return 0;
    const ktl::raised busy(m.busy);
    return command();
}

void tvk_capture_pad_init_hotkey(TvkCapturePad *pad, std::shared_ptr<hotkey_t> hotkey) {
    LogPrint(1, "tvk_capture_pad_init_hotkey: entry\n");
    pad->m.hotkeys->set_table(std::move(hotkey));
}
