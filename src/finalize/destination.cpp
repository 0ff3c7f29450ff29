/*
 * Answers questions about a job's destination from the disk, the job's settings and the tickets in
 * the queue, and keeps no state between calls. The path functions share one list of finalize
 * paths, the job's own before the global one, and the first match wins. Times are inode change
 * times, so a moment taken in a folder compares directly with those of files found there later.
 */
#include "finalize/destination.h"

#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "finalize/job_script.h"
#include "finalize/status.h"

#include <algorithm>
#include <filesystem>

namespace {

namespace fs = std::filesystem;

std::vector<std::string> finalize_paths(cstr capture_path) {
    std::vector<std::string> paths{ktl_env_get_global_finalize_path()};
    if (std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(capture_path))
        if (auto index = ktl_cfg_open_read(gen_path({*job_files, "job-index"})); index && !index->error)
            paths.insert(paths.begin(), ktl_cfg_id_get_str(&index->item, "finalize_path", ""));
    // An empty entry would be a prefix of every path, and chosen_part() would stop at it.
    std::erase(paths, "");
    return paths;
}

// The builder notes it in the ticket; before that only the job's script tells.
std::string destination_of(const finalize_ticket_t &ticket) {
    if (!ticket.image_path.empty())
        return ticket.image_path;
    const std::optional<finalize_outputs_t> outputs = finalize_get_outputs(ticket.capture_path);
    return outputs ? outputs->image_path.value_or("") : "";
}

// The part of a path that no job has made up: a finalize path or, elsewhere, what is there already.
std::string chosen_part(cstr capture_path, const std::string &path) {
    for (const std::string &chosen : finalize_paths(capture_path))
        if (path.starts_with(chosen))
            return chosen;
    // Climbs to the nearest path that exists: with only /mnt/disk there, /mnt/disk/new/book yields
    // /mnt/disk. At the root has_relative_path() is false, which ends the loop.
    fs::path chosen = path;
    while (chosen.has_relative_path() && !tvk_exists(chosen.string()))
        chosen = chosen.parent_path();
    return chosen.string();
}

std::int64_t change_time(const struct stat &status) {
    // The 64-bit factor makes the product 64 bits wide too: 5 s and 7 ns give 5000000007.
    return status.st_ctim.tv_sec * std::int64_t(1'000'000'000) + status.st_ctim.tv_nsec;
}

} // namespace

// The name check sees only what follows the chosen part: under a finalize path /srv/books,
// /srv/books/new is checked as //new. The other checks take the whole path, and one of a single
// character, such as the root, is refused.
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

std::string finalize_path_above(cstr capture_path, cstr destination) {
    for (const std::string &path : finalize_paths(capture_path))
        if (tvk_lies_in(destination, path))
            return path;
    // Where a path ends in a slash, the first parent_path() takes off just that: /books/one/
    // becomes /books/one, and the second call gives /books.
    return fs::path(tvk_real_folder(destination)).parent_path().parent_path().string();
}

bool finalize_holds_all_books(cstr capture_path, cstr folder) {
    return std::ranges::any_of(finalize_paths(capture_path),
                               [&](const std::string &path) { return tvk_lies_in(path, folder); });
}

std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid) {
    std::vector<finalize_ticket_t> jobs;
    for (finalize_marker marker : {finalize_marker::ticket, finalize_marker::job, finalize_marker::paused})
        for (const std::string &jobid : finalize_marked_jobs(marker)) {
            std::optional<finalize_ticket_t> job = finalize_read_ticket(jobid, marker);
            if (!job || jobid == own_jobid.view() || job->only_deletes())
                continue;
            // Set before the test, so that callers find the destination in the ticket; a job whose
            // destination is still unknown is left out.
            job->image_path = destination_of(*job);
            if (!job->image_path.empty() && tvk_lies_in(job->image_path, folder))
                jobs.push_back(std::move(*job));
        }
    return jobs;
}

std::int64_t finalize_change_time(cstr path) {
    struct stat status {};
    return ::lstat(path.c_str(), &status) == 0 ? change_time(status) : 0;
}

std::int64_t finalize_moment(cstr folder) {
    if (!tvk_exists(folder))
        return 1;
    // The file system stamps this new file, so its change time tells that disk's clock, which may
    // differ from this computer's.
    const atomic_file in_passing(gen_path({folder, "question"}));
    struct stat status {};
    return ::fstat(in_passing.fd(), &status) == 0 ? change_time(status) : 0;
}

finalize_contents_t finalize_contents(cstr folder) {
    finalize_contents_t contents;
    std::error_code error;
    for (fs::recursive_directory_iterator
             entry(tvk_real_folder(folder), fs::directory_options::skip_permission_denied, error),
         end;
         !error && entry != end; entry.increment(error)) {
        // A link to a folder counts as a file and is not entered. An error ends the walk, and what
        // was counted so far is returned.
        if (!entry->is_directory(error) || entry->is_symlink(error)) {
            contents.files++;
            // With >= even a first file whose time is 0 gets named, and of equal times the last
            // one visited stays.
            if (const std::int64_t changed = finalize_change_time(entry->path().string());
                changed >= contents.newest) {
                contents.newest = changed;
                contents.newest_file = entry->path();
            }
        } else if (entry.depth() == 0)
            contents.folders.push_back(entry->path().filename());
    }
    std::ranges::sort(contents.folders);
    return contents;
}
