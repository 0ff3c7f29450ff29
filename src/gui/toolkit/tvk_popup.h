// The small windows that tell or ask something. message_box.h has the calls that show them.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// An icon beside a user area, above a row of buttons.
struct TvkPopup {
    GtkWindow parent;
    struct {
        GtkWidget *icon, *icon_area, *user_area, *button_area;
        GtkWidget *label; // of the three boxes below
        int status;       // their answer; read it on "destroy"
    } m;
};

GType tvk_popup_get_type();
#define TVK_TYPE_POPUP (tvk_popup_get_type())
#define TVK_POPUP(object) G_TYPE_CHECK_INSTANCE_CAST(object, TVK_TYPE_POPUP, TvkPopup)
#define TVK_IS_POPUP(object) G_TYPE_CHECK_INSTANCE_TYPE(object, TVK_TYPE_POPUP)

GtkWidget *tvk_popup_new();
void tvk_popup_set_icon(GtkWidget *popup, GtkWidget *icon); // in place of the last one; null for none
void tvk_popup_set_text(GtkWidget *popup, cstr text);       // which is logged too
// A button that sets `status` and destroys the popup.
GtkWidget *tvk_popup_add_answer(GtkWidget *popup, cstr text, int status);

// "Yes" gives the status 1, anything else 0.
GType tvk_yes_no_get_type();
GtkWidget *tvk_yes_no_new();

// Closed by "Ok", by Escape and by the remote-control object "remote-msg-box-ok". With `save_log` it offers
// to save the log, if one is open.
GType tvk_msg_get_type();
GtkWidget *tvk_msg_new(bool save_log);

// Without buttons until answers are added; its status is -1 until one is pressed.
GType tvk_ask_get_type();
GtkWidget *tvk_ask_new();
