/*
 * Carries out window commands that reach past the scan itself: moving the document, toggling a
 * setting, showing a PDF, saving the log and steering a view. The two add_ functions tie signal
 * names to closures, which look up the current view, scanner or settings only when a signal
 * arrives and answer 0 for done and 1 for not done. Work that lets time pass holds its widgets
 * weakly and tests them afterwards, since a window may close meanwhile.
 */
#include "gui/scanning/window_commands.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/tvk_execute.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "common/status_str.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/command.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"
#include "gui/view/view.h"

#include <unistd.h>

namespace ktl {

namespace {

int move_document(GtkWidget *status, const window_scanner &scanner, const script_signal_call_t &call) {
    const bool eject = cstr(call.msg) == "eject";
    if ((!eject && cstr(call.msg) != "rewind") || scanner.refuses(call.flags))
        return 1;
    // A session of its own, with the address and proxy copied from the engine, so that the
    // engine's state is left alone.
    const auto session = skv_new_req();
    skv_set_host(session.get(), skv_scan_get_host(scanner.engine()));
    skv_set_proxy(session.get(), skv_scan_get_proxy(scanner.engine()));
    const weak<> line(status);
    // Kept by id, because the state before may have been any; it is put back after a failure too.
    const std::uint32_t state = ktl_script_signal_get_current_state();
    ktl_script_change_state("state-scan-active"); // hotkey programs wait, and no button starts a scan
    int error = 0;
    const bool is_whole = wait_for_scanner(status, *session, [&] {
        error = skv_open(session.get());
        // Here `error` still holds the result of skv_open. Once open, the result of the move
        // replaces it, and the session is closed whichever way the move went.
        if (!session->open)
            return;
        error = skv_move_doc(session.get(), eject);
        skv_close(session.get());
    });
    ktl_script_change_state_by_id(state);
    if (is_whole && error && line)
        tvk_status_put(line.get(), status_text(error), TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
    return !is_whole || error;
}

int toggle_setting(GtkWidget *settings, cstr msg) {
    const std::vector<std::string> both = skv_par_str_split(msg.view());
    std::string name, value;
    std::string_view cursor = msg.view();
    if (both.size() != 2 || !skv_par_str_get_next(cursor, name, value))
        return 1;
    // Only the first setting is looked up. With "duplex:on+duplex:off" and duplex on, is_first is
    // true and index 1 merges "duplex:off"; with any other value, index 0 merges "duplex:on".
    const bool is_first = skv_par_enum_is_set(tvk_settings_get(settings).get(), name, value);
    return tvk_settings_merge_par_str(settings, both[is_first]);
}

} // namespace

void show_pdf(GtkWidget *parent, cstr file) {
    const std::vector<std::string> command =
        command_for_file(ktl_env_get(nullptr, "SYSTEM_PDF_VIEWER"), file);
    auto tell = [window = weak<>(parent)] {
        if (window)
            tvk_status_msg(window.get(), icon_get("dlg_error"),
                           lingo_get_string("common", "Error starting PDF viewer."));
    };
    // The callback goes through post_to_main_thread because `tell` touches widgets; an empty
    // command or a failed start is told directly.
    if (command.empty() || tvk_execute(command, [tell] { post_to_main_thread(tell); }) != 0)
        tell();
}

void save_log_files(GtkWidget *parent) {
    const weak<> window(parent);
    const std::optional<std::string> log = LogGetFile();
    if (!log)
        return;
    const auto chosen = file_sel_write_ext(parent, lingo_get_string("status", "Save Log File"), nullptr,
                                           tvk_split_file_part(log), "log");
    if (!chosen)
        return;
    const std::string target = *chosen;
    const std::string dump = gen_path({tvk_split_path(log), "scan.dump"});
    auto is_missing = [](cstr file) { return !tvk_exists(file); };
    // Copies first and then appends the mark, so the mark stands at the end of the saved log and
    // ahead of the dump that is appended later.
    auto save = [](cstr from, cstr to) {
        return tvk_copy_file(from, to, 0) == 0
               && tvk_copy_mem_to_file("Saved by user\n", to, COPY_APPEND) == 0;
    };
    // The log itself must be there, while a missing older log or dump counts as success. Saving as
    // "a.log" puts the older log into "a.log.old". The first failure skips the rest.
    const bool saved = save(log, target)
                       && (is_missing(*log + ".old") || save(*log + ".old", target + ".old"))
                       && (is_missing(dump) || tvk_copy_file(dump, target, COPY_APPEND) == 0);
    if (!saved)
        tvk_status_msg(window.get(), icon_get("dlg_error"),
                       lingo_get_string("startup", "ERROR: can't save log file"));
}

void add_view_signals(GtkWidget *owner, GtkWidget *status, const std::string &prefix,
                      std::function<GtkWidget *()> active_view) {
    for (const view_command_t &command : VIEW_COMMANDS)
        add_command(owner, tvk_default_status_func(status), prefix + command.name, [active_view, &command] {
            // Asked anew for each signal, so the command meets the view that is active now and not
            // the one at registration.
            GtkWidget *view = active_view();
            if (view)
                command.run(view);
            return int(!view);
        });
}

void add_key_signals(GtkWidget *owner, const std::string &prefix, const window_scanner &scanner,
                     GtkWidget *status, GtkWidget *settings) {
    const status_func_t say = tvk_default_status_func(status);
    // Takes the whole call, not just its message, because refuses() needs the flags. The scanner
    // is held by reference and must live as long as the owner's commands.
    add_command(owner, say, prefix + "move-doc", [status, &scanner](const script_signal_call_t &call) {
        return move_document(status, scanner, call);
    });
    add_command(owner, say, prefix + "toggle-setting",
                [settings](cstr msg) { return toggle_setting(settings, msg); });
}

} // namespace ktl
