// The status bar of a window, a coloured line and a sign that work goes on, and the one call through which
// every part of the program reports to the operator.
#pragma once

#include "base/core/cstr.h"
#include "common/ui_port.h" // the TVK_STATUS_ flags and TVK_ANSWER_ codes
#include "gui/signals/ktl_script_signal.h"

#include <cstdio>
#include <functional>
#include <gtk/gtk.h>

struct TvkStatus;
GType tvk_status_get_type();
#define TVK_IS_STATUS(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_status_get_type())

// Of those that live, the one made last is the program's default.
GtkWidget *tvk_status_new();
// The SIGNAL_APP_ bits of the messages that it takes from "signal-ktl-status-put"; at first SIGNAL_APP_KTL.
void tvk_status_set_app(GtkWidget *status, unsigned app);

// Switches the animation, shows the text if there is one, and with a popup flag waits for the operator. From
// any thread; another one than GTK's waits only for a popup, and may name a widget that is gone. Null is the
// default widget; when there is none, the text comes in a message box.
//
// TVK_ANSWER_YES or TVK_ANSWER_NO for a question; 0 otherwise, also when it could not be asked; 1 when the
// GTK thread names something that is no status widget.
int tvk_status_put(GtkWidget *widget, cstr msg, unsigned flags);

// How a part that owns no status bar reports.
using status_func_t = std::function<int(cstr msg, unsigned flags)>;
// The function that reports to this widget.
status_func_t tvk_default_status_func(GtkWidget *widget);
// An empty function reports to the default widget; with "DebugFlags.PedanticMode" it is an error.
int tvk_status_func_call(const status_func_t &func, cstr msg, unsigned flags);

// The names of the flags, one a line.
void tvk_status_print_flags(std::FILE *stream, unsigned flags);

// The user data of a status signal without message.
struct ktl_script_status_msg_t {
    unsigned display = 0; // TVK_STATUS_ flags
    const char *ptr = nullptr;
};
// The handler of "signal-ktl-status-put", whose message has the fields "app", "msg" and "flags". Add it with
// a status widget as `dst` to serve another name.
int tvk_status_msg_script_signal(const script_signal_call_t &call);
