// The pad's layout, its set-up and its end.
#include "gui/pad/pad_parts.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_read_env.h"
#include "gui/scanners/skv_connect.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/script/module.h"
#include "gui/script/scr_button.h"
#include "gui/script/tvk_script.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/toolbar.h"
#include "gui/view/view.h"

#include <algorithm>

using namespace ktl::pad;

namespace {

// Given to the scanner at the start, and taken from its engine while batch scanning is enabled,
// see tvk_capture_pad_set_scan_ctrl_flag.
constexpr const char *file_prefix = "capture-pad-";

// The order of creation matters: the status line goes into the scanner, and the scanner into the
// hotkeys, so each has to exist before the next. The toolbar m.ctrl has to exist before its first
// button is added.
void lay_out(TvkCapturePad *self) {
    auto &m = self->m;
    m.menu_box = ktl::row({}, 2);
    m.scan_ctrl = tvk_scan_ctrl_new(TVK_SCAN_CTRL_SINGLE | TVK_SCAN_CTRL_SCAN_MODE | TVK_SCAN_CTRL_STOP
                                    | TVK_SCAN_CTRL_RESCAN);
    tvk_scan_ctrl_set_app(m.scan_ctrl, TVK_CTRL_APP_PAD);
    m.ctrl = gtk_toolbar_new();
    // Without the overflow arrow the toolbar asks for the width of all its buttons instead of
    // hiding some in a menu.
    gtk_toolbar_set_show_arrow(GTK_TOOLBAR(m.ctrl), FALSE);
    scr_button_set_remote(tvk_capture_pad_add_ctrl_cb(self, "external-image-viewer",
                                                      lingo_get_string("toolbar 0", "External image viewer"),
                                                      "signal-pad-external-viewer"),
                          "remote-pad-external-viewer");
    m.ktl_ctrl = tvk_ktl_ctrl_new(TVK_KTL_CTRL_JOB_CREATE | TVK_KTL_CTRL_HELP | TVK_KTL_CTRL_EXIT);
    m.settingsWin = tvk_settings_new(0);
    tvk_settings_set_app(m.settingsWin, TVK_SETTINGS_APP_PAD);
    // Homogeneous, so that several views share the height equally.
    m.view_box = gtk_vbox_new(TRUE, 2);
    GtkWidget *key_hbox = gtk_hbox_new(TRUE, 2);
    m.status = tvk_status_new();
    tvk_status_set_app(m.status, SIGNAL_APP_PAD);
    m.status_func = tvk_default_status_func(m.status);
    // The empty toolbar at the end of the row grows and fills it up to the edge. Of the rows, just
    // the view box grows, so it takes the height that the others leave.
    ktl::pack(GTK_WIDGET(self),
              {m.menu_box, ktl::row({m.scan_ctrl, m.ctrl, m.ktl_ctrl, ktl::grow(gtk_toolbar_new())}, 0),
               m.settingsWin, ktl::grow(m.view_box), key_hbox, m.status});
    m.scanner.emplace(m.status, GLOBAL_SCAN_PAD, file_prefix);
    m.hotkeys.emplace(*m.scanner, m.status, key_hbox, HOTKEY_APP_PAD);
}

// tvk_capture_pad_init reads the name stored here, so the next start begins with this session. A
// failed write is logged and otherwise has no effect.
void write_configuration(TvkCapturePad *pad) {
    ktl_env_cfg_set_str(nullptr, "pad.last_session", pad->m.session_name);
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "tvk_capture_pad: ERROR %d write configuration\n", error);
}

// Does nothing inside the main program or while no settings are bound. A set-up whose scanner was
// not reached therefore can't overwrite the session's stored settings with empty ones.
void tvk_capture_pad_save_session_settings(TvkCapturePad *pad) {
    const auto &m = pad->m;
    if (!m.standalone || !m.skv_par)
        return;
    LogPrint(1, "tvk_capture_pad_save_session: save settings >%s<\n",
             session_file(m.session_name, "settings").c_str());
    set_rescan(pad, false); // which has only some of the settings
    if (!write_last_settings(m.session_name,
                             tvk_settings_get_par_str_ext(m.settingsWin, TVK_SETTINGS_ANY_FLAG)))
        LogPrint(1, "tvk_capture_pad_save_session: ERROR the settings are not saved\n");
}

