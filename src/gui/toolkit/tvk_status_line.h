// One line of text whose colours tell the kind of message.
#pragma once

#include "base/core/cstr.h"
#include "gui/toolkit/widget.h"

#include <gtk/gtk.h>

enum : int {
    STATUS_LINE_NONE = 0,
    STATUS_LINE_READY = 1,
    STATUS_LINE_WORK = 2,
    STATUS_LINE_INFO = 3,
    STATUS_LINE_QUESTION = 4,
    STATUS_LINE_WARNING = 5,
    STATUS_LINE_ERROR = 6,
    STATUS_LINE_FATAL = 7
};

struct TvkStatusLine {
    GtkFrame parent;
    struct {
        GtkWidget *label_bg, *label; // null once the line is destroyed
        ktl::timer timer;            // clears a timed text
    } m;
};

GType tvk_status_line_get_type();
#define TVK_TYPE_STATUS_LINE (tvk_status_line_get_type())
#define TVK_STATUS_LINE(object) G_TYPE_CHECK_INSTANCE_CAST(object, TVK_TYPE_STATUS_LINE, TvkStatusLine)
#define TVK_IS_STATUS_LINE(object) G_TYPE_CHECK_INSTANCE_TYPE(object, TVK_TYPE_STATUS_LINE)

GtkWidget *tvk_status_line_new();
// Shows the first line of the text at once, also in place of a timed one. Any other level than those above
// keeps the colours. Does nothing on a destroyed line.
void tvk_status_line_set_text(TvkStatusLine *status_line, int level, cstr text);
// The same, and clears the line after `msec`.
void tvk_status_line_set_text_ext(TvkStatusLine *status_line, int level, cstr text, unsigned msec);
