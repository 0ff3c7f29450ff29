/*
 * Shows one page in a drawing area, scaled and scrolled, with the tools painted over it, or a text
 * while there is no page. A new page, fit or zoom goes through lay_out(), which sets the zoom and
 * the scroll ranges and drops the rendered part. The next expose renders what can be seen and
 * keeps it until redraw() drops it again. Painting and the mouse agree because both get the page's
 * position from page_on_screen().
 */
#include "gui/view/draw.h"

#include "gui/toolkit/icon.h"
#include "gui/view/view.h"

#include <cmath>

namespace {

constexpr int margin = 12, edge = 3, reach = 6; // on the screen
constexpr double least_zoom = 0.002, most_zoom = 16;

const GtkAllocation &room(TvkDraw *self) {
    return GTK_WIDGET(self)->allocation;
}

// Where the page lies in the widget: in the middle, unless it is scrolled.
GdkRectangle page_on_screen(TvkDraw *self) {
    auto &m = self->m;
    // A page that fits with its margins is centred: size 600 in 800 lies at 100. A larger one
    // follows the adjustment: size 1000 scrolled by 150 lies at 12 - 150 = -138.
    auto place = [](GtkAdjustment *axis, int size, int visible) {
        return size + 2 * margin <= visible ? (visible - size) / 2
                                            : margin - int(gtk_adjustment_get_value(axis));
    };
    int width = std::max(1, int(m.page_width * m.zoom)), height = std::max(1, int(m.page_height * m.zoom));
    return {place(m.across.get(), width, room(self).width), place(m.down.get(), height, room(self).height),
            width, height};
}

tool_point_t in_page(TvkDraw *self, double x, double y) {
    GdkRectangle page = page_on_screen(self);
    return {int(std::lround((x - page.x) / self->m.zoom)), int(std::lround((y - page.y) / self->m.zoom))};
}

// Keeps the reach the same on the screen at any zoom: 24 units of the page at zoom 0.25. Rounding
// up leaves at least 1 at the largest zoom, where 6 / 16 would become 0.
int reach_in_page(TvkDraw *self) {
    return int(std::ceil(reach / self->m.zoom));
}

// The inner max keeps the upper bound from falling below 0, since std::clamp needs its bounds in
// order. Whole values keep the page on whole pixels.
void scroll_to(GtkAdjustment *axis, double value) {
    gtk_adjustment_set_value(
        axis, std::clamp(std::round(value), 0.0, std::max(0.0, axis->upper - axis->page_size)));
}

// The rendered part holds for one position and size only, so whatever moves or scales the page has
// to come through here. An expose without it uses the pixbuf again.
void redraw(TvkDraw *self) {
    self->m.rendered = {};
    gtk_widget_queue_draw(GTK_WIDGET(self));
}

void lay_out(TvkDraw *self) {
    auto &m = self->m;
    // Without a page the zoom stays, and nothing is divided by zero. A page of 1600 x 2400 in a
    // widget of 824 x 624 gives 800 / 1600 = 0.5 by width and 600 / 2400 = 0.25 by height; the
    // whole page takes the smaller. A widget narrower than its margins gives a negative value,
    // which the clamp lifts.
    if (m.fit != VIEW_FIT_NONE && m.page_width > 0) {
        double by_width = double(room(self).width - 2 * margin) / m.page_width;
        double by_height = double(room(self).height - 2 * margin) / m.page_height;
        double fitting = m.fit == VIEW_FIT_WIDTH    ? by_width
                         : m.fit == VIEW_FIT_HEIGHT ? by_height
                                                    : std::min(by_width, by_height);
        m.zoom = std::clamp(fitting, least_zoom, most_zoom);
    }
    // The value is cut to the new range, so that a page that has shrunk is not left scrolled past
    // its end. The step is a tenth of what is visible, and tvk_draw_scroll() counts in it.
    auto span = [](GtkAdjustment *axis, int size, int visible) {
        double whole = std::max(size + 2 * margin, visible);
        gtk_adjustment_configure(axis, std::min(axis->value, whole - visible), 0, whole, visible / 10.0,
                                 visible * 0.9, visible);
    };
    // Only the size is used here, which depends on the zoom set above; the position still comes
    // from the old ranges.
    GdkRectangle page = page_on_screen(self);
    span(m.across.get(), page.width, room(self).width);
    span(m.down.get(), page.height, room(self).height);
    redraw(self);
    if (m.on_zoom)
        m.on_zoom();
}

void paint_page(TvkDraw *self, cairo_t *cairo) {
    auto &m = self->m;
    GdkRectangle page = page_on_screen(self), all = {0, 0, room(self).width, room(self).height}, seen;
    if (!gdk_rectangle_intersect(&page, &all, &seen))
        return;
    if (!m.rendered) {
        m.rendered =
            ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new(GDK_COLORSPACE_RGB, FALSE, 8, seen.width, seen.height));
        // Only the visible part is rendered, given by its offset in the scaled page: with page.x
        // at -138, seen.x is 0 and x is 138.
        m.picture.draw(page.width, page.height,
                       {.m = gdk_pixbuf_get_pixels(m.rendered.get()),
                        .bpl = std::size_t(gdk_pixbuf_get_rowstride(m.rendered.get())),
                        .x = seen.x - page.x,
                        .y = seen.y - page.y,
                        .w = seen.width,
                        .h = seen.height});
    }
    gdk_cairo_set_source_pixbuf(cairo, m.rendered.get(), seen.x, seen.y);
    cairo_paint(cairo);
    cairo_save(cairo);
    // The tools paint from the page's corner and are not part of the pixbuf, so they can change
    // without a new rendering.
    cairo_translate(cairo, page.x, page.y);
    m.tools.paint(cairo, m.zoom, *GTK_WIDGET(self)->style);
    cairo_restore(cairo);
}

