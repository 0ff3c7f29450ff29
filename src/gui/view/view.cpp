/*
 * Builds the view widget, a picture with scroll bars above a strip with name, entry and size, and
 * passes zoom, scrolling and tool calls on to the drawing area. The zoom, the fit, the active flag
 * and the tools live in that drawing area, the texts and settings in the view. Changes there come
 * back through callbacks set in tvk_view_init(), and refresh() then brings the labels, bars and
 * followers up to date. Setters that alter the strip call refresh() too. For full screen the same
 * canvas moves to another window and back, so its state goes with it.
 */
#include "base/core/format.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/ktl_env.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/view/view_parts.h"

#include <cmath>
#include <gdk/gdkkeysyms.h>

namespace {

TvkDraw *draw_of(GtkWidget *view) {
    return TVK_VIEW(view)->m.draw.get();
}

std::string name_text(TvkView *self) {
    auto &m = self->m;
    std::string name = m.name;
    if (name.empty() && m.shows_file_name)
        name = tvk_split_file_part(tvk_view_get_image_name(GTK_WIDGET(self))).value_or("");
    if (name.empty() && m.is_marked)
        name = lingo_get_string("viewer", "No name");
    if (m.viewer_nr)
        name = ktl::format("%s %d   %s", lingo_get_string("viewer", "Viewer Nr"), *m.viewer_nr, name.c_str());
    return ktl::valid_utf8(name);
}

// The percentage appears only when nothing is fitted: a zoom of 1.25 reads "125 %". Without a page
// the text is empty.
std::string size_text(const TvkDraw &draw) {
    if (draw.m.page_width == 0)
        return "";
    std::string zoom =
        draw.m.fit == VIEW_FIT_NONE ? ktl::format("%ld %%    ", std::lround(draw.m.zoom * 100)) : "";
    return zoom + ktl::format("%d × %d px", draw.m.page_width, draw.m.page_height);
}

// The same text again would lay the whole window out anew.
void set_text(GtkWidget *label, const std::string &text) {
    if (text != gtk_label_get_text(GTK_LABEL(label)))
        gtk_label_set_text(GTK_LABEL(label), text.c_str());
}

// Handles both signals of the class. Null clears the view, and an image without a name leaves the
// present one in place.
void put(TvkView *self, const TvkViewImage *image) {
    if (!image)
        return tvk_view_cleanup(GTK_WIDGET(self));
    if (image->name)
        self->m.name = *image->name;
    view_page_t page{.width = image->image_width, .height = image->image_height};
    (image->typ == 2 ? page.preview : page.image) = image->file;
    tvk_view_show(GTK_WIDGET(self), page);
}

GtkWidget *make_canvas(TvkView *self) {
    // The bars share the drawing area's adjustments, so moving a bar scrolls the picture with no
    // handler in between.
    auto &m = self->m;
    m.bar_across = gtk_hscrollbar_new(m.draw->m.across.get());
    m.bar_down = gtk_vscrollbar_new(m.draw->m.down.get());
    GtkTable *table = GTK_TABLE(gtk_table_new(2, 2, FALSE));
    gtk_table_attach_defaults(table, GTK_WIDGET(m.draw.get()), 0, 1, 0, 1);
    // Fill without expand: extra room goes to the picture alone.
    gtk_table_attach(table, m.bar_down, 1, 2, 0, 1, GTK_FILL, GTK_FILL, 0, 0);
    gtk_table_attach(table, m.bar_across, 0, 1, 1, 2, GTK_FILL, GTK_FILL, 0, 0);
    return GTK_WIDGET(table);
}

GtkWidget *make_strip(TvkView *self) {
    auto &m = self->m;
    m.name_label = ktl::label("");
    m.size_label = ktl::label("", "dim");
    gtk_misc_set_alignment(GTK_MISC(m.size_label), 1, 0.5);
    // Their texts must not move the views.
    gtk_label_set_ellipsize(GTK_LABEL(m.name_label), PANGO_ELLIPSIZE_MIDDLE);
    // Cut at its start, this text loses the zoom first and keeps the pixel size. The name is cut
    // in the middle, which keeps its beginning and its extension.
    gtk_label_set_ellipsize(GTK_LABEL(m.size_label), PANGO_ELLIPSIZE_START);
    m.entry = gtk_entry_new();
    gtk_widget_set_name(m.entry, "view-name");
    gtk_widget_set_tooltip_text(m.entry, lingo_get_string("viewer", "Name of the image"));
    return ktl::padded(ktl::row({ktl::grow(m.name_label), m.entry, ktl::grow(m.size_label)}), 6, 4);
}

void move_canvas(TvkView *self, GtkWidget *box) {
    // Removing a widget drops the container's reference, which may be the last one, so the canvas
    // is held until it is packed again.
    ktl::ref canvas(self->m.canvas);
    gtk_container_remove(GTK_CONTAINER(gtk_widget_get_parent(canvas.get())), canvas.get());
    ktl::pack(box, {ktl::grow(canvas.get())});
    // Packing appends; the canvas belongs before whatever else the box holds.
    gtk_box_reorder_child(GTK_BOX(box), canvas.get(), 0);
    // A widget taken out of its window loses the focus there.
    tvk_view_grab_focus(GTK_WIDGET(self));
}

void enter_full_screen(TvkView *self) {
    GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL), *box = ktl::row({});
    self->m.full_screen = window;
    gtk_container_add(GTK_CONTAINER(window), box);
    move_canvas(self, box);
    // Connected handlers of "destroy" run before the window destroys its children, so the canvas
    // is out in time. As this hangs on the signal, it covers every way of closing the window.
    ktl::connect(window, "destroy", self, [self] { move_canvas(self, self->m.middle); });
    ktl::connect(window, "key-press-event", self, [self, window](GdkEventKey *event) {
        bool leaves = event->keyval == GDK_KEY_Escape || event->keyval == GDK_KEY_F11;
        if (leaves)
            gtk_widget_destroy(window);
        // What ends a batch does so here too. Other keys would act on pages that are not to be seen.
        bool ends_batch = event->keyval == GDK_KEY_q
                          && (event->state & gtk_accelerator_get_default_mod_mask()) == GDK_MOD1_MASK;
        // Alt+Q is passed to the window that the view belongs to. The modifier mask leaves out Num
        // Lock, so the key is recognised with it on. A false result lets the key go on to the
        // accelerators below.
        return leaves || (ends_batch && gtk_window_activate_key(ktl::window_of(GTK_WIDGET(self)), event));
    });
    ktl::connect(window, "button-press-event", self, [window](GdkEventButton *event) {
        if (event->type == GDK_2BUTTON_PRESS) // where there is no keyboard
            gtk_widget_destroy(window);
        // Single presses are taken as well and end here.
        return true;
    });
    // This window does not see the accelerators of the main one, so it gets a group of its own.
    // Adding the group takes a reference, so ours can be dropped.
    GtkAccelGroup *keys = gtk_accel_group_new();
    tvk_view_set_accel_keys(GTK_WIDGET(self), keys);
    gtk_window_add_accel_group(GTK_WINDOW(window), keys);
    g_object_unref(keys);
    gtk_window_set_transient_for(GTK_WINDOW(window), ktl::window_of(GTK_WIDGET(self)));
    // Covers the screen even where the window manager does not act on the request for full screen.
    gtk_window_set_default_size(GTK_WINDOW(window), gdk_screen_width(), gdk_screen_height());
    gtk_window_fullscreen(GTK_WINDOW(window));
    gtk_widget_show_all(window);
}

