/*
 * Implements a dialog window with an icon area, a user area and up to three button rows, and a
 * nested loop that waits for the response. tvk_dialog_run() and tvk_dialog_run_with_toplevel()
 * start the loop and tvk_dialog_quit() ends it. Escape, Return and the close button come through
 * on_escape(), on_return() and on_delete(), which heed the policy bits and may ask about changes
 * before they quit. Parent and policy are only stored when set and take effect later, at show,
 * run, realize or a key press.
 */
#include "gui/dialog/tvk_dialog.h"

#include "base/text/lingo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

#include <gdk/gdkkeysyms.h>

G_DEFINE_TYPE(TvkDialog, tvk_dialog, GTK_TYPE_WINDOW)

namespace {

GtkWidget *with_border(GtkWidget *box, int border) {
    gtk_container_set_border_width(GTK_CONTAINER(box), border);
    return box;
}

bool has_children(GtkWidget *box) {
    g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(box));
    return children;
}

void show_icon_area_if_used(TvkDialog *self) {
    for (GtkWidget *part : {self->m.icon_area, self->m.icon_separator})
        ktl::set_shown(part, has_children(self->m.icon_area));
}

// Ends the dialog in two ways. Without a running loop nobody waits for the response, so the window
// is destroyed. With one, the loop is quit, for OK as for Cancel only after the question about
// changes. The reference keeps self valid through the destruction and the question.
void leave(TvkDialog *self, int response) {
    ktl::ref keep(self);
    if (!self->m.loop.is_running()) {
        self->m.response = response;
        gtk_widget_destroy(GTK_WIDGET(self));
    } else if (tvk_dialog_check_discard(self)) {
        tvk_dialog_quit(self, response);
    }
}

void on_escape(TvkDialog *self) {
    if (!(self->m.policy & TVK_DIALOG_NO_ESCAPE))
        leave(self, TVK_DIALOG_CANCEL);
}

// This takes the place of the window's own binding, which would press the button that has the focus.
void on_return(TvkDialog *self) {
    // With TVK_DIALOG_NO_RETURN set, Return presses the focused button, or the default button if
    // there is one and a check box has the focus. Without it, an ordinary focused button is
    // pressed, and a toggle button or any other focus means OK.
    bool confirms = !(self->m.policy & TVK_DIALOG_NO_RETURN);
    GtkWidget *focus = gtk_window_get_focus(GTK_WINDOW(self));
    GtkWidget *default_button = gtk_window_get_default_widget(GTK_WINDOW(self));
    if (!confirms && default_button && GTK_IS_CHECK_BUTTON(focus)) {
        // As in a field: Space changes the box. The call would press a grey button, too, and come before the
        // change of a box whose Space is still down, which has the grab.
        if (gtk_widget_is_sensitive(default_button) && !gtk_widget_has_grab(focus))
            gtk_widget_activate(default_button);
    } else if (GTK_IS_BUTTON(focus) && !(confirms && GTK_IS_TOGGLE_BUTTON(focus))) {
        gtk_widget_activate(focus);
    } else if (confirms) {
        leave(self, TVK_DIALOG_OK);
    }
}

// A field takes Return for itself; told so, it hands it on to the default button. Not a cell of a list,
// nor a field that has a use for it.
void pass_return_on(TvkDialog *self, GtkWidget *focus) {
    if (gtk_window_get_default_widget(GTK_WINDOW(self)) && GTK_IS_ENTRY(focus)
        && !gtk_widget_get_ancestor(focus, GTK_TYPE_TREE_VIEW)
        && !g_signal_has_handler_pending(focus, g_signal_lookup("activate", GTK_TYPE_ENTRY), 0, FALSE))
        gtk_entry_set_activates_default(GTK_ENTRY(focus), TRUE);
}

bool on_delete(TvkDialog *self) {
    // False lets GTK destroy the window. While the loop runs the result is true even after a
    // Cancel, since the caller of the run still needs the window.
    if (!self->m.loop.is_running())
        return false;
    if (!(self->m.policy & TVK_DIALOG_ASK_ON_DELETE) || tvk_dialog_check_discard(self))
        tvk_dialog_quit(self, TVK_DIALOG_CANCEL);
    return true;
}

void on_realize(TvkDialog *self) {
    GtkWindow *window = GTK_WINDOW(self);
    // A dialog with TVK_DIALOG_CENTER keeps its natural size and is centred; others take up their
    // last geometry, or ask for 800 by 600 when none can be restored.
    bool remembers = !(self->m.policy & TVK_DIALOG_CENTER);
    if (remembers && self->m.geometry.restore(window))
        return;
    gtk_window_set_position(window, GTK_WIN_POS_CENTER);
    if (remembers)
        gtk_window_resize(window, 800, 600);
}

