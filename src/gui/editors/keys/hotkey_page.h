// The page "Hotkeys" of the job window: an editor for the keys of each program.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>

GType tvk_hotkey_page_get_type();
GtkWidget *tvk_hotkey_page_new();

void tvk_hotkey_page_on_changed(GtkWidget *page, std::function<void()> changed);

// The files "ktl-hotkeys", "pad-hotkeys" and "tool-hotkeys" of a job's folder. One that cannot be read leaves
// its editor empty, and is not written over as long as that has no rows.
void tvk_hotkey_page_read_files(GtkWidget *page, cstr dir);
// 0; 1 when one of them could not be written.
[[nodiscard]] int tvk_hotkey_page_write_files(GtkWidget *page, cstr dir);
