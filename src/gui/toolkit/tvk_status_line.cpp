/*
 * Shows a message as one coloured line: a label inside an event box, which supplies the background
 * that a label cannot paint, inside a frame. Setting a text stops the timer, picks the colours by
 * level and cuts the text to its first line; the timed variant then starts the timer, whose tick
 * sets an empty text at STATUS_LINE_NONE. Destroying the line stops the timer and nulls the label,
 * by which later calls know to do nothing.
 */
#include "gui/toolkit/tvk_status_line.h"

#include "common/ktl_env.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <algorithm>
#include <cmath>

namespace {

// About 33 minutes; a longer wait is cut to this.
constexpr unsigned LONGEST_TIME = 2'000'000; // milliseconds

// From STATUS_LINE_READY on.
constexpr struct {
    // Members of the environment, not colours, so a changed setting shows with the next text.
    ktl::rgb ktl_env_t::*fg, ktl_env_t::*bg;
} level_colors[] = {
    {&ktl_env_t::fg_color_ready, &ktl_env_t::bg_color_ready},
    {&ktl_env_t::fg_color_work, &ktl_env_t::bg_color_work},
    {&ktl_env_t::fg_color_info, &ktl_env_t::bg_color_info},
    {&ktl_env_t::fg_color_question, &ktl_env_t::bg_color_question},
    {&ktl_env_t::fg_color_warning, &ktl_env_t::bg_color_warning},
    {&ktl_env_t::fg_color_error, &ktl_env_t::bg_color_error},
    {&ktl_env_t::fg_color_error, &ktl_env_t::bg_color_error},
};

// From 0 for black to 1 for white; pure red gives 0.21.
double brightness(const GdkColor &color) {
    auto part = [](double value) { return value / 65535 * value / 65535; };
    return 0.21 * part(color.red) + 0.72 * part(color.green) + 0.07 * part(color.blue);
}

// Black on a dark or strong colour, such as pure red, is hard to read: there the text is white, and the
// colour as dark as that needs.
void make_readable(GdkColor &fg, GdkColor &bg) {
    constexpr double dark = 0.3, dark_enough = 0.15;
    const double is = brightness(bg);
    if (is >= dark)
        return;
    fg = {0, 65535, 65535, 65535};
    // Brightness goes with the square of the channels, so the root of the ratio brings it down to
    // 0.15. Pure red, at 0.21, is scaled by about 0.845, from 65535 to 55387. Black does not get
    // here, so `is` cannot be zero.
    if (is > dark_enough)
        for (guint16 *part : {&bg.red, &bg.green, &bg.blue})
            *part = guint16(*part * std::sqrt(dark_enough / is));
}

void set_colors(TvkStatusLine *self, int level) {
    auto modify = [&m = self->m](const GdkColor *fg, const GdkColor *bg) {
        gtk_widget_modify_fg(m.label, GTK_STATE_NORMAL, fg);
        gtk_widget_modify_bg(m.label_bg, GTK_STATE_NORMAL, bg);
    };
    if (level == STATUS_LINE_NONE) {
        // Null takes back the colours set earlier, and the theme's show again.
        modify(nullptr, nullptr);
    } else if (KTL_ENV && level >= STATUS_LINE_READY && level <= STATUS_LINE_FATAL) {
        auto to_gdk = [](ktl::rgb color) { return GdkColor{0, color.red, color.green, color.blue}; };
        const auto &colors = level_colors[level - STATUS_LINE_READY];
        GdkColor fg = to_gdk(KTL_ENV->*colors.fg), bg = to_gdk(KTL_ENV->*colors.bg);
        make_readable(fg, bg);
        modify(&fg, &bg);
    }
}

} // namespace

static void tvk_status_line_init(TvkStatusLine *self) {
    auto &m = self->m;
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    m.label = ktl::label("");
    gtk_misc_set_padding(GTK_MISC(m.label), 8, 2);
    // A long text must not push its window off the screen; the tooltip has all of it.
    gtk_label_set_ellipsize(GTK_LABEL(m.label), PANGO_ELLIPSIZE_END);
    m.label_bg = gtk_event_box_new();
    gtk_container_add(GTK_CONTAINER(m.label_bg), m.label);
    gtk_container_add(GTK_CONTAINER(self), m.label_bg);
    gtk_widget_show_all(m.label_bg);
    gtk_widget_set_has_tooltip(m.label_bg, TRUE);
    ktl::connect(m.label_bg, "query-tooltip", self, [&m](int, int, gboolean, GtkTooltip *tooltip) -> bool {
        gtk_tooltip_set_text(tooltip, gtk_label_get_text(GTK_LABEL(m.label)));
        // GTK shows the tooltip when this is true, so a text that fits gets none.
        return pango_layout_is_ellipsized(gtk_label_get_layout(GTK_LABEL(m.label)));
    });
    auto end = [&m] {
        m.timer.stop();
        m.label = m.label_bg = nullptr;
    };
    ktl::connect(self, "destroy", self, end, true);
}

GType tvk_status_line_get_type() {
    return ktl::widget_type<TvkStatusLine, tvk_status_line_init>(GTK_TYPE_FRAME, "TvkStatusLine");
}

GtkWidget *tvk_status_line_new() {
    return GTK_WIDGET(g_object_new(TVK_TYPE_STATUS_LINE, nullptr));
}

void tvk_status_line_set_text(TvkStatusLine *status_line, int level, cstr text) {
    if (!status_line->m.label)
        return;
    // Or the clearing of an earlier timed text would wipe this one.
    status_line->m.timer.stop();
    set_colors(status_line, level);
    std::string_view line = text.none() ? " " : text.view();
    line = line.substr(0, line.find_first_of("\r\n"));
    gtk_label_set_text(GTK_LABEL(status_line->m.label), ktl::valid_utf8(line).c_str());
}

void tvk_status_line_set_text_ext(TvkStatusLine *status_line, int level, cstr text, unsigned msec) {
    tvk_status_line_set_text(status_line, level, text);
    // The tick may hold a plain pointer because destroying the line stops the timer; a line
    // already destroyed must not start one.
    if (status_line->m.label)
        status_line->m.timer.start(std::min(msec, LONGEST_TIME), [status_line] {
            tvk_status_line_set_text(status_line, STATUS_LINE_NONE, "");
            return false;
        });
}
