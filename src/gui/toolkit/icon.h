// Named icons, the cursors of the page tools and the logo. An icon comes from the active icon theme, else it
// is built in; each is decoded at its first use.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <gtk/gtk.h>
#include <span>

struct icon_t {
    const char *name;
    const char *file;   // in a theme, without ".svg" or ".png"
    unsigned flags = 1; // 1: shown in the overview of the icons
};
std::span<const icon_t> icon_table();

// A new image; null, with a log line, for an unknown name.
GtkWidget *icon_get(cstr name);
// Belongs to the table; null for an unknown name.
GdkPixbuf *icon_get_pixbuf(cstr name);
// Its two sources: a new picture, and the file in the active theme, empty when there is none.
GdkPixbuf *icon_new_built_in(const icon_t &icon);
std::string icon_theme_file(const icon_t &icon);
// Forgets the pictures, at the end of the program.
void icon_de_init();
// The names of a theme's files, a line each.
void icon_list(std::FILE *stream);

enum : int {
    CURSOR_NONE,
    CURSOR_MAGNIFIER,
    CURSOR_TRCK4WAY,
    CURSOR_TRCKNS,
    CURSOR_TRCKWE,
    CURSOR_TRCKNESW,
    CURSOR_TRCKNWSE,
    CURSOR_HSPLIT,
    CURSOR_VSPLIT,
    CURSOR_EXT_HSPLIT,
    CURSOR_EXT_VSPLIT,
    CURSOR_RECTANGLE,
    CURSOR_RECTIFY,
    CURSOR_FILL_RECT,
    CURSOR_FILL_BORDER,
    CURSOR_USER_FORMAT,
    CURSOR_DELETE_TOOL,
    CURSOR_HAND,
    CURSOR_TOOL_MOVE,
    CURSOR_ROTATE_DEGREE,
    CURSOR_BUSY,
    CURSOR_LAST,
    KTL_MAX_CURSOR
};
// Over the widget's window. CURSOR_NONE, CURSOR_LAST and unknown kinds give the default one.
void cursor_set(GtkWidget *widget, int typ);

// The window icon in its sizes; list and pictures stay here.
GList *ktl_get_logo_list();
