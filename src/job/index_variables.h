// A job's own variables: those of the job index are entered once, those of the page index for each page. They
// are stored as the fields of the forms "job-index-script" and "page-index-script".
#pragma once

#include "img-name/index/index_list.h"
#include "job/form_items.h"

// A variable's `init` and `body` are the code that keeps its previous value and steps its counter.
using index_variables_t = std::vector<index_list_entry_t>;

// The variable of a form's field; `index_typ` is INDEX_TYP_JOB or INDEX_TYP_PAGE.
index_list_entry_t tvk_index_variable_of(const ktl::form_item &field, int index_typ);
// Those of that index's form in `dir`; an index without variables has no file. None, and the operator is
// told, when it cannot be read.
std::optional<index_variables_t> tvk_index_read_variables(cstr dir, int index_typ);

// Adds the variables to a list, each in place of an entry of its name. A field for a built-in variable, such
// as job_name, only gives that one its value and adds nothing.
void tvk_index_get_var_list(const index_variables_t &variables, index_list_t &list);
// Appends "__func_page_indexe__", the code of all of them.
void tvk_index_get_function_list(const index_variables_t &variables, index_list_t &list);
