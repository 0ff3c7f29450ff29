// The layout of the folders: where each lies, which are made at the start, and their lines in the log.
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env_parts.h"
#include "common/ktl_home.h"

#include <cstdlib>
#include <unistd.h>

namespace {

using env_t = ktl_env_t;

// In an order in which every place is known before others lie in it.
const struct {
    // Receives the joined path in set_folders; what it held before is overwritten.
    std::string env_t::*member;
    // Must hold its value when the row's turn comes: either it is a root that was set before
    // set_folders, or the member of an earlier row. With home as /data, path_tmp becomes /data/tmp
    // and the row behind it makes path_tmp_job /data/tmp/job. Were the two swapped, job would be
    // joined to whatever path_tmp held before, which is empty the first time.
    std::string env_t::*folder;
    const char *name; // null for the folder itself
} layout[] = {
    {&env_t::path_log, &env_t::home_user, "log"},

    {&env_t::path_job_files, &env_t::home, "jobs"},
    {&env_t::path_660_job_files, &env_t::home_660, "jobs"},
    {&env_t::path_600_job_files, &env_t::home_600, "jobs"},
    {&env_t::path_560_job_files, &env_t::home_560, "jobs"},
    {&env_t::path_510_job_files, &env_t::home_510, "jobs"},
    {&env_t::path_500_job_files, &env_t::home_500, "jobs"},
    {&env_t::path_job_templates, &env_t::home, "job-templates"},
    {&env_t::path_660_job_templates, &env_t::home_660, "job-templates"},
    {&env_t::path_600_job_templates, &env_t::home_600, "job-templates"},
    {&env_t::path_560_job_templates, &env_t::home_560, "job-templates"},
    {&env_t::path_510_job_templates, &env_t::home_510, "job-templates"},
    {&env_t::path_500_job_templates, &env_t::home_500, "job-templates"},
    {&env_t::path_image_formats, &env_t::home, "custom/image-formats"},
    {&env_t::path_660_image_formats, &env_t::home_660, "custom/image-formats"},
    {&env_t::path_600_image_formats, &env_t::home_600, "custom/image-formats"},
    {&env_t::path_560_image_formats, &env_t::home_560, "custom/image-formats"},
    {&env_t::path_510_image_formats, &env_t::home_510, "custom/image-formats"},
    {&env_t::path_500_image_formats, &env_t::home_500, "custom/image-formats"},
    {&env_t::path_settings_files, &env_t::home, "templates/settings-files"},
    {&env_t::path_660_settings_files, &env_t::home_660, "templates/settings-files"},
    {&env_t::path_600_settings_files, &env_t::home_600, "templates/settings-files"},
    {&env_t::path_560_settings_files, &env_t::home_560, "templates/settings-files"},
    {&env_t::path_510_settings_files, &env_t::home_510, "templates/settings-files"},
    {&env_t::path_500_settings_files, &env_t::home_500, "templates/settings-files"},

    {&env_t::path_templates, &env_t::home, "templates"},
    {&env_t::path_functions, &env_t::home, "functions"},
    {&env_t::path_pad_sessions, &env_t::home, "pad-sessions"},
    {&env_t::path_tool_templates, &env_t::home, "tool-templates"},
    {&env_t::path_finalize_jobs, &env_t::home, "finalize"},
    {&env_t::path_add_ons, &env_t::home, "add-ons"},
    {&env_t::path_custom, &env_t::home, "custom"},
    {&env_t::path_tmp, &env_t::home, "tmp"},
    {&env_t::path_tmp_job, &env_t::path_tmp, "job"},
    {&env_t::path_tesseract_script, &env_t::path_tmp, "tesseract-lingo-combo-script"},

    {&env_t::path_all_cfg, &env_t::path_allusersprofile, KTL_SHARED_CFG_FOLDER},
    {&env_t::path_all_cfg_old, &env_t::path_allusersprofile, "Trelvik/Skarvel 5.10/cfg"},
    {&env_t::path_cfg_scanner, &env_t::path_all_cfg, "scanner"},
    {&env_t::path_cfg_scanner_old, &env_t::home_510, "cfg/scanner"},
    {&env_t::file_scanner_list, &env_t::path_cfg_scanner, "scanner-list.ktl-cfg"},
    {&env_t::path_cfg_job_counter, &env_t::path_all_cfg, "job_counter"},
    {&env_t::file_global_symbols, &env_t::path_all_cfg, "global-symbols"},
    {&env_t::file_dst_user_list, &env_t::path_all_cfg, "user-list"},
    {&env_t::file_dst_modes_list, &env_t::path_all_cfg, "modes-list"},

    {&env_t::path_bin, &env_t::path_ktl_root, "bin"},
    {&env_t::path_scripte, &env_t::path_ktl_root, "scripte"},
    {&env_t::path_script_shared, &env_t::path_bin, nullptr},
    {&env_t::path_skv, &env_t::path_ktl_root, "skv"},
    {&env_t::path_config, &env_t::path_ktl_root, "config"},
    {&env_t::path_lib, &env_t::path_ktl_root, "lib"},
    {&env_t::path_lua_ktl_lib, &env_t::path_lib, "lua/lua-ktl-lib.lua"},
    {&env_t::file_src_user_list, &env_t::path_scripte, "user-list"},
    {&env_t::file_src_modes_list, &env_t::path_scripte, "modes-list"},
    {&env_t::path_skv_srv_exe, &env_t::path_bin, "skv-srv"},
};

// Made at the start, in this order: a member, or the folder that a symbol names.
const struct {
    // A row sets either this or the symbol. make_folders looks at the member first, so a symbol
    // beside it would be ignored.
    std::string env_t::*member = nullptr;
    // Its value is read only when make_folders reaches the row, so the symbols have to be defined
    // by then.
    const char *symbol = nullptr;
    // False lets the start go on without the folder: the problem is printed, but the user gets no
    // message and the program does not end.
    bool is_needed = true;
} working_folders[] = {
    {.symbol = "KTL_HOME"},
    {&env_t::path_all_cfg},
    {&env_t::path_user_cfg},
    {&env_t::path_log},
    {&env_t::path_tmp},
    {&env_t::path_functions},
    {&env_t::path_tmp_job},
    {&env_t::path_job_files},
    {&env_t::path_templates},
    {&env_t::path_job_templates},
    {&env_t::path_pad_sessions},
    {&env_t::path_add_ons},
    {&env_t::path_custom},
    {&env_t::path_image_formats},
    {&env_t::path_settings_files},
    {.symbol = "KTL_PATH_CFG"},
    {&env_t::path_cfg_scanner},
    {&env_t::path_cfg_job_counter},
    {.symbol = "KTL_PATH_IMAGE"},
    {.symbol = "KTL_PATH_FINALIZED_IMAGES", .is_needed = false}, // may lie on a server that is off
    {.symbol = "KTL_PATH_TRACE"},
    {.symbol = "DEFAULT_TEMPL_PATH"},
    {.symbol = "KTL_PATH_JOB_TEMPL"},
    {.symbol = "KTL_PATH_SET_TEMPL"},
    {.symbol = "KTL_PATH_KTL_HOTKEY_FILES"},
    {.symbol = "KTL_PATH_PAD_HOTKEY_FILES"},
    {.symbol = "KTL_PATH_TOOL_HOTKEY_FILES"},
    {.symbol = "KTL_PATH_FINALIZE_BATCH_FILES"},
    {.symbol = "KTL_PATH_LOG"},
    {&env_t::path_finalize_jobs},
    {.symbol = "PRUNE_JOB_PATH"},
};

// The lines appear in the log in this order, and the null pointers select what a row prints. With
// a member it is that path, with a label alone it is skv_srv_port, and with neither it is the
// three language folders. A second number could therefore not be added as another row with a label
// alone, because it would print the same port.
const struct {
    const char *label;
    std::string env_t::*member;
} log_lines[] = {
    {"home (curr)", &env_t::home},
    {"home (6.60)", &env_t::home_660},
    {"home (6.00)", &env_t::home_600},
    {"home (5.60)", &env_t::home_560},
    {"home (5.10)", &env_t::home_510},
    {"home (5.00)", &env_t::home_500},
    {"path_job_files (curr)", &env_t::path_job_files},
    {"path_job_files (6.60)", &env_t::path_660_job_files},
    {"path_job_files (6.00)", &env_t::path_600_job_files},
    {"path_job_files (5.60)", &env_t::path_560_job_files},
    {"path_job_files (5.10)", &env_t::path_510_job_files},
    {"path_job_files (5.00)", &env_t::path_500_job_files},
    {"path_job_templates (curr)", &env_t::path_job_templates},
    {"path_job_templates (6.60)", &env_t::path_660_job_templates},
    {"path_job_templates (6.00)", &env_t::path_600_job_templates},
    {"path_job_templates (5.60)", &env_t::path_560_job_templates},
    {"path_job_templates (5.10)", &env_t::path_510_job_templates},
    {"path_job_templates (5.00)", &env_t::path_500_job_templates},
    {"home_user", &env_t::home_user},
    {"path_allusersprofile", &env_t::path_allusersprofile},
    {"path_userprofile", &env_t::path_userprofile},
    {"path_ktl_root", &env_t::path_ktl_root},
    {"path_bin", &env_t::path_bin},
    {"path_docu", &env_t::path_docu},
    {"path_finalize_jobs", &env_t::path_finalize_jobs},
    {"path_cfg_scanner_old", &env_t::path_cfg_scanner_old},
    {"path_cfg_scanner", &env_t::path_cfg_scanner},
    {"file_scanner_list", &env_t::file_scanner_list},
    {"path_cfg_job_counter", &env_t::path_cfg_job_counter},
    {"path_templates", &env_t::path_templates},
    {"path_pad_sessions", &env_t::path_pad_sessions},
    {"path_tool_templates", &env_t::path_tool_templates},
    {"path_add_ons", &env_t::path_add_ons},
    {"path_tmp_job", &env_t::path_tmp_job},
    {"path_tmp", &env_t::path_tmp},
    {"path_scripte", &env_t::path_scripte},
    {"path_script_shared", &env_t::path_script_shared},
    {"path_all_cfg_old", &env_t::path_all_cfg_old},
    {"path_all_cfg", &env_t::path_all_cfg},
    {"path_user_cfg", &env_t::path_user_cfg},
    {"path_config", &env_t::path_config},
    {"path_lib", &env_t::path_lib},
    {"path_lua_ktl_lib", &env_t::path_lua_ktl_lib},
    {"path_skv_srv_exe", &env_t::path_skv_srv_exe},
    {"skv_srv_port", nullptr}, // the only number
    {"path_image_magick_exe", &env_t::path_image_magick_exe},
    {"path_view_custom", &env_t::path_view_custom},
    {"path_view_system", &env_t::path_view_system},
    {"path_icon_custom", &env_t::path_icon_custom},
    {"path_icon_system", &env_t::path_icon_system},
    {nullptr, nullptr}, // the languages
    {"path_pdftk_exe", &env_t::path_pdftk_exe},
    {"path_tesseract", &env_t::path_tesseract},
    {"path_tesseract_exe", &env_t::path_tesseract_exe},
    {"path_tesseract_exe_ktl", &env_t::path_tesseract_exe_ktl},
    {"path_tesseract_tessdata", &env_t::path_tesseract_tessdata},
    {"path_tesseract_script", &env_t::path_tesseract_script},
    {"path_abbyy_finereader", &env_t::path_abbyy_finereader},
    {"file_src_user_list", &env_t::file_src_user_list},
    {"file_src_modes_list", &env_t::file_src_modes_list},
    {"file_dst_user_list", &env_t::file_dst_user_list},
    {"file_dst_modes_list", &env_t::file_dst_modes_list},
};

// What is wrong with a folder after trying to make it; empty when it can be used.
std::string try_folder(cstr path, int step, bool is_needed) {
    // Stays null when the folder can be used. The digit in each text tells the cases apart: 1 and
    // 2 stand for a needed folder that cannot be made or accessed, 3 and 4 for the same two
    // problems with the folder that may be missing. If the folder of step 20 cannot be made, the
    // line begins with 20 ERROR(3).
    const char *problem = nullptr;
    // Both functions return 0 on success. Access is tested only after that, so one folder gives
    // one problem at most. Reading and writing are both required: a folder that can be read but
    // not written counts as unusable.
    if ((is_needed ? cre_dir(nullptr, path) : ktl::make_shared_folder(path)) != 0) // the finalize path
        problem = is_needed ? "%d ERROR:(1) can't create dir >%s< exit\n"
                            : "%d ERROR(3): can't create dir >%s< exit\n";
    else if (tvk_access(path, R_OK | W_OK) != 0)
        problem = is_needed ? "%d ERROR:(2) permission denied >%s< exit\n"
                            : "%d ERROR:(4) permission denied >%s< exit\n";
    if (!problem)
        return "";
    // The format is picked at run time, so all four texts must take the step as a number first and
    // the path as a string second.
    std::string line = ktl::format(problem, step, path.c_str());
    // The finished line goes out through fputs, where a percent sign in the path has no meaning.
    // It is flushed at once because make_folder may end the program right afterwards.
    std::fputs(line.c_str(), stdout);
    std::fflush(stdout);
    return line;
}

// The active path is the one that choose picked, so comparing it with the two above it shows
// whether the user's own folder or that of the installation is in use.
void log_share(const char *name, const ktl_share_t &share) {
    LogPrint(0, "share: %s: system >%s<\n", name, share.path_system.c_str());
    LogPrint(0, "share: %s: custom >%s<\n", name, share.path_custom.c_str());
    LogPrint(0, "share: %s: active >%s<\n", name, share.path_active.c_str());
}

} // namespace

