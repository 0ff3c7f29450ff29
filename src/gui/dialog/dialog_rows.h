// Labelled fields and buttons in the standard widths.
//
// The tvk_box_ calls add to any box. The tvk_dialog_ calls take null for the dialog's usual box, and an edit
// of their field marks the dialog as changed. Without a name a row has no label.
#pragma once

#include "gui/dialog/tvk_dialog.h"

#include <functional>

// In pixels, at the operator's dialog scale.
int dialog_get_label_x_size();
int dialog_get_entry_x_size();
int dialog_get_combo_x_size();
int dialog_get_button_x_size();

struct dialog_row_t {
    GtkWidget *row, *label, *field;
};

dialog_row_t tvk_box_add_widget(GtkWidget *box, GtkWidget *widget, cstr name); // at its own width
dialog_row_t tvk_box_add_index_entry(GtkWidget *box, cstr name, unsigned policy);
dialog_row_t tvk_box_add_spin_button(GtkWidget *box, cstr name, double val, double min, double max,
                                     int digits);
dialog_row_t tvk_box_add_check_button(GtkWidget *box, cstr name, cstr tip);
// "_" marks the mnemonic. `clicked` may be empty; it is called no more once the button is destroyed.
GtkWidget *tvk_box_add_button(GtkWidget *box, cstr name, cstr tip, std::function<void()> clicked);
GtkWidget *tvk_box_add_link_button(GtkWidget *box, cstr name, cstr uri, cstr tip);

// Usually in the user area. The widget and the label are not watched.
dialog_row_t tvk_dialog_add_widget(TvkDialog *dialog, GtkWidget *box, GtkWidget *widget, cstr name);
dialog_row_t tvk_dialog_add_label(TvkDialog *dialog, GtkWidget *box, cstr name, cstr text,
                                  GtkJustification justify = GTK_JUSTIFY_LEFT);
dialog_row_t tvk_dialog_add_entry(TvkDialog *dialog, GtkWidget *box, cstr name, bool visibility = true);
dialog_row_t tvk_dialog_add_index_entry(TvkDialog *dialog, GtkWidget *box, cstr name, unsigned policy);
dialog_row_t tvk_dialog_add_combo_box(TvkDialog *dialog, GtkWidget *box, cstr name); // see dialog_combo.h

// Usually in the button area.
dialog_row_t tvk_dialog_add_spin_button(TvkDialog *dialog, GtkWidget *box, cstr name, double val, double min,
                                        double max, int digits);
dialog_row_t tvk_dialog_add_check_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr tip);
GtkWidget *tvk_dialog_add_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr tip,
                                 std::function<void()> clicked);
// The button that Return in a field presses, while it is sensitive.
GtkWidget *tvk_dialog_add_default_button(TvkDialog *dialog, cstr name, cstr tip,
                                         std::function<void()> clicked);
GtkWidget *tvk_dialog_add_link_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr uri, cstr tip);

namespace ktl {
// Of a spin button, also while the operator is still typing in it.
int typed_number(GtkWidget *spin);
} // namespace ktl

// Lets the operator choose a file for an entry, which gets its path, or with `cut_path` its name.
void tvk_dialog_read_file_sel(GtkWidget *entry, cstr path, cstr file, cstr title, bool cut_path);
// Lets him choose where to save, proposing the entry's text. The result ends in `ext`; the entry gets the
// name without it.
std::optional<std::string> tvk_dialog_entry_file_sel_write(GtkWidget *entry, cstr title, cstr path, cstr ext);
