// The names under which widgets keep their settings, and the place of a window among them.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <initializer_list>
#include <string>

// The name of the widget's window, then the parts, joined by ".". A window is named as its class unless it
// was given a name.
std::string ktl_cfg_build_name_with_toplevel(GtkWidget *widget, std::initializer_list<cstr> parts = {});
// The same after the names of all its ancestors and its own.
std::string ktl_cfg_build_widget_path_name(GtkWidget *widget, std::initializer_list<cstr> parts = {});

namespace ktl {

// Where a window was last seen, kept in the main configuration under the window's name.
struct window_geometry {
    const char *key_x, *key_y; // dialogs and top windows keep their position under different keys
    int pos_x = 0, pos_y = 0, size_w = 0, size_h = 0, maximized = 0;

    // Puts the window there; what the configuration lacks is taken from here. False, and the window is left
    // alone, without a configuration or a size.
    bool restore(GtkWindow *window);
    // Notes where it is now. A maximized window keeps the place it had before.
    void record(GtkWindow *window);
};

} // namespace ktl
