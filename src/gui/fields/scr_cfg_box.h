// The element "cfg_box": a column of fields that are loaded from one configuration and stored into it.
//
// Its owner puts the configuration into the script's variable and sends the signals that the element names.
// The handler of the set signal gives 1, after an error box, when something could not be stored.
#pragma once

#include "cfg/ktl_cfg.h"

#include <gtk/gtk.h>

GType scr_cfg_box_get_type();
#define SCR_IS_CFG_BOX(object) G_TYPE_CHECK_INSTANCE_TYPE(object, scr_cfg_box_get_type())

// Without a configuration only the fields that are bound to a symbol take part.
void scr_cfg_box_cfg_get(GtkWidget *box, ktl_cfg_t *cfg);
// Writes the files too, unless `cfg` has none. 1; 0, after an error box, when that failed.
[[nodiscard]] int scr_cfg_box_cfg_set(GtkWidget *box, ktl_cfg_t *cfg);
void scr_cfg_box_default(GtkWidget *box);
// Switches bits of the fields' "visible_mask".
void scr_cfg_box_visible(GtkWidget *box, bool set, mask_t mask);
// While it is locked it ignores its signals, but the one that sets its mode.
void scr_cfg_box_lock(GtkWidget *box);
void scr_cfg_box_unlock(GtkWidget *box);

enum : mask_t { SCR_CFG_NEEDS_RESTART = 1 };
mask_t scr_cfg_box_get_flags(GtkWidget *box);

// The fields' trimmed values, data or code, one after the other; none when that is empty.
std::optional<std::string> scr_cfg_box_get_val(GtkWidget *box);
std::optional<std::string> scr_cfg_box_get_data(GtkWidget *box);
std::optional<std::string> scr_cfg_box_get_code(GtkWidget *box);
// The trimmed value of the first field with this variable; none before it has one.
std::optional<std::string> scr_cfg_box_get_var_val(GtkWidget *box, cstr var);
// "a=1&b=2" of the fields in use, as min_lex_split_msg reads it; none without any.
std::optional<std::string> scr_cfg_box_get_var_val_str(GtkWidget *box);
// Fields that it names take their value and are in use; the others are not.
void scr_cfg_box_set_var_val_str(GtkWidget *box, cstr str);
