// The control of one scanner setting: a slider for a range, a combo for a list of values, an entry for a
// text.
//
// It writes what the operator chooses into the set, emits "parameter_changed", and follows every update of
// the set. It is hidden while the set's active mode lacks the setting. For the main thread.
#pragma once

#include "base/core/calc_unit.h"
#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <functional>
#include <gtk/gtk.h>

struct TvkSet;
GType tvk_set_get_type();
#define TVK_IS_SET(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_set_get_type())

// How a slider shows its value.
enum : int { TVK_SET_PLAIN, TVK_SET_DIVIDED, TVK_SET_MULTIPLIED, TVK_SET_PERCENT, TVK_SET_UNIT };

struct tvk_set_options_t {
    std::string setting = "Unknown setting";
    std::string tip;
    int width = 80, height = -1;
    unsigned par_mode = 0; // the modes in which the setting is sought; 0 for the active one
    bool native = false;   // values by their raw names

    // With an icon, a list of two values is a toggle button.
    std::string icon;
    std::string toggle_on = "on", toggle_off = "off";

    int mode = TVK_SET_PLAIN;
    double multi = 1, div = 1, offset = 0;
    double step = 1;
    int digits = 0;
    int base_unit = UNIT_PIXEL; // of the setting
    int unit = UNIT_PIXEL;      // of the slider; it decides step and digits
    int dpi = 300;
    GtkUpdateType update_policy = GTK_UPDATE_DELAYED; // an update may ask the scanner

    // After the operator has picked a value from a list, with the one before.
    std::function<void(const std::string &before)> picked;
};

GtkWidget *tvk_set_new(tvk_set_options_t options = {});
// These show at the next update.
void tvk_set_set_unit(GtkWidget *set, int unit);
void tvk_set_set_dpi(GtkWidget *set, int dpi);
// A label or a row that is hidden along with it.
void tvk_set_set_hide_parent(GtkWidget *set, GtkWidget *parent);
// From now on "signal-script-settings-init" binds it to that slot of the script module.
void tvk_set_signal_settings_init(GtkWidget *set, int slot);

// Null for none.
void tvk_set_skv_par(GtkWidget *set, std::shared_ptr<skv_par_t> par);
// Shows the set as it is now, without waiting for its update. Only what changed is built anew.
void tvk_set_update(GtkWidget *set);

// The setting in a menu: with its values, or for a slider with the dialog in which a value is typed.
GtkWidget *tvk_set_new_menu_entry(GtkWidget *set);

// The set has the setting in its active mode.
bool tvk_set_get_visible(GtkWidget *set);
// One of the values offered contains this, which is in lower case.
bool tvk_set_search(GtkWidget *set, cstr text);
