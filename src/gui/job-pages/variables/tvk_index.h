// The page that lists the variables of a job's job index or page index. They are stored as the fields of that
// index's form.
#pragma once

#include "job/index_variables.h"

#include <gtk/gtk.h>
#include <memory>

GType tvk_index_get_type();
GtkWidget *tvk_index_new();
// INDEX_TYP_JOB, as at first, or INDEX_TYP_PAGE.
void tvk_index_set_index_typ(GtkWidget *page, int index_typ);
// The names that are taken; may be null. New variables are added to it.
void tvk_index_set_index_list(GtkWidget *page, std::shared_ptr<index_list_t> index_list);

// The capture folder of the job that the definition belongs to, if there is one: its pages keep their values
// under the names of these variables.
void tvk_index_set_job(GtkWidget *page, cstr capture);

// Shows the form path/name, with the marks of "used-var" beside it: 1. Else 0: a missing file empties the
// list, a damaged one leaves it as it was.
int tvk_index_read_templ_file(GtkWidget *page, cstr path, cstr name);
// Without variables the file is removed; one that has these very variables is left alone. 1; or 0, which the
// operator is told, and the old file stays.
[[nodiscard]] int tvk_index_write_templ_file(GtkWidget *page, cstr path, cstr name);
// Since the last read or write.
bool tvk_index_is_changed(GtkWidget *page);
void tvk_index_clr(GtkWidget *page);

// As they are shown: the `job_index` or `page_index` of a job_definition_t.
index_variables_t tvk_index_get_variables(GtkWidget *page);
int tvk_index_get_if_index_present(GtkWidget *page); // how many
