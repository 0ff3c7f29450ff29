#include "gui/signals/key_press.h"

#include <utility>

namespace ktl {

namespace {

struct held_key {
    guint16 keycode = 0;
    guint32 since = 0;
    std::optional<guint32> released;
} last;

// An input method may hand events in again, also after the release. They keep their times.
void note(const GdkEventKey &event) {
    if (event.type == GDK_KEY_RELEASE && event.hardware_keycode == last.keycode)
        last.released = event.time;
    else if (event.type == GDK_KEY_PRESS
             && (event.hardware_keycode != last.keycode
                 || (last.released && gint32(event.time - *last.released) >= 0)))
        last = {event.hardware_keycode, event.time};
}

} // namespace

key_press key_press::plain() const {
    constexpr unsigned marks = ~0U << 13;
    unsigned plain_key = key;
    if (state & GDK_LOCK_MASK)
        plain_key = state & GDK_SHIFT_MASK ? gdk_keyval_to_upper(key) : gdk_keyval_to_lower(key);
    return {plain_key, state & ~(marks | GDK_LOCK_MASK | GDK_MOD2_MASK)};
}

std::optional<std::size_t> binding_of(std::span<const key_press> bindings, key_press pressed) {
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < bindings.size(); i++)
        if (bindings[i].plain() == pressed.plain()
            && (!found || (bindings[i].state & ~bindings[*found].state & GDK_MOD2_MASK)))
            found = i;
    return found;
}

bool key_repeats() {
    GdkEvent *event = gtk_get_current_event();
    const bool repeats = event && event->type == GDK_KEY_PRESS && event->key.hardware_keycode
                         && event->key.hardware_keycode == last.keycode && event->key.time != last.since;
    if (event)
        gdk_event_free(event);
    return repeats;
}

void watch_keys() {
    static bool watching = false;
    if (std::exchange(watching, true))
        return;
    gtk_key_snooper_install(
        [](GtkWidget *, GdkEventKey *event, gpointer) -> gint {
            note(*event);
            return FALSE;
        },
        nullptr);
    g_signal_add_emission_hook(
        g_signal_lookup("focus-out-event", GTK_TYPE_WIDGET), 0,
        [](GSignalInvocationHint *, guint, const GValue *values, gpointer) -> gboolean {
            if (GTK_IS_WINDOW(g_value_get_object(values)))
                last = {};
            return TRUE;
        },
        nullptr, nullptr);
}

} // namespace ktl
