// Text views for logs and scripts.
#pragma once

#include <gtk/gtk.h>
#include <string>

namespace ktl {

void set_monospace(GtkWidget *field);
GtkWidget *monospace_view();
// All of it, hidden characters too.
std::string text_of(GtkTextBuffer *buffer);
// From now on comments, strings, numbers and keywords of C are coloured. An edit costs only the lines whose
// colours it can change.
void highlight_as_c(GtkTextBuffer *buffer);

} // namespace ktl
