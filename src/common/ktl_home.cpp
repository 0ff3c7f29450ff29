/*
 * Answers where the program, its data and its settings lie. The getters for these folders fill a
 * slot in `found` on the first call and use it from then on, so a later change of an environment
 * variable has no effect. The setters write into the same slots and thereby win over the
 * variables, before or after the first request. The two functions at the end build paths inside a
 * job and leave `found` alone.
 */
#include "common/ktl_home.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"

#include <cstdlib>
#include <filesystem>

namespace {

// What was found or set; none until then.
struct {
    std::optional<std::string> home, home_660, home_560, home_510, home_500, exe_path, cfg_path;
} found;

// An empty variable counts as an unset one.
std::optional<std::string> variable(const char *name) {
    return cstr(std::getenv(name)).not_empty();
}

// With KTL_HOME=/data the result is /data for each version and `folder` is ignored; with only
// HOME=/home/u version 5.60 gets /home/u/Skarvel 5.60.
std::string home_of(std::optional<std::string> &home, const char *folder) {
    if (!home)
        home = variable("KTL_HOME").value_or(variable("HOME").value_or("") + "/" + folder);
    return *home;
}

std::string find_exe_path() {
    if (std::optional<std::string> root = variable("KTL_ROOT"))
        return *root;
    std::string root = variable("HOME").value_or("") + "/work/ktl";
    std::string installed = ktl_get_running_root();
    // work/ktl wins whenever it exists. The root of the running program steps in only when it does
    // not, and if that is empty too, the path of work/ktl is returned although nothing is there.
    return !tvk_exists(root) && !installed.empty() ? installed : root;
}

std::string find_cfg_path() {
    // The first variable that is set ends the search, so KTL_DATA hides KTL_CFG, whether or not
    // its folder exists.
    for (const char *name : {"KTL_DATA", "KTL_CFG"})
        if (std::optional<std::string> parent = variable(name)) {
            std::string folder = gen_path({parent, "SkarvelData"});
            dbg_printf("ktl_get_cfg_path(%s): >%s<\n", name, folder.c_str());
            return folder;
        }
    if (std::optional<std::string> home = variable("HOME")) {
        dbg_printf("ktl_get_cfg_path(HOME): >%s<\n", home->c_str());
        return *home;
    }
    std::string home = ktl_get_home();
    dbg_printf("ktl_get_cfg_path(not set): default >%s< \n", home.c_str());
    return home;
}

} // namespace

std::string ktl_get_home() {
    return home_of(found.home, "Skarvel 6.00");
}

std::string ktl_get_home_660() {
    return home_of(found.home_660, "Skarvel 6.60");
}

std::string ktl_get_home_560() {
    return home_of(found.home_560, "Skarvel 5.60");
}

std::string ktl_get_home_510() {
    return home_of(found.home_510, "Skarvel 5.10");
}

std::string ktl_get_home_500() {
    return home_of(found.home_500, "Skarvel");
}

// Only the home of the current version changes; the older ones have slots of their own.
void ktl_set_home(cstr home) {
    found.home = home.none() ? "~/Skarvel" : tvk_path_to_unix(home);
}

std::string ktl_get_exe_path() {
    if (!found.exe_path) {
        found.exe_path = find_exe_path();
        dbg_printf("ktl_get_exe_path >%s<\n", found.exe_path->c_str());
    }
    return *found.exe_path;
}

void ktl_set_exe_path(cstr root) {
    if (!root.none())
        found.exe_path = tvk_path_to_unix(root);
}

std::string ktl_get_running_root() {
    std::error_code error;
    // For /opt/ktl/bin/x the folder is /opt/ktl/bin and the result /opt/ktl. On an error the path
    // is empty, so its file name is not bin and an empty string is returned.
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    if (error)
        std::printf("TEST HOME: readlink %s\n", error.message().c_str());
    return ktl::equal_ignoring_case(folder.filename().string(), "bin") ? folder.parent_path().string() : "";
}

std::string ktl_get_cfg_path() {
    if (!found.cfg_path)
        found.cfg_path = find_cfg_path();
    return *found.cfg_path;
}

void ktl_set_cfg_path(cstr folder) {
    if (!folder.none())
        found.cfg_path = tvk_path_to_unix(folder);
}

void ktl_home_free() {
    found = {};
}

std::optional<std::string> ktl_gen_file_list_path(cstr path) {
    if (!path.none())
        return gen_path({path, "file-list"});
    ktl::report("ktl_gen_file_list_path: ERROR null ptr\n");
    return std::nullopt;
}

std::optional<std::string> ktl_gen_num_script_path(cstr job_capture_path) {
    if (!job_capture_path.none())
        if (std::optional<std::string> files = ktl_cfg_gen_job_files_path(job_capture_path))
            return gen_path({files, "num-script"});
    ktl::report("ktl_gen_num_script_path: ERROR null ptr\n");
    return std::nullopt;
}
