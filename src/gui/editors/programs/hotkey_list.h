// Three tables: the pages of a hotkey list, the keys of the current page, the program of the
// current key. It emits "signal-remove" for the Delete key.
//
// A key that is added without a current page makes one, and so does a step without a current key.
#pragma once

#include "cfg/ktl_cfg.h"
#include "gui/editors/programs/hotkey_source.h"

#include <gtk/gtk.h>

GType tvk_hotkey_list_get_type();
GtkWidget *tvk_hotkey_list_new();

// The signal file, which describes the steps; may be null.
void tvk_hotkey_list_set_ktl_cfg(GtkWidget *list, std::shared_ptr<ktl_cfg_t> signals);
// Leaves only the table of the program.
void tvk_hotkey_list_hide_keys(GtkWidget *list);

// Before the selected row, and without one at the end.
void tvk_hotkey_list_insert(GtkWidget *list, const ktl::hotkey_step &step);
void tvk_hotkey_list_append(GtkWidget *list, const ktl::hotkey_step &step);
// The selected row of the table that had the focus last.
void tvk_hotkey_list_remove_main(GtkWidget *list);
void tvk_hotkey_list_clear(GtkWidget *list);

// The program of the current key. Both getters also work on a list that is destroyed.
ktl::hotkey_steps tvk_hotkey_list_get_hotkey(GtkWidget *list);
void tvk_hotkey_list_set_hotkey(GtkWidget *list, const ktl::hotkey_steps &steps);
// Everything. Its last key becomes the current one.
ktl::hotkey_source tvk_hotkey_list_get_source(GtkWidget *list);
void tvk_hotkey_list_set_source(GtkWidget *list, const ktl::hotkey_source &source);
