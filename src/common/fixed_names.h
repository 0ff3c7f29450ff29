// File extensions and the names of folders and files, by the symbols that stand for them.
#pragma once

#include <utility>

namespace ktl {

inline constexpr std::pair<const char *, const char *> fixed_names[] = {
    // File extensions
    {"KTL_JOB_EXT", "skv-ktl-job"},
    {"KTL_JOB_TEMPL_EXT", "skv-job-templ"},
    {"KTL_KTL_TEMPL_EXT", "skv-ktl-templ"},
    {"KTL_SET_TEMPL_EXT", "skv-set-templ"},
    {"KTL_FTP_SRV_EXT", "skv-ftp-srv"},
    {"KTL_SCANNER_EXT", "skv-scanner"},
    {"KTL_FIN_JOB_EXT", "skv-fin-job"},
    {"KTL_HOTKEY_EXT", "ktl-hotkeys"},
    {"PAD_HOTKEY_EXT", "pad-hotkeys"},
    {"TOOL_HOTKEY_EXT", "tool-hotkeys"},
    {"KTL_CFG_EXT", "ktl-cfg"},
    {"KTL_PROPERTIES_EXT", "ktl-properties"},
    {"PAD_PROPERTIES_EXT", "pad-properties"},
    // Folder names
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
    // File names
    {"KTL_FILE_SCAN_LOG", "scan.log"},
    {"KTL_FILE_KTL_CFG", "ktl.ktl-cfg"},
    {"KTL_FILE_I_BROWSE_LIST", "ibrowse.list"},
    {"KTL_FILE_I_BROWSE_LOG", "ibrowse.log"},
};

} // namespace ktl
