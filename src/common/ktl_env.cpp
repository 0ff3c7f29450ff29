#include "common/ktl_env.h"

#include "base/core/log.h"
#include "common/global_prop.h"
#include "common/ktl_env_parts.h"
#include "common/shared_files.h"
#include "common/ui_port.h"

#include <cstdlib>

using ktl::env_mutex, ktl::env_or_own;

ktl_env_t *KTL_ENV = nullptr;

std::recursive_mutex ktl::env_mutex;

ktl_env_t::~ktl_env_t() {
    ktl_env_cfg_close(this);
    if (KTL_ENV == this)
        KTL_ENV = nullptr;
}

void ktl_env_free(std::unique_ptr<ktl_env_t>) {}

std::string ktl_env_get_member(ktl_env_t *env, std::string ktl_env_t::*member) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    return env ? env->*member : "";
}

std::string ktl_env_get(ktl_env_t *env, cstr id) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    return env ? ktl_sym_get(env->ktl_sym.get(), id).value_or("") : "";
}

int ktl_env_set(ktl_env_t *env, int typ, cstr id, cstr value) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    int error = env ? ktl_sym_set(env->ktl_sym.get(), typ, id, value) : 1;
    if (!error)
        env->ktl_sym->sym_file.find(id)->persistent = true; // also a built-in one
    return error;
}

int ktl_env_check(ktl_env_t *env, int typ, cstr id, cstr value) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    if (!env || ktl_sym_get_raw(env->ktl_sym.get(), id))
        return 0;
    ktl_env_set(env, typ, id, value);
    return 1;
}

std::string ktl_read_env_var(ktl_env_t *env, cstr id, bool fatal) {
    std::string value = ktl_env_get(env, id);
    if (value.empty())
        ktl_read_env_msg("ERROR: in ktl.cfg \"" + id.str() + "\" not set" + (fatal ? " -> exit\n" : "\n"),
                         fatal);
    return value;
}

void ktl_read_env_msg(cstr text, bool fatal) {
    dbg_printf("ktl_read_env_msg: %d >%s<\n", fatal, text.c_str());
    ktl::ui_port.message(text, fatal ? TVK_STATUS_ERROR : TVK_STATUS_NONE);
    if (!fatal)
        return;
    LogClose();                        // an end that was announced is no crash
    std::exit(global_prop.unattended); // whoever has closed a box knows
}

int ktl_write_env(ktl_env_t *env) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    if (!env)
        return 1;
    ktl_sym_t &sym = *env->ktl_sym;
    std::unique_ptr<tvk_lock_t> lock = ktl::wait_for_lock(sym.file);
    tvk_sym_file_t stored;
    if (lock->error == LOCK_ERR_FILE_NO_EXIST) {
        env->stored_symbols = {};
    } else if (int error = lock->error ? lock->error : tvk_sym_file_read(stored, sym.file)) {
        LogPrint(1, "ktl_write_env: ERROR %d >%s<\n", error, sym.file.c_str());
        return error;
    }
    bool changed = false;
    for (const tvk_sym_entry_t &own : sym.sym_file.entries()) {
        const tvk_sym_entry_t *old = env->stored_symbols.find(own.name);
        if (!own.persistent || (old && old->value.value_or("") == own.value.value_or("")))
            continue;
        tvk_sym_file_update(stored, own.typ, own.name, own.value);
        changed = true;
    }
    if (int error = changed ? tvk_sym_file_write(stored, sym.file) : 0)
        return error;
    tvk_sym_file_update_symtab(sym.sym_file, stored);
    env->stored_symbols = std::move(stored);
    ktl::restore_empty_folders(*env);
    return 0;
}
