// The variables that every job has, and the tables that document them.
#pragma once

#include "img-name/index/index_list.h"

#include <cstdio>

void tvk_index_get_builtin_list(index_list_t &list);

enum : unsigned { INDEX_PRINT_TABLE = 1, INDEX_PRINT_HELP = 2, INDEX_PRINT_SPREADSHEET = 4 };
// The built-in variables by name, in each form that `mask` asks for.
void index_print_index_list(std::FILE *fp, unsigned mask);

// Where the variables of a list may be used, and what for.
void tvk_index_list_print_var_docu(const index_list_t &list, std::FILE *fp);
