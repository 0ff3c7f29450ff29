// The commands about the program itself: its properties, help, the log, the window's state and texts.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/fields/scr_cfg_box.h"
#include "gui/ktl/program/previous_templates.h"
#include "gui/ktl/tvk_ktl_prop.h"
#include "gui/scanning/window_commands.h"
#include "gui/script/messages.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/misc.h"

namespace ktl::main_window {

namespace {

// The command and the state reported by follow_full_screen share this name, so a change made
// through the desktop reaches whatever is bound to the command.
constexpr const char *full_screen_signal = "signal-ktl-fullscreen";

// The dialog's answer is not looked at; whatever it was, the status goes back to ready once the
// dialog has returned.
void run_dialog(TvkKtl *ktl, GtkWidget *dialog) {
    tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog), GTK_WIDGET(ktl), true);
    show_ready(ktl);
}

void edit_properties(TvkKtl *ktl) {
    constexpr const char *flags_id = "KtlProperties.KtlPropFlags";
    run_dialog(ktl, tvk_ktl_prop_new());
    // Read after the dialog has returned, so that a restart flag set while it was open is seen. A
    // missing entry counts as 0, which asks for no restart.
    const std::uint32_t flags = ktl_env_cfg_get_uint(nullptr, flags_id, 0);
    if (!(flags & SCR_CFG_NEEDS_RESTART))
        return;
    // Only the restart bit is cleared and the other flags keep their values. Left in place, it
    // would bring the same message again each time the properties are opened.
    ktl_env_cfg_set_uint(nullptr, flags_id, flags & ~SCR_CFG_NEEDS_RESTART);
    // A failed write is only logged; the operator is still asked to restart.
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "ktl_script_signal_properties: ERROR %d write configuration\n", error);
    show_info(ktl, lingo_get_string("setup", "Please restart Ketterly"));
}

void ktl_help_pdf_cb(TvkKtl *ktl) {
    if (const auto manual =
            file_sel_read(GTK_WIDGET(ktl), lingo_get_string("toolbar 1", "Load KTL Manual"),
                          tvk_path_to_unix(KTL_ENV->path_docu), "Ketterly Manual.pdf", "*.pdf"))
        show_pdf(GTK_WIDGET(ktl), manual);
}

// Success covers two cases, templates copied and nothing there to copy, and has_previous_templates
// tells them apart for the hint. The list signal goes out after an error as well.
void import_previous_templates(TvkKtl *ktl) {
    if (!copy_previous_templates(false))
        show_error(ktl, lingo_get_string("job", "ERROR: copy job template"));
    else
        show_hint(ktl, has_previous_templates()
                           ? lingo_get_string("ktl", "The earlier templates are imported")
                           : lingo_get_string("ktl", "There are no earlier templates"));
    ktl_script_signal_send("signal-script-templ-list-changed");
}

// A null message puts the line back to ready. Otherwise the text comes from the field "msg" and
// the display bits from "flags", which count as 0 when they are absent. The result goes back to
// the sender of the signal.
int put_status_line(TvkKtl *ktl, cstr msg) {
    if (msg.none())
        return tvk_status_put(ktl->m.status, lingo_get_string("scan_status", "Ready"),
                              TVK_STATUS_DISPLAY | TVK_STATUS_NONE);
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    return tvk_status_put(ktl->m.status, min_lex_split_msg_get_str(fields, "msg"),
                          unsigned(min_lex_split_msg_get_int(fields, "flags", 0)));
}

// The desktop has ways of its own in and out.
void follow_full_screen(TvkKtl *ktl) {
    connect(window_of(GTK_WIDGET(ktl)), "window-state-event", ktl, [](GdkEventWindowState *event) {
        // The same event reports other changes too, such as maximising, so the mask is tested
        // before the new state is read.
        if (event->changed_mask & GDK_WINDOW_STATE_FULLSCREEN)
            ktl_script_signal_update(full_screen_signal,
                                     event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN ? "1" : "0");
        // False lets GTK pass the event on to further handlers.
        return false;
    });
}

} // namespace

void add_program_commands(TvkKtl *ktl) {
    GtkWidget *widget = GTK_WIDGET(ktl);
    add_guarded_command(ktl, "signal-ktl-properties", [ktl] { edit_properties(ktl); });
    add_guarded_command(ktl, "signal-ktl-global-symbols",
                        [ktl] { run_dialog(ktl, tvk_global_symbols_new()); });
    add_guarded_command(ktl, "signal-ktl-help", [ktl] { ktl_help_pdf_cb(ktl); });
    add_command(ktl, "signal-ktl-import-previous-templates", [ktl] { import_previous_templates(ktl); });
    add_command(ktl, "signal-ktl-about", [widget] { tvk_about(widget); });
    add_command(ktl, "signal-ktl-save-log", [widget] { save_log_files(widget); });
    add_command(ktl, "signal-ktl-lua-load", [widget] { return lua_ktl_load(widget); });
    // The toplevel is looked up at each call and not once at registration, when the widget need
    // not be in a window yet. Without one the command does nothing.
    auto change_window = [widget](void (*change)(GtkWindow *)) {
        if (GtkWindow *window = window_of(widget))
            change(window);
    };
    add_command(ktl, full_screen_signal, [=](cstr msg) {
        // An empty message means full screen, as does one that reads as on. Only a message that is
        // there and reads as off leads back to the normal window.
        const bool leads_back = !msg.empty() && !script_signal_check_on_off(msg);
        change_window(leads_back ? gtk_window_unfullscreen : gtk_window_fullscreen);
    });
    add_command(ktl, "signal-ktl-unfullscreen", [=] { change_window(gtk_window_unfullscreen); });
    add_command(ktl, "signal-ktl-show-ktl", [=] { change_window(gtk_window_present); });
    // A GTK widget can only be realized inside a toplevel, so this is the moment when window_of
    // has a window to connect to.
    connect(ktl, "realize", ktl, [ktl] { follow_full_screen(ktl); });
    add_command(ktl, "signal-workspace-load", [ktl] { tvk_ktl_set_title(ktl, false); });
    add_command(ktl, "signal-script-user-changed", [ktl] {
        tvk_ktl_set_title(ktl, false);
        tell_of_queue(ktl);
    });
    add_command(ktl, "signal-ktl-status-line", [ktl](cstr msg) { return put_status_line(ktl, msg); });
    add_command(ktl, "signal-ktl-dont-push", [ktl] { show_notice(ktl, "Don't push this button anoymore"); });
}

} // namespace ktl::main_window
