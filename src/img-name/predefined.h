// What a script knows before its text is read. For the language's own units.
#pragma once

#include "img-name/name.h"

// The variable through which finalize hands the open command file to a script.
inline constexpr const char *NAME_COMMAND_STREAM = "__var_finalize_cmd_fp__";
// What capture_path_tmp holds as long as no folder is given.
inline constexpr const char *NAME_NO_CAPTURE_PATH_TMP = "/capture-path-tmp";

// Whether a string variable holds what it does as long as nothing is known.
bool name_is_placeholder(std::string_view key, std::string_view text);
void name_init_variables(name_t &name);
// The outside programs, from the file that all users share; its missing items are added.
void name_read_global_symbols(name_t &name);
