/*
 * Finds out where a job delivers and whether it can deliver there now. The output folders come
 * from functions of the job's script, or from the ticket once it names an image folder; the
 * finalize paths come from the job index and the global setting. The mount points below which
 * folders were found are kept in a text file, and later checks compare this list with what is
 * mounted. finalize_missing_path() puts the parts together for a queued job, and
 * finalize_missing_folder() adds to the list only when it finds nothing missing.
 */
#include "finalize/finalize_path.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "finalize/command_file.h"
#include "finalize/job_script.h"
#include "finalize/status.h"
#include "job/job_files.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <ranges>

namespace {

namespace fs = std::filesystem;

// The job's own path stands before the global one, so callers that take the first match prefer it.
// Without a readable index only the global path is left.
std::vector<std::string> finalize_paths(cstr capture_path) {
    std::vector<std::string> paths{ktl_env_get_global_finalize_path()};
    if (std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(capture_path))
        if (auto index = ktl_cfg_open_read(gen_path({*job_files, "job-index"})); index && !index->error)
            paths.insert(paths.begin(), ktl_cfg_id_get_str(&index->item, "finalize_path", ""));
    // Each string starts with "", so an empty entry would be a match for any path in
    // chosen_part().
    std::erase(paths, "");
    return paths;
}

// The part of a path that no job has made up: a finalize path or, elsewhere, what is there already.
std::string chosen_part(cstr capture_path, const std::string &path) {
    for (const std::string &chosen : finalize_paths(capture_path))
        if (path.starts_with(chosen))
            return chosen;
    // Climbs until something exists. The loop also ends at "/" or at an empty path, so the result
    // is a leading part of the path in any case.
    fs::path chosen = path;
    while (chosen.has_relative_path() && !tvk_exists(chosen.string()))
        chosen = chosen.parent_path();
    return chosen.string();
}

std::string mounts_file() {
    return gen_path({KTL_ENV->path_finalize_jobs, "mounts-" + ktl::host_name()});
}

// One in each line, with a final "/".
std::set<std::string> noted_mounts() {
    std::set<std::string> mounts;
    // If the file cannot be opened the loop does not run, and the set is empty as on a host that
    // has noted nothing.
    std::ifstream noted(mounts_file());
    for (std::string line; std::getline(noted, line);)
        mounts.insert(line);
    return mounts;
}

// Replaces the whole list, so callers pass the old entries along with the new. The file is written
// only when the set differs, and a failed write is only logged.
void note_mounts(const std::set<std::string> &mounts) {
    std::string lines;
    for (const std::string &mount : mounts)
        lines += mount + '\n';
    if (mounts != noted_mounts() && tvk_copy_mem_to_file(lines, mounts_file(), COPY_SHARED) != 0)
        LogPrint(1, "finalize: WARNING write >%s<\n", mounts_file().c_str());
}

// Also of a folder that is bound to another one, and without opening it. The mount of a server that is off
// may still be there, so the server is asked; with AT_STATX_DONT_SYNC only the mount counts.
bool is_mount_point(const std::string &folder, int ask = AT_STATX_FORCE_SYNC) {
    struct statx status {};
    // A failed statx() counts as no mount. So with the default flag a mount whose server returns
    // an error is taken for a missing one.
    return ::statx(AT_FDCWD, folder.c_str(), ask, STATX_TYPE, &status) == 0
           && status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

// Of a folder as tvk_real_folder() gives it.
std::string mount_point_of(const std::string &folder) {
    // For "/mnt/disk/books/" the first parent_path() only takes off the final "/". If "/mnt/disk"
    // is a mount point the loop stops there and "/mnt/disk/" is returned; without any on the way
    // it ends as "/".
    fs::path above = fs::path(folder).parent_path();
    while (above.has_relative_path() && !is_mount_point(above.string()))
        above = above.parent_path();
    return (above / "").string();
}

// The first folder on the way that is not there and that this account cannot make. Empty for none.
std::string missing_on_the_way(fs::path folder) {
    // Goes up from the folder and keeps the last one that was not found. If only "/a" exists of
    // "/a/b/c", missing becomes "/a/b/c", then "/a/b", and write access is asked of "/a". If the
    // folder itself exists, missing stays empty and so does the result.
    std::string missing;
    bool can_be_made = true;
    struct stat status {};
    for (; folder.has_relative_path() && tvk_stat(folder.string(), status) != 0;
         folder = folder.parent_path()) {
        missing = folder;
        can_be_made &= ::lstat(missing.c_str(), &status) != 0 && errno == ENOENT; // else its disk is off
    }
    return can_be_made && tvk_access(folder.string(), W_OK) == 0 ? "" : missing;
}

} // namespace

// Only what follows the chosen part has to pass tvk_is_path_valid(). With the finalize path
// "/srv/out" and the path "/srv/out/a" that is "//a"; the "/" put in front keeps the string from
// being empty when both are the same. substr() cannot throw, as chosen_part() returns a leading
// part of the path. The size test refuses "/" alone.
int finalize_check_finalize_path(cstr capture_path, cstr path) {
    if (path.none())
        LogPrint(1, "finalize_check_finalize_path: nil\n");
    else if (path.size() > 1 && tvk_path_fits_command(path)
             && tvk_is_path_valid('/' + path.str().substr(chosen_part(capture_path, path.str()).size())))
        return 0;
    else
        LogPrint(1, "finalize_check_finalize_path: invalid path >%s<\n", path.c_str());
    return FINALIZE_ERR_INVALID_PATH;
}

// If no finalize path holds the destination, the two parent_path() calls go up one real level:
// "/mnt/x/book/" first loses its final "/", then its last folder, which gives "/mnt/x".
std::string finalize_path_above(cstr capture_path, cstr destination) {
    for (const std::string &path : finalize_paths(capture_path))
        if (tvk_lies_in(destination, path))
            return path;
    return fs::path(tvk_real_folder(destination)).parent_path().parent_path().string();
}

// The arguments of tvk_lies_in() are the other way round than in finalize_path_above(): here the
// finalize path has to lie in the folder.
bool finalize_holds_all_books(cstr capture_path, cstr folder) {
    return std::ranges::any_of(finalize_paths(capture_path),
                               [&](const std::string &path) { return tvk_lies_in(path, folder); });
}

// The script's functions leave their results in its variables, so each is run before its variable
// is read. Where a function does not run, the member keeps its default: image_path then has no
// value, which differs from an empty one.
std::optional<finalize_outputs_t> finalize_get_outputs(cstr capture_path) {
    const std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(capture_path);
    ktl::finalize::job_script script;
    if (!job_files || !script.load(gen_path({*job_files, "num-script"}), nullptr, capture_path, nullptr))
        return std::nullopt;
    finalize_outputs_t outputs{.has_formats = script.has_formats(),
                               .has_texts = script.number("__var_text_file_on__")
                                            || script.number("__var_trace_log_on__")};
    if (script.run("__func_check_options__")) {
        outputs.needs_ocr = script.number("__var_tesseract_check__");
        outputs.needs_mpage_ocr = script.number("__var_tesseract_mpage_check__");
    }
    if (script.run("__func_image_path__"))
        outputs.image_path = script.text("image_path");
    if (script.number("__var_text_file_on__") && script.run("__func_text_path__"))
        outputs.text_path = script.text("__var_text_path__");
    if (script.number("__var_trace_log_on__")) {
        if (script.run("__func_trace_log_full_path__"))
            outputs.trace_file = script.text("__var_trace_log_full_path__");
        // Outside the inner condition, so the folder is taken even when the function for the full
        // path fails.
        outputs.trace_path = script.text("__var_trace_log_path__");
    }
    return outputs;
}

// A script that does not load counts as one without outputs, so the ticket's image folder may be
// all that is returned. Empty names are erased, since a job may lack texts or a trace log.
std::vector<std::string> finalize_output_folders(const finalize_ticket_t &ticket) {
    const auto outputs = finalize_get_outputs(ticket.capture_path).value_or(finalize_outputs_t());
    // The builder notes the first, in whose name there may be a date.
    std::vector<std::string> folders{ticket.image_path.empty() ? outputs.image_path.value_or("")
                                                               : ticket.image_path,
                                     outputs.text_path, outputs.trace_path};
    std::erase(folders, "");
    // Before the build the list is that of an earlier run.
    if (!ticket.image_path.empty() && tvk_exists(ktl::finalize::command_file_path(ticket.capture_path))) {
        // The first two entries of the list are left out. For a list of two or fewer, drop() gives
        // an empty range.
        const auto built = ktl::finalize::read_removal_list(ticket.capture_path).folders;
        std::ranges::copy(built | std::views::drop(2), std::back_inserter(folders));
    }
    return folders;
}

// Goes up from each file until a folder is already in known. As every visited folder is put in
// there, it is tested once however many pages it holds: with "/out/b" known, "/out/b/m/1.tif"
// leads to a test of "/out/b/m", and "/out/b/m/2.tif" stops at once. The set is a copy, so the
// caller's stays as it was.
std::vector<std::string> finalize_ways_elsewhere(const std::vector<ktl::finalize::removal_list::file> &files,
                                                 std::set<fs::path> known) {
    std::vector<std::string> ways;
    const std::set<std::string> noted = noted_mounts();
    for (const auto &file : files)
        for (fs::path folder = fs::path(file.path).parent_path();
             folder.has_relative_path() && known.insert(folder).second; folder = folder.parent_path()) {
            std::error_code error;
            // Where the path has "/../", only the parent goes through tvk_real_folder(). The last
            // name is put back as it is, so that is_symlink() can still test it.
            fs::path place = folder;
            // The book's folder, from which such a way goes up, may be missing yet.
            if (file.path.find("/../") != file.path.npos)
                place = tvk_real_folder(folder.parent_path().string()) / folder.filename();
            // Noted mounts end in "/", so parent_path() takes that off and filename() gives the
            // name: "/mnt/masters/" is compared as "masters". This also finds a folder whose mount
            // is off at the moment.
            auto is_called_like = [&](const fs::path &mount) {
                return mount.parent_path().filename() == folder.filename();
            };
            if (fs::is_symlink(place, error) || is_mount_point(place.string(), AT_STATX_DONT_SYNC)
                || std::ranges::any_of(noted, is_called_like))
                ways.push_back(place.string());
        }
    return ways;
}

std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid) {
    std::vector<finalize_ticket_t> jobs;
    for (finalize_marker marker : {finalize_marker::ticket, finalize_marker::job, finalize_marker::paused})
        for (const std::string &jobid : finalize_marked_jobs(marker)) {
            // A marked job whose ticket cannot be read is passed over, as is one that only deletes
            // and so delivers nothing.
            std::optional<finalize_ticket_t> job = finalize_read_ticket(jobid, marker);
            if (!job || jobid == own_jobid.view() || job->only_deletes())
                continue;
            if (job->image_path.empty()) // it is not built yet
                if (const auto folders = finalize_output_folders(*job); !folders.empty())
                    job->image_path = folders[0];
            // A job whose folder is still unknown here is left out.
            if (!job->image_path.empty() && tvk_lies_in(job->image_path, folder))
                jobs.push_back(std::move(*job));
        }
    return jobs;
}

