// An index string on a page.
#pragma once

#include "gui/dialog/tvk_index_entry.h"

namespace ktl {

// Gives back exactly what was stored as long as the operator leaves it alone: the entry itself trims its
// text.
class index_field {
public:
    GtkWidget *create(unsigned policy) {
        widget = tvk_index_entry_new();
        tvk_index_entry_set_policy(entry(), policy);
        return widget;
    }
    TvkIndexEntry *entry() const { return TVK_INDEX_ENTRY(widget); }

    void set(const std::string &text) {
        tvk_index_entry_set_text(entry(), text);
        stored_ = text;
        shown_ = gtk_entry_get_text(GTK_ENTRY(widget));
    }
    std::string get() const {
        return shown_ == gtk_entry_get_text(GTK_ENTRY(widget))
                   ? stored_
                   : tvk_index_entry_get_text(entry()).value_or("");
    }

    GtkWidget *widget = nullptr;

private:
    std::string stored_, shown_;
};

} // namespace ktl
