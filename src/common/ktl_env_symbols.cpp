// The built-in symbols.
#include "base/core/host.h"
#include "common/fixed_names.h"
#include "common/global_prop.h"
#include "common/ktl_env_parts.h"
#include "common/ktl_home.h"
#include "common/ktl_read_env.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

// Selects the setter that define uses, and with it the fate of a value that the user stored: the
// first two kinds leave it alone, the third replaces it.
enum how {
    by_default, // in memory, for a symbol without value
    kept,       // the same, and written with the symbol file
    stored      // written over what the symbol had
};

// A row with only a name and a value is a path that is held in memory, as for KTL_LOG_FILE. A
// $(NAME) in the value refers to another symbol, so renaming a symbol means changing every value
// that mentions it, in all the tables.
struct symbol_row {
    const char *name, *value;
    how kind = by_default;
    int typ = SYM_PATH;
};

// The rows lean on symbols from the table behind: KTL_LOG_FILE starts with $(KTL_PATH_LOG), which
// in turn is $(KTL_HOME_USER)/$(KTL_DIR_LOG). The three folders marked as stored go back to these
// values whenever define_symbols runs, while a hotkey file or language that the user chose stays.
const symbol_row choices[] = {
    // Scanners
    {"DEFAULT_SCANNER_NAME", "default", kept, SYM_IP},
    {"DEFAULT_SCANNER", KTL_DEFAULT_SCANNER, kept, SYM_IP},
    {"DEFAULT_PROXY", "", kept, SYM_IP},
    // Default folders
    {"DEFAULT_IMAGE_PATH", "$(KTL_PATH_IMAGE)", stored},
    {"DEFAULT_FINALIZED_IMAGES_PATH", "$(KTL_PATH_FINALIZED_IMAGES)", stored},
    {"DEFAULT_TEMPL_PATH", "$(KTL_PATH_TEMPLATES)", stored},
    // Hotkey files
    {"DEFAULT_KTL_HOTKEY_FILE", "$(KTL_PATH_KTL_HOTKEY_FILES)/default.$(KTL_HOTKEY_EXT)", kept},
    {"DEFAULT_PAD_HOTKEY_FILE", "$(KTL_PATH_PAD_HOTKEY_FILES)/default.$(PAD_HOTKEY_EXT)", kept},
    {"DEFAULT_TOOL_HOTKEY_FILE", "$(KTL_PATH_TOOL_HOTKEY_FILES)/default.$(TOOL_HOTKEY_EXT)", kept},
    // Log and trace files
    {"KTL_LOG_FILE", "$(KTL_PATH_LOG)/scan.log"},
    {"KTL_GDB_LOG_FILE", "$(KTL_PATH_LOG)/ktl-gdb.log"},
    {"KTL_TEST_LOG_FILE", "$(KTL_PATH_LOG)/ktl-test.log"},
    {"KTL_DEVICE_FINDER_LOG_FILE", "$(KTL_PATH_LOG)/ktl-device-finder.log"},
    {"SPEED_LOG_FILE", "$(KTL_PATH_LOG)/speed.log"},
    {"SKV_SCRIPT_FILE", "$(KTL_PATH_LOG)/scan.skv-script"},
    {"NAME_LOG_FILE", "$(KTL_PATH_LOG)/name.log"},
    {"SCRIPT_VIEW_LOG_FILE", "$(KTL_PATH_LOG)/script-view.log"},
    // Translation
    {"LANGUAGE_FILE", "english", kept},
};

