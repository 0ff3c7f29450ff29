#include "job/convert_symbols.h"

#include "base/core/format.h"
#include "common/ktl_env.h"

namespace {

using name_and_value = std::pair<const char *, const char *>;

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

constexpr name_and_value fixed_names[] = {
    {"KTL_JOB_EXT", "skv-ktl-job"},
    {"KTL_JOB_TEMPL_EXT", "skv-job-templ"},
    {"KTL_KTL_TEMPL_EXT", "skv-ktl-templ"},
    {"KTL_SET_TEMPL_EXT", "skv-set-templ"},
    {"KTL_FTP_SRV_EXT", "skv-ftp-srv"},
    {"KTL_SCANNER_EXT", "skv-scanner"},
    {"KTL_FIN_JOB_EXT", "skv-fin-job"},
    {"KTL_HOTKEY_EXT", "ktl-hotkeys"},
    {"PAD_HOTKEY_EXT", "pad-hotkeys"},
    {"KTL_NUM_SCRIPT_EXT", "skv-num-script"},
    {"TOOL_HOTKEY_EXT", "tool-hotkeys"},
    {"KTL_CFG_EXT", "ktl-cfg"},
    {"KTL_PROPERTIES_EXT", "ktl-properties"},
    {"PAD_PROPERTIES_EXT", "pad-properties"},
    {"KTL_FILE_KTLRC", "ktlrc"},
    {"KTL_FILE_SCAN_LOG", "scan.log"},
    {"KTL_FILE_KTL_CFG", "ktl.ktl-cfg"},
    {"KTL_FILE_I_BROWSE_LIST", "ibrowse.list"},
    {"KTL_FILE_I_BROWSE_LOG", "ibrowse.log"},
    {"KTL_DIR_CFG", "cfg"},
    {"KTL_DIR_TRACE", "trace"},
    {"KTL_DIR_CAPTURE", "capture"},
    {"KTL_DIR_LOG", "log"},
    {"KTL_DIR_THEMES", "themes"},
    {"KTL_DIR_TEMPLATES", "templates"},
    {"KTL_DIR_JOB_TEMPLATES", "job-templates"},
    {"KTL_DIR_SCRIPT", "script"},
    {"KTL_DIR_PREVIEWS", "previews"},
    {"KTL_DIR_IMAGES", "images"},
    {"KTL_DIR_PRUNE", "prune"},
    {"KTL_DIR_TMP", "tmp"},
    {"KTL_DIR_FINALIZE", "finalize"},
    {"KTL_DIR_JOB_TEMPL", "job-templates"},
    {"KTL_DIR_KTL_TEMPL", "ktl"},
    {"KTL_DIR_SETTINGS_FILES", "settings-files"},
    {"KTL_DIR_EDIP_SCRIPT", "edip-script"},
    {"KTL_DIR_NUM_SCRIPT_TEMPL", "num-script"},
    {"KTL_DIR_FTP_SRV_TEMPL", "ftp-srv"},
    {"KTL_DIR_HOTKEY_TEMPL", "ktl-hotkey"},
    {"PAD_DIR_HOTKEY_TEMPL", "pad-hotkey"},
    {"TOOL_DIR_HOTKEY_TEMPL", "tool-hotkey"},
    {"KTL_DIR_EXTRA_TEMPL", "ktl-extra"},
    {"KTL_DIR_SCANNER_TEMPL", "scanner"},
    {"KTL_DIR_TRACE_LOG_TEMPL", "trace-log"},
    {"KTL_DIR_KTL_PROPERTIES", "ktl-properties"},
    {"KTL_DIR_PAD_PROPERTIES", "pad-properties"},
    {"KTL_DIR_FINALIZE_BATCH", "finalize-batch"},
    {"KTL_DIR_JOB_VAR_SCRIPT_TEMPL", "job-var-script"},
    {"KTL_DIR_IMG_CMD_TEMPL", "img-cmd-script"},
};

} // namespace

void convert_add_symbols(ktl_sym_t &old) {
    for (auto [name, typ] : from_environment) {
        if (std::string value = ktl_env_get(nullptr, name); !value.empty())
            ktl_sym_volatile_set(&old, typ, name, value);
        else
            std::printf("Warning: symbol >%s< not found\n", name);
    }
    for (auto [name, folder] : template_folders)
        ktl_sym_volatile_set(&old, SYM_PATH, name, ktl::format("$(DEFAULT_TEMPL_PATH)/$(%s)", folder));
    for (auto [name, value] : fixed_names)
        ktl_sym_volatile_set(&old, SYM_PATH, name, value);
}
