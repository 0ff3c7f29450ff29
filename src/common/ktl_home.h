// The root folders below which everything else lies. Each is found once, from environment variables, and then
// stays as it is until it is set.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>

// The user's data: jobs, templates, images. KTL_HOME, else a folder below HOME.
std::string ktl_get_home();
void ktl_set_home(cstr home); // none is "~/Skarvel", as it stands
// The same of older versions, whose jobs can be converted. KTL_HOME counts for them too.
std::string ktl_get_home_660();
std::string ktl_get_home_560();
std::string ktl_get_home_510();
std::string ktl_get_home_500();

// The installed program, with "bin", "lib", "scripte" and "share": KTL_ROOT, else work/ktl in the home
// folder, else what lies around the running program.
std::string ktl_get_exe_path();
void ktl_set_exe_path(cstr root); // none changes nothing
// The folder above the "bin" that holds the running program; empty when it lies elsewhere.
std::string ktl_get_running_root();

// The folder for settings, shared ones and the user's own: SkarvelData in KTL_DATA or KTL_CFG, else HOME.
std::string ktl_get_cfg_path();
void ktl_set_cfg_path(cstr folder); // none changes nothing
// In that folder: scanners, users, rights and job counters.
inline constexpr char KTL_SHARED_CFG_FOLDER[] = "Trelvik/Skarvel/cfg";

void ktl_home_free(); // forgets all of them

// Files of a job by its folder. None without one, or when its active template cannot be read.
std::optional<std::string> ktl_gen_file_list_path(cstr path);
std::optional<std::string> ktl_gen_num_script_path(cstr job_capture_path);
