// One cell of the image manager's grid: a page in its viewer, with its page index form. Tabs lead to what
// else is known of it, and show only while one of them is open.
#pragma once

#include "img-list/img_store.h"

#include <gtk/gtk.h>

enum : int { IMG_VIEW_VIEWER, IMG_VIEW_PROPERTIES, IMG_VIEW_TEXT, IMG_VIEW_MESSAGE };

struct img_view_page_t {
    std::string capture;
    img_list_entry_t entry;
    std::string name;
    bool editable = false;    // the picture
    bool can_undo = false;    // there is a change to take back
    bool index_ready = false; // its page index values are computed
};

struct img_view_events_t {
    std::function<void()> clicked;
    std::function<void(cstr id, cstr text)> text_edited;
    std::function<void(cstr id, GtkWidget *form)> index_edited;
};

GType tvk_img_view_get_type();
GtkWidget *tvk_img_view_new(img_view_events_t events);
GtkWidget *tvk_img_view_get_view(GtkWidget *cell);

// The form of the job; none takes it away.
void tvk_img_view_set_form(GtkWidget *cell, cstr script, cstr templ);
// The picture is loaded only when it is another than before, or after tvk_img_view_clear.
void tvk_img_view_show(GtkWidget *cell, const img_view_page_t &page);
void tvk_img_view_clear(GtkWidget *cell, cstr text = nullptr); // which then stands in its place
// Whether it is one in which something is typed for the page.
bool tvk_img_view_has_field(GtkWidget *cell, GtkWidget *widget);
void tvk_img_view_show_tab(GtkWidget *cell, int tab);
// Reports a text that is being typed, before the page changes.
void tvk_img_view_flush(GtkWidget *cell);
