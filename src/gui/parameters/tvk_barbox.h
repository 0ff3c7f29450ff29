// Bars one above the other, each with a handle that folds it away and brings it back.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

GType tvk_barbox_get_type();
#define TVK_IS_BARBOX(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_barbox_get_type())
GtkWidget *tvk_barbox_new();
// The name stands in the handle's tooltip. Nothing happens for a widget that has a parent.
void tvk_barbox_append(GtkWidget *barbox, GtkWidget *bar, cstr name);