// Behind the fixed names, from which they are put together.
const symbol_row places[] = {
    // The programs' settings
    {"JOB_CFG_FILE", "$(KTL_PATH_CFG)/job.ktl-cfg"},
    {"SCANNER_CFG_FILE", "$(KTL_PATH_CFG)/scanner.ktl-cfg"},
    {"KTL_CFG_FILE", "$(KTL_PATH_CFG)/ktl.ktl-cfg"},
    {"SCRIPT_VIEW_CFG_FILE", "$(KTL_PATH_CFG)/script-view.ktl-cfg"},
    {"VIEW_CFG_FILE", "$(KTL_PATH_CFG)/ktl-view.ktl-cfg"},
    {"KTL_FINALIZE_CFG_FILE", "$(KTL_PATH_CFG)/finalize.ktl-cfg"},
    {"CAPTURE_PAD_CFG_FILE", "$(KTL_PATH_CFG)/capturepad.ktl-cfg"},
    {"FTP_SRV_CFG_FILE", "$(KTL_PATH_CFG)/ftp_srv.ktl-cfg"},
    {"SETTING_CFG_FILE", "$(KTL_PATH_CFG)/setting.ktl-cfg"},
    {"CLASSIC_CFG_FILE", "$(KTL_PATH_CFG)/classic.cfg"},
    {"SCAN_TOOL_CFG_FILE", "$(KTL_PATH_CFG)/scantool.ktl-cfg"},
    {"DEVICE_FINDER_CFG_FILE", "$(KTL_PATH_CFG)/device-finder.ktl-cfg"},
    {"KTL_TEST_CFG_FILE", "$(KTL_PATH_CFG)/ktl-test.ktl-cfg"},
    // Folders
    {"KTL_PATH_IMAGE", "$(KTL_HOME)/$(KTL_DIR_CAPTURE)"},
    {"KTL_PATH_FINALIZED_IMAGES", "$(KTL_HOME)/$(KTL_DIR_IMAGES)"},
    {"KTL_PATH_FINALIZED_IMAGES_ALT", "$(KTL_HOME)/$(KTL_DIR_IMAGES)"},
    {"KTL_PATH_TRACE", "$(KTL_HOME)/$(KTL_DIR_TRACE)"},
    {"KTL_PATH_LOG", "$(KTL_HOME_USER)/$(KTL_DIR_LOG)"},
    {"KTL_PATH_THEMES", "$(KTL_HOME)/$(KTL_DIR_THEMES)"},
    {"KTL_PATH_TEMPLATES", "$(KTL_HOME)/$(KTL_DIR_TEMPLATES)"},
    {"KTL_PATH_JOB_TEMPLATES", "$(KTL_HOME)/$(KTL_DIR_JOB_TEMPLATES)"},
    {"KTL_PATH_PRUNE", "$(KTL_HOME)/$(KTL_DIR_PRUNE)"},
    {"KTL_PATH_JOB_TMP", "$(KTL_HOME)/$(KTL_DIR_TMP)/job"},
    {"KTL_PATH_KTL_TEMPL", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_KTL_TEMPL)"},
    {"KTL_PATH_JOB_TEMPL", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_JOB_TEMPL)"},
    {"KTL_PATH_SET_TEMPL", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_SETTINGS_FILES)"},
    {"KTL_PATH_FTP_SRV", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_FTP_SRV_TEMPL)"},
    {"KTL_PATH_KTL_HOTKEY_FILES", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_HOTKEY_TEMPL)"},
    {"KTL_PATH_PAD_HOTKEY_FILES", "$(DEFAULT_TEMPL_PATH)/$(PAD_DIR_HOTKEY_TEMPL)"},
    {"KTL_PATH_TOOL_HOTKEY_FILES", "$(DEFAULT_TEMPL_PATH)/$(TOOL_DIR_HOTKEY_TEMPL)"},
    {"KTL_PATH_TRACE_LOG_TEMPL", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_TRACE_LOG_TEMPL)"},
    {"KTL_PATH_FINALIZE_BATCH_FILES", "$(DEFAULT_TEMPL_PATH)/$(KTL_DIR_FINALIZE_BATCH)"},
    // Files of single modules
    {"JOB_LOG_FILE", "$(KTL_PATH_LOG)/job.log"},
    {"VIEW_LOG_FILE", "$(KTL_PATH_LOG)/view.log"},
    {"IMG_MNG_LOG_FILE", "$(KTL_PATH_LOG)/img_mng.log"},
    {"SET_LOG_FILE", "$(KTL_PATH_LOG)/set.log"},
    {"SCAN_THREAD_LOG_FILE", "$(KTL_PATH_LOG)/scan_thread.log"},
    {"FTP_SRV_LOG_FILE", "$(KTL_PATH_LOG)/ftp_srv.log"},
    {"SCANNER_LOG_FILE", "$(KTL_PATH_LOG)/scanner.log"},
    {"SETUP_LOG_FILE", "$(KTL_PATH_LOG)/setup.log"},
    {"IBROWSE_LIST", "$(KTL_PATH_CFG)/$(KTL_FILE_I_BROWSE_LIST)"},
    {"IBROWSE_LOG_FILE", "$(KTL_PATH_LOG)/ibrowse.log"},
    {"CAPTURE_PAD_CFG", "$(KTL_PATH_CFG)/CapturePad.cfg"},
    {"CAPTURE_PAD_LOG_FILE", "$(KTL_PATH_LOG)/CapturePad.log"},
    {"SCAN_TOOL_CFG", "$(KTL_PATH_CFG)/ScanTool.cfg"},
    {"SCAN_TOOL_LOG_FILE", "$(KTL_PATH_LOG)/ScanTool.log"},
    {"FINALIZE_LOG_FILE", "$(KTL_PATH_LOG)/finalize.log"},
    {"PRUNE_JOB_PATH", "$(KTL_HOME)/$(KTL_DIR_FINALIZE)"},
    {"PRUNE_LOG_FILE", "$(KTL_PATH_LOG)/prune.log"},
    {"KTL_SCRIPT_CFG_FILE", "$(KTL_PATH_CFG)/$(KTL_SCRIPT_NAME).cfg"},
    {"KTL_SCRIPT_LOG_FILE", "$(KTL_PATH_LOG)/$(KTL_SCRIPT_NAME).log"},
    // Programs of the desktop; the file takes the place of %s
    {"SYSTEM_BROWSER", "firefox \"%%s\""},
    {"SYSTEM_IMAGE_VIEWER", "gwenview \"%%s\""},
    {"SYSTEM_PDF_VIEWER", "xpdf \"%%s\""},
};