void paint_text(TvkDraw *self, cairo_t *cairo) {
    auto layout =
        ktl::ref<PangoLayout>::adopt(gtk_widget_create_pango_layout(GTK_WIDGET(self), self->m.text.c_str()));
    // At least 1, because Pango takes a negative width as no wrapping at all.
    pango_layout_set_width(layout.get(), std::max(1, room(self).width - 2 * margin) * PANGO_SCALE);
    pango_layout_set_alignment(layout.get(), PANGO_ALIGN_CENTER);
    int height = 0;
    pango_layout_get_pixel_size(layout.get(), nullptr, &height);
    gdk_cairo_set_source_color(cairo, &GTK_WIDGET(self)->style->base[GTK_STATE_NORMAL]);
    cairo_move_to(cairo, margin, (room(self).height - height) / 2);
    pango_cairo_show_layout(cairo, layout.get());
}

bool paint(TvkDraw *self) {
    cairo_t *cairo = gdk_cairo_create(GTK_WIDGET(self)->window);
    if (self->m.page_width > 0)
        paint_page(self, cairo);
    else
        paint_text(self, cairo);
    if (self->m.is_active) {
        gdk_cairo_set_source_color(cairo, &GTK_WIDGET(self)->style->bg[GTK_STATE_SELECTED]);
        // The line is centred on the border of the widget, so half of it is cut off and `edge`
        // pixels remain.
        cairo_set_line_width(cairo, 2 * edge);
        cairo_rectangle(cairo, 0, 0, room(self).width, room(self).height);
        cairo_stroke(cairo);
    }
    cairo_destroy(cairo);
    return true;
}

bool press(TvkDraw *self, const GdkEventButton &event) {
    auto &m = self->m;
    // GTK sends double and triple clicks in addition to the plain presses, which have been handled
    // by then.
    if (event.type != GDK_BUTTON_PRESS)
        return false;
    gtk_widget_grab_focus(GTK_WIDGET(self));
    tool_point_t at = in_page(self, event.x, event.y);
    if (event.button == 3)
        m.tools.select_at(at, reach_in_page(self));
    else if (event.button == 2 || !m.tools.press(at, reach_in_page(self)))
        m.grip = GdkPoint{int(event.x + m.across->value), int(event.y + m.down->value)};
    if (m.on_press)
        m.on_press(event);
    return true;
}

bool move(TvkDraw *self, const GdkEventMotion &event) {
    auto &m = self->m;
    tool_point_t at = in_page(self, event.x, event.y);
    if (m.grip) {
        scroll_to(m.across.get(), m.grip->x - event.x);
        scroll_to(m.down.get(), m.grip->y - event.y);
    } else if (m.tools.is_dragging()) {
        m.tools.drag(at);
    } else {
        cursor_set(GTK_WIDGET(self),
                   m.page_width > 0 ? m.tools.cursor_at(at, reach_in_page(self)) : CURSOR_NONE);
    }
    // With the hint mask, GDK holds back further motion events until they are asked for, so
    // without this dragging would stall.
    gdk_event_request_motions(&event);
    return true;
}

bool release(TvkDraw *self) {
    self->m.grip.reset();
    self->m.tools.release();
    return true;
}

// A page that fits leaves the wheel to the view's owner, who may turn pages with it.
bool turn_wheel(TvkDraw *self, const GdkEventScroll &event) {
    int way = event.direction == GDK_SCROLL_UP || event.direction == GDK_SCROLL_LEFT ? -1 : 1;
    // Comes before the test of the fit, so Ctrl zooms a page that is shown whole too. Up
    // multiplies by the step, down divides by it.
    if (event.state & GDK_CONTROL_MASK)
        tvk_draw_set_zoom(self, self->m.zoom * std::pow(TVK_DRAW_ZOOM_STEP, -way),
                          GdkPoint{int(event.x), int(event.y)});
    else if (self->m.fit == VIEW_FIT_WHOLE)
        return false;
    else if (event.state & GDK_SHIFT_MASK || event.direction >= GDK_SCROLL_LEFT
             || self->m.fit == VIEW_FIT_HEIGHT)
        tvk_draw_scroll(self, way, 0);
    else
        tvk_draw_scroll(self, 0, way);
    return true;
}

} // namespace

