// A field for several lines of script text, coloured like C, with the cursor's position below it. It emits
// "changed" for every change of the text.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <string>

struct TvkIndexText {
    GtkFrame parent;
    struct {
        GtkWidget *text_view, *label;
        GtkTextBuffer *text_buffer;
    } m;
};

GType tvk_index_text_get_type();
#define TVK_INDEX_TEXT(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_index_text_get_type(), TvkIndexText)

GtkWidget *tvk_index_text_new();
void tvk_index_text_set_text(TvkIndexText *index_text, cstr text);
void tvk_index_text_insert_at_cursor(TvkIndexText *index_text, cstr text);
std::string tvk_index_text_get_text(TvkIndexText *index_text);
