// What the current user may do. The modes file gives every guarded function the mode bits that may use it.
// For the GTK thread.
#pragma once

#include "base/core/cstr.h"
#include "common/modes.h"

#include <cstdint>
#include <gtk/gtk.h>

// The program's switch. While it is off, as at the start, everything is allowed.
void modes_enable_user_management(bool on);

// Reads the modes file and the switches, unless that is done; the checks do it when they need to. Mode and
// user stay through all three. Always 0.
int modes_init();
int modes_reinit(); // after the file was changed
int modes_deinit();
// Reads whether the user list turns the checks on. A list that is there but cannot be read turns them on.
void modes_init_user_check();

// The user list's switch.
bool modes_check_enabled();
void modes_set_enable_modes(bool on);

// 0 when refused, also when the modes file cannot be read; else the function's flags, 1 as a rule. A function
// without an entry is open to everybody who is logged in, no name to the supervisor.
std::uint32_t modes_check(cstr name);
// The same, but a refusal may first ask for the login of somebody who has the right. The caller restores mode
// and user afterwards.
std::uint32_t modes_check_login(GtkWidget *parent, cstr name);
// The modes file grants the function to somebody; true also while user management is off.
bool modes_mode_exist(cstr name);
// The user has the right that guards this signal, or none does, or the signal offers a login. A key stands
// for a button of the control bar, and so needs the right that shows that one too.
bool modes_may_send(cstr signal, bool by_hotkey = false);
bool modes_is_supervisor();

// A widget that is insensitive for lack of a right says so in its tooltip.
void modes_set_sensitive(GtkWidget *widget, bool sensitive, bool has_right);
void modes_show_right(GtkWidget *widget, bool has_right); // the tooltip alone
