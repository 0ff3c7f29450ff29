/*
 * A window whose child is a pad of the kind that is not stand-alone; closing it sends
 * signal-pad-exit, on which the pad asks its question and destroys the window itself if the
 * operator agrees.
 */
#include "gui/pad/capture_pad_top.h"

#include "base/core/log.h"
#include "gui/toolkit/tvk_top.h"

static void tvk_capture_pad_top_init(TvkTop *self) {
    self->m.geometry.size_w = 1240;
    self->m.geometry.size_h = 680;
    gtk_window_set_policy(GTK_WINDOW(self), TRUE, TRUE, FALSE);
}

GType tvk_capture_pad_top_get_type() {
    return ktl::widget_type<TvkTop, tvk_capture_pad_top_init>(TVK_TYPE_TOP, "TvkCapturePadTop");
}

GtkWidget *tvk_capture_pad_top_new() {
    GtkWidget *top = GTK_WIDGET(g_object_new(tvk_capture_pad_top_get_type(), nullptr));
    TvkCapturePad *pad = TVK_CAPTURE_PAD(tvk_capture_pad_new(top, false));
    gtk_container_add(GTK_CONTAINER(top), GTK_WIDGET(pad));
    ktl::connect(top, "delete-event", pad, [pad] {
        LogPrint(1, "capture_pad_delete_event: entry\n");
        ktl_script_signal_send("signal-pad-exit");
        // True keeps GTK from its default answer, which would destroy the window before anyone was
        // asked.
        return true;
    });
    return top;
}

TvkCapturePad *tvk_capture_pad_top_get_capture_pad_win(GtkWidget *top) {
    return TVK_CAPTURE_PAD(gtk_bin_get_child(GTK_BIN(top)));
}
