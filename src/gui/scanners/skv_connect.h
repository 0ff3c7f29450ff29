// The dialog that reaches a scanner, and offers to wake it when `scanner_wakeup` is on.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

enum : int {
    SKV_CONNECT_STATUS_UNKNOWN = 0,
    SKV_CONNECT_STATUS_CONNECTED = 1,
    SKV_CONNECT_STATUS_FAILED = 2,
    SKV_CONNECT_STATUS_ABORT = 3,
    SKV_CONNECT_STATUS_CLOSED = 5 // with Close, in a stand-alone program
};

// Runs it to its end, modal over the window of `parent`, which may be null. None unless the scanner is
// connected; then its MAC address: from its host name, else `mac`, else empty. `advice` tells the operator
// how to go on where the dialog gives up.
std::optional<std::string> tvk_try_skv_connect(GtkWidget *parent, cstr host, cstr proxy, cstr mac,
                                               int *status = nullptr, cstr advice = nullptr);

// For the whole process.
void tvk_skv_connect_set_standalone(bool standalone);
// The dialog closes by itself where it could only offer Close, and wakes a scanner without asking.
void tvk_skv_connect_set_auto_close(bool auto_close);

GType tvk_skv_connect_get_type();

// Entry of the test harness: the dialog for the simulated scanner on this machine.
int main_skv_connect(int argc, char **argv);
