// What a running program knows of its surroundings: folders, outside programs, display settings, the symbols
// and its own settings.
//
// Every program builds one environment at its start (ktl_read_env.h). Null as the first argument stands for
// that one; when there is none either, reading gives the default and writing 1.
//
// Any thread may read folders, which stay as they are after the start, and use symbols and settings through
// these calls. The paths of outside programs and the active view, icons and theme change with the settings:
// other threads get them from ktl_env_get_member. The rest is for the main thread.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"
#include "cfg/ktl_sym.h"
#include "common/color.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

inline constexpr const char *KTL_VERSION = "6.00 Beta 109";        // of the build; programs may name another
inline constexpr const char *KTL_DEFAULT_SCANNER = "192.168.1.50"; // the address that a new one has

// Something that is installed (system) and that users add to (custom), with the one chosen.
struct ktl_share_t {
    std::string path_custom, path_system, path_active;
};

enum : std::uint32_t { OPTION_TESSERACT = 1, OPTION_FINEREADER = 4, OPTION_PDFTK = 8 };

struct ktl_env_t {
    std::unique_ptr<ktl_sym_t> ktl_sym = ktl_sym_new();
    tvk_sym_file_t stored_symbols;      // those of the file, as last read or written
    std::shared_ptr<ktl_cfg_t> ktl_cfg; // the main configuration; null until it is opened
    std::string vendor = "Trelvik";
    std::string version; // of the program

    // The installed program
    std::string path_ktl_root;
    std::string path_bin, path_lib, path_config, path_skv;
    std::string path_scripte; // the system's scripts
    std::string path_script_shared;
    std::string path_lua_ktl_lib; // a file
    std::string path_docu;

    // The user's data, with the homes of older versions, whose jobs can be converted
    std::string home, home_660, home_600, home_560, home_510, home_500;
    std::string path_job_files, path_660_job_files, path_600_job_files, path_560_job_files,
        path_510_job_files, path_500_job_files;
    std::string path_job_templates, path_660_job_templates, path_600_job_templates, path_560_job_templates,
        path_510_job_templates, path_500_job_templates;
    std::string path_image_formats, path_660_image_formats, path_600_image_formats, path_560_image_formats,
        path_510_image_formats, path_500_image_formats;
    std::string path_settings_files, path_660_settings_files, path_600_settings_files,
        path_560_settings_files, path_510_settings_files, path_500_settings_files;
    std::string path_templates, path_tool_templates, path_add_ons, path_custom, path_functions;
    std::string path_pad_sessions;
    std::string path_finalize_jobs; // the queue: tickets and markers
    std::string path_tmp, path_tmp_job;
    std::string path_my_pictures; // for the capture pad, which sets it

    // Settings of the user
    std::string path_userprofile;
    std::string home_user;
    std::string path_user_cfg, path_log;

    // Settings that all users of the machine share
    std::string path_allusersprofile;
    std::string path_all_cfg, path_all_cfg_old;
    std::string path_cfg_scanner, path_cfg_scanner_old; // one file for each scanner
    std::string file_scanner_list;
    std::string path_cfg_job_counter;
    std::string file_global_symbols;
    std::string file_src_user_list, file_src_modes_list; // as shipped
    std::string file_dst_user_list, file_dst_modes_list; // in use

    // How the windows look: folders, but for the theme, which is a file
    std::string path_view_active, path_view_custom, path_view_system;
    std::string path_icon_active, path_icon_custom, path_icon_system;
    std::string path_theme_active, path_theme_custom, path_theme_system;
    ktl_share_t language;
    int lingo_ok = 0; // its translations are loaded

    // Outside programs
    std::atomic<std::uint32_t> option_tesseract = 0; // those that are there, as OPTION_ bits
    std::string path_tesseract;                      // the folder of the next
    std::string path_tesseract_exe, path_tesseract_exe_ktl;
    std::string path_tesseract_tessdata, path_tesseract_script;
    std::string path_abbyy_finereader, path_pdftk_exe, path_image_magick_exe, path_system_image_viewer;
    std::string path_skv_srv_exe; // the simulated scanner
    int skv_srv_port = 8080;

