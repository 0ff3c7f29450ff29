// Entries that keep some keys away. Text that is pasted or set is not filtered.
#pragma once

#include <gtk/gtk.h>

// Swallows the keys that end a line, so that they reach neither it nor its window.
GType tvk_name_entry_get_type();
GtkWidget *tvk_name_entry_new();

enum : unsigned { TVK_INT_STR_ENTRY_DIGITS = 1 }; // takes only digits, slashes and the keys for editing

struct TvkIntStrEntry {
    GtkEntry entry;
    unsigned policy;
};

GType tvk_int_str_entry_get_type();
#define TVK_INT_STR_ENTRY(object)                                                                            \
    G_TYPE_CHECK_INSTANCE_CAST(object, tvk_int_str_entry_get_type(), TvkIntStrEntry)
GtkWidget *tvk_int_str_entry_new(); // takes every key at first
void tvk_int_str_entry_set_policy(TvkIntStrEntry *entry, unsigned policy);
void tvk_int_str_entry_clr_policy(TvkIntStrEntry *entry, unsigned policy);
