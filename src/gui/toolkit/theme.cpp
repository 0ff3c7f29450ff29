#include "gui/toolkit/theme.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"

#include <gtk/gtk.h>

namespace ktl {

void load_theme(cstr gtkrc) {
    std::string file = !gtkrc.empty() ? gtkrc.str()
                       : KTL_ENV      ? KTL_ENV->path_theme_active
                                      : gen_path({ktl_get_exe_path(), "share/themes/default/gtk-2.0/gtkrc"});
    GtkSettings *settings = gtk_settings_get_default();
    g_object_set(settings, "gtk-theme-name", "Raleigh", nullptr); // else the desktop's mixes into ours
    guint handler = g_log_set_handler(
        "Gtk", G_LOG_LEVEL_WARNING,
        [](const char *, GLogLevelFlags, const char *text, gpointer) {
            LogPrint(1, "load_theme: WARNING %s\n", text);
        },
        nullptr);
    // Each setting of the file makes GTK read all files anew, and free what it is just reading.
    g_object_freeze_notify(G_OBJECT(settings));
    gtk_rc_parse(file.c_str());
    g_object_thaw_notify(G_OBJECT(settings));
    g_log_remove_handler("Gtk", handler);
    gtk_rc_reset_styles(settings);
}

} // namespace ktl
