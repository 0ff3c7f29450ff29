// Views, icons, themes and languages: the user's own beside those of the installation.
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env_parts.h"

#include <unistd.h>

using ktl::env_or_own;

namespace {

// Owns nothing. The callers build it within the call to choose, which is as long as its reference
// and pointers have to last.
struct choice_t {
    const std::string &wanted; // by the program's command line; empty for none
    const char *symbol;        // stored by the user
    const char *otherwise;
    const char *file = nullptr; // what is looked for in the folder of that name
};

// What the command line names, if it is there; else what the symbol or the default names, even if it is not.
std::string choose(ktl_env_t &env, const std::string &custom, const std::string &system,
                   const choice_t &choice) {
    // The user's own folder goes first. If nothing is there, the path in the installation is
    // returned without a look at whether it exists. For a theme the file counts: an own folder
    // named default without gtk-2.0/gtkrc is passed over.
    auto find = [&](cstr name) {
        const std::string own = gen_path({custom, name, choice.file});
        // A name that is a full path is not looked for among the user's own.
        const bool takes_own = !name.view().starts_with('/') && tvk_exists(own);
        return takes_own ? own : gen_path({system, name, choice.file});
    };
    // A name from the command line that is found in neither place is dropped without a message,
    // and the stored choice applies.
    if (!choice.wanted.empty())
        if (std::string path = find(choice.wanted); tvk_exists(path))
            return path;
    std::string name = ktl_env_get(&env, choice.symbol);
    return find(name.empty() ? cstr(choice.otherwise) : cstr(name));
}

} // namespace

void ktl_env_create_path_view_active(ktl_env_t *env) {
    std::lock_guard guard(ktl::env_mutex);
    env = env_or_own(env);
    if (env)
        env->path_view_active = choose(*env, env->path_view_custom, env->path_view_system,
                                       {global_prop.path_user_view, "USER_VIEW", "default"});
}

// The first line is needed because choose prefers path_user_view to the symbol: an older name from
// the command line would go on winning. Storing USER_VIEW is for the next start, so a failure
// there is logged and the view still changes now.
void ktl_env_choose_view(cstr view) {
    global_prop.path_user_view = view.str();
    if (ktl_env_set(nullptr, SYM_STRING, "USER_VIEW", view) != 0 || ktl_write_env(nullptr) != 0)
        LogPrint(1, "ktl_env_choose_view: ERROR the choice holds for this run only\n");
    ktl_env_create_path_view_active(nullptr);
}

void ktl_env_create_path_icon_active(ktl_env_t *env) {
    std::lock_guard guard(ktl::env_mutex);
    env = env_or_own(env);
    if (env)
        env->path_icon_active = choose(*env, env->path_icon_custom, env->path_icon_system,
                                       {global_prop.path_user_icon, "USER_ICON", "2021"});
}

// Unlike for views and icons, the result is the path of a file in the theme and not its folder.
void ktl_env_create_path_theme_active(ktl_env_t *env) {
    std::lock_guard guard(ktl::env_mutex);
    env = env_or_own(env);
    if (env)
        env->path_theme_active =
            choose(*env, env->path_theme_custom, env->path_theme_system,
                   {global_prop.path_user_theme, "USER_THEME", "default", "gtk-2.0/gtkrc"});
}

// Looks in the active view only; a file missing there is not searched for in another view.
std::optional<std::string> ktl_env_check_view_file(cstr dir, cstr file) {
    if (!KTL_ENV || dir.empty() || file.empty())
        return std::nullopt;
    std::string path = gen_path({ktl_env_get_member(nullptr, &ktl_env_t::path_view_active), dir, file});
    bool found = tvk_exists(path);
    std::string line = "ktl_env_check_view_file: >" + path + (found ? "< found\n" : "< not found\n");
    l_print(line);
    dbg_printf("%s", line.c_str());
    return found ? std::optional(path) : std::nullopt;
}

namespace ktl {

void init_shares(ktl_env_t &env) {
    // The references lead to the members themselves, so the loop fills the environment.
    const struct {
        const char *name;
        std::string &custom, &system;
    } kinds[] = {
        {"views", env.path_view_custom, env.path_view_system},
        {"icons", env.path_icon_custom, env.path_icon_system},
        {"themes", env.path_theme_custom, env.path_theme_system},
        {"languages", env.language.path_custom, env.language.path_system},
    };
    for (const auto &kind : kinds) {
        kind.custom = gen_path({env.home, "share", kind.name});
        kind.system = gen_path({env.path_ktl_root, "share", kind.name});
        // Only the user's folder is made, not that of the installation. Step 100 lies beyond the
        // 31 rows of working_folders; the path in the message tells the four kinds apart.
        make_folder(kind.custom, 100);
    }
    // The choices come after the loop because choose needs the custom and system folders that it
    // sets.
    ktl_env_create_path_view_active(&env);
    ktl_env_create_path_icon_active(&env);
    ktl_env_create_path_theme_active(&env);
    choose_language(env);
}

// Not part of ktl_env_read_properties, so a changed LANGUAGE_FILE counts only after another call
// of this.
void choose_language(ktl_env_t &env) {
    env.language.path_active = choose(env, env.language.path_custom, env.language.path_system,
                                      {global_prop.path_user_language, "LANGUAGE_FILE", "english"});
}

} // namespace ktl
