/*
 * Puts a parameter box into a window of its own and passes the setters on to it. The geometry
 * inherited from the parent type holds the window's size, and at realization that size gives a
 * place in the middle of the primary monitor. Whatever changes the size, or whether the window can
 * be resized, therefore has to come before the window is realized.
 */
#include "base/text/lingo.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"

#include <gdk/gdkkeysyms.h>

struct TvkParBoxTop {
    TvkTop parent;
    struct {
        GtkWidget *parbox;
    } m;
};

// Without a stored place it would open in the corner of the screen, over the buttons that scan and stop.
static void place_in_center(GtkWidget *top) {
    ktl::window_geometry &place = TVK_TOP(top)->m.geometry;
    GtkRequisition size{place.size_w, place.size_h};
    // A window that cannot be resized takes the size that its contents request, so the stored size
    // would put it off centre.
    if (!gtk_window_get_resizable(GTK_WINDOW(top)))
        gtk_widget_size_request(top, &size);
    GdkScreen *screen = gtk_widget_get_screen(top);
    GdkRectangle monitor;
    gdk_screen_get_monitor_geometry(screen, gdk_screen_get_primary_monitor(screen), &monitor);
    // On a monitor 1920 wide that starts at 0, a window 600 wide gets (1920 - 600) / 2 = 660. One
    // larger than the monitor starts at the monitor's edge, since the free space then counts as 0.
    place.pos_x = monitor.x + std::max(monitor.width - size.width, 0) / 2;
    place.pos_y = monitor.y + std::max(monitor.height - size.height, 0) / 2;
}

static void tvk_parbox_top_init(TvkParBoxTop *self) {
    self->parent.m.geometry.size_w = 600;
    self->parent.m.geometry.size_h = 640;
    self->m.parbox = tvk_parbox_new(0);
    gtk_window_set_title(GTK_WINDOW(self), lingo_get_string("setting", "Scanner Settings"));
    gtk_container_set_border_width(GTK_CONTAINER(self), 12);
    gtk_container_add(GTK_CONTAINER(self), self->m.parbox);
}

GType tvk_parbox_top_get_type() {
    return ktl::widget_type<TvkParBoxTop, tvk_parbox_top_init>(
        TVK_TYPE_TOP, "TvkParBoxTop", [](gpointer klass) {
            // Must be read before the slot is overwritten below. Read afterwards, it would be the
            // new handler, which would call itself without end.
            static const auto realize = GTK_WIDGET_CLASS(klass)->realize;
            GTK_WIDGET_CLASS(klass)->realize = [](GtkWidget *top) {
                place_in_center(top);
                realize(top);
            };
            // G_SIGNAL_ACTION is what lets a key binding emit the signal. With G_SIGNAL_RUN_LAST,
            // handlers connected in the ordinary way run before the window is destroyed.
            g_signal_new_class_handler(
                "close", G_TYPE_FROM_CLASS(klass), GSignalFlags(G_SIGNAL_RUN_LAST | G_SIGNAL_ACTION),
                G_CALLBACK(gtk_widget_destroy), nullptr, nullptr, nullptr, G_TYPE_NONE, 0);
            gtk_binding_entry_add_signal(gtk_binding_set_by_class(klass), GDK_Escape, GdkModifierType(0),
                                         "close", 0);
        });
}

GtkWidget *tvk_parbox_top_new(std::uint32_t flags) {
    GtkWidget *top = GTK_WIDGET(g_object_new(tvk_parbox_top_get_type(), nullptr));
    gtk_window_set_resizable(GTK_WINDOW(top), !(flags & TVK_PARBOX_FIXED_SIZE));
    tvk_parbox_set_flags(tvk_parbox_top_get_parbox(top), flags);
    return top;
}

GtkWidget *tvk_parbox_top_get_parbox(GtkWidget *top) {
    return G_TYPE_CHECK_INSTANCE_CAST(top, tvk_parbox_top_get_type(), TvkParBoxTop)->m.parbox;
}

void tvk_parbox_top_set(GtkWidget *top, std::shared_ptr<skv_par_t> par) {
    tvk_parbox_set_skv_par(tvk_parbox_top_get_parbox(top), std::move(par));
}

void tvk_parbox_top_set_native(GtkWidget *top, bool native) {
    if (native) // its rows are twice as long
        TVK_TOP(top)->m.geometry.size_w = 1040;
    tvk_parbox_set_native(tvk_parbox_top_get_parbox(top), native);
}

void tvk_parbox_top_set_order(GtkWidget *top, cstr order) {
    tvk_parbox_set_order(tvk_parbox_top_get_parbox(top), order);
}

void tvk_parbox_top_set_ignore_modes(GtkWidget *top, bool ignore) {
    tvk_parbox_set_ignore_modes(tvk_parbox_top_get_parbox(top), ignore);
}

void tvk_parbox_top_set_label_fixed(GtkWidget *top, cstr text) {
    tvk_parbox_set_label_fixed(tvk_parbox_top_get_parbox(top), text);
}