// A key that nobody takes goes on to the widget with the focus.
template <void (*run)(GtkWidget *view)>
gboolean take_key(GtkWidget *view) {
    run(view);
    return TRUE;
}

void zoom_by(GtkWidget *view, double factor) {
    // Starts from the zoom of the moment and ends fitting: a page that stands at 0.4 goes to 0.5
    // with one step up.
    tvk_draw_set_zoom(draw_of(view), draw_of(view)->m.zoom * factor);
}

void scroll(GtkWidget *view, int right, int down) {
    tvk_draw_scroll(draw_of(view), right, down);
}

} // namespace

static void tvk_view_init(TvkView *self) {
    auto &m = self->m;
    // The drawing area comes first, as make_canvas() needs its adjustments.
    m.draw = ktl::ref(tvk_draw_new());
    m.canvas = make_canvas(self);
    m.middle = ktl::row({ktl::grow(m.canvas)});
    m.column = ktl::column({ktl::grow(m.middle), make_strip(self)}, 0);
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(self), m.column);

    auto &draw = m.draw->m;
    // refresh() returns at once when it is already running, so a change of zoom that it causes
    // itself does not start a second round.
    draw.on_zoom = [self] {
        ktl::view::refresh(self);
        ktl::view::adapt_picture(self);
    };
    draw.tools.on_change = [self] { ktl::view::refresh(self); };
    draw.on_press = [self](const GdkEventButton &event) {
        // The click handler is foreign code and may destroy the view, which is used again right
        // after it. Destroying clears `has_popup_menu`, so no menu opens then.
        ktl::ref held(self);
        if (self->m.on_click)
            self->m.on_click();
        if (event.button == 3 && self->m.has_popup_menu)
            ktl::view::show_popup_menu(self, event);
    };
    ktl::connect(self, "destroy", self, [self] {
        auto &m = self->m;
        // Set before the rest, because the steps below can lead back to refresh(), which must not
        // touch the labels any more. The object itself may live on while others hold references.
        m.is_destroyed = true;
        m.has_popup_menu = false;
        ktl::view::stop_loading(self);
        m.can_sharpen = false;
        // A view that is gone must no longer write to the status line or switch the scan tool's
        // signals.
        m.draw->m.tools.status_func = nullptr;
        m.draw->m.tools.drives_signals = false;
        // Closing that window moves the canvas back into the view, which still has its children at
        // this point.
        if (m.full_screen)
            gtk_widget_destroy(m.full_screen.get());
    });
    // Last, since it needs the labels and bars made above.
    ktl::view::refresh(self);
}

