/*
 * Builds a frame with a scrolled source view and a position label below it. The text lives in the
 * view's buffer alone, and setting, inserting and reading go straight to it. The buffer's signals
 * drive the rest: a moved cursor refreshes the label, and a changed text does so too and is then
 * passed on as this widget's own "changed".
 */
#include "gui/dialog/tvk_index_text.h"

#include "base/core/format.h"
#include "base/text/lingo.h"
#include "gui/dialog/source_view.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

static void show_position(TvkIndexText *self) {
    GtkTextBuffer *buffer = self->m.text_buffer;
    GtkTextIter cursor;
    gtk_text_buffer_get_iter_at_mark(buffer, &cursor, gtk_text_buffer_get_insert(buffer));
    std::string position = ktl::format(
        "%s: %d %s: %d", lingo_get_string("index-entry", "Line"), gtk_text_iter_get_line(&cursor) + 1,
        lingo_get_string("index-entry", "Char"), gtk_text_iter_get_line_offset(&cursor) + 1);
    gtk_label_set_text(GTK_LABEL(self->m.label), position.c_str());
}

static void tvk_index_text_init(TvkIndexText *self) {
    auto &m = self->m;
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    m.text_view = ktl::monospace_view();
    // The buffer belongs to the view and no reference is taken here, so the pointer is good only
    // as long as the view exists.
    m.text_buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(m.text_view));
    ktl::highlight_as_c(m.text_buffer);
    m.label = ktl::label("", "dim");
    gtk_container_add(GTK_CONTAINER(self), ktl::column({ktl::grow(ktl::scrolled(m.text_view)), m.label}, 2));
    ktl::connect(m.text_buffer, "notify::cursor-position", self, [self] { show_position(self); });
    ktl::connect(m.text_buffer, "changed", self, [self] {
        // Comes before the signal, so that its handlers find the label up to date.
        show_position(self);
        g_signal_emit_by_name(self, "changed");
    });
}

GType tvk_index_text_get_type() {
    // The signal is registered with the class, since emitting it by name works only for a
    // registered one.
    return ktl::widget_type<TvkIndexText, tvk_index_text_init>(
        GTK_TYPE_FRAME, "TvkIndexText", [](gpointer klass) { ktl::add_signals(klass, {"changed"}); });
}

GtkWidget *tvk_index_text_new() {
    return GTK_WIDGET(g_object_new(tvk_index_text_get_type(), nullptr));
}

void tvk_index_text_set_text(TvkIndexText *index_text, cstr text) {
    gtk_text_buffer_set_text(index_text->m.text_buffer, ktl::valid_utf8(text.view()).c_str(), -1);
}

void tvk_index_text_insert_at_cursor(TvkIndexText *index_text, cstr text) {
    // Text that is selected stays; this inserts and does not replace.
    gtk_text_buffer_insert_at_cursor(index_text->m.text_buffer, ktl::valid_utf8(text.view()).c_str(), -1);
}

std::string tvk_index_text_get_text(TvkIndexText *index_text) {
    return ktl::text_of(index_text->m.text_buffer);
}
