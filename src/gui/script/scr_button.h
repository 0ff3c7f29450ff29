// Buttons that send a named signal and follow it: its states, its sensitivity, its on and off.
//
// A button whose signal is switched off stays hidden. In a toolbar a button has no relief and takes no focus.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// ScrButton sends its signal when it is clicked.
GType scr_button_get_type();
#define SCR_IS_BUTTON(object) G_TYPE_CHECK_INSTANCE_TYPE(object, scr_button_get_type())
GtkWidget *scr_button_new();
void scr_button_set_signal(GtkWidget *button, cstr signal);
// The id under which remote control clicks it, in place of an earlier one; none for no id.
void scr_button_set_remote(GtkWidget *button, cstr remote);
// A named icon, above the label.
void scr_button_set_icon(GtkWidget *button, cstr icon);
void scr_button_set_label(GtkWidget *button, cstr label);
// 0 hides it, whoever shows it later. 1 allows it to be shown again, but does not show it.
void scr_button_set_visible(GtkWidget *button, int visible);

// ScrToggleButton sends "1" or "0", and takes these as value updates without sending.
GType scr_toggle_button_get_type();
GtkWidget *scr_toggle_button_new();
inline constexpr auto &scr_toggle_button_set_signal = scr_button_set_signal;
void scr_toggle_button_set_remote(GtkWidget *button, cstr remote);
inline constexpr auto &scr_toggle_button_set_icon = scr_button_set_icon;
inline constexpr auto &scr_toggle_button_set_label = scr_button_set_label;
inline constexpr auto &scr_toggle_button_set_visible = scr_button_set_visible;
// One choice of a group: a click never switches it off, and always sends "1".
void scr_toggle_button_set_radio(GtkWidget *button, int radio);

// ScrRadioButton is a member of a GTK radio group.
GType scr_radio_button_get_type();
GtkWidget *scr_radio_button_new();
