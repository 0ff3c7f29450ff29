/*
 * Builds the small message and question boxes. All four types share the struct TvkPopup and differ
 * in their init functions; GObject runs popup_init first, so the areas exist when a derived type
 * adds its buttons. A click stores a number in `m.status` and destroys the window. The value that
 * an init function leaves there is thus the result when a box is closed without a button.
 */
#include "gui/toolkit/tvk_popup.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <gdk/gdkkeysyms.h>

namespace {

constexpr int BUTTON_WIDTH = 80;

GtkWidget *area(GtkWidget *box) {
    gtk_container_set_border_width(GTK_CONTAINER(box), 10);
    return box;
}

// The button area is homogeneous, so all buttons become as wide as the widest, and at least
// BUTTON_WIDTH. The button is shown here because popup_init has already run its show_all.
GtkWidget *add_button(TvkPopup *self, cstr text) {
    GtkWidget *button = gtk_button_new_with_mnemonic(text.c_str());
    ktl::set_min_width(button, BUTTON_WIDTH);
    gtk_box_pack_start(GTK_BOX(self->m.button_area), button, TRUE, TRUE, 2);
    gtk_widget_show(button);
    return button;
}

// The status is stored first: destroying may drop the last reference, and `self` must not be
// touched afterwards.
void answer(TvkPopup *self, int status) {
    self->m.status = status;
    gtk_widget_destroy(GTK_WIDGET(self));
}

// The box may be destroyed while the file dialog is open; the reference keeps the pointer valid
// for the error message. A cancelled dialog leaves everything as it is.
void save_log_file(GtkWidget *box, const std::string &log) {
    ktl::ref keep(box);
    std::optional<std::string> file =
        file_sel_write(box, lingo_get_string("status", "Save Log File"), nullptr, tvk_split_file_part(log));
    if (!file)
        return;
    if (tvk_copy_file(log, file, 0) == 0)
        LogPrint(1, "tvk_msg_save_log_cb: Log file saved\n");
    else
        tvk_status_msg(box, tvk_status_get_icon(TVK_STATUS_ERROR),
                       lingo_get_string("startup", "ERROR: can't save log file"));
}

void popup_init(TvkPopup *self) {
    auto &m = self->m;
    gtk_window_set_title(GTK_WINDOW(self), " ");
    gtk_window_set_position(GTK_WINDOW(self), GTK_WIN_POS_CENTER);
    gtk_window_set_resizable(GTK_WINDOW(self), FALSE);
    // Window functions need the GdkWindow, which exists only once the box is realized. Moving and
    // closing are all that the window manager is asked to offer.
    ktl::connect(self, "realize", self, [self] {
        gdk_window_set_functions(gtk_widget_get_window(GTK_WIDGET(self)),
                                 GdkWMFunction(GDK_FUNC_MOVE | GDK_FUNC_CLOSE));
    });

    m.icon_area = area(gtk_vbox_new(FALSE, 5));
    gtk_widget_set_no_show_all(m.icon_area, TRUE); // until there is an icon
    m.user_area = area(gtk_vbox_new(TRUE, 5));
    m.button_area = area(gtk_hbox_new(TRUE, 5));
    // Aligned to the right and not stretched, so the buttons keep their size in a wide box.
    GtkWidget *buttons_at_right = gtk_alignment_new(1, 0.5, 0, 0);
    gtk_container_add(GTK_CONTAINER(buttons_at_right), m.button_area);
    GtkWidget *content = ktl::column(
        {ktl::row({m.icon_area, ktl::grow(m.user_area)}, 0), gtk_hseparator_new(), buttons_at_right}, 0);
    gtk_container_set_border_width(GTK_CONTAINER(content), 4);
    ktl::set_min_width(content, 280);
    gtk_container_add(GTK_CONTAINER(self), content);
    gtk_widget_show_all(content);
}

void yes_no_init(TvkPopup *self) {
    tvk_popup_add_answer(GTK_WIDGET(self), lingo_get_string("common", "_Yes"), 1);
    tvk_popup_add_answer(GTK_WIDGET(self), lingo_get_string("common", "_No"), 0);
}

// Makes a box closed without a choice differ from every answer, as long as no answer uses -1.
void ask_init(TvkPopup *self) {
    self->m.status = -1;
}

// There is only one outcome, so 1 is set at once: closing the window counts the same as pressing
// Ok.
void msg_init(TvkPopup *self) {
    self->m.status = 1;
    tvk_popup_add_answer(GTK_WIDGET(self), lingo_get_string("common", "Ok"), 1);
    // Remote control ends the box by the same path as the button does.
    auto press_ok = [](void *box, int, cstr) {
        answer(TVK_POPUP(box), 1);
        return std::nullopt;
    };
    ktl_remote_ctrl_add_obj("remote-msg-box-ok", REMOTE_BUTTON, self, press_ok, nullptr);
    // The remote object holds a plain pointer to the box, so it has to be removed when the box is
    // destroyed.
    g_signal_connect(self, "destroy", G_CALLBACK(ktl_remote_ctrl_rem_obj), nullptr);
}

// Key bindings can only emit action signals, so "close" is made as one, with gtk_widget_destroy as
// its class handler. Escape then closes a message box and leaves its status at 1. The other types
// get no such binding here.
void msg_class_init(gpointer klass) {
    g_signal_new_class_handler("close", G_TYPE_FROM_CLASS(klass),
                               GSignalFlags(G_SIGNAL_RUN_LAST | G_SIGNAL_ACTION),
                               G_CALLBACK(gtk_widget_destroy), nullptr, nullptr, nullptr, G_TYPE_NONE, 0);
    gtk_binding_entry_add_signal(gtk_binding_set_by_class(klass), GDK_Escape, GdkModifierType(0), "close", 0);
}

} // namespace

