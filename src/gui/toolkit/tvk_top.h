// The resizable window of a program or tool. It opens where it was last seen under its widget name, so give
// it that name before it is realized.
#pragma once

#include "gui/toolkit/geometry.h"

#include <gtk/gtk.h>

struct TvkTop {
    GtkWindow parent;
    struct {
        // A derived class may preset size_w and size_h, for the first time it opens.
        ktl::window_geometry geometry{"pos_x", "pos_y"};
    } m;
};

GType tvk_top_get_type();
#define TVK_TYPE_TOP (tvk_top_get_type())
#define TVK_TOP(object) G_TYPE_CHECK_INSTANCE_CAST(object, TVK_TYPE_TOP, TvkTop)
#define TVK_IS_TOP(object) G_TYPE_CHECK_INSTANCE_TYPE(object, TVK_TYPE_TOP)

// With the size for the first time; below 1 stands for 800 and 600.
GtkWidget *tvk_top_new(int def_w, int def_h);
