/*
 * Carries out the script signals for login, temporary login, logout and user management. A login
 * goes through login_loop, which opens the dialog again as long as the mode is 0, the value that
 * log_out sets. A logout stops running work, clears the user and then sends the login signal, so
 * it ends in the same loop. Ordinary logins and logouts are handed to when_free and may run later,
 * while the temporary login starts at once. Two flags keep a second login or management window
 * from opening beside the first.
 */
#include "gui/users/user_commands.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"
#include "gui/users/login.h"
#include "gui/users/user_edit.h"
#include "gui/users/user_management.h"

#include <algorithm>

namespace {

using when_free_t = std::function<void(std::function<void()>)>;

// A peer or a hotkey program may ask for one of these windows while it is open.
bool is_logging_in = false, is_managing = false;

// The window that the call names for it, else the widget it came from, else its target, which the
// login takes as the main window.
GtkWidget *parent_of(const script_signal_call_t &call) {
    return call.parent ? call.parent : call.src ? call.src : call.dst;
}

// What a login needs of the call, copied out because when_free may run the step after the call is
// over. The windows are held weakly, since they can be closed while it waits.
struct login_t {
    // A message without a readable number counts as 1, which means Exit and no Cancel; 3 brings
    // both buttons.
    explicit login_t(const script_signal_call_t &call)
        : policy(unsigned(ktl::read_c_int(call.msg, 16).value_or(TVK_LOGIN_WITH_EXIT))),
          main_window(call.dst),
          parent(parent_of(call)) {}

    unsigned policy;
    ktl::weak<> main_window, parent;
};

// Until somebody is logged in, or the program ends.
void login_loop(const login_t &login, bool temporary, const std::function<void()> &exit) {
    // The order matters: with the checks off the flag must not be set, as nothing would clear it
    // and later logins would be turned away.
    if (!modes_check_enabled() || std::exchange(is_logging_in, true))
        return;
    const auto &[policy, main_window, parent] = login;
    int response;
    // Cancel ends the loop while somebody is still logged in, as a temporary login may find it.
    // After a logout the mode is 0, and Cancel brings the window back.
    do {
        // Looked up anew in each round, for the parent may be gone by then and the main window
        // takes its place.
        response =
            tvk_login_run(parent ? parent.get() : main_window.get(), KTL_ENV->file_dst_user_list, policy);
        modes_reinit(); // the window may have waited over night, while a colleague changed the rights
        if (response == TVK_LOGIN_EXIT) {
            // Set first, so that exit() already finds it.
            global_prop.ktl_exit_quick = 1;
            exit();
        } else if (response == TVK_LOGIN_OK && !temporary) {
            ktl_script_signal_send("signal-script-user-changed");
        }
        LogPrint(1, "ktl_script_signal_login: 0x%08x:%d\n", modes_get_mode(), global_prop.ktl_exit.load());
    } while (modes_get_mode() == 0 && response != TVK_LOGIN_EXIT && !global_prop.ktl_exit && main_window);
    is_logging_in = false;
}

// Says so to an operator who chose the command; the program sends it at every start.
bool is_switched_off(const script_signal_call_t &call) {
    // Taken before modes_reinit, as the change shows only in the difference between the two
    // states.
    const bool was_on = modes_check_enabled();
    modes_reinit(); // a colleague may have switched it
    if (was_on != modes_check_enabled())
        ktl_script_signal_send("signal-script-user-changed");
    if (modes_check_enabled())
        return false;
    if (call.src)
        tvk_status_msg_box(call.dst, TVK_STATUS_INFO,
                           lingo_get_string("common", "User Management is disabled"));
    return true;
}

void log_out() {
    // Or they would go on behind the login.
    ktl_script_signal_send("signal-batch-stop");
    signal_hotkey_stop_others();
    // Comes before both signals: whoever hears of the change finds mode 0, and login_loop goes on
    // asking until a login sets another.
    modes_set_mode(0);
    modes_set_user("None");
    ktl_script_signal_send("signal-script-user-changed");
    ktl_script_signal_send("signal-ktl-login");
}

// Shows a user his own entry and asks for the old password too. The new one is written if the
// entry is still the one that was shown.
void change_own_password(GtkWidget *parent) {
    const std::string &list = KTL_ENV->file_dst_user_list;
    const auto file = ktl_cfg_open_read(list);
    // Read with the same defaults as in user_file_change, so that an entry without "enabled" does
    // not look changed when the two are compared.
    const std::vector<user_t> users = file ? user_file_read(*file, {.enabled = 0}) : std::vector<user_t>();
    const auto own = std::ranges::find(users, modes_get_user(), &user_t::name);
    if (own == users.end()) {
        tvk_msg_box(parent, lingo_get_string("common", "Please login as KTL Supervisor"));
        return;
    }
    const ktl::weak<> window = parent;
    const std::optional<user_t> edited =
        tvk_user_edit_run(parent, TVK_USER_EDIT_PASSWD, *own, false, [](auto &) { return nullptr; });
    // New password fields left blank keep the stored hash, and then there is nothing to write.
    if (!edited || edited->passwd == own->passwd)
        return;
    bool is_changed = false;
    // The list is opened anew inside the update and the change is made in that, so what others
    // saved while the dialog was open is not overwritten with the old reading.
    const int error = ktl::update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> fresh = ktl_cfg_new(list, mode);
        is_changed = !fresh->error && user_file_change(*fresh, *own, edited);
        return fresh;
    });
    if (error)
        tvk_error_box(window.get(),
                      lingo_get_string("user-list", "The file could not be saved:") + ("\n" + list));
    else if (!is_changed)
        ktl::tell_changed_meanwhile(window.get(), {own->name});
}

