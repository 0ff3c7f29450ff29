// The variables and functions that may be used in one kind of place, to choose from; and a dialog around it.
//
// The list emits "index-list-select", "-prepend", "-insert", "-append", "-replace" and "-cancel", with
// itself.
#pragma once

#include "gui/script/item.h"
#include "img-name/index/index_list.h"

#include <gtk/gtk.h>

enum : unsigned {
    INDEX_LIST_CHARS = 1, // a field for literal text
    INDEX_LIST_DIRECTORY = 2,
    INDEX_LIST_INSERT = 0x4, // entries of the context menu
    INDEX_LIST_APPEND = 0x8,
    INDEX_LIST_PREPEND = 0x10,
    INDEX_LIST_SELECT = 0x20,
    INDEX_LIST_REPLACE = 0x40,
    INDEX_LIST_CANCEL = 0x80,
    INDEX_LIST_NO_FUNCTIONS = 0x1000,
    INDEX_LIST_ESCAPE = 0x2000 // the column in which an escape mode is chosen
};

struct TvkIndexList;
GType tvk_index_list_get_type();
#define TVK_INDEX_LIST(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_index_list_get_type(), TvkIndexList)

GtkWidget *tvk_index_list_new(unsigned policy = 0);
// Shows the entries of the list, which may be null, that have a bit of `wise`; but not that of `ignore_id`.
void tvk_index_list_set_list(TvkIndexList *chooser, const index_list_t *list, index_wise_t wise,
                             cstr ignore_id = nullptr);
// A reference to the selected variable, with the escape mode that was chosen for this one use; else the typed
// text as a literal, which empties its field; else none.
std::optional<index_list_entry_t> tvk_index_list_get_entry(TvkIndexList *chooser);
void tvk_index_list_grab_focus(TvkIndexList *chooser);

// A TvkDialog that ends with TVK_DIALOG_OK for "Select".
GType tvk_index_browser_get_type();
GtkWidget *tvk_index_browser_new();
void tvk_index_browser_set_wise(GtkWidget *browser, index_wise_t wise); // for the next list
void tvk_index_browser_set_list(GtkWidget *browser, const index_list_t &list, int declare);
// The field of a form for the chosen variable; null when there is none.
std::unique_ptr<ktl_script_item_t> tvk_index_browser_get_script_item(GtkWidget *browser);