// Not earlier: the parent may not have been in a window yet when it was named.
void take_parent(TvkDialog *self) {
    if (GtkWindow *parent = ktl::window_of(self->m.trans_parent.get())) {
        gtk_window_set_transient_for(GTK_WINDOW(self), parent);
        if (self->m.set_modal)
            gtk_window_set_modal(GTK_WINDOW(self), TRUE);
    }
}

void show(GtkWidget *widget) {
    TvkDialog *self = TVK_DIALOG(widget);
    // A destroyed dialog can still exist while somebody holds a reference to it.
    if (self->m.destroyed)
        return;
    take_parent(self);
    show_icon_area_if_used(self);
    for (GtkWidget *row : {self->m.button_area2, self->m.button_area3})
        gtk_widget_set_visible(row, has_children(row));
    GTK_WIDGET_CLASS(tvk_dialog_parent_class)->show(widget);
}

// The window's one child is its layout; what a script adds to the dialog belongs in the user area.
void add(GtkContainer *container, GtkWidget *child) {
    // Only tvk_dialog_init() finds the window empty: its layout goes to GtkWindow, and later
    // children go to the user area.
    if (gtk_bin_get_child(GTK_BIN(container)))
        gtk_container_add(GTK_CONTAINER(TVK_DIALOG(container)->m.user_area), child);
    else
        GTK_CONTAINER_CLASS(tvk_dialog_parent_class)->add(container, child);
}

// `slot` is the offset of the default handler in the class, so a subclass can replace it there.
// G_SIGNAL_ACTION lets a key binding emit the signal; key 0 leaves it without one.
void add_action(TvkDialogClass *klass, const char *signal, guint slot, guint key) {
    g_signal_new(signal, G_TYPE_FROM_CLASS(klass), GSignalFlags(G_SIGNAL_RUN_LAST | G_SIGNAL_ACTION), slot,
                 nullptr, nullptr, nullptr, G_TYPE_NONE, 0);
    if (key)
        gtk_binding_entry_add_signal(gtk_binding_set_by_class(klass), key, GdkModifierType(0), signal, 0);
}

} // namespace

static void tvk_dialog_class_init(TvkDialogClass *klass) {
    ktl::class_state<TvkDialog>(klass);
    GTK_WIDGET_CLASS(klass)->show = show;
    GTK_CONTAINER_CLASS(klass)->add = add;
    // GtkBin would say that it takes nothing more once it has its child.
    GTK_CONTAINER_CLASS(klass)->child_type = [](GtkContainer *) { return GTK_TYPE_WIDGET; };
    klass->close = on_escape;
    klass->close_on_return = on_return;
    add_action(klass, "close", offsetof(TvkDialogClass, close), GDK_Escape);
    add_action(klass, "close-on-return", offsetof(TvkDialogClass, close_on_return), GDK_Return);
    add_action(klass, "dialog-changed", offsetof(TvkDialogClass, dialog_changed), 0);
}

static void tvk_dialog_init(TvkDialog *self) {
    ktl::init_state(self);
    auto &m = self->m;
    GtkWindow *window = GTK_WINDOW(self);
    gtk_window_set_resizable(window, FALSE);
    gtk_window_set_title(window, " ");

    m.icon_area = with_border(gtk_vbox_new(FALSE, 5), 10);
    m.icon_separator = gtk_vseparator_new();
    m.user_area = with_border(gtk_vbox_new(TRUE, 5), 10);
    for (GtkWidget **row : {&m.button_area, &m.button_area2, &m.button_area3})
        *row = with_border(gtk_hbox_new(FALSE, 5), 2);
    GtkWidget *buttons = ktl::column({m.button_area, m.button_area2, m.button_area3}, 5);
    GtkWidget *at_right = gtk_alignment_new(1, 0.5, 0, 0); // as in the message boxes and the choosers
    gtk_alignment_set_padding(GTK_ALIGNMENT(at_right), 3, 3, 6, 6);
    gtk_container_add(GTK_CONTAINER(at_right), buttons);
    m.vbox = ktl::column({ktl::grow(m.user_area), gtk_hseparator_new(), at_right}, 5);
    m.hbox = with_border(ktl::row({m.icon_area, m.icon_separator, ktl::grow(m.vbox)}, 0), 4);
    gtk_container_add(GTK_CONTAINER(self), m.hbox);
    // Shows the layout but not the window, so that show() has only to hide what is empty.
    gtk_widget_show_all(m.hbox);

    ktl::connect(self, "realize", self, [self] { on_realize(self); });
    // Runs before the field gets the key, and false lets the key go on to it.
    ktl::connect(self, "key-press-event", self, [self, window] {
        pass_return_on(self, gtk_window_get_focus(window));
        return false;
    });
    ktl::connect(self, "delete-event", self, [self] { return on_delete(self); });
    // After this, show() does nothing and both run functions return TVK_DIALOG_CANCEL at once.
    ktl::connect(self, "destroy", self, [&m] { m.destroyed = true; });
    ktl::connect(self, "configure-event", self, [&m, window] {
        m.geometry.record(window);
        return false;
    });
}

