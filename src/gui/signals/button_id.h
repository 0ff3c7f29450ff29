// Buttons that a request from outside can press by their id.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>
#include <string>

// 0; 1 when the id is taken. It is free again when the button is destroyed.
int ktl_script_button_id_add(cstr id, GtkWidget *button);
// 0; 1 when there is no such id.
int ktl_script_button_id_rem(cstr id);

// Clicks the button; an unknown id is logged. Always 0.
int ktl_script_rem_button_id_call(cstr id);
// The same from another thread, which waits.
int ktl_script_script_remote_thread(cstr id);

// A new id, made of the time and a counter.
std::string ktl_script_gen_button_id();
