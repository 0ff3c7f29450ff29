// The pieces that an environment is put together from. Only its own files include this.
#pragma once

#include "common/ktl_env.h"

#include <mutex>

namespace ktl {

// Guards the symbols, the main configuration and the texts that change with it. Recursive, because a refused
// value is shown to the user, and windows go on reading meanwhile.
extern std::recursive_mutex env_mutex;

inline ktl_env_t *env_or_own(ktl_env_t *env) {
    return env ? env : KTL_ENV;
}

// Makes a folder that the program cannot do without: when it cannot be used, the user is told and the program
// ends. `step` tells the folders apart in the message.
void make_folder(cstr path, int step);

// The symbols of where this program and its data lie, which replace older values.
void define_places(ktl_env_t &env);
// All others that are built in. A value that the user stored wins, once the file is read again.
void define_symbols(ktl_env_t &env);
// A folder symbol that was left without value takes its built-in one.
void restore_empty_folders(ktl_env_t &env);

// The folders and files below the roots, which are set.
void set_folders(ktl_env_t &env);
void make_folders(ktl_env_t &env);
void log_folders(const ktl_env_t &env);

// Views, icons, themes and languages: where they lie, and the ones in use.
void init_shares(ktl_env_t &env);
void choose_language(ktl_env_t &env);

} // namespace ktl