// Hands one shared set of settings to all that use it: the pad, the script module, the settings
// widget and the scan buttons. With null it unbinds them all and hides the scan buttons, so no
// scan can be started from there.
void bind_settings(TvkCapturePad *pad, const std::shared_ptr<skv_par_t> &par) {
    auto &m = pad->m;
    m.skv_par.bind(par);
    script_module_set_skv_par(par, SCRIPT_SLOT_PAD);
    tvk_settings_parbox(m.settingsWin, nullptr, false);
    tvk_settings_set(m.settingsWin, par);
    ktl::set_shown(m.scan_ctrl, bool(par));
    tvk_scan_ctrl_set_skv_par(m.scan_ctrl, par);
}

// Gives null without a host, when the scanner can't be reached, and when the pad was destroyed
// during the attempt.
std::shared_ptr<skv_par_t> read_settings(TvkCapturePad *pad) {
    const auto &m = pad->m;
    // A copy, so that connecting and reading use the same host and proxy even if another scanner
    // is set in between.
    const pad_scanner_t scanner = m.address;
    const auto proxy = cstr(scanner.proxy).not_empty();
    if (scanner.host.empty() || !tvk_try_skv_connect(GTK_WIDGET(pad), scanner.host, proxy, nullptr)
        || m.destroyed)
        return nullptr;
    return skv_get_par(m.status, scanner.host, proxy);
}

void set_up_hotkeys(TvkCapturePad *pad) {
    auto &m = pad->m;
    // Keys that the owner chose, and else the shipped ones, stay until the session has its own.
    const std::string own_file = session_file(m.session_name, "pad-hotkeys");
    const bool has_own = check_file_exist_read(own_file) == 0;
    // The session's own file wins. Without one, a file that is loaded already stays, and
    // DEFAULT_PAD_HOTKEY_FILE is used just when there is none at all.
    if (has_own || !m.hotkeys->has_file()) {
        const std::string file = has_own ? own_file : ktl_env_get(nullptr, "DEFAULT_PAD_HOTKEY_FILE");
        m.hotkeys->set_file(file);
        LogPrint(1, "capture_pad_main: hotkey file >%s<\n", file.c_str());
    }
    const std::shared_ptr<hotkey_t> table = m.scanner->hotkey;
    if (table && m.standalone && ktl_env_cfg_get_int(nullptr, "KtlProperties.EdipUserScriptTest", 0))
        hotkey_gen_send_edip_user_script(*table, session_file(m.session_name, "pad-edip-user_script"),
                                         m.session.edip_remote_port, m.address.host,
                                         cstr(m.address.proxy).not_empty());
}

void destroy(TvkCapturePad *self) {
    auto &m = self->m;
    // Waiting for the scan and saving may let go of other references, so the pad holds one on
    // itself to the end.
    const ktl::ref alive(self);
    // GTK may emit "destroy" more than once for a widget; the work below is done the first time.
    if (std::exchange(m.destroyed, true))
        return;
    LogPrint(1, "tvk_capture_pad_destroy: entry\n");
    // The signals are disconnected first, so no command reaches a pad that is half taken down.
    ktl_script_signal_rem_dst(self);
    // The scan has to be over before the pages are looked at, or one that is still coming in could
    // be missed.
    m.scanner->stop_and_wait();
    // The folders are kept for unsaved pages unless the operator has agreed to lose them, which
    // tvk_capture_pad_exit notes in given_up.
    keep_scans(self, !m.given_up && has_unsaved_pages(self));
    // Reads the settings widget and needs the bound settings, so it comes before the parts are
    // released.
    tvk_capture_pad_save_session_settings(self);
    m.hotkeys->set_table(nullptr);
    m.views.clear();
    script_module_set_skv_par(nullptr, SCRIPT_SLOT_PAD);
    LogPrint(1, "tvk_capture_pad_destroy: exit\n");
}

} // namespace

namespace ktl::pad {

// False for a session that can't be read, with m.session left as it was, and also when the pad was
// destroyed meanwhile. The test for that comes last because the report to the operator may run the
// main loop.
bool tvk_capture_pad_read_session(TvkCapturePad *pad) {
    const auto session = read_session(pad->m.session_name);
    if (session)
        pad->m.session = *session;
    else
        report_broken_session(GTK_WIDGET(pad));
    return session && !pad->m.destroyed;
}

void keep_scans(TvkCapturePad *pad, bool on) {
    for (const auto &folder : pad->m.scan_folders)
        folder->keep(on);
}

// An empty list counts as saved, because all_of is true when there is nothing to test.
bool has_unsaved_pages(const TvkCapturePad *pad) {
    return !std::ranges::all_of(pad->m.pad_list, &pad_list_entry_t::saved);
}

// Asks just when there is something to lose. No is given as the answer in both places, and
// anything other than a clear yes keeps the pages.
bool may_drop_pages(TvkCapturePad *pad) {
    return !has_unsaved_pages(pad)
           || tvk_status_yes_no(GTK_WIDGET(pad), icon_get("dlg_ask"),
                                lingo_get_string("scan_status", "Images not saved, continue Y/N"),
                                TVK_ANSWER_NO, TVK_ANSWER_NO)
                  == TVK_ANSWER_YES;
}

// The text reaches the log even when the pad is already destroyed and can't show it.
void show_message(TvkCapturePad *pad, const char *icon, cstr text) {
    LogPrint(1, "capture pad: %s\n", text.c_str());
    if (!pad->m.destroyed)
        tvk_status_msg(GTK_WIDGET(pad), icon_get(icon), text);
}

} // namespace ktl::pad

