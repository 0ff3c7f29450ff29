// The editor in which an index string is put together from variables and texts.
#pragma once

#include "gui/dialog/tvk_index_entry.h"
#include "gui/job-pages/strings/tvk_index_list.h"

GType tvk_index_select_get_type();

// Edits the entry's text, a string for the places `wise`, modal over the window of `widget`. `policy` has
// INDEX_LIST_ bits; the title names `label`, else that place.
void tvk_index_select_edit(GtkWidget *widget, TvkIndexEntry *entry, std::shared_ptr<index_list_t> index_list,
                           unsigned policy, index_wise_t wise, cstr label = nullptr);
