// The cursor that stands in a field of a page, while pages come and go.
#include "gui/img-mng/img_mng_parts.h"

#include "gui/img-mng/img_view.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/misc.h"

namespace ktl::img_mng {

namespace {

// Those that a container made for itself count too: the cursor stands in a combo's button.
std::vector<GtkWidget *> children_of(GtkWidget *parent) {
    std::vector<GtkWidget *> children;
    auto add = [](GtkWidget *child, gpointer all) {
        static_cast<std::vector<GtkWidget *> *>(all)->push_back(child);
    };
    gtk_container_forall(GTK_CONTAINER(parent), add, &children);
    return children;
}

// The widget that is in one cell what `widget` is in another: all are built alike.
GtkWidget *counterpart(GtkWidget *widget, GtkWidget *cell, GtkWidget *other_cell) {
    if (widget == cell)
        return other_cell;
    GtkWidget *parent = gtk_widget_get_parent(widget);
    const auto siblings = children_of(parent), others = children_of(counterpart(parent, cell, other_cell));
    return others.at(std::size_t(std::ranges::find(siblings, widget) - siblings.begin()));
}

} // namespace

GtkWidget *field_in_use(const TvkImgMng &self) {
    GtkWindow *window = window_of(GTK_WIDGET(&self));
    GtkWidget *focus = window ? gtk_window_get_focus(window) : nullptr;
    auto has_it = [focus](GtkWidget *cell) { return tvk_img_view_has_field(cell, focus); };
    return focus
                   && (gtk_widget_is_ancestor(focus, self.m.status)
                       || std::ranges::any_of(self.m.cells, has_it))
               ? focus
               : nullptr;
}

void keep_cursor_in(TvkImgMng &self, GtkWidget *field) {
    for (GtkWidget *cell : self.m.cells)
        if (field && gtk_widget_is_ancestor(field, cell) && cell != current_cell(self))
            field = counterpart(field, cell, current_cell(self));
    if (field && gtk_widget_is_sensitive(field))
        gtk_widget_grab_focus(field); // which selects what the field has, so that it can be typed over
    else if (field)
        gtk_window_set_focus(window_of(field), nullptr); // rather than into that of another page
}

bool stay(TvkImgMng &self) {
    auto &m = self.m;
    const int place = m.store->place_of(m.current_id);
    if (place) {
        m.first += place - m.current;
        m.current = place;
        refresh(self);
    }
    return place;
}

void hold_keys(TvkImgMng &self) {
    auto &m = self.m;
    m.holds_keys = field_in_use(self);
    if (!m.holds_keys)
        return m.held_keys.clear();
    if (std::exchange(m.sees_keys, true))
        return;
    GtkWindow *window = window_of(widget_of(self));
    connect(window, "event", &self, [&m](GdkEvent *event) {
        if (m.holds_keys && event->type == GDK_KEY_PRESS) {
            m.held_keys.push_back({{gdk_event_copy(event), gdk_event_free}});
            m.holds_keys = m.locked || signal_hotkey_is_busy();
            if (!m.holds_keys) // the scan that was asked for did not begin
                m.held_keys.clear();
        }
        return false;
    });
    // Commands do not get here.
    connect(window, "key-press-event", &self, [&self, &m](GdkEventKey *key) {
        const bool is_text = !m.held_keys.empty() && field_in_use(self) && !(key->state & GDK_MOD1_MASK);
        return is_text && (m.held_keys.back().is_text = true);
    });
}

void play_keys(TvkImgMng &self, bool page_came) {
    auto &m = self.m;
    const ref alive(&self);
    auto keys = std::exchange(m.held_keys, {});
    auto is_command = [](const auto &key) { return !key.is_text; };
    const auto first = std::ranges::find_if(keys, is_command);
    const auto last = std::ranges::find_if(keys.rbegin(), keys.rend(), is_command);
    // What follows another F5 is for the page that this one brings.
    m.holds_keys = first != keys.end() && signal_hotkey_is_busy();
    if (m.holds_keys)
        std::move(last.base(), keys.end(), std::back_inserter(m.held_keys));
    for (auto key = keys.begin(); page_came && key != first; ++key)
        if (GtkWindow *window = window_of(widget_of(self)))
            GTK_WIDGET_GET_CLASS(window)->key_press_event(GTK_WIDGET(window), &key->event->key);
}

} // namespace ktl::img_mng
