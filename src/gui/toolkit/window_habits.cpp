#include "gui/toolkit/window_habits.h"

#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <gdk/gdkx.h>
#include <memory>
#include <optional>
#include <vector>

namespace ktl {

namespace {

weak<GtkWindow> last_active;

// Calls `f` with every widget that sends this signal.
template <void (*f)(GtkWidget *)>
void watch(const char *signal) {
    g_signal_add_emission_hook(
        g_signal_lookup(signal, GTK_TYPE_WIDGET), 0,
        [](GSignalInvocationHint *, guint, const GValue *values, gpointer) -> gboolean {
            f(GTK_WIDGET(g_value_get_object(values)));
            return TRUE;
        },
        nullptr, nullptr);
}

std::vector<GtkWindow *> windows_on_screen() {
    g_autoptr(GList) all = gtk_window_list_toplevels();
    std::vector<GtkWindow *> windows;
    for (GList *each = all; each; each = each->next)
        if (gtk_widget_get_mapped(GTK_WIDGET(each->data)))
            windows.push_back(GTK_WINDOW(each->data));
    return windows;
}

// GTK shows the pointer's colour in place of that of the state.
void keep_pressed_look(GtkWidget *widget) {
    if (GTK_IS_TOGGLE_BUTTON(widget) && gtk_widget_get_state(widget) == GTK_STATE_PRELIGHT
        && gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(widget))
        && !gtk_toggle_button_get_mode(GTK_TOGGLE_BUTTON(widget)))
        gtk_widget_set_state(widget, GTK_STATE_ACTIVE);
}

void remember_active(GtkWidget *widget) {
    if (GTK_IS_WINDOW(widget))
        last_active = GTK_WINDOW(widget);
}

// Such as a viewer that the dialog has started.
bool another_program_is_active(GtkWindow *window) {
    const auto active =
        ref<GdkWindow>::adopt(gdk_screen_get_active_window(gtk_widget_get_screen(GTK_WIDGET(window))));
    return active.get() && gdk_window_get_window_type(active.get()) == GDK_WINDOW_FOREIGN;
}

// Some window managers give the keyboard to any window of the program when a dialog goes right after the
// question that was over it. So this looks where it went; asking for it each time would also raise the
// window.
void return_keyboard(GtkWidget *closed) {
    constexpr unsigned tick = 50;
    constexpr int ticks = 4;
    static timer watching;
    if (!GTK_IS_WINDOW(closed) || !gtk_window_is_active(GTK_WINDOW(closed))
        || !gdk_x11_screen_supports_net_wm_hint(gtk_widget_get_screen(closed),
                                                gdk_atom_intern_static_string("_NET_ACTIVE_WINDOW")))
        return;
    std::vector<weak<GtkWindow>> below;
    for (GtkWindow *window = GTK_WINDOW(closed); (window = gtk_window_get_transient_for(window));)
        below.emplace_back(window);
    if (below.empty())
        return;
    // Not by address: a new window may get that of one that has gone.
    std::vector<weak<GtkWindow>> before;
    for (GtkWindow *window : windows_on_screen())
        before.emplace_back(window);
    watching.start(tick, [below, before, left = ticks]() mutable {
        const std::vector<GtkWindow *> now = windows_on_screen();
        auto is_new = [&](GtkWindow *window) {
            return !std::ranges::count(before, window, &weak<GtkWindow>::get);
        };
        if (std::ranges::any_of(now, is_new)) // it has the keyboard by right
            return false;
        auto next = std::ranges::find_if(
            below, [&](const weak<GtkWindow> &window) { return std::ranges::count(now, window.get()); });
        const bool is_last = --left == 0;
        if (next == below.end() || gtk_window_is_active(next->get()))
            return !is_last;
        if (!is_last && std::ranges::none_of(now, gtk_window_is_active))
            return true; // it is on its way
        if (!another_program_is_active(next->get()))
            gtk_window_present(next->get());
        return false;
    });
}

// The window that has to be answered before any other. The small search box of a list is modal too.
GtkWindow *asking_window() {
    GtkWindow *window = window_of(gtk_grab_get_current());
    return window && gtk_window_get_modal(window) && gtk_window_get_window_type(window) == GTK_WINDOW_TOPLEVEL
               ? window
               : nullptr;
}

bool lies_over(GtkWindow *window, GtkWindow *below) {
    while (window && window != below)
        window = gtk_window_get_transient_for(window);
    return window;
}

// GTK gives the keys of all windows to the one that asks, which may lie hidden behind the one that is used.
void handle_event(GdkEvent *event, gpointer) {
    const bool is_key = event->type == GDK_KEY_PRESS;
    if (is_key || (event->type == GDK_FOCUS_CHANGE && event->focus_change.in)) {
        GtkWidget *widget = gtk_get_event_widget(event);
        GtkWindow *used = window_of(widget), *asking = asking_window();
        if (asking && used && used != asking) {
            if (!lies_over(used, asking)) // the time of GTK's last event is too old for some window managers
                gtk_window_present_with_time(
                    asking, gdk_x11_get_server_time(gtk_widget_get_window(GTK_WIDGET(asking))));
            if (is_key)
                return;
        }
    }
    gtk_main_do_event(event);
}

GtkWindow *front_window() {
    if (GtkWindow *asking = asking_window())
        return asking;
    if (last_active && gtk_widget_get_visible(GTK_WIDGET(last_active.get())))
        return last_active.get();
    g_autoptr(GList) all = gtk_window_list_toplevels();
    for (GList *each = all; each; each = each->next)
        if (gtk_window_get_window_type(GTK_WINDOW(each->data)) == GTK_WINDOW_TOPLEVEL)
            return GTK_WINDOW(each->data);
    return nullptr;
}

// The workspace of a window, or that which the screen's own shows. None without a window manager.
std::optional<guint32> workspace_in(GdkWindow *window, const char *property) {
    guchar *found = nullptr;
    gdk_property_get(window, gdk_atom_intern_static_string(property),
                     gdk_atom_intern_static_string("CARDINAL"), 0, 4, FALSE, nullptr, nullptr, nullptr,
                     &found);
    const std::unique_ptr<guchar, decltype(&g_free)> data(found, g_free);
    return data ? std::optional(guint32(*reinterpret_cast<long *>(found))) : std::nullopt;
}

} // namespace

