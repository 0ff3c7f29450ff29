// A box whose contents fold away behind a small arrow button. Each workspace remembers whether it is folded.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

struct TvkVarBox;
GType tvk_var_box_get_type();
GType tvk_var_hbox_get_type();
GType tvk_var_vbox_get_type();
#define TVK_IS_VAR_BOX(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_var_box_get_type())

// They begin folded unless told otherwise, with the button after the contents, which all three stack
// vertically.
GtkWidget *tvk_var_box_new();
GtkWidget *tvk_var_hbox_new();
GtkWidget *tvk_var_vbox_new();

void tvk_var_box_pack_start(GtkWidget *var_box, GtkWidget *child, bool expand, bool fill, unsigned padding);
void tvk_var_box_pack_end(GtkWidget *var_box, GtkWidget *child, bool expand, bool fill, unsigned padding);

// The button stands before the contents for 0 and 2, after them for 1 and 3.
void tvk_var_box_set_pos(GtkWidget *var_box, int pos);
// 1 vertical; 0 horizontal, but only after a 1.
void tvk_var_box_set_orientation(GtkWidget *var_box, int orientation);
// The state is kept as "workspace-WORKSPACE.NAMEOpen"; none gives "VarBox".
void tvk_var_box_set_cfg_name(GtkWidget *var_box, cstr cfg_name);
// Where no state is kept yet.
void tvk_var_box_set_first_open(GtkWidget *var_box);
// None gives "Open/Close".
void tvk_var_box_set_tooltip(GtkWidget *var_box, cstr tip);
// Hides the whole box, from the next time that its state is loaded or changed.
void tvk_var_box_set_hide(GtkWidget *var_box, bool hide);
bool tvk_var_box_get_hide(GtkWidget *var_box);

// Named after the stored item, whose 1 means folded: the first folds the contents away, the second shows
// them.
void tvk_var_box_open(GtkWidget *var_box);
void tvk_var_box_close(GtkWidget *var_box);
