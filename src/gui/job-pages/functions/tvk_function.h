// The page of a job's own functions. Emits "function-index-test" for "Test".
#pragma once

#include "gui/dialog/tvk_dialog.h"
#include "job/job_functions.h"

GType tvk_function_get_type();
GtkWidget *tvk_function_new();
// A change of the page marks it as changed.
void tvk_function_set_dialog(GtkWidget *page, TvkDialog *dialog);
// The names that are taken and that functions may use; may be null. New functions are added to it.
void tvk_function_set_index_list(GtkWidget *page, std::shared_ptr<index_list_t> index_list);

// Shows path/"functions", with the marks of "used-var" beside it; with `import` appends those of the file
// `path`. 1; 0 for a missing file, which has no functions, and for a damaged one: the operator is told, and
// nothing is written until a file was read or the list cleared.
int tvk_function_read_file(GtkWidget *page, cstr path, bool import = false);
// 1; or 0, which the operator is told, and the old file stays.
[[nodiscard]] int tvk_function_write_file(GtkWidget *page, cstr path);
bool tvk_function_is_changed(GtkWidget *page);
void tvk_function_clr(GtkWidget *page);

// As they are shown: the `functions` of a job_definition_t.
job_functions_t tvk_function_get_functions(GtkWidget *page);
