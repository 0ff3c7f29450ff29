/*
 * Wraps a signal handler in a check of the user's rights and registers it for an owner widget. The
 * check is made anew at each call, so the handler stays registered whatever it says. A refusal is
 * logged, told through `say` and answered with 1.
 */
#include "gui/signals/command.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/widget.h"

script_signal_func_t ktl::behind_right(gpointer owner, status_func_t say, cstr signal,
                                       script_signal_func_t func) {
    return [owner = static_cast<GtkWidget *>(owner), say = std::move(say), name = signal.str(),
            func = std::move(func)](const script_signal_call_t &call) {
        // Holds the owner until the call returns, even if `func` destroys it.
        const ref alive(owner);
        if (modes_may_send(name, call.flags & SIGNAL_FROM_HOTKEY))
            return func(call);
        LogPrint(1, "INFO: no right to send >%s<\n", name.c_str());
        say(lingo_get_string("ktl", "You have no right to this command"),
            TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
        return 1;
    };
}

void ktl::add_command(gpointer owner, status_func_t say, cstr signal, script_signal_func_t func) {
    ktl_script_signal_add(owner, signal, behind_right(owner, std::move(say), signal, std::move(func)));
}
