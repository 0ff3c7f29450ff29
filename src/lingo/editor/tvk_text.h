// The texts of one item: a comment and a translation for each of the two languages being edited.
#pragma once

#include "base/formats/lingo_source.h"

#include <functional>
#include <gtk/gtk.h>

// `edited` is called for every change that the translator makes.
GtkWidget *tvk_text_new(std::function<void()> edited);

// Takes the edits back, then shows the item, which gets the entries that it lacks. The item must last until
// another or none is shown.
void tvk_text_set(GtkWidget *widget, const lingo_source_t &source, item_t &item, cstr group, int position);
void tvk_text_clear(GtkWidget *widget);
// Takes the edited panes back into the item and marks it as changed.
void tvk_text_update(GtkWidget *widget);

// The text as GTK can show it. One that is no UTF-8 is reported on standard output and in the log.
std::string lingo_check_utf8(const char *where, int position, const char *what, const std::string &text);
