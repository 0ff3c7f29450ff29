// What a key press means, however the keyboard is set and however long the key is held.
#pragma once

#include <gtk/gtk.h>
#include <optional>
#include <span>

namespace ktl {

struct key_press {
    unsigned key = 0;   // GDK key value
    unsigned state = 0; // GDK modifier mask

    // Without Num Lock, Caps Lock, the keyboard layout and the marks of an input method.
    key_press plain() const;
    bool operator==(const key_press &) const = default;
};

// Which of the bindings runs at a press. Of several it is the first, but one that was recorded with Num Lock
// comes before them. A key of the keypad that has none runs that of its other meaning: KP_1 and KP_End are
// one.
std::optional<std::size_t> binding_of(std::span<const key_press> bindings, key_press pressed);

// Whether the event that GTK handles now comes from a key that is only held down. After a change of the
// window a press counts as a new one.
bool key_repeats();
// Once GTK is initialized, and before there are buttons: a held key presses them once.
void watch_keys();

} // namespace ktl
