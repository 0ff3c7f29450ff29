/*
 * Tells first presses from repeats and finds the binding that a press means. watch_keys() has key
 * events noted in `last` before a widget gets them, and key_repeats() compares the event that GTK
 * handles now with that record. binding_of() needs no such state: it brings both sides to the same
 * form and compares them.
 */
#include "gui/signals/key_press.h"

#include <gdk/gdkkeysyms.h>
#include <string_view>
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
    // Times wrap around, so their signed difference counts: after a release at 2000, a press of
    // the same key at 1990 is an old one, while one at 2100 starts anew.
    if (event.type == GDK_KEY_RELEASE && event.hardware_keycode == last.keycode)
        last.released = event.time;
    else if (event.type == GDK_KEY_PRESS
             && (event.hardware_keycode != last.keycode
                 || (last.released && gint32(event.time - *last.released) >= 0)))
        last = {event.hardware_keycode, event.time};
}

key_press plain_key(key_press press) {
    return press.plain();
}

// The keypad's keys are digits or arrows, as Num Lock has it.
key_press key_of_keypad(key_press press) {
    // KP_End lies 7 after KP_Home, and digits[7] is '1', so it becomes KP_1.
    constexpr std::string_view digits = "7486293150"; // from KP_Home to KP_Insert
    press = press.plain();
    if (press.key >= GDK_KEY_KP_Home && press.key <= GDK_KEY_KP_Insert)
        press.key = GDK_KEY_KP_0 + digits[press.key - GDK_KEY_KP_Home] - '0';
    else if (press.key == GDK_KEY_KP_Delete || press.key == GDK_KEY_KP_Separator)
        press.key = GDK_KEY_KP_Decimal;
    return press;
}

void (*press_button)(GtkButton *);

// GTK presses a focused button anew for as long as Return is held.
void press_button_once(GtkButton *button) {
    if (!key_repeats())
        press_button(button);
}

} // namespace

key_press key_press::plain() const {
    constexpr unsigned marks = ~0U << 13;
    unsigned plain_key = key;
    // With Caps Lock alone A becomes a; with Shift as well a becomes A, as if the lock were off.
    if (state & GDK_LOCK_MASK)
        plain_key = state & GDK_SHIFT_MASK ? gdk_keyval_to_upper(key) : gdk_keyval_to_lower(key);
    return {plain_key, state & ~(marks | GDK_LOCK_MASK | GDK_MOD2_MASK)};
}

std::optional<std::size_t> binding_of(std::span<const key_press> bindings, key_press pressed) {
    // The plain meaning goes first, so that at KP_End a binding for KP_End beats one for KP_1.
    for (key_press (*meant)(key_press) : {plain_key, key_of_keypad}) {
        std::optional<std::size_t> found;
        for (std::size_t i = 0; i < bindings.size(); i++)
            if (meant(bindings[i]) == meant(pressed)
                && (!found || (bindings[i].state & ~bindings[*found].state & GDK_MOD2_MASK)))
                found = i;
        if (found)
            return found;
    }
    return std::nullopt;
}

bool key_repeats() {
    GdkEvent *event = gtk_get_current_event();
    // The first press has the time in `last.since`; a repeat has the same key code but another
    // time.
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
    // Subclasses copy this table when they are set up, so the swap reaches only those that come
    // later.
    GtkButtonClass *buttons = GTK_BUTTON_CLASS(g_type_class_ref(GTK_TYPE_BUTTON));
    press_button = std::exchange(buttons->activate, press_button_once);
    gtk_key_snooper_install(
        [](GtkWidget *, GdkEventKey *event, gpointer) -> gint {
            note(*event);
            return FALSE;
        },
        nullptr);
    g_signal_add_emission_hook(
        g_signal_lookup("focus-out-event", GTK_TYPE_WIDGET), 0,
        [](GSignalInvocationHint *, guint, const GValue *values, gpointer) -> gboolean {
            // Focus also moves between the widgets inside a window, which must not end a held key.
            if (GTK_IS_WINDOW(g_value_get_object(values)))
                last = {};
            return TRUE;
        },
        nullptr, nullptr);
}

} // namespace ktl