// The single place where a kind is turned into a call. What is not stored or kept falls to the
// last branch, so a new kind needs a branch of its own or it is treated as by_default. The results
// of the setters are not passed on.
void define(ktl_env_t &env, how kind, int typ, cstr name, cstr value) {
    if (kind == stored)
        ktl_env_set(&env, typ, name, value);
    else if (kind == kept)
        ktl_env_check(&env, typ, name, value);
    else
        ktl_sym_volatile_set(env.ktl_sym.get(), typ, name, value);
}

// Looks for the words anywhere in the name and in capitals only. KTL_PATH_LOG matches by PATH,
// EXE_DIR by DIR and KTL_HOME by HOME, while KTL_LOG_FILE and LANGUAGE_FILE match none. A new
// folder symbol needs one of these words in its name, or restore_empty_folders passes it over.
bool names_folder(const std::string &symbol) {
    return std::ranges::any_of(std::array{"PATH", "DIR", "HOME"},
                               [&](const char *word) { return symbol.find(word) != symbol.npos; });
}

} // namespace

namespace ktl {

// The members home, home_user and path_user_cfg must be set first, since they overwrite what the
// symbol file brought along. KTL_PATH_SETUP gets the same folder as KTL_HOME.
void define_places(ktl_env_t &env) {
    define(env, stored, SYM_PATH, "KTL_HOME", env.home);
    define(env, stored, SYM_PATH, "KTL_HOME_USER", env.home_user);
    define(env, stored, SYM_PATH, "KTL_PATH_USER_CFG", env.path_user_cfg);
    define(env, stored, SYM_PATH, "KTL_PATH_SETUP", env.home);
}

// Works in layers: first the places of the program, then what the process and the machine tell,
// the choices, the fixed names, the paths put together from them, and last a symbol copied from
// one of those. A new symbol belongs behind those whose value it copies.
void define_symbols(ktl_env_t &env) {
    define_places(env);
    define(env, by_default, SYM_PATH, "HOME", env.home);
    define(env, by_default, SYM_PATH, "EXE_DIR", ktl_get_exe_path());
    // getenv gives null when USER is not set; USERNAME is then left undefined instead of being
    // made from a null pointer.
    if (const char *user = std::getenv("USER"))
        define(env, by_default, SYM_PATH, "USERNAME", user);
    define(env, by_default, SYM_PATH, "DOC_DIR", "$(EXE_DIR)/share/ktl");
    // The files of the script rows, such as KTL_SCRIPT_CFG_FILE, contain this name. Without a
    // script it gets no built-in value here.
    if (!ktl_env_script_name.empty())
        define(env, by_default, SYM_PATH, "KTL_SCRIPT_NAME", ktl_env_script_name);
    std::string host = host_name();
    define(env, by_default, SYM_STRING, "DEFAULT_WORKSTATION_ID",
           host.empty() ? "workstation unknown" : host);
    // Moves the settings of all programs at once, because rows such as JOB_CFG_FILE begin with
    // $(KTL_PATH_CFG). With old_user_cfg they lie below KTL_HOME, otherwise in the user's
    // configuration folder.
    define(env, by_default, SYM_PATH, "KTL_PATH_CFG",
           global_prop.old_user_cfg ? "$(KTL_HOME)/$(KTL_DIR_CFG)" : "$(KTL_PATH_USER_CFG)");
    for (const symbol_row &row : choices)
        define(env, row.kind, row.typ, row.name, row.value);
    for (auto [name, value] : fixed_names)
        define(env, by_default, SYM_PATH, name, value);
    for (const symbol_row &row : places)
        define(env, row.kind, row.typ, row.name, row.value);
    // Has to stand behind the loop over places, which defines SYSTEM_IMAGE_VIEWER. Its raw value
    // serves as the first choice, and as the kind is kept, a viewer that the user has set stays.
    define(env, kept, SYM_PATH, "USER_IMAGE_VIEWER",
           ktl_sym_get_raw(env.ktl_sym.get(), "SYSTEM_IMAGE_VIEWER"));
}

// Defines all built-in symbols in a second environment and takes the missing values from there. A
// symbol is changed only if it exists here, is empty and names a folder. One with a value stays,
// one that is absent is not added, and an emptied LANGUAGE_FILE stays empty because it is no
// folder.
void restore_empty_folders(ktl_env_t &env) {
    ktl_env_t built_in;
    // These three members are all that define_symbols reads of the places, and they must be copied
    // before it runs, or the built-in folders would start from empty roots. If it comes to use
    // another member, that one has to be copied here too.
    built_in.home = env.home;
    built_in.home_user = env.home_user;
    built_in.path_user_cfg = env.path_user_cfg;
    define_symbols(built_in);
    for (const tvk_sym_entry_t &entry : built_in.ktl_sym->sym_file.entries()) {
        // Points into the environment's own table, so the value is changed in place; nothing is
        // written to the symbol file here. An emptied KTL_PATH_IMAGE, for example, gets what the
        // second environment holds under that name.
        tvk_sym_entry_t *own = env.ktl_sym->sym_file.find(entry.name);
        if (own && cstr(own->value).empty() && names_folder(entry.name))
            own->value = entry.value;
    }
}

} // namespace ktl
