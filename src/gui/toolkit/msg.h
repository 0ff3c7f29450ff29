// Messages from other threads to widgets and to the objects under remote control. They are delivered by the
// main loop, in the order in which they were posted.
#pragma once

#include "base/net/remote_ctrl.h"

#include <gtk/gtk.h>
#include <memory>

// Emits a signal with one pointer argument and does not wait for that. The message keeps the data alive,
// delivered or not; the handler only borrows it. A widget that is no longer realized by then gets nothing.
// The caller must know that the widget exists at the time of the call. No program needs this at present.
void thread_signal_emit(GtkWidget *widget, cstr signal, std::shared_ptr<void> data);

// Calls the set or get function of an object and waits for its answer. None when the object is gone, and when
// `stop` is raised or the program ends before the answer.
std::optional<std::string> msg_remote_send(const std::shared_ptr<remote_ctrl_entry_t> &entry, int akt,
                                           cstr value, bool set, const ktl::stop_flag &stop);
