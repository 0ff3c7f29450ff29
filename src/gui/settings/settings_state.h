// The record of the settings bar, which the files of this folder share.
#pragma once

#include "gui/parameters/par_binding.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/widget.h"

struct TvkSettings {
    GtkHBox parent;
    struct state {
        ktl::par_binding par; // the controls follow its updates by themselves
        std::vector<GtkWidget *> sets, groups;
        ktl::weak<> par_box, user_format;
        tvk_settings_cb_t settings_func[TVK_SETTINGS_LAST_CB];
        std::vector<std::string> stack;
        std::optional<std::string> saved_par; // from which a recording starts
        std::string templ_id;
        int app, slot;
    } m;
};

inline TvkSettings::state &settings_state(GtkWidget *settings) {
    return G_TYPE_CHECK_INSTANCE_CAST(settings, tvk_settings_get_type(), TvkSettings)->m;
}

// Registers the bar for the "signal-script-settings-" signals.
void tvk_settings_add_signals(GtkWidget *settings);
// For those of them that keys send, whose names then begin with `prefix`.
void tvk_settings_add_key_signals(GtkWidget *settings, const std::string &prefix);
// And for those that load and save the settings of a job template.
void tvk_settings_add_template_signals(GtkWidget *settings);
