// The small dialog in which the value of a slider is typed.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

namespace ktl {

// Opens at the pointer and waits. `text` is what it starts with: selected, unless the operator has just
// `typed` it. None when it is cancelled or holds no usable number; point and comma both count.
std::optional<double> ask_slider_value(GtkWidget *parent, cstr setting, cstr text, bool typed);

} // namespace ktl
