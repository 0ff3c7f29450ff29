// Small services of all windowed programs.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <gtk/gtk.h>
#include <source_location>
#include <string>

// Starts GTK, with the default theme and the logo for all windows; once a process.
void ktl_gtk_init(int *argc, char ***argv);
void ktl_gtk_main(std::source_location at = std::source_location::current());
// For the "destroy" of a program's window: ends the innermost gtk_main.
void misc_destroy();

// Hands the address to the first opener or browser that takes it; false when none does.
bool glade_util_url_show(cstr url);

// "gerror(domain:code): prefix: name of the code, message"
void tvk_printf_gerror(std::FILE *stream, cstr prefix, const GError *error);

// For the "key-press-event" of an entry that holds a file name: true for a key that must not get there.
bool entry_file_char_event(const GdkEventKey *event);

namespace ktl {

// The window that a widget lies in; null for none, and for a widget that is in no window.
GtkWindow *window_of(GtkWidget *widget);
// At least so wide; unlike a size request it lets a longer text take the room it needs.
void set_min_width(GtkWidget *widget, int width);
// What the window manager is to draw around it.
void set_decorations(GtkWidget *window, GdkWMDecoration decorations);
// Runs a GtkDialog as a modal_loop does: its response, or GTK_RESPONSE_CANCEL. Hold a `ref` to it.
int run_gtk_dialog(GtkWidget *dialog, GtkWidget *parent);
// Opens the address as glade_util_url_show does.
GtkWidget *link_button(cstr uri, cstr label);
// A spin button takes what was typed only when it is left, and a key does its work without that: call this
// before the value of one within `parent` counts.
void take_typed_number(GtkWidget *parent);
// What was typed into a field, or pasted, for names and values: tabs and line breaks become blanks, and none
// at its end.
std::string line_in(GtkWidget *entry);
// A page's name as it is read: its number and its ending stand behind a name in Hebrew or Arabic letters.
std::string in_order_of_file_name(std::string name);
// What GTK can show of bytes from a file or a peer: anything that is no UTF-8 becomes U+FFFD.
std::string valid_utf8(std::string_view bytes);

} // namespace ktl
