/*
 * Builds the dotted names under which widgets keep settings, and uses them to save and restore the
 * place of a window. Both restore and record go through items, so they agree on the keys; record
 * must run while the window has a GdkWindow.
 */
#include "gui/toolkit/geometry.h"

#include "common/ktl_env.h"

#include <array>

namespace {

std::string joined(std::string name, std::initializer_list<cstr> parts) {
    for (cstr part : parts)
        name += "." + part.str();
    return name;
}

// The pointers lead into place itself, so writing through them in restore changes its fields;
// place must outlive the array.
std::array<std::pair<const char *, int *>, 5> items(ktl::window_geometry &place) {
    return {{{"maximized", &place.maximized},
             {place.key_x, &place.pos_x},
             {place.key_y, &place.pos_y},
             {"width", &place.size_w},
             {"height", &place.size_h}}};
}

} // namespace

std::string ktl_cfg_build_name_with_toplevel(GtkWidget *widget, std::initializer_list<cstr> parts) {
    return joined(gtk_widget_get_name(gtk_widget_get_toplevel(widget)), parts);
}

std::string ktl_cfg_build_widget_path_name(GtkWidget *widget, std::initializer_list<cstr> parts) {
    gchar *path = nullptr;
    gtk_widget_path(widget, nullptr, &path, nullptr);
    std::string name = joined(path, parts);
    g_free(path);
    return name;
}

bool ktl::window_geometry::restore(GtkWindow *window) {
    if (!ktl_env_get_cfg_ptr(nullptr))
        return false;
    // The present value is the default, so a missing key leaves its field unchanged.
    for (auto [key, value] : items(*this))
        *value =
            ktl_env_cfg_get_int(nullptr, ktl_cfg_build_name_with_toplevel(GTK_WIDGET(window), {key}), *value);
    if (size_w < 1 || size_h < 1)
        return false;
    // Place and size are set before maximizing, so that the window has them to return to.
    gtk_window_move(window, pos_x, pos_y);
    gtk_window_resize(window, size_w, size_h);
    if (maximized)
        gtk_window_maximize(window);
    return true;
}

void ktl::window_geometry::record(GtkWindow *window) {
    GdkWindow *on_screen = gtk_widget_get_window(GTK_WIDGET(window));
    if (gdk_window_get_state(on_screen) & GDK_WINDOW_STATE_FULLSCREEN) // for a while only
        return;
    maximized = (gdk_window_get_state(on_screen) & GDK_WINDOW_STATE_MAXIMIZED) != 0;
    if (!maximized) {
        // This is the corner of the window manager's frame, which is also what gtk_window_move
        // places.
        gdk_window_get_root_origin(on_screen, &pos_x, &pos_y);
        size_w = gdk_window_get_width(on_screen);
        size_h = gdk_window_get_height(on_screen);
    }
    for (auto [key, value] : items(*this))
        ktl_env_cfg_set_int(nullptr, ktl_cfg_build_name_with_toplevel(GTK_WIDGET(window), {key}), *value);
}
