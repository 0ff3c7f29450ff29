// TvkCapturePadTop: the window in which the main program shows a capture pad. It asks before it closes.
#pragma once

#include "gui/pad/capture_pad.h"

GType tvk_capture_pad_top_get_type();
GtkWidget *tvk_capture_pad_top_new();
// The pad, which the caller sets up.
TvkCapturePad *tvk_capture_pad_top_get_capture_pad_win(GtkWidget *top);
