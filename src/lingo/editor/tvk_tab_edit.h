// The used items of a translation source as a table, with a filter above it and the selected item's texts
// beside.
#pragma once

#include "base/formats/lingo_source.h"

#include <functional>
#include <gtk/gtk.h>

struct tab_edit_owner {
    GtkAccelGroup *accelerators;                        // gets Ctrl+F and Alt+M
    std::function<void()> edited;                       // the translator changed a text or a ready mark
    std::function<void(const std::string &)> new_group; // the selection came into another group
};

// Shows the first item, and clears the changed mark of all. The source must outlast the widget.
GtkWidget *tvk_tab_edit_new(lingo_source_t &source, tab_edit_owner owner);

// Takes the texts that are being edited back into the source.
void tvk_tab_edit_update(GtkWidget *widget);
// Among the rows as they are shown. Previous and next need a selected row.
enum class tab_edit_move { first, previous, next, last };
void tvk_tab_edit_move(GtkWidget *widget, tab_edit_move move);
// After the source's texts or languages have changed: shows them, and goes to the first row.
void tvk_tab_edit_refresh(GtkWidget *widget);
void tvk_tab_edit_list_focus(GtkWidget *widget);
// Shows only the items that lack a text in one of the two languages, or all again.
void tvk_tab_edit_empty(GtkWidget *widget, bool only_untranslated);

namespace ktl {

// A flat button with one of GTK's own icons.
GtkWidget *stock_button(const char *stock, cstr tooltip, GtkIconSize size, bool toggles = false);

} // namespace ktl
