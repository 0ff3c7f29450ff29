// The line below the views: which page is the current one, and what the operator calls it.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>

struct img_status_t {
    int place = 0, count = 0; // place 0: there is no page
    std::string user_name, masking_name;
    bool marked = false;
};

struct img_status_edits_t {
    std::function<void(cstr key, cstr text)> text; // with the key of the page's info file
    std::function<void(bool marked)> mark;
};

GType tvk_img_status_get_type();
GtkWidget *tvk_img_status_new();

// A text that is being typed stays, as long as the place does.
void tvk_img_status_set(GtkWidget *status, const img_status_t &page);
// Texts are reported when their entry is left.
void tvk_img_status_on_edit(GtkWidget *status, img_status_edits_t edits);
// Reports them now, before the page changes.
void tvk_img_status_flush(GtkWidget *status);