GtkWidget *tvk_dialog_new() {
    return GTK_WIDGET(g_object_new(TVK_TYPE_DIALOG, nullptr));
}

void tvk_dialog_set_title(TvkDialog *dialog, cstr title) {
    gtk_window_set_title(GTK_WINDOW(dialog), ktl::valid_utf8(title.view()).c_str());
}

void tvk_dialog_set_icon(TvkDialog *dialog, GtkWidget *icon) {
    // The dialog owns its icon: the old one is destroyed when another takes its place.
    if (GtkWidget *old = std::exchange(dialog->m.icon, icon))
        gtk_widget_destroy(old);
    ktl::pack(dialog->m.icon_area, {icon});
    show_icon_area_if_used(dialog);
}

void tvk_dialog_set_transient_parent(TvkDialog *dialog, GtkWidget *parent, bool set_modal) {
    // Takes effect in take_parent(), at the next show or run.
    dialog->m.trans_parent = parent;
    dialog->m.set_modal = set_modal;
}

void tvk_dialog_set_policy(TvkDialog *dialog, unsigned bits) {
    dialog->m.policy |= bits;
}

void tvk_dialog_clr_policy(TvkDialog *dialog, unsigned bits) {
    dialog->m.policy &= ~bits;
}

void tvk_dialog_set_changed(TvkDialog *dialog, bool changed) {
    dialog->m.changed = changed;
}

// The flag only rises here: typing the old value again does not lower it, tvk_dialog_set_changed()
// does.
void tvk_dialog_watch(TvkDialog *dialog, gpointer field, const char *signal) {
    ktl::connect(field, signal, dialog, [dialog] { dialog->m.changed = true; });
}

GtkWidget *tvk_dialog_get_user_area(TvkDialog *dialog) {
    return dialog->m.user_area;
}

GtkWidget *tvk_dialog_get_button_area(TvkDialog *dialog) {
    return dialog->m.button_area;
}

GtkWidget *tvk_dialog_get_icon_area(TvkDialog *dialog) {
    return dialog->m.icon_area;
}

// Leaves the window to the caller, unlike tvk_dialog_run_with_toplevel() with `destroy` set. The
// reference is needed because a handler may destroy the dialog during the loop, and the response
// is written afterwards.
int tvk_dialog_run(TvkDialog *dialog) {
    if (dialog->m.destroyed)
        return TVK_DIALOG_CANCEL;
    ktl::ref keep(dialog);
    // Done here as well as in show(), because a dialog already on screen may have been given its
    // parent later.
    take_parent(dialog);
    return dialog->m.response = dialog->m.loop.run_shown(GTK_WIDGET(dialog), TVK_DIALOG_CANCEL);
}

int tvk_dialog_run_with_toplevel(TvkDialog *dialog, GtkWidget *parent, bool destroy) {
    if (dialog->m.destroyed)
        return TVK_DIALOG_CANCEL;
    ktl::ref keep(dialog);
    dialog->m.response = dialog->m.loop.run(GTK_WIDGET(dialog), parent, TVK_DIALOG_CANCEL);
    // A dialog that is kept must not go on blocking the other windows.
    gtk_window_set_modal(GTK_WINDOW(dialog), FALSE);
    if (destroy)
        gtk_widget_destroy(GTK_WIDGET(dialog));
    return dialog->m.response;
}

// Asks nothing and keeps the window; a button that should mind unsaved changes goes through
// tvk_dialog_cancel().
void tvk_dialog_quit(TvkDialog *dialog, int response) {
    dialog->m.response = response;
    dialog->m.loop.quit(response);
}

void tvk_dialog_cancel(TvkDialog *dialog, int response) {
    leave(dialog, response);
}

bool tvk_dialog_check_discard(TvkDialog *dialog) {
    // An unchanged dialog passes without a question; otherwise anything but Yes counts as a
    // refusal.
    return !dialog->m.changed
           || tvk_status_yes_no(GTK_WIDGET(dialog), icon_get("dlg_warning"),
                                lingo_get_string("common", "Discard changes Y/N ?"), TVK_ANSWER_NO,
                                TVK_ANSWER_NO)
                  == TVK_ANSWER_YES;
}