GType tvk_view_get_type() {
    return ktl::widget_type<TvkView, tvk_view_init>(GTK_TYPE_FRAME, "TvkView", [](gpointer klass) {
        // With G_SIGNAL_RUN_FIRST the image is put before handlers connected from outside run. The
        // argument is a TvkViewImage or null.
        for (const char *signal : {"put_preview", "put_image"})
            g_signal_new_class_handler(signal, G_TYPE_FROM_CLASS(klass), G_SIGNAL_RUN_FIRST, G_CALLBACK(put),
                                       nullptr, nullptr, nullptr, G_TYPE_NONE, 1, G_TYPE_POINTER);
    });
}

// Brings everything around the picture in line with its state. A nested call is dropped, not
// queued. There must be no way out between setting `is_following` and clearing it at the end, or
// later calls would all return early.
void ktl::view::refresh(TvkView *self) {
    auto &m = self->m;
    const auto &draw = m.draw->m;
    if (m.is_destroyed || std::exchange(m.is_following, true))
        return;
    set_text(m.name_label, ktl::in_order_of_file_name(name_text(self)));
    // Changing a widget's name makes GTK work out its style anew, so it is set only when it
    // differs.
    if (const char *role = draw.is_active || m.is_marked ? "heading" : "name";
        cstr(role) != gtk_widget_get_name(m.name_label))
        gtk_widget_set_name(m.name_label, role);
    set_text(m.size_label, size_text(*m.draw.get()));
    // By the way of fitting, not by need: a bar that takes room from a fitted page could make itself
    // needless.
    ktl::set_shown(m.bar_across, draw.fit == VIEW_FIT_NONE || draw.fit == VIEW_FIT_HEIGHT);
    // The direction that is not fitted can still overflow: down when the width is fitted, across
    // when the height is.
    ktl::set_shown(m.bar_down, draw.fit == VIEW_FIT_NONE || draw.fit == VIEW_FIT_WIDTH);
    // `is_following` is still set here, so a follower may call setters that refresh without
    // looping.
    for (const auto &follow : m.followers)
        follow();
    gtk_widget_queue_draw(GTK_WIDGET(m.draw.get()));
    m.is_following = false;
}

GtkWidget *tvk_view_new(cstr cfg_name, unsigned tools) {
    GtkWidget *view = GTK_WIDGET(g_object_new(tvk_view_get_type(), nullptr));
    tvk_view_set_cfg_name(view, cfg_name);
    tvk_view_set_tools(view, tools);
    return view;
}

void tvk_view_set_cfg_name(GtkWidget *view, cstr name) {
    TVK_VIEW(view)->m.cfg_name = name.str();
    // The name "scan" reads the key "scan.fit", and the whole page is the default. An empty name
    // neither reads nor, later, saves.
    if (!name.empty())
        tvk_view_set_fit(view, ktl_env_cfg_get_int(nullptr, name.str() + ".fit", VIEW_FIT_WHOLE));
}

void tvk_view_set_status_func(GtkWidget *view, status_func_t func) {
    TVK_VIEW(view)->m.status_func = std::move(func);
}

