// Which scanner the window works with: choosing it, connecting it, leaving it for a while, shutting it down.
#include "gui/ktl/commands.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_scanner_cfg.h"
#include "common/status_str.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/scanners/device_finder.h"
#include "gui/scanners/scanner_device.h"
#include "gui/scanners/scanner_edit.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/script/module.h"
#include "gui/signals/hotkey_panel.h"
#include "gui/signals/tvk_status.h"
#include "skv-client/parameters/skv_par.h"

namespace ktl::main_window {

namespace {

// Used when the configuration names no scanner, and for a message that gives neither an address
// nor an ID.
constexpr const char *default_scanner_id = "0000000000";
constexpr std::size_t most_pushed_scanners = 4;

// The editor is set to the file and name of the missing scanner before it runs. Any answer but OK
// gives false, and set_up_scanner stops.
bool define_scanner(TvkKtl *ktl, const std::string &id) {
    GtkWidget *editor = tvk_scanner_edit_new();
    tvk_scanner_edit_set_mode(editor, SCANNER_EDIT_FILE);
    tvk_scanner_edit_set_file(editor, gen_path({KTL_ENV->path_cfg_scanner, id}));
    tvk_scanner_edit_set_name(editor, id);
    tvk_dialog_set_title(TVK_DIALOG(editor), lingo_get_string("ktl", "Scanner ID does not exist, create."));
    return tvk_dialog_run_with_toplevel(TVK_DIALOG(editor), GTK_WIDGET(ktl), true) == TVK_DIALOG_OK;
}

// The window's hotkeys as buttons on the scanner's panel.
void tvk_ktl_set_edip_script(TvkKtl *ktl, const ktl_scanner_cfg_t &scanner) {
    const auto &m = ktl->m;
    // The copy keeps the hotkeys alive during the sending, even if the window gets others
    // meanwhile.
    const std::shared_ptr<hotkey_t> hotkey = m.hotkey;
    if (!hotkey
        || !(global_prop.edip_user_script
             || ktl_env_cfg_get_int(nullptr, "KtlProperties.EdipUserScriptTest", 0)))
        return;
    const std::string tmp = gen_path({m.job_capture_path, "tmp"});
    hotkey_gen_send_edip_user_script(*hotkey, gen_path({tmp, "ktl.edip-scr"}), KTL_REMOTE_PORT, scanner.host,
                                     scanner.proxy, gen_path({tmp, "ktl-edip-script"}));
}

// Takes the scanner by value, because its hardware address may be changed before it is written. A
// failed connection returns null early and leaves scanner_chosen set, so the operator's choice
// still counts at the next attempt.
std::shared_ptr<skv_par_t> connect_scanner(TvkKtl *ktl, const std::string &id, ktl_scanner_cfg_t scanner) {
    std::string mac;
    auto par = ktl_connect_get_skv_par(ktl->m.status, scanner.host, scanner.proxy, scanner.mac, mac);
    if (!par)
        return par;
    // Another scanner may have got the address. Only the operator makes it the one that is meant.
    const bool is_chosen = std::exchange(ktl->m.scanner_chosen, false);
    const bool is_other = skv_is_other_device({scanner.mac, scanner.mac2}, {.r_mac = mac});
    // The file is written only for a reported address that differs from the stored one, and for
    // another device only after the operator chose it. If A is stored and another device reports
    // B, the file keeps A until then. The exchange stands behind the other tests, so scanner.mac
    // changes only when they hold.
    if (!mac.empty() && (is_chosen || !is_other) && mac != std::exchange(scanner.mac, mac)
        && ktl_scanner_cfg_write_file(scanner, nullptr, id) != 0)
        LogPrint(1, "tvk_ktl_scanner_setup: ERROR write scanner >%s<\n", id.c_str());
    tvk_ktl_set_edip_script(ktl, scanner);
    return par;
}

// From messages, which may come over the network, it becomes the name of a file.
bool is_scanner_id(std::string_view id) {
    // An empty name, "a/b" and "../x" are refused, while "lab_2" passes. Any name that begins with
    // two dots is refused, with or without a separator.
    return !id.empty() && id.find_first_of(path_separators) == id.npos && !id.starts_with("..");
}

void store_scanner_id(const std::string &id) {
    ktl_env_cfg_set_str(nullptr, cfg_key::scanner_id, id);
    // The virtual scanner is not remembered here, so the last real one can still be found while it
    // is in use.
    if (id != VIRTUAL_SCANNER_ID)
        ktl_env_cfg_set_str(nullptr, cfg_key::last_scanner_id, id);
}

// The window names itself as the source, by which the handler in add_scanner_commands tells its
// own announcements from those of others.
void announce_scanner(TvkKtl *ktl, bool connect) {
    ktl_script_signal_send("signal-script-scanner-changed", connect ? "connect=yes" : "connect=no",
                           {.src = GTK_WIDGET(ktl)});
}

// An address is defined as a scanner when it is first named. None when the message names nothing usable.
std::optional<std::string> scanner_named_in(const min_lex_msg_t &fields) {
    const bool by_address = min_lex_split_msg_get_id(fields, "ScannerAddress");
    const std::string name = by_address ? min_lex_split_msg_get_str(fields, "ScannerAddress")
                                        : min_lex_split_msg_get_str(fields, "ScannerId", default_scanner_id);
    if (!is_scanner_id(name))
        return std::nullopt;
    if (!by_address)
        return name;
    // The characters for dots and ports are replaced to make the ID, while name and host keep the
    // address as given: "a.b:1" is stored under "a_b_1".
    std::string id = name;
    std::ranges::replace_if(
        id, [](char c) { return c == '.' || c == ':'; }, '_');
    // A scanner that is already defined is left as it is, with whatever was set for it since.
    if (!ktl_scanner_cfg_exist(nullptr, id)
        && ktl_scanner_cfg_write_file({.name = name, .scanner_id = id, .host = name}, nullptr, id) != 0)
        return std::nullopt;
    return id;
}

// Without fields in the message the operator is asked. A cancelled choice is no error and returns
// 0; a message that names no usable scanner returns 1.
int select_scanner(TvkKtl *ktl, const script_signal_call_t &call) {
    if (is_busy(ktl, SIGNAL_FROM_HOTKEY))
        return 0;
    const min_lex_msg_t fields = min_lex_split_msg(call.msg);
    const bool asks = fields.empty();
    const std::optional<std::string> id =
        asks ? choose_scanner(call.src ? call.src : GTK_WIDGET(ktl)) : scanner_named_in(fields);
    if (!id && !asks)
        LogPrint(1, "ktl_script_signal_scanner_select: ERROR no scanner in >%s<\n", call.msg);
    if (!id)
        return !asks;
    if (asks) {
        ktl->m.scanner_chosen = true;
        ktl_connect_clear_cache(); // which knows the scanner that was there before
    }
    // A choice in the dialog always connects. A message connects only when its field "connect" is
    // there and is not "no".
    use_scanner(ktl, *id,
                asks || !equal_ignoring_case(min_lex_split_msg_get_str(fields, "connect", "no"), "no"));
    return 0;
}

void scanner_stack_command(TvkKtl *ktl, cstr msg) {
    auto &m = ktl->m;
    if (msg.none())
        LogPrint(1, "ktl_script_signal_cmd: WARNIG: No msg\n");
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    std::string command = min_lex_split_msg_get_str(fields, "cmd");
    // The command may come as the value of "cmd" or as a key of its own. When several keys are
    // present the last in this list wins, so push-scanner goes before the others.
    for (const char *key : {"pop-scanner-all", "pop-scanner", "push-scanner"})
        if (min_lex_split_msg_get_id(fields, key))
            command = key;

    if (command == "push-scanner") {
        // Storing the present ID again looks idle, but it also records it as the last real
        // scanner.
        store_scanner_id(current_scanner_id());
        // With four entries the stack stays as it is and the present scanner is not added.
        if (m.scanner_stack.size() < most_pushed_scanners)
            m.scanner_stack.push_back({current_scanner_id(), m.mode});
    } else if (command == "pop-scanner" && !m.scanner_stack.empty()) {
        store_scanner_id(m.scanner_stack.back().id);
        // Copied before pop_back, which ends the life of the entry.
        const int mode = m.scanner_stack.back().mode;
        m.scanner_stack.pop_back();
        if (m.job_aktive) {
            // Set before the announcement: set_up_scanner connects when the mode says scan, even
            // though the message says connect=no. A lower mode is raised to the viewer, as a job
            // is open.
            m.mode = std::max<int>(mode, KTL_MODE_VIEWER);
            announce_scanner(ktl, false);
        }
    } else if (command == "pop-scanner-all") {
        m.scanner_stack.clear();
    }
}

int shut_scanner_down(TvkKtl *ktl) {
    const std::string id = current_scanner_id();
    const ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
    // There is no device to switch off behind the virtual scanner or one without an address.
    if (id == VIRTUAL_SCANNER_ID || scanner.host.empty())
        return 0;
    // The job is left first; when that is refused, the scanner stays on.
    if (leave_job(ktl) != 0)
        return 1;
    const auto session = scanner_session(scanner.host, scanner.proxy);
    int error = 0;
    wait_for_scanner(GTK_WIDGET(ktl), *session, [&] {
        // The shutdown is tried even if opening failed. When both fail, the error from opening is
        // reported; when the shutdown succeeds, the earlier one no longer matters.
        const int not_opened = skv_open(session.get());
        error = skv_shutdown(session.get());
        if (error && not_opened) // the cause
            error = not_opened;
        skv_close(session.get());
    });
    if (error)
        show_warning(ktl, status_text(error));
    // A failed shutdown also returns 0, as the operator has been told of it.
    return 0;
}

} // namespace

std::string current_scanner_id() {
    return ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, default_scanner_id);
}