std::string finalize_missing_mount(cstr folder, bool or_inside) {
    const std::string real = tvk_real_folder(folder);
    // The final "/" of a noted mount makes the prefix end at a whole folder name: "/mnt/a/" does
    // not match "/mnt/ab/". The server is not asked, so a mount whose server is off still counts
    // as present.
    for (const std::string &mount : noted_mounts())
        if ((real.starts_with(mount) || (or_inside && mount.starts_with(real)))
            && !is_mount_point(mount, AT_STATX_DONT_SYNC))
            return fs::path(mount).parent_path().string();
    return "";
}

std::string finalize_missing_folder(cstr capture_path, const std::vector<std::string> &folders) {
    std::set<std::string> mounts = noted_mounts();
    std::vector<std::string> paths;
    for (const std::string &folder : folders) {
        const std::string real = tvk_real_folder(folder);
        // Unlike finalize_missing_mount(), this asks the server. It comes before the test for
        // covered folders, since a folder below a path already checked may lie on another mount.
        for (const std::string &mount : mounts)
            if (real.starts_with(mount) && !is_mount_point(mount))
                return fs::path(mount).parent_path().string();
        auto holds_folder = [&](const std::string &path) { return tvk_lies_in(folder, path); };
        if (std::ranges::any_of(paths, holds_folder)) // such as texts beside the images
            continue;
        paths.push_back(finalize_path_above(capture_path, folder));
        struct stat status {}; // tvk_exists() does not ask the server of a mount point
        // The path above the first folder, and any finalize path, must exist already. Other
        // folders may be made, so for them it matters only whether this account can do so.
        if (folder == folders[0] || std::ranges::count(finalize_paths(capture_path), paths.back())) {
            if (tvk_stat(paths.back(), status) != 0)
                return paths.back();
        } else if (const std::string missing = missing_on_the_way(folder); !missing.empty()) {
            return missing;
        }
    }
    // Reached only when nothing is missing, so a bare folder of an unmounted disk is not noted by
    // mistake. merge() keeps the mounts of earlier jobs.
    mounts.merge(finalize_mounts_of(folders));
    note_mounts(mounts);
    return "";
}

