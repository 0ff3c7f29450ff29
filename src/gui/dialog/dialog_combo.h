// A combo box whose rows carry a value, a help text and an id, and can be filtered.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>

GtkWidget *tvk_dialog_combo_new();

// `filter` is the row's mask; `data` stays the caller's.
void tvk_dialog_combo_add_entry(GtkWidget *combo, cstr display, cstr value, cstr help, int id,
                                unsigned filter = 0, void *data = nullptr);
void tvk_dialog_combo_clr(GtkWidget *combo);
// From now on shows only the rows whose mask is 0 or shares a bit with this one.
void tvk_dialog_combo_box_refilter(GtkWidget *combo, unsigned mask);

// Of the active row. Without one, and for an empty text: none, null or -1.
std::optional<std::string> tvk_dialog_combo_get_display_string(GtkWidget *combo);
std::optional<std::string> tvk_dialog_combo_get_string(GtkWidget *combo);
std::optional<std::string> tvk_dialog_combo_get_help(GtkWidget *combo);
int tvk_dialog_combo_get_id(GtkWidget *combo);
void *tvk_dialog_combo_get_data(GtkWidget *combo);

// Make the first visible row with this value or id active, else the first of all.
void tvk_dialog_combo_set_entry_by_string(GtkWidget *combo, cstr value);
void tvk_dialog_combo_set_entry_by_id(GtkWidget *combo, int id);
