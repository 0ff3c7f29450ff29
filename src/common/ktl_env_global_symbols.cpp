// The outside programs, from the file that all users of the machine share.
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env_parts.h"
#include "common/shared_files.h"
#include "common/tesseract.h"

#include <cstdlib>
#include <unistd.h>

namespace {

// Missing items take their defaults.
void read_programs(ktl_env_t &env, ktl_cfg_t &cfg) {
    // Held for all assignments, so that others who take the lock see the port and the paths of one
    // file and not a mixture of old and new.
    std::lock_guard guard(ktl::env_mutex);
    // Adds the common prefix: pdftk_exe is looked up as GlobalSymbols.pdftk_exe.
    auto read = [&](cstr name, cstr otherwise) {
        return ktl_cfg_id_get_str(&cfg.item, "GlobalSymbols." + name.str(), otherwise);
    };
    env.skv_srv_port = ktl_cfg_id_get_int(&cfg.item, "GlobalSymbols.SkvSrvPort", 8080);
    env.path_image_magick_exe = read("image_magick_exe", "convert");
    env.path_abbyy_finereader = read("abbyy_finereader_exe", "/usr/bin/CommandLineInterface");
    env.path_pdftk_exe = read("pdftk_exe", "/usr/bin/pdftk");
    env.path_tesseract_exe = read("tesseract_exe", "/usr/bin/tesseract");
    env.path_tesseract_exe_ktl = env.path_tesseract_exe;
    // Derived from the program's path, which must be read before: /usr/bin/tesseract gives
    // /usr/bin. A path that cannot be split gives the same folder.
    env.path_tesseract = tvk_split_path(env.path_tesseract_exe).value_or("/usr/bin");
    // The inner find_tessdata supplies the default; the outer one gets the configured value, or
    // that default, and decides.
    env.path_tesseract_tessdata = find_tessdata(read("tesseract_tessdata", find_tessdata()));
}

} // namespace

// Returns 1 when the file could not be read; the members then keep what they had.
int ktl_env_read_global_symbols(ktl_env_t *env) {
    env = ktl::env_or_own(env);
    if (!env)
        return 1;
    // Set by the callback, because a good read counts even if update_shared_cfg reports an error
    // afterwards. That error is only used for the log.
    bool is_read = false;
    int error = ktl::update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(env->file_global_symbols, mode);
        if (!cfg->error) {
            read_programs(*env, *cfg);
            is_read = true;
        }
        return cfg;
    });
    if (!is_read) {
        dbg_printf("ktl_env_read_global_symbols: ERROR %d >%s<\n", error, env->file_global_symbols.c_str());
        return 1;
    }
    // The OCR program fails when the variable names a missing folder; without it, it knows its own.
    if (tvk_exists(env->path_tesseract_tessdata))
        ::setenv("TESSDATA_PREFIX", env->path_tesseract_tessdata.c_str(), 1);
    else
        ::unsetenv("TESSDATA_PREFIX");
    return ktl_env_check_tesseract(env);
}

int ktl_env_check_tesseract(ktl_env_t *env) {
    env = ktl::env_or_own(env);
    if (!env)
        return 1;
    std::lock_guard guard(ktl::env_mutex);
    // The paths are references into the environment, so the lock must be held while the table is
    // in use.
    const struct {
        std::uint32_t bit;
        const std::string &path;
        const char *gap; // before the path in the log
    } programs[] = {
        {OPTION_FINEREADER, env->path_abbyy_finereader, "  "},
        {OPTION_TESSERACT, env->path_tesseract_exe, " "},
        {OPTION_PDFTK, env->path_pdftk_exe, " "},
    };
    LogPrint(1, "ktl_env_check_tesseract: entry\n");
    std::uint32_t bits = 0;
    for (const auto &program : programs) {
        // An empty path leaves the bit clear without a line in the log.
        if (program.path.empty())
            continue;
        LogPrint(1, "ktl_env_check_tesseract: check >%s<\n", program.path.c_str());
        bool found = tvk_exists(program.path);
        if (found)
            bits |= program.bit;
        LogPrint(1, "ktl_env_check_tesseract: check %s%s>%s<\n", found ? "OK" : "FAILED", program.gap,
                 program.path.c_str());
    }
    // Replaces all bits at once, so a program that has gone since the last check loses its bit.
    env->option_tesseract = bits;
    LogPrint(1, "ktl_env_check_tesseract: exit\n");
    return 0;
}
