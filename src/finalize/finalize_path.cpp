#include "finalize/finalize_path.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "common/ktl_env.h"
#include "finalize/destination.h"
#include "finalize/job_script.h"
#include "job/job_files.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <set>
#include <sstream>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

std::string mounts_file() {
    return gen_path({KTL_ENV->path_finalize_jobs, "mounts-" + ktl::host_name()});
}

// One in each line, with a final "/".
std::set<std::string> noted_mounts() {
    std::set<std::string> mounts;
    if (tvk_exists(mounts_file())) {
        std::istringstream lines(tvk_read_file_to_mem(mounts_file()).value_or(""));
        for (std::string line; std::getline(lines, line);)
            mounts.insert(line);
    }
    return mounts;
}

void note_mounts(const std::set<std::string> &mounts) {
    std::string lines;
    for (const std::string &mount : mounts)
        lines += mount + '\n';
    if (mounts != noted_mounts() && tvk_copy_mem_to_file(lines, mounts_file(), COPY_SHARED) != 0)
        LogPrint(1, "finalize: WARNING write >%s<\n", mounts_file().c_str());
}

// Also of a folder that is bound to another one, and without opening it. The mount of a server that is off
// may still be there, so the server is asked.
bool is_mount_point(const std::string &folder) {
    struct statx status {};
    return ::statx(AT_FDCWD, folder.c_str(), AT_STATX_FORCE_SYNC, STATX_TYPE, &status) == 0
           && status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

// Of a folder as tvk_real_folder() gives it.
std::string mount_point_of(const std::string &folder) {
    fs::path above = fs::path(folder).parent_path();
    while (above.has_relative_path() && !is_mount_point(above.string()))
        above = above.parent_path();
    return (above / "").string();
}

} // namespace

std::vector<std::string> finalize_output_folders(const finalize_ticket_t &ticket) {
    const finalize_outputs_t outputs =
        finalize_get_outputs(ticket.capture_path).value_or(finalize_outputs_t());
    // The builder notes the first, in whose name there may be a date.
    std::vector<std::string> folders{ticket.image_path.empty() ? outputs.image_path.value_or("")
                                                               : ticket.image_path,
                                     outputs.text_path, outputs.trace_path};
    std::erase(folders, "");
    return folders;
}

std::string finalize_missing_mount(cstr folder) {
    const std::string real = tvk_real_folder(folder);
    for (const std::string &mount : noted_mounts())
        if (real.starts_with(mount) && !is_mount_point(mount))
            return fs::path(mount).parent_path().string();
    return "";
}

std::string finalize_missing_folder(cstr capture_path, const std::vector<std::string> &folders) {
    std::vector<std::string> paths;
    for (const std::string &folder : folders) {
        auto holds_folder = [&](const std::string &path) { return tvk_lies_in(folder, path); };
        if (std::ranges::none_of(paths, holds_folder)) { // else such as texts beside the images
            paths.push_back(finalize_path_above(capture_path, folder));
            struct stat status {}; // tvk_exists() does not ask the server of a mount point
            if (tvk_stat(paths.back(), status) != 0)
                return paths.back();
        }
        if (const std::string mount = finalize_missing_mount(folder); !mount.empty())
            return mount;
    }
    std::set<std::string> mounts = noted_mounts();
    for (const std::string &folder : folders)
        mounts.insert(mount_point_of(tvk_real_folder(folder)));
    mounts.erase("/");
    note_mounts(mounts);
    return "";
}

void finalize_forget_mounts(cstr folder) {
    std::set<std::string> mounts = noted_mounts();
    std::erase_if(mounts, [real = tvk_real_folder(folder)](const std::string &mount) {
        return real.starts_with(mount);
    });
    note_mounts(mounts);
}

int finalize_make_folder(cstr folder) {
    std::vector<std::string> made;
    fs::path above = folder.str();
    for (; above.has_relative_path() && !tvk_exists(above.string()); above = above.parent_path())
        made.push_back(above.string());
    if (int error = cre_dir(nullptr, folder))
        return error;
    if (struct stat status{}; tvk_stat(above.string(), status) == 0)
        for (const std::string &level : made)
            if (::chown(level.c_str(), uid_t(-1), status.st_gid) != 0)
                LogPrint(1, "finalize_make_folder: INFO >%s< keeps the account's own group\n", level.c_str());
    return 0;
}

std::string finalize_missing_path(cstr jobid) {
    const auto ticket = finalize_read_ticket(jobid, finalize_marker::job);
    if (!ticket) // without the home every job would seem to be damaged
        return tvk_exists(KTL_ENV->path_finalize_jobs) ? "" : KTL_ENV->path_finalize_jobs;
    if (ticket->output_complete)
        return "";
    if (ktl::job_extent_of(jobid, ticket->capture_path) == ktl::job_extent::away)
        return ticket->capture_path;
    return ticket->delete_job == FINALIZE_ONLY_DELETE
               ? ""
               : finalize_missing_folder(ticket->capture_path, finalize_output_folders(*ticket));
}