// mainWin and standalone are not known yet at this point. What depends on them is done in
// tvk_capture_pad_new.
static void tvk_capture_pad_init(TvkCapturePad *self) {
    auto &m = self->m;
    // gtk_accel_group_new returns a reference that the caller owns. It is adopted rather than
    // counted again, which would leak the group.
    m.accel_group = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    // "default" stands in twice: for a key that is missing, and for one that is there but empty.
    m.session_name =
        cstr(ktl_env_cfg_get_str(nullptr, "pad.last_session", "default")).not_empty().value_or("default");
    m.capture_path = KTL_ENV->path_tmp;
    ktl::connect(self, "destroy", nullptr, [self] { destroy(self); });
    lay_out(self);
    // Attached after the layout, since the callback updates the viewer, which needs its widgets.
    m.skv_par.attach(GTK_WIDGET(self), [self] { capture_pad_viewer_update(self); });
    add_scan_commands(self);
}

GType tvk_capture_pad_get_type() {
    return ktl::widget_type<TvkCapturePad, tvk_capture_pad_init>(GTK_TYPE_VBOX, "TvkCapturePad");
}

GtkWidget *tvk_capture_pad_new(GtkWidget *mainWin, bool standalone) {
    TvkCapturePad *self = TVK_CAPTURE_PAD(g_object_new(tvk_capture_pad_get_type(), nullptr));
    self->m.mainWin = mainWin;
    self->m.standalone = standalone;
    // Comes after the two fields are set, so that the commands can depend on them.
    add_program_commands(self);
    tvk_ktl_ctrl_set_app(self->m.ktl_ctrl, TVK_CTRL_APP_PAD);
    gtk_window_add_accel_group(GTK_WINDOW(mainWin), self->m.accel_group.get());
    return GTK_WIDGET(self);
}

void tvk_capture_pad_set_menu(TvkCapturePad *pad, cstr menu) {
    auto &m = pad->m;
    ktl::destroy_children(m.menu_box);
    GtkWidget *built =
        tvk_script_from_file(gen_path({KTL_ENV->path_scripte, menu}), "pad-menu", m.accel_group.get());
    ktl::pack(m.menu_box, {ktl::grow(built)});
    gtk_widget_show_all(m.menu_box);
    // After gtk_widget_show_all, which shows every child and would undo a state that hides some of
    // them.
    tvk_script_change_state(built, "state-scan-ready");
}

// Notes the address without connecting; tvk_capture_pad_setup does that. The values are put into
// the configuration here and written with it at the end of the set-up.
void tvk_capture_pad_set_scanner(TvkCapturePad *pad, const pad_scanner_t &scanner) {
    auto &m = pad->m;
    m.address = scanner;
    ktl_env_cfg_set_str(nullptr, "Scanner.Id", scanner.id);
    ktl_env_cfg_set_str(nullptr, "Scanner.Name", scanner.name);
    ktl_env_cfg_set_str(nullptr, "Scanner.Host", scanner.host);
    ktl_env_cfg_set_str(nullptr, "Scanner.Proxy", scanner.proxy);
    std::string title = lingo_get_string("job", "Capture Pad");
    // With the host "scan1" the untranslated title becomes "Capture Pad - scan1", and without a
    // host it stays "Capture Pad".
    if (!scanner.host.empty())
        title += " - " + scanner.host;
    // The window is held weakly and may be gone. GTK takes titles in UTF-8 only, so the text is
    // made valid first.
    if (m.mainWin)
        gtk_window_set_title(GTK_WINDOW(m.mainWin.get()), ktl::valid_utf8(title).c_str());
}

void tvk_capture_pad_set_scan_ctrl_flag(TvkCapturePad *pad, bool set, unsigned mask) {
    auto &m = pad->m;
    // The mask says which flags change, and `set` says to what. With the batch bit in the mask,
    // true takes the pad's file prefix from the engine and false gives it back; without that bit,
    // batch and prefix stay as they are.
    if (mask & TVK_SCAN_CTRL_BATCH) {
        m.enable_batch = set;
        skv_scan_set_prefix(m.scanner->engine(), set ? nullptr : file_prefix);
    }
    tvk_scan_ctrl_set_flags(m.scan_ctrl, set, mask);
}

