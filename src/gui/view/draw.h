// The picture of a page on its dark ground: zoomed, scrolled, and worked on with the pointer.
#pragma once

#include "gui/toolkit/widget.h"
#include "gui/view/tools.h"
#include "image/pyramid.h"

struct TvkDraw {
    GtkDrawingArea parent;
    struct {
        tool_root_t tools;
        ktl::ref<GtkAdjustment> across, down; // in screen pixels
        std::function<void()> on_zoom;        // the size on the screen has changed, or the way to find it
        std::function<void(const GdkEventButton &)> on_press;

        pyramid picture;
        int page_width = 0, page_height = 0; // the picture may be smaller
        std::string text;                    // in place of a page
        int fit = 0;
        double zoom = 1; // screen pixels to one of the page
        bool is_active = false;

        // The visible part, kept while only the tools above it change.
        ktl::ref<GdkPixbuf> rendered;
        std::optional<GdkPoint> grip; // the place in the scrolled page that the pointer holds
    } m;
};
GType tvk_draw_get_type();
TvkDraw *tvk_draw_new();

// A page of another size is shown from its top; a sharper picture of the same one stays in place.
void tvk_draw_set_page(TvkDraw *draw, pyramid picture, int width, int height, double dpi);
void tvk_draw_clear(TvkDraw *draw, cstr text);

// One of VIEW_FIT_.
void tvk_draw_set_fit(TvkDraw *draw, int fit);
// Ends fitting. What lies at that place of the widget, by default its middle, stays there.
void tvk_draw_set_zoom(TvkDraw *draw, double zoom, std::optional<GdkPoint> around = std::nullopt);
// The factor of one step.
inline constexpr double TVK_DRAW_ZOOM_STEP = 1.25;
// By tenths of what is visible.
void tvk_draw_scroll(TvkDraw *draw, int right, int down);
