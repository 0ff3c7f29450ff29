// A combo box whose rows pair a text with the value of a setting. It emits "par-changed" with "changed".
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_par_combo_get_type();
GtkWidget *tvk_par_combo_new();
void tvk_par_combo_add(GtkWidget *combo, cstr text, cstr value);
void tvk_par_combo_clear(GtkWidget *combo);
// The first row with that value in any case, else the first row.
void tvk_par_combo_set_active_par(GtkWidget *combo, cstr value);
std::optional<std::string> tvk_par_combo_get_active_par(GtkWidget *combo);
// Whether the text or the value of any row contains this, which is in lower case.
bool tvk_par_combo_search(GtkWidget *combo, cstr text);

namespace ktl {

// Whether the text, put into lower case, contains `part`.
bool contains_lowered(cstr text, cstr part);

} // namespace ktl
