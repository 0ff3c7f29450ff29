// The dialog in which one of a job's functions is written.
#pragma once

#include "img-name/index/index_list.h"

#include <functional>
#include <gtk/gtk.h>
#include <memory>
#include <optional>

GType tvk_function_edit_get_type();

struct function_edit_t {
    std::optional<index_list_entry_t> function; // to start from
    bool is_new = true;                         // only then its name and its type can be changed
    std::shared_ptr<index_list_t> index_list;   // the names that are taken, and that it may use; may be null
    // At every "Save", with the dialog as parent for what it has to tell. False refuses the function.
    std::function<bool(GtkWidget *dialog, const index_list_entry_t &function)> save;
};
// Modal over the window of `parent`, until it is closed.
void tvk_function_edit_run(GtkWidget *parent, function_edit_t edit);
