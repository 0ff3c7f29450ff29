// The field in which an operator types an index string, such as the pattern of a file name.
#pragma once

#include "base/core/cstr.h"
#include "img-name/index/index_list.h"

#include <gtk/gtk.h>
#include <memory>
#include <optional>
#include <string>

enum : unsigned {
    TVK_INDEX_ENTRY_PATH = 1, // backslashes become slashes, on the way in and out
    TVK_INDEX_ENTRY_CHECK = 2 // every change of the text is checked
};

struct TvkIndexEntry {
    GtkEntry entry;
    struct {
        unsigned policy;
        bool error; // of the last check
        bool lock;  // changes are not checked meanwhile
        std::shared_ptr<index_list_t> index_list;
    } m;
};

GType tvk_index_entry_get_type();
#define TVK_INDEX_ENTRY(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_index_entry_get_type(), TvkIndexEntry)

GtkWidget *tvk_index_entry_new();
void tvk_index_entry_set_policy(TvkIndexEntry *entry, unsigned policy);
void tvk_index_entry_clr_policy(TvkIndexEntry *entry, unsigned policy);
// The names that its own check knows; may be null.
void tvk_index_entry_set_index_list(TvkIndexEntry *entry, std::shared_ptr<index_list_t> index_list);

void tvk_index_entry_set_text(TvkIndexEntry *entry, cstr text);
// Trimmed; none when nothing is left.
std::optional<std::string> tvk_index_entry_get_text(TvkIndexEntry *entry);

// Checks the text as the name of an image: true for an error, which an empty text is not.
bool tvk_index_entry_check_error(TvkIndexEntry *entry);
// Checks it for the places `wise`, with INDEX_SPLIT_ flags: "msg: the first error", or none when all is well.
std::optional<std::string> tvk_index_entry_changed(TvkIndexEntry *entry, index_list_t *index_list,
                                                   index_wise_t wise, cstr msg, unsigned flags);
// tvk_index_entry_gen_entry with the entry's text.
void tvk_index_entry_get_entry(index_list_t &index_list, TvkIndexEntry *entry, int call_typ, cstr function,
                               cstr variable, cstr def = nullptr, cstr str_prepend = nullptr,
                               cstr str_append = nullptr);