void set_window_habits() {
    g_type_class_ref(GTK_TYPE_WINDOW);
    watch<keep_pressed_look>("state-changed");
    watch<remember_active>("focus-in-event");
    watch<return_keyboard>("unmap");
    gdk_event_handler_set(handle_event, nullptr, nullptr);
}

void put_over(GtkWidget *window, GtkWidget *parent) {
    GtkWindow *above = window_of(parent);
    if (!above)
        above = front_window();
    if (!above || above == GTK_WINDOW(window))
        return;
    if (above == asking_window()) // which takes the clicks of all others
        gtk_window_set_modal(GTK_WINDOW(window), TRUE);
    gtk_window_set_transient_for(GTK_WINDOW(window), above);
    if (gtk_widget_get_mapped(GTK_WIDGET(above)))
        gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER_ON_PARENT);
    else // the window manager learns what is over what only when both are there
        connect(above, "map-event", window, [above, window] {
            if (gtk_widget_get_mapped(window)) {
                gtk_window_set_transient_for(GTK_WINDOW(window), above);
                gtk_window_present(GTK_WINDOW(window));
            }
            return false;
        });
}

void bring_here(GtkWindow *window) {
    constexpr guint32 on_all = 0xffffffff;
    GdkWindow *own = gtk_widget_get_window(GTK_WIDGET(window)),
              *screen = gdk_screen_get_root_window(gtk_widget_get_screen(GTK_WIDGET(window)));
    const std::optional<guint32> used = workspace_in(screen, "_NET_CURRENT_DESKTOP"),
                                 where = own ? workspace_in(own, "_NET_WM_DESKTOP") : std::nullopt;
    if (used && where && where != used && where != on_all) {
        XEvent move{};
        move.xclient = {.type = ClientMessage,
                        .window = GDK_WINDOW_XID(own),
                        .message_type = gdk_x11_get_xatom_by_name("_NET_WM_DESKTOP"),
                        .format = 32,
                        .data = {.l = {long(*used), 1}}};
        ::XSendEvent(GDK_WINDOW_XDISPLAY(own), GDK_WINDOW_XID(screen), False,
                     SubstructureRedirectMask | SubstructureNotifyMask, &move);
    }
    gtk_window_present(window);
}

} // namespace ktl