GType tvk_popup_get_type() {
    return ktl::widget_type<TvkPopup, popup_init>(GTK_TYPE_WINDOW, "TvkEdit");
}

GType tvk_yes_no_get_type() {
    return ktl::widget_type<TvkPopup, yes_no_init>(TVK_TYPE_POPUP, "TvkYesNo");
}

GType tvk_msg_get_type() {
    return ktl::widget_type<TvkPopup, msg_init>(TVK_TYPE_POPUP, "TvkMsg", msg_class_init);
}

GType tvk_ask_get_type() {
    return ktl::widget_type<TvkPopup, ask_init>(TVK_TYPE_POPUP, "TvkAsk");
}

GtkWidget *tvk_popup_new() {
    return GTK_WIDGET(g_object_new(TVK_TYPE_POPUP, nullptr));
}

GtkWidget *tvk_yes_no_new() {
    return GTK_WIDGET(g_object_new(tvk_yes_no_get_type(), nullptr));
}

GtkWidget *tvk_ask_new() {
    return GTK_WIDGET(g_object_new(tvk_ask_get_type(), nullptr));
}

GtkWidget *tvk_msg_new(bool save_log) {
    GtkWidget *box = GTK_WIDGET(g_object_new(tvk_msg_get_type(), nullptr));
    // The extra button appears only if it is wanted and a log file exists. It is made by
    // add_button and not as an answer, so the box stays open after a click. The handler keeps its
    // own copy of the path.
    if (std::optional<std::string> log = LogGetFile(); save_log && log) {
        GtkWidget *button = add_button(TVK_POPUP(box), lingo_get_string("common", "Save log file"));
        gtk_widget_set_tooltip_text(button,
                                    lingo_get_string("status", "Save information for support request"));
        ktl::connect(button, "clicked", box, [box, log] { save_log_file(box, *log); });
    }
    return box;
}

// Replaces the icon; null removes it and hides the area. Do not pass the icon that is already set:
// the old one is destroyed before the new one is packed.
void tvk_popup_set_icon(GtkWidget *popup, GtkWidget *icon) {
    auto &m = TVK_POPUP(popup)->m;
    if (GtkWidget *old = std::exchange(m.icon, icon))
        gtk_widget_destroy(old);
    ktl::pack(m.icon_area, {icon});
    ktl::set_shown(m.icon_area, icon);
}

// The label is made with the first text and reused later. The text may hold bytes from elsewhere,
// and a GtkLabel needs valid UTF-8.
void tvk_popup_set_text(GtkWidget *popup, cstr text) {
    auto &m = TVK_POPUP(popup)->m;
    if (!m.label) {
        m.label = ktl::label("");
        gtk_label_set_line_wrap(GTK_LABEL(m.label), TRUE);
        gtk_label_set_line_wrap_mode(GTK_LABEL(m.label), PANGO_WRAP_WORD_CHAR);
        gtk_box_pack_start(GTK_BOX(m.user_area), m.label, FALSE, FALSE, 2);
        gtk_widget_show(m.label);
    }
    gtk_label_set_text(GTK_LABEL(m.label), ktl::valid_utf8(text.view()).c_str());
    GType type = G_OBJECT_TYPE(popup);
    // Compares the exact type, so a plain popup is logged as "msg" too.
    const char *kind = type == tvk_yes_no_get_type() ? "yes_no" : type == tvk_ask_get_type() ? "ask" : "msg";
    if (!text.none())
        LogPrint(1, "tvk_%s_set_text: >%s<\n", kind, text.c_str());
}

// `status` becomes the result of the box when this button is pressed. Buttons stand from left to
// right in the order of the calls, and an underscore in `text` marks the shortcut letter.
GtkWidget *tvk_popup_add_answer(GtkWidget *popup, cstr text, int status) {
    GtkWidget *button = add_button(TVK_POPUP(popup), text);
    ktl::connect(button, "clicked", popup, [popup, status] { answer(TVK_POPUP(popup), status); });
    return button;
}
