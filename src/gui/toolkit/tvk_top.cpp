/*
 * Gives a top-level window a remembered place: realizing it tries to restore the geometry, and
 * configure events record it afterwards. tvk_top_new can set the default size after construction
 * because the window is not realized by then.
 */
#include "gui/toolkit/tvk_top.h"

#include "gui/toolkit/widget.h"

static void tvk_top_init(TvkTop *self) {
    GtkWindow *window = GTK_WINDOW(self);
    ktl::connect(self, "realize", self, [self, window] {
        if (self->m.geometry.restore(window))
            return;
        gtk_window_set_position(window, GTK_WIN_POS_CENTER);
        gtk_window_resize(window, 600, 800);
    });
    ktl::connect(self, "configure-event", self, [self, window] {
        self->m.geometry.record(window);
        // False lets GTK's own handling of the event go on.
        return false;
    });
    // From a page the arrow keys would wander into the bars, and then change a setting for all that follows.
    ktl::connect(self, "move-focus", self, [self, window](GtkDirectionType way) {
        GtkWidget *focus = gtk_window_get_focus(window);
        // The two Tab directions come first in the enum, so this catches the arrows.
        if (way > GTK_DIR_TAB_BACKWARD && (!focus || GTK_IS_DRAWING_AREA(focus)))
            g_signal_stop_emission_by_name(self, "move-focus");
    });
}

GType tvk_top_get_type() {
    return ktl::widget_type<TvkTop, tvk_top_init>(GTK_TYPE_WINDOW, "TvkTop");
}

GtkWidget *tvk_top_new(int def_w, int def_h) {
    TvkTop *self = TVK_TOP(g_object_new(TVK_TYPE_TOP, nullptr));
    self->m.geometry.size_w = def_w < 1 ? 800 : def_w;
    self->m.geometry.size_h = def_h < 1 ? 600 : def_h;
    return GTK_WIDGET(self);
}
