#include "gui/editors/register.h"

#include "gui/editors/programs/signal_hotkey_window.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/widget.h"
#include "gui/toolkit/window_habits.h"

void ktl::register_editors() {
    ktl_script_signal_add(nullptr, "signal-hotkey-edit", [editor = weak<>()]() mutable {
        if (!editor)
            editor = tvk_signal_hotkey_new();
        bring_here(GTK_WINDOW(editor.get()));
    });
}
