// What the steps of a hotkey program are picked from: the words of the language and the signals of a signal
// file. It emits "signal-insert" and "signal-append" when the operator wants the selected one.
#pragma once

#include "cfg/ktl_cfg.h"
#include "gui/editors/programs/hotkey_source.h"

#include <gtk/gtk.h>

GType tvk_signal_list_get_type();
GtkWidget *tvk_signal_list_new();

// Null lists only the words.
void tvk_signal_list_load(GtkWidget *list, ktl_cfg_t *signals);
// Only what has one of these SIGNAL_FLAG_ bits is listed, with all bits everything; at first the words and
// what is meant for users.
void tvk_signal_list_set_policy(GtkWidget *list, mask_t policy);
// The selected entry, without a message.
std::optional<ktl::hotkey_step> tvk_signal_list_get(GtkWidget *list);
