/*
 * Gives the symbol table of an old job or template the names that its values can refer to.
 * convert_add_symbols() walks four tables in turn and puts their entries into the table it is
 * handed. The folder entries are stored as references, whose parts come from other tables:
 * DEFAULT_TEMPL_PATH from the first one, KTL_DIR_IMG_CMD_TEMPL from the last.
 */
#include "job/convert_symbols.h"

#include "base/core/format.h"
#include "common/fixed_names.h"
#include "common/ktl_env.h"

namespace {

using name_and_value = std::pair<const char *, const char *>;

// KTL_PATH_EDIP_SCRIPT stands in template_folders too, so it gets a definition even when the
// environment has none.
constexpr std::pair<const char *, int> from_environment[] = {
    {"DEFAULT_SCANNER", SYM_IP},           {"DEFAULT_PROXY", SYM_IP},
    {"DEFAULT_IMAGE_PATH", SYM_PATH},      {"DEFAULT_FINALIZED_IMAGES_PATH", SYM_PATH},
    {"DEFAULT_TEMPL_PATH", SYM_PATH},      {"DEFAULT_KTL_HOTKEY_FILE", SYM_PATH},
    {"DEFAULT_PAD_HOTKEY_FILE", SYM_PATH}, {"DEFAULT_TOOL_HOTKEY_FILE", SYM_PATH},
    {"DEFAULT_EXTRA_FILE", SYM_PATH},      {"DEFAULT_NUM_SCRIPT", SYM_PATH},
    {"KTL_PATH_EDIP_SCRIPT", SYM_PATH},
};

// Folders below that of the templates, with the symbol that names each.
constexpr name_and_value template_folders[] = {
    {"KTL_PATH_KTL_TEMPL", "KTL_DIR_KTL_TEMPL"},
    {"KTL_PATH_JOB_TEMPL", "KTL_DIR_JOB_TEMPL"},
    {"KTL_PATH_SET_TEMPL", "KTL_DIR_SETTINGS_FILES"},
    {"KTL_PATH_FTP_SRV", "KTL_DIR_FTP_SRV_TEMPL"},
    {"KTL_PATH_KTL_HOTKEY_FILES", "KTL_DIR_HOTKEY_TEMPL"},
    {"KTL_PATH_PAD_HOTKEY_FILES", "PAD_DIR_HOTKEY_TEMPL"},
    {"KTL_PATH_TOOL_HOTKEY_FILES", "TOOL_DIR_HOTKEY_TEMPL"},
    {"KTL_PATH_EDIP_SCRIPT", "KTL_DIR_EDIP_SCRIPT"},
    {"KTL_PATH_EXTRA_FILES", "KTL_DIR_EXTRA_TEMPL"},
    {"KTL_PATH_TRACE_LOG_TEMPL", "KTL_DIR_TRACE_LOG_TEMPL"},
    {"KTL_PATH_FINALIZE_BATCH_FILES", "KTL_DIR_FINALIZE_BATCH"},
    {"KTL_PATH_NUM_SCRIPT", "KTL_DIR_NUM_SCRIPT_TEMPL"},
    {"KTL_JOB_VAR_SCRIPT_PATH", "KTL_DIR_JOB_VAR_SCRIPT_TEMPL"},
    {"KTL_IMG_CMD_SCRIPT_PATH", "KTL_DIR_IMG_CMD_TEMPL"},
};

// Beside those of today.
constexpr name_and_value old_names[] = {
    {"KTL_NUM_SCRIPT_EXT", "skv-num-script"},
    {"KTL_FILE_KTLRC", "ktlrc"},
    {"KTL_DIR_JOB_VAR_SCRIPT_TEMPL", "job-var-script"},
    {"KTL_DIR_IMG_CMD_TEMPL", "img-cmd-script"},
};

} // namespace

void convert_add_symbols(ktl_sym_t &old) {
    for (auto [name, typ] : from_environment) {
        // A variable that is set but empty counts as not found: it brings the warning, no symbol,
        // and the loop goes on.
        if (std::string value = ktl_env_get(nullptr, name); !value.empty())
            ktl_sym_volatile_set(&old, typ, name, value);
        else
            std::printf("Warning: symbol >%s< not found\n", name);
    }
    // Only %s is filled in here, the $(...) stay as text: KTL_PATH_JOB_TEMPL becomes
    // "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_JOB_TEMPL)".
    for (auto [name, folder] : template_folders)
        ktl_sym_volatile_set(&old, SYM_PATH, name, ktl::format("$(DEFAULT_TEMPL_PATH)/$(%s)", folder));
    for (auto [name, value] : ktl::fixed_names)
        ktl_sym_volatile_set(&old, SYM_PATH, name, value);
    // Two of these are folder names that template_folders refers to; without them
    // KTL_IMG_CMD_SCRIPT_PATH could not lead to "img-cmd-script".
    for (auto [name, value] : old_names)
        ktl_sym_volatile_set(&old, SYM_PATH, name, value);
}
