/*
 * Defines two GtkEntry subclasses that override the key press handler and compare the key with a
 * table of ranges. A key that is held back counts as handled and never reaches GtkEntry's own
 * handler; other keys are passed on to it. The first type always stops the line ends, the second
 * filters only while its policy bit is set.
 */
#include "gui/dialog/key_entries.h"

#include <algorithm>
#include <gdk/gdkkeysyms.h>
#include <span>

using TvknameEntry = GtkEntry;
using TvknameEntryClass = GtkEntryClass;
using TvkIntStrEntryClass = GtkEntryClass;
// The macro takes instance and class sizes from these names. The first type adds no fields and can
// use GtkEntry's structs as they are.
G_DEFINE_TYPE(TvknameEntry, tvk_name_entry, GTK_TYPE_ENTRY)
G_DEFINE_TYPE(TvkIntStrEntry, tvk_int_str_entry, GTK_TYPE_ENTRY)

namespace {

// With one value given, `last` equals `first` and the range is a single key.
struct key_range {
    guint first, last = first;
};

constexpr key_range line_ends[] = {
    {GDK_Return}, {GDK_KP_Enter}, {GDK_ISO_Enter}, {GDK_Linefeed}, {GDK_cr, GDK_lf}};

// The first range runs from the slash, which directly precedes 0 in the key values, up to 9.
constexpr key_range number_keys[] = {
    {GDK_slash, GDK_9},
    {GDK_backslash},
    {GDK_KP_0, GDK_KP_9},
    {GDK_BackSpace, GDK_Tab},
    {GDK_ISO_Left_Tab},
    {GDK_KP_Tab},
    {GDK_ISO_Enter},
    {GDK_KP_Enter},
    {GDK_Escape},
    {GDK_Home, GDK_End},
    {GDK_KP_Home, GDK_KP_Down},
    {GDK_KP_End},
    {GDK_Insert},
    {GDK_Delete},
    {GDK_KP_Insert, GDK_KP_Delete},
};

bool is_among(guint key, std::span<const key_range> keys) {
    return std::ranges::any_of(keys,
                               [key](key_range range) { return key >= range.first && key <= range.last; });
}

} // namespace

static void tvk_name_entry_class_init(TvknameEntryClass *klass) {
    GTK_WIDGET_CLASS(klass)->key_press_event = [](GtkWidget *widget, GdkEventKey *event) -> gboolean {
        return is_among(event->keyval, line_ends)
               || GTK_WIDGET_CLASS(tvk_name_entry_parent_class)->key_press_event(widget, event);
    };
}

static void tvk_name_entry_init(TvknameEntry *) {}

GtkWidget *tvk_name_entry_new() {
    return GTK_WIDGET(g_object_new(tvk_name_entry_get_type(), nullptr));
}

static void tvk_int_str_entry_class_init(TvkIntStrEntryClass *klass) {
    GTK_WIDGET_CLASS(klass)->key_press_event = [](GtkWidget *widget, GdkEventKey *event) -> gboolean {
        bool filters = TVK_INT_STR_ENTRY(widget)->policy & TVK_INT_STR_ENTRY_DIGITS;
        return (filters && !is_among(event->keyval, number_keys))
               || GTK_WIDGET_CLASS(tvk_int_str_entry_parent_class)->key_press_event(widget, event);
    };
}

// GObject clears new instances, so the policy starts as 0.
static void tvk_int_str_entry_init(TvkIntStrEntry *) {}

GtkWidget *tvk_int_str_entry_new() {
    return GTK_WIDGET(g_object_new(tvk_int_str_entry_get_type(), nullptr));
}

// Adds bits and leaves those already set.
void tvk_int_str_entry_set_policy(TvkIntStrEntry *entry, unsigned policy) {
    entry->policy |= policy;
}

void tvk_int_str_entry_clr_policy(TvkIntStrEntry *entry, unsigned policy) {
    entry->policy &= ~policy;
}