static void tvk_draw_init(TvkDraw *self) {
    auto &m = self->m;
    m.fit = VIEW_FIT_WHOLE;
    for (ktl::ref<GtkAdjustment> *axis : {&m.across, &m.down}) {
        *axis = ktl::ref(GTK_ADJUSTMENT(gtk_adjustment_new(0, 0, 1, 1, 1, 1)));
        ktl::connect(axis->get(), "value-changed", self, [self] { redraw(self); });
    }
    GtkWidget *widget = GTK_WIDGET(self);
    gtk_widget_set_name(widget, "canvas");
    gtk_widget_set_can_focus(widget, TRUE);
    gtk_widget_set_size_request(widget, 60, 60);
    gtk_widget_add_events(widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK | GDK_POINTER_MOTION_MASK
                                      | GDK_POINTER_MOTION_HINT_MASK | GDK_SCROLL_MASK);
    ktl::connect(
        self, "size-allocate", self, [self] { lay_out(self); }, true);
    ktl::connect(self, "expose-event", self, [self] { return paint(self); });
    ktl::connect(self, "button-press-event", self,
                 [self](GdkEventButton *event) { return press(self, *event); });
    ktl::connect(self, "motion-notify-event", self,
                 [self](GdkEventMotion *event) { return move(self, *event); });
    ktl::connect(self, "button-release-event", self, [self](GdkEventButton *event) {
        self->m.tools.drag(in_page(self, event->x, event->y)); // motion hints leave out the last stretch
        return release(self);
    });
    ktl::connect(self, "grab-notify", self, [self] { release(self); }); // a dialog takes the release away
    ktl::connect(self, "scroll-event", self,
                 [self](GdkEventScroll *event) { return turn_wheel(self, *event); });
}

GType tvk_draw_get_type() {
    return ktl::widget_type<TvkDraw, tvk_draw_init>(GTK_TYPE_DRAWING_AREA, "TvkDraw");
}

TvkDraw *tvk_draw_new() {
    return static_cast<TvkDraw *>(g_object_new(tvk_draw_get_type(), nullptr));
}

void tvk_draw_set_page(TvkDraw *draw, pyramid picture, int width, int height, double dpi) {
    auto &m = draw->m;
    // Compared before the new size is stored. A page of the same size keeps its place, and so does
    // any page under a zoom of the user's own.
    if (m.fit != VIEW_FIT_NONE && (width != m.page_width || height != m.page_height))
        scroll_to(m.down.get(), 0);
    m.picture = std::move(picture);
    m.page_width = width;
    m.page_height = height;
    m.tools.set_page(width, height, dpi);
    lay_out(draw);
}

// A width of 0 is what makes paint() show the text.
void tvk_draw_clear(TvkDraw *draw, cstr text) {
    draw->m.text = text.str();
    tvk_draw_set_page(draw, {}, 0, 0, 0);
}

void tvk_draw_set_fit(TvkDraw *draw, int fit) {
    draw->m.fit = fit;
    lay_out(draw);
}

void tvk_draw_set_zoom(TvkDraw *draw, double zoom, std::optional<GdkPoint> around) {
    auto &m = draw->m;
    GdkPoint fixed = around.value_or(GdkPoint{room(draw).width / 2, room(draw).height / 2});
    // Taken with the old zoom, before it changes. Then lay_out() has to set the new ranges,
    // because scroll_to() cuts to them. For place 500, zoom 2 and pointer 400, the value is 12 +
    // 1000 - 400 = 612; the page then lies at -600, and the place at -600 + 1000 = 400 again. A
    // page that fits is centred instead.
    tool_point_t place = in_page(draw, fixed.x, fixed.y);
    m.zoom = std::clamp(zoom, least_zoom, most_zoom);
    tvk_draw_set_fit(draw, VIEW_FIT_NONE);
    scroll_to(m.across.get(), margin + place.x * m.zoom - fixed.x);
    scroll_to(m.down.get(), margin + place.y * m.zoom - fixed.y);
}

void tvk_draw_scroll(TvkDraw *draw, int right, int down) {
    for (auto [axis, tenths] : {std::pair{draw->m.across.get(), right}, {draw->m.down.get(), down}})
        scroll_to(axis, axis->value + tenths * axis->step_increment);
}
