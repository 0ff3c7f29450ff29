// The pieces that windows are laid out from, so that all of them have the same spacing and habits.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <initializer_list>

namespace ktl {

// A child of a box. Null ones are skipped.
struct cell {
    GtkWidget *widget;
    bool expands = false;

    cell(GtkWidget *child) : widget(child) {}
};
// This one takes the spare room.
cell grow(GtkWidget *widget);

void pack(GtkWidget *box, std::initializer_list<cell> cells);
GtkWidget *row(std::initializer_list<cell> cells, int spacing = 6);
GtkWidget *column(std::initializer_list<cell> cells, int spacing = 6);

// Left-aligned. The role is a style of the theme: "heading" or "dim".
GtkWidget *label(cstr text, cstr role = nullptr);
// Labels along one left edge and their fields, which grow, along another.
struct form_row {
    cstr label; // may have a mnemonic
    GtkWidget *field;
};
GtkWidget *form(std::initializer_list<form_row> rows);

// Space around a widget.
GtkWidget *padded(GtkWidget *child, int x, int y);
// A combo, slider or progress bar that keeps its own height in a bar.
GtkWidget *own_height(GtkWidget *child);
// For a control whose value holds for all that follows: the wheel only scrolls what is around it.
void ignore_wheel(GtkWidget *control);
// A list or a text in a frame, with scroll bars when it needs them.
GtkWidget *scrolled(GtkWidget *child);
// A column that can outgrow the screen, above all with large letters: without a frame, and as wide as it is.
GtkWidget *scrolled_column(GtkWidget *column);

// A button of a bar: a named icon with its tooltip, no relief, and it leaves the focus where it is.
GtkWidget *tool_button(cstr icon, cstr tooltip);
GtkWidget *tool_toggle(cstr icon, cstr tooltip);

// Hides so that no later gtk_widget_show_all brings it back, or shows it with all its children.
void set_shown(GtkWidget *widget, bool shown);
void destroy_children(GtkWidget *container);

} // namespace ktl
