/*
 * Stacks bars in a column and keeps, below it, a row of small buttons for the bars that are folded
 * away. Appending a bar makes two handles for it, one beside the bar and one in the lower row, and
 * a click swaps which of the two is on view. Folding only hides the bar: it is neither moved nor
 * destroyed.
 */
#include "gui/parameters/tvk_barbox.h"

#include "base/text/lingo.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

struct TvkBarbox {
    GtkVBox parent;
    struct {
        GtkWidget *bars;   // a row for each, with its handle
        GtkWidget *folded; // the handles of those that are folded away
    } m;
};

static GtkWidget *new_handle(const std::string &tooltip, int width, int height) {
    GtkWidget *handle = gtk_button_new();
    gtk_widget_set_name(handle, "handle");
    gtk_widget_set_size_request(handle, width, height);
    gtk_widget_set_can_focus(handle, FALSE);
    gtk_widget_set_tooltip_text(handle, tooltip.c_str());
    return handle;
}

static void tvk_barbox_init(TvkBarbox *self) {
    self->m.bars = ktl::column({}, 0);
    self->m.folded = ktl::row({}, 0);
    ktl::pack(GTK_WIDGET(self), {ktl::grow(self->m.bars), self->m.folded});
}

GType tvk_barbox_get_type() {
    return ktl::widget_type<TvkBarbox, tvk_barbox_init>(GTK_TYPE_VBOX, "TvkBarbox");
}

GtkWidget *tvk_barbox_new() {
    return GTK_WIDGET(g_object_new(tvk_barbox_get_type(), nullptr));
}

void tvk_barbox_append(GtkWidget *barbox, GtkWidget *bar, cstr name) {
    // A GTK widget can have one parent, so this is checked before any handle is made.
    if (gtk_widget_get_parent(bar))
        return;
    auto &m = G_TYPE_CHECK_INSTANCE_CAST(barbox, tvk_barbox_get_type(), TvkBarbox)->m;
    GtkWidget *close = new_handle(lingo_get_string("barbox", "Close ") + name.str(), 8, -1);
    GtkWidget *open = new_handle(lingo_get_string("barbox", "Open  ") + name.str(), 24, 8);
    GtkWidget *row = ktl::row({ktl::padded(close, 4, 6), ktl::grow(bar)}, 0);
    GtkWidget *folded = ktl::padded(open, 4, 2);
    ktl::pack(m.bars, {ktl::grow(row)});
    ktl::pack(m.folded, {folded});
    ktl::set_shown(folded, false);

    // Row and lower handle get opposite states in one place, so a hidden bar can be brought back:
    // fold(true) hides the row and shows the handle.
    auto fold = [row, folded](bool away) {
        ktl::set_shown(row, !away);
        ktl::set_shown(folded, away);
    };
    ktl::connect(close, "clicked", barbox, [fold] { fold(true); });
    ktl::connect(open, "clicked", barbox, [fold] { fold(false); });
}