    // Settings that ktl_env_read_properties takes from the main configuration
    int DisplayDirection = 0, ScrollbarGravity = 0, VarBoxHideOpenClose = 0, SaveWorkspaceImmediately = 0;
    std::uint32_t skv_customer_flags = 0; // for every scan engine; 1: do not report the scanner's warning 148
    ktl::rgb fg_color_none, fg_color_work, fg_color_info, fg_color_warning, fg_color_error, fg_color_question,
        fg_color_ready, fg_color_record;
    ktl::rgb bg_color_none, bg_color_work, bg_color_info, bg_color_warning, bg_color_error, bg_color_question,
        bg_color_ready, bg_color_record;
    double dialog_scale = 1.0;

    ktl_env_t() = default;
    ~ktl_env_t(); // writes and closes the main configuration
    ktl_env_t(const ktl_env_t &) = delete;
};

extern ktl_env_t *KTL_ENV;

// Writes and closes the main configuration too. KTL_ENV no longer points to it afterwards.
void ktl_env_free(std::unique_ptr<ktl_env_t> env);

// A copy of a text member, for any thread: ktl_env_get_member(nullptr, &ktl_env_t::path_pdftk_exe).
std::string ktl_env_get_member(ktl_env_t *env, std::string ktl_env_t::*member);

// Symbols: folders, files and outside commands by name. Values are given out expanded; empty when there is
// none.
std::string ktl_env_get(ktl_env_t *env, cstr id);
// In memory, until ktl_write_env.
int ktl_env_set(ktl_env_t *env, int typ, cstr id, cstr value);
// Sets a symbol that has no value: 1 when it did.
int ktl_env_check(ktl_env_t *env, int typ, cstr id, cstr value);
// A symbol that has to be set: the user is told when it is not, and with `fatal` the program then ends.
std::string ktl_read_env_var(ktl_env_t *env, cstr id, bool fatal);
// Shows a message and waits until it is confirmed; with `fatal` the program then ends, with status 0.
void ktl_read_env_msg(cstr text, bool fatal);
// Stores what this program changed, beside what others stored meanwhile.
[[nodiscard]] int ktl_write_env(ktl_env_t *env);

// The main configuration: the file that the symbol `id` names. Another program may have it open, or it may
// not be readable; then nothing of this run is saved, and the user is told. A file with syntax errors is kept
// under its name with ".defect" appended.
void ktl_env_cfg_open(ktl_env_t *env, cstr id);
void ktl_env_cfg_close(ktl_env_t *env); // writes it
[[nodiscard]] int ktl_env_cfg_write(ktl_env_t *env);
ktl_cfg_t *ktl_env_get_cfg_ptr(ktl_env_t *env);
// As in ktl_cfg.h: a missing item takes the default.
int ktl_env_cfg_get_int(ktl_env_t *env, cstr id, int otherwise);
std::uint32_t ktl_env_cfg_get_uint(ktl_env_t *env, cstr id, std::uint32_t otherwise);
std::string ktl_env_cfg_get_str(ktl_env_t *env, cstr id, cstr otherwise);
int ktl_env_cfg_get(ktl_env_t *env, cstr id, int typ, ktl_cfg_value_t &value,
                    const ktl_cfg_value_t &otherwise);
int ktl_env_cfg_set_int(ktl_env_t *env, cstr id, int value);
int ktl_env_cfg_set_uint(ktl_env_t *env, cstr id, std::uint32_t value);
int ktl_env_cfg_set_str(ktl_env_t *env, cstr id, cstr value);
// The general form; the value must be of the type's kind.
int ktl_env_cfg_set(ktl_env_t *env, cstr id, int typ, const ktl_cfg_value_t &value);

// Display settings, from the main configuration. Again after the user changed them.
int ktl_env_read_properties(ktl_env_t *env);
// Where new jobs capture to, and where finished ones go.
std::string ktl_env_get_global_capture_path();
std::string ktl_env_get_global_finalize_path();

// Outside programs, from the file that all users share. 0; 1 when it cannot be read, and nothing changes.
int ktl_env_read_global_symbols(ktl_env_t *env);
// Looks again which of them are there.
int ktl_env_check_tesseract(ktl_env_t *env);

// Makes a view the user's, also for the next start. By its folder's name he gets his own before the installed
// one of that name; "/NAME" is always the installed one.
void ktl_env_choose_view(cstr view);
// The view, icons and theme that the user chose, else the default ones.
void ktl_env_create_path_view_active(ktl_env_t *env);
void ktl_env_create_path_icon_active(ktl_env_t *env);
void ktl_env_create_path_theme_active(ktl_env_t *env);
// A file of the active view; none when it has no such file.
std::optional<std::string> ktl_env_check_view_file(cstr dir, cstr file);
