// The main configuration and what is derived from it.
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env_parts.h"
#include "common/modes.h"
#include "common/option.h"
#include "common/ui_port.h"

#include <vector>

using ktl::env_mutex, ktl::env_or_own;

namespace {

const struct {
    const char *id, *otherwise;
    std::vector<ktl::rgb ktl_env_t::*> members;
} colors[] = {
    {"KtlProperties.BgErrorColor", "red", {&ktl_env_t::bg_color_error}},
    {"KtlProperties.BgWarningColor", "orange", {&ktl_env_t::bg_color_warning}},
    {"KtlProperties.BgInfoColor", "yellow", {&ktl_env_t::bg_color_info}},
    {"KtlProperties.BgQuestionColor", "cyan", {&ktl_env_t::bg_color_question}},
    {"KtlProperties.BgWorkColor", "lightblue", {&ktl_env_t::bg_color_work, &ktl_env_t::bg_color_record}},
    {"KtlProperties.BgReadyColor", "light sea green", {&ktl_env_t::bg_color_ready}},
};

// A configured name that cannot be parsed is logged and replaced by the fallback color. With no
// configuration open, ktl_env_cfg_get_str hands back the fallback name itself, so nothing is
// logged then.
ktl::rgb read_color(ktl_env_t &env, cstr id, cstr otherwise) {
    std::string name = ktl_env_cfg_get_str(&env, id, otherwise);
    std::optional<ktl::rgb> color = ktl::parse_color(name);
    if (!color)
        LogPrint(1, "ktl_env_read_properties: WARNING %s unknown color >%s<\n", id.c_str(), name.c_str());
    return color ? *color : *ktl::parse_color(otherwise);
}

// Common body of the setters below. The given function runs on the root item while the lock is
// held, so that ktl_env_cfg_close cannot release the configuration in between. The result is 1
// without a call when none is open, otherwise whatever the function returned.
int change_cfg(ktl_env_t *env, auto set, const auto &...arguments) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    return cfg ? set(&cfg->item, arguments...) : 1;
}

// A configured folder; without one, the symbol's becomes it.
std::string read_folder(cstr id, cstr symbol) {
    std::string path = ktl_env_cfg_get_str(nullptr, id, nullptr);
    if (path.empty()) {
        path = ktl_env_get(nullptr, symbol);
        // Once stored under the key, the folder is found there by the next call, even if the
        // symbol changes later. With no configuration open the store returns 1, which is ignored,
        // and the caller still gets the symbol's folder.
        ktl_env_cfg_set_str(nullptr, id, path);
    }
    return path;
}

// Tries in turn the file itself, a new file after a read error, what ktl_cfg_open_read finds, and
// last the object with the defaults. The caller can use the result without looking at its error.
std::shared_ptr<ktl_cfg_t> open_main_cfg(const std::string &file) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 255);
    if (cfg->error)
        LogPrint(1, "ktl_env_cfg_open: Error %d read cfg file >%s<\n", cfg->error, file.c_str());
    if (cfg->error == CFG_ERR_READ) {
        ktl_read_env_msg(lingo_get_string("startup", "ERROR Read ktl.cfg. Create new"), false);
        // Its lock is still held: nobody else can put a new file there before this one is out of the way.
        if (tvk_rename(file, file + ".defect") == 0) {
            // Assigning alone would build the new object while the old one, with its lock on the
            // file, still lives. The reset gives the lock up first.
            cfg.reset();
            cfg = ktl_cfg_new(file, 255);
        }
    }
    if (!cfg->error)
        return cfg;
    // Reached with the error of the second attempt if the rename worked, otherwise with that of
    // the first. The false at the end lets the start go on after the message, whereas make_folder
    // passes true.
    ktl_read_env_msg(
        cfg->error == CFG_ERR_LOCKED
            ? lingo_get_string("startup",
                               "WARNING: Another program uses ktl.cfg. Changes of settings are not saved")
            : lingo_get_string("startup", "ERROR Read ktl.cfg. Changes of settings are not saved"),
        false);
    std::shared_ptr<ktl_cfg_t> stored = ktl_cfg_open_read(file);
    return stored ? stored : cfg; // the defaults, which are not written either
}

} // namespace

// Does nothing when a configuration is already open, when the id is none or when its symbol is
// empty, so a repeated call does not reload the file.
void ktl_env_cfg_open(ktl_env_t *env, cstr id) {
    env = env_or_own(env);
    std::string file = id.none() ? "" : ktl_env_get(env, id);
    if (!env || env->ktl_cfg || file.empty())
        return;
    std::shared_ptr<ktl_cfg_t> cfg = open_main_cfg(file);
    {
        // Reading the file and showing messages happen before this lock is taken; only the change
        // of the pointer needs it.
        std::lock_guard guard(env_mutex);
        env->ktl_cfg = cfg;
    }
    // Has to follow the assignment: ktl_env_read_properties returns 1 at once while env->ktl_cfg
    // is empty.
    ktl_env_read_properties(env);
    // Only here: later the operator has logged in.
    modes_set_mode(option.allwaysReady ? 1u << MODES_STORAGE_SUPERVISOR : 0);
    modes_set_user(option.allwaysReady ? nullptr : "None");
}

