/*
 * Arms hibernation or power off from two toggles and runs the matching system command later. Both
 * toggles end in one handler, and set() is where that handler, call_off() and carry_out() change
 * the mode, so at most one toggle shows as on. carry_out() disarms first, leaves the command to a
 * background thread and has the outcome handled on the main thread again.
 */
#include "gui/queue/after_queue.h"

#include "base/core/log.h"
#include "base/process/aside.h"
#include "base/process/child.h"
#include "base/text/lingo.h"
#include "gui/signals/command.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

namespace ktl {

namespace {

constexpr const char *hibernation_signal = "signal-finalize-hibernation-after-finalize";
constexpr const char *power_off_signal = "signal-finalize-shutdown-after-finalize";

// As a rule it is not in a user's PATH.
std::string shutdown_program() {
    std::unique_ptr<gchar, decltype(&g_free)> found(g_find_program_in_path("shutdown"), g_free);
    return found ? found.get() : "/usr/sbin/shutdown";
}

// Without a parent the box does not wait, and the queue goes on unattended.
void tell_of_refusal(int mode, const std::string &reason) {
    const std::string text = mode == FINALIZE_AFTER_POWER_OFF
                                 ? lingo_get_string("finalize", "The system refused to shut down.")
                                 : lingo_get_string("finalize", "The system refused to hibernate.");
    tvk_status_msg(nullptr, icon_get("dlg_error"), text + '\n' + valid_utf8(reason));
}

} // namespace

void after_queue::attach(GtkWidget *widget, GtkWidget *status, std::function<bool()> refuse) {
    widget_ = widget;
    // The handlers outlive this loop, so each keeps its own copy of the mode as `wanted`, and of
    // `refuse`.
    for (auto [signal, mode] : {std::pair(hibernation_signal, FINALIZE_AFTER_HIBERNATE),
                                std::pair(power_off_signal, FINALIZE_AFTER_POWER_OFF)})
        add_command(widget, tvk_default_status_func(status), signal, [=, this, wanted = mode](cstr msg) {
            if (msg.none())
                return 1;
            // `refuse` is asked just when the message starts with '1'. Any other message, or a
            // refusal, ends in FINALIZE_AFTER_NOTHING, whichever action was armed before.
            const bool arms = msg.view().starts_with('1') && !refuse();
            set(arms ? wanted : FINALIZE_AFTER_NOTHING);
            if (mode_ == FINALIZE_AFTER_POWER_OFF)
                tvk_msg_box(
                    widget_,
                    lingo_get_string(
                        "finalize",
                        "Shutdown after finalize.\nPlease close all applications.\nOtherwise data will be lost."));
            return 0;
        });
}

void after_queue::set(int mode) {
    mode_ = mode;
    ktl_script_signal_update(hibernation_signal, mode == FINALIZE_AFTER_HIBERNATE ? "1" : "0");
    ktl_script_signal_update(power_off_signal, mode == FINALIZE_AFTER_POWER_OFF ? "1" : "0");
}

void after_queue::call_off() {
    if (mode_ == FINALIZE_AFTER_HIBERNATE)
        tvk_msg_box(widget_, lingo_get_string("finalize", "Hibernation after finalize was deactivated.\n"));
    else if (mode_ == FINALIZE_AFTER_POWER_OFF)
        tvk_msg_box(widget_, lingo_get_string("finalize", "Shutdown after finalize was deactivated.\n"));
    set(FINALIZE_AFTER_NOTHING);
}

void after_queue::carry_out() {
    // A copy, because set() clears mode_ before the thread and its messages need to know the
    // action.
    int mode = mode_;
    if (mode == FINALIZE_AFTER_NOTHING)
        return;
    set(FINALIZE_AFTER_NOTHING);
    std::vector<std::string> command = {"systemctl", "hibernate"};
    if (mode == FINALIZE_AFTER_POWER_OFF)
        command = {shutdown_program(), "-h", "now"};
    // Captures the local copies and no member, so the work does not depend on this object staying
    // alive.
    run_aside([=] {
        std::string reason;
        const bool obeys = run_child(command, [&](std::string_view bytes, child_stream) {
                               keep_last_lines(reason, bytes);
                           }).ok();
        LogPrint(1, "finalize: action %d after the queue %s\n%s", mode, obeys ? "started" : "FAILED",
                 reason.c_str());
        // The boxes and signals belong to the main thread. The exit is sent once the power off
        // command has succeeded; after hibernation the program simply goes on.
        post_to_main_thread([=] {
            if (!obeys)
                tell_of_refusal(mode, reason);
            else if (mode == FINALIZE_AFTER_POWER_OFF)
                ktl_script_signal_send("signal-ktl-exit", "quick");
        });
    });
}

} // namespace ktl