void tvk_view_set_accel_keys(GtkWidget *view, GtkAccelGroup *group) {
    static constexpr std::pair<guint, gboolean (*)(GtkWidget *)> keys[] = {
        {GDK_KEY_plus, take_key<tvk_view_zoom_plus>},    {GDK_KEY_KP_Add, take_key<tvk_view_zoom_plus>},
        {GDK_KEY_minus, take_key<tvk_view_zoom_minus>},  {GDK_KEY_KP_Subtract, take_key<tvk_view_zoom_minus>},
        {GDK_KEY_1, take_key<tvk_view_zoom_org>},        {GDK_KEY_0, take_key<tvk_view_zoom_full_fit>},
        {GDK_KEY_F11, take_key<tvk_view_set_fullscreen>}};
    // The swapped closure gets the view as its first argument, which is what take_key() expects.
    // Being tied to the view, it turns invalid when the view is finalized, so a group that lives
    // longer cannot call a dead one.
    for (auto [key, run] : keys)
        gtk_accel_group_connect(group, key, GdkModifierType(0), GtkAccelFlags(0),
                                g_cclosure_new_object_swap(G_CALLBACK(run), G_OBJECT(view)));
}

// ---- Zoom and place

void tvk_view_set_fit(GtkWidget *view, int fit) {
    // A value outside the fitting range means original size. It returns before the setting is
    // stored, so the last real fit is what the next start finds.
    if (fit < VIEW_FIT_WHOLE || fit > VIEW_FIT_HEIGHT) {
        tvk_draw_set_zoom(draw_of(view), 1);
        return;
    }
    tvk_draw_set_fit(draw_of(view), fit);
    if (const std::string &name = TVK_VIEW(view)->m.cfg_name; !name.empty())
        ktl_env_cfg_set_int(nullptr, name + ".fit", fit);
}

void tvk_view_zoom_minus(GtkWidget *view) {
    zoom_by(view, 1 / TVK_DRAW_ZOOM_STEP);
}

void tvk_view_zoom_org(GtkWidget *view) {
    tvk_view_set_fit(view, VIEW_FIT_NONE);
}

void tvk_view_zoom_plus(GtkWidget *view) {
    zoom_by(view, TVK_DRAW_ZOOM_STEP);
}

void tvk_view_zoom_x_fit(GtkWidget *view) {
    tvk_view_set_fit(view, VIEW_FIT_WIDTH);
}

void tvk_view_zoom_y_fit(GtkWidget *view) {
    tvk_view_set_fit(view, VIEW_FIT_HEIGHT);
}

void tvk_view_zoom_full_fit(GtkWidget *view) {
    tvk_view_set_fit(view, VIEW_FIT_WHOLE);
}

void tvk_view_set_fullscreen(GtkWidget *view) {
    // Works as a switch: an open window is closed, and its "destroy" handler brings the canvas
    // back.
    if (GtkWidget *window = TVK_VIEW(view)->m.full_screen.get())
        gtk_widget_destroy(window);
    else
        enter_full_screen(TVK_VIEW(view));
}

void tvk_view_move_left(GtkWidget *view, int step) {
    // Left and up are negative steps of the same scroll.
    scroll(view, -step, 0);
}

void tvk_view_move_right(GtkWidget *view, int step) {
    scroll(view, step, 0);
}

void tvk_view_move_up(GtkWidget *view, int step) {
    scroll(view, 0, -step);
}

void tvk_view_move_down(GtkWidget *view, int step) {
    scroll(view, 0, step);
}

// ---- One of several views

void tvk_view_set_active(GtkWidget *view, bool on) {
    draw_of(view)->m.is_active = on;
    // The name label changes its style with this flag.
    ktl::view::refresh(TVK_VIEW(view));
}

bool tvk_view_get_active(GtkWidget *view) {
    return draw_of(view)->m.is_active;
}

void tvk_view_set_focus_cb(GtkWidget *view, std::function<void()> on_click) {
    // Runs before a popup menu opens, so the clicked view can be made the active one first.
    TVK_VIEW(view)->m.on_click = std::move(on_click);
}

void tvk_view_grab_focus(GtkWidget *view) {
    // The drawing area takes the focus, not the frame around it.
    gtk_widget_grab_focus(GTK_WIDGET(draw_of(view)));
}

// ---- The strip

void tvk_view_set_name(GtkWidget *view, cstr name) {
    // Passes the present mark along, so that only the name changes.
    tvk_view_set_selected(view, name, TVK_VIEW(view)->m.is_marked);
}

