/*
 * Builds the environment of a program in a fixed order, since later steps use what earlier ones
 * left in ktl_env_t. ktl_read_env first lets marker files fix the roots, then reads the user's
 * symbols, derives folders and process variables, takes over old settings, makes the folders and
 * loads the translations. Only then does it open the log and copy the templates. Failed copies are
 * reported and the start goes on.
 */
#include "common/ktl_read_env.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/copy_dir.h"
#include "common/global_prop.h"
#include "common/ktl_env_parts.h"
#include "common/ktl_home.h"
#include "common/ktl_scanner_cfg.h"
#include "common/option.h"
#include "common/shared_files.h"
#include "common/ui_port.h"

#include <cstdlib>
#include <filesystem>
#include <unistd.h>

int StartRemoteCtrlServer = 0;
std::string ktl_env_script_name;

namespace {

constexpr int remote_ctrl_port = 8117;

bool is_same_folder(const std::string &a, const std::string &b) {
    return a == b || tvk_same_file(a, b);
}

// With KTL_DATA=/srv both profile paths are /srv/SkarvelData, and the user's settings lie in
// /srv/SkarvelData/.Skarvel 6.00/cfg. The environment holds copies, so a root that is set later
// does not reach it.
void set_roots(ktl_env_t &env) {
    env.home = env.home_600 = ktl_get_home();
    env.home_660 = ktl_get_home_660();
    env.home_560 = ktl_get_home_560();
    env.home_510 = ktl_get_home_510();
    env.home_500 = ktl_get_home_500();
    env.path_allusersprofile = env.path_userprofile = ktl_get_cfg_path();
    env.home_user = gen_path({env.path_userprofile, ".Skarvel 6.00"});
    env.path_user_cfg = gen_path({env.home_user, "cfg"});
}

// The symbols of the user over the built-in ones. True for a new user, who has none yet.
bool read_symbols(ktl_env_t &env, bool is_portable) {
    ktl_sym_t &sym = *env.ktl_sym;
    sym.file = gen_path({env.path_user_cfg, "ktl.cfg"});
    // This has to be asked first, as ktl_write_env below creates the file.
    bool is_new = !tvk_exists(sym.file);
    int error = tvk_sym_file_read(env.stored_symbols, sym.file);
    sym.sym_file = env.stored_symbols;
    ktl::define_symbols(env);
    tvk_sym_file_update_symtab(sym.sym_file, env.stored_symbols);
    ktl::restore_empty_folders(env);
    if (error && !is_new)
        env.stored_symbols = sym.sym_file; // no default replaces what could not be read
    // A portable installation may turn up under another path at the next start, so its places are
    // defined anew without comparing. Otherwise the folder noted in the symbols is compared with
    // the one found now.
    bool has_moved =
        is_portable || !is_same_folder(ktl_env_get(&env, "KTL_PATH_USER_CFG"), env.path_user_cfg);
    if (has_moved)
        ktl::define_places(env);
    if (is_new || has_moved) {
        ktl::make_folder(env.path_user_cfg, 0);
        error = ktl_write_env(&env);
        if (error)
            dbg_printf("ktl_env_init_def: ERROR %d write >%s<\n", error, sym.file.c_str());
    }
    return is_new;
}

// The last argument of setenv decides: 1 replaces a value, 0 keeps one that is already set. glibc
// reads GLIBC_TUNABLES when a process starts, so that setting reaches the programs started from
// here, not this one.
void set_variables(const ktl_env_t &env) {
    const char *path = std::getenv("PATH");
    ::setenv("PATH", (env.path_bin + ":" + (path ? path : "")).c_str(), 1);
    dbg_printf("ktl_env_init_def: PATH=%s\n", std::getenv("PATH"));
    ::setenv("MAGICK_CONFIGURE_PATH", env.path_bin.c_str(), 0); // the limits for large pages
    // Huge pages: they convert a large page in half to two thirds of the time.
    ::setenv("GLIBC_TUNABLES", "glibc.malloc.hugetlb=1", 0);
    ::setenv("CYGWIN", "nodosfilewarning", 1);
}

// The shared settings of version 5.10, once: what is removed from the new folder stays removed. The copy
// takes its place when it is complete, so a start that was cut short is made up for.
void take_over_old_settings(const ktl_env_t &env) {
    // `all` means that the whole settings folder is still missing; otherwise only its scanner
    // folder can be made up for.
    bool all = !tvk_exists(env.path_all_cfg);
    bool old_cfg = all && tvk_exists(env.path_all_cfg_old),
         old_scanners = tvk_exists(env.path_cfg_scanner_old);
    if (tvk_exists(env.path_cfg_scanner) || (!old_cfg && !old_scanners))
        return;
    const std::string &target = all ? env.path_all_cfg : env.path_cfg_scanner;
    // The process id keeps programs that start together apart. For a target named cfg, process
    // 4711 fills cfg-4711; when `all` is set the scanners go to cfg-4711/scanner, so that a single
    // rename brings both.
    std::string copy = target + "-" + std::to_string(::getpid());
    std::string scanners = all ? copy + "/scanner" : copy;
    constexpr int flags = COPY_KEEP_EXISTING | COPY_SHARED;
    ktl::make_folder(scanners, 0);
    int failed = old_cfg ? copy_dir(env.path_all_cfg_old, copy, flags) : 0;
    if (old_scanners)
        failed += copy_dir(env.path_cfg_scanner_old, scanners, flags);
    // The text is not translated because load_translations runs later in the start.
    if (failed)
        ktl_read_env_msg("WARNING: can't copy all settings of version 5.10", false);
    if (tvk_rename(copy, target) != 0)
        del_dir(copy); // another program was faster
}

void load_translations(ktl_env_t &env) {
    ktl::choose_language(env); // a new user has just done so
    if (lingo_load_file(tvk_del_cmp_file_ext(env.language.path_active, "lingo")) != 0)
        return;
    env.lingo_ok = 1;
    lingo_sym_system_set("KTL_VERSION", KTL_VERSION);
}

// Where to keep the log of a run that crashed, before a new one takes its place.
std::optional<std::string> ask_for_crash_log(const std::string &log) {
    int answer =
        ktl::ui_port.question(lingo_get_string("startup", "Last KTL session crashed. Save log file?"),
                              {{lingo_get_string("startup", "_Yes"), TVK_ANSWER_YES},
                               {lingo_get_string("startup", "_No"), TVK_ANSWER_NO}},
                              TVK_ANSWER_YES);
    return answer == TVK_ANSWER_YES ? ktl::ui_port.save_file(lingo_get_string("startup", "Save Log File"),
                                                             tvk_split_file_part(log), "*.log")
                                    : std::nullopt;
}

void save_crash_log(const std::string &log) {
    const std::string usual = log + ".crashed";
    // Unattended there is nobody to ask, so ktl.log is saved as ktl.log.crashed. Otherwise the
    // user decides, and none ends the matter.
    const std::optional<std::string> file =
        global_prop.unattended ? std::optional(usual) : ask_for_crash_log(log);
    if (!file)
        return;
    std::string dump = gen_path({tvk_split_path(log), "scan.dump"});
    // The order makes up the file: the log, one line, then the dump if it lies beside the log. The
    // first failure skips the rest; a missing dump is no failure.
    if (tvk_copy_file(log, file, 0) != 0
        || tvk_copy_mem_to_file("Saved after crash\n", file, COPY_APPEND) != 0
        || (tvk_exists(dump) && tvk_copy_file(dump, file, COPY_APPEND) != 0))
        ktl_read_env_msg(lingo_get_string("startup", "ERROR: can't save log file"), false);
    else if (global_prop.unattended)
        ktl_read_env_msg(
            lingo_sym_get_str({{"FILE", usual}}, "startup", "Last KTL session crashed. Its log is %FILE%"),
            false);
}

void open_log(ktl_env_t &env, cstr log_id, bool log_stdout) {
    std::string file = ktl_read_env_var(&env, log_id, true);
    if (LogCheckCrash(file))
        save_crash_log(file);
    dbg_printf("open LogFile >%s<\n", file.c_str());
    LogOpen(file, LOG_OPEN_NEW | (log_stdout ? LOG_OPEN_STDOUT : 0), env.version);
    LogPrint(1, "KTL MSYS2\n");
    LogSetFlags(8);
    if (std::string home = ktl_env_get(&env, "KTL_HOME"); home != env.home)
        LogPrint(1,
                 "ktl_read_env: WARNING data in two places: KTL_HOME is >%s< in >%s<, but the home is >%s<\n",
                 home.c_str(), env.ktl_sym->file.c_str(), env.home.c_str());
}

// What is new in the shipped list joins the one in use.
void update_list(const std::string &shipped, const std::string &used) {
    if (!tvk_exists(shipped))
        return;
    // A missing list is copied whole, an existing one is merged through update_shared_cfg, which
    // supplies the mode.
    int error = tvk_exists(used) ? ktl::update_shared_cfg(
                    [&](int mode) { return ktl_cfg_new_merge_files_if_new(shipped, used, mode); })
                                 : tvk_copy_file(shipped, used, COPY_KEEP_EXISTING | COPY_SHARED);
    if (error)
        LogPrint(1, "ktl_env_copy_templates: ERROR %d >%s<>%s<\n", error, shipped.c_str(), used.c_str());
}

// The user's own templates stay as they are.
void copy_templates(const ktl_env_t &env) {
    const struct {
        const char *name;
        const std::string &dst;
    } folders[] = {
        {"templates", env.path_templates},
        {"job-templates", env.path_job_templates},
        {"add-ons", env.path_add_ons},
    };
    int failed = 0, number = 0;
    for (const auto &folder : folders) {
        std::string src = gen_path({env.path_ktl_root, folder.name});
        // Counted before the check, so a number in the log stands for the same folder at each
        // start: 3 is add-ons even when job-templates is not shipped.
        number++;
        if (!tvk_exists(src))
            continue;
        // The results add up over the folders: 2, 0 and 1 are logged as 2, 2 and 3, and lead to
        // one message at the end.
        failed += copy_dir(src, folder.dst, COPY_KEEP_EXISTING | COPY_SHARED);
        std::string line = ktl::format("ktl_env_copy_templates(%d): %d >%s<>%s<\n", number, failed,
                                       src.c_str(), folder.dst.c_str());
        l_print(line);
        dbg_printf("%s", line.c_str());
    }
    update_list(env.file_src_user_list, env.file_dst_user_list);
    update_list(env.file_src_modes_list, env.file_dst_modes_list);
    if (failed)
        ktl_read_env_msg(lingo_get_string("startup", "WARNING: can't copy templates"), false);
}

} // namespace

