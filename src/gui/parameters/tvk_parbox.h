// All settings of a scanner as a list with a search line, and the window "Scanner Settings" around it.
//
// A row has the setting's label, its control and a box that locks it. For the main thread.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <cstdint>
#include <gtk/gtk.h>

enum : std::uint32_t {
    TVK_PARBOX_ALL_ON = 0x04,      // "All settings" is pressed; it and Close are hidden
    TVK_PARBOX_ONLY_LISTED = 0x08, // only the settings that the order names
    TVK_PARBOX_LOCK_COLUMN = 0x10,
    TVK_PARBOX_NO_ALL_BUTTON = 0x20,
    TVK_PARBOX_NO_SCROLL = 0x40,
    TVK_PARBOX_FIXED_SIZE = 0x80, // of the window
    TVK_PARBOX_ALL = 0x100,       // also the settings that have controls elsewhere
    TVK_PARBOX_NO_SEARCH = 0x200,
    TVK_PARBOX_SELECT_BUTTON = 0x400,
    TVK_PARBOX_CANCEL_BUTTON = 0x800,
    TVK_PARBOX_NO_CLOSE_BUTTON = 0x1000
};

struct TvkParBox;
GType tvk_parbox_get_type();
// Close, Select and Cancel destroy the window that it lies in.
GtkWidget *tvk_parbox_new(std::uint32_t flags);
// Builds the rows anew; null leaves none.
void tvk_parbox_set_skv_par(GtkWidget *parbox, std::shared_ptr<skv_par_t> par);

void tvk_parbox_set_flags(GtkWidget *parbox, std::uint32_t flags);
void tvk_parbox_clr_flags(GtkWidget *parbox, std::uint32_t flags);
// Usable without the right "EnableParameterBox".
void tvk_parbox_set_ignore_modes(GtkWidget *parbox, bool ignore);
// The heading of the lock column.
void tvk_parbox_set_label_fixed(GtkWidget *parbox, cstr text);
// From now on "signal-script-settings-init" binds it to that slot of the script module.
void tvk_parbox_set_slot(GtkWidget *parbox, int slot);

// These act at the next binding.
// Rows also have the raw name and values, and there is an Info button.
void tvk_parbox_set_native(GtkWidget *parbox, bool native);
// Which rows, in which order and on which pages: see parbox_order.h.
void tvk_parbox_set_order(GtkWidget *parbox, cstr order);
// The least widths of the columns.
struct tvk_parbox_sizes_t {
    int label = 180, setting = 200, fixed = 80;
};
void tvk_parbox_set_sizes(GtkWidget *parbox, tvk_parbox_sizes_t sizes);

// The window, a TvkTop. Escape destroys it.
GType tvk_parbox_top_get_type();
GtkWidget *tvk_parbox_top_new(std::uint32_t flags);
// Its list, for the calls above.
GtkWidget *tvk_parbox_top_get_parbox(GtkWidget *top);
void tvk_parbox_top_set(GtkWidget *top, std::shared_ptr<skv_par_t> par);
void tvk_parbox_top_set_native(GtkWidget *top, bool native);
void tvk_parbox_top_set_order(GtkWidget *top, cstr order);
void tvk_parbox_top_set_ignore_modes(GtkWidget *top, bool ignore);
void tvk_parbox_top_set_label_fixed(GtkWidget *top, cstr text);