// With the checks off the list opens after a notice; with them on, a supervisor gets the list and
// anybody else the dialog for his own password.
void manage_users(const script_signal_call_t &call, const when_free_t &when_free) {
    const ktl::weak<> parent = parent_of(call);
    const bool was_on = modes_check_enabled();
    if (was_on)
        LogPrint(1, "UserManagement: %d\n", modes_is_supervisor());
    // Each way out below has to clear the flag, or the management could not be opened again.
    if (std::exchange(is_managing, true))
        return;
    if (was_on && !modes_is_supervisor()) {
        change_own_password(parent.get());
        is_managing = false;
        return;
    }
    if (!was_on)
        tvk_status_msg_box(parent.get(), TVK_STATUS_INFO,
                           lingo_get_string("common", "User Management is disabled"));
    // Tested again here, because the window may go while the notice is open.
    if (parent)
        tvk_user_list_dialog_run(parent.get());
    is_managing = false;
    if (global_prop.ktl_exit)
        return;
    // was_on is the state from before the dialog, so this is the case where the checks were
    // switched on meanwhile.
    if (!was_on && modes_check_enabled())
        when_free(log_out); // whoever sits here has not said who he is
    else
        ktl_script_signal_send("signal-script-user-changed");
}

} // namespace

void ktl::register_user_commands(GtkWidget *main_window, std::function<void()> exit, when_free_t when_free) {
    using call_t = const script_signal_call_t &;
    ktl_script_signal_add(main_window, "signal-ktl-login", [exit, when_free](call_t call) {
        if (!is_switched_off(call))
            when_free([exit, login = login_t(call)] { login_loop(login, false, exit); });
    });
    // Needs no is_switched_off: login_loop returns by itself when the checks are off, and says
    // nothing.
    ktl_script_signal_add(main_window, "signal-ktl-login-temp",
                          [exit](call_t call) { login_loop(login_t(call), true, exit); });
    ktl_script_signal_add(main_window, "signal-ktl-logout", [when_free](call_t call) {
        if (!is_switched_off(call)) // or nobody could log in again
            when_free(log_out);
    });
    ktl_script_signal_add(main_window, "signal-ktl-user-list",
                          [when_free](call_t call) { manage_users(call, when_free); });
}