bool ktl_read_markers() {
    std::string root = ktl_get_running_root();
    if (root.empty())
        return false;
    auto is_marked = [&](const char *marker) { return tvk_exists(root + "/" + marker); };
    bool all = is_marked("ktl-to-go"), fixes_root = all || is_marked("ktl-root");
    if (fixes_root)
        ktl_set_exe_path(root);
    // A program /media/x/Program/bin/ktl has the root /media/x/Program, and its data lie beside
    // that, in /media/x/Skarvel and /media/x/ProgramData. With a root of another name they lie
    // inside it.
    std::filesystem::path around = root;
    if (ktl::equal_ignoring_case(around.filename().string(), "Program"))
        around = around.parent_path();
    if (all || is_marked("ktl-home"))
        ktl_set_home((around / "Skarvel").string());
    if (all || is_marked("ktl-data"))
        ktl_set_cfg_path((around / "ProgramData").string());
    return fixes_root;
}

std::unique_ptr<ktl_env_t> ktl_read_env(cstr version, cstr log_id, bool check_first, bool log_stdout) {
    // Comes first, because set_roots copies the roots into the environment and a later setter
    // would not change them there.
    bool is_portable = ktl_read_markers();
    init_default_option();
    if (StartRemoteCtrlServer)
        ktl::ui_port.start_remote_ctrl(remote_ctrl_port);

    auto env = std::make_unique<ktl_env_t>();
    env->version = version.str();
    set_roots(*env);
    ktl::make_folder(env->home, 0);
    bool is_new_user = read_symbols(*env, is_portable);
    env->path_ktl_root = ktl_read_env_var(env.get(), "EXE_DIR", true);
    env->path_docu = ktl_read_env_var(env.get(), "DOC_DIR", true);
    ktl::set_folders(*env);
    set_variables(*env);
    ktl::init_shares(*env);
    // Has to come before make_folders: it takes an existing folder as a sign that nothing is left
    // to take over.
    take_over_old_settings(*env);
    // A second environment does not displace the first. The object itself belongs to the caller.
    if (!KTL_ENV)
        KTL_ENV = env.get();
    if (check_first && is_new_user)
        ktl::ui_port.first_setup();

    ktl::make_folders(*env);
    // Comes before open_log, which may have to ask about a crashed run in the user's language.
    load_translations(*env);
    ktl_env_read_global_symbols(env.get());
    if (!log_id.none())
        open_log(*env, log_id, log_stdout);
    copy_templates(*env);
    ktl_sym_log(env->ktl_sym.get());
    ktl::ui_port.init_modes();
    if (int error = ktl_scanner_cfg_create_virtual_rescan(env->path_cfg_scanner, env->skv_srv_port))
        LogPrint(1, "ktl_read_env: ERROR %d write virtual rescan\n", error);
    ktl::log_folders(*env);
    return env;
}