// Returns the button so that the caller can add to it, as lay_out does with the remote name. The
// toolbar owns it.
GtkWidget *tvk_capture_pad_add_ctrl_cb(TvkCapturePad *pad, cstr icon, cstr tip, cstr signal) {
    GtkWidget *button = scr_button_new();
    scr_button_set_icon(button, icon);
    gtk_widget_set_tooltip_text(button, tip.c_str());
    tvk_toolbar_append_element(pad->m.ctrl, GTK_TOOLBAR_CHILD_WIDGET, button, nullptr, nullptr, nullptr);
    scr_button_set_signal(button, signal);
    return button;
}

// Saves and unbinds the old settings, reads the session, connects to the scanner and binds what it
// delivers. It can be run again for another session or scanner. Several steps may run the main
// loop, hence the reference and the repeated tests of m.destroyed.
void tvk_capture_pad_setup(TvkCapturePad *pad) {
    auto &m = pad->m;
    const ktl::ref alive(pad);
    const ktl::raised busy(m.busy);
    // The endpoint of the main program, and one that the command line asked for, serve others too.
    if (m.standalone && !StartRemoteCtrlServer)
        ktl_remote_ctrl_stop();
    set_rescan(pad, false);
    // Has to come before bind_settings(pad, nullptr): once nothing is bound, it would return
    // without saving.
    tvk_capture_pad_save_session_settings(pad);
    // A broken session does not end the set-up. The operator has been told, and it goes on with
    // what m.session held before.
    tvk_capture_pad_read_session(pad);
    if (m.destroyed)
        return;
    // While the connection is tried, the old scanner's settings are out of use and the scan
    // buttons hidden. They stay so when it fails.
    bind_settings(pad, nullptr);
    const std::shared_ptr<skv_par_t> par = read_settings(pad);
    if (m.destroyed)
        return;
    if (par) {
        // The mode is chosen first, then the session's last settings are laid over the scanner's
        // own, and then the result is checked. It is bound after that, so the widgets see the
        // finished settings.
        skv_par_set_active_mode(par.get(), ktl::SCAN_SETTINGS);
        skv_par_merge_par_str(par.get(), read_last_settings(m.session_name));
        skv_par_check(par.get(), 0);
        m.scanner->set_address(m.address.host, cstr(m.address.proxy).not_empty());
        bind_settings(pad, par);
        capture_pad_viewer_update(pad);
        tvk_status_put(m.status, lingo_get_string("scan_status", "Ready"),
                       TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
    }
    if (m.standalone) // with the session's names
        show_first_pages(pad);
    if (m.active_view) // on a button the space bar would start a scan
        tvk_view_grab_focus(m.active_view);
    LogPrint(1, "tvk_capture_pad_setup: session >%s<\n", m.session_name.c_str());
    // Also without a scanner, so that the session is remembered when its scanner can't be reached.
    write_configuration(pad);
    if (par)
        set_up_hotkeys(pad);
    offer_left_scans(pad);
}

// Gives 0 when the pad is closed and 1 when the operator said no. Without a question it closes at
// once and leaves given_up alone, so the pad's destroy handler keeps the folders of unsaved pages.
int tvk_capture_pad_exit(TvkCapturePad *pad, cstr question) {
    auto &m = pad->m;
    const ktl::ref alive(pad);
    LogPrint(1, "tvk_capture_pad_exit: entry\n");
    if (!question.none()) {
        // One question at most is asked: with unsaved pages the one about losing them replaces the
        // caller's. Either way a yes sets given_up.
        m.given_up = has_unsaved_pages(pad)
                         ? may_drop_pages(pad)
                         : tvk_status_put(m.status, question,
                                          TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION)
                               == TVK_ANSWER_YES;
        if (!m.given_up) {
            LogPrint(1, "tvk_capture_pad_exit: nicht beenden\n");
            if (!m.destroyed)
                tvk_status_put(m.status, "", TVK_STATUS_DISPLAY | TVK_STATUS_NONE);
            return 1;
        }
    }
    // Destroying the window destroys the pad in it, and the pad's handler stops the scan and saves
    // the settings. The reference above keeps the pad's fields valid until this function returns.
    if (m.mainWin)
        gtk_widget_destroy(m.mainWin.get());
    LogPrint(1, "tvk_capture_pad_exit: exit\n");
    return 0;
}
