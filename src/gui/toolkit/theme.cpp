#include "gui/toolkit/theme.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"

#include <algorithm>
#include <cmath>
#include <gtk/gtk.h>

namespace ktl {

namespace {

// Icons and fixed widths grow with the text, which a screen of 4K doubles, unless the command line has set
// them.
void follow_font(GtkSettings *settings) {
    static double followed = 1;
    constexpr int icon_size = 24;
    auto &g = global_prop;
    if (g.dialog_scale != followed || g.icon_w != int(icon_size * followed))
        return;
    g_autofree char *name = nullptr;
    g_object_get(settings, "gtk-font-name", &name, nullptr);
    PangoFontDescription *font = pango_font_description_from_string(name);
    const double points = pango_font_description_get_size(font) / double(PANGO_SCALE);
    pango_font_description_free(font);
    const double dots = gdk_screen_get_resolution(gdk_screen_get_default()); // negative when it is the usual
    const double scale = points / 10 * (dots > 0 ? dots / 96 : 1);
    followed = std::clamp(std::round(scale * 2) / 2, 1.0, 4.0); // halves keep the icons sharp
    g.dialog_scale = followed;
    g.icon_w = g.icon_h = int(icon_size * followed);
}

} // namespace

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
    follow_font(settings);
}

} // namespace ktl
