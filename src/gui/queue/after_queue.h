// Hibernation or power off when the queue has run dry, for a workstation that is left alone with it.
#pragma once

#include <functional>
#include <gtk/gtk.h>

enum : int { FINALIZE_AFTER_NOTHING = 0, FINALIZE_AFTER_HIBERNATE = 1, FINALIZE_AFTER_POWER_OFF = 2 };

namespace ktl {

class after_queue {
public:
    // Handles the two signals that arm it, as long as `widget` lives. Its messages lie over that. `refuse` is
    // asked first; true when it has told the operator why that is not possible.
    void attach(GtkWidget *widget, GtkWidget *status, std::function<bool()> refuse);
    // The toggles of the signals follow.
    void set(int mode);
    // Somebody is at work after all: disarms it, and says so if it was armed.
    void call_off();
    // Does not wait for the system, which may refuse; the operator then reads why. Power off also ends the
    // main program.
    void carry_out();

private:
    GtkWidget *widget_ = nullptr;
    int mode_ = FINALIZE_AFTER_NOTHING;
};

} // namespace ktl
