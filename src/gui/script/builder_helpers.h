// What the builders of elements share: texts, pictures and keys from an item's attributes.
#pragma once

#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"

// A picture file, by a name with or without extension: from the script's `path_top`, else from the active
// icon folder. Scaled to fit; a width below 1 stands for the program's icon size. Null when there is none.
GtkWidget *ktl_script_image_new_from_file(const ktl_script_t &script, cstr name, int width = -1,
                                          int height = -1);
// The item's "icon", else that of the signal.
std::optional<std::string> ktl_script_get_icon(const ktl_script_item_t &item, cstr signal);
// A new image of the item's "image" file, at "image_w" by "image_h", else of that icon. Null for none.
GtkWidget *ktl_script_get_icon_image(const ktl_script_item_t &item, cstr signal);

// These apply an attribute to the item's widget, when it is there.
void ktl_script_check_set_tooltip(const ktl_script_item_t &item);
// The key of the signal, or with "hotkey_enable" 0 the item's "key" and "modifier", activates the widget.
// Nothing without a signal, or when the script has no accelerator group.
void ktl_script_check_add_key(const ktl_script_item_t &item, cstr signal);

namespace ktl {

// An attribute as a text that GTK can show, whatever the encoding of the file.
std::optional<std::string> shown_text(const ktl_script_item_t &item, cstr id);

// For a widget that found no parent, although its children are still built: it ends with the item.
void keep_unattached(ktl_script_item_t &item);

// The parts of register_script().
void register_layout_elements();
void register_menu_elements();
void register_toolbar_elements();
void register_button_elements();
void register_combo_elements();

} // namespace ktl
