// Selectors for the user's view, the job template and the scanner.
//
// Each fills itself from the environment's folders, stores the choice, announces it with a signal, and
// follows that signal when the choice is made elsewhere.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// 0 hides it, whoever shows it later.
void scr_combo_set_visible(GtkWidget *combo, int visible);
// Makes the id known to remote control, in place of an earlier one. A peer cannot change the choice.
void scr_combo_set_remote(GtkWidget *combo, cstr remote);
// The same choice as a menu entry, for where the selector itself has no room.
GtkWidget *scr_combo_new_menu_entry(GtkWidget *combo, cstr label);

// Sends "signal-ktl-load-user-view".
GType scr_view_combo_get_type();
GtkWidget *scr_view_combo_new();
inline constexpr auto &scr_view_combo_set_visible = scr_combo_set_visible;
inline constexpr auto &scr_view_combo_set_remote = scr_combo_set_remote;

// Sends "signal-script-templ-changed"; handles "signal-script-set-templ" and
// "signal-script-templ-list-changed". Needs the right "signal-ktl-job-create".
GType scr_templ_combo_get_type();
GtkWidget *scr_templ_combo_new();
inline constexpr auto &scr_templ_combo_set_visible = scr_combo_set_visible;
inline constexpr auto &scr_templ_combo_set_remote = scr_combo_set_remote;

// Sends "signal-script-scanner-changed" with "connect=yes"; handles "signal-script-scanner-list-changed".
GType scr_scanner_combo_get_type();
GtkWidget *scr_scanner_combo_new();
inline constexpr auto &scr_scanner_combo_set_visible = scr_combo_set_visible;
inline constexpr auto &scr_scanner_combo_set_remote = scr_combo_set_remote;