namespace ktl {

// An empty text from try_folder means that the folder is usable. Otherwise the line, which is
// already on standard output, is shown to the user as well, and the true ends the program.
void make_folder(cstr path, int step) {
    if (std::string problem = try_folder(path, step, true); !problem.empty())
        ktl_read_env_msg(problem, true);
}

// Only computes paths; nothing is made on disk before make_folders. The roots home, home_user,
// path_ktl_root, path_allusersprofile and the homes with a release number must be filled first.
// After a root has changed, another call brings all members of the table up to date. TMP is set
// behind the loop because path_tmp gets its value there, and programs started from this one
// inherit it.
void set_folders(ktl_env_t &env) {
    for (const auto &row : layout)
        env.*row.member = gen_path({env.*row.folder, row.name});
    ::setenv("TMP", env.path_tmp.c_str(), 1);
}

// Needs both set_folders and the symbols, since the rows name members as well as symbols. The
// first needed folder that fails ends the program, so the rows behind it are not tried.
void make_folders(ktl_env_t &env) {
    // Counts the rows from 1, and the number appears at the start of an error line. KTL_HOME is 1,
    // path_all_cfg is 2 and KTL_PATH_FINALIZED_IMAGES is 20. A row inserted in the table shifts
    // the numbers of those behind it.
    int step = 0;
    for (const auto &row : working_folders) {
        step++;
        // A symbol may lead elsewhere than the member with a similar meaning, because a value that
        // the user stored wins over the built-in one. That is why path_log and KTL_PATH_LOG both
        // have a row.
        std::string path = row.member ? env.*row.member : ktl_read_env_var(&env, row.symbol, true);
        // For the folder that may be missing, the text from try_folder is dropped: it has been
        // printed, and the loop goes on with the next row.
        if (row.is_needed)
            make_folder(path, step);
        else
            try_folder(path, step, false);
    }
}

void log_folders(const ktl_env_t &env) {
    // Labels are padded to this width so that the values line up: home (curr) has 11 characters
    // and gets 17 spaces. The longest labels, such as path_job_templates (curr), have 25. One of
    // 28 or more would run into its value. The star in the format takes an int, so the type
    // matters too.
    constexpr int column = 28;
    for (const auto &row : log_lines) {
        // The order of the tests counts: the row of the port has no member and the row of the
        // languages has neither, so each may be dereferenced only in its own branch.
        if (row.member)
            LogPrint(1, "ktl-env: %-*s>%s<\n", column, row.label, (env.*row.member).c_str());
        else if (row.label)
            LogPrint(1, "ktl-env: %-*s%d\n", column, row.label, env.skv_srv_port);
        else
            log_share("ktl-env: Language", env.language);
    }
}

} // namespace ktl