// Writes the configuration and then releases it. A write error is logged and does not stop the
// release. The lock is taken again inside ktl_env_cfg_write, which works because the mutex is
// recursive.
void ktl_env_cfg_close(ktl_env_t *env) {
    std::lock_guard guard(env_mutex);
    env = env_or_own(env);
    if (!env || !env->ktl_cfg)
        return;
    if (int error = ktl_env_cfg_write(env))
        LogPrint(1, "ktl_env_cfg_close: ERROR %d write >%s<\n", error, env->ktl_cfg->cfg->cfg.c_str());
    env->ktl_cfg.reset();
}

int ktl_env_cfg_write(ktl_env_t *env) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    return cfg ? ktl_cfg_write(cfg) : 1;
}

// Takes no lock, and the environment keeps the ownership. A caller has to hold env_mutex for as
// long as it uses the pointer, as the functions here do, or ktl_env_cfg_close may free the object
// meanwhile. Null means no environment or nothing open.
ktl_cfg_t *ktl_env_get_cfg_ptr(ktl_env_t *env) {
    env = env_or_own(env);
    return env ? env->ktl_cfg.get() : nullptr;
}

// Without an open configuration the fallback comes back, and the result does not tell the two
// cases apart.
int ktl_env_cfg_get_int(ktl_env_t *env, cstr id, int otherwise) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    return cfg ? ktl_cfg_id_get_int(&cfg->item, id, otherwise) : otherwise;
}

std::uint32_t ktl_env_cfg_get_uint(ktl_env_t *env, cstr id, std::uint32_t otherwise) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    return cfg ? ktl_cfg_id_get_uint(&cfg->item, id, otherwise) : otherwise;
}

// Returns a string of its own, which stays valid after the lock is given up.
std::string ktl_env_cfg_get_str(ktl_env_t *env, cstr id, cstr otherwise) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    return cfg ? ktl_cfg_id_get_str(&cfg->item, id, otherwise) : otherwise.str();
}

// Unlike the typed getters, this one reports a configuration that is not open: value then takes
// the fallback and the result is 1.
int ktl_env_cfg_get(ktl_env_t *env, cstr id, int typ, ktl_cfg_value_t &value,
                    const ktl_cfg_value_t &otherwise) {
    std::lock_guard guard(env_mutex);
    ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(env);
    if (cfg)
        return ktl_cfg_id_get(&cfg->item, id, typ, value, otherwise);
    value = otherwise;
    return 1;
}

int ktl_env_cfg_set_int(ktl_env_t *env, cstr id, int value) {
    return change_cfg(env, ktl_cfg_id_set_int, id, value);
}

int ktl_env_cfg_set_uint(ktl_env_t *env, cstr id, std::uint32_t value) {
    return change_cfg(env, ktl_cfg_id_set_uint, id, value);
}

int ktl_env_cfg_set_str(ktl_env_t *env, cstr id, cstr value) {
    return change_cfg(env, ktl_cfg_id_set_str, id, value);
}

int ktl_env_cfg_set(ktl_env_t *env, cstr id, int typ, const ktl_cfg_value_t &value) {
    return change_cfg(env, ktl_cfg_id_set, id, typ, value);
}

// Copies the settings into plain members, so a changed setting shows there only after another
// call. The result is 1, with nothing touched, when no configuration is open.
int ktl_env_read_properties(ktl_env_t *env) {
    env = env_or_own(env);
    if (!env || !env->ktl_cfg)
        return 1;
    ktl_env_create_path_view_active(env);
    ktl_env_create_path_icon_active(env);
    ktl_env_create_path_theme_active(env);
    for (const auto &row : colors) {
        ktl::rgb color = read_color(*env, row.id, row.otherwise);
        for (auto member : row.members)
            env->*member = color;
    }
    env->bg_color_none = ktl::ui_port.button_color();
    env->DisplayDirection = ktl_env_cfg_get_int(env, "KtlProperties.DisplayDirection", 0);
    env->ScrollbarGravity = ktl_env_cfg_get_int(env, "KtlProperties.ScrollbarGravity", 1);
    env->VarBoxHideOpenClose = ktl_env_cfg_get_int(env, "KtlProperties.VarBoxHideOpenClose", 0);
    env->SaveWorkspaceImmediately = ktl_env_cfg_get_int(env, "KtlProperties.SaveWorkspaceImmediately", 0);
    global_prop.display_image_extensions =
        ktl_env_cfg_get_int(env, "KtlProperties.DisplayImageExtensions", 1);
    // Only bit 0 is touched, and only when the property is set; the other customer flags keep
    // their values.
    if (ktl_env_cfg_get_int(env, "KtlProperties.DisableScannerWarning148", 0))
        env->skv_customer_flags |= 1;
    return 0;
}

std::string ktl_env_get_global_capture_path() {
    return read_folder(cfg_key::capture_path, "DEFAULT_IMAGE_PATH");
}

std::string ktl_env_get_global_finalize_path() {
    return read_folder(cfg_key::finalize_path, "DEFAULT_FINALIZED_IMAGES_PATH");
}