void use_scanner(TvkKtl *ktl, const std::string &id, bool connect) {
    // Stored before the announcement, because set_up_scanner takes the ID from the configuration
    // and not from the signal.
    store_scanner_id(id);
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "ktl_script_signal_scanner_select: ERROR %d write configuration\n", error);
    ktl_script_signal_send("signal-script-scanner-list-changed");
    announce_scanner(ktl, connect);
}

// Returns 1 when the scanner is undefined or the window has gone, else 0. A scanner that can't be
// reached is no failure: the job then opens in viewer mode.
int set_up_scanner(TvkKtl *ktl, bool connect) {
    auto &m = ktl->m;
    const std::string id = current_scanner_id();
    // The window is asked for last, since the dialog in define_scanner may have been open for long
    // and the window closed meanwhile.
    if (!is_scanner_id(id) || (!ktl_scanner_cfg_exist(nullptr, id) && !define_scanner(ktl, id))
        || m.destroyed)
        return 1;
    const ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
    // Kept for later, since enter_mode below replaces the mode.
    const bool was_scanning = m.mode == KTL_MODE_SCAN;
    set_rescan(ktl, false); // what a scanner holds from before is no page of this job
    std::shared_ptr<skv_par_t> par;
    if (!scanner.host.empty()) {
        m.scanner->set_address(scanner.host, scanner.proxy);
        tvk_status_put(m.status, lingo_get_string("scan_status", "Connect"),
                       TVK_STATUS_DISPLAY | TVK_STATUS_WORK);
        if (was_scanning || connect)
            par = connect_scanner(ktl, id, scanner);
    }
    // Connecting can take a while, in which the window may have been closed; nothing below may
    // touch it then.
    if (m.destroyed)
        return 1;
    if (par)
        skv_par_set_active_mode(par.get(), SCAN_SETTINGS);
    // This flag and the slot are both set before the signal, because the scan tool reads the two
    // of them in its handler.
    m.binds_stand_in = id == VIRTUAL_SCANNER_ID && !m.scanner_stack.empty();
    script_module_set_skv_par(par, SCRIPT_SLOT_KTL);
    ktl_script_signal_send("signal-script-settings-init");
    load_settings(ktl, par.get(), id);
    enter_mode(ktl, par ? KTL_MODE_SCAN : KTL_MODE_VIEWER);
    show_ready(ktl);
    // Told only when a scanner was in use and is now lost.
    if (!par && was_scanning) {
        LogPrint(1, "tvk_ktl_open_job: no skv_par set to viewer\n");
        show_notice(ktl,
                    lingo_get_string("common", "Can't get scanner settings. viewer modus") + std::string(". ")
                        + lingo_get_string("ktl", "To scan, connect a scanner with Scan > Choose scanner"));
        tvk_status_put(m.status, lingo_get_string("scan_status", "Ready, viewer mode"),
                       TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
    }
    return 0;
}

void add_scanner_commands(TvkKtl *ktl) {
    add_command(ktl, "signal-script-scanner-changed", [ktl](const script_signal_call_t &call) {
        // Choosing a scanner before the first job is nothing to complain of: the job opens with it.
        if (ktl->m.job_aktive || call.src != GTK_WIDGET(ktl))
            tvk_ktl_scanner_setup(ktl, cstr(call.msg) == "connect=yes");
    });
    add_command(ktl, "signal-ktl-scanner-select",
                [ktl](const script_signal_call_t &call) { return select_scanner(ktl, call); });
    add_command(ktl, "signal-ktl-cmd", [ktl](cstr msg) { scanner_stack_command(ktl, msg); });
    add_command(ktl, "signal-scanner-shutdown", [ktl] { return shut_scanner_down(ktl); });
}

} // namespace ktl::main_window

int tvk_ktl_scanner_setup(TvkKtl *ktl, bool connect) {
    using namespace ktl::main_window;
    if (!ktl->m.job_aktive) {
        show_info(ktl, lingo_get_string("ktl", "INFO: no job loaded"));
        return 1;
    }
    // Asked before change_job, so a busy window keeps both its job and its settings.
    if (is_busy(ktl, SIGNAL_FROM_HOTKEY))
        return 1;
    return change_job(ktl, [&] {
        // The set-up loads the job's settings, which would undo what was changed since the last scan.
        if (tvk_ktl_save_settings(ktl, false) != 0)
            LogPrint(1, "tvk_ktl_scanner_setup: the present settings are lost\n");
        return set_up_scanner(ktl, connect);
    });
}