void tvk_view_set_selected(GtkWidget *view, cstr text, bool marked) {
    TVK_VIEW(view)->m.name = text.str();
    TVK_VIEW(view)->m.is_marked = marked;
    ktl::view::refresh(TVK_VIEW(view));
}

void tvk_view_set_viewer_nr(GtkWidget *view, int number) {
    // Once set, the number stays in front of the name; 0 is shown as well, as only its presence is
    // tested.
    TVK_VIEW(view)->m.viewer_nr = number;
    ktl::view::refresh(TVK_VIEW(view));
}

void tvk_view_set_display_file_name(GtkWidget *view, bool on) {
    TVK_VIEW(view)->m.shows_file_name = on;
    ktl::view::refresh(TVK_VIEW(view));
}

std::string tvk_view_edit_get(GtkWidget *view) {
    auto &m = TVK_VIEW(view)->m;
    // After destruction the entry is gone, so callers get an empty text.
    return m.is_destroyed ? "" : ktl::line_in(m.entry);
}

void tvk_view_edit_set(GtkWidget *view, cstr text) {
    gtk_entry_set_text(GTK_ENTRY(TVK_VIEW(view)->m.entry), text.str().c_str());
}

void tvk_view_edit_active(GtkWidget *view, bool on) {
    GtkWidget *entry = TVK_VIEW(view)->m.entry;
    gtk_widget_set_sensitive(entry, on);
    // Only the active view may take the focus, otherwise enabling the entries of several views
    // would move it about.
    if (on && tvk_view_get_active(view) && gtk_widget_get_visible(entry))
        gtk_widget_grab_focus(entry);
}

void tvk_view_edit_del(GtkWidget *view) {
    // Hidden, not destroyed: the entry can still be read and written, and tvk_view_edit_active()
    // checks that it is visible.
    ktl::set_shown(TVK_VIEW(view)->m.entry, false);
}

// ---- Areas

tool_root_t &tvk_view_get_tool_root(GtkWidget *view) {
    // The reference belongs to the drawing area and must not outlive it.
    return draw_of(view)->m.tools;
}

void tvk_view_set_tools(GtkWidget *view, unsigned kinds) {
    // Adds to the kinds already enabled; taking some away needs tvk_view_clr_tools(). Neither
    // touches areas that are already there.
    tvk_view_get_tool_root(view).enabled |= kinds;
}

void tvk_view_clr_tools(GtkWidget *view, unsigned kinds) {
    tvk_view_get_tool_root(view).enabled &= ~kinds;
}

void tvk_view_set_active_tool(GtkWidget *view, unsigned kind, bool on) {
    tvk_view_get_tool_root(view).set_active(kind, on);
}

void tvk_view_destroy_tools(GtkWidget *view) {
    // Flag 1 makes the removal one step that undo can take back.
    tvk_view_set_save_str(view, nullptr, 1);
}

void tvk_view_set_direction(GtkWidget *view, int direction) {
    tvk_view_get_tool_root(view).direction = direction;
}

void tvk_view_set_skv_par(GtkWidget *view, std::shared_ptr<skv_par_t> par) {
    tvk_view_get_tool_root(view).skv_par = std::move(par);
}

std::vector<std::string> tvk_view_gen_parlist(GtkWidget *view, bool mirror, int side, cstr extra,
                                              unsigned flags) {
    const tool_root_t &root = tvk_view_get_tool_root(view);
    std::vector<std::string> lines;
    // Without flag 1 the list is empty; with it there is one line for each page that the areas
    // make.
    if (flags & 1)
        for (const tool_area_t &page : tool_model_pages(root.model(), root.direction))
            lines.push_back(tool_model_par_line(root.model(), page, mirror, side, extra));
    return lines;
}

std::optional<std::string> tvk_view_get_save_str(GtkWidget *view) {
    // An empty save string comes back as no value.
    return cstr(tool_model_save_str(tvk_view_get_tool_root(view).model())).not_empty();
}

std::vector<std::string> tvk_view_gen_save_list(GtkWidget *view) {
    std::vector<std::string> lines = min_lex_split_str_by_sep(tvk_view_get_save_str(view), '\n');
    // Empty pieces, such as one after a closing line break, are no areas.
    std::erase(lines, "");
    return lines;
}

void tvk_view_set_save_str(GtkWidget *view, cstr save_str, unsigned flags) {
    tool_set_save_str(tvk_view_get_tool_root(view), save_str, flags);
}
