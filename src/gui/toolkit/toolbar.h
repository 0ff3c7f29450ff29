// Items at the end of a toolbar. `icon`, `text` and `tooltip` may be null.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>

GtkToolItem *tvk_toolbar_append_space(GtkWidget *toolbar); // a line

// A line, a tool button of one of three kinds, or `widget` itself. A radio button joins the group of the item
// `widget`, or starts one. The item is shown.
GtkToolItem *tvk_toolbar_append_element(GtkWidget *toolbar, GtkToolbarChildType type, GtkWidget *widget,
                                        cstr text, cstr tooltip, GtkWidget *icon);

// Where the toolbar is too narrow for the item, its arrow opens a menu with what `make` gives: a new menu
// item. Without one the item would be lost.
void tvk_toolbar_set_menu_entry(GtkToolItem *item, std::function<GtkWidget *()> make);
// Such an entry, which presses the button.
GtkWidget *tvk_toolbar_new_button_entry(GtkWidget *button, cstr label);
