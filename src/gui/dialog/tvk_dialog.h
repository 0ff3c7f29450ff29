// The base class of every dialog: an icon area beside a user area and three rows of buttons, a run with a
// response, a question before edits are thrown away, and a place on the screen that is remembered under its
// class name.
//
// A dialog that is only shown is destroyed by Escape, Return and cancel. One that is run ends its run
// instead, and whoever runs it destroys it. dialog_rows.h and dialog_combo.h fill it, cfg_dialog.h builds one
// from a script.
#pragma once

#include "base/core/cstr.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/widget.h"

#include <gtk/gtk.h>

enum : unsigned {
    TVK_DIALOG_ASK_ON_DELETE = 1, // the window's close button asks before discarding, as Escape does
    TVK_DIALOG_CENTER = 2,        // centred, not where it was last
    TVK_DIALOG_NO_ESCAPE = 4,
    TVK_DIALOG_NO_RETURN = 8 // set at first
};

enum : int { TVK_DIALOG_OK = 0, TVK_DIALOG_CANCEL = 1 }; // a dialog may have further responses

struct TvkDialog {
    GtkWindow parent;
    struct {
        unsigned policy = TVK_DIALOG_NO_RETURN;
        bool changed = false; // a field was edited
        int response = TVK_DIALOG_CANCEL;

        GtkWidget *hbox, *vbox;
        GtkWidget *icon, *icon_area, *icon_separator; // an empty area takes no room
        GtkWidget *user_area;                         // homogeneous at first, as the rows of buttons are
        GtkWidget *button_area, *button_area2, *button_area3;

        ktl::window_geometry geometry{"size_x", "size_y"};
        ktl::modal_loop loop;
        ktl::weak<> trans_parent;
        bool set_modal = false;
        bool destroyed = false; // and its children with it
    } m;
};

// The signals "close" (Escape), "close-on-return" (Return) and "dialog-changed".
struct TvkDialogClass {
    GtkWindowClass parent;
    void (*close)(TvkDialog *dialog);
    void (*close_on_return)(TvkDialog *dialog);
    void (*dialog_changed)(TvkDialog *dialog);
};

GType tvk_dialog_get_type();
#define TVK_TYPE_DIALOG (tvk_dialog_get_type())
#define TVK_DIALOG(object) G_TYPE_CHECK_INSTANCE_CAST(object, TVK_TYPE_DIALOG, TvkDialog)
#define TVK_DIALOG_CLASS(klass) G_TYPE_CHECK_CLASS_CAST(klass, TVK_TYPE_DIALOG, TvkDialogClass)
#define TVK_IS_DIALOG(object) G_TYPE_CHECK_INSTANCE_TYPE(object, TVK_TYPE_DIALOG)

GtkWidget *tvk_dialog_new(); // hidden, not resizable
void tvk_dialog_set_title(TvkDialog *dialog, cstr title);
void tvk_dialog_set_icon(TvkDialog *dialog, GtkWidget *icon); // in place of the last one; null for none
// Keeps it above the window of `parent`, which may be null.
void tvk_dialog_set_transient_parent(TvkDialog *dialog, GtkWidget *parent, bool set_modal);
void tvk_dialog_set_policy(TvkDialog *dialog, unsigned bits);
void tvk_dialog_clr_policy(TvkDialog *dialog, unsigned bits);
void tvk_dialog_set_changed(TvkDialog *dialog, bool changed);
// From now on this signal of a field marks the dialog as changed.
void tvk_dialog_watch(TvkDialog *dialog, gpointer field, const char *signal);

GtkWidget *tvk_dialog_get_user_area(TvkDialog *dialog);
GtkWidget *tvk_dialog_get_button_area(TvkDialog *dialog);
GtkWidget *tvk_dialog_get_icon_area(TvkDialog *dialog);

// Both runs give TVK_DIALOG_CANCEL when the dialog or its parent is destroyed or the program ends. A dialog
// outlasts its parent, so that whoever runs it can still destroy it; hold a ktl::ref to one that may be
// destroyed in another way.
//
// Runs a dialog that the caller has shown, as modal as the caller made it.
int tvk_dialog_run(TvkDialog *dialog);
// Shows it with all children, modal over the window of `parent`, which may be null, and runs it.
int tvk_dialog_run_with_toplevel(TvkDialog *dialog, GtkWidget *parent, bool destroy);
// Ends the run, if there is one.
void tvk_dialog_quit(TvkDialog *dialog, int response);
// Ends the run unless the operator keeps his edits; without a run destroys the dialog.
void tvk_dialog_cancel(TvkDialog *dialog, int response = TVK_DIALOG_CANCEL);
// True when nothing was edited, or the operator agrees to discard it.
bool tvk_dialog_check_discard(TvkDialog *dialog);
