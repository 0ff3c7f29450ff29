// Writes scripts as texts that load again. Free of GTK. The caller tests the stream for errors.
#pragma once

#include "gui/script/script.h"

#include <cstdio>

// The variables, the attributes of the top level and the first item; neither further items nor prototypes.
void ktl_script_print_script(const ktl_script_t &script, std::FILE *stream);
// With its subtree.
void ktl_script_print_item(std::FILE *stream, const ktl_script_item_t &item, int indent);
// Empty texts are left out.
void ktl_script_print_item_attr_list(std::FILE *stream, const ktl_script_item_t &item, int indent);
void ktl_script_var_print(const ktl_script_t &script, std::FILE *stream);
// Prototypes of the old form in today's, to standard output. 0; 1 without a script.
int ktl_script_convert_prototypes(const ktl_script_t *script);
