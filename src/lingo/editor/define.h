// The settings of a translation source: its languages, which two of them are edited, and where exports go.
#pragma once

#include "base/formats/lingo_source.h"
#include "lingo/settings.h"

#include <functional>
#include <gtk/gtk.h>

// Returns when the dialog is closed. Changes take effect as they are made, and `changed` is called; names of
// languages and files change at the end.
void define_open(GtkWidget *parent, lingo_source_t &source, lingo_ini_t &ini,
                 const std::function<void()> &changed);
