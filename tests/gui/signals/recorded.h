#pragma once

#include "gui/signals/ktl_script_signal.h"

namespace ktl::test {

// The program that its editor gets after the operator has recorded what `act` does.
inline std::string recorded(GtkWidget *owner, const std::function<void()> &act) {
    std::string program;
    ktl_script_signal_add(owner, "signal-ktl-edit-hotkey", [&](cstr text) { program = text.str(); });
    ktl_script_signal_send("signal-script-record", "on");
    act();
    ktl_script_signal_send("signal-script-record", "off");
    ktl_script_signal_rem(owner, "signal-ktl-edit-hotkey");
    return program;
}

} // namespace ktl::test