std::set<std::string> finalize_mounts_of(const std::vector<std::string> &folders) {
    std::set<std::string> mounts;
    for (const std::string &folder : folders)
        mounts.insert(mount_point_of(tvk_real_folder(folder)));
    mounts.erase("/");
    return mounts;
}

void finalize_forget_mount(cstr mount) {
    std::set<std::string> mounts = noted_mounts();
    // Adding "" gives the name its final "/", as in the list, whether the caller passed one or
    // not.
    mounts.erase((fs::path(mount.str()) / "").string());
    note_mounts(mounts);
}

std::string finalize_missing_path(cstr jobid) {
    const auto ticket = finalize_read_ticket(jobid, finalize_marker::job);
    if (!ticket) // without the home every job would seem to be damaged
        return tvk_exists(KTL_ENV->path_finalize_jobs) ? "" : KTL_ENV->path_finalize_jobs;
    if (ticket->output_complete)
        return "";
    // The capture path itself is the answer. reason_alone() takes a waits_for equal to the capture
    // path as missing captures, not as a missing finalize path.
    if (ktl::job_extent_of(jobid, ticket->capture_path) == ktl::job_extent::away)
        return ticket->capture_path;
    return ticket->delete_job == FINALIZE_ONLY_DELETE
               ? ""
               : finalize_missing_folder(ticket->capture_path, finalize_output_folders(*ticket));
}
