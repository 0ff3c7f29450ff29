// A dialog in which the operator puts a list of commands together from those on offer.
//
// It is shown, not run. As it is destroyed it emits "list_sel_close" with a TvkListSelData *, whose handlers
// can still read the list.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>
#include <string>
#include <vector>

struct TvkListSelData {
    int flag; // 1 when it was ended with Select
};

GType tvk_list_sel_get_type();
GtkWidget *tvk_list_sel_new(); // a TvkDialog

void tvk_list_sel_add_sel(GtkWidget *widget, cstr id, cstr help); // offers a command
void tvk_list_sel_add(GtkWidget *widget, cstr id);                // appends one to the list
void tvk_list_sel_add_list(GtkWidget *widget, const std::vector<std::string> &list);
// The function may rewrite a command that the operator adds, in a dialog too. An emptied one is not added.
void tvk_list_sel_add_add_cb(GtkWidget *widget, std::function<void(std::string &text)> func);

std::vector<std::string> tvk_list_sel_get_list(GtkWidget *widget);
std::string tvk_list_sel_get_str(GtkWidget *widget); // each command followed by a blank
